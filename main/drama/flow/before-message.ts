import { findTasks } from "../../agent/run/messages";
import type { Production } from "./production";

/** What the program has found out about a film that is there stands before the user's message, which is the last word. */
export async function beforeMessage<Result>(
  { run, from }: Production,
  find: () => Promise<Result>,
): Promise<Result> {
  const [message] = from && !run.input.resume ? findTasks(run.conversation, [run.input.message]) : [];
  const known = run.conversation.length;
  const found = await find();
  const at = message ? run.conversation.indexOf(message) : -1;
  if (at >= 0) run.conversation.splice(at, 0, ...run.conversation.splice(known));
  return found;
}
