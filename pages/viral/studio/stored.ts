import type { TemplateShot } from "../../../common/records/viral";
import { asText, fieldsOf, isRecord, listOf, recordsOf } from "../../../common/values";
import { readStoredJson, store } from "../../shell/storage";
import {
  freshSegment,
  MATERIAL_FIELDS,
  MAX_PHOTOS,
  newId,
  picked,
  type Segment,
  type SegmentData,
} from "./segment";

/** What the studio keeps in the page's local storage. */
const KEYS = {
  materials: "kelvo_viral_workshop_materials_v1",
  language: "kelvo_viral_spoken_language_v1",
  draft: "kelvo_viral_draft_v1",
  segments: "kelvo_viral_segments_v1",
  jobs: "kelvo_viral_video_jobs_v1",
  orders: "kelvo_viral_orders_v1",
};

export const read = (name: keyof typeof KEYS) => readStoredJson(KEYS[name]);
/** Answers whether it was written. */
export const write = (name: keyof typeof KEYS, value: unknown) => store(KEYS[name], JSON.stringify(value));

const hasSource = (value: unknown) => isRecord(value) && typeof value.src === "string" && value.src !== "";

/** Older drafts do not say yet which lines are the user's. */
function markOwnLines({ template, adaptedFor, shots }: SegmentData) {
  if (!template || adaptedFor) return;
  const lineOf = ({ spoken, visual }: Partial<TemplateShot>) => spoken?.trim() || visual?.trim();
  const given = recordsOf(template.shots).map(lineOf);
  for (const shot of shots) shot.own ??= !given.includes(lineOf(shot));
}

/** A stored field is taken only when it is of the kind that the studio expects. */
function dataOf(stored: unknown): SegmentData {
  const given = fieldsOf(stored);
  const data = freshSegment();
  for (const [field, usual] of Object.entries(data)) {
    const value = given[field];
    const fits =
      usual === null
        ? isRecord(value)
        : Array.isArray(usual)
          ? Array.isArray(value)
          : typeof value === typeof usual;
    if (fits) Object.assign(data, { [field]: value });
  }
  for (const field of ["presenter", "sceneImage", "voiceReference"] as const)
    if (!hasSource(data[field])) data[field] = null;
  data.productImages = data.productImages.filter(hasSource).slice(0, MAX_PHOTOS);
  markOwnLines(data);
  return data;
}

const segmentOf = (stored: unknown): Segment => {
  const { id, data, submittedSignature } = fieldsOf(stored);
  return { id: asText(id), data: dataOf(data), submittedSignature: asText(submittedSignature) };
};

export const storedSegments = () =>
  listOf(read("segments"))
    .map(segmentOf)
    .filter(({ id }) => id);

/** The segment that was being edited, or a new one with the materials of last time. */
export function storedDraft(): Segment {
  const draft = segmentOf(read("draft"));
  if (draft.id) return draft;
  const data = { ...freshSegment(), ...picked(MATERIAL_FIELDS, dataOf(read("materials"))) };
  if (!data.presenter || data.presenterMode !== "character") data.presenterMode = "hands-only";
  return { id: newId("seg"), data, submittedSignature: "" };
}

/**
 * What was made for a segment is paid for: it stays, whichever window saves its own copy last. A keyframe is not ticked
 * there, or a segment that has been sent would be another version.
 */
export function withResults(own: Segment, stored?: Segment): Segment {
  const { generatedImages: images, generatedAudios: takes } = own.data;
  const isNew = ({ id }: { id: string }) => ![...images, ...takes].some((one) => one.id === id);
  const frames = (stored?.data.generatedImages ?? [])
    .filter(isNew)
    .map((frame) => ({ ...frame, checked: false }));
  const results = {
    generatedImages: [...images, ...frames],
    generatedAudios: [...takes, ...(stored?.data.generatedAudios ?? []).filter(isNew)],
  };
  return { ...own, data: { ...own.data, ...results } };
}

export const storedList = <Entry>(name: "jobs" | "orders") =>
  recordsOf(read(name)).filter(({ id }) => id) as Entry[];

/**
 * A list that every window with a studio writes. Each brings only what it has changed itself: what another has bought
 * meanwhile would be forgotten at the next start.
 */
export function sharedList<Entry extends { id: string }>(
  name: "segments" | "jobs" | "orders",
  readEntries: () => Entry[],
  join: (own: Entry, stored?: Entry) => Entry = (own) => own,
) {
  /** As this window last read or wrote them. */
  let seen = new Map<string, string>();
  function see(entries: Entry[]) {
    seen = new Map(entries.map((entry) => [entry.id, JSON.stringify(entry)]));
    return entries;
  }
  return {
    read: () => see(readEntries()),
    /** Answers whether it was written. */
    write(entries: Entry[]): boolean {
      const stored = new Map(readEntries().map((entry) => [entry.id, entry]));
      const isChanged = (entry: Entry) => stored.size === 0 || seen.get(entry.id) !== JSON.stringify(entry);
      const own = entries.flatMap((entry) => {
        const other = stored.get(entry.id);
        return isChanged(entry) ? join(entry, other) : (other ?? []);
      });
      for (const { id } of entries) stored.delete(id);
      const others = [...stored.values()].filter(({ id }) => !seen.has(id));
      if (!write(name, [...own, ...others])) return false;
      see(entries);
      return true;
    },
  };
}
