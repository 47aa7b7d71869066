/*
 * Brings the inputs of a keyframe or a compiled prompt into one fixed shape, writes that as JSON
 * and folds it into 16 hex digits. Both compute functions end in shortHash, so a change to their
 * trimming, defaults or sorting alters the checksum even of unchanged input.
 */
import { asText, cleanText, trimmedText } from "../../values";

/* Checksums by which a workbench knows that something it made is stale. Projects store them: the order of fields counts. */

/** Detects change; it protects nothing. */
export function shortHash(value: unknown): string {
  // A string is hashed as it stands and undefined counts as null, because
  // JSON.stringify(undefined) gives no text to walk through.
  const text = typeof value === "string" ? value : JSON.stringify(value ?? null);
  let [first, second] = [0x811c9dc5, 0x9e3779b9];
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    first = Math.imul(first ^ unit, 0x01000193);
    // The position is mixed into this lane only, so the two lanes do not run alike.
    second = Math.imul(second ^ ((unit + at) & 0xffff), 0x85ebca6b);
  }
  // Math.imul gives signed numbers: >>> 0 keeps a minus sign out, and the padding keeps each lane
  // at eight digits, as 255 gives "000000ff".
  return [first, second].map((lane) => (lane >>> 0).toString(16).padStart(8, "0")).join("");
}

export interface AssetHashInput {
  frameSrc?: string;
  extraFrameSrcs?: string[];
  /**
   * Sorted by kind and key before hashing, so their order here does not count; the order of
   * extraFrameSrcs does.
   */
  slots?: { kind?: string; key?: string; src?: string }[];
}

/** What a drawn keyframe was made from. */
export const computeAssetHash = ({ frameSrc, extraFrameSrcs = [], slots = [] }: AssetHashInput = {}) =>
  shortHash({
    frameSrc: trimmedText(frameSrc),
    extraFrameSrcs: extraFrameSrcs.map(trimmedText).filter(Boolean),
    slots: slots
      .map(({ kind, key, src }) => ({ kind: asText(kind), key: asText(key), src: trimmedText(src) }))
      .filter(({ src }) => src)
      .sort((a, b) => `${a.kind}:${a.key}`.localeCompare(`${b.kind}:${b.key}`)),
  });

export interface CompileHashInput {
  keyframeSrcs?: string[];
  slotSrcs?: string[];
  dialogue?: string;
  actionClipUrl?: string;
  voiceSrcs?: string[];
  language?: string;
  voiceDescription?: string;
  route?: string;
  audioStrategy?: string;
  direction?: string;
}

/** What a shot's prompt was compiled from. */
export const computeCompileHash = (input: CompileHashInput = {}) =>
  shortHash({
    keyframeSrcs: (input.keyframeSrcs ?? []).map(trimmedText),
    slotSrcs: (input.slotSrcs ?? []).map(trimmedText),
    dialogue: trimmedText(input.dialogue),
    actionClipUrl: trimmedText(input.actionClipUrl),
    voiceSrcs: (input.voiceSrcs ?? []).map(trimmedText),
    language: input.language || undefined,
    voiceDescription: input.voiceDescription ? cleanText(input.voiceDescription) : undefined,
    route: input.route || "replace",
    audioStrategy: input.audioStrategy || "ai-voice",
    direction: trimmedText(input.direction),
  });
