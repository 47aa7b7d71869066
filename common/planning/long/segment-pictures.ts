import type { ReferenceRecord } from "../../models/types";
import { promptMarker, promptMarkers, replaceMarkers } from "../../prompts/prompt-tokens";
import { extractStructuredSections } from "../../prompts/structured-prompt";
import {
  classifyVideoRefMeta,
  type PictureMeaning,
  parseSubjectDefinitionsMap,
} from "../../prompts/subject-map";
import { CHARACTER_TITLE, roleByTitle } from "../../prompts/subject-words";
import { shownBy } from "./people";
import type { LongfilmPlanShot } from "./records";
import {
  citedSlots,
  citedSubjects,
  isPureMacroSegmentText,
  stripSectionHeadersForBody,
} from "./shot-reading";

/* Which of the user's pictures go with a segment: one that shows the product too early spoils the story. */

export interface WiredPictures {
  /** Of the lead; a film that follows a reference has none. */
  anchorImage?: ReferenceRecord | null;
  /** How many of the others stand before it. */
  anchorAt?: number;
  characterImages: ReferenceRecord[];
}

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
}

/** As they stand in the node's slots. */
export const picturesInOrder = ({ anchorImage, anchorAt = 0, characterImages }: WiredPictures) =>
  anchorImage ? characterImages.toSpliced(anchorAt, 0, anchorImage) : characterImages;

type Titled = Pick<ReferenceRecord, "title" | "name">;
const titleOf = ({ title, name }: Titled) => title || name || "";
const showsThing = (picture: Titled, people: string[] = []) =>
  roleByTitle(titleOf(picture), people) !== "character";

/** Whether a picture's title says that it shows a person. */
export const tellsPerson = (picture: Titled, people: string[] = []) =>
  !showsThing(picture, people) &&
  (CHARACTER_TITLE.test(titleOf(picture)) || shownBy(titleOf(picture), people) !== undefined);

/** The lead is the first person, else the first of which nothing is known. */
export function withLead(pictures: ReferenceRecord[], people: string[] = []): WiredPictures {
  const told = pictures.findIndex((picture) => tellsPerson(picture, people));
  const anchorAt = told < 0 ? pictures.findIndex((picture) => !showsThing(picture, people)) : told;
  const characterImages = pictures.filter((_, at) => at !== anchorAt);
  return { anchorAt, anchorImage: pictures[anchorAt], characterImages };
}

/** `person`: the one of the film's people whose name the picture bears. */
type Slot = PictureMeaning & { img: ReferenceRecord; slot: number; person?: string };

function slotsOf(shot: LongfilmPlanShot, film: FilmPictures) {
  const { prompt, anchorImage, isRef, people = [], present } = film;
  const pictures = picturesInOrder(film)
    .filter(({ src }) => src)
    .map((img, at) => ({ img, slot: at + 1 }));
  const slotById = new Map(pictures.map(({ img, slot }) => [img.id, slot]));
  const map = parseSubjectDefinitionsMap(
    extractStructuredSections(prompt).sections.subject_definitions,
    slotById,
    pictures,
  );
  const slots = pictures.map((one): Slot => {
    const meaning = classifyVideoRefMeta(one.img, one.slot, map);
    return { ...one, ...meaning, person: shownBy(meaning.title, people) };
  });

  const body = stripSectionHeadersForBody(shot.prompt);
  const cited = new Set([
    ...promptMarkers(body).flatMap(({ refId }) => slotById.get(refId) ?? []),
    ...citedSlots(body),
    ...citedSubjects(body).map((subject) => map.bySubject.get(subject) ?? subject),
  ]);
  const defined = map.productSubjects.size + map.keyframeSubjects.size + map.charSubjects.size;
  /** Else everybody would have the face of the one whose portrait it is. */
  function showsSomebodyHere({ img, slot, person, isProd, isScene, isKf }: Slot): boolean {
    const isLead = img === anchorImage && !isProd && !isScene && !isKf;
    const shown = person ?? (isLead ? people[0] : undefined);
    return !present || !shown || present.includes(shown) || cited.has(slot);
  }
  const own = slots.filter(showsSomebodyHere);
  if (isRef || slots.length < 3 || cited.size + defined === 0) return { slots, kept: own };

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
  return { slots, kept: own.filter(keeps) };
}

export function resolveLongfilmSegmentRefs(shot: LongfilmPlanShot, film: FilmPictures) {
  const { anchorImage, characterImages, anchorId, stamp, people = [] } = film;
  const { slots, kept } = slotsOf(shot, film);
  const first = kept.find(({ img }) => img === anchorImage);
  const useAnchor = Boolean(anchorId) && (!anchorImage || first !== undefined);
  const characters = kept
    .filter((one) => one !== first && kept.find(({ img }) => img.src === one.img.src) === one)
    .map((one) => ({
      ...one,
      id: `lf-char-${stamp}-${shot.index}-${characterImages.indexOf(one.img)}`,
      name: one.person || one.title || `参考图 ${one.slot}`,
    }));
  // Of several people it must be told whose face this is.
  const lead = people.length > 1 && !first?.isProd && !first?.isScene && !first?.isKf ? people[0] : "";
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

  return {
    useAnchor,
    charRefs: characters.map(({ id, name, img }) => ({ id, kind: "image" as const, name, src: img.src })),
    refEntries: [
      ...(useAnchor && anchorId
        ? [{ id: anchorId, labelName: first?.person || lead || first?.alias || first?.title || "主角" }]
        : []),
      ...characters.map(({ id, person, alias, name }) => ({ id, labelName: person || alias || name })),
    ],
    rewritePromptTokens,
  };
}
