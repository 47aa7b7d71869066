import { longfilmAnchorIdea, longfilmLooks, lookOnCard } from "../../../../common/planning/long/shot-prompts";
import { stripPromptMarkers } from "../../../../common/prompts/prompt-tokens";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { isShotReady, isShotRunning } from "../shot-runs";
import { isLongFilm, isLongGroup, type LongNode, longfilmAnchorNode, longformFrameRows } from "./group";
import { isUsersPrompt, writePrompt } from "./run/references";

/*
 * The lead's card says how the lead looks. Whatever is still to be drawn from it says the same; what was drawn from an
 * earlier picture is told of.
 */

const usesLead = ({ longform }: LongNode) => longform.usesAnchor !== false;

/** Until the picture is there: then its text may be changed without it. */
function passLookOn(canvas: Canvas, group: LongNode, card: CanvasNode) {
  const { storyBible, sourceId, source } = group.longform;
  const [lead, ...others] = storyBible?.characters ?? [];
  if (!storyBible || !lead?.appearance || !card.prompt?.trim() || isShotReady(card)) return;
  const idea = longfilmAnchorIdea(stripPromptMarkers(canvas.nodeById(sourceId)?.prompt ?? ""), source);
  const appearance = lookOnCard(card.prompt, lead.name, idea);
  if (!appearance || appearance === lead.appearance) return;

  const told = (look: string) => longfilmLooks([{ ...lead, appearance: look }], [lead.name]);
  const [before, now] = [told(lead.appearance), told(appearance)];
  const renewed = (text = "") => text.replaceAll(before, () => now);
  canvas.inStep(undefined, () => {
    group.longform.storyBible = { ...storyBible, characters: [{ ...lead, appearance }, ...others] };
    for (const { video, frame } of longformFrameRows(canvas, group)) {
      if (frame?.prompt && !isShotReady(frame)) frame.prompt = renewed(frame.prompt);
      if (isShotReady(video) || isShotRunning(canvas, video)) continue;
      const prompt = renewed(video.prompt);
      if (isUsersPrompt(video)) video.prompt = prompt;
      else writePrompt(video, prompt);
      const { looks, rawPrompt } = video.longform;
      Object.assign(video.longform, {
        looks: renewed(looks),
        ...(rawPrompt && { rawPrompt: renewed(rawPrompt) }),
      });
    }
  });
}

/** What is ordered now is drawn from the picture that is there now. */
function noteLead(canvas: Canvas, group: LongNode, { src }: CanvasNode) {
  for (const { video, frame } of longformFrameRows(canvas, group)) {
    if (!usesLead(video)) continue;
    if (video.status === "queued") video.longform.leadSrc = src;
    if (frame?.longfilmFrame && frame.status === "queued") frame.longfilmFrame.leadSrc = src;
  }
}

/** "第 1、3 段", whose clip or first frame shows the lead as they were; empty when there is none. */
export function outdatedShots(canvas: Canvas, group: LongNode): string {
  const card = longfilmAnchorNode(canvas, group);
  if (!card?.src || !isShotReady(card)) return "";
  const isOld = (node: CanvasNode | undefined, leadSrc = card.src) =>
    node !== undefined && isShotReady(node) && leadSrc !== card.src;
  const numbers = longformFrameRows(canvas, group).flatMap(({ video, frame }, at) =>
    isOld(video, video.longform.leadSrc) || isOld(frame, frame?.longfilmFrame?.leadSrc) ? [at + 1] : [],
  );
  return numbers.length > 0 ? `第 ${numbers.join("、")} 段` : "";
}

export function outdatedNote(canvas: Canvas, group: LongNode): string {
  const shots = outdatedShots(canvas, group);
  return shots && `定妆参考换过了，${shots}的成片或首帧还是原来的样子：要换就先重出首帧，再重新生成这几段。`;
}

/** Typing on the card changes the document with each letter; the steps of the others stay as they are. */
export function installLook(canvas: Canvas) {
  canvas.hooks.changed.add(({ nodes }) => {
    for (const group of nodes.filter(isLongGroup)) {
      const card = isLongFilm(group) ? longfilmAnchorNode(canvas, group) : undefined;
      if (!card) continue;
      passLookOn(canvas, group, card);
      noteLead(canvas, group, card);
    }
  });
}
