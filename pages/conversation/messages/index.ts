/*
 * Installs drawing, clearing and the pane on one shell, in that order.
 */
import type { Shell } from "../../shell/shell";
import { installClearing } from "./clearing";
import { installPane } from "./pane";
import { installChatSession } from "./session";

/** The conversation as it is read. */
export function installMessages(shell: Shell): void {
  installChatSession(shell);
  installClearing(shell);
  installPane(shell);
}
