import { videoCapsOf } from "../../../common/models/catalogue-rules";
import { closestVideoRatioFromSize } from "../../../common/models/image-size";
import { type Box, unionBox } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import { GROUP_MIN_HEIGHT, GROUP_MIN_WIDTH, GROUP_PADDING, NODE_HEADING } from "../core/constants";
import { timeMark } from "../core/lookups";
import { displaySizeOf } from "../core/media-size";
import { freePlace, makeWay } from "../core/room";
import { setFields } from "../core/set-fields";
import type { CanvasEdge, CanvasNode } from "../core/types";

/* Putting a planner's group on the canvas. None of these records an undo step: the whole group is one. */

export interface FilmSize {
  width?: number;
  height?: number;
}

export const REPLICATE_CELL = 240;

/** The box of a film's frame, with its heading. */
export function replicateFrameSize(width = 0, height = 0) {
  if (!width || !height)
    return { width: REPLICATE_CELL, height: Math.round(REPLICATE_CELL * 1.78) + NODE_HEADING };
  return displaySizeOf(width, height, REPLICATE_CELL);
}

/** The size of a frame that was taken from a film. */
export const mediaSizeOf = ({ width, height }: FilmSize): Partial<CanvasNode> =>
  width && height ? { mediaWidth: width, mediaHeight: height } : {};

/** A shot has the shape of its source's picture; an imported film's own ratio says nothing about that. */
export function shotShape(
  source: Partial<CanvasNode>,
  modelId: string | undefined,
  size: FilmSize,
): Partial<CanvasNode> {
  const [width, height] = [size.width || source.mediaWidth, size.height || source.mediaHeight];
  if (width && height) {
    const videoRatio = closestVideoRatioFromSize(width, height, videoCapsOf(modelId)?.ratios);
    return { videoRatio, videoOrientation: height >= width ? "portrait" : "landscape" };
  }
  const videoRatio = source.videoRatio || "9:16";
  const isUpright = ["9:16", "3:4"].includes(videoRatio);
  return { videoRatio, videoOrientation: isUpright ? "portrait" : source.videoOrientation || "portrait" };
}

/** A node that a layout will place. */
export const layNode = (canvas: Canvas, type: string, fields: Partial<CanvasNode>) =>
  canvas.addNode(type, { x: 0, y: 0, ...fields, within: true }) as CanvasNode;

export function layEdge(
  canvas: Canvas,
  from: { id: string },
  to: { id: string },
  more: Partial<CanvasEdge> = {},
) {
  canvas.state.edges.push({
    id: `edge-${timeMark()}-${from.id}-${to.id}`,
    from: from.id,
    to: to.id,
    ...more,
  });
}

/** An empty group whose content begins beside its source. */
export function layGroup<Fields extends Partial<CanvasNode>>(
  canvas: Canvas,
  source: CanvasNode,
  fields: Fields,
) {
  const group = {
    id: canvas.newNodeId("group"),
    type: "group",
    title: "",
    text: "",
    references: [],
    collapsed: false,
    parentId: null,
    x: Math.round(source.x + source.width + 120) - GROUP_PADDING,
    y: 0,
    width: GROUP_MIN_WIDTH,
    height: GROUP_MIN_HEIGHT,
    ...fields,
  };
  group.y = Math.round(source.y) - canvas.groupHeaderHeight(group) - GROUP_PADDING;
  canvas.state.nodes.push(group);
  // The source may have been deleted while its frames were taken.
  if (canvas.nodeById(source.id)) layEdge(canvas, source, group, { lineage: true });
  return group as CanvasNode & Fields;
}

/** Moves a group, with what stands beside it, down until it covers nothing. */
export function moveToFreePlace(canvas: Canvas, group: CanvasNode, ...beside: CanvasNode[]) {
  const own = new Set([group, ...canvas.groupChildren(group.id), ...beside]);
  const { left, top, right, bottom } = unionBox([group, ...beside]);
  const box = { x: left, y: top, width: right - left, height: bottom - top };
  const others = canvas.visibleNodes().filter((node) => !own.has(node));
  const shift = Math.round(freePlace(box, others, true).y - top);
  for (const node of own) node.y += shift;
}

/** Lays a group out that people work around already: whatever stood clear of it stays clear of it. */
export function layAnew(canvas: Canvas, group: CanvasNode, layOut: () => void) {
  const { x, y, width, height } = group;
  layOut();
  makeWay(canvas.state.nodes, group, { x, y, width, height });
}

export function putNode(node: CanvasNode | undefined, { x, y, width, height }: Box) {
  if (node) setFields(node, { x: Math.round(x), y: Math.round(y), width, height });
}

/** Selects a group alone and brings it into view. The card of its source film stays closed; an idea's opens at a click. */
export function showGroup(canvas: Canvas, group: CanvasNode, filmId?: string) {
  canvas.state.selected = new Set([group.id]);
  canvas.state.generationClosedFor = filmId ?? null;
  canvas.renderAll();
  canvas.revealNode(group);
}

/** Takes nodes away with their edges. */
export function removeNodes({ state }: Canvas, nodes: CanvasNode[]) {
  const gone = new Set(nodes.map(({ id }) => id));
  state.nodes = state.nodes.filter(({ id }) => !gone.has(id));
  state.edges = state.edges.filter(({ from, to }) => !gone.has(from) && !gone.has(to));
  for (const id of gone) state.selected.delete(id);
}

/** A change that the user makes: one undo step, drawn and saved. */
export function edit(canvas: Canvas, change: () => void) {
  canvas.pushHistory();
  change();
  canvas.renderAll();
  canvas.hooks.changed.run(canvas.state);
}
