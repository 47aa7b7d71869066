import type { AgentAttachment } from "../../../common/records/agent";
import type { ChatAttachment, SendOptions } from "../records";

/** A message of the user that can go out. */
export interface PreparedMessage {
  /** The run that it is filed under. */
  runId: string;
  text: string;
  mentions: ChatAttachment[];
  /** The same as they are sent. */
  attachments: AgentAttachment[];
  options: SendOptions;
}
