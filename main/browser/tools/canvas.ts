/*
 * Gathers the media a tool call names into one list of addresses, and writes finished media back
 * to the canvas as a node. Both directions go through canvas.call, and an answer that is not ok
 * becomes a thrown Error for the caller to word.
 */
import { asText, at, type Fields, fieldsOf, isRecord, listOf, trimmedText } from "../../../common/values";
import type { RunCanvas } from "../../base/tools/record";

/**
 * Texts that are equal after trimmedText count once, in the order first seen; empty ones go.
 */
export const distinctTexts = (values: unknown[]) => [...new Set(values.map(trimmedText).filter(Boolean))];

/** The media of the named nodes, then the files; each once. */
export async function collectMediaSources(
  args: { node_ids?: unknown[]; files?: unknown[] },
  canvas: RunCanvas,
) {
  const sources: unknown[] = [];
  for (const id of distinctTexts(listOf(args.node_ids))) {
    const answer = await canvas.call("canvas_get_node", { id });
    if (!answer.ok || !isRecord(answer.data)) throw new Error(answer.error || `找不到画布节点 ${id}`);
    const node = fieldsOf(answer.data);
    const address = node.resolvedMediaUrl || node.src || node.url;
    if (!address) throw new Error(`节点「${asText(node.title) || id}」还没有可用的本地图片/视频文件`);
    sources.push(address);
  }
  // Files join after the nodes, so an address given both ways keeps its node's place.
  const list = distinctTexts([...sources, ...listOf(args.files)]);
  if (list.length === 0) throw new Error("请传入 node_ids 或 files（至少指定一个要使用的素材或文件）");
  return list;
}

/** Answers the new node's id. */
export async function writeMediaNode(canvas: RunCanvas, fields: Fields, otherwise: string): Promise<string> {
  const answer = await canvas.call("canvas_write_node", { ...fields, status: "ready", imported: true });
  if (!answer.ok) throw new Error(answer.error || otherwise);
  return answer.node_id ?? asText(at(answer.data, "node_id"));
}
