import { audioSourceOf } from "../../../../../common/planning/long/records";
import { friendlyMessage } from "../../../../friendly-message";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { mayPay } from "../../../generation/access";
import { CANCEL, openDialog, paragraph, priceLine } from "../../dialog";
import { asOneStep, holdGroup, workOn } from "../../group-work";
import { isShotReady, isShotRunning } from "../../shot-runs";
import {
  isLongFilm,
  isLongGroup,
  isLongShot,
  type LongNode,
  type LongWork,
  longformFrameRows,
  longShotById,
  numbersOf,
  shotHasDialogue,
} from "../group";
import { attachTail, prepareContinuationContext, takeTail } from "./continuation";
import {
  anchorsOfFrames,
  attachPictures,
  ensureAnchorsOfFrames,
  ensureHardCutKeyframesReady,
  ensureStoryBibleReady,
  missingPictures,
} from "./pictures";
import { compileLongfilmShotNodePrompt } from "./references";
import { chainsOf, RUNNING, runChain } from "./run";
import { ensureLongfilmVoiceBank, samplesToBuy, wireFilmVoices } from "./voices";

/* A shot or a first frame that is ordered alone gets what a run would give it. */

interface Order {
  group: LongNode;
  shot: LongNode;
  isFrame: boolean;
  /** The shots that it continues, from the last finished one on. */
  before: LongNode[];
  pictures: CanvasNode[];
}

function orderOf(canvas: Canvas, node: CanvasNode): Order | undefined {
  const group = canvas.nodeById(node.parentId);
  // The clips of a short drama have their pictures from its agent.
  if (!isLongGroup(group) || !isLongFilm(group) || !group.longform.plan) return undefined;
  if (!isLongShot(node)) {
    const row = longformFrameRows(canvas, group).find(({ frame }) => frame?.id === node.id);
    if (!row || node.longfilmFrame?.isTailBridge) return undefined;
    const pictures = anchorsOfFrames(canvas, group, [node]);
    return { group, pictures, shot: row.video, isFrame: true, before: [] };
  }
  const chain = chainsOf(canvas, group).find((one) => one.some(({ id }) => id === node.id)) ?? [node];
  const earlier = chain.slice(
    0,
    chain.findIndex(({ id }) => id === node.id),
  );
  // One that has the end of an earlier take can do without a new one.
  const goesOn = node.longform.isContinuation && !earlier.slice(-1).some(isShotReady);
  const before = goesOn ? [] : earlier.slice(Math.max(0, earlier.findLastIndex(isShotReady)));
  const due = [...before.filter((shot) => !isShotReady(shot)), node].map(({ id }) => id);
  return {
    group,
    before,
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
  attachPictures(canvas, group, new Set([shot.id]));
  wireFilmVoices(canvas, group, shot);
  compileLongfilmShotNodePrompt(canvas, group, shot);
}

async function finish(canvas: Canvas, work: LongWork, id: string) {
  const order = await work.land(() => {
    const shot = longShotById(canvas, id);
    const found = shot && orderOf(canvas, shot);
    if (found) dress(canvas, found);
    return found;
  });
  if (!order) return;
  if (lacksTail(order)) await prepareContinuationContext(canvas, work, id, order.before.at(-1)?.id);
}

const namesOf = (nodes: CanvasNode[]) => nodes.map(({ title }) => `「${title}」`).join("");

/** What comes before a card's own generation; nothing when it is no part of a film. */
export function filmOrderQuestion(canvas: Canvas, node: CanvasNode) {
  const clips = canvas.nodeById(node.parentId);
  const order = orderOf(canvas, node);
  if (!order) {
    if (isLongShot(node) && isLongGroup(clips) && isLongFilm(clips)) wireFilmVoices(canvas, clips, node);
    return undefined;
  }
  const { group, shot, isFrame, before, pictures } = order;
  const clipsToMake = before.filter((one) => !isShotReady(one));
  const isSpoken = !isFrame && audioSourceOf(group.longform) === "segments" && shotHasDialogue(shot);
  const samples = isSpoken ? samplesToBuy(canvas, group) : [];
  const only = new Set([...clipsToMake, shot].map(({ id }) => id));
  const project = canvas.projectMark();

  if (pictures.length + clipsToMake.length + samples.length === 0) {
    if (isFrame) return undefined;
    return async (goOn: () => unknown) => {
      const work = workOn(canvas, group, { project, isOver: () => false, tell() {} });
      try {
        await finish(canvas, work, node.id);
      } catch (error) {
        return canvas.toast(friendlyMessage(error), "alert");
      }
      return goOn();
    };
  }

  async function prepare(held: LongWork): Promise<boolean> {
    if (clipsToMake.length > 0 && !(await mayPay(canvas, "video", project))) return false;
    if (pictures.length > 0 && !(await mayPay(canvas, "image", project))) return false;
    const work = asOneStep(canvas, held, await held.read(() => canvas.pushHistory()));
    if (isFrame) {
      await ensureAnchorsOfFrames(canvas, work, [node.id]);
      return true;
    }
    await ensureStoryBibleReady(canvas, work, only);
    await ensureHardCutKeyframesReady(canvas, work, only);
    if (isSpoken) await ensureLongfilmVoiceBank(canvas, work);
    const due = new Set(clipsToMake.map(({ id }) => id));
    await runChain({ canvas, work, isFilm: true, due }, before);
    await finish(canvas, work, node.id);
    return true;
  }
  const parts = [
    namesOf(pictures),
    samples.length > 0 && "角色音色",
    clipsToMake.length > 0 && `第 ${numbersOf(clipsToMake)} 段`,
  ];
  const holding = { kind: RUNNING, label: "准备中…", sourceId: group.longform.sourceId };
  return (goOn: () => unknown) =>
    openDialog(canvas, {
      title: node.title,
      icon: "sparkles",
      body:
        paragraph(`它要用到的${parts.filter(Boolean).join("、")}还没有生成，会先生成这些。`) +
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
  const order = node.longfilmFrame && orderOf(canvas, node);
  const lead = order?.pictures.find(({ longfilmAnchor }) => longfilmAnchor);
  if (!lead) return "";
  return lead.recoveryId || isShotRunning(canvas, lead)
    ? `「${node.title}」要用的「${lead.title}」已经下单、还没出图：等图出来再画这一张，不要重画`
    : `「${node.title}」要用的「${lead.title}」还没有图。先用 generate_image 照那张卡上的提示词画好（标题照旧），再画这一张`;
}

/** For an agent, which orders what it reads: why a shot cannot be sent yet, or what is still to be fetched for it. */
export function readyForAgent(canvas: Canvas, node: CanvasNode) {
  const clips = canvas.nodeById(node.parentId);
  if (!isLongShot(node) || isShotRunning(canvas, node) || !isLongGroup(clips) || !isLongFilm(clips))
    return {};
  return canvas.inStep(undefined, () => {
    const order = orderOf(canvas, node);
    if (!order) {
      wireFilmVoices(canvas, clips, node);
      return {};
    }
    const { pictures, before, group } = order;
    const missing = before.filter((shot) => !isShotReady(shot));
    const underWay = pictures.filter((one) => one.recoveryId || isShotRunning(canvas, one));
    if (underWay.length > 0)
      return { missing: `这一段要用的${namesOf(underWay)}已经下单、还没出图：等图出来再提交，不要重画` };
    if (pictures.length > 0)
      return {
        missing: `这一段要用的${namesOf(pictures)}还没有图。先用 generate_image 照这些卡上的提示词和上游图画好（标题照旧，先画「定妆参考」和「场景空镜」），再提交这一段`,
      };
    if (missing.length > 0)
      return { missing: `这一段接着上一段演：先提交第 ${numbersOf(missing)} 段，出片后再提交这一段` };
    dress(canvas, order);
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
