import { freeFilmName, isFilmCalled } from "../../../common/film-names";
import { hundredths, sum } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { GROUP_PADDING, GROUP_TIDY_GAP } from "../core/constants";
import type { CanvasNode } from "../core/types";
import { newGroup } from "../groups/groups";
import { layAnew } from "../planners/laying";
import { inFilmOrder } from "../planners/long/run/storyboard";

/** The clips of one film stand in one group of its name, in their order. Its bar makes and stitches them. */

const BELOW_THE_REST = 120;

/**
 * The group of the film that lacks the clip, with the film's own name: whoever has the clip already is another film, and
 * would be made and joined together with this one. So is one of another storyboard, which may have the same name. A new
 * group lies below everything else.
 */
export function segmentGroupOf(canvas: Canvas, called: string, index = 0, storyboard?: CanvasNode) {
  const { nodes } = canvas.state;
  const isOthers = (film?: string) =>
    !!storyboard && film !== storyboard.filmed?.film && nodes.some(({ filmed }) => filmed?.film === film);
  const lacksClip = ({ parentId }: CanvasNode) =>
    !nodes.some((node) => node.parentId === parentId && index > 0 && node.segment_index === index);
  const known = nodes.findLast(
    (node) =>
      node.parentId &&
      isFilmCalled(called, node.segment_group) &&
      lacksClip(node) &&
      !isOthers(node.segment_group),
  );
  const knownGroup = canvas.nodeById(known?.parentId);
  if (knownGroup) return { group: knownGroup, name: known!.segment_group! };
  const name = freeFilmName(called, nodes);
  const x = nodes.reduce((left, node) => Math.min(left, node.x), nodes[0]?.x ?? 0);
  const y = nodes.reduce(
    (bottom, node) => Math.max(bottom, node.y + node.height + BELOW_THE_REST),
    nodes[0]?.y ?? 0,
  );
  const group = { ...newGroup(canvas), label: name, x, y };
  nodes.push(group);
  return { group, name };
}

/** As a long film whose prompts are sent as they are written, and whose clips bring their own sound. */
function recordFilm(canvas: Canvas, group: CanvasNode, clips: CanvasNode[]) {
  const film = { kind: "prompt", audioSource: "segments" } as const;
  const spans = clips.map((clip, index) => {
    if (!clip.src) canvas.ensureGeneration(clip);
    const span = clip.longform?.span || clip.videoSeconds || clip.durationSec || 0;
    clip.longform = { ...clip.longform, ...film, index, span, structured: true };
    return span;
  });
  group.longform = {
    ...group.longform,
    ...film,
    mode: "anchor",
    total: hundredths(sum(spans)),
    shotCount: clips.length,
  };
}

const clipsOf = (canvas: Canvas, group: CanvasNode, { segment_group }: CanvasNode) =>
  inFilmOrder(
    canvas,
    canvas.groupChildren(group.id).filter((node) => node.segment_group === segment_group),
  );

export function addSegment(canvas: Canvas, group: CanvasNode, clip: CanvasNode) {
  clip.parentId = group.id;
  const clips = clipsOf(canvas, group, clip);
  recordFilm(canvas, group, clips);
  // The joined film may stand beside it.
  layAnew(canvas, group, () => {
    let x = group.x + GROUP_PADDING;
    for (const node of clips) {
      node.x = x;
      node.y = group.y + canvas.groupHeaderHeight(group) + GROUP_PADDING;
      x += node.width + GROUP_TIDY_GAP;
    }
    canvas.syncGroupBounds(group);
  });
}
