import { withoutMarks } from "../../../../../common/film-names";
import { updateOf, updatesFilm } from "../../../../../common/film-sentences";
import { videoRefKey } from "../../../../../common/models/references";
import type { MediaKind } from "../../../../../common/models/types";
import { renewedPhotos, showsAnother, showsReplaced } from "../../../../../common/planning/own-photos";
import {
  columnOfLines,
  linesOfCell,
  normalizeDialogueForMatch,
  quotedLines,
} from "../../../../../common/planning/storyboard-lines";
import {
  extractRowClipNumber,
  filmedRows,
  numbersByRows,
  rowsOfClip,
  storyboardChanges,
} from "../../../../../common/planning/storyboard-rows";
import { promptMarkers } from "../../../../../common/prompts/prompt-tokens";
import type { Canvas } from "../../../core/canvas";
import { setFields } from "../../../core/set-fields";
import type { CanvasNode } from "../../../core/types";
import { orderOf, wasOrdered } from "../../../generation/video-request";
import { CANCEL, openDialog, paragraph } from "../../dialog";
import { isShotReady } from "../../shot-runs";
import {
  isLongGroup,
  isLongShot,
  type LongNode,
  longformFrameRows,
  longformShots,
  shotsWhere,
} from "../group";
import { showsOldLook } from "../old-look";
import { idleVoices } from "./voice-wiring";

/* The clips of a short drama are written from a table that its user may change until they are made, and after. */

const MOST_NAMED = 6;

const isShownIn =
  ({ state }: Canvas, clips: CanvasNode[]) =>
  (id: string) =>
    state.edges.some(({ from, to }) => from === id && clips.some((clip) => clip.id === to));

/** Cards of the user's own that show another look by now than the film's pictures, which were drawn from them. */
function changedSources(canvas: Canvas, { filmed }: CanvasNode, clips: CanvasNode[]): string[] {
  const isShown = isShownIn(canvas, clips);
  const ids = Object.entries(filmed?.sources ?? {}).flatMap(([id, drawn]) =>
    isShown(id) ? renewedPhotos(drawn, canvas.nodeById(id), canvas.nodeById) : [],
  );
  return [...new Set(ids.map((id) => `「${canvas.nodeById(id)?.title}」`))];
}

/** A picture that was drawn anew on its own card, or replaced there, goes along with clips that still tell its old look. */
function changedPictures(canvas: Canvas, { filmed }: CanvasNode, clips: CanvasNode[]): string[] {
  const isShown = isShownIn(canvas, clips);
  return Object.entries(filmed?.looks ?? {}).flatMap(([id, look]) => {
    const picture: Partial<CanvasNode> = canvas.nodeById(id) ?? {};
    const isOther = showsAnother(look, filmed?.sources?.[id], picture);
    return isOther && isShown(id) ? `「${picture.title ?? ""}」` : [];
  });
}

/** Keyframes that still show somebody or something as the film had it before, and their clips do no more. */
function framesBehind(canvas: Canvas, { filmed }: CanvasNode, clips: CanvasNode[]): string[] {
  return Object.entries(filmed?.behind ?? {}).flatMap(([id, behind]) => {
    const frame = canvas.nodeById(id);
    const own = clips.filter((clip) => isShownIn(canvas, [clip])(id));
    // The user may have gone back to what was there first.
    const isBack = (source: string) => own.every((clip) => isShownIn(canvas, [clip])(source));
    const left = Object.entries(behind).filter(([source, before]) => source !== before || !isBack(source));
    const isOld =
      frame && showsReplaced(Object.fromEntries(left), filmed?.sources?.[id], frame, canvas.nodeById);
    return isOld && own.length > 0 ? `「${frame.title}」` : [];
  });
}

/** Agents give clips their numbers. After a change by hand or an undo the storyboard may have other ones for them. */
function numbersIn({ state }: Canvas, { filmed, rows }: CanvasNode) {
  const own = state.nodes.filter(({ segment_group }) => segment_group && segment_group === filmed?.film);
  const now = numbersByRows(own, rows);
  return { own, numberOf: ({ segment_index = 0 }: CanvasNode) => now(segment_index) };
}

/** The clips of one film in the order of its storyboard's rows; those that it has lost come last. */
export function inFilmOrder<Clip extends CanvasNode>(canvas: Canvas, clips: Clip[]): Clip[] {
  const table = tableOf(canvas, clips);
  const numberOf = table
    ? numbersIn(canvas, table).numberOf
    : ({ segment_index = 0 }: CanvasNode) => segment_index;
  const numbers = (table?.rows ?? []).map(extractRowClipNumber);
  const rank = (place: number) => (place > 0 ? place : Number.MAX_SAFE_INTEGER);
  const rowOf = (clip: Clip) => rank(numbers.indexOf(numberOf(clip)) + 1);
  return clips.toSorted(
    (one, other) => rowOf(one) - rowOf(other) || rank(numberOf(one)) - rank(numberOf(other)),
  );
}

/** Answers whether the clips of a drama have changed places. They stand where the others stood. */
export function followStoryboard(canvas: Canvas, group: LongNode): boolean {
  const shots = longformShots(canvas, group);
  const film = shots[0]?.segment_group;
  const clips = shots.filter(({ segment_group }) => film && segment_group === film);
  if (!tableOf(canvas, clips)) return false;
  const places = clips.map(({ longform: { index }, x, y }) => ({ index, x, y }));
  const ordered = inFilmOrder(canvas, clips);
  if (ordered.every((clip, at) => clip === clips[at])) return false;
  for (const [at, clip] of ordered.entries()) {
    const { index, ...point } = places[at]!;
    clip.longform.index = index;
    setFields(clip, point);
  }
  delete group.longform.stitchedAt;
  return true;
}

/** Whether the storyboard has lost a clip: it is joined all the same while it stands in the group. */
function lostIn(canvas: Canvas, table: CanvasNode | undefined) {
  const planned = new Set((table?.rows ?? []).map(extractRowClipNumber));
  // In a storyboard without numbers any clip may be meant.
  if (!table || planned.size === 0 || planned.has(0)) return () => false;
  const { numberOf } = numbersIn(canvas, table);
  return (clip: CanvasNode) => numberOf(clip) > 0 && !planned.has(numberOf(clip));
}

/** "第 4 段" */
export const lostClips = (canvas: Canvas, clips: CanvasNode[]): string =>
  shotsWhere(clips, lostIn(canvas, tableOf(canvas, clips)));

/** Answers for some clips what tells the shots that are no longer what they were written from. */
function shotsBehind(canvas: Canvas, table: CanvasNode) {
  const { filmed, rows } = table;
  const { own, numberOf } = numbersIn(canvas, table);
  const placed = own.map((clip) => ({ ...clip, segment_index: numberOf(clip) }));
  const changed = storyboardChanges(filmedRows(filmed?.rows, placed, rows), rows);
  return (clips: CanvasNode[]): string[] => {
    // In a storyboard without numbers any clip may tell them.
    const numbers = new Set([0, ...clips.map(numberOf)]);
    return [...numbers].flatMap(changed).map(([name = ""]) => name.split(/[｜|]/)[0]!);
  };
}

/** An agent's run that no drama's host leads: nobody else notes what the clips tell. `wish`: what it was begun with. */
export interface Writer {
  run: string;
  wish: string;
}

const linesIn = ({ columns = [], rows = [] }: CanvasNode, among = rows) =>
  among.flatMap((row) => linesOfCell(row[columnOfLines(columns)]));

/** A clip's shots in its storyboard, and those without a number, which may be any clip's; with the lines of both. */
function shotsTold(canvas: Canvas, table: CanvasNode, clip: CanvasNode) {
  const shotsOf = (number: number) => rowsOfClip(table.rows ?? [], number);
  const [shots, open] = [shotsOf(numbersIn(canvas, table).numberOf(clip)), shotsOf(0)];
  return { shots, open, lines: linesIn(table, [...shots, ...open]) };
}

const isSaidIn = ({ prompt }: CanvasNode) => {
  const words = normalizeDialogueForMatch(prompt);
  return (line: string) => words.includes(normalizeDialogueForMatch(line));
};

/** Whether a clip still says what stood in the shots without a number: another one may have been rewritten first. */
function isOldSaid(canvas: Canvas, table: CanvasNode, lines: string[]): boolean {
  const now = lines.map(normalizeDialogueForMatch);
  const before = linesIn(table, rowsOfClip(table.filmed?.rows ?? [], 0)).map(normalizeDialogueForMatch);
  const old = before.filter((line) => !now.includes(line));
  return numbersIn(canvas, table).own.some(({ prompt }) =>
    quotedLines(prompt).some((line) => old.includes(normalizeDialogueForMatch(line))),
  );
}

/**
 * Whoever rewrites a clip later puts there what its storyboard says by now, in place of the old lines. Whether it shows what
 * else has changed in these shots, nobody knows.
 */
function noteNewLines(canvas: Canvas, table: CanvasNode, clip: CanvasNode) {
  const { segment_index = 0, filmed, prompt } = clip;
  const written = filmed?.rows ?? rowsOfClip(table.filmed?.rows ?? [], segment_index);
  const { shots, lines } = shotsTold(canvas, table, clip);
  const said = quotedLines(prompt).map(normalizeDialogueForMatch);
  const isNoted = (row: string[], at: number) => {
    const [old, now] = [row, shots[at]!].map((shot) => linesIn(table, [shot]).map(normalizeDialogueForMatch));
    const due = [...old!, ...now!].every((line) => said.includes(line) === now!.includes(line));
    return due && old!.join() !== now!.join();
  };
  if (shots.length !== written.length || !written.some(isNoted)) return;
  const column = columnOfLines(table.columns ?? []);
  // A longer line takes its time from the shots beside it.
  const rows = written.map((row, at) =>
    (isNoted(row, at) ? row.with(column, shots[at]![column]!) : row).with(0, shots[at]![0]!),
  );
  clip.filmed = { ...filmed, rows };
  clip.dialogue = lines.filter(isSaidIn(clip)).join("\n");
}

/** `isAny`: also of shots without a number. */
function noteTold(canvas: Canvas, table: CanvasNode, clip: CanvasNode, isAny = true) {
  const { columns = [], filmed } = table;
  const { shots, open, lines } = shotsTold(canvas, table, clip);
  if (shots.length > 0) clip.filmed = { ...clip.filmed, rows: shots };
  if (isAny && open.length > 0 && !isOldSaid(canvas, table, lines))
    table.filmed = { ...filmed, rows: [...open, ...(filmed?.rows ?? []).filter(extractRowClipNumber)] };
  if (columnOfLines(columns) >= 0) clip.dialogue = lines.filter(isSaidIn(clip)).join("\n");
}

/**
 * Before a run changes a storyboard; the answer is called afterwards. A clip goes with that if the run rewrites it, before or
 * after. What its user has typed there until then, it may not tell either.
 */
export function noteChange(canvas: Canvas, table: CanvasNode, { run }: Writer) {
  const behindBefore = shotsBehind(canvas, table);
  const { own } = numbersIn(canvas, table);
  const inStep = own.filter((clip) => behindBefore([clip]).length === 0);
  const known = linesIn(table);
  return () => {
    const behind = shotsBehind(canvas, table);
    for (const clip of inStep.filter((one) => behind([one]).length > 0)) {
      const fresh = shotsTold(canvas, table, clip).lines.filter((line) => !known.includes(line));
      // Whoever has rewritten it first may still have a new line to write there.
      if (clip.filmed?.inRun === run && fresh.every((line) => own.some((one) => isSaidIn(one)(line))))
        noteTold(canvas, table, clip);
      clip.filmed = { ...clip.filmed, inRun: run };
    }
  };
}

/** After a run has written a clip. One that was there may have got another sky, and no more. */
export function noteWritten(canvas: Canvas, clip: CanvasNode, { run, wish }: Writer, isNew = false) {
  const table = tableOf(canvas, [clip]);
  if (!table) return;
  const { segment_index = 0, dialogue } = clip;
  noteNewLines(canvas, table, clip);
  if (shotsBehind(canvas, table)([clip]).length > 0) {
    const film = withoutMarks(table.filmed?.film ?? "");
    const { own } = numbersIn(canvas, table);
    const isOpen = rowsOfClip(table.rows ?? [], 0).length > 0;
    const follows =
      (isOpen ? own : [clip]).some(({ filmed }) => filmed?.inRun === run) || updatesFilm(wish, film);
    // One that is laid anew may repeat what the storyboard said before.
    const isFirst = isNew && rowsOfClip(table.filmed?.rows ?? [], segment_index).length === 0;
    if (!follows && !isFirst) return;
    noteTold(canvas, table, clip, follows);
  }
  // Whoever lays it says what is said there.
  if (isNew) clip.dialogue = dialogue;
  clip.filmed = { ...clip.filmed, inRun: run };
}

/** The table that these clips of one film were written from. */
export function tableOf({ state }: Canvas, [clip]: CanvasNode[]) {
  const film = clip?.segment_group;
  return film ? state.nodes.findLast(({ filmed }) => filmed?.film === film) : undefined;
}

/** Of the film that a clip shows from now on. */
export function noteFilmOrder(clip: CanvasNode) {
  if (isLongShot(clip)) clip.longform.filmOrder = clip.orderedAs;
}

/** One that has its film from another clip is as old as that was. It was not made with what is only drawn later. */
export function keepOrder(canvas: Canvas, clip: CanvasNode, from: CanvasNode | undefined, isOld: boolean) {
  const isAwaited = canvas.connectedNodes(clip).some(({ type, src }) => type === "image" && !src);
  if (!from?.orderedAs || isAwaited) return;
  clip.orderedAs = isOld ? from.orderedAs : orderOf(clip, canvas);
}

/** As it was sent with what has been deleted since, which now comes behind the rest. */
function withPlaces({ madeFrom = [], ...clip }: CanvasNode): CanvasNode {
  const placed = (order: string[] = [], kind: MediaKind) =>
    order.length > 0 ? order : madeFrom.map((id) => videoRefKey({ id, kind }));
  return {
    ...clip,
    videoRefOrder: placed(clip.videoRefOrder, "image"),
    videoAudioOrder: placed(clip.videoAudioOrder, "audio"),
  };
}

/**
 * A planned clip's prompt names each of its pictures, and says the same in any order. An earlier version has changed that
 * of finished clips.
 */
function asNamed(canvas: Canvas, clip: CanvasNode): CanvasNode {
  const named = promptMarkers(clip.prompt).map(({ refId }) => refId);
  const isWhole = canvas.videoImageReferences(clip).every(({ id }) => named.includes(id));
  return isWhole ? { ...clip, videoRefOrder: named.map((id) => videoRefKey({ id })) } : clip;
}

/** Whether another film would be ordered now. Agents connect voices also to finished clips in which nobody speaks with them. */
export function wouldDiffer(canvas: Canvas, clip: CanvasNode): boolean {
  const shown = { ...clip, orderedAs: clip.longform?.filmOrder ?? clip.orderedAs };
  const lacksOne = clip.references.some(({ id }) => !canvas.nodeById(id));
  const group = canvas.nodeById(clip.parentId);
  const isPlanned = isLongGroup(group) && Boolean(group.longform.plan);
  const isSame = (seen: Canvas) =>
    wasOrdered(shown, seen) ||
    (lacksOne && wasOrdered(shown, seen, withPlaces(clip))) ||
    (isPlanned && wasOrdered(shown, seen, asNamed(canvas, clip)));
  if (!clip.orderedAs || isSame(canvas)) return false;
  const idle = isLongGroup(group) && isLongShot(clip) ? idleVoices(canvas, group, clip) : [];
  const referenceAudiosFor: Canvas["referenceAudiosFor"] = (node) =>
    canvas.referenceAudiosFor(node).filter(({ id }) => !idle.includes(id));
  return !isSame({ ...canvas, referenceAudiosFor });
}

/** Of a film without a storyboard table, those of which its bar says already that they show an earlier look. */
function outdatedClips(canvas: Canvas, [clip]: CanvasNode[]): CanvasNode[] {
  const group = canvas.nodeById(clip?.parentId);
  if (!isLongGroup(group)) return [];
  return longformFrameRows(canvas, group)
    .filter(showsOldLook(canvas, group))
    .map(({ video }) => video);
}

/** Paid for before their words, pictures or rows were changed: "第 1、3 段". What the user has put there is their own. */
export function oldClips(canvas: Canvas, clips: CanvasNode[]): string {
  const table = tableOf(canvas, clips);
  const behind = table ? shotsBehind(canvas, table) : () => [];
  const told = table ? [] : outdatedClips(canvas, clips);
  const isLost = lostIn(canvas, table);
  const isOld = (clip: CanvasNode) =>
    !isLost(clip) && (wouldDiffer(canvas, clip) || behind([clip]).length > 0);
  return shotsWhere(
    clips,
    (clip) => isShotReady(clip) && !clip.imported && !told.includes(clip) && isOld(clip),
  );
}

/** Stitched to the new ones, they would tell the same again. */
export function oldFilmsNote(canvas: Canvas, clips: CanvasNode[]): string {
  const old = oldClips(canvas, clips);
  return old && `${old}的成片还是改动之前的内容，会和新出的段拼在一起：要换就先重新生成这几段。`;
}

/** A deleted picture leaves its name in the prompt, and nothing else. */
const lacksPicture = (canvas: Canvas, clip: CanvasNode) =>
  promptMarkers(clip.prompt).some(
    ({ refId }) => !canvas.nodeById(refId) && !canvas.referenceSourceOf(clip, refId),
  );

/**
 * What has changed since these clips of one film were written; nothing when they are as it is told now. `areRetold`: their
 * words are newer than that.
 */
export function changedSince(canvas: Canvas, clips: CanvasNode[], areRetold = false) {
  const table = tableOf(canvas, clips);
  if (!table) return undefined;
  const shots = areRetold ? [] : shotsBehind(canvas, table)(clips);
  const pictures = areRetold ? [] : changedPictures(canvas, table, clips);
  const sources = changedSources(canvas, table, clips);
  const frames = framesBehind(canvas, table, clips);
  const lacking = clips.filter((clip) => lacksPicture(canvas, clip)).map(({ title }) => `「${title}」`);
  if (shots.length + pictures.length + sources.length + frames.length + lacking.length === 0)
    return undefined;
  const more = shots.length > MOST_NAMED ? ` 等 ${shots.length} 镜` : "";
  const named = [shots.slice(0, MOST_NAMED).join("、") + more, ...pictures].filter(Boolean).join("、");
  const changed = [shots.length > 0 && "分镜表", ...pictures, ...sources].filter(Boolean).join("和");
  const texts = [
    named && `${named} 在视频节点建好以后改过，各段里还是原来的内容。`,
    sources.length > 0 && `${sources.join("、")}换过了，照它画的图还是原来的样子。`,
    frames.length > 0 && `关键帧${frames.join("")}还是照旧图画的，会和新图一起送去出片。`,
    lacking.length > 0 && `${lacking.join("")}用到的图片已经从画布上删掉，生成时会缺少它。`,
  ];
  return {
    title: shots.length > 0 ? "分镜表改过了" : "图片改过了",
    text: texts.filter(Boolean).join(""),
    wish: updateOf(withoutMarks(table.filmed?.film ?? ""), changed || "图片"),
  };
}

/** Lets the user have the clips written anew before they pay for them, or go on with what was wanted. */
export function storyboardQuestion(canvas: Canvas, clips: CanvasNode[]) {
  const change = changedSince(canvas, clips);
  if (!change) return undefined;
  const { title, text, wish } = change;
  return (goOn: () => unknown) =>
    openDialog(canvas, {
      title,
      icon: "alert",
      body: paragraph(`${text}可以先让 Agent 照新的内容更新，再生成。`),
      actions: [
        CANCEL,
        { label: "仍按原来的内容生成", run: goOn },
        { label: "先更新各段", run: () => canvas.ui.sendChatMessage(wish) },
      ],
    });
}
