import { DIALOGUE_OPENING } from "../../../../../common/models/dialogue";
import { orientationOf } from "../../../../../common/models/resolution";
import { speakersOf } from "../../../../../common/planning/long/film-speakers";
import { friendlyMessage } from "../../../../friendly-message";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { mayPay } from "../../../generation/access";
import { CANCEL, openDialog, type PlannerDialog, paragraph, priceLine } from "../../dialog";
import { asOneStep, holdGroup, refusesAsBusy, workOn } from "../../group-work";
import { isShotReady, isShotRunning } from "../../shot-runs";
import {
  isLongFilm,
  isLongGroup,
  isLongShot,
  type LongNode,
  type LongWork,
  longformFrameRows,
  longformShots,
  longShotById,
  numbersOf,
  shotOf,
} from "../group";
import { beginningOf, oldBeginning } from "../look";
import { ASKING } from "./asking";
import { adoptUsersPrompt, rowOn, whoIsThere } from "./changed-card";
import { attachTail, prepareContinuationContext, takeTail } from "./continuation";
import { until, whileRunning } from "./making";
import {
  anchorsOfFrames,
  attachPictures,
  ensureAnchorsOfFrames,
  ensureHardCutKeyframesReady,
  ensureStoryBibleReady,
  missingPictures,
} from "./pictures";
import { compileLongfilmShotNodePrompt } from "./references";
import { chainsOf, RUNNING, rewordedIn, runChain } from "./run";
import { talkIn } from "./speakers";
import { clipsHeard, clipsToHear, tryLockGroupVoicesFromSeedShot } from "./voice-cuts";
import { ensureLongfilmVoiceBank, samplesOf, samplesToBuy } from "./voice-samples";
import { getsVoices, voicesComing, wireFilmVoices } from "./voice-wiring";
import { whoSpeaks } from "./who-speaks";
import { voicedPeople } from "./whose-voice";

/* A shot or a first frame that is ordered alone gets what a run would give it. */

interface Order {
  group: LongNode;
  shot: LongNode;
  isFrame: boolean;
  /** The shots that it continues, from the last finished one on. */
  before: LongNode[];
  pictures: CanvasNode[];
  /** Made or being made; whoever speaks in them speaks here, too. */
  heard: LongNode[];
}

/** Those of its chain before a shot: it goes on from the last. */
function earlierThan(canvas: Canvas, group: LongNode, shot: LongNode): LongNode[] {
  const chain = chainsOf(canvas, group).find((one) => one.some(({ id }) => id === shot.id)) ?? [shot];
  return chain.slice(
    0,
    chain.findIndex(({ id }) => id === shot.id),
  );
}

/** The shot whose end a shot begins with. */
export function previousOf(canvas: Canvas, node: CanvasNode): LongNode | undefined {
  const group = canvas.nodeById(node.parentId);
  return isLongShot(node) && isLongGroup(group) && isLongFilm(group)
    ? earlierThan(canvas, group, node).at(-1)
    : undefined;
}

function orderInFilm(canvas: Canvas, node: CanvasNode): Order | undefined {
  const group = canvas.nodeById(node.parentId);
  if (!isLongGroup(group) || !isLongFilm(group)) return undefined;
  if (!isLongShot(node)) {
    const row = longformFrameRows(canvas, group).find(({ frame }) => frame?.id === node.id);
    if (!row || !group.longform.plan || node.longfilmFrame?.isTailBridge) return undefined;
    const pictures = anchorsOfFrames(canvas, group, [node]);
    return { group, pictures, shot: row.video, isFrame: true, before: [], heard: [] };
  }
  const heard = clipsHeard(canvas, clipsToHear(canvas, group, node));
  const earlier = earlierThan(canvas, group, node);
  // One that has the end of an earlier take can do without a new one.
  const goesOn = node.longform.isContinuation && !earlier.slice(-1).some(isShotReady);
  const before = goesOn ? [] : earlier.slice(Math.max(0, earlier.findLastIndex(isShotReady)));
  const due = [...before.filter((shot) => !isShotReady(shot)), node].map(({ id }) => id);
  return {
    group,
    before,
    heard,
    shot: node,
    isFrame: false,
    pictures: missingPictures(canvas, group, new Set(due)),
  };
}

/** Whether it goes on from a take whose end it has not got. */
const lacksTail = ({ shot, before }: Order) => {
  const previous = before.at(-1);
  return previous !== undefined && !(isShotReady(previous) && shot.longform.tailOf === previous.src);
};

/** Once everything is made. */
function dress(canvas: Canvas, { group, shot }: Order) {
  const isPlanned = Boolean(group.longform.plan);
  if (isPlanned) {
    canvas.aboutWords([shot], () => adoptUsersPrompt(canvas, group, shot));
    attachPictures(canvas, group, new Set([shot.id]));
  }
  canvas.aboutWords([shot], () => {
    wireFilmVoices(canvas, group, shot);
    if (isPlanned) compileLongfilmShotNodePrompt(canvas, group, shot);
  });
}

async function finish(canvas: Canvas, work: LongWork, id: string) {
  const order = await work.land(() => {
    const shot = longShotById(canvas, id);
    const found = shot && orderInFilm(canvas, shot);
    if (found) dress(canvas, found);
    return found;
  });
  if (!order) return;
  if (lacksTail(order)) await prepareContinuationContext(canvas, work, id, order.before.at(-1)?.id);
}

/** For a card that its film would otherwise hold back. */
const ALONE = "要先单独生成这一段，点它时长旁的「改成可调」：它会从这部片子里摘出来";

const quotedTitles = (nodes: CanvasNode[]) => nodes.map(({ title }) => `「${title}」`).join("");

/** Who speaks in a shot, and how its first frame is drawn, is told by its card as it is now. */
function orderAsWritten(canvas: Canvas, node: CanvasNode) {
  const [film, shot] = [canvas.nodeById(node.parentId), shotOf(canvas, node)];
  if (shot && !isShotRunning(canvas, shot) && isLongGroup(film) && film.longform.plan)
    canvas.aboutWords([shot], () => adoptUsersPrompt(canvas, film, shot));
  return orderInFilm(canvas, node);
}

/** What is still to be asked about who is in a shot before it, or its first frame, is ordered. */
export function whomToAskFor(canvas: Canvas, node: CanvasNode) {
  const [film, shot] = [canvas.nodeById(node.parentId), shotOf(canvas, node)];
  if (!shot || !isLongGroup(film)) return undefined;
  const work = workOn(canvas, film, { project: canvas.projectMark(), isOver: () => false, tell() {} });
  const isDue = ({ id }: LongNode) => id === shot.id;
  return whoIsThere(canvas, film, work, isDue) ?? whoSpeaks(canvas, film, work, isDue);
}

type Question = (goOn: () => unknown) => unknown;

/** Whoever has an answer waits for the clip that was pressed before, and its dialog: none would else see the other coming. */
const turns = new WeakMap<Canvas, Promise<unknown>>();

/** What comes before a card's own generation; nothing when it is no part of a film. */
export function filmOrderQuestion(canvas: Canvas, node: CanvasNode): Question | undefined {
  const [ask, mark] = [whomToAskFor(canvas, node), canvas.projectMark()];
  if (!ask) return questionBefore(canvas, node);
  return async (goOn) => {
    // Whoever presses again and then stops it has stopped it.
    if (canvas.videoBusyEntryOf(node)?.label === ASKING) return;
    let isStopped = false;
    const busy = canvas.beginVideoBusy(node, ASKING, () => {
      isStopped = true;
      busy?.end();
    });
    const before = turns.get(canvas);
    const order = async () => {
      try {
        await ask();
        await before;
      } finally {
        busy?.end();
      }
      if (isStopped) return;
      const then = await canvas.workIn(mark, (): Question | undefined => {
        const now = canvas.nodeById(node.id);
        return now && (questionBefore(canvas, now) ?? ((next) => next()));
      });
      await then?.(goOn);
    };
    let isOver = false;
    const isComing = () => canvas.workIn(mark, () => isShotRunning(canvas, canvas.nodeById(node.id) ?? node));
    const ordered = order().finally(() => (isOver = true));
    turns.set(
      canvas,
      until(async () => (isOver && canvas.ui.modalRoot.hidden) || (await isComing())),
    );
    await ordered;
  };
}

function questionBefore(canvas: Canvas, node: CanvasNode): Question | undefined {
  const order = orderAsWritten(canvas, node);
  if (!order) return undefined;
  const { group, shot, isFrame, before, pictures, heard } = order;
  const clipsToMake = before.filter((one) => !isShotReady(one));
  const isSpoken = !isFrame && getsVoices(canvas, group, shot);
  const samples = isSpoken ? samplesToBuy(canvas, group) : [];
  // Also those that somebody is having made at this moment.
  const lacksSamples =
    isSpoken && samplesOf(canvas, group).some(({ known }) => !known || !isShotReady(known));
  const only = new Set([...clipsToMake, shot].map(({ id }) => id));
  const project = canvas.projectMark();
  const old = oldBeginning(canvas, node);
  /** Whoever has gone on to another project meanwhile would have it made there, without its pictures. */
  async function ask(question: PlannerDialog) {
    // Whoever is asked something else answers that first.
    await until(() => canvas.ui.modalRoot.hidden);
    if (canvas.projectMark() === project) openDialog(canvas, question);
    else canvas.toast(`「${node.title}」还没有提交：回到它的项目，再点一次生成`, "alert");
  }

  if (pictures.length + clipsToMake.length + heard.length === 0 && !lacksSamples) {
    if (isFrame) return undefined;
    if (!group.longform.plan) return void dress(canvas, order);
    const orderNow = async (goOn: () => unknown) => {
      const work = workOn(canvas, group, { project, isOver: () => false, tell() {} });
      try {
        await finish(canvas, work, node.id);
      } catch (error) {
        return canvas.toast(friendlyMessage(error), "alert");
      }
      return goOn();
    };
    if (!old) return orderNow;
    return (goOn: () => unknown) =>
      ask({
        title: node.title,
        icon: "alert",
        body: paragraph(old),
        actions: [CANCEL, { label: "仍这样生成", run: () => orderNow(goOn) }],
      });
  }

  async function prepare(held: LongWork): Promise<boolean> {
    if (clipsToMake.length > 0 && !(await mayPay(canvas, "video", project))) return false;
    if (pictures.length > 0 && !(await mayPay(canvas, "image", project))) return false;
    const reworded = await rewordedIn(canvas, held);
    const work = asOneStep(canvas, held, await held.read(() => canvas.pushHistory()));
    if (isFrame) {
      await ensureAnchorsOfFrames(canvas, work, [node.id]);
      return true;
    }
    await ensureStoryBibleReady(canvas, work, only);
    await ensureHardCutKeyframesReady(canvas, work, only);
    const due = new Set(clipsToMake.map(({ id }) => id));
    for (const { id } of heard) {
      await whileRunning(canvas, work, id);
      const speakers = (await work.read((now) => voicedPeople(canvas, now))) ?? new Set();
      const wanted = new Set([...due, node.id]);
      // An undo leaves them on the canvas: they are paid for, and others speak with them.
      await tryLockGroupVoicesFromSeedShot(canvas, held, id, speakers, wanted).catch((error) => {
        throw new Error(`${friendlyMessage(error)}。${ALONE}`);
      });
    }
    if (isSpoken) await ensureLongfilmVoiceBank(canvas, work);
    await runChain({ canvas, work, isFilm: true, due, reworded }, before);
    await finish(canvas, work, node.id);
    return true;
  }
  const parts = [
    quotedTitles(pictures),
    lacksSamples && "角色音色",
    clipsToMake.length > 0 && `第 ${numbersOf(clipsToMake)} 段`,
  ].filter(Boolean);
  // Its beginning is drawn anew first; one that fails again keeps its old picture.
  const isRedrawn = pictures.some(({ longfilmFrame }) => longfilmFrame);
  const body = [
    parts.length > 0 && `它要用到的${parts.join("、")}还没有生成，会先生成这些。`,
    old && isRedrawn && "要是起点帧没画成，开头仍是旧定妆。",
    heard.length > 0 &&
      `第 ${numbersOf(heard)} 段里有同一个人说话：会先${heard.every(isShotReady) ? "" : "等它出片，再"}听一遍，把音色留给这一段，另用文本额度。`,
    // The order stands nowhere yet.
    !heard.every(isShotReady) && "等的时候刷新页面或退出程序，这一段就不会下单，要再点一次生成。",
  ].filter(Boolean);
  const holding = { kind: RUNNING, label: "准备中…", sourceId: group.longform.sourceId };
  return (goOn: () => unknown) =>
    !refusesAsBusy(canvas, group) &&
    ask({
      title: node.title,
      icon: "sparkles",
      body:
        (old && !isRedrawn ? paragraph(old) : "") +
        paragraph(body.join("")) +
        priceLine(canvas, [
          ...[...pictures, ...clipsToMake].filter((one) => !one.recoveryId && !isShotRunning(canvas, one)),
          ...samples,
          node,
        ]),
      actions: [
        CANCEL,
        {
          label: "一起生成",
          run: async () => void ((await holdGroup(canvas, group, holding, prepare)) && (await goOn())),
        },
      ],
    });
}

/**
 * For an agent that draws a first frame: why it cannot yet. Its card can do without the scene, but not without the lead.
 */
export function frameLacks(canvas: Canvas, node: CanvasNode): string {
  const order = node.longfilmFrame && orderInFilm(canvas, node);
  const lead = order?.pictures.find(({ longfilmAnchor }) => longfilmAnchor);
  if (!lead) return "";
  return lead.recoveryId || isShotRunning(canvas, lead)
    ? `「${node.title}」要用的「${lead.title}」已经下单、还没出图：等图出来再画这一张，不要重画`
    : `「${node.title}」要用的「${lead.title}」还没有图。先用 generate_image 照那张卡上的提示词画好（标题照旧），再画这一张`;
}

/**
 * Words that an agent orders a shot with, as they are to stand on its card first, so that its film follows them. Those
 * that tell only the picture take the place of its text there, and the shot keeps its line; nothing where that text has several
 * places, or its user has laid it out.
 */
export function wordsForCard(canvas: Canvas, node: CanvasNode, words: string): string | undefined {
  const film = canvas.nodeById(node.parentId);
  if (!isLongShot(node) || !isLongGroup(film) || isShotRunning(canvas, node)) return undefined;
  if (!film.longform.plan) {
    const talk = talkIn(canvas, film);
    const speaking = (prompt: string) => {
      const clips = talk?.clips.map((one) => (one.id === node.id ? { ...one, prompt } : one)) ?? [];
      const told = speakersOf({ titleOf: String, voices: [], ...talk, clips });
      return (told.clips.get(node.id) ?? []).map(({ key }) => told.rootOf(key)).join();
    };
    // Whoever comes into it would speak in the voice of whom its card tells.
    return speaking(words) === speaking(node.prompt ?? "") ? undefined : words;
  }
  const { prompt = "", longform } = node;
  const { text, line, isOwn } = rowOn(canvas, film, node);
  const hasLine = (one: string) => one.includes(DIALOGUE_OPENING);
  const ordered = { ...node, prompt: words, longform: { ...longform, dialogue: line } };
  if (hasLine(words) || !hasLine(canvas.generationPromptFor(ordered))) return words;
  return text && !isOwn && prompt.includes(text) ? prompt.replace(text, () => words) : undefined;
}

const isAlike = (ratio = "", other = "") => orientationOf(ratio) === orientationOf(other);

/** Why a shot that is ordered in another shape would begin with a picture in its old one. */
function oldShape(canvas: Canvas, { group, shot }: Order, ratio: string): string {
  const from = beginningOf(canvas, group, shot);
  // What its user has put there stays.
  if (!from || from.imported) return "";
  if (isLongShot(from))
    return isShotReady(from) && isAlike(from.videoRatio, ratio)
      ? ""
      : `这一段接着第 ${numbersOf([from])} 段演，那一段还没有 ${ratio} 的成片：先照 ${ratio} 提交它，出片后再提交这一段`;
  return !from.prompt || isAlike(from.imageRatio, ratio)
    ? ""
    : `这一段从「${from.title}」开始，那张图还不是 ${ratio} 的。先用 generate_image 照它的提示词和上游图重画成 ${ratio}（标题照旧），再提交这一段`;
}

/**
 * For an agent, which orders what it reads: why a shot cannot be sent yet, or what is still to be fetched for it. Agents
 * outside cannot cut voices out of a film. `ratio`: the shape that is ordered, where it is named.
 */
export function readyForAgent(
  canvas: Canvas,
  node: CanvasNode,
  { ratio, ...can }: { bringVoices?: boolean; cutVoices?: boolean; ratio?: string } = {},
) {
  if (!isLongShot(node) || isShotRunning(canvas, node)) return {};
  const otherRatio = ratio && !isAlike(node.videoRatio, ratio) ? ratio : "";
  return canvas.inStep(undefined, () => {
    const order = orderAsWritten(canvas, node);
    if (!order) return {};
    const {
      pictures,
      before,
      group,
      heard: [heard],
    } = order;
    const missing = before.filter((shot) => !isShotReady(shot));
    const underWay = pictures.filter((one) => one.recoveryId || isShotRunning(canvas, one));
    if (underWay.length > 0)
      return { missing: `这一段要用的${quotedTitles(underWay)}已经下单、还没出图：等图出来再提交，不要重画` };
    if (pictures.length > 0)
      return {
        missing: `这一段要用的${quotedTitles(pictures)}还没有图。先用 generate_image 照这些卡上的提示词和上游图画好（标题照旧，${otherRatio && `画幅 ${otherRatio}，`}先画「定妆参考」和「场景空镜」），再提交这一段`,
      };
    if (missing.length > 0)
      return { missing: `这一段接着上一段演：先提交第 ${numbersOf(missing)} 段，出片后再提交这一段` };
    const previous = previousOf(canvas, node);
    if (previous && isShotRunning(canvas, previous))
      return { missing: `这一段接着上一段演：第 ${numbersOf([previous])} 段正在重做，等它出片再提交这一段` };
    const spoken = voicesComing(canvas, group, node);
    if (spoken.length > 0) {
      // Whoever orders it once more waits for what is connected to it.
      dress(canvas, order);
      return { missing: `这一段要用的${quotedTitles(spoken)}正在录：等它录好再提交，不要重录` };
    }
    // One that has failed holds up none: the next one lends the voices.
    const others = clipsToHear(canvas, group, node)
      .map(({ clip }) => clip)
      .filter(({ status }) => status !== "error");
    const [first] = longformShots(canvas, group).filter((one) => one === node || others.includes(one));
    const isMade = heard !== undefined && isShotReady(heard);
    const isAgain = isShotReady(node);
    // One that is made again waits for none that is not there.
    const lender = isMade ? heard : isAgain ? node : first;
    const then = isAgain
      ? "连到这一段，再提交它"
      : "连到其余各段，再提交它们；最后用 video_stitch_clips 拼成一部";
    const place = `第 ${numbersOf([lender])} 段`;
    if (!can.bringVoices && lender !== node && (can.cutVoices || !isMade))
      return {
        missing: `这一段里说话的人，${place}（${lender.id}）里也有：这样提交，同一个人每段都是另一副嗓子。先${isMade ? "" : `只做${place}，等它出片；再`}用 video_extract_voices 剪出音色，${then}`,
      };
    dress(canvas, order);
    const old = otherRatio && oldShape(canvas, order, otherRatio);
    if (old) return { missing: old };
    const src = before.at(-1)?.src;
    if (!src || !lacksTail(order)) return {};
    return {
      /** Answers what is to be done with what it has fetched. */
      async fetch() {
        const tail = await takeTail(canvas, node, src);
        return () => {
          const [shot, film] = [longShotById(canvas, node.id), canvas.nodeById(group.id)];
          if (!shot || !isLongGroup(film)) return;
          attachTail(canvas, film, shot, src, tail);
          compileLongfilmShotNodePrompt(canvas, film, shot);
        };
      },
    };
  });
}
