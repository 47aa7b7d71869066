import { IMAGE_QUALITIES, IMAGE_RATIOS, IMAGE_TIERS, VIDEO_RATIOS } from "./catalogue";
import type { GenerationRecord } from "./types";

function termsOf(label: unknown): { w: number; h: number } | null {
  const [w, h, ...rest] = String(label ?? "")
    .split(":")
    .map(Number);
  return rest.length === 0 && w > 0 && h > 0 && Number.isFinite(w * h) ? { w, h } : null;
}

/** A node that shows a picture of an unusual shape keeps asking for that shape. */
function ratioOf(node: GenerationRecord) {
  const label = node.imageRatio ?? "";
  const terms = termsOf(label);
  return (
    IMAGE_RATIOS.find((ratio) => ratio.label === label) ?? (terms ? { label, ...terms } : IMAGE_RATIOS[0])
  );
}

export const tierOf = (node: GenerationRecord) =>
  IMAGE_TIERS.find((tier) => tier.id === node.imageTier) ?? IMAGE_TIERS[0];

export const qualityLabel = (id: unknown): string =>
  IMAGE_QUALITIES.find((quality) => quality.id === id)?.label ?? String(id ?? "");

/** The pixel size to ask for: sides in steps of 16, never below 256. */
export function imageSizeFor(node: GenerationRecord): string {
  const { w, h } = ratioOf(node);
  const { long } = tierOf(node);
  const side = (share: number) => Math.max(256, Math.round((long * share) / 16) * 16);
  return `${side(Math.min(1, w / h))}x${side(Math.min(1, h / w))}`;
}

interface PictureSides {
  mediaWidth?: number;
  mediaHeight?: number;
  width?: number;
  height?: number;
}

const isSize = (width: number, height: number) => width > 0 && height > 0 && Number.isFinite(width * height);
const distance = (a: number, b: number) => Math.abs(Math.log(a / b));

/** The name of a picture's shape: a standard ratio when it is within 1.5 %, else its own. */
export function ratioLabelFromSize(width: number, height: number): string {
  if (!isSize(width, height)) return "";
  const away = (ratio: { w: number; h: number }) => distance(ratio.w / ratio.h, width / height);
  const nearest = IMAGE_RATIOS.reduce((best, ratio) => (away(ratio) < away(best) ? ratio : best));
  if (away(nearest) < 0.015) return nearest.label;

  const [w, h] = [Math.round(width), Math.round(height)];
  const divisor = commonDivisor(w, h) || 1;
  if (w > 0 && h > 0 && Math.max(w, h) / divisor <= 40) return `${w / divisor}:${h / divisor}`;
  return `${(width / height).toFixed(2)}:1`;
}

/** What an edit of a picture asks for: the picture's own shape, since its node is a little higher; unmeasured, the ordered one. */
export const ratioOfPicture = (
  { mediaWidth = 0, mediaHeight = 0, width = 0, height = 0 }: PictureSides,
  ordered?: string,
) => ratioLabelFromSize(mediaWidth, mediaHeight) || ordered || ratioLabelFromSize(width, height);

const commonDivisor = (a: number, b: number): number => (b === 0 ? a : commonDivisor(b, a % b));

/** A picture's or film's frame as "9:16": models also write "9：16", "9比16", "1080x1920" and "竖屏". */
export function frameOf(wish: string): string {
  const [, width, height] = /(\d+(?:\.\d+)?)\s*[:：比/x×*]\s*(\d+(?:\.\d+)?)/i.exec(wish) ?? [];
  if (width) return Number(width) > 99 ? ratioLabelFromSize(+width, +height) : `${width}:${height}`;
  if (/竖|portrait|vertical/i.test(wish)) return "9:16";
  return /横|landscape|horizontal/i.test(wish) ? "16:9" : wish;
}

/** The allowed frame nearest to a source's own. */
export function closestVideoRatioFromSize(
  width: number,
  height: number,
  allowed?: readonly string[],
): string {
  if (!isSize(width, height)) return "";
  const pool = allowed?.length ? allowed : VIDEO_RATIOS;
  let closest = { label: pool[0], away: Number.POSITIVE_INFINITY };
  for (const label of pool) {
    const terms = termsOf(label);
    const away = terms ? distance(terms.w / terms.h, width / height) : Number.POSITIVE_INFINITY;
    if (away < closest.away) closest = { label, away };
  }
  return closest.label;
}
