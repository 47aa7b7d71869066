import type { NodeView } from "../../common/records/node-view";
import { trimmedText } from "../../common/values";
import { type Hand, sendableAddress } from "./hand";

export interface Picture {
  node: NodeView;
  /** The address of the picture to work on. */
  imageUrl: string;
  /** It is a frame of a film. */
  fromVideo: boolean;
}

export type ExtractFrame = (request: { url: string; time: number }) => Promise<{ mediaUrl: string }>;

const UNSUPPORTED = (id: unknown, type: string) => new Error(`节点 ${id}（类型 ${type}）不支持该图片操作`);

/** The picture of a node; of a film its frame at a quarter, where frames will do. */
export async function readPicture(
  hand: Hand,
  nodeId: unknown,
  mediaDir: string,
  extractFrame?: ExtractFrame,
): Promise<Picture> {
  const node = await hand.read(nodeId);
  const { type } = node;
  const isPicture = type === "image" || type === "panorama";
  const isFilm = type === "video" || type === "link";
  if (!isPicture && !(isFilm && extractFrame)) throw UNSUPPORTED(nodeId, type);

  const given = trimmedText(node.resolvedMediaUrl) || trimmedText(node.src);
  if (!given) {
    throw new Error(
      isPicture ? `节点 ${nodeId} 还没有就绪图片内容` : `视频节点 ${nodeId} 还没有可用视频地址`,
    );
  }
  const address = sendableAddress(given, mediaDir);
  if (!address) throw new Error(`节点 ${nodeId} 的文件不在媒体库里，请先导入`);
  if (isPicture || !extractFrame) return { node, imageUrl: address, fromVideo: false };

  const time = Math.max(0.2, (Number(node.durationSec) || 2) * 0.25);
  return { node, imageUrl: (await extractFrame({ url: address, time })).mediaUrl, fromVideo: true };
}
