/*
 * Builds the table of handlers that turns a run's events into entries of the project's history. A
 * handler typically finds or creates its entry, changes it in place, and then has the shell patch
 * the rail or redraw the whole conversation. The run's thinking entry marks where its own part of
 * the history begins, and tool, reasoning and subtask entries are looked up from there on. The
 * clocks in `run.started` link a tool call, its confirmation and its result, so that waiting for
 * the user can be taken off the elapsed time.
 */
import type { AgentEventOf, QuestionCard } from "../../../common/records/agent";
import { steadyNow } from "../../../common/steady-time";
import { at } from "../../../common/values";
import type { Shell } from "../../shell/shell";
import { firstLine } from "../cards/brief";
import { titleOfCall } from "../cards/tool-table";
import { UNANSWERED } from "../question/over";
import type { QuestionEntry, ReasoningEntry, SubtaskEntry, ToolEntry } from "../records";
import type { Handlers, LiveRun, RunNews, ToolClock } from "./live";

/** Turns a run's news into entries of its project's conversation. */
export function runEventHandlers(shell: Shell): Handlers {
  // The status is tied to this run's id. It can be stopped by default; the cancelling handler
  // passes false, because a stop is already under way.
  const tell = ({ project, run }: RunNews, text: string, stoppable = true) =>
    shell.updateAgentStatus(text, { project, stoppable, runId: run.runId });
  const redraw = ({ project }: RunNews) => shell.renderChatSession(project);

  // The clock is made on first demand, so a confirmation or result without an earlier call still
  // gets one, and its time then counts from that moment. Later events of the same call get the
  // same object back, which lets the pauses add up.
  function clockOf({ started }: LiveRun, callId: string): ToolClock {
    const clock = started.get(callId) ?? { startedAt: steadyNow(), pausedMs: 0, pauseAt: 0 };
    started.set(callId, clock);
    return clock;
  }

  /** The call's entry; ids begin anew with every run, so only this run's part of the conversation counts. */
  const toolEntry = ({ history, run }: RunNews, id: string) =>
    history
      .slice(history.indexOf(run.thinking))
      .find((entry): entry is ToolEntry => entry.kind === "tool" && entry.id === id);

  type Call = { id: string; tool: string; title: string; args?: unknown; thought?: string; step?: number };

  // Creates the call's entry or updates the one already there. `args`, `step` and the title are
  // taken when the entry is created; later events for the same id alter just the thought and what
  // `change` holds.
  function showTool(news: RunNews, call: Call, change: Partial<ToolEntry>): void {
    const known = toolEntry(news, call.id);
    const { id, tool, args, thought, step } = call;
    const entry: ToolEntry = known ?? {
      kind: "tool",
      id,
      tool,
      title: titleOfCall(tool, args) ?? call.title,
      status: "running",
      ...(args !== undefined && { args }),
      ...(step !== undefined && { step }),
    };
    // An event without a thought must not wipe out the one that an earlier event brought.
    if (thought) entry.thought = thought;
    // Applied after the defaults, so a status in `change` replaces "running". A key that is
    // present with the value undefined also overwrites.
    Object.assign(entry, change);
    if (!known) news.history.push(entry);
    // The entry has to be in the history before this line, because a patch that returns something
    // falsy falls back to drawing the whole conversation from it.
    shell.patchTailRailTool(news.project, entry, known ? "replace" : "append") || redraw(news);
  }

  // Closes the call's entry. The time shown leaves out pauses: a call started at 1000 with 3000 ms
  // paused and a result at 9000 took 5000 ms.
  function showResult(event: AgentEventOf<"agent:tool_result">, news: RunNews): void {
    const clock = clockOf(news.run, event.id);
    // What the user has stopped did not fail.
    const broken = shell.runRecord(news.project)?.cancelRequested ? "interrupted" : "failed";
    // The explicit `note: undefined` removes the last progress message, while `data` and `error`
    // are left out when missing so that they overwrite nothing.
    showTool(news, event, {
      status: event.ok ? "done" : broken,
      note: undefined,
      elapsedMs: Math.round(steadyNow() - clock.startedAt - clock.pausedMs),
      node_id: event.node_id ?? null,
      countsAs: event.countsAs,
      ...(event.data !== undefined && { data: event.data }),
      ...(event.error && { error: event.error }),
    });
    tell(news, "正在思考…");
  }

  // Marks the call as waiting and opens the confirmation without awaiting it. The callback holds
  // the same clock object that `showResult` reads later, which is how the waiting time reaches the
  // result.
  function askToConfirm(event: AgentEventOf<"agent:confirm">, news: RunNews): void {
    const clock = clockOf(news.run, event.id);
    // Takes the event's `type` off, so that the confirmation gets the request's own fields.
    const { type, ...request } = event;
    showTool(news, event, { status: "waiting" });
    tell(news, `等待你确认：${event.title || event.tool}`);
    void shell.openToolConfirm({
      ...request,
      projectName: news.project,
      onPauseChange(paused: boolean) {
        // A second pause report keeps the first start. Paused at 2000, again at 2500 and resumed
        // at 5000 adds 3000 ms; a resume without a pause adds nothing, because `pauseAt` is 0.
        if (paused) clock.pauseAt ||= steadyNow();
        else if (clock.pauseAt) {
          clock.pausedMs += steadyNow() - clock.pauseAt;
          clock.pauseAt = 0;
        }
      },
    });
  }

  // The change replaces the text rather than adding to it. If the end arrives for an id not seen
  // before, an entry with empty text is made and at once marked as no longer streaming.
  function showReasoning(news: RunNews, id: string, change: Partial<ReasoningEntry>): void {
    const { history, run } = news;
    let entry = history
      .slice(history.indexOf(run.thinking))
      .find((one): one is ReasoningEntry => one.kind === "reasoning" && one.id === id);
    if (!entry) {
      entry = { kind: "reasoning", id, text: "", streaming: true };
      history.push(entry);
    }
    Object.assign(entry, change);
    shell.patchTailRailReasoning(news.project, entry) || redraw(news);
  }

  // The entry in the history and the pending question are given as the same object. The thinking
  // timer is paused under a key made from the question's id, and `settle` must use the same key to
  // resume it.
  function ask(event: AgentEventOf<"agent:question">, news: RunNews): void {
    // `type`, `step` and `skillId` stay out of the entry; the skill comes back as `canvasSkillId`
    // when the shell counts it as a canvas drama skill.
    const { type, step, skillId, ...card } = event satisfies QuestionCard & { id: string };
    const entry: QuestionEntry = {
      ...card,
      kind: "question",
      projectName: news.project,
      ...(shell.isCanvasDramaSkill(skillId) && { canvasSkillId: skillId }),
    };
    news.history.push(entry);
    shell.clearStreamNode(news.project);
    shell.pauseThinkingTimer(news.run.thinking, `question:${event.id}`);
    shell.setPendingQuestion(news.project, entry);
    tell(news, "等待你的选择");
    redraw(news);
    shell.renderRecentProjects();
  }

  // Searches the whole history from its end, so the newest question wins if an id occurs twice.
  const question = ({ history }: RunNews, id: string) =>
    history.findLast((entry): entry is QuestionEntry => entry.kind === "question" && entry.id === id);

  /** The question is over, whoever answered it. */
  function settle(news: RunNews, id: string, change: Partial<QuestionEntry>): void {
    const entry = question(news, id);
    // Comes before the check for the entry, so the timer is resumed even if the question is no
    // longer in the history.
    shell.resumeThinkingTimer(news.run.thinking, `question:${id}`);
    if (!entry) return;
    // The first answer stands, except that an automatic choice may replace it. A timeout that
    // wrote `UNANSWERED` is thus overwritten when the news of the automatic choice follows, but
    // not by a later plain answer.
    if (!entry.answered || change.autoSelected) Object.assign(entry, { answered: true, ...change });
    // Compares ids so that a late end of an old question does not remove a newer one that is still
    // pending.
    if (shell.state.pendingQuestions[news.project]?.id === id) {
      shell.setPendingQuestion(news.project, null);
    }
    redraw(news);
    shell.renderRecentProjects();
  }

  // Returns a bare running entry if the task is not known yet, so steps or an end that arrive
  // before the start have somewhere to go. The start then fills in agent and brief.
  function subtask({ history, run }: RunNews, taskId: string): SubtaskEntry {
    const known = history
      .slice(history.indexOf(run.thinking))
      .find((entry): entry is SubtaskEntry => entry.kind === "subtask" && entry.taskId === taskId);
    if (known) return known;
    const entry: SubtaskEntry = {
      kind: "subtask",
      taskId,
      agent: "",
      status: "running",
      brief: "",
      steps: [],
    };
    history.push(entry);
    return entry;
  }

  return {
    "agent:step"(_, news) {
      Object.assign(news.run.thinking, { stepStartedAt: Date.now(), stepPausedMs: 0, stepPauseStartedAt: 0 });
      // What the step before wrote was not the answer.
      shell.clearStreamNode(news.project);
      tell(news, "正在思考…");
    },
    "agent:stream_start": (_, { project }) => shell.clearStreamNode(project),
    "agent:delta"({ text, delta = "" }, { project }) {
      // A full `text` wins, even an empty one. Otherwise `delta` is added to what the run's record
      // has streamed so far: "ab" and a delta "c" give "abc".
      shell.streamReply(project, text ?? (shell.runRecord(project)?.streamText ?? "") + delta);
    },
    "agent:reasoning": ({ id, text }, news) => showReasoning(news, id, { text, streaming: true }),
    "agent:reasoning_end": ({ id }, news) => showReasoning(news, id, { streaming: false }),
    "agent:retry"({ attempt, max, message }, news) {
      shell.noteThinking(news.run, `重试 ${attempt}/${max}`, message, { sub: true });
      tell(news, `模型没有答上来，正在重试（${attempt}/${max}）…`);
    },
    "agent:invalid": (_, news) => tell(news, "回复格式不完整，正在请模型重写…"),
    "agent:tool_call"(event, news) {
      shell.clearStreamNode(news.project);
      // Starts the clock with the call itself; otherwise the time would be counted only from its
      // confirmation or result.
      clockOf(news.run, event.id);
      showTool(news, event, { status: "running" });
      tell(news, `正在执行：${event.title || event.tool}`);
    },
    "agent:tool_progress"({ id, message }, news) {
      const entry = toolEntry(news, id);
      // Progress does not create an entry, and an empty message leaves the last note standing.
      if (!entry || !message) return;
      entry.note = message;
      shell.patchTailRailTool(news.project, entry, "progress") || redraw(news);
    },
    "agent:tool_result": showResult,
    "agent:confirm": askToConfirm,
    "agent:confirm_timeout"({ id, runId, defaultApproved }) {
      for (const confirmEntry of shell.pendingConfirmUi.values()) {
        // Both ids must match, because call ids begin anew with every run and another run may be
        // waiting under the same one.
        if (confirmEntry.id === id && confirmEntry.runId === runId) {
          confirmEntry({ silent: true, defaultApproved });
        }
      }
    },
    "agent:question": ask,
    "agent:question_deadline"({ id, deadline, extended, autoSelectLabel }, news) {
      const entry = question(news, id);
      if (!entry) return;
      Object.assign(entry, { autoSelectDeadline: deadline, autoSelectLabel, extendedTo3Min: extended });
      shell.updateChatSuggestion(news.project);
    },
    "agent:question_auto_selected": ({ id, answer, displayLabel }, news) =>
      settle(news, id, { answer: displayLabel || answer, autoSelected: true }),
    "agent:question_timeout": ({ id }, news) => settle(news, id, { answer: UNANSWERED }),
    "agent:question_answered": ({ id, answer }, news) => settle(news, id, { answer: answer ?? UNANSWERED }),
    "agent:cancelling": (_, news) => tell(news, "正在停止…", false),
    "subtask:start"({ taskId, agent, brief }, news) {
      Object.assign(subtask(news, taskId), { agent, brief });
      tell(news, firstLine(brief) || "代码任务进行中…");
      redraw(news);
    },
    "subtask:tool"({ taskId, tool, ok, brief }, news) {
      subtask(news, taskId).steps.push({ tool, text: brief, ok });
      redraw(news);
    },
    "subtask:step": ({ thought }, news) => tell(news, thought || "代码任务进行中…"),
    "subtask:done"({ taskId, result }, news) {
      // A status in the result comes first. Without one, `ok: false` gives "error" and everything
      // else, a missing `ok` included, gives "completed".
      Object.assign(subtask(news, taskId), {
        status: at(result, "status") ?? (at(result, "ok") === false ? "error" : "completed"),
        result,
      });
      redraw(news);
    },
  };
}
