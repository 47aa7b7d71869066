/*
 * Leads an agent run through a drama film, from the first message to the finished clips. Opening a
 * production yields one object that the hooks built here share, together with its guard, whose
 * state holds the storyboard, the pictures and the stages read so far. The hooks place, check and
 * record single tool calls, react to batches and answers, and name the step that is due. Before
 * the first step, begin settles pace, pictures, wishes and length in that order, and may end the
 * run at once. A production that is a change gets its own set of hooks laid over the common ones.
 */
import { type FilmFlow, keepApart, owesChange } from "../../agent/run/earlier-films";
import type { RunEnd, RunFlow, Stage } from "../../agent/run/state";
import type { RequestedCall } from "../../agent/types";
import type { XijuGuard } from "../guard";
import { answerText } from "../guard/answers";
import { isStoryboardTable } from "../storyboard/table";
import { beforeMessage } from "./before-message";
import { isItsName, liesBeside, unneededAudit } from "./beside";
import { changeFilm } from "./change";
import { compactCompletedStageSkillDocs, compactSupersededVideoAudits } from "./compaction";
import { noteWish, recordModelQuestion } from "./confirmations";
import { createDrafting, stage03MissingStoryboard } from "./drafting";
import { tellEarlierPeople } from "./earlier-people";
import { filmNote, isHalfDone, missingClips, missingFrames } from "./film";
import {
  afterBatch,
  afterChange,
  afterDrawing,
  afterStoryboard,
  compileClips,
  isDrawn,
  syncStoryboard,
} from "./handoffs";
import { takeLandedPictures } from "./landed";
import { settleLength, wrongLength } from "./length";
import { forgetLostPictures } from "./lost";
import { type DramaOptions, openProduction } from "./opening";
import { readPace, settlePace } from "./pace";
import { missingStageReads, preloadTopic, preloadUnread } from "./papers";
import { pendingStagePauseTarget, stagePauseAt } from "./pauses";
import { collectPictures, placeAnswered, placeProductPhotos } from "./photos";
import type { Production } from "./production";
import { deletedPictures, takeRedrawnByHand } from "./redrawn";

const ASK_FOR_OUTLINE = [
  '[Stage 2 铁律] 逐步确认模式下，严禁只在 reply 里贴 Markdown 表格或让用户打字回「选①」！你必须立即输出单个 {"kind":"question","header":"Stage 2 大纲 5选1","question":"...","options":[...]} JSON 对象弹出选择卡片。',
  "并且每张选项卡（A–E）内部必须真正围绕 references/story-ideas.md 对应原型的三锚点（开场异常 → 升级机制 → 结尾反转）写入不同情节并在 label/description/fields 中写明库内原型原名，严禁只是挂个名字却把 5 张卡都写成「婆婆立规矩/泼茶擦桌」换皮！",
].join("\n");
const WRITE_STORYBOARD =
  "Stage 3 的分镜还没有写到画布。请读取 Stage 3 规范，把完整的五列分镜表交给 audit_dialogue，通过后调用 canvas_write_table({ title, audited: true })。现在只输出下一个 JSON 工具调用。";

/**
 * The first text that is not empty wins, so the order is the priority: unread stage documents,
 * outline, storyboard, keyframes, clips. With a stage 1 question on record, none for stage 2 and
 * no storyboard, a step-by-step duanju is asked for its outline, but only once no stage document
 * is missing.
 */
function nextStep(production: Production): string {
  const { guard, declinedClips } = production;
  const { wroteStoryboard, oneShotMode } = guard.state;
  const awaitsOutline =
    guard.isDuanju &&
    !oneShotMode &&
    guard.hasStageQuestion(1) &&
    !guard.hasStageQuestion(2) &&
    !wroteStoryboard;
  return (
    missingStageReads(guard) ||
    (awaitsOutline && ASK_FOR_OUTLINE) ||
    (stage03MissingStoryboard(guard) && WRITE_STORYBOARD) ||
    // Who has just declined keyframes is not asked for others.
    (!guard.hasReadStage("stage-05") && declinedClips.length === 0 && missingFrames(production)) ||
    missingClips(production)
  );
}

function stageOf(production: Production): Stage | undefined {
  const { guard } = production;
  const { isNewFilm, readStages } = guard.state;
  // The skill stays chosen when its film is done, and the user may want something else.
  if (!guard.active || (!isNewFilm && readStages.size === 0)) return undefined;
  // Reading stage-05 closes what stage-04 opened: with only stage-04 read, images is true and
  // videos false; with both read it is the other way round. Until one of them is read, blocked
  // carries the guard's message.
  const [draws, films] = [guard.hasReadStage("stage-04"), guard.hasReadStage("stage-05")];
  if (!guard.strictSequence) return {};
  return {
    nextStep: nextStep(production),
    images: draws && !films,
    videos: films,
    blocked: draws || films ? "" : guard.missingStagePrereqMessage(5),
  };
}

/** Thinking models would think past the time-out; where they only carry out a plan, they need not think at all. */
function effortFor(guard: XijuGuard, model: string, asked: string, isDrafting: boolean): string | undefined {
  const isOpen = asked === "" || asked === "auto";
  // Outside daihuo-shipin films, an effort is named only for an active one-shot run whose user
  // left the choice open.
  if (!guard.isDaihuoShipin) return guard.active && guard.state.oneShotMode && isOpen ? "low" : undefined;
  // An explicit "high" is respected before any of the rules below can lower it.
  if (asked === "high") return undefined;
  const executes = guard.isDramaGenre || isDrafting || guard.state.wroteStoryboard;
  // This comes before the general rule, so for this model even an asked "medium" becomes "none"
  // once there is a plan to carry out. Any other model with "medium" gets "low" while drafting and
  // no override otherwise.
  if (executes && model.trim().toLowerCase() === "deepseek-v4.1-flash") return "none";
  return isOpen || isDrafting ? "low" : undefined;
}

/** At a pause its user has agreed to the next stage, and wants something changed before. */
async function takeWish(production: Production) {
  const { guard, from, confirmedStage } = production;
  // Zero means that no stage was agreed to, so there is no wish to note.
  if (confirmedStage === 0) return;
  if (guard.isDaihuoShipin && from?.nextStage === 4) await preloadUnread(production, ["stage4-5-visual"]);
  noteWish(production);
}

/** A continued run does first what the host would have done next. */
async function takeUp(production: Production): Promise<RunEnd | undefined> {
  const { run, guard, from, goesOn } = production;
  if (!guard.isDaihuoShipin || !(goesOn || run.input.resume) || (from && owesChange(from))) return undefined;
  // Loaded ahead of the check below, so a run that returns there to have missing pictures drawn
  // has these rules as well.
  if (from?.nextStage === 4) await preloadUnread(production, ["stage4-5-visual"]);
  // What is missing is drawn first; the clips would be made without it.
  if (!goesOn || production.lacksPictures || production.triesAgain) return undefined;
  // Complete pictures are looked at first, since they are further along than a storyboard. A
  // written storyboard is taken up again only while stage-04 is unread; after that the model goes
  // on by itself.
  if (guard.isStage5CompleteForOneShot()) return afterDrawing(production);
  return guard.state.wroteStoryboard && !guard.hasReadStage("stage-04")
    ? afterStoryboard(production)
    : undefined;
}

/** A film has one storyboard: one that is written anew takes its card. */
function place(production: Production, call: RequestedCall): string {
  const { guard } = production;
  const { tool, args } = call;
  const { storyboardTableSnapshot: table } = guard.state;
  // This test has to come first: a table that lies beside the film would otherwise be given the id
  // of the film's own card and be written over it. Both branches work by changing the call in
  // place, and the answer is an empty string either way.
  if (liesBeside(production, call)) keepApart(call, (group) => isItsName(production, group));
  else if (tool === "canvas_write_table" && table?.node_id && guard.active && isStoryboardTable(args))
    args.id = table.node_id;
  return "";
}

function leadProduction(production: Production, options: DramaOptions): RunFlow {
  const { run, guard, isChange } = production;
  const drafting = createDrafting(production);
  // Read at the moment of the call, so a storyboard taken or replaced during the run counts at
  // once. Clips that lie beside the film get no storyboard, which keeps them from being tied to
  // this one.
  run.context.xijuGuard!.storyboardOf = (args) =>
    liesBeside(production, { tool: "generate_video", args })
      ? undefined
      : guard.state.storyboardTableSnapshot?.node_id;
  const flow: RunFlow = {
    isChange,
    leads: () => guard.active,
    screen: (call) => place(production, call),
    // The audit check applies to calls beside the film too; the guard's stage rules and the length
    // check are for the film's own calls only.
    refuse: (call, accepted) =>
      unneededAudit(production, call) ||
      (liesBeside(production, call)
        ? ""
        : guard.validateToolCall(call.tool, call.args, accepted) || wrongLength(production, call)),
    refuseQuestion: guard.validateQuestion,
    refuseDelegation: guard.checkDelegate,
    // Recording a call that lies beside the film would enter its result into this film's state,
    // and later stages would build on it.
    called(call, result) {
      if (!liesBeside(production, call)) guard.recordToolSuccess(call.tool, call.args, result);
    },
    compact: (conversation) =>
      compactSupersededVideoAudits(compactCompletedStageSkillDocs(conversation, guard)),
    effort: (model) => effortFor(guard, model, run.model.effort, drafting.current() !== undefined),
    save: () => ({
      isChange,
      xijuGuard: guard.serialize(),
      storyboardDraft: drafting.saved(),
      lacksPictures: production.lacksPictures,
      deletedPictures: deletedPictures(production),
      lacksClips: production.lacksClips,
      declinedClips: production.declinedClips,
      ...(guard.active && { film: filmNote(production) }),
    }),
  };
  // The spread order matters: hooks from changeFilm replace common ones of the same name. The
  // hooks below, begin among them, are not part of a change unless changeFilm brings its own.
  if (isChange) return { ...flow, ...changeFilm(production, options) };
  return {
    ...flow,
    async begin() {
      // Neither question needs the other's answer.
      const pace = readPace(production, production.unclearPace);
      // The result of readPace is not awaited before this; it is handed to settlePace once earlier
      // people and product photos are dealt with.
      await tellEarlierPeople(production);
      await beforeMessage(production, () => placeProductPhotos(production, options.saveMedia));
      await settlePace(production, pace);
      // Pictures that have landed are recorded before lost ones are forgotten and redrawn ones
      // taken, so those steps work on the full list.
      await beforeMessage(production, async () => {
        await collectPictures(production);
        await takeLandedPictures(production);
        await forgetLostPictures(production);
        // Else what the model draws from these would pass for older.
        await takeRedrawnByHand(production);
        // Whoever goes on has the next stage look at it.
        if (production.from && !production.goesOn) await syncStoryboard(production);
        await takeWish(production);
      });
      // An end from settleLength stops here; takeUp runs only when there is none.
      return (await settleLength(production)) ?? takeUp(production);
    },
    async beforeStep() {
      await placeAnswered(production, options.saveMedia);
      const hasNews = await takeLandedPictures(production);
      await syncStoryboard(production);
      // Only pictures that have just arrived let the host go on from here. Without news end is
      // false, and the storyboard draft gets its turn.
      const end = hasNews && (await afterDrawing(production));
      return end || drafting.setupStoryboardDraft();
    },
    ownStep: drafting.ownStep,
    afterBatch: (entries) => afterBatch(production, entries),
    turnsToUser: (words) => stagePauseAt(production, pendingStagePauseTarget(production), words),
    closes: (words) => afterChange(production, words),
    async answered(card, answer) {
      const text = answerText(answer);
      const agrees = await recordModelQuestion(production, card, answer);
      // The last argument tells a picked option from words the user typed: it is true only if the
      // text equals a label on the card.
      await preloadTopic(
        production,
        text,
        card.options.some(({ label }) => label === text),
      );
      // A yes leads to clips only when all pictures are there; a yes at an earlier stage returns
      // undefined.
      return agrees && isDrawn(production) ? compileClips(production) : undefined;
    },
    stage: () => stageOf(production),
    isHalfDone: () => isHalfDone(production),
  };
}

/**
 * The options are bound once and the inner function serves each run. When openProduction yields
 * nothing, that empty value is returned and no drama flow is built.
 */
export const createDramaFlows =
  (options: DramaOptions): FilmFlow =>
  (run, meant) => {
    const production = openProduction(run, meant);
    return production && leadProduction(production, options);
  };
