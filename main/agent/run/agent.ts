/*
 * Carries one agent run from input to summary. The run function builds a single mutable run
 * object, fills its conversation from a checkpoint or from the history, hands it to takeSteps and
 * condenses what is left into the summary. These phases share that object and depend on their
 * order: the conversation must stand before the first step, and the awaited checks must be done
 * before the summary is built. Progress is told as events to a global listener and to the input's
 * own one.
 */
import type { AgentEvent, AgentRunSummary, RunNode } from "../../../common/records/agent";
import { asText, listOf, reasonOf, recordsOf } from "../../../common/values";
import { askUnclearAgain } from "./agreement";
import { cardsOf, ownAttachments } from "./attached";
import { restoreRun, saveCheckpoint } from "./checkpoints";
import { createToolContext } from "./context";
import { earlierMessages, lookAtCanvas, notesOnEarlier, spokenOf } from "./earlier";
import { rememberFilm } from "./earlier-films";
import { addNote, FINISH } from "./hosting";
import { withKept } from "./nudges";
import { openingMessage } from "./opening";
import { noteCitedWords, seenBefore } from "./seen-words";
import {
  type Agent,
  type AgentRunInput,
  type AgentServices,
  type AgentSettings,
  type Checkpoint,
  DEFAULTS,
  type Run,
  type RunEnd,
  type RunEvent,
} from "./state";
import { takeSteps } from "./steps";
import { clampNumber, truncate } from "./texts";
import { makeRoomForTexts } from "./tool-step";
import { isFree, lookAtCards, NOTHING_DONE, nodesOf, recordOf, wasForbidden, wasInVain } from "./truth";

/**
 * Shown when an end brings no reply text of its own. Stop reasons not listed here get
 * NOTHING_SAID.
 */
const EMPTY_REPLIES: Record<string, string> = {
  max_steps: "任务步骤有点多，我先停在这里。可以让我继续，或者把范围缩小一点。",
  cancelled: "已按你的要求停止。",
  question_timeout: "等你的回答超时了，我把任务先放下。准备好就再告诉我。",
};
const NOTHING_SAID = "这一步没有产出内容，可以再给我一点方向吗？";
/** These can be continued; every other end is final. */
const KEEPS_CHECKPOINT = new Set(["max_steps", "cancelled", "stage_pause", "error"]);

/**
 * Bounds the budget asked for, not the final limit: steps of a resumed run are added after
 * clamping. Resuming at step 190 with a budget of 50 gives a limit of 240. Credits get no such
 * addition.
 */
const MOST_STEPS = 200;
const MOST_CREDITS = 100_000;

/**
 * Keeps two decimals: 1.234 becomes 123.4, then 123, then 1.23. The sums in the state stay
 * unrounded.
 */
const rounded = (credits: number) => Math.round(credits * 100) / 100;

/** The agent: in each run a model takes one step after another, and the program acts on each. */
export function createAgent(services: AgentServices, options: Partial<AgentSettings> = {}): Agent {
  // Checked at creation, so that a missing service fails here and not in the middle of a run.
  if (typeof services.mirabo?.chat !== "function") throw new Error("createAgent 需要 mirabo.chat");
  if (!services.registry) throw new Error("createAgent 需要 registry");
  if (!services.canvas) throw new Error("createAgent 需要 canvas bridge");
  const settings = { ...DEFAULTS, ...options };

  async function run(input: AgentRunInput): Promise<AgentRunSummary> {
    const run = createRun(services, settings, input);
    const { state } = run;
    // An abort throws nothing here. It sets a flag, which decides below whether the run counts as
    // cancelled.
    const stop = () => void (state.cancelled = true);
    // A signal that is already aborted fires no further event, so the listener alone would miss
    // it.
    if (input.signal?.aborted) stop();
    input.signal?.addEventListener("abort", stop, { once: true });
    try {
      run.emit({ type: "agent:start" });
      await noteCitedWords(run);
      await open(run);
      makeRoomForTexts(run);
      const end = await takeSteps(run);
      // conclude is synchronous, so these awaited checks have to come before it. They also run
      // after a cancel.
      await lookAtCards(run);
      const inVain = await wasInVain(run);
      // What can be read already stays, also when it was still being judged.
      const said = end.stopReason === "reply" ? end.reply : undefined;
      // A cancel outranks the end that the steps reported. Even a run that ended with a reply then
      // counts as cancelled and leaves a checkpoint, and other fields of the old end are dropped.
      const stopped: RunEnd = { stopReason: "cancelled", reply: said };
      const summary = conclude(run, state.cancelled ? stopped : end, inVain);
      run.emit({ ...summary, type: "agent:done" } as RunEvent);
      return summary;
    } finally {
      // Nothing is caught here, so an error reaches the caller without an agent:done event. The
      // listener goes in either case, else a long-lived signal would hold on to finished runs.
      input.signal?.removeEventListener("abort", stop);
    }
  }
  return { run, settings, DEFAULTS };
}

/** A run before its first step. */
export function createRun(services: AgentServices, settings: AgentSettings, given: AgentRunInput): Run {
  const input = { ...given, ...ownAttachments(given) };
  // A listener that throws is logged and passed over, so it can neither stop the run nor keep the
  // second listener from hearing the event.
  const hear = (listener: ((event: AgentEvent) => void) | null | undefined, event: object) => {
    try {
      listener?.(event as AgentEvent);
    } catch (error) {
      services.log(`[agent] emit error ${reasonOf(error)}`);
    }
  };
  const model = input.model ?? "";
  const run: Omit<Run, "context"> = {
    id: input.runId,
    input,
    services,
    settings,
    startedAt: Date.now(),
    state: {
      steps: 0,
      cancelled: false,
      toolCredits: 0,
      modelCredits: 0,
      toolCalls: [],
      questions: [],
      subtasks: [],
      repeats: new Map(),
      refusals: new Map(),
      unclear: {},
      unclearWork: new Set(),
      seen: seenBefore(input.history),
      nudges: 0,
      invalid: 0,
      generatedMedia: [],
      pausedMs: 0,
    },
    limit: {
      // Whoever continues a run gets the whole budget of steps again.
      maxSteps:
        (input.resume?.steps ?? 0) +
        Math.round(clampNumber(input.maxSteps, settings.maxSteps, 1, MOST_STEPS)),
      maxCredits: clampNumber(input.maxCredits, settings.maxCredits, 0, MOST_CREDITS),
      contextChars: settings.contextCharBudget,
    },
    model: {
      preferred: model,
      active: model,
      actual: "",
      strikes: {},
      effort: input.reasoningEffort ?? "",
      notice: "",
    },
    conversation: [],
    userGoal: input.message,
    skillId: input.skillId ?? "",
    skillPrompt: input.skillPrompt ?? "",
    retryableFailures: new Map(),
    justDone: new Map(),
    declined: new Map(),
    refusedSteps: new Map(),
    leftOut: 0,
    refused: [],
    isTold: false,
    kept: "",
    sentAt: 0,
    left: "none",
    passedOn: 0,
    others: (input.history ?? []).flatMap(({ nodes }) => recordsOf(nodes).map(({ id }) => String(id))),
    settledCards: [],
    outdated: 0,
    hasOldJoin: false,
    auditedTable: null,
    emit(event) {
      const told = { ...event, runId: input.runId };
      // The suppress flag silences the global listener alone; the input's own listener still hears
      // the event.
      if (!input.suppressGlobalEmit) hear(services.emit, told);
      hear(input.onEvent, told);
    },
  };
  // The tool context needs the run, and the run needs the context, so the run is first built
  // without it. Object.assign adds to the same object, so closures made earlier see the finished
  // run.
  const whole = Object.assign(run, { context: createToolContext(run) });
  whole.flow = services.flowFor?.(whole);
  return whole;
}

/** The conversation as the first step finds it. */
async function open(run: Run) {
  const { input, services } = run;
  if (input.resume) {
    // Else what was bought before the stop would be missing on the canvas, and ordered again.
    if (input.workspace) await services.generation?.arrived(input.workspace, input.signal);
    restoreRun(run, input.resume);
    const { attachments, cards } = input.resume;
    if (listOf(attachments).length > 0) await lookAtCanvas(run, recordsOf(cards) as unknown as RunNode[]);
    // Asked even when the user adds a message, though its answer matters only for the note below.
    const mayAsk = askUnclearAgain(run);
    // What the user adds when continuing is news; the checkpoint's own message is in the conversation already.
    if (input.message && input.message !== input.resume.message) {
      run.conversation.push(await openingMessage(services, input.message, input.attachments ?? []));
    } else if (
      mayAsk ||
      input.resume.stopReason === "cancelled" ||
      run.conversation.at(-1)?.role === "assistant"
    ) {
      // Calls that were stopped look as if nobody wanted them.
      const again = "画布上没有的结果可以再提交一次，程序会先向用户确认价格。";
      // Without a new message, this note gives the model something to go on from. If none of the
      // three conditions holds, nothing is added and the conversation continues as restored.
      addNote(run, FINISH + (mayAsk ? again : ""));
    }
    return;
  }
  // Used twice below: for the ids in others, if the history named no nodes, and for the notes.
  const lying = await spokenOf(run);
  // No conversation tells a scheduled task what it has made the days before.
  if (input.workspace && run.others.length === 0)
    run.others = [...(lying.size > 0 ? lying : await lookAtCanvas(run, [])).keys()];
  // This replaces the whole array, so the notes and the new message must come after it, with the
  // message last.
  run.conversation = await earlierMessages(run);
  const notes = await notesOnEarlier(run, lying);
  if (notes) addNote(run, notes);
  // The wording for the model may be replaced here, while run.userGoal keeps what the user wrote.
  const message = services.editingContext?.(input.message) ?? input.message;
  run.conversation.push(await openingMessage(services, message, input.attachments ?? []));
}

/** The pause at which a film waits beside the run. */
const pauseOf = ({ nextStage, stageLabel, stageDoneLabel }: Checkpoint): RunEnd => ({
  stopReason: "stage_pause",
  nextStage: Number(nextStage),
  stageLabel: asText(stageLabel),
  stageDoneLabel: asText(stageDoneLabel),
  waitsForWord: true,
});

/**
 * Closes the run as well as describing it: it may extend the conversation, and it saves or drops
 * the checkpoint. Call it once, after the last step.
 */
function conclude(run: Run, end: RunEnd, inVain: boolean): AgentRunSummary {
  const { state, input, model, services, context } = run;
  const { stopReason, error } = end;
  // A half-done flow keeps its checkpoint even when the run ended with an ordinary reply.
  const keeps = KEEPS_CHECKPOINT.has(stopReason) || run.flow?.isHalfDone?.() === true;
  // A checkpoint of this run takes precedence; a waiting film counts only when none is kept.
  const waiting = keeps ? undefined : run.flow?.waiting;
  // A chat has no buttons, and takes a pause for work that was not done.
  const last = waiting?.stopReason === "stage_pause" && !input.channelContext ? pauseOf(waiting) : end;
  // What the user says next answers this.
  const said = stopReason === "question_timeout" ? state.questions.at(-1)?.question : end.reply;
  // Must come before saveCheckpoint, so that the saved conversation holds the words which the user
  // will answer.
  if (said && stopReason !== "stage_pause") run.conversation.push({ role: "assistant", content: said });
  // An empty id means that there is nothing to continue, and resumable below becomes false.
  const checkpointId = keeps ? saveCheckpoint(run, end) : (waiting?.runId ?? "");
  const record = recordOf(run);
  const notice = EMPTY_REPLIES[stopReason] || NOTHING_SAID;
  // The record is left out only if the end was words only, the run was not in vain and nothing was
  // done.
  const isWhole = end.wordsOnly && !inVain && record === NOTHING_DONE;
  if (!keeps) {
    services.runStore?.drop(run.id);
    rememberFilm(run);
  }
  // Two ends meet here. With a film waiting, a run that ended in a reply reports stage_pause and
  // its labels from last, while ok, reply and isForbidden still follow the run's own end. Refused
  // calls are listed as failed with 0 credits, except excused ones. Time spent paused is taken
  // off: 90,000 ms with 30,000 paused gives 60,000, and never less than 0.
  return {
    ok: stopReason !== "error",
    ...(error && { error }),
    runId: run.id,
    // A finished text is there even if the run has come to no end since.
    reply: end.reply || withKept(run, notice),
    // A reminder is its own words.
    record: isWhole ? "" : record,
    inVain,
    isFree: isFree(run),
    isForbidden: end.isUnpaid || (stopReason === "reply" && wasForbidden(run)),
    steps: state.steps,
    credits: rounded(state.toolCredits),
    modelCredits: rounded(state.modelCredits),
    toolCalls: state.toolCalls,
    refusedCalls: run.refused
      .filter(({ isExcused }) => !isExcused)
      .map(({ id, tool, title, sideEffect }) => ({
        id,
        tool,
        title,
        sideEffect,
        ok: false,
        node_id: null,
        credits: 0,
      })),
    generatedMedia: state.generatedMedia,
    chosen: run.chosen,
    nodes: [...cardsOf(run), ...nodesOf(run)],
    skillId: run.skillId,
    workspace: context.workspace,
    questions: state.questions,
    subtasks: state.subtasks.map((task) => ({
      ...task,
      summary: truncate(task.summary, 600),
      filesChanged: task.filesChanged.slice(0, 40),
    })),
    stopReason: last.stopReason,
    stepByStep: input.stepByStep ?? run.settings.stepByStep,
    isStagePause: last.stopReason === "stage_pause",
    waitsForWord: last.waitsForWord === true,
    nextStage: last.nextStage ?? 0,
    stageLabel: last.stageLabel ?? "",
    stageDoneLabel: last.stageDoneLabel ?? "",
    resumable: checkpointId !== "",
    checkpointId,
    streamed: input.stream !== false && run.settings.stream,
    notice: model.notice,
    model: model.actual,
    requestedModel: input.model ?? "",
    resumed: Boolean(input.resume),
    resumeStep: input.resume?.steps ?? 0,
    elapsedMs: Math.max(0, Date.now() - run.startedAt - state.pausedMs),
  };
}
