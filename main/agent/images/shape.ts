import { imageSizeFor, ratioOfPicture } from "../../../common/models/image-size";
import type { NodeView } from "../../../common/records/node-view";
import { RATIO_TO_SIZE } from "../agreed";

/** The same shape that the picture's own tools ask for. */
export const ratioOfNode = (node: NodeView): string => ratioOfPicture(node, node.ratio) || "1:1";

export const isRatio = (text: string) => /^[1-9]\d?:[1-9]\d?$/.test(text);

/** The pixels to ask for. A tier is for those who want more than the usual. */
export const sizeFor = (ratio: string, tier?: string): string =>
  !tier && Object.hasOwn(RATIO_TO_SIZE, ratio)
    ? RATIO_TO_SIZE[ratio]
    : imageSizeFor({ imageRatio: ratio, imageTier: tier ?? "2k" });
