import type { NodeView } from "../../../common/records/node-view";
import type { CanvasAnswer } from "../../base/tools/record";
import { type ProjectCanvas, readNode } from "./access";
import { localMediaPath } from "./media-address";
import { Refusal } from "./records";

export const MEDIA_TYPES = ["image", "panorama", "video", "audio"];
const TEXT_TYPES = ["text", "table"];

/** Media that carry their file elsewhere than a plain node: a link's film, a panorama's picture. */
export const sourceOf = (node: NodeView): unknown => node.resolvedMediaUrl || node.src;

const unfit = () => new Refusal("请使用文本、分镜表或 Kelvo 中已落盘的媒体节点作为参考");

/** Refuses what must not be sent; answers how many pictures will be, each of which the gateway may charge. */
export async function checkImageReferences(
  canvas: ProjectCanvas,
  ids: string[] = [],
  mediaDir: string,
  /** Takes the nodes as they were checked, so that nothing else is sent. */
  snapshots: Map<string, CanvasAnswer>,
): Promise<number> {
  const pictures = new Set<unknown>();
  for (const id of ids) {
    const { answer, node } = await readNode(canvas, id);
    snapshots.set(id, answer);
    if (TEXT_TYPES.includes(node.type)) continue;
    if (node.type !== "image") throw unfit();
    if (node.status !== "ready") throw new Refusal("参考图片还未生成完成");
    localMediaPath(node.src, mediaDir);
    pictures.add(node.src);
  }
  return pictures.size;
}

export async function checkVideoReferences(canvas: ProjectCanvas, ids: string[] = [], mediaDir: string) {
  for (const id of ids) {
    const { node } = await readNode(canvas, id);
    if (TEXT_TYPES.includes(node.type)) continue;
    if (!MEDIA_TYPES.includes(node.type)) throw unfit();
    localMediaPath(sourceOf(node), mediaDir);
  }
}
