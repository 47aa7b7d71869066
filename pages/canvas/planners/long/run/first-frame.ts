import { quotedIn, withoutQuoted } from "../../../../../common/names-in-text";
import { peopleIn } from "../../../../../common/planning/long/people";
import type { LongfilmPlanShot } from "../../../../../common/planning/long/records";
import { longfilmKeyframePrompt } from "../../../../../common/planning/long/shot-prompts";
import { promptMarkers, renameMarkers, withoutNumbers } from "../../../../../common/prompts/prompt-tokens";
import { soundOf } from "../../../../../common/prompts/structured-prompt";
import { cleanText } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import type { FirstMoment } from "../fields";
import {
  indexOf,
  isLongGroup,
  isLongShot,
  isUsersPrompt,
  type LongNode,
  longfilmFrameNode,
  longformShots,
  peopleListed,
  peopleSeen,
  shotOf,
} from "../group";
import { castOf, sharePhotos } from "./recast";

/*
 * A first frame shows what is seen first in its shot. Its card keeps what it is `told` to show, and what its picture was
 * `drawn` from: that is old as long as the two differ. A changed shot reaches its first frame here alone.
 */

/** A comma, the number of a picture and what is said cannot be seen. */
const seenIn = (text: string) => soundOf(withoutNumbers(withoutQuoted(text)));
const beginsAs = (text: string, before: string) =>
  seenIn(text).startsWith(seenIn(/[^，。；！？,.;!?\n]+/.exec(withoutQuoted(before))?.[0] ?? ""));

export const showsOther = ({ longfilmFrame: { told, drawn } = {} as never }: CanvasNode): boolean =>
  told !== undefined &&
  drawn !== undefined &&
  (seenIn(told.text) !== seenIn(drawn.text) ||
    told.people.toSorted().join() !== drawn.people.toSorted().join());

const peopleNamed = (canvas: Canvas, film: LongNode, text: string) =>
  peopleIn(text, peopleListed(canvas, film), film.longform.storyBible?.called);

/** Words on a first frame's card that the film has not written there: those of its user or of an agent. */
function ownWords(canvas: Canvas, film: LongNode, frame: CanvasNode, text = ""): FirstMoment | undefined {
  if (cleanText(text) === cleanText(frame.longfilmWritten)) return undefined;
  const named = peopleNamed(canvas, film, text);
  return { text, people: named.length > 0 ? named : (frame.longfilmFrame?.told?.people ?? []), isOwn: true };
}

/** What the beginning of a changed shot is compared with, where its text before does not tell it. */
export function firstShown(canvas: Canvas, film: LongNode, shot: LongNode) {
  const frame = longfilmFrameNode(canvas, film, indexOf(shot));
  const { told, drawn, isTailBridge } = frame?.longfilmFrame ?? {};
  if (!frame || !told) return undefined;
  const isOld = showsOther(frame);
  const shown = ownWords(canvas, film, frame, frame.prompt) ?? (isOld || drawn?.isOwn ? drawn : undefined);
  const isOwnFrame = shown !== undefined && !isOld && drawn?.unread === undefined;
  return { begins: shown?.text, isOwnFrame, goesOn: isTailBridge };
}

/** Its words and pictures as the layout gives them, for those who are seen first. */
function laidFor(canvas: Canvas, film: LongNode, shot: LongNode, { text, people }: FirstMoment) {
  const longform = { ...shot.longform, rawPrompt: text, characters: people, dialogue: "", isRead: true };
  const cast = castOf(canvas, film, { ...shot, longform });
  const { storyBible } = film.longform;
  // A film that was planned without a story knows nobody.
  const { prompt = text, told = longform.looks, isEmpty } = cast ?? {};
  const row = { prompt } as LongfilmPlanShot;
  const written = longfilmKeyframePrompt(row, storyBible, told, storyBible?.hasNobody || isEmpty);
  return { written, dress: cast?.dress };
}

/** A shot's text, and how its people look there. */
type Telling = FirstMoment & { looks: string };

/** Nobody is asked how somebody looks, or what is said or written there: a first frame's words tell that at once. */
function retold(words = "", was: Telling, is: Telling): string {
  const pieces = ({ text, looks }: Telling) => [looks.split(/(?<=。)(?=[^。：]+：)/), quotedIn(text)];
  const now = pieces(is);
  return pieces(was).reduce((told, before, kind) => {
    const come = now[kind].filter((one) => !before.includes(one));
    const gone = before.filter((one) => !now[kind].includes(one));
    return gone.reduce((text, one, at) => text.replace(one, () => come[at] ?? ""), told);
  }, words);
}

/**
 * A shot has changed from `was` to `is`. `first` tells how it begins by now, and is empty where that is as before; where nobody has
 * read it, it begins as before as long as its first clause does.
 */
export function tellFirstFrame(
  canvas: Canvas,
  film: LongNode,
  shot: LongNode,
  was: Telling,
  is: Telling,
  first?: string,
) {
  const frame = longfilmFrameNode(canvas, film, indexOf(shot));
  const mark = frame?.longfilmFrame;
  if (!frame || !mark?.told) return;
  const { isTailBridge, drawn: picture = { ...mark.told, unread: undefined } } = mark;
  const { unread } = picture;
  const [told, drawn] = [mark.told, picture].map(
    ({ text, people, isOwn }): FirstMoment => ({ text: retold(text, was, is), people, isOwn }),
  );
  frame.prompt = retold(frame.prompt, was, is);
  frame.longfilmWritten &&= retold(frame.longfilmWritten, was, is);
  const own = (text?: string) => ownWords(canvas, film, frame, text);
  const typed = own(frame.prompt);
  // Who has only added something there has added it to the new words, too.
  const added = typed && own(typed.text.replace(told.text, () => is.text));
  // The picture came when all of this stood there.
  const isForThis = unread !== undefined && unread === shot.prompt;
  const isBack = seenIn(is.text) === seenIn(drawn.text);
  // One that is still to be drawn may as well show all that is told.
  const isLike = ({ text }: FirstMoment) =>
    mark.drawn ? beginsAs(is.text, text) : seenIn(is.text) === seenIn(text);
  const known = [
    isBack && drawn,
    (isLike(was) || (isTailBridge && first === undefined)) && told,
    (isLike(drawn) || (first === "" && !typed)) && drawn,
    first === "" ? typed : added,
  ];
  const isThere = ({ people, isOwn }: FirstMoment) =>
    people.every((name) => is.people.includes(name) || (isOwn && !was.people.includes(name)));
  const found = known.find((one) => one && isThere(one)) || is;
  const read = first && !isBack ? { text: first, people: peopleNamed(canvas, film, first) } : found;
  const next = isForThis && drawn.isOwn ? drawn : read;
  frame.longfilmFrame = { ...mark, told: next, drawn: mark.drawn && (isForThis ? next : drawn) };
  if (isTailBridge) return;
  const { written, dress } = laidFor(canvas, film, shot, next);
  const hasOthers = next.people.join() !== told.people.join();
  // Words of one's own may have told of them before the shot did.
  if (hasOthers || is.people.join() !== was.people.join()) dress?.(frame);
  if (next.text === frame.prompt || (next.text === told.text && !hasOthers)) return;
  frame.longfilmWritten = frame.prompt = next.isOwn ? next.text : written;
  // Of what the film keeps back it shows what it names.
  const named = promptMarkers(frame.prompt).map(({ refId }) => refId);
  for (const one of frame.references) if (one.notWith !== undefined) one.notWith = !named.includes(one.id);
}

/** Another picture comes, which was drawn from what its card said when it was ordered. */
export function noteDrawn(canvas: Canvas, frame: CanvasNode) {
  const [film, shot, mark] = [canvas.nodeById(frame.parentId), shotOf(canvas, frame), frame.longfilmFrame];
  if (!isLongGroup(film) || !shot || !mark) return;
  const before = longformShots(canvas, film)[indexOf(shot) - 1] ?? shot;
  // The end of the shot before shows only those who are in both.
  const [here, there] = [shot, before].map((one) => peopleSeen(film, one));
  const end = { text: shot.longform.rawPrompt ?? "", people: here.filter((name) => there.includes(name)) };
  const told = mark.isTailBridge ? end : mark.told;
  if (!told) return;
  const isOrdered = canvas.generationTasks.has(frame.id);
  // What an agent has drawn lands on a card that waits for it. A picture of one's own comes without words.
  const words = isOrdered ? frame.sentPrompt : frame.status === "queued" ? frame.prompt : undefined;
  const drawn = (words && words !== frame.title && ownWords(canvas, film, frame, words)) || told;
  const unread = !isOrdered && isUsersPrompt(shot) ? shot.prompt : undefined;
  // Its shot may have changed meanwhile: then the card says something else.
  const isCurrent = words !== undefined && words === frame.prompt;
  frame.longfilmFrame = { ...mark, told: isCurrent ? drawn : told, drawn: { ...drawn, unread } };
  if (isCurrent) frame.longfilmWritten = words;
}

/**
 * The photos of a shot have changed: its first frame is drawn from the same ones, and its words name them.
 * `heirs`: for each photo that has left the shot, by the id that it had there, the id of the one in its place, if any.
 */
export function followPhotos(canvas: Canvas, shot: CanvasNode, heirs: Map<string, string | undefined>) {
  const film = canvas.nodeById(shot.parentId);
  const frame = film && isLongShot(shot) ? longfilmFrameNode(canvas, film, indexOf(shot)) : undefined;
  const { told, isTailBridge } = frame?.longfilmFrame ?? {};
  if (!frame || isTailBridge) return;
  const retold = (text = "") =>
    text.replace(/@<ref:[^>]+>(?: 是[^。]+。)?/g, (words) => {
      const [{ refId }] = promptMarkers(words);
      const heir = heirs.get(refId);
      return heir ? renameMarkers(words, () => heir) : heirs.has(refId) ? "" : words;
    });
  if (told) told.text = retold(told.text);
  frame.prompt = retold(frame.prompt);
  frame.longfilmWritten &&= retold(frame.longfilmWritten);
  const lent = shot.references.filter(({ id }) => [...heirs.values()].includes(id) && !canvas.nodeById(id));
  frame.references = [...frame.references.filter(({ id }) => !heirs.has(id)), ...structuredClone(lent)];
  canvas.state.edges = canvas.state.edges.filter(({ from, to }) => to !== frame.id || !heirs.has(from));
  if (isLongGroup(film) && isLongShot(shot)) sharePhotos(canvas, film, shot);
}
