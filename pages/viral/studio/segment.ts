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
/** Equal in all segments of a group that have not been sent. */
export const SHARED_FIELDS: Field[] = [...MATERIAL_FIELDS, "audioVoiceId", "language"];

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

/** What a script says; of a silent one what it shows. */
function linesOf(shots: TemplateShot[]): string[] {
  const [spoken, visual] = (["spoken", "visual"] as const).map((field) =>
    shots.map((shot) => (shot[field] ?? "").trim()).filter(Boolean),
  );
  return spoken.length > 0 ? spoken : visual;
}

/** What the lines of a script tell of; without a name the photos say which product it is. */
export const productOf = ({ productName, productImages, sellingPoints, forbiddenClaims }: SegmentData) =>
  JSON.stringify([
    productName.trim() || productImages.map(({ src }) => src),
    sellingPoints.trim(),
    forbiddenClaims.trim(),
  ]);

/** Such a segment would advertise something else; says whose lines it has, empty when they are the product's own. */
export function foreignLines(data: SegmentData): "" | "模板的台词" | "改商品资料之前的台词" {
  const { template, adapted, adaptedFor, shots } = data;
  const has = (written: TemplateShot[] = []) => {
    const old = new Set(linesOf(written));
    return linesOf(shots).some((line) => old.has(line));
  };
  if (has(template?.shots)) return "模板的台词";
  const isOutdated = adaptedFor !== "" && adaptedFor !== productOf(data);
  return isOutdated && has(adapted?.shots) ? "改商品资料之前的台词" : "";
}

/** What tells a segment from the others of its script, behind their title. */
export const placeOf = ({ sourceSegment }: SegmentData) =>
  sourceSegment && sourceSegment.count > 1 ? ` · 第 ${sourceSegment.index + 1} 段` : "";

export function untickKeyframes({ generatedImages }: SegmentData) {
  for (const image of generatedImages) image.checked = false;
}
