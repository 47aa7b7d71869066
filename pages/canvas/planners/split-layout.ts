/*
 * Gives the nodes of a split film's storyboard their places and sizes. Before each draw a hook
 * goes over the groups that carry `split` and lays out those whose stored version is not the
 * current one; the version is then stamped, so what the user moves afterwards stays.
 * `splitGeometry` only computes places from counts and the film's sides, while
 * `relayoutSplitGroup` gathers the nodes and writes to them. A shot names its frame, repaint and
 * text by node id, and any of these may be absent.
 */
import type { SplitMark } from "../../../common/planning/marks";
import { type Canvas, extend } from "../core/canvas";
import { GROUP_PADDING, NODE_HEADING } from "../core/constants";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";

export type SplitShot = CanvasNode & { split: SplitMark };

/**
 * Only the types are declared here; the methods exist once `installSplitLayout` has run on the
 * canvas.
 */
declare module "../core/canvas" {
  interface Canvas {
    /** The storyboard that a source video was split into. */
    splitGroupOf(sourceId: string): CanvasNode | undefined;
    /** Its shots in their order. */
    splitShots(group: CanvasNode): SplitShot[];
    /** Lays a storyboard out as it is done today; what the user moved since stays, unless forced. */
    relayoutSplitGroup(group: CanvasNode, force?: boolean): boolean;
  }
}

/** Changes whenever the lanes below change, so that older storyboards are laid out once more. */
export const SPLIT_LAYOUT_VERSION = 1;
export const SPLIT_MAX_ROLES = 6;
export const SPLIT_MAX_SCENES = 4;
const SPLIT_COL_W = 240;
// Not 28 or 80: see GROUP_TIDY_GAP.
const SPLIT_COL_GAP = 36;
const SPLIT_ROLE_W = 212;
const SPLIT_ROLE_H = 168;
const SPLIT_ROLE_GAP = 24;
const SPLIT_SCENE_W = 240;
const SPLIT_SCENE_H = 144;
const SPLIT_SCENE_GAP = 24;
const SPLIT_BLOCK_GAP = 56;
const SPLIT_LABEL_H = 28;
const SPLIT_LANE_GAP = 40;
const SPLIT_STACK_GAP = 16;
const SPLIT_TEXT_H = 96;
const SPLIT_VIDEO_H = 180;

/**
 * The origin is the corner inside the group's padding; `width` and `height` are the film's sides,
 * not the group's.
 */
interface SplitPlan {
  originX: number;
  originY: number;
  roleCount: number;
  sceneCount: number;
  width?: number;
  height?: number;
}

/** Three lanes: roles and scenes in one row, below them a column for each shot. */
function splitGeometry({ originX, originY, roleCount, sceneCount, width, height }: SplitPlan) {
  const left = Math.round(originX);
  const top = Math.round(originY);
  const ratio = width && height ? height / width : 16 / 9;
  // A 1920×1080 film gives 240 × 0.5625 = 135. An upright 720×1280 one would give 427 and is held
  // at 196, as is a film of unknown sides, which counts as 16:9 upright. The heading comes on top.
  const frameH = Math.round(Math.min(196, Math.max(112, SPLIT_COL_W * ratio))) + NODE_HEADING;
  const roleRow = roleCount > 0 ? roleCount * (SPLIT_ROLE_W + SPLIT_ROLE_GAP) - SPLIT_ROLE_GAP : 0;
  // Two roles take 2 × 236 − 24 = 448, so the scenes start 504 to the right of `left`. Without
  // roles they start at `left` itself.
  const sceneLeft = roleCount > 0 && sceneCount > 0 ? left + roleRow + SPLIT_BLOCK_GAP : left;
  const cardTop = top + SPLIT_LABEL_H + 12;
  // The taller kind present sets the row: 168 with roles, 144 with scenes alone, 0 without cards,
  // which moves the shots up.
  const cardHeight = Math.max(roleCount > 0 ? SPLIT_ROLE_H : 0, sceneCount > 0 ? SPLIT_SCENE_H : 0);
  const laneTop = cardTop + cardHeight + SPLIT_LANE_GAP;
  // A repaint takes a second frame's height under the first, and the text and the video below both
  // move down by it.
  const textY = (frameY: number, hasRepaint: boolean) =>
    frameY + (hasRepaint ? 2 : 1) * (frameH + SPLIT_STACK_GAP);
  return {
    frameH,
    cardTop,
    shotTop: laneTop + SPLIT_LABEL_H + 12,
    roleX: (index: number) => left + index * (SPLIT_ROLE_W + SPLIT_ROLE_GAP),
    sceneX: (index: number) => sceneLeft + index * (SPLIT_SCENE_W + SPLIT_SCENE_GAP),
    shotX: (index: number) => left + index * (SPLIT_COL_W + SPLIT_COL_GAP),
    repaintY: (frameY: number) => frameY + frameH + SPLIT_STACK_GAP,
    textY,
    videoY: (frameY: number, hasRepaint: boolean) =>
      textY(frameY, hasRepaint) + SPLIT_TEXT_H + SPLIT_STACK_GAP,
    laneRole: { x: left, y: top, width: Math.max(212, roleRow) },
    laneScene: { x: sceneLeft, y: top, width: roleCount > 0 ? 200 : 240 },
    laneShots: { x: left, y: laneTop, width: 300 },
  };
}

/**
 * Each title must begin with its mark, as `laneLabel` knows untagged titles by that sign.
 */
const LANES = {
  role: { mark: "①", title: "① 换角色" },
  scene: { mark: "②", title: "② 场景" },
  shots: { mark: "③", title: "③ 分镜 · 从左到右" },
};
type Lane = keyof typeof LANES;

export function installSplitLayout(canvas: Canvas) {
  const { state } = canvas;

  // Films in the group without a `split` mark are left out. Comparing as numbers puts shot 10
  // behind shot 9 even where they are stored as text.
  const splitShots = (group: CanvasNode) =>
    canvas
      .groupChildren(group.id)
      .filter((node): node is SplitShot => node.type === "video" && !!node.split)
      .sort((a, b) => Number(a.split.shot) - Number(b.split.shot));

  // The order is read from where the cards lie now, so a forced layout keeps a sequence the user
  // has dragged them into.
  const cards = (group: CanvasNode, kind: string) =>
    canvas
      .groupChildren(group.id)
      .filter((node) => node.type === "subject" && node.splitSlot?.kind === kind)
      .sort((a, b) => a.x - b.x);

  /** Storyboards of older projects have no lane titles, or name them only by their first sign. */
  function laneLabel(group: CanvasNode, lane: Lane): CanvasNode {
    const { mark, title } = LANES[lane];
    const labels = canvas.groupChildren(group.id).filter((node) => node.type === "label");
    const known =
      labels.find((node) => node.splitLane === lane) ?? labels.find((node) => node.title?.startsWith(mark));
    const label =
      known ?? canvas.addNode("label", { title, x: group.x, y: group.y, parentId: group.id, within: true });
    // Once tagged, the title is found by its lane even if its text is changed.
    return setFields(label as CanvasNode, { splitLane: lane });
  }

  function relayoutSplitGroup(group: CanvasNode, force = false): boolean {
    const { split } = group;
    if (!canvas.isGroup(group) || !split || (!force && split.layout === SPLIT_LAYOUT_VERSION)) return false;
    // Stamped before the check for shots, so an empty storyboard is not tried again at every draw;
    // shots added to it later need `force`.
    split.layout = SPLIT_LAYOUT_VERSION;
    const shots = splitShots(group);
    if (shots.length === 0) return false;

    const roles = cards(group, "role");
    const scenes = cards(group, "scene");
    const source = canvas.nodeById(split.sourceId);
    // Sides kept on the storyboard go before those of the source node, which may have been
    // deleted; 0 counts as unknown.
    const plan = splitGeometry({
      originX: group.x + GROUP_PADDING,
      originY: group.y + canvas.groupHeaderHeight(group) + GROUP_PADDING,
      roleCount: roles.length,
      sceneCount: scenes.length,
      width: split.width || source?.mediaWidth,
      height: split.height || source?.mediaHeight,
    });
    const put = (node: CanvasNode | undefined, x: number, y: number, width: number, height: number) => {
      if (node) setFields(node, { x, y, width, height });
    };
    const putLane = (lane: Lane, box: { x: number; y: number; width: number }) =>
      put(laneLabel(group, lane), box.x, box.y, box.width, SPLIT_LABEL_H);

    putLane("role", plan.laneRole);
    // `laneLabel` adds a title where it finds none, so asking for it without scenes would leave a
    // title over nothing.
    if (scenes.length > 0) putLane("scene", plan.laneScene);
    putLane("shots", plan.laneShots);
    for (const [index, card] of roles.entries()) {
      put(card, plan.roleX(index), plan.cardTop, SPLIT_ROLE_W, SPLIT_ROLE_H);
    }
    for (const [index, card] of scenes.entries()) {
      put(card, plan.sceneX(index), plan.cardTop, SPLIT_SCENE_W, SPLIT_SCENE_H);
    }
    for (const [index, shot] of shots.entries()) {
      const x = plan.shotX(index);
      const top = plan.shotTop;
      const frame = canvas.nodeById(shot.split.frameNodeId);
      const repaint = canvas.nodeById(shot.split.repaintNodeId);
      const line = canvas.nodeById(shot.split.textNodeId);
      if (frame) {
        frame.splitFrame = true;
        // Only the first picture is remembered: a later layout does not overwrite it when the
        // frame shows another one.
        shot.split.frameSrc ||= frame.src;
      }
      if (line) line.splitDialogue = true;
      put(frame, x, top, SPLIT_COL_W, plan.frameH);
      put(repaint, x, plan.repaintY(top), SPLIT_COL_W, plan.frameH);
      put(line, x, plan.textY(top, !!repaint), SPLIT_COL_W, SPLIT_TEXT_H);
      put(shot, x, plan.videoY(top, !!repaint), SPLIT_COL_W, SPLIT_VIDEO_H);
    }
    // Comes last, when all children have their new places and sizes.
    canvas.syncGroupBounds(group);
    return true;
  }

  // Without the check for an empty id, an undefined `sourceId` would equal the missing `split` of
  // an ordinary group and return that group.
  extend(canvas, {
    splitGroupOf: (sourceId) =>
      sourceId
        ? state.nodes.find((node) => canvas.isGroup(node) && node.split?.sourceId === sourceId)
        : undefined,
    splitShots,
    relayoutSplitGroup,
  });
  canvas.hooks.beforeDraw.add(() => {
    for (const node of state.nodes) if (node.split && canvas.isGroup(node)) relayoutSplitGroup(node);
  });
}
