import { KELVO_DEFAULT_VIDEO_MODEL, KELVO_VIDEO_CAPS } from "../../../common/models/catalogue";
import type { GrowthTrack } from "./tracks";

/** Length, ratio and voice of a growth video. They are read from the request, and never asked. */

export interface GrowthFormat {
  seconds: number;
  ratio: string;
  voiceMode: "narration" | "silent";
  /** Silent only because it is wide: upright it would be narrated. */
  isMutedByShape?: boolean;
  /** By the name that the gateway has for it. */
  model: { id: string; label: string };
}

const VIDEO_MODEL: Record<number, GrowthFormat["model"]> = {
  15: { id: "h3-video-flex", label: "H3 Video Flex" },
  30: { id: "h3-video", label: "H3 Video" },
};

/** The most characters that the whole narration may have. */
export const voiceCap = (seconds: number) => (seconds === 30 ? 115 : 42);

const secondsIn = (text: string) =>
  [15, 30].find((seconds) => new RegExp(`(?<!\\d)${seconds}\\s*(?:秒|s(?!\\w))`, "i").test(text));
const WIDE = /16\s*:\s*9|横屏|横版/;
const SILENT = /纯音乐|不开口|静音|无口播/;

/** As a request would name it. */
export const formatWords = ({ seconds, ratio, voiceMode, isMutedByShape }: GrowthFormat) =>
  `${seconds}秒，${ratio}，${voiceMode === "silent" && !isMutedByShape ? "纯音乐" : "旁白"}`;

/** `wishes` are earlier ones; they hold where the message names nothing. A wide film is always silent. */
export function readGrowthFormat(message: string, track: GrowthTrack, wishes = ""): GrowthFormat {
  const seconds = secondsIn(message) ?? secondsIn(wishes) ?? track.defaultDuration;
  const isWide = WIDE.test(message) || (!/9\s*:\s*16|竖[屏版]/.test(message) && WIDE.test(wishes));
  const wantsSilence = SILENT.test(message) || (!/旁白|口播/.test(message) && SILENT.test(wishes));
  return {
    seconds,
    ratio: isWide ? "16:9" : "9:16",
    voiceMode: isWide || wantsSilence ? "silent" : "narration",
    isMutedByShape: isWide && !wantsSilence,
    model: VIDEO_MODEL[seconds],
  };
}

/** The user's own model, unless it would cut the film short. */
export function videoModelFor({ seconds, model }: GrowthFormat, chosen: string): string {
  const longest = KELVO_VIDEO_CAPS[chosen || KELVO_DEFAULT_VIDEO_MODEL]?.duration.max ?? 0;
  return longest >= seconds
    ? chosen
    : (Object.keys(KELVO_VIDEO_CAPS).find((id) => KELVO_VIDEO_CAPS[id].workflow === model.id) ?? chosen);
}
