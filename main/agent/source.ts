import type { NodeView } from "../../common/records/node-view";
import { trimmedText } from "../../common/values";
import { createHand, failure, type Hand, NOT_STORED, sendableAddress, unusable } from "./hand";
import type { AgentContext } from "./types";

export interface Picture {
  node: NodeView;
  /** The address of the picture to work on. */
  imageUrl: string;
  /** It is a frame of a film. */
  fromVideo: boolean;
}

export type ExtractFrame = (request: { url: string; time: number }) => Promise<{ mediaUrl: string }>;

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
  if (!isPicture && !(isFilm && extractFrame))
    throw unusable(node, `是 ${type}，不支持该图片操作`, "WRONG_TYPE");

  const given = trimmedText(node.resolvedMediaUrl) || trimmedText(node.src);
  if (!given) {
    throw unusable(node, isPicture ? "还没有就绪图片内容" : "还没有可用视频地址", "NO_MEDIA");
  }
  const address = sendableAddress(given, mediaDir);
  if (!address) throw unusable(node, NOT_STORED, "NOT_LOCAL");
  if (isPicture || !extractFrame) return { node, imageUrl: address, fromVideo: false };

  const time = Math.max(0.2, (Number(node.durationSec) || 2) * 0.25);
  return { node, imageUrl: (await extractFrame({ url: address, time })).mediaUrl, fromVideo: true };
}

interface Source {
  node_id?: string;
  video_node_id?: string;
}

/**
 * A paid tool first reads its node, which is of one of these types. Whether it can is asked before its price is. A speech
 * that was just ordered is waited for.
 */
export const whyUnread =
  (...types: string[]) =>
  async (
    { node_id, video_node_id = node_id }: Source,
    context: AgentContext,
  ): Promise<string | undefined> => {
    const hand = createHand(context, "");
    const mayBe = (type: string) => types.includes(type);
    // No frame is cut only to ask.
    const uncut: ExtractFrame = async ({ url }) => ({ mediaUrl: url });
    try {
      if (!video_node_id) return "缺少参数 node_id";
      if (mayBe("image"))
        await readPicture(hand, video_node_id, context.mediaDir, mayBe("video") ? uncut : undefined);
      else await hand[mayBe("audio") ? "sound" : "medium"](video_node_id, types);
      return undefined;
    } catch (error) {
      return failure(error, "读取节点失败").error;
    }
  };
