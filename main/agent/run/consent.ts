import type { ConfirmAnswer, ConfirmRequest } from "../../../common/records/agent";
import { isRecord } from "../../../common/values";
import { pausedFor } from "./pause";
import type { Run } from "./state";

/** Asks the user in the midst of a piece of work, each time, as for a call of a tool. Without anybody to ask, it is a no. */
export function consentDuring(run: Run, workId: string) {
  const confirm = run.input.confirm ?? run.services.confirm;
  let count = 0;
  return async (tool: string, title: string, args: Record<string, string>): Promise<boolean> => {
    if (!confirm) return false;
    count += 1;
    const id = `${workId}-ask-${count}`;
    const request: ConfirmRequest = {
      id,
      runId: run.id,
      tool,
      title,
      args,
      details: args,
      editableFields: [],
      sideEffect: "external",
      credits: null,
      each: true,
    };
    run.emit({ type: "agent:confirm", ...request, step: run.state.steps });
    const answer = await pausedFor<ConfirmAnswer>(run, () => confirm(request), false);
    const ok = answer === true || (isRecord(answer) && answer.approve === true);
    // With nobody there it was no user who said no.
    if (!run.context.unattended) run.declined.set(tool, ok ? 0 : 1);
    // The work's own card tells how it went; here the waiting is over.
    const error = ok ? "" : "user_rejected";
    run.emit({ type: "agent:tool_result", id, tool, title, ok, error, step: run.state.steps });
    return ok;
  };
}
