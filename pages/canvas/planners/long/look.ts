import { shownNow } from "../../../../common/models/references";
import type { LongVideoRecord } from "../../../../common/planning/long/records";
import {
  longfilmAnchorIdea,
  longfilmLooks,
  lookOnCard,
  placeOnCard,
} from "../../../../common/planning/long/shot-prompts";
import { replaceMarkers, stripPromptMarkers } from "../../../../common/prompts/prompt-tokens";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { isShotReady, isShotRunning } from "../shot-runs";
import {
  indexOf,
  isLongFilm,
  isLongGroup,
  isLongShot,
  type LongNode,
  longfilmAnchorNode,
  longfilmFrameNode,
  longfilmSceneAnchorNode,
  longformFrameRows,
  longformShots,
  peopleListed,
  peopleSeen,
  shotsWhere,
} from "./group";
import { photosSince, showsOldLead, showsOldLook, showsOldPhoto } from "./old-look";
import { isTail } from "./run/continuation";
import { noteDrawn, showsOther } from "./run/first-frame";
import { readOlderCards, readOlderFrames } from "./run/older-frames";
import { usesLead } from "./run/references";
import { chainsOf } from "./run/run";
import { noteSpeaking } from "./run/voice-cuts";

/*
 * The cards of the lead and of the scene say how these look. Whatever is drawn from them from then on says the same,
 * also a finished shot that is made again; what shows an earlier lead is told of.
 */

/** `planned` is what a new sentence comes to stand before; without it only what is there changes. */
type Renew = (text: string, planned: string | undefined, shot: LongNode) => string;

/** Changes what the first frames and shots say. */
function retell(canvas: Canvas, group: LongNode, changes: Partial<LongVideoRecord>, renewed: Renew) {
  canvas.inStep(undefined, () => {
    Object.assign(group.longform, changes);
    for (const { video, frame } of longformFrameRows(canvas, group)) {
      if (frame?.prompt) {
        frame.prompt = renewed(frame.prompt, "", video);
        frame.longfilmWritten = renewed(frame.longfilmWritten ?? "", "", video);
      }
      const { looks = "", rawPrompt = "", written, readAs, structured } = video.longform;
      const [opening] = rawPrompt.trim().split("\n");
      const planned = (!structured && (looks || opening)) || undefined;
      video.prompt = renewed(video.prompt ?? "", planned, video);
      if (written !== undefined) video.longform.written = renewed(written, planned, video);
      if (readAs !== undefined) video.longform.readAs = renewed(readAs, planned, video);
      video.longform.looks = renewed(looks, structured ? undefined : "", video);
      if (rawPrompt) video.longform.rawPrompt = renewed(rawPrompt, undefined, video);
    }
  });
}

/** The shots have other references: they are told the names of those on the card. */
function wordsOn(canvas: Canvas, card: CanvasNode): string {
  const slots = canvas.promptRefSlots(card);
  return replaceMarkers(card.prompt ?? "", (id) => slots.find(({ refId }) => refId === id)?.name ?? "");
}

/** What the shots are to be told: what the card's picture shows, or its text from when another is ordered. */
function shownBy(canvas: Canvas, card: CanvasNode, present: string, read: (prompt: string) => string) {
  if (isShotReady(card) || !card.prompt?.trim()) return card.longfilmTold ?? present;
  // Nobody noted it for the pictures of older projects.
  if (card.longfilmTold === undefined) canvas.inStep(undefined, () => (card.longfilmTold = present));
  return read(wordsOn(canvas, card));
}

/** A photo that the user has put there shows what it shows: only what they have written since says more. */
function lookShown(canvas: Canvas, card: CanvasNode, present: string, read: (prompt: string) => string) {
  if (!card.imported || !isShotReady(card)) return shownBy(canvas, card, present, read) || present;
  const { prompt = "", longfilmWritten = prompt } = card;
  return prompt === longfilmWritten ? "" : read(wordsOn(canvas, card));
}

/** Whoever gives the lead a new photo has it in the film, too, unless they have put another picture on the lead's card. */
function followPhoto(canvas: Canvas, card: CanvasNode) {
  const { photo, ...mark } = card.longfilmAnchor ?? { groupId: "" };
  const src = photo && shownNow(canvas.scene, photo)?.src;
  if (!src || src === photo.src || card.src !== photo.src) return;
  canvas.inStep(undefined, () => {
    card.longfilmAnchor = { ...mark, photo: { ...photo, src } };
    canvas.putMedium(card, { src });
  });
  canvas.renderNode(card);
}

function passLookOn(canvas: Canvas, group: LongNode, card: CanvasNode) {
  const { storyBible, sourceId, source } = group.longform;
  const [lead, ...others] = storyBible?.characters ?? [];
  if (!storyBible || !lead) return;
  const idea = () => longfilmAnchorIdea(stripPromptMarkers(canvas.nodeById(sourceId)?.prompt ?? ""), source);
  const appearance = lookShown(canvas, card, lead.appearance, (prompt) => lookOnCard(prompt, lead, idea()));
  if (appearance === lead.appearance) return;
  const told = (look: string) => longfilmLooks([{ ...lead, appearance: look }], [lead.name]);
  const [before, now] = [told(lead.appearance), told(appearance)];
  const characters = [{ ...lead, appearance }, ...others];
  const shows = (shot: LongNode) => peopleSeen(group, shot).includes(lead.name);
  retell(canvas, group, { storyBible: { ...storyBible, characters } }, (text, planned, shot) => {
    if (before) return text.replaceAll(before, () => now);
    return planned === undefined || !shows(shot) ? text : text.replace(planned, () => now + planned);
  });
}

function passPlaceOn(canvas: Canvas, group: LongNode, card: CanvasNode | undefined) {
  const { storyBible, place: before = "" } = group.longform;
  if (!storyBible || !card) return;
  const place = shownBy(canvas, card, before, (prompt) => placeOnCard(prompt, storyBible));
  if (place === before) return;
  retell(canvas, group, { place }, (text, planned) => {
    if (before) return text.replaceAll(before, () => place);
    return planned === undefined ? text : text.replace(planned, () => place + planned);
  });
}

/** Until the gateway has taken it; there it may be queued, too. */
const isToBeSent = ({ status, awaitingTask, remoteTaskId }: CanvasNode) =>
  (status === "queued" || awaitingTask) && !remoteTaskId;

/** What is ordered now is drawn from the picture that is there now, or without one. */
function noteLead(canvas: Canvas, shot: CanvasNode) {
  const group = canvas.nodeById(shot.parentId);
  const lead = group && longfilmAnchorNode(canvas, group);
  if (lead && isLongShot(shot)) shot.longform.leadSrc = usesLead(shot) ? (lead.src ?? "") : undefined;
}

/** "第 1、3 段" */
export const outdatedShots = (canvas: Canvas, group: LongNode): string =>
  shotsWhere(longformFrameRows(canvas, group), showsOldLook(canvas, group));

/** The clip whose end a shot goes on from, or its first frame; nothing while that is still to be made. */
export function beginningOf(canvas: Canvas, group: LongNode, shot: LongNode): CanvasNode | undefined {
  const chain = chainsOf(canvas, group).find((one) => one.includes(shot)) ?? [];
  const before = chain[chain.indexOf(shot) - 1];
  const frame = longfilmFrameNode(canvas, group, indexOf(shot));
  const isSent = canvas.videoImageReferences(shot).some(({ src }) => src === frame?.src);
  if (!before) return frame && isSent && !isShotRunning(canvas, frame) ? frame : undefined;
  const getsTail = isShotReady(before) && shot.longform.tailOf !== before.src;
  // It may have the end of an earlier take, or its user has taken that off.
  return getsTail || isSent || shot.references.some(isTail) ? before : undefined;
}

/** What whoever pays for a clip is told before, when it would begin with whoever, or whatever, was there before. */
export function othersAtBeginning(canvas: Canvas, group: LongNode, shot: LongNode, isRun = false): string {
  const [from, frame] = [beginningOf(canvas, group, shot), longfilmFrameNode(canvas, group, indexOf(shot))];
  if (!from || !frame) return "";
  const isOther = showsOther(frame);
  if (isLongShot(from)) {
    // A run waits for a new take, whose end is another.
    const hasEnd = isShotReady(from) ? shot.longform.tailOf === from.src : !isRun;
    return hasEnd && isOther
      ? `开头还是原来的画面：这一段没有自己的首帧，从「${from.title}」的结尾接着演，那里没有跟着改。要换就先改那一段、重新生成它，再生成这一段。`
      : "";
  }
  const told = (what: string, shown: string) =>
    `开头还是原来的${what}：这一段从「${from.title}」开始，那里${shown}。要换就先重新生成它，再生成这一段。`;
  const [shown = [], people = []] = [from.longfilmFrame?.drawn?.people, from.longfilmFrame?.told?.people];
  const missing = people.filter((name) => !shown.includes(name));
  const seen = peopleSeen(group, shot, peopleListed(canvas, group));
  if (isOther && (missing.length > 0 || shown.some((name) => !seen.includes(name)))) {
    const lacks = missing.length > 0 ? `，没有${missing.join("、")}` : "";
    // Whom only a photo shows has no other name.
    const titleOf = (id: string) => `「${canvas.nodeById(id)?.title ?? "图片"}」`;
    return told("人", replaceMarkers(`是${shown.join("、") || "空镜"}${lacks}`, titleOf));
  }
  const photos = photosSince(canvas, from);
  const changes = [isOther && "还是改之前的样子", photos && `没有${photos}`].filter(Boolean);
  return changes.length > 0 ? told("画面", changes.join("，")) : "";
}

/** The same, also when it would begin with somebody as they were. */
export function oldBeginning(canvas: Canvas, shot: CanvasNode | undefined): string {
  const group = canvas.nodeById(shot?.parentId);
  if (!isLongShot(shot) || !isLongGroup(group)) return "";
  const others = othersAtBeginning(canvas, group, shot);
  const from = beginningOf(canvas, group, shot);
  if (others || !from) return others;
  if (!showsOldLead(longfilmAnchorNode(canvas, group), from) && !showsOldPhoto(canvas, from)) return "";
  return `开头还是旧定妆：这一段从「${from.title}」开始，那里还是换之前的样子。要换就先重新生成它，再生成这一段。`;
}

export function outdatedNote(canvas: Canvas, group: LongNode): string {
  const shots = outdatedShots(canvas, group);
  if (!isLongFilm(group))
    return shots && `角色参考换过了，${shots}的成片还是原来的样子：要换就重新生成这几段。`;
  return (
    shots &&
    `定妆参考或人物照片换过了，${shots}的成片或首帧还是原来的样子：要换就先重出首帧，再重新生成这几段。`
  );
}

function noteShown(canvas: Canvas, card: CanvasNode) {
  const group = canvas.nodeById(card.parentId);
  if (!isLongGroup(group)) return;
  const { storyBible, place = "" } = group.longform;
  if (card.longfilmAnchor) card.longfilmTold = storyBible?.characters[0]?.appearance;
  if (card.longfilmAnchor && card.imported) card.longfilmWritten = card.prompt ?? "";
  if (card.longfilmSceneAnchor) card.longfilmTold = place;
}

/** Typing on the card changes the document with each letter; the steps of the others stay as they are. */
export function installLook(canvas: Canvas) {
  canvas.hooks.opening.add(readOlderCards);
  canvas.hooks.opening.add(readOlderFrames);
  canvas.hooks.mediumLeaves.add((node) => noteDrawn(canvas, node));
  canvas.hooks.resultLanded.add((node) => {
    noteShown(canvas, node);
    for (const card of canvas.state.nodes) if (card.longfilmAnchor) followPhoto(canvas, card);
  });
  canvas.hooks.changed.add(({ nodes }) => {
    for (const group of nodes.filter(isLongGroup)) {
      const card = longfilmAnchorNode(canvas, group);
      if (card) followPhoto(canvas, card);
      if (isLongFilm(group)) {
        passPlaceOn(canvas, group, longfilmSceneAnchorNode(canvas, group));
        if (card) passLookOn(canvas, group, card);
      }
      for (const shot of longformShots(canvas, group)) if (isToBeSent(shot)) noteLead(canvas, shot);
    }
  });
  // Nobody hears of an order in a project that is not shown. An undo takes this back with a new take; the first has no step.
  canvas.hooks.taskTaken.add((node) => {
    const ordering = canvas.page.history.findLast(({ ordered }) => ordered.has(node.id));
    canvas.inStep(node.src ? ordering : undefined, () => {
      noteLead(canvas, node);
      noteSpeaking(canvas, node);
    });
  });
}
