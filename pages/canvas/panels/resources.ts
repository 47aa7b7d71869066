/*
 * Turns media nodes into plugin resources and collects what feeds a node. The collection walks the
 * edges backwards, level by level, and uses the same conversion to decide whether a node is a
 * medium, where the walk stops, or something to pass through.
 */
import type { HubResource, HubTextItem } from "../../../common/plugins/records";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";

const HUB_MEDIA_TYPES = ["image", "video", "audio"];
const MIME: Record<string, string> = { video: "video/mp4", audio: "audio/mpeg" };
const DEEPEST = 4;

export function hubMediaResource(node: CanvasNode | undefined): HubResource | undefined {
  if (!node?.src || !HUB_MEDIA_TYPES.includes(node.type)) return undefined;
  // `mediaKind` wins over the node's type, also for the MIME type; kinds outside the table count
  // as PNG.
  const kind = node.mediaKind || node.type;
  return {
    assetId: node.id,
    id: node.id,
    url: node.src,
    path: node.src,
    kind,
    name: node.title || node.src.split("/").at(-1) || "素材",
    mime: MIME[kind] ?? "image/png",
    width: node.mediaWidth || node.width || null,
    height: node.mediaHeight || node.height || null,
  };
}

/** What is connected to a node, the nearest first; a medium hides what lies behind it. The node's own comes last. */
export function hubIncomingResources(
  canvas: Pick<Canvas, "state" | "nodeById" | "nodeTextPayload">,
  nodeId: string,
  types: string[],
) {
  const isWanted = (kind: string) => types.length === 0 || types.includes(kind);
  const found: (HubResource | HubTextItem)[] = [];
  // Starting with the node itself ends circles and keeps a node reached by two paths from being
  // listed twice.
  const seen = new Set([nodeId]);
  let frontier = [nodeId];
  for (let level = 0; level < DEEPEST; level += 1) {
    const sources = frontier.flatMap((id) => canvas.state.edges.filter(({ to }) => to === id));
    frontier = [];
    for (const { from } of sources) {
      const node = canvas.nodeById(from);
      if (!node || seen.has(from)) continue;
      seen.add(from);
      const resource = hubMediaResource(node);
      if (resource) {
        if (isWanted(resource.kind)) found.push(resource);
        // Skips the frontier even for an unwanted medium, so it still hides its sources.
        continue;
      }
      const text = isWanted("text") ? canvas.nodeTextPayload(node) : "";
      const title = node.title || (node.type === "table" ? "表格" : "文本");
      if (text) found.push({ kind: "text", nodeId: from, title, text });
      frontier.push(from);
    }
  }
  const own = hubMediaResource(canvas.nodeById(nodeId));
  if (!own || !isWanted(own.kind)) return found;
  // Another medium with the same address gives way to the node's own; texts have no `url` and
  // stay.
  return [...found.filter((one) => !("url" in one) || one.url !== own.url), own];
}
