import { isAddedPicture } from "../../../../../common/models/references";
import { escapeRegExp } from "../../../../../common/names-in-text";
import { peopleIn } from "../../../../../common/planning/long/people";
import type { LongfilmPlanShot, StoryBible } from "../../../../../common/planning/long/records";
import { shownOn } from "../../../../../common/planning/long/segment-pictures";
import { longfilmLooks } from "../../../../../common/planning/long/shot-prompts";
import { promptMarkers, renameMarkers } from "../../../../../common/prompts/prompt-tokens";
import { isLaidOut } from "../../../../../common/prompts/structured-prompt";
import type { Canvas } from "../../../core/canvas";
import type { CanvasEdge, CanvasNode, Reference } from "../../../core/types";
import { layEdge } from "../../laying";
import { isShotRunning } from "../../shot-runs";
import { dressShot, withPicturedLead } from "../film/cast";
import { materialsOf, type PlannedFilm } from "../film/draft";
import { copyId } from "../frames";
import {
  indexOf,
  isFilmCard,
  type LongNode,
  longfilmAnchorNode,
  longfilmFrameNode,
  longformShots,
  namesOf,
  peopleSeen,
} from "../group";

/** As the plan tells it, by the ids of the user's own pictures. */
function rowOf({ longform, references }: LongNode, lead?: CanvasNode) {
  const photos = new Map([
    ...references.map(({ id, of }) => [id, of] as const),
    [lead?.id, lead?.longfilmAnchor?.photo?.id],
  ]);
  const prompt = renameMarkers(longform.rawPrompt ?? "", (id) => photos.get(id) ?? id);
  return { ...longform, prompt, line: longform.dialogue } as unknown as LongfilmPlanShot;
}

/** The film's people as a shot tells them. Whoever was only given another's name there, `before`, has looks of their own. */
function asToldIn(looks: string, before: string, people: StoryBible["characters"]) {
  const names = people.map(({ name }) => name);
  const told = looks.split(new RegExp(`(?<=^|。)(?=(?:${names.map(escapeRegExp).join("|")})：)`));
  const others = before + longfilmLooks(people, names);
  return people.map((one) => {
    const look = told.find((text) => text.startsWith(`${one.name}：`))?.slice(one.name.length) ?? "";
    const isOwn = look !== "" && (before.includes(`${one.name}：`) || !others.includes(look));
    return isOwn ? { ...one, appearance: look.slice(1) } : one;
  });
}

/** An agent has put it in the place of the film's photo of somebody, in this shot alone. */
const isExchanged = (one: Reference) => isAddedPicture(one) && one.of !== undefined;
/** What a shot calls the one on the lead's card. */
export const nameOf = ({ longfilmAnchor, title = "" }: CanvasNode) => longfilmAnchor?.person ?? title;

/** Who is in a shot by now, dressed as the layout would, and what a prompt is to tell of them. */
export function castOf(canvas: Canvas, group: LongNode, shot: LongNode, before = shot.longform.looks ?? "") {
  const { source = "idea", storyBible, sourceId, place } = group.longform;
  const node = canvas.nodeById(sourceId);
  if (!storyBible || !node || source === "ref") return undefined;
  const anchor = longfilmAnchorNode(canvas, group);
  const film = withPicturedLead({
    ...materialsOf(canvas, node, source),
    storyBible: {
      ...storyBible,
      characters: asToldIn(shot.longform.looks ?? "", before, storyBible.characters),
    },
    shots: longformShots(canvas, group).map((one) => rowOf(one, anchor)),
  } as PlannedFilm);
  const row = rowOf(shot, anchor);
  // Whom a planned segment calls <Subject 1> is defined there; it is not the film's first picture.
  const isDefined = !isLaidOut(film.prompt);
  const shown = isDefined ? { ...row, prompt: row.prompt.replace(/<Subject \d+>/g, "") } : row;
  const dressed = dressShot(film, shown, anchor, place);
  const { people, looks, told, charRefs, useAnchor } = dressed;
  const ownOf = (person?: string) => shot.references.find((one) => isExchanged(one) && one.name === person);
  const ownLead = useAnchor && anchor ? ownOf(nameOf(anchor)) : undefined;
  // The shot's text speaks of them by their ids.
  const known = (id: string) => {
    const { of = "", name } = charRefs.find((one) => one.id === id) ?? {};
    const own = id === anchor?.id ? ownLead : ownOf(name);
    return (own ?? shot.references.find((one) => of && one.of === of))?.id ?? id;
  };
  const shownAs = anchor ? [...people, nameOf(anchor)] : people;
  const isPortrait = (one: Reference) =>
    (one.id.startsWith("lf-char-") || isExchanged(one)) &&
    (one.name ?? "").split("、").every((name) => shownAs.includes(name));
  const planned = charRefs.filter(isPortrait).map((one) => ownOf(one.name) ?? { ...one, id: known(one.id) });
  const portraits = ownLead ? [ownLead, ...planned] : planned;
  const isSent = ({ id }: { id: string }) =>
    id === anchor?.id || [...portraits, ...shot.references].some((one) => one.id === id);
  return {
    prompt: renameMarkers(dressed.rewritePromptTokens(row.prompt), known),
    looks,
    lead: dressed.lead,
    refEntries: dressed.refEntries.map((entry) => ({ ...entry, id: known(entry.id) })).filter(isSent),
    told: renameMarkers(told, known),
    isEmpty: dressed.present?.length === 0,
    usesAnchor: useAnchor && !ownLead,
    /** Gives a card their pictures, in place of those that it has of the film's people. */
    dress(card: CanvasNode) {
      const others = card.references.filter(
        (one) => !isPortrait(one) && one.id !== (anchor && copyId(anchor)),
      );
      card.references = [...portraits.map((one) => ({ ...one })), ...others];
      canvas.state.edges = canvas.state.edges.filter(({ from, to }) => from !== anchor?.id || to !== card.id);
      if (anchor && useAnchor && !ownLead) layEdge(canvas, anchor, card);
    },
  };
}

export function recast(canvas: Canvas, group: LongNode, shot: LongNode, before?: string) {
  const cast = castOf(canvas, group, shot, before);
  cast?.dress(shot);
  if (cast) Object.assign(shot.longform, { usesAnchor: cast.usesAnchor, looks: cast.looks });
  return cast;
}

/** A shot's own words, without what the program writes of each photo. */
export const ownText = ({ rawPrompt, looks, dialogue }: LongNode["longform"]) =>
  [rawPrompt, looks, dialogue].join("\n");
export const photosNamed = (longform: LongNode["longform"]) =>
  promptMarkers(ownText(longform)).map(({ refId }) => refId);

const peopleOn = (group: LongNode, { id, src = "", title }: CanvasNode) =>
  shownOn({ id, src, title }, namesOf(group), group.longform.storyBible?.materials).people;

/**
 * Whatever its user has connected to a shot, or put into its text, goes to its first frame, too: a stranger would else open the
 * clip. What is still being made would hold the frame back, and its clip would be made without. These edges are the frame's only
 * hidden ones.
 */
export function sharePhotos(canvas: Canvas, group: LongNode, shot: LongNode) {
  const frame = longfilmFrameNode(canvas, group, indexOf(shot));
  if (!frame || !group.longform.plan || frame.longfilmFrame?.isTailBridge || isShotRunning(canvas, frame))
    return;
  // A thing that its user has put into the first frame is in the clip, too; a picture of their own may show it.
  const opening = canvas.referenceImagesFor(frame).flatMap(({ id, of }) => [id, of]);
  for (const one of shot.references) if (frame.imported || opening.includes(one.of)) one.notWith &&= false;
  const feeding = ({ id }: CanvasNode) =>
    canvas.state.edges.flatMap(
      ({ from, to, lineage }) => (to === id && !lineage && canvas.nodeById(from)) || [],
    );
  // Nor does a first frame show whoever only comes in later.
  const { people: first = [] } = frame.longfilmFrame?.told ?? {};
  const others = peopleSeen(group, shot).filter((name) => !first.includes(name));
  const comesLater = (photo: CanvasNode) => {
    const people = peopleOn(group, photo);
    return people.some((name) => others.includes(name)) && !people.some((name) => first.includes(name));
  };
  const named = promptMarkers(frame.prompt).map(({ refId }) => refId);
  const added = shot.references.flatMap(({ id }) => (named.includes(id) && canvas.nodeById(id)) || []);
  const photos = [...new Set([...feeding(shot), ...added])]
    .filter((one) => ["image", "subject"].includes(one.type) && !isFilmCard(one) && one !== frame)
    .filter((one) => !isShotRunning(canvas, one) && !comesLater(one));
  const isGone = ({ from, to, hidden }: CanvasEdge) =>
    to === frame.id && hidden && !photos.some(({ id }) => id === from);
  canvas.state.edges = canvas.state.edges.filter((edge) => !isGone(edge));
  const known = feeding(frame);
  for (const photo of photos) if (!known.includes(photo)) layEdge(canvas, photo, frame, { hidden: true });
}

/** The photos that were connected to a shot for people who have gone leave with them, unless its text speaks of a photo. */
export function takeOffPhotos(canvas: Canvas, group: LongNode, shot: LongNode, gone: string[]) {
  const spokenOf = promptMarkers(shot.longform.rawPrompt).map(({ refId }) => refId);
  const isGone = (id: string) => {
    const photo = canvas.nodeById(id);
    const people = photo?.type === "image" ? peopleOn(group, photo) : [];
    return people.length > 0 && people.every((name) => gone.includes(name));
  };
  const isTakenOff = ({ from, to }: CanvasEdge) => to === shot.id && !spokenOf.includes(from) && isGone(from);
  const photos = canvas.state.edges
    .filter(isTakenOff)
    .map(({ from }) => `「${canvas.nodeById(from)?.title}」`);
  if (photos.length === 0) return;
  canvas.state.edges = canvas.state.edges.filter((edge) => !isTakenOff(edge));
  sharePhotos(canvas, group, shot);
  canvas.toast(`${photos.join("")}已从「${shot.title}」断开：照片上的人不在这一段了，要用就再连一次`);
}

/**
 * An agent that puts somebody into a shot connects their photo, too: it leaves with the name that stood there `before`.
 * Whoever was there already may still be meant, which is read when the shot is ordered.
 */
export function takeOffAdded(canvas: Canvas, group: LongNode, shot: LongNode, before: string) {
  const [had, has] = [before, shot.prompt ?? ""].map((text) =>
    peopleIn(text, namesOf(group), group.longform.storyBible?.called),
  );
  const others = [...has, ...peopleSeen(group, shot)];
  takeOffPhotos(
    canvas,
    group,
    shot,
    had.filter((name) => !others.includes(name)),
  );
}
