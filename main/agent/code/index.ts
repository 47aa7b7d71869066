/*
 * Works through one coding task as a loop between a chat model and a table of tools. `run` builds
 * the task record and `work` asks the model for one JSON envelope a step, runs the tool it names
 * and sends the outcome back as the next user message. The tools share the record, and `run` reads
 * the changed files and commands from it for the final result. A failed chat or tool becomes a
 * status or an error message, not an exception. Progress goes out as events beside this, and the
 * loop never waits for them.
 */
import type { AgentEvent } from "../../../common/records/agent";
import { steadyNow } from "../../../common/steady-time";
import { withoutThoughts } from "../../../common/thoughts";
import { reasonOf, trimmedText } from "../../../common/values";
import type { WorkspaceManager } from "../../workspace/guard";
import { parseEnvelope } from "../protocol";
import { bareName } from "../protocol/calls";
import type { AgentGateway, CodeAgent } from "../types";
import { type Args, clamped, compacted, cut } from "./args";
import type { CommandRunner } from "./command-runner";
import { commandTools, filesOf, markLost } from "./command-tools";
import { type CodeTool, fileTools } from "./file-tools";
import { type CodeSettings, type CodeTask, DEFAULTS, type ToolOutcome } from "./task";
import { CODE_TOOLS, SYSTEM_PROMPT } from "./tools";

interface CodeAgentOptions {
  mirabo: Pick<AgentGateway, "chat">;
  workspace: WorkspaceManager;
  commandRunner: CommandRunner;
  settings?: Partial<CodeSettings>;
  emit(event: AgentEvent): void;
  log(line: string): void;
}

type Order = Parameters<CodeAgent["run"]>[0];
type Result = Awaited<ReturnType<CodeAgent["run"]>>;
type Status = "completed" | "blocked" | "cancelled" | "error";

interface End {
  status: Status;
  summary: string;
  verification?: string;
  error?: string;
}

/**
 * Stands in when an end carries an empty summary, as when the model calls `done` without one.
 */
const SILENT_ENDS: Record<Status, string> = {
  completed: "编码子任务已完成，但模型没有给出总结。",
  blocked: "编码子任务未完成，需要主 Agent 决策下一步。",
  cancelled: "编码子任务已取消。",
  error: "编码子任务执行失败。",
};
const CANCELLED: End = { status: "cancelled", summary: "已按用户要求中止编码任务。" };
const CORRECTION =
  "你的上一条输出不符合协议。请只输出一个 JSON 对象，例如：" +
  '{"tool":"ws_read","args":{"rel":"calc.js"},"thought":"先看现有代码"}。不要用 Markdown 代码块，不要写解释。';

/**
 * Sent in place of CORRECTION when the answer was cut off: a reminder of the format would only
 * bring the same overlong reply again.
 */
const TOO_LONG =
  "你的上一条输出太长，写到一半就断了，没有执行。把文件分几段写：先用 ws_write 写前一部分，" +
  "在末尾留一个只出现一次的标记，再用 ws_patch 把标记换成下一部分。";

/**
 * `done` needs no entry here, because `work` acts on it before it looks for a tool.
 */
const TOOLS: Record<string, CodeTool> = { ...fileTools, ...commandTools };
/** A model that has done its work says so in many ways. */
const UNDONE = /^(?:blocked|failed|false)$/i;

/** One call a step: the next one often rests on its result. */
function readEnvelope(content: string) {
  // Whatever is not a complete call comes back as null, also a call that breaks off halfway: half
  // a file must not be written.
  const action = parseEnvelope(withoutThoughts(content));
  if (action.action !== "call" || action.breaksOff) return null;
  const { tool, args, thought, calls, others = 0 } = action;
  // Counts the calls that will not run, so that the model can be told. With 3 in `calls` and
  // `others` at 1 it is 3 - 1 + 1 = 3.
  return { tool: bareName(tool), args, thought: cut(thought, 300), others: calls.length - 1 + others };
}

function openingMessage({ brief, acceptance = [] }: Order, root: string, maxSteps: number): string {
  // Blank criteria go before the numbering, so the list has no gaps: "a", " ", "b" become 1. a and
  // 2. b.
  const criteria = acceptance.filter((text) => trimmedText(text));
  return [
    `【任务】\n${brief.trim()}`,
    ...(criteria.length > 0
      ? [`\n【验收标准】\n${criteria.map((text, index) => `${index + 1}. ${text}`).join("\n")}`]
      : []),
    `\n【工作区根目录】${root}（所有路径都写相对路径）`,
    `【步数上限】${maxSteps} 步，用完你会被强制停止，所以尽早验证、尽早 done。`,
  ].join("\n");
}

async function runTool(task: CodeTask, tool: string, args: Args): Promise<ToolOutcome> {
  // The name comes from the model. Without `hasOwn`, a name such as "constructor" would find what
  // every object inherits and be called as a tool.
  const run = Object.hasOwn(TOOLS, tool) ? TOOLS[tool] : undefined;
  if (!run) {
    const names = CODE_TOOLS.map(({ name }) => name).join(" / ");
    const error = `未知工具「${tool}」。可用工具：${names}`;
    return { result: { ok: false, error }, brief: `未知工具 ${tool}` };
  }
  // A tool that throws costs a step, not the task: the model reads the reason and can try another
  // way. The `await` is needed, or a rejection would pass by this catch.
  try {
    return await run(task, args);
  } catch (error) {
    return { result: { ok: false, error: reasonOf(error) }, brief: `${tool} 执行异常` };
  }
}

/** Works on its own in one authorised folder: a model, a few tools, and limits that always end it. */
export function createCodeAgent(options: CodeAgentOptions): CodeAgent {
  const { mirabo, workspace, commandRunner, log, emit } = options;
  // A key that is present counts even when its value is undefined, so leave out whatever should
  // keep its default.
  const settings: CodeSettings = { ...DEFAULTS, ...options.settings };

  function tell(event: AgentEvent) {
    // A listener that throws must not end the task, so its error goes to the log and the loop
    // carries on.
    try {
      emit(event);
    } catch (error) {
      log(`[codeAgent] emit error ${reasonOf(error)}`);
    }
  }

  /** A request that nobody waits for any more is called off: it would only cost. */
  async function ask(order: Order, messages: { role: "user" | "assistant"; content: string }[]) {
    const controller = new AbortController();
    // A smaller setting is raised to half a minute: 5,000 becomes 30,000, and the error then
    // speaks of 30 seconds.
    const limit = Math.max(30_000, settings.chatTimeoutMs);
    const late = new Error(`单次等待超过 ${Math.round(limit / 1000)} 秒`);
    // The promise below runs its function at once, so `end` is the real one before the request is
    // made.
    let end = () => {};
    const over = new Promise<never>((_, reject) => {
      const timer = setTimeout(() => reject(late), limit);
      const stop = () => reject(new Error("已取消"));
      // An abort that came earlier fires no event here. `work` looks at the signal just before it
      // calls `ask`.
      order.signal?.addEventListener("abort", stop, { once: true });
      end = () => {
        clearTimeout(timer);
        order.signal?.removeEventListener("abort", stop);
        controller.abort();
      };
    });
    try {
      // A copy, because `work` goes on adding to its own list after the request.
      const rawMessages = [...messages];
      const request = { model: order.model, system: SYSTEM_PROMPT, rawMessages, takesCalls: true };
      const { maxTokens } = settings;
      // The race only settles the wait and leaves the loser running; `end` then clears the timer
      // and the listener and calls the request off.
      return await Promise.race([mirabo.chat({ ...request, maxTokens, signal: controller.signal }), over]);
    } finally {
      end();
    }
  }

  async function work(order: Order, task: CodeTask, count: { steps: number; credits: number }): Promise<End> {
    const { signal } = order;
    const maxSteps = clamped(order.maxSteps, settings.maxSteps, 1, 60);
    // At least one minute, on a steady clock. It is a `let` because questions to the user push it
    // back.
    let deadline = steadyNow() + Math.max(60_000, settings.timeoutMs);
    let lastTool = "任务分析";
    let invalid = 0;
    const messages: Parameters<typeof ask>[1] = [
      { role: "user", content: openingMessage(order, task.root, maxSteps) },
    ];
    if (order.onConfirm) {
      // The time the user takes is added to the deadline, also when the question fails: 40 seconds
      // of thinking move it by 40 seconds.
      task.confirm = async (question) => {
        const since = steadyNow();
        try {
          return await order.onConfirm!(question);
        } finally {
          deadline += steadyNow() - since;
        }
      };
    }

    // The signal and the deadline are looked at between steps, so a step that has begun may run
    // past the deadline; a chat has its own limit in `ask`.
    while (count.steps < maxSteps) {
      if (signal?.aborted) return CANCELLED;
      if (steadyNow() > deadline) {
        const seconds = Math.round(settings.timeoutMs / 1000);
        const summary = `总耗时超过 ${seconds} 秒上限，最后停在对「${lastTool}」的处理上。`;
        return { status: "blocked", summary };
      }
      // Counted before the request, so failed and unreadable answers use up steps too, and the
      // loop ends even if no reply can be read.
      count.steps += 1;
      let content: string;
      let isCutOff: boolean;
      try {
        const answer = await ask(order, messages);
        // Added before the answer is read, since an unreadable one has its cost as well.
        count.credits += answer.credits ?? 0;
        content = answer.content.trim();
        isCutOff = answer.cutOff === true;
      } catch (failure) {
        // A stop by the user makes `ask` reject too. Without this check it would be reported as a
        // failure of the model.
        if (signal?.aborted) return CANCELLED;
        const error = reasonOf(failure);
        return { status: "error", summary: `模型调用失败：${error}`, error };
      }
      if (signal?.aborted) return CANCELLED;

      const envelope = readEnvelope(content);
      if (!envelope) {
        invalid += 1;
        // With a limit of 2, the first and second bad reply in a row are sent back and the third
        // ends the task.
        if (invalid > settings.maxInvalidRetries) {
          const summary = `模型连续 ${invalid} 次没有给出合法的 JSON 信封，已停止。最后一次输出：${cut(content, 200)}`;
          return { status: "error", summary, error: "invalid_protocol" };
        }
        // The bad reply stays in the history, shortened, so that the correction has something to
        // refer to and the roles keep alternating. An empty one gets a placeholder.
        messages.push(
          { role: "assistant", content: cut(content, 1500) || "（空）" },
          { role: "user", content: isCutOff ? TOO_LONG : CORRECTION },
        );
        continue;
      }
      // Only bad replies in a row count, so a readable one starts the count again.
      invalid = 0;
      const { tool, args, thought, others } = envelope;
      const { runId, taskId } = order;
      tell({ type: "subtask:step", runId, taskId, step: count.steps, tool, thought });
      if (tool === "done") {
        // Blocked, failed or false, in upper or lower case, mean not done: "FAILED" gives blocked,
        // while "ok" or no status at all gives completed.
        return {
          status: UNDONE.test(trimmedText(args.status)) ? "blocked" : "completed",
          summary: trimmedText(args.summary),
          verification: trimmedText(args.verification),
        };
      }

      lastTool = tool;
      const { result, brief } = await runTool(task, tool, args);
      if (signal?.aborted) return CANCELLED;
      tell({ type: "subtask:tool", runId, taskId, step: count.steps, tool, ok: result.ok, brief });
      const told = `[tool:${tool}] ${cut(JSON.stringify(result), settings.resultTruncate)}`;
      // The history gets the call that ran, with its arguments compacted, not the raw reply.
      // Thoughts and calls that were not carried out would otherwise fill the later requests.
      messages.push(
        { role: "assistant", content: JSON.stringify({ tool, args: compacted(tool, args) }) },
        {
          role: "user",
          content: others > 0 ? `${told}\n每次只执行一个调用，其余 ${others} 个没有执行。` : told,
        },
      );
    }
    // Reached when the steps are used up. The files are named because their changes stay in the
    // folder though the task is unfinished.
    const files = task.filesChanged.map(({ rel }) => rel).join("、") || "无文件改动";
    const summary = `达到步数上限 ${maxSteps} 仍未完成，最后停在对「${lastTool}」的处理上。已完成：${files}。`;
    return { status: "blocked", summary };
  }

  return {
    async run(order) {
      const { signal, runId, taskId, workspaceRoot } = order;
      const count = { steps: 0, credits: 0 };
      const resolved = workspace.resolve(workspaceRoot);
      const task: CodeTask = {
        root: resolved.ok ? resolved.root : "",
        workspace,
        runner: commandRunner,
        settings,
        signal,
        filesChanged: [],
        commands: [],
      };

      // These checks come before the first request, so a task refused here reports no steps and no
      // credits.
      async function attempt(): Promise<End> {
        if (signal?.aborted) return { status: "cancelled", summary: "任务在开始前已被取消。" };
        if (!trimmedText(order.brief)) {
          return { status: "error", summary: "缺少 brief，无法执行编码任务。", error: "brief 不能为空" };
        }
        if (!resolved.ok) {
          const summary = `工作区未通过校验：${resolved.error}`;
          return { status: "error", summary, error: "workspace.resolve 失败" };
        }
        return work(order, task, count);
      }

      // Taken before the first step, since afterwards the earlier state could no longer be told
      // from what the tools did.
      const before = filesOf(task);
      const { status, summary, verification = "", error } = await attempt();
      // Runs after every kind of end, also a cancelled one, and before the result takes the list
      // of files from the task.
      markLost(task, before);
      const { filesChanged, commands } = task;
      const ran = commands.length > 0;
      // `every` is true for an empty list, so without `ran` a task that ran no command would count
      // as verified.
      const ok = ran && commands.every((command) => command.ok);
      const account = ran
        ? `执行了 ${commands.length} 条命令，${ok ? "全部成功" : "存在失败"}`
        : "未执行验证命令，建议补跑一次测试或构建";
      const result: Result = {
        ok: status === "completed",
        status,
        summary: cut(summary || SILENT_ENDS[status], 2000),
        filesChanged,
        commands,
        verification: { ran, ok, note: cut(verification || account, 600) },
        steps: count.steps,
        credits: count.credits,
        ...(error && { error }),
      };
      // Sent for refused and cancelled tasks too, so a listener hears of the end even when no step
      // was told.
      tell({ type: "subtask:done", runId, taskId, result });
      return result;
    },
  };
}
