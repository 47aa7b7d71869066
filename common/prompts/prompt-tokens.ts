/**
 * A prompt is stored as plain text in which every reference stands as a token with the reference's id. It names the
 * medium, not its place, so that moving other references never makes a prompt speak of the wrong one.
 */

const TOKEN = /@<ref:([^<>]+)>/g;

export const promptMarker = (id: string) => `@<ref:${encodeURIComponent(id)}>`;

export interface PromptMarker {
  from: number;
  /** Exclusive. */
  to: number;
  refId: string;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

export const promptMarkers = (text: string | undefined): PromptMarker[] =>
  [...(text ?? "").matchAll(TOKEN)].map((match) => ({
    from: match.index,
    to: match.index + match[0].length,
    refId: decoded(match[1]),
  }));

/** Rewrites each token; what stands between them stays as it is. */
export const replaceMarkers = (text: string, write: (refId: string, token: string) => string) =>
  text.replace(TOKEN, (token, id: string) => write(decoded(id), token));

export const renameMarkers = (text: string, renamed: (refId: string) => string) =>
  replaceMarkers(text, (refId) => promptMarker(renamed(refId)));

/** The words alone: the number of a picture changes with what else is connected. */
export const withoutNumbers = (prompt = "") => prompt.replace(/@<ref:[^<>]+>|@图\s*\d+/g, "@图").trim();

/** The space that an insertion puts behind a token goes with it. */
const withoutMarkers = (text: string, isGone: (refId: string) => boolean) =>
  text.replace(/(?<=^|\s)@<ref:([^<>]+)> ?|@<ref:([^<>]+)>/g, (token, spaced?: string, tight?: string) =>
    isGone(decoded(spaced ?? tight ?? "")) ? "" : token,
  );

export const stripPromptMarker = (prompt: string, id: string) =>
  withoutMarkers(prompt, (refId) => refId === id);
export const stripPromptMarkers = (prompt: string) => withoutMarkers(prompt, () => true);

/** Cuts a prompt to its limit without leaving half a token, half a slot label or half a character. */
export function cutPrompt(prompt: string, limit: number): string {
  if (prompt.length <= limit) return prompt;
  const torn = promptMarkers(prompt).find((marker) => marker.from < limit && marker.to > limit);
  return prompt
    .slice(0, torn?.from ?? limit)
    .replace(/[\uD800-\uDBFF]$/, "")
    .replace(/@(?:(?:图|音|视频)\d*|视)?$/, "");
}

/** A file name in two parts, so that a narrow chip can shorten the first and keep the second. */
export function splitAssetName(name: string): { stem: string; extension: string } {
  const dot = /\.[a-z0-9]{1,5}$/i.exec(name);
  return dot && dot.index > 0
    ? { stem: name.slice(0, dot.index), extension: dot[0] }
    : { stem: name, extension: "" };
}

/** A video must never be put into an image element, whatever its reference says it is. */
export const mediaSrcLooksVideo = (src: string) =>
  /^data:video\//i.test(src) || /\.(?:mp4|webm|mov|m4v|mkv|avi|ogv)(?:[?#]|$)/i.test(src);
