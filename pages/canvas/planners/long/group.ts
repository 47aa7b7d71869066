import { withoutQuoted } from "../../../../common/names-in-text";
import { listedPeople, peopleOfShot } from "../../../../common/planning/long/people";
import type { LongformMark } from "../../../../common/planning/marks";
import { holdsSpeech } from "../../../../common/prompts/speech";
import { isLaidOut } from "../../../../common/prompts/structured-prompt";
import { calledName, isNarrator, lineReader, NARRATOR } from "../../../../common/prompts/turns";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import type { GroupWork } from "../group-work";
import { removeNodes } from "../laying";
import { isShotRunning } from "../shot-runs";
import "./fields";

/* Finding the parts of a long video: a film that follows a plan, or a source film that is shot anew. */

/** The group, or one of its shots. */
export type LongNode = CanvasNode & { longform: LongformMark };
export type LongWork = GroupWork<LongNode>;
type Family = Pick<Canvas, "groupChildren">;

export const isLongGroup = (node: CanvasNode | undefined): node is LongNode =>
  node?.type === "group" && Boolean(node.longform);
export const isLongShot = (node: CanvasNode | undefined): node is LongNode =>
  node?.type === "video" && Boolean(node.longform);
/** The lead, the scene or the first frame of a shot, as its film draws them. */
export const isFilmCard = ({ longfilmAnchor, longfilmSceneAnchor, longfilmFrame }: CanvasNode) =>
  Boolean(longfilmAnchor || longfilmSceneAnchor || longfilmFrame);
export const isLongFilm = ({ longform }: LongNode) => longform.kind === "prompt";

export const indexOf = ({ longform }: LongNode) => Number(longform.index) || 0;
export const spanOf = ({ longform, videoSeconds }: LongNode) => longform.span || videoSeconds || 0;
/** As messages list shots: "2、3". */
export const numbersOf = (shots: LongNode[]) => shots.map((shot) => indexOf(shot) + 1).join("、");
/** "第 1、3 段", as they stand in the film; empty for none. */
export function shotsWhere<Shot>(shots: Shot[], isMeant: (shot: Shot) => boolean): string {
  const numbers = shots.flatMap((shot, at) => (isMeant(shot) ? [at + 1] : []));
  return numbers.length > 0 ? `第 ${numbers.join("、")} 段` : "";
}
export const frameTitle = (index: number) => `第 ${index + 1} 段起点帧`;

export const longformShots = (canvas: Family, group: CanvasNode) =>
  canvas
    .groupChildren(group.id)
    .filter(isLongShot)
    .sort((a, b) => indexOf(a) - indexOf(b));

export function longShotById(canvas: Canvas, id: string | undefined): LongNode | undefined {
  const node = canvas.nodeById(id);
  return isLongShot(node) ? node : undefined;
}

export const longformGroupOf = ({ state }: Canvas, sourceId: string) =>
  state.nodes.filter(isLongGroup).find(({ longform }) => longform.sourceId === sourceId);

/** The node that a film was planned on, unless another film has it, too: what changes there changes both. */
export function ownSourceOf({ state, nodeById }: Canvas, { longform: { sourceId } }: LongNode) {
  const films = state.nodes.filter((one) => isLongGroup(one) && one.longform.sourceId === sourceId);
  return films.length === 1 ? nodeById(sourceId) : undefined;
}

export const longformMasterOf = (canvas: Canvas, group: LongNode) => canvas.nodeById(group.longform.masterId);

const marked =
  (mark: "longfilmAnchor" | "longfilmSceneAnchor" | "longfilmNarration") =>
  (canvas: Family, group: CanvasNode) =>
    canvas.groupChildren(group.id).find((node) => node[mark]?.groupId === group.id);

export const longfilmAnchorNode = marked("longfilmAnchor");
export const longfilmSceneAnchorNode = marked("longfilmSceneAnchor");
export const longfilmNarrationNode = marked("longfilmNarration");

/** Those that were cut from a shot stand outside the group. */
export const longfilmVoiceAnchorNodes = ({ state }: Canvas, group: CanvasNode) =>
  state.nodes.filter((node) => node.longfilmVoiceAnchor?.groupId === group.id);

/** Frames of older projects have only their title. */
export function longfilmFrameNode(canvas: Family, group: CanvasNode, index: number): CanvasNode | undefined {
  const pictures = canvas.groupChildren(group.id).filter(({ type }) => type === "image");
  return (
    pictures.find(({ longfilmFrame }) => longfilmFrame && Number(longfilmFrame.index) === index) ??
    pictures.find(({ longfilmFrame, title }) => !longfilmFrame && title?.startsWith(frameTitle(index)))
  );
}

export const longformFrameRows = (canvas: Family, group: CanvasNode) =>
  longformShots(canvas, group).map((video) => ({
    index: indexOf(video),
    video,
    frame: longfilmFrameNode(canvas, group, indexOf(video)),
    start: video.longform.start ?? 0,
  }));

/** The shot that a card of a film is, or whose first frame it is. */
export function shotOf(canvas: Canvas, node: CanvasNode): LongNode | undefined {
  if (isLongShot(node)) return node;
  const film = node.longfilmFrame && canvas.nodeById(node.parentId);
  return isLongGroup(film)
    ? longformFrameRows(canvas, film).find(({ frame }) => frame === node)?.video
    : undefined;
}

/** What the program says on a card, and the card itself where its user has changed that. */
export function writePrompt(shot: LongNode, written: string, prompt = written) {
  shot.prompt = prompt;
  shot.longform.written = written;
  shot.longform.readAs = prompt === written ? undefined : prompt;
}

/** It was changed since it was read last. */
export const isUsersPrompt = ({ longform: { written, readAs = written }, prompt = "" }: LongNode) =>
  readAs !== undefined && readAs !== prompt;

/** Else it is sent as it is written. */
export const isCompiledFromPlan = ({ longform: { structured, rawPrompt }, prompt = "" }: LongNode) =>
  !structured && (rawPrompt !== undefined || !isLaidOut(prompt));

/** Of the film's people. */
export const namesOf = ({ longform }: LongNode) =>
  longform.storyBible?.characters.map(({ name }) => name) ?? [];

/** Of these, who is seen in a shot. */
export const peopleSeen = (
  group: LongNode,
  { longform }: Pick<LongNode, "longform">,
  names = namesOf(group),
) =>
  peopleOfShot(
    { ...longform, prompt: longform.rawPrompt ?? "", line: longform.dialogue ?? "" },
    names,
  ).filter((name) => !isNarrator(name));

/** Also those whom only its lists name. */
export function peopleListed(canvas: Family, group: LongNode): string[] {
  const planned = namesOf(group);
  const { storyBible, plan } = group.longform;
  const shots = [...longformShots(canvas, group).map(({ longform }) => longform), ...(plan?.shots ?? [])];
  const listed = shots.flatMap(({ characters = [] }) => characters);
  const others = [...listed, ...(storyBible?.speakers ?? [])].filter(
    (name) => listedPeople([name], planned).length === 0,
  );
  return [...new Set([...planned, ...others])];
}

/** What all of them are called in its segments. */
export const namesTold = (canvas: Family, group: LongNode) => [
  ...peopleListed(canvas, group).map(calledName),
  ...Object.keys(group.longform.storyBible?.called ?? {}),
];

/** Reads who says what in the film: all its people and lines tell, and beside known people its pictures. */
export function filmReader(canvas: Family, group: LongNode) {
  const shots = longformShots(canvas, group).map(({ longform }) => longform);
  const hasNobody = group.longform.storyBible?.hasNobody;
  const lines = shots.flatMap(({ dialogue }) => dialogue?.trim() || []);
  // What is quoted in a picture is said there, and names nobody.
  const told = shots.map(({ rawPrompt = "" }) => withoutQuoted(rawPrompt)).join("\n");
  const read = lineReader(peopleListed(canvas, group), { lines, told });
  return (line: string) =>
    read(line).map((turn) =>
      hasNobody && !turn.speaker ? { ...turn, speaker: NARRATOR, isOff: true } : turn,
    );
}

export const turnsIn = (canvas: Family, group: LongNode, { longform }: LongNode) =>
  filmReader(canvas, group)(longform.dialogue?.trim() ?? "");

export const shotHasDialogue = ({ longform, prompt }: LongNode) =>
  Boolean(longform.dialogue?.trim()) || holdsSpeech(prompt);

/** Something in it is being made, and has been paid for. */
export const isMaking = (canvas: Canvas, group: CanvasNode) =>
  canvas.groupChildren(group.id).some((node) => isShotRunning(canvas, node));

/** A master that holds a film stays, as does whatever else stands outside, and a voice that another film uses. */
export function removeLongformGroupDeep(canvas: Canvas, group: LongNode) {
  const master = longformMasterOf(canvas, group);
  const own = [group, ...canvas.groupChildren(group.id), ...(master && !master.src ? [master] : [])];
  const isOwn = (id: string) => own.some((node) => node.id === id);
  const userOf = ({ id, longfilmVoiceAnchor }: CanvasNode) => {
    const fed = canvas.state.edges.find(({ from, to, lineage }) => from === id && !lineage && !isOwn(to));
    return longfilmVoiceAnchor && canvas.nodeById(fed?.to);
  };
  const lent = own.filter(userOf);
  removeNodes(
    canvas,
    own.filter((node) => !lent.includes(node)),
  );
  for (const voice of lent)
    setFields(voice, {
      ...canvas.derivedPlacement(userOf(voice)!, voice.width, voice.height),
      parentId: null,
    });
  canvas.state.selected = new Set();
}
