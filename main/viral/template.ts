/*
 * Brings loose records, whether built from a film, edited by a user or answered by a model, to the
 * one form that templates and shots have here. Shots are laid on a time line by a running cursor,
 * and the record around them takes its duration and opening line from them when it has none. Blank
 * fields get defaults, some of which depend on others: the market decides region and language, the
 * category its label. Normalizing a record again keeps its id and creation time but renews its
 * update time.
 */
import { randomBytes } from "node:crypto";
import {
  type ClipLook,
  LOOK_FIELDS,
  type TemplateShot,
  type ViralTemplate,
} from "../../common/records/viral";
import { CATEGORY_LABELS } from "../../common/records/viral-names";
import {
  asNumber,
  asText,
  cleanText,
  type Fields,
  fieldsOf,
  isRecord,
  listOf,
  tenths,
  trimmedText,
} from "../../common/values";

/**
 * Codes are compared in lower case elsewhere in this module, as with "cn", so " CN " must arrive
 * as "cn".
 */
const codeOf = (value: unknown, usual: string) => trimmedText(value).toLowerCase() || usual;
/**
 * Number turns null and blank text into 0, which would put a shot at the start of the film; NaN
 * marks the time as not given.
 */
const timeOf = (value: unknown) => (trimmedText(value) === "" ? Number.NaN : Number(value));

/**
 * Every look field is present afterwards, as an empty string where nothing was given.
 */
export const lookOf = (given: Fields) =>
  Object.fromEntries(LOOK_FIELDS.map((field) => [field, trimmedText(given[field])])) as ClipLook;

export function normalizeShots(given: unknown): TemplateShot[] {
  let cursor = 0;
  return listOf(given).flatMap((shot, place) => {
    if (!isRecord(shot)) return [];
    const [from, to, length] = [shot.startSec, shot.endSec, shot.durationSec].map(timeOf);
    // A given start is used even if it leaves a gap or overlaps the shot before; without one the
    // shot begins where the last ended.
    const start = Number.isFinite(from) ? Math.max(0, from) : cursor;
    // An end counts only if it lies after the start. Otherwise the length decides, or 3 s when
    // that is missing or not positive: a start of 10 with an end of 9 gives 13.
    cursor = tenths(Number.isFinite(to) && to > start ? to : start + (length > 0 ? length : 3));
    const [sceneType, visual, camera, spoken] = [shot.sceneType, shot.visual, shot.camera, shot.spoken].map(
      trimmedText,
    );
    const [frameMediaUrl, productionType] = [shot.frameMediaUrl, shot.productionType].map(trimmedText);
    // This comes after the cursor has moved, so an empty shot is dropped but its time is kept. Its
    // place is kept too: without own numbers, the shots after it leave a gap in the index.
    if (!visual && !spoken) return [];
    return {
      index: asNumber(shot.index) || place + 1,
      startSec: tenths(start),
      endSec: cursor,
      durationSec: Math.max(0.5, tenths(cursor - start)),
      sceneType,
      visual,
      camera,
      spoken,
      ...(shot.own === true && { own: true }),
      ...(frameMediaUrl && { frameMediaUrl }),
      ...(productionType && { productionType }),
    };
  });
}

/** Any record as a private template with all its fields. */
export function normalizeTemplateRecord(given: unknown): ViralTemplate {
  const raw = fieldsOf(given);
  const now = new Date();
  const shots = normalizeShots(raw.shots);
  const [market, category, hook] = [
    codeOf(raw.market, "cn"),
    codeOf(raw.category, "home-supplies"),
    codeOf(raw.hook, "pain-point"),
  ];
  // Serves a record without a positive duration: the end of the last shot, rounded and at least 4,
  // then stands in, or 15 when there are no shots.
  const last = shots.at(-1);
  const hooks = listOf(raw.hooks).map(asText);
  // A new id joins the time in base 36 with four random hex digits, so two records made in the
  // same millisecond are unlikely to collide. The origin is set whatever was given, so a copy of a
  // built-in template becomes the user's own. Dates are cut from the ISO form and are therefore in
  // UTC.
  return {
    id: trimmedText(raw.id) || `custom-${now.getTime().toString(36)}-${randomBytes(2).toString("hex")}`,
    origin: "user_custom",
    regionGroup: market === "cn" ? "domestic" : "overseas",
    market,
    category,
    categoryLabel: trimmedText(raw.categoryLabel) || (CATEGORY_LABELS.get(category) ?? category),
    title: cleanText(trimmedText(raw.title)) || "自定义拆解爆款",
    videoType: codeOf(raw.videoType, "real-review"),
    durationSec:
      asNumber(raw.durationSec) > 0
        ? Math.round(asNumber(raw.durationSec))
        : last
          ? Math.max(4, Math.round(last.endSec))
          : 15,
    hook,
    hooks: hooks.length > 0 ? hooks : [hook],
    presenter: codeOf(raw.presenter, "on-camera"),
    promo: listOf(raw.promo).map(asText),
    voiceover: raw.voiceover !== false,
    lang: codeOf(raw.lang, market === "cn" ? "zh" : "en"),
    rank: trimmedText(raw.rank) || "custom",
    rankPeriod: trimmedText(raw.rankPeriod) || now.toISOString().slice(0, 7),
    sourceUrl: trimmedText(raw.sourceUrl),
    localVideoUrl: trimmedText(raw.localVideoUrl),
    creator: trimmedText(raw.creator) || "我的私有库",
    published: trimmedText(raw.published) || now.toISOString().slice(0, 10),
    openingLine: trimmedText(raw.openingLine) || (shots[0]?.spoken ?? ""),
    painPoint: trimmedText(raw.painPoint),
    ...lookOf(raw),
    keyVisuals: listOf(raw.keyVisuals).map(trimmedText).filter(Boolean).slice(0, 12),
    promptZh: trimmedText(raw.promptZh),
    promptEn: trimmedText(raw.promptEn),
    shots,
    createdAt: asNumber(raw.createdAt) || now.getTime(),
    updatedAt: now.getTime(),
  };
}
