import { imageSizeFor } from "../../../common/models/image-size";
import type { NodeView } from "../../../common/records/node-view";
import { RATIO_TO_SIZE } from "../agreed";

const RATIOS: [label: string, value: number][] = [
  ["1:1", 1],
  ["4:3", 4 / 3],
  ["3:4", 3 / 4],
  ["16:9", 16 / 9],
  ["9:16", 9 / 16],
  ["21:9", 21 / 9],
];

/** The usual shape that is nearest to the node's picture. */
export function ratioOfNode({
  mediaWidth,
  mediaHeight,
  width,
  height,
}: Pick<NodeView, "mediaWidth" | "mediaHeight" | "width" | "height">): string {
  // The node itself is a little higher than its picture.
  const shape = mediaWidth && mediaHeight ? mediaWidth / mediaHeight : width && height ? width / height : 1;
  const away = ([, value]: (typeof RATIOS)[number]) => Math.abs(value - shape);
  return RATIOS.reduce((nearest, ratio) => (away(ratio) < away(nearest) ? ratio : nearest))[0];
}

export const isRatio = (text: string) => /^[1-9]\d?:[1-9]\d?$/.test(text);

/** The pixels to ask for. A tier is for those who want more than the usual. */
export const sizeFor = (ratio: string, tier?: string): string =>
  !tier && Object.hasOwn(RATIO_TO_SIZE, ratio)
    ? RATIO_TO_SIZE[ratio]
    : imageSizeFor({ imageRatio: ratio, imageTier: tier ?? "2k" });
