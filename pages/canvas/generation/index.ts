import type { Canvas } from "../core/canvas";
import { cardModules } from "./card";
import { installCatalogue } from "./catalogue";
import { installFilmLengths } from "./film-lengths";
import { installImageRecovery } from "./image-recovery";
import { installLedger } from "./ledger";
import { installMadeFrom } from "./made-from";
import { installMentions } from "./mentions";
import { optimiserModules } from "./optimiser";
import { installPool } from "./pool";
import { promptClipboardModules } from "./prompt-clipboard";
import { installReferenceSound } from "./reference-sound";
import { installResumption } from "./resume";
import { installRuns } from "./runs";
import { installSubmission } from "./submit";
import { voiceModules } from "./voice";

/** Everything that turns a node's wishes into media. */
export const generationModules: ((canvas: Canvas) => void)[] = [
  installCatalogue,
  installRuns,
  installMadeFrom,
  installPool,
  installFilmLengths,
  installSubmission,
  installImageRecovery,
  installReferenceSound,
  installLedger,
  installResumption,
  ...cardModules,
  installMentions,
  ...promptClipboardModules,
  ...optimiserModules,
  ...voiceModules,
];
