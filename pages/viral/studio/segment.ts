import {
  DEFAULT_AUDIO_MODEL,
  DEFAULT_IMAGE_MODEL,
  KELVO_DEFAULT_VIDEO_MODEL,
} from "../../../common/models/catalogue";
import type {
  Adapted,
  MarketMode,
  PresenterMode,
  TemplateShot,
  ViralTemplate,
} from "../../../common/records/viral";
import { ALLOWED_ADAPT_MODELS } from "../../../common/records/viral-names";
import { asText, listOf } from "../../../common/values";

export interface MediaRecord {
  src: string;
  name: string;
}

export interface Keyframe {
  id: string;
  src: string;
  prompt: string;
  modelId: string;
  /** It goes with the video as a reference. */
  checked: boolean;
}

export type Take = MediaRecord & { id: string; modelId: string; text: string };
export type Stage = "product" | "script" | "generate";

export const MAX_PHOTOS = 4;

/** What one video of 4 to 15 seconds is made from, before anything has been chosen. */
export const freshSegment = () => ({
  productName: "",
  sellingPoints: "",
  forbiddenClaims: "",
  productImages: [] as MediaRecord[],
  presenterMode: "hands-only" as PresenterMode,
  presenter: null as { id: string; title: string; src: string } | null,
  sceneImage: null as MediaRecord | null,
  voiceReference: null as MediaRecord | null,
  marketMode: "cn_douyin" as MarketMode,
  language: "zh",
  adaptModelId: ALLOWED_ADAPT_MODELS[0],

  imageModelId: DEFAULT_IMAGE_MODEL,
  imageRatio: "9:16",
  imageQuality: "medium",
  audioModelId: DEFAULT_AUDIO_MODEL,
  audioVoiceId: "",
  audioVoiceDesc: "",
  audioPitch: "0",
  videoModelId: KELVO_DEFAULT_VIDEO_MODEL,
  videoTier: "768p",
  videoRatio: "9:16",
  videoMode: 1,
  videoSeconds: 10,
  ...emptyScript(),
});

/** What does not carry over to the next segment. */
export const emptyScript = () => ({
  stage: "product" as Stage,
  template: null as ViralTemplate | null,
  /** Its place among the segments that were planned from one template; times are the source's. */
  sourceSegment: null as { groupId: string; index: number; count: number; start: number; end: number } | null,
  extraDirection: "",
  adapted: null as Adapted | null,
  /** The product, as `productOf` tells it, for which the script was written. */
  adaptedFor: "",
  shots: [] as TemplateShot[],
  videoPrompt: "",
  /** The user or the optimiser wrote it, not the compiler. */
  promptEdited: false,
  /** The product, when the user last wrote into one of its texts; empty when they never did. */
  writtenFor: "",
  shotsChanged: false,
  /** The context for which the prompt was optimised. */
  optimizedFor: "",
  optimizationPreviousDraft: "",
  keyframePrompt: "",
  generatedImages: [] as Keyframe[],
  audioScript: "",
  generatedAudios: [] as Take[],
  useRefVideo: false,
});

export type SegmentData = ReturnType<typeof freshSegment>;

export interface Segment {
  id: string;
  data: SegmentData;
  /** The signature of the version that was last sent; empty when none was. */
  submittedSignature: string;
}

type Field = keyof SegmentData;

/** A keyframe that was drawn from others of these no longer fits. */
export const VISUAL_FIELDS: Field[] = ["presenterMode", "presenter", "sceneImage", "productImages"];
/** Remembered for later work, and read by the canvas's re-creation workbench too. */
export const MATERIAL_FIELDS: Field[] = [
  ...VISUAL_FIELDS,
  "productName",
  "sellingPoints",
  "forbiddenClaims",
  "voiceReference",
  "audioVoiceDesc",
];
/** All parts of a film have one shape. */
export const VIDEO_FIELDS: Field[] = ["videoModelId", "videoTier", "videoRatio", "videoMode"];
/** Equal in all segments of a group that have not been sent. */
export const SHARED_FIELDS: Field[] = [...MATERIAL_FIELDS, ...VIDEO_FIELDS, "audioVoiceId", "language"];

export const differing = (fields: Field[], one: Partial<SegmentData>, other: Partial<SegmentData>) =>
  fields.filter((field) => JSON.stringify(one[field]) !== JSON.stringify(other[field]));

export const picked = (fields: Field[], data: SegmentData): Partial<SegmentData> =>
  structuredClone(Object.fromEntries(fields.map((field) => [field, data[field]])));

export const newId = (prefix: string) =>
  `${prefix}-${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`;

export const buildCopyTextFromShots = (shots: TemplateShot[]) =>
  shots
    .map(({ spoken }) => spoken.trim())
    .filter(Boolean)
    .join("\n");

/** A user's words in a shot. They make its line their own; that of a silent shot is what it shows. */
export function writeShot(shot: TemplateShot, name: keyof TemplateShot, value: string) {
  Object.assign(shot, { [name]: value });
  if (name === "spoken" || (name === "visual" && !shot.spoken.trim())) shot.own = true;
}

/** Which product a script is about. */
export const productOf = ({ productName, productImages }: SegmentData) =>
  JSON.stringify([productName.trim(), productImages.map(({ src }) => src)]);

/** Without a name the photos tell a product from another. Older ones are noted as one of the two, with its texts. */
export function isOtherProduct(one: string, other: string): boolean {
  if (!one || !other) return false;
  const [[name, photos], [otherName, otherPhotos]] = [one, other].map((noted) => {
    const [first, second] = listOf(JSON.parse(noted));
    return Array.isArray(first) ? ["", first] : [asText(first), listOf(second)];
  });
  // 保温杯 500ml is still the 保温杯.
  if (name && otherName) return !name.includes(otherName) && !otherName.includes(name);
  const hasPhotos = photos.length > 0 && otherPhotos.length > 0;
  return hasPhotos && !photos.some((src: string) => otherPhotos.includes(src));
}

/** What a model has written beside the shots, which no field shows; nothing about another product than this one. */
export const adaptedOf = (data: SegmentData) =>
  isOtherProduct(data.adaptedFor, productOf(data)) ? null : data.adapted;

/** Such a segment would advertise something else; says whose lines it has, empty when the user has written any of them. */
export function foreignLines(data: SegmentData): "" | "模板的台词" | "改商品资料之前的台词" {
  const told = (field: "spoken" | "visual") => data.shots.filter((shot) => shot[field]?.trim());
  const lines = told("spoken").length > 0 ? told("spoken") : told("visual");
  const [isOwn, product] = [lines.some(({ own }) => own), productOf(data)];
  if (lines.length === 0 || (isOwn && !isOtherProduct(data.writtenFor, product))) return "";
  if (isOtherProduct(data.adaptedFor, product)) return "改商品资料之前的台词";
  return !isOwn && lines.some(({ own }) => own === false) ? "模板的台词" : "";
}

/** Whether a rewrite of another segment would take away what the user has written. */
export const holdsOwnText = ({ writtenFor, shots }: SegmentData) =>
  writtenFor !== "" || shots.some(({ own }) => own);

/** What tells a segment from the others of its script, behind their title. */
export const placeOf = ({ sourceSegment }: SegmentData) =>
  sourceSegment && sourceSegment.count > 1 ? ` · 第 ${sourceSegment.index + 1} 段` : "";

export function untickKeyframes({ generatedImages }: SegmentData) {
  for (const image of generatedImages) image.checked = false;
}
