/*
 * Turns the state of a run into a checkpoint and puts a checkpoint back onto a run. On the way out
 * maps and sets become arrays, long lists are cut to their latest entries, and the caller's
 * override wins over the live state. On the way in nearly every value is tested for its shape
 * first, so that a damaged field falls back to zero, empty or what the run already has. Saving
 * gives back an id or an empty string; restoring changes the given run in place.
 */
import { asText, cutTo, failureOf, isRecord, listOf } from "../../../common/values";
import { attachedByAddress, cardsOf } from "./attached";
import { latestMessages, normalizeMessageEntry, tasksOf } from "./messages";
import { MOST_STRIKES } from "./model-call";
import type { Checkpoint, Message, RestoreRun, Run, SaveCheckpoint } from "./state";
import { recordOf } from "./truth";

const MESSAGES = 60;
const TASK_CHARS = 8000;

/**
 * Derived from the signature of SaveCheckpoint, so that the two cannot drift apart; without
 * NonNullable the default `{}` could not be destructured safely by type.
 */
type Override = NonNullable<Parameters<SaveCheckpoint>[1]>;

/** All that a run needs to take its next step again. */
export function checkpointOf(run: Run, override: Override = {}): Checkpoint {
  const { state, input, context, model } = run;
  // A pause between stages clears steps, credits, repeats, nudges and invalid replies, while tool
  // calls, media, questions and subtasks stay.
  const stagePause = override.stopReason === "stage_pause";
  // No default for steps: a finite number given by the caller wins even at a stage pause, and -1
  // becomes 0. Left out, it is 0 at a pause and state.steps otherwise.
  const { steps, nextStage = 0 } = override;
  // The flow's own fields are spread first, so that a field of the same name below replaces them.
  // Without a flow the spread adds nothing.
  return {
    ...run.flow?.save?.(),
    runId: run.id,
    createdAt: run.startedAt,
    message: cutTo(input.message, TASK_CHARS),
    userGoal: run.userGoal,
    stepByStep: input.stepByStep === true,
    autoStagePipeline: input.autoStagePipeline === true,
    model: input.model ?? "",
    actualModel: model.actual,
    preferredModel: model.preferred,
    modelStrikes: model.strikes,
    reasoningEffort: model.effort,
    skillId: run.skillId,
    unattended: context.unattended,
    attachments: attachedByAddress(run),
    cards: cardsOf(run),
    workspace: context.workspace || input.workspace || "",
    workspaceRoot: input.workspaceRoot ?? "",
    imageModelId: context.imageModelId,
    videoModelId: context.videoModelId,
    audioModelId: context.audioModelId,
    conversation: latestMessages(
      override.handoffConversation ?? override.conversation ?? run.conversation,
      MESSAGES,
      tasksOf(run),
    ),
    steps: Math.max(0, Number.isFinite(steps) ? steps! : stagePause ? 0 : state.steps),
    // The next stage begins with a fresh budget.
    toolCredits: stagePause ? 0 : state.toolCredits,
    modelCredits: stagePause ? 0 : state.modelCredits,
    toolCalls: state.toolCalls.slice(-40),
    generatedMedia: state.generatedMedia.slice(-40),
    questions: state.questions.slice(-10),
    subtasks: state.subtasks.slice(-10),
    repeats: stagePause ? [] : [...state.repeats],
    unclear: state.unclear,
    unclearWork: [...state.unclearWork],
    seen: state.seen,
    // Unless an error is shown in place of the reply, its user has seen it.
    kept: (override.stopReason ?? "error") === "error" ? run.kept : "",
    record: recordOf(run, override.underWay),
    nudges: stagePause ? 0 : state.nudges,
    invalid: override.invalid ?? (stagePause ? 0 : state.invalid),
    ...(run.auditedTable && nextStage === 0 && { auditedTable: run.auditedTable }),
    stopReason: override.stopReason ?? "interrupted",
    nextStage,
    stageLabel: override.stageLabel ?? "",
    stageDoneLabel: override.stageDoneLabel ?? "",
  };
}

/** A checkpoint that cannot be written never stops the run. */
export const saveCheckpoint: SaveCheckpoint = (run, override) => {
  try {
    // Without a store the checkpoint is not even built, as the optional call skips its arguments.
    return run.services.runStore?.save(run.id, checkpointOf(run, override))?.runId ?? "";
  } catch (error) {
    // The caller gets the same empty string as without a store; only the log tells the two apart.
    run.services.log(`[agent] 断点落盘失败：${failureOf(error).message}`);
    return "";
  }
};

/**
 * NaN, negative numbers and texts such as "3" all become 0.
 */
const count = (value: unknown) => (typeof value === "number" && value > 0 ? value : 0);
const list = <Item>(value?: Item[]): Item[] => (Array.isArray(value) ? value.filter(isRecord) : []);

export const restoreRun: RestoreRun = (run, checkpoint) => {
  const { state, model } = run;
  run.conversation = checkpoint.conversation
    .map((message) => normalizeMessageEntry(message, { maxTextChars: 0 }))
    .filter((message): message is Message => message !== null);
  state.steps = count(checkpoint.steps);
  state.toolCredits = count(checkpoint.toolCredits);
  state.modelCredits = count(checkpoint.modelCredits);
  state.toolCalls = list(checkpoint.toolCalls);
  state.generatedMedia = list(checkpoint.generatedMedia);
  state.questions = list(checkpoint.questions);
  state.subtasks = list(checkpoint.subtasks);
  // Typed as unknown because each entry is tested on its own: ["a", 2] is kept, while ["a", 0] and
  // a bare "a" are dropped.
  const repeats: unknown[] = Array.isArray(checkpoint.repeats) ? checkpoint.repeats : [];
  state.repeats = new Map(
    repeats.filter((entry): entry is [string, number] => Array.isArray(entry) && count(entry[1]) > 0),
  );
  // Copied, so that later changes to the run's state leave the checkpoint's own object alone.
  state.unclear = isRecord(checkpoint.unclear) ? { ...checkpoint.unclear } : {};
  state.unclearWork = new Set(listOf(checkpoint.unclearWork).map(asText));
  // The run's canvas knows this record.
  Object.assign(state.seen, isRecord(checkpoint.seen) ? checkpoint.seen : {});
  state.nudges = count(checkpoint.nudges);
  state.invalid = count(checkpoint.invalid);
  run.userGoal = checkpoint.userGoal || run.userGoal;
  run.kept = asText(checkpoint.kept);
  // Null as well after a checkpoint for a later stage, since a nextStage other than 0 leaves the
  // table out.
  run.auditedTable = isRecord(checkpoint.auditedTable) ? checkpoint.auditedTable : null;
  // Who goes on with another model has chosen that one.
  if ((run.input.model ?? "") === (checkpoint.model ?? "")) {
    model.preferred = checkpoint.preferredModel || model.preferred;
  }
  model.actual = checkpoint.actualModel ?? "";
  // The user's own model gets another chance, but only one.
  const strikes = Object.entries(isRecord(checkpoint.modelStrikes) ? checkpoint.modelStrikes : {});
  // Capped one below the limit: were MOST_STRIKES 3, a stored 3 would come back as 2 and a stored
  // 1 would stay 1.
  model.strikes = Object.fromEntries(
    strikes.map(([id, times]) => [id, Math.min(count(times), MOST_STRIKES - 1)]),
  );
};
