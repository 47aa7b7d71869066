import type { QuestionCard, QuestionOption } from "../../../common/records/agent";
import type { NodeChange } from "../../../common/records/node-view";
import { asText, listOf } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import type { Checkpoint, Run } from "./state";

export interface HostOutcome {
  ok: boolean;
  error?: string;
  data?: unknown;
  /** The node that it has changed. */
  node_id?: string;
}

/** Whether a call gives its node another prompt: what was made by the old one stays as it is. */
export const rewords = (tool: string, { prompt }: ToolArgs) =>
  tool === "canvas_update_node" && prompt !== undefined;

/** Shows free work that a flow does itself as the card of a tool; the run's record gets it when it ends. */
export function openHostCard(
  run: Run,
  card: { id: string; tool: string; title: string },
  args: ToolArgs = {},
) {
  const step = run.state.steps;
  const { countsAs } = run.services.registry.get(card.tool) ?? {};
  run.emit({ type: "agent:tool_call", ...card, args, step });
  return ({ ok, error = "", data, node_id }: HostOutcome) => {
    const sideEffect = node_id ? "canvas" : "none";
    const outcome = { ok, node_id: node_id ?? null, credits: 0, sideEffect };
    run.state.toolCalls.push({ ...card, ...outcome, ...(rewords(card.tool, args) && { rewords: true }) });
    run.emit({ type: "agent:tool_result", ...card, countsAs, ok, error, data, node_id, step });
  };
}

/** Changes a node in the model's place, as that knows it; answers why it did not. */
export async function changeAsSeen(run: Run, args: NodeChange & { id: string }): Promise<string> {
  const { id: node_id } = args;
  const tool = "canvas_update_node";
  const { title = tool } = run.services.registry.get(tool) ?? {};
  const close = openHostCard(run, { id: `host-${run.state.toolCalls.length}-${node_id}`, tool, title }, args);
  const { ok, error } = await run.context.canvas.call(tool, args);
  close({ ok, error, node_id });
  return ok ? "" : error || "没有改成";
}

/** The same, as it was read just now; answers whether it did. */
export async function changeNode(run: Run, args: NodeChange & { id: string }): Promise<boolean> {
  delete run.state.seen[args.id];
  return !(await changeAsSeen(run, args));
}

/** The program speaks to the model in the user's place; by the mark the model tells them apart. */
export const addNote = (run: Run, text: string) =>
  void run.conversation.push({ role: "user", content: `[system] ${text}` });

/** Said to the model when a run goes on that was stopped. */
export const FINISH = "用户请你接着做完。";

/** The user wants nothing else than that the work goes on. */
export const GO_ON = /^(?:好的?|请|那就|那|[，,\s])*(?:继续|接着)(?:做|吧|下去|下一步|[。！!\s])*$/;

/** What an earlier run has done counts for the film, and its calls are allowed once more by the user's new word. */
export function adoptCalls(
  { state }: Run,
  { toolCalls = [], unclear, unclearWork = [], repeats }: Checkpoint,
) {
  state.toolCalls = toolCalls.map((call) => ({ ...call, isEarlier: true }));
  state.unclear = { ...unclear };
  state.unclearWork = new Set(unclearWork);
  state.repeats = new Map(listOf(repeats).map((entry) => [asText(listOf(entry)[0]), 1]));
}

/** A question that the program asks itself. */
export const questionCard = (
  header: string,
  question: string,
  options: (Partial<QuestionOption> & { label: string })[],
  allowCustom = false,
): QuestionCard => ({
  header,
  question,
  allowCustom,
  options: options.map((option, index) => ({ id: `opt-${index + 1}`, description: "", ...option })),
  multiple: false,
});
