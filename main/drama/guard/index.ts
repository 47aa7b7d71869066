/*
 * Builds the guard of one staged run by joining the rules of the skill's family, the state
 * restored from a checkpoint or begun afresh, and the wishes read from the user's message. The
 * methods are thin: each hands the one shared guard object to a function of a neighbouring module,
 * so what a recording method writes into `state` is what the next validation reads. Refusals come
 * back as text, with an empty string for a pass, and serialize yields what a later guard takes as
 * `saved`.
 */
import type { QuestionCard } from "../../../common/records/agent";
import type { Fields } from "../../../common/values";
import { isOneShot } from "../../agent/run/stage-gate";
import type { RequestedCall } from "../../agent/types";
import type { RunCanvas } from "../../base/tools/record";
import { auditVideoPrompt } from "../clips/audit";
import type { ClipOptions } from "../clips/reading";
import { titleInFilm } from "../pictures";
import { BEAUTY_LEAD_RE } from "../words";
import { chooseStory, recordQuestion } from "./answers";
import { buildStageHandoffBrief, isStage5CompleteForOneShot } from "./briefs";
import { missingStagePrereqMessage } from "./prerequisites";
import { validateQuestion } from "./questions";
import { recordToolSuccess, takeStoryboard } from "./records";
import { familyOf } from "./skills";
import { clipOptionsOf, type Guard, restoreState, serializeGuard } from "./state";
import { syncCanvasStoryboard } from "./sync";
import { checkDelegate, validateToolCall } from "./validation";
import { hear, hearLength, WANTS_AUDIO } from "./wishes";

export interface GuardOptions {
  /** The staged skill in force; without one, and outside a re-creation, the guard lets everything pass. */
  skillId?: string;
  isRefRec?: boolean;
  /** What the user has asked for. */
  message?: string;
  /** What they said before. */
  earlier?: readonly string[];
  /** From a checkpoint. */
  saved?: Fields;
  /**
   * Read only for a new run; with `saved` given, the stored value stands.
   */
  autoStagePipeline?: boolean;
  /**
   * A value here replaces the one from the checkpoint, while an empty one keeps it.
   */
  videoModelId?: string;
  skillsAvailable?: boolean;
  editsFilms?(tool: string): boolean;
  /**
   * Left out, it yields an empty set, and outlines are then not checked for real prototypes.
   */
  storyPrototypes?(): ReadonlySet<string>;
}

/**
 * The lookbehind voids a negated wish: 跳过前面的步骤 matches, 不要跳过前面的步骤 does not.
 */
const SKIPS_STAGES = /(?<![不别禁][要得许止]?)跳过(?:前面|前置|所有|全部)的?(?:所有|全部)?(?:阶段|步骤|流程)/;
/** Of a film that is under way it only means that it goes on. */
const ENTERS_STAGE = /(?<![不别禁][要得许止]?)直接(?:进入|从)\s*(?:Stage|阶段)[\s-]*0?[2-6]/i;

/** The memory of one staged run, and the rules that follow from it. */
export function createXijuGuard(options: GuardOptions = {}) {
  const {
    message = "",
    earlier = [],
    isRefRec = false,
    skillsAvailable = true,
    editsFilms = () => false,
    storyPrototypes = () => new Set<string>(),
  } = options;
  // A re-creation gets the family of no skill, whatever skillId says, so the stage order does not
  // bind it.
  const family = familyOf(isRefRec ? "" : (options.skillId ?? ""));
  const state = restoreState(options.saved);
  if (!options.saved) {
    state.autoStagePipeline = options.autoStagePipeline === true;
    state.allowStageJump = ENTERS_STAGE.test(message);
    // The genre and the length were chosen on the skills page.
    if (family.isDramaGenre) state.stageQuestions.add(1);
  }
  // These only ever switch on: a permission from the checkpoint survives a message that does not
  // repeat it. The automatic pipeline must be settled before this point, because it keeps the
  // message from turning on one-shot mode.
  state.allowStageJump ||= SKIPS_STAGES.test(message);
  state.oneShotMode ||= isOneShot(message) && !state.autoStagePipeline;
  state.videoModelId = options.videoModelId || state.videoModelId;
  // strictSequence is worked out once, so a later change to allowStageJump does not reach it.
  // refusedPictures starts empty even when a checkpoint is restored.
  const guard: Guard = {
    ...family,
    state,
    isRefRec,
    skillsAvailable,
    editsFilms,
    storyPrototypes,
    strictSequence: family.active && !state.allowStageJump,
    explicitAudioRequested: WANTS_AUDIO.test(message),
    beautyLeadHint: BEAUTY_LEAD_RE.test(message),
    refusedPictures: new Set(),
    isFilmed: false,
    // A getter, because choices and later wishes are added while the run goes on.
    get said() {
      const choices = state.stageChoices.map(({ summary }) => summary);
      return [...earlier, ...state.saidBefore, message, ...choices, ...state.laterWishes].join("\n");
    },
  };

  // Object.assign extends the same object that the closures hold. Copying the guard with a spread
  // instead would freeze `said` at its present text.
  return Object.assign(guard, {
    validateToolCall: (tool: string, args: Fields, accepted?: readonly RequestedCall[]) =>
      validateToolCall(guard, tool, args, accepted),
    validateQuestion: (card: QuestionCard) => validateQuestion(guard, card),
    checkDelegate: () => checkDelegate(guard),
    missingStagePrereqMessage: (stage: number) => missingStagePrereqMessage(guard, stage),

    recordToolSuccess: (tool: string, args: Fields, result: unknown) =>
      recordToolSuccess(guard, tool, args, result),
    takeStoryboard: (table: Fields) => takeStoryboard(guard, table),
    recordQuestion: (card: QuestionCard, answer: string | string[]) => recordQuestion(guard, card, answer),
    chooseStory: (summary: string, shots: string) => chooseStory(guard, summary, shots),
    hear: (text: string, card?: QuestionCard) => hear(guard, text, card),
    hearLength: (text: string) => hearLength(guard, text),
    markStageConfirmed: (stage: number) => void state.stageQuestions.add(stage),
    syncCanvasStoryboard: (canvas: RunCanvas) => syncCanvasStoryboard(guard, canvas),

    shots: () => state.storyboardTableSnapshot?.rows,
    titleInFilm: (id: string) => titleInFilm(id, state),
    hasReadStage: (...markers: string[]) => markers.every((marker) => state.readStages.has(marker)),
    hasStageQuestion: (stage: number) => state.stageQuestions.has(stage),
    isStage5CompleteForOneShot: () => isStage5CompleteForOneShot(guard),
    // The array is new, so a caller can sort or extend it without touching the stored map.
    getAuditedVideoClips: () => [...state.auditedVideoClips.values()],
    // Inside the body the name means the imported function, so this does not call itself. Options
    // in `more` win over those of the guard, and the count is left out while no clip is stored.
    auditVideoPrompt(args: Fields, more: ClipOptions = {}) {
      const { size } = state.auditedVideoClips;
      return {
        ...auditVideoPrompt(args, { ...clipOptionsOf(guard), ...more }),
        ...(size > 0 && { cached_clips_count: size }),
      };
    },
    buildStageHandoffBrief: (stage: number, userGoal: string) =>
      buildStageHandoffBrief(guard, stage, userGoal),
    serialize: () => serializeGuard(guard),
  });
}

export type XijuGuard = ReturnType<typeof createXijuGuard>;
