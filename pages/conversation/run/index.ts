/*
 * Assembles all that handles runs by passing one shell to each installer in turn. The parts reach
 * each other through that shell and not by importing one another here.
 */
import type { Shell } from "../../shell/shell";
import { installRunEnding } from "./ending";
import { runEventHandlers } from "./events";
import { installLiveRuns } from "./live";
import { installMissedRuns } from "./missed";
import { installRunModes } from "./modes";
import { installOneShot } from "./one-shot";
import { installSendQueue } from "./queue";
import { installRunRecords } from "./records";
import { installResume } from "./resume";
import { installSend } from "./send";
import { installRunStatus } from "./status";
import { installRunStop } from "./stop";
import { installStreamedReply } from "./stream";

/** A message becomes a run; its news become entries of the project's conversation. */
export function installRuns(shell: Shell): void {
  installRunRecords(shell);
  installRunModes(shell);
  installRunStatus(shell);
  installRunStop(shell);
  installSendQueue(shell);
  installStreamedReply(shell);
  // Building the handlers merely closes over the shell. They call its methods when an event
  // arrives, so they may use what the installers further down add.
  installLiveRuns(shell, runEventHandlers(shell));
  installRunEnding(shell);
  installMissedRuns(shell);
  installOneShot(shell);
  installSend(shell);
  installResume(shell);
}
