import { CHARACTER_TRANSFER_VIDEO_MODEL, KELVO_VIDEO_CAPS } from "./catalogue";

const { duration, promptMaxChars = 0 } = KELVO_VIDEO_CAPS[CHARACTER_TRANSFER_VIDEO_MODEL];

/** Added to the user's wishes as far as they fit. */
const GUIDANCE = [
  "按上面的要求完成角色替换和指定修改。以对应参考图为准，保持同一角色在各镜头的身份、外貌和服装一致，服装或造型的变化按上面的要求执行。",
  "延续引导视频中未要求改动的角色、道具、场景、动作、走位、节奏、镜头切点、运镜和原声。",
];

/** This model's limit counts what a reader counts: one for each code point. */
export const characterCount = (text: string) => [...text.trim()].length;

const subjectsOf = (value: string) => (value.trim() || "person").split(",").map((label) => label.trim());
const isLabel = (label: string) => /^[a-z0-9]+(?:[ '-][a-z0-9]+)*$/i.test(label) && /[a-z]/i.test(label);

/** Why these words cannot name what is to be replaced; empty when they can. */
export function videoTrackingIssue(value: unknown): string {
  if (value !== undefined && value !== null && typeof value !== "string") return "追踪对象须为英文文本";
  return subjectsOf(value ?? "").every(isLabel)
    ? ""
    : "追踪对象请填写英文，多个对象用英文逗号隔开，例如 dog, cat";
}

export interface TransferSettings {
  prompt: string;
  seconds: number;
  videoSubjectToReplace: string;
}

/** The checked settings of a character transfer, or the message that refuses them. */
export function characterTransferVideoSettings(request: {
  prompt?: unknown;
  seconds?: unknown;
  duration?: unknown;
  videoSubjectToReplace?: unknown;
}): TransferSettings | { error: string } {
  const { prompt = "", videoSubjectToReplace } = request;
  if (typeof (prompt ?? "") !== "string") return { error: "角色迁移的提示词须为文本" };
  const text = (prompt ?? "") as string;
  if (characterCount(text) > promptMaxChars) return { error: `角色迁移的提示词最多 ${promptMaxChars} 字` };

  const asked = request.seconds ?? request.duration ?? "";
  const seconds = asked === "" ? duration.default : typeof asked === "object" ? Number.NaN : Number(asked);
  if (!Number.isInteger(seconds) || seconds < duration.min || seconds > duration.max) {
    return { error: `角色迁移时长须为 ${duration.min}–${duration.max} 秒的整数` };
  }

  const error = videoTrackingIssue(videoSubjectToReplace);
  if (error) return { error };
  return {
    prompt: text,
    seconds,
    videoSubjectToReplace: subjectsOf((videoSubjectToReplace ?? "") as string).join(", "),
  };
}

/** The prompt with the standing guidance; an empty prompt stays empty. */
export function formatCharacterTransferPrompt(prompt: string): string {
  const text = prompt.trim();
  if (!text) return "";
  return GUIDANCE.reduce((whole, paragraph) => {
    const longer = `${whole}\n\n${paragraph}`;
    return characterCount(longer) <= promptMaxChars ? longer : whole;
  }, text);
}
