/*
 * Checks that nine picture nodes are named, has their files stitched into one image and places
 * that as a finished node which keeps the nine as its references.
 */
import { trimmedText } from "../../../common/values";
import type { VideoTools } from "../../video";
import { withHand } from "../hand";
import { referenceIds } from "./references";

const PROMPT = "3×3 九宫格关键帧分镜参考图（KF-01~KF-09，左至右、上至下顺序排列，无文字无编号）";

/** Joins nine key frames into one picture that a video model reads as a storyboard. */
export const createGridTool = ({ stitchImageGrid }: Pick<VideoTools, "stitchImageGrid">) =>
  withHand("stitch_image_grid", "拼合九宫格失败", async (args, hand) => {
    const ids = referenceIds(args.node_ids);
    // Counts what referenceIds has returned, before any node is read.
    if (ids.length !== 9) {
      return { ok: false, error: `拼合九宫格需要正好传入 9 个图片节点 id，当前为 ${ids.length} 个` };
    }
    const urls: string[] = [];
    // Read one after another, so the addresses keep the order of the ids, which is the order of
    // the story in the grid.
    for (const id of ids) urls.push((await hand.medium(id, ["image"], "不是已就绪的图片节点")).address);
    const { cell_width: cellWidth, gap } = args;
    const grid = await stitchImageGrid({ urls, cellWidth, gap }, hand.work("正在拼合九宫格"));
    // The measured size goes on the node, while its ratio is fixed at 9:16.
    const { mediaUrl: url, filePath: path, width, height } = grid;
    const node_id = await hand.place({
      kind: "image",
      title: trimmedText(args.title) || "@图3_九宫格",
      prompt: trimmedText(args.prompt) || PROMPT,
      src: url,
      path,
      width,
      height,
      status: "ready",
      imported: true,
      ratio: "9:16",
      reference_node_ids: ids,
    });
    return {
      ok: true,
      node_id,
      data: { path, url, size: `${width}x${height}`, ratio: "9:16", node_ids: ids },
    };
  });
