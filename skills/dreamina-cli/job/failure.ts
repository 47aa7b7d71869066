import { messageOf } from "../../_shared/front";
import { redact } from "./client";

export const tellFailure = (error: unknown) =>
  console.error(JSON.stringify({ status: "error", error: messageOf(error) }));

/** For a command that has talked to the client. */
export const tellRedacted = (error: unknown) => tellFailure(redact(messageOf(error)));
