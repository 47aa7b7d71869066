/*
 * Turns a recorded take into text through the desktop program. A take is decoded, measured, cut to
 * the longest length, mixed down to one channel at one rate, written as WAV and sent as base64.
 * Each way to fail ends in an error whose message can be shown as it is.
 */
import { failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import type { Meter } from "../../sound/microphone";
import { decodeTake, encodeWav, mixDown } from "../../sound/wav";

export const MAX_SECONDS = 60;
const SHORTEST_SECONDS = 0.3;
const RATE = 16_000;
const SLICE = 8192;

/** How loud speech is as a whole; single clicks hardly count. */
export const SPEECH_METER: Meter = {
  every: 50,
  samples: 256,
  // The root of the mean square: 256 samples at 0.5 give 0.5, but one sample at 1 among 255 zeros
  // gives only 0.0625.
  levelOf: (samples) => Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length),
};

const OPENING_ERRORS: Record<string, string> = {
  NotAllowedError: "麦克风权限被拒绝，请在系统设置里允许 Kelvo Design 使用麦克风",
  SecurityError: "麦克风权限被拒绝，请在系统设置里允许 Kelvo Design 使用麦克风",
  NotFoundError: "没有找到麦克风设备",
  NotReadableError: "麦克风被其它程序占用，请关闭后重试",
};

export const openingError = (error: unknown): Error =>
  new Error(OPENING_ERRORS[failureOf(error).name ?? ""] ?? (failureOf(error).message || "麦克风打开失败"));

/** Why this page cannot listen at all; empty when it can. */
export function speechObstacle(): string {
  if (!window.kelvoDesktop?.mirabo.transcribe) return "语音输入仅在桌面端可用";
  if (!navigator.mediaDevices?.getUserMedia) return "这台设备没有可用的麦克风接口";
  return typeof MediaRecorder === "undefined" ? "当前环境不支持录音" : "";
}

export const encodeWave = (samples: Float32Array, sampleRate = RATE) =>
  encodeWav({ sampleRate, getChannelData: () => samples as Float32Array<ArrayBuffer> }, Math.round);

/** In slices: a call takes only so many arguments. */
export function toBase64(bytes: Uint8Array): string {
  let text = "";
  for (let at = 0; at < bytes.length; at += SLICE) {
    text += String.fromCharCode(...bytes.subarray(at, at + SLICE));
  }
  // Encoded once over the joined text; encoding each slice by itself would put padding in the
  // middle, as 8192 is no multiple of three.
  return btoa(text);
}

/** What was said in a take; rejects with the words for the user. */
export async function transcribe(take: Blob): Promise<string> {
  if (take.size === 0) throw new Error("没有录到声音");
  const sound = await decodeTake(take).catch(() => {
    throw new Error("录音太短了，按住多说一会儿");
  });
  // A take of 75 seconds counts as 60, and the mix is then asked for 960,000 frames, so the rest
  // is cut off and not refused.
  const seconds = Math.min(sound.duration, MAX_SECONDS);
  if (seconds < SHORTEST_SECONDS) throw new Error("说话时间太短");
  const mono = await mixDown(sound, RATE, Math.floor(seconds * RATE));
  const request = {
    audioBase64: toBase64(encodeWave(mono.getChannelData(0))),
    mimeType: "audio/wav",
    seconds,
    language: "zh",
  };
  const { text } = await dataOf(window.kelvoDesktop!.mirabo.transcribe(request), "转写失败");
  const said = String(text ?? "").trim();
  if (!said) throw new Error("没听清，再说一次试试");
  return said;
}
