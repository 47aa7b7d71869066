import type { AgentHistoryEntry } from "../../../common/records/agent";
import { asText, type Fields, isRecord, listOf, recordsOf } from "../../../common/values";
import type { SaveMedia } from "../../agent/run/attached";
import {
  CHANGE_NOTE,
  filmOf,
  hasFilms,
  historySinceFilm,
  joinFilm,
  leftBefore,
  type Meant,
  owesChange,
  saidSinceFilm,
  sinceWork,
} from "../../agent/run/earlier-films";
import { GO_ON } from "../../agent/run/hosting";
import { isOfUser, messageText } from "../../agent/run/messages";
import { isOneShot } from "../../agent/run/stage-gate";
import type { Checkpoint, Run } from "../../agent/run/state";
import { widenLimits } from "../../agent/run/tool-step";
import { readSkillPrompt } from "../../agent/skill-prompt";
import { wishesIn } from "../../agent/unattended";
import { createXijuGuard } from "../guard";
import { storyPrototypesIn } from "../guard/questions";
import { isRecreationSkill, LONG_DRAMA_SKILL_ID, resolveXijuSkillId } from "../guard/skills";
import type { DramaImageRecord } from "../pictures";
import { lengthsIn, tellsFilmLength, USUAL_SECONDS } from "../storyboard/lengths";
import { distinct } from "../text";
import { unfitFrames } from "./film";
import { takeAll, unclearPace } from "./pace";
import { stageBefore } from "./pauses";
import type { Production } from "./production";

export interface DramaOptions {
  /** Puts bytes into the media folder. */
  saveMedia: SaveMedia;
}

/** A first message that names its product asks for a film. */
const NAMES_PRODUCT = /产品\s*[:：]/;
/** Only dramas have their storyboards audited. */
export const howTo = (isDuanju: boolean) =>
  `改分镜：${isDuanju ? "audit_dialogue 通过后 " : ""}canvas_write_table；改图：用原标题重新 generate_image。`;
const HOW_WITH_CLIPS =
  "做好的是分镜和各段的视频节点，没有成片的段还没有出片。用户要出片：第一段还没有成片，就先只用 submit_video_node 提交它；有了成片，用 video_extract_voices 剪出音色，连到没有成片的各段，再提交它们；全部出片后用 video_stitch_clips 拼成一部。重做某段：submit_video_node；改它的时长或画幅也是，但先用 canvas_update_node 让提示词里的时间点落在新时长之内；换顺序、去掉一段或换配乐：用 video_stitch_clips 另拼一部；加一段剧情：先改分镜；片头、片尾和片子以外的镜头不进分镜，直接用 generate_video 建出来；换声音：用 generate_audio 录一段新音色，用 canvas_update_node 换进他说话的各段。用原标题重画的图会换进所有用到它的分段；用户只改其中一段的人物、场景或产品时，用没用过的编号（例如「场景_3A」）另画一张，只换进那一段，那一段的关键帧也照它重画。";

const MOST_SAID = 4;

const BARE_START = /^(?:好的?|请|那就|那|[，,\s])*开始(?:做|吧|制作|[。！!\s])*$/;

/** Of the next film's order is only what was said to its own skill, without a break, and of no film that is there. */
function saidOfNext(run: Run, skillId: string): AgentHistoryEntry[] {
  const since = sinceWork(run);
  const others = since.findLastIndex((entry) => entry.role === "assistant" && entry.skillId !== skillId);
  const talk = leftBefore(run).flatMap(({ isUndecided, stopReason, userGoal, talk: before }) => {
    const said = recordsOf(before).map(({ content }) => content);
    if (!isUndecided) return said;
    // Who has stopped it unread wants it no more, unless they have said it again since.
    const isLast = since.findLastIndex(({ content }) => content === userGoal) === said.length;
    return stopReason === "cancelled" && isLast ? userGoal : [];
  });
  // An order that is sent again or taken up is the goal by now.
  const known = [run.userGoal, ...talk];
  return since.slice(others + 1).filter(({ content }) => !known.includes(content));
}

/** Who comes back to a question that nobody had answered, or only says 开始, has told of the film before. */
function saidBefore(run: Run, skillId: string, isNext: boolean): string[] {
  const { message } = run.input;
  if (NAMES_PRODUCT.test(message)) return [];
  const entries = isNext ? saidOfNext(run, skillId) : historySinceFilm(run);
  const textOf = ({ role, content }: AgentHistoryEntry) => (role === "user" ? asText(content) : "");
  // Another skill, or none, may have been asked for something else about another product.
  const isOrder = (entry: AgentHistoryEntry, index: number) =>
    textOf(entry) !== "" &&
    entries.slice(index).find(({ role }) => role === "assistant")?.skillId === skillId;
  const named = entries.findLastIndex(
    (entry, index) => NAMES_PRODUCT.test(textOf(entry)) && isOrder(entry, index),
  );
  const begun = named < 0 ? entries.findIndex(isOrder) : named;
  const told = (begun < 0 ? entries : entries.slice(begun))
    .map(textOf)
    .filter((text) => text && !GO_ON.test(text));
  if (begun >= 0) return told.slice(-MOST_SAID);
  return BARE_START.test(message) ? told.slice(-1) : [];
}

/** Without the film that the message is about, every picture would be bought again. */
function takeOver({ run, guard, goesOn, isChange, confirmedStage }: Production, film: Checkpoint) {
  const how = `${howTo(guard.isDuanju)}改完简短回复即可。`;
  if (isChange) joinFilm(run, film, CHANGE_NOTE + HOW_WITH_CLIPS + how);
  else if (film.stopReason === "stage_pause" && !goesOn && confirmedStage === 0) {
    guard.state.stageQuestions.delete(guard.state.finishedStage);
    joinFilm(run, film, `用户还没有确认上一阶段，先不要进入下一阶段。请只按下面这条消息修改。${how}`);
  } else joinFilm(run, film);
}

/** The run's guard, from its checkpoint, from the film that it goes on with, or new; undefined when no staged skill is in force. */
export function openProduction(run: Run, meant: Meant): Production | undefined {
  const { film, wants, follows = false } = meant;
  const { input, services, context, skillId, skillPrompt } = run;
  const from = film ?? input.resume ?? undefined;
  const { xijuGuard: kept, deletedPictures } = from ?? ({} as Partial<Checkpoint>);
  const saved: Fields | undefined = isRecord(kept) ? { ...kept, deletedPictures } : undefined;
  const said = saidSinceFilm(run);
  const sources = {
    skillId,
    skillPrompt,
    message: input.message,
    conversation: said.map(messageText),
    savedSkillId: asText(saved?.activeSkillId),
  };
  const [staged, isRefRec] = [resolveXijuSkillId(sources), isRecreationSkill(sources)];
  if (!staged && !isRefRec) return undefined;

  const earlier = said.filter(isOfUser).map(messageText);
  const goal = asText(film?.userGoal ?? run.userGoal);
  const guard = createXijuGuard({
    isRefRec,
    saved,
    skillId: staged,
    autoStagePipeline: input.autoStagePipeline,
    videoModelId: context.videoModelId,
    message: `${goal}\n${input.message}`,
    earlier,
    skillsAvailable: services.skills !== undefined,
    editsFilms: (tool) => services.registry.get(tool)?.leaves === "edited film",
    storyPrototypes: () =>
      storyPrototypesIn(
        services.skills?.readFile(LONG_DRAMA_SKILL_ID, "references/story-ideas.md").data?.content ?? "",
      ),
  });
  guard.state.isNewFilm ||= !saved && (wants === "new" || NAMES_PRODUCT.test(input.message));
  if (from?.stopReason === "stage_pause") guard.state.finishedStage = stageBefore(Number(from.nextStage));
  if (!from) guard.state.saidBefore = saidBefore(run, staged, wants === "new" && hasFilms(run));
  if (guard.state.filmSeconds.length === 0) {
    const texts = [wishesIn(input.extraSystemRules), ...guard.state.saidBefore, goal];
    for (const text of texts) guard.hearLength(text);
    const { filmSeconds } = guard.state;
    // What may be said of the product does not settle the film's length.
    if (guard.isDaihuoShipin && filmSeconds.length === 1 && !texts.some(tellsFilmLength))
      guard.state.filmSeconds = distinct([USUAL_SECONDS, ...filmSeconds]);
  }
  const isNews = from !== undefined && wants !== "other" && input.message !== from.message;
  const saysPace = isOneShot(input.message) && (isNews || !saved);
  // What its order says was read when the film began.
  if (saved && !saysPace) guard.state.oneShotMode = saved.oneShotMode === true;
  const unread =
    saved?.oneShotMode === true ? "" : unclearPace({ run, guard }, saysPace ? input.message : goal);
  if (isNews) guard.hearLength(input.message);
  context.xijuGuard = guard;
  run.skillId ||= staged;
  run.skillPrompt ||= readSkillPrompt(staged, services.skills);
  widenLimits(run);
  const goesOn = film ? wants === "go_on" : input.message === from?.message;
  const isDrawn = !!from && guard.isStage5CompleteForOneShot();
  const isChange = film ? filmOf(film)!.isDone : from?.isChange === true;
  const wantsAll = meant.wantsAll === true && wants !== "other" && !isChange;
  const agreesAfter = meant.goesOnAfter === true && film?.stopReason === "stage_pause";
  const lacksPictures = from?.lacksPictures === true;
  const triesAgain = isDrawn && goesOn && lacksPictures;
  const production: Production = {
    run,
    guard,
    from,
    goesOn,
    confirmedStage: agreesAfter ? guard.state.finishedStage : 0,
    referenceBatch: 0,
    done: new Set(),
    isChange,
    isRevised: isDrawn && !lacksPictures && (!goesOn || owesChange(from)),
    unclearPace: wantsAll ? "" : unread,
    namesLength: isNews && lengthsIn(input.message).length > 0,
    follows,
    lacksPictures: lacksPictures && !triesAgain,
    triesAgain,
    lacksClips: from?.lacksClips === true,
    tableBefore: null,
    // Whoever has the film go on wants them after all.
    declinedClips: goesOn ? [] : listOf(from?.declinedClips).map(Number),
    knownPictures: [...guard.state.generatedImages, ...(listOf(from?.deletedPictures) as DramaImageRecord[])],
    toldFrames: [],
    lostPictures: [],
  };
  if (isNews && !goesOn) guard.state.laterWishes.push(input.message);
  if (production.isChange) {
    Object.assign(guard, { isFilmed: true, strictSequence: false });
    // Those that are there would be laid once more, beside what the message wants.
    if (film && !(goesOn && owesChange(film))) guard.state.auditedVideoClips.clear();
    production.toldFrames = unfitFrames(production).map(({ title }) => title);
  }
  if (film) takeOver(production, film);
  if (wantsAll) takeAll(production);
  return production;
}
