/*
 * Hands part of a run's work to another agent, either the coding sub-agent or the one behind a
 * panel, and books the outcome on the run. A missing agent or a rejected call becomes an ordinary
 * failed result, which the model then reads in the conversation. Credits and work done by the
 * other agent are added to the run's state first; the shared last step writes order and result as
 * two messages and saves a checkpoint, so that the checkpoint holds all of it.
 */
import type { ConfirmAnswer } from "../../../common/records/agent";
import { reasonOf } from "../../../common/values";
import type { CodeAgent, StepAction } from "../types";
import { saveCheckpoint } from "./checkpoints";
import { consentDuring } from "./consent";
import { pausedFor } from "./pause";
import type { Run } from "./state";
import { truncate } from "./texts";

type TaskResult = Awaited<ReturnType<CodeAgent["run"]>>;
type Delegated<Kind extends StepAction["action"]> = Extract<StepAction, { action: Kind }>;

type AskCommand = Parameters<CodeAgent["run"]>[0]["onConfirm"];

/** Without anybody to ask, no command is allowed that needs a yes. */
function commandConfirm(run: Run, taskId: string): AskCommand {
  // The same two sources that consentDuring looks at; here their absence yields no callback at all
  // instead of one that refuses.
  if (!run.input.confirm && !run.services.confirm) return undefined;
  // Made once for a task, because its counter numbers the questions: task-4-1-ask-1, then
  // task-4-1-ask-2.
  const ask = consentDuring(run, taskId);
  return ({ command, args, reason }) => {
    // Arguments that are empty or hold a space get quotes, so that the user sees where each one
    // ends: `git commit -m "first draft"`. The line is for reading only.
    const words = args.map((arg) => (/^\S+$/.test(arg) ? arg : `"${arg}"`));
    const line = [command, ...words].join(" ");
    return ask("run_command", "运行命令", { 命令: line, 原因: reason, 文件夹: run.context.workspaceRoot });
  };
}

/** The run has wished for it all the same; other tools may do instead. */
const noteRefusal = ({ state, refused }: Run, tool: string) =>
  void refused.push({
    id: `task-${state.steps}-0`,
    tool,
    title: tool,
    sideEffect: "external",
    after: state.toolCalls.length,
    isExcused: true,
    isForbidden: false,
  });

/** Hands a coding task to the sub-agent that works in the authorised folder. */
export async function delegate(run: Run, { agent, brief, acceptance, thought }: Delegated<"delegate">) {
  const { input, state, context } = run;
  const order = { kind: "delegate", agent, brief, acceptance, thought };
  if (!input.codeAgent) {
    noteRefusal(run, agent);
    const missing =
      "这个项目没有绑定已授权的本地文件夹，不能交给代码助手。请改用其他工具，或请用户先绑定文件夹";
    return answer(run, order, agent, { ok: false, error: missing });
  }
  // At step 4 with two subtasks done this gives task-4-3. Counting starts at 1, which keeps it
  // apart from the task-4-0 of a noted refusal.
  const taskId = `task-${state.steps}-${state.subtasks.length + 1}`;
  run.emit({ type: "subtask:start", taskId, agent, brief });
  // A folder may hold half the work when the program ends here.
  saveCheckpoint(run);
  const task = {
    runId: run.id,
    taskId,
    brief,
    acceptance,
    workspaceRoot: context.workspaceRoot,
    model: run.model.preferred,
    signal: input.signal,
    onConfirm: commandConfirm(run, taskId),
  };
  const broken = (error: unknown): TaskResult => ({ ok: false, status: "error", error: reasonOf(error) });
  const result = await input.codeAgent.run(task).catch(broken);
  const { ok, status, summary = "", filesChanged = [], credits = 0 } = result;
  // Added whether or not the task succeeded.
  state.modelCredits += credits;
  // Must come before the answer, which saves the checkpoint; it also moves the number of the next
  // task on.
  state.subtasks.push({ taskId, agent, status, ok, summary, filesChanged });
  return answer(run, order, agent, result);
}

/** Hands a task to a panel's own agent. */
export async function delegateToPlugin(run: Run, { plugin, brief, thought }: Delegated<"plugin_delegate">) {
  const { services, input, state } = run;
  const order = { kind: "plugin_delegate", plugin, brief, thought };
  const { askPlugin } = services;
  if (!askPlugin) {
    noteRefusal(run, plugin);
    return answer(run, order, plugin, { ok: false, error: "插件宿主不可用，请改用其他工具" });
  }
  const confirm = input.confirm ?? services.confirm;
  const broken = (error: unknown): Awaited<ReturnType<typeof askPlugin>> => ({
    ok: false,
    reply: "",
    error: reasonOf(error),
  });
  const asked = askPlugin({
    plugin,
    brief,
    runId: run.id,
    signal: input.signal,
    emit: run.emit,
    confirm: confirm && ((request) => pausedFor<ConfirmAnswer>(run, () => confirm(request), false)),
    askQuestion: input.askQuestion,
  });
  // Calls and credits are split off, so that the result told to the model carries neither the
  // credits nor the full calls.
  const { toolCalls = [], modelCredits = 0, ...result } = await asked.catch(broken);
  // What the panel's agent did is this run's work.
  state.toolCalls.push(...toolCalls);
  // Noted after the panel's calls were added, since a refusal remembers how many calls came before
  // it: with 5 earlier calls and 2 by the panel it notes 7.
  if (!result.ok) noteRefusal(run, plugin);
  state.modelCredits += modelCredits;
  return answer(run, order, plugin, {
    ...result,
    toolCalls: toolCalls.map(({ tool, ok }) => ({ tool, ok })),
  });
}

function answer(run: Run, order: object, name: string, result: object): undefined {
  // Only the result is shortened; the order goes into the conversation whole.
  const text = truncate(JSON.stringify(result), run.settings.resultTruncate);
  run.conversation.push(
    { role: "assistant", content: JSON.stringify(order) },
    { role: "user", content: `[tool:${name}] ${text}` },
  );
  saveCheckpoint(run);
}
