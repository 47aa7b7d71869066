import type { ReferenceRecord } from "../../models/types";
import { findNames } from "../../names-in-text";
import { promptMarker, promptMarkers, replaceMarkers, splitAssetName } from "../../prompts/prompt-tokens";
import { extractStructuredSections } from "../../prompts/structured-prompt";
import {
  classifyVideoRefMeta,
  type PictureMeaning,
  parseSubjectDefinitionsMap,
} from "../../prompts/subject-map";
import { roleByTitle } from "../../prompts/subject-words";
import { calledName } from "../../prompts/turns";
import { toldPeople } from "./people";
import type { LongfilmPlanShot, StoryBible } from "./records";
import {
  citedSlots,
  citedSubjects,
  isPureMacroSegmentText,
  stripSectionHeadersForBody,
} from "./shot-reading";

/* Which of the user's pictures go with a segment: one that shows the product too early spoils the story. */

type Materials = StoryBible["materials"];

export interface WiredPictures {
  /** Of the lead; a film that follows a reference has none. */
  anchorImage?: ReferenceRecord | null;
  /** How many of the others stand before it. */
  anchorAt?: number;
  characterImages: ReferenceRecord[];
}

type Placed = Pick<LongfilmPlanShot, "prompt" | "places" | "sceneId">;

export interface FilmPictures extends WiredPictures {
  /** Of the node on which the film was planned. */
  prompt: string;
  /** The node that stands for the first picture, or is drawn in its place. */
  anchorId?: string;
  isRef: boolean;
  stamp: string;
  /** The film's, the lead first. */
  people?: string[];
  /** Those of them in this shot, as far as anybody has said who is. */
  present?: string[];
  materials?: Materials;
  shots?: Placed[];
}

/** As they stand in the node's slots. */
export const picturesInOrder = ({ anchorImage, anchorAt = 0, characterImages }: WiredPictures) =>
  anchorImage ? characterImages.toSpliced(anchorAt, 0, anchorImage) : characterImages;

const titleOf = ({ title, name }: ReferenceRecord) => title || name || "";

/** What its title may call the one whom it shows. */
export const titlesOf = (picture: ReferenceRecord): string[] =>
  [splitAssetName(titleOf(picture)).stem, classifyVideoRefMeta(picture, 1).alias].filter(Boolean);

/** Those that may show somebody, and of whose titles a text does not speak: IMG_3321.jpg. */
export const unnamedIn = (text: string, pictures: ReferenceRecord[]) =>
  pictures.filter((one) => {
    const names = [...titlesOf(one), one.subjectName ?? ""].filter((name) => /\p{L}/u.test(name));
    return roleByTitle(titleOf(one), []) === "character" && findNames(text, names).length === 0;
  });

export interface Shown {
  /** Those of the film's people who are on it. */
  people: string[];
  /** Of what is no portrait. */
  role?: "product" | "scene" | "unknown";
}

/** What a picture shows: whom its title names, else what the film's director says; nothing where neither tells. */
export function shownOn(picture: ReferenceRecord, people: string[], materials: Materials = {}): Shown {
  const told = materials[picture.id] ?? "";
  const meant = toldPeople(told, people);
  const titles = titlesOf(picture);
  const person = people.find((name) => titles.includes(calledName(name)));
  // Others may be on it, too.
  if (person && !meant.includes(person)) return { people: [person] };
  if (told === "thing") return { people: [], role: "product" };
  if (told === "place") return { people: [], role: "scene" };
  if (meant.length > 0) return { people: meant, role: meant.length > 1 ? "unknown" : undefined };
  const role = told === "person" ? "character" : roleByTitle(titleOf(picture), people);
  return { people: [], role: role === "character" ? undefined : role };
}

/** The lead is the first person who is alone on a picture, else the first of which nothing is known. */
export function withLead(
  pictures: ReferenceRecord[],
  people: string[] = [],
  materials?: Materials,
): WiredPictures {
  const shown = pictures.map((picture) => shownOn(picture, people, materials));
  const told = shown.findIndex((one) => one.people.length === 1);
  const anchorAt = told < 0 ? shown.findIndex(({ role }) => !role) : told;
  const characterImages = pictures.filter((_, at) => at !== anchorAt);
  return { anchorAt, anchorImage: pictures[anchorAt], characterImages };
}

type Slot = PictureMeaning & Shown & { img: ReferenceRecord; slot: number };

function slotsOf(shot: LongfilmPlanShot, film: FilmPictures) {
  const { prompt, anchorImage, isRef, people = [], present, materials, shots = [] } = film;
  const pictures = picturesInOrder(film)
    .filter(({ src }) => src)
    .map((img, at) => ({ img, slot: at + 1 }));
  const slotById = new Map(pictures.map(({ img, slot }) => [img.id, slot]));
  const map = parseSubjectDefinitionsMap(
    extractStructuredSections(prompt).sections.subject_definitions,
    slotById,
    pictures,
  );
  const slots = pictures.map(
    (one): Slot => ({
      ...one,
      ...classifyVideoRefMeta(one.img, one.slot, map),
      ...shownOn(one.img, people, materials),
    }),
  );

  const citedIn = (text: string) =>
    new Set([
      ...promptMarkers(text).flatMap(({ refId }) => slotById.get(refId) ?? []),
      ...citedSlots(text),
      ...citedSubjects(text).map((subject) => map.bySubject.get(subject) ?? subject),
    ]);
  const body = stripSectionHeadersForBody(shot.prompt);
  const cited = citedIn(body);
  const defined = map.productSubjects.size + map.keyframeSubjects.size + map.charSubjects.size;
  /** Else everybody would have the face of the one whose portrait it is. */
  function showsSomebodyHere({ img, slot, people: known }: Slot): boolean {
    if (!present || cited.has(slot)) return true;
    // What may be the lead's portrait may also show something else.
    const lead = img === anchorImage && present.length > 0 ? people.slice(0, 1) : [];
    const shown = known.length > 0 ? known : lead;
    return shown.length === 0 || shown.some((name) => present.includes(name));
  }
  function placesOf({ prompt: text, places = [] }: Placed) {
    const named = citedIn(stripSectionHeadersForBody(text));
    return slots.filter(
      ({ img, slot, role }) => role === "scene" && (places.includes(img.id) || named.has(slot)),
    );
  }
  const [here, all] = [placesOf(shot), shots.flatMap(placesOf)];
  // A close-up may name no place, and still play in the only one.
  const isInScene = shots.some(
    (one) => shot.sceneId && one.sceneId === shot.sceneId && placesOf(one).length > 0,
  );
  const isOutside = shot.places?.length === 0 && (new Set(all).size > 1 || !isInScene);
  /** Else a kitchen would be furnished like the bedroom. */
  const isElsewhere = (one: Slot) =>
    (here.length > 0 || isOutside) &&
    all.includes(one) &&
    !here.includes(one) &&
    findNames(shot.prompt, [splitAssetName(titleOf(one.img)).stem]).length === 0;
  const own = slots.filter((one) => showsSomebodyHere(one) && !isElsewhere(one));
  if (isRef || slots.length < 3 || cited.size + defined === 0) return { slots, cited, kept: own };

  const isMacro = isPureMacroSegmentText(body);
  const hasProduct = /产品|抽纸|包装|商品|实物|品牌/.test(body);
  const acts = ({ slot, alias }: Slot) =>
    cited.has(slot) || (alias !== "" && `${body} ${shot.line}`.includes(alias));
  function keeps(one: Slot): boolean {
    if ((one.isProd || one.isKf) && cited.size > 0) return cited.has(one.slot);
    if (one.isProd) return hasProduct || !/<Subject 4>|产品白底|产品实体/.test(prompt);
    if (one.isKf) return shot.index > 0 || hasProduct || one.isOpeningPurePlotKf;
    if (one.isScene) return !isMacro;
    if (!one.isChar || acts(one)) return true;
    const othersAct = cited.size > 0 || slots.some((other) => other.isChar && acts(other));
    return !isMacro && (slots.length <= 9 || !one.alias || !othersAct);
  }
  return { slots, cited, kept: own.filter(keeps) };
}

export function resolveLongfilmSegmentRefs(shot: LongfilmPlanShot, film: FilmPictures) {
  const { anchorImage, characterImages, anchorId, stamp, people = [], present } = film;
  const { slots, cited, kept } = slotsOf(shot, film);
  const first = kept.find(
    (one) => one.img === anchorImage && (one.people.length > 0 || present?.length !== 0),
  );
  const useAnchor = Boolean(anchorId) && (!anchorImage || first !== undefined);
  const characters = kept
    .filter((one) => one !== first && kept.find(({ img }) => img.src === one.img.src) === one)
    .map((one) => ({
      ...one,
      id: `lf-char-${stamp}-${shot.index}-${characterImages.indexOf(one.img)}`,
      name: one.people.join("、") || one.title || `参考图 ${one.slot}`,
      role: one.role ?? (one.img === anchorImage ? "unknown" : undefined),
    }));
  // Of several people it must be told whose face this is.
  const lead = people.length > 1 ? people[0] : "";
  const newIds = new Map(characters.map(({ slot, id }) => [slot, id]));
  if (first && anchorId) newIds.set(first.slot, anchorId);

  /** What names a picture that does not go along is taken out. */
  function rewritePromptTokens(text: string): string {
    const rebound = (slot: number, written: string) => {
      const id = newIds.get(slot);
      return id ? promptMarker(id) : slot >= 1 && slot <= slots.length ? "" : written;
    };
    return replaceMarkers(text, (id, token) =>
      rebound(slots.find(({ img }) => img.id === id)?.slot ?? 0, token),
    )
      .replace(/@图(\d+)/g, (label, slot) => rebound(Number(slot), label))
      .replace(/来自 *的/g, "")
      .replace(/参考 +站位/g, "按本段关键帧站位")
      .replace(/[ \t]{2,}/g, " ")
      .trim();
  }

  const referenceTo = ({ id, name, img, role }: (typeof characters)[number]) => ({
    id,
    kind: "image" as const,
    name,
    src: img.src,
    of: img.id,
    ...(img.subjectId && { subjectId: img.subjectId }),
    ...(role && { role }),
  });
  // Whoever marks it in the words wants it there.
  const later = characters.filter(({ img, slot }) => shot.notYet?.includes(img.id) && !cited.has(slot));
  const now = characters.filter((one) => !later.includes(one));
  return {
    useAnchor,
    charRefs: now.map(referenceTo),
    /** What the film keeps back until another segment. */
    later: later.map(referenceTo),
    refEntries: [
      ...(useAnchor && anchorId
        ? [{ id: anchorId, labelName: first?.people[0] || lead || first?.alias || first?.title || "主角" }]
        : []),
      ...now.map(({ id, people: shown, alias, name }) => ({
        id,
        labelName: shown.join("、") || alias || name,
      })),
    ],
    rewritePromptTokens,
  };
}
