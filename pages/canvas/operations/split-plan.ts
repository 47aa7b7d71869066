/*
 * Turns the shots found in a video into one group on the canvas, through the
 * canvas_apply_split_plan operation. A source that already has such a group gets that group back,
 * and nothing is added. Otherwise run makes the cards first, since each column's video points to
 * the cards of its cast, then the columns, then the group that becomes the parent of them all.
 * Positions come last: the group is laid out as a whole and then shifted aside as a whole.
 */
import { cutTo, type Fields, fieldsOf, listOf } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { GROUP_MIN_HEIGHT, GROUP_MIN_WIDTH } from "../core/constants";
import { timeMark } from "../core/lookups";
import { refuse, type ToolResult } from "../core/operations";
import { setFields } from "../core/set-fields";
import type { CanvasNode, Point } from "../core/types";
import { shotShape } from "../planners/laying";
import { SPLIT_LAYOUT_VERSION, SPLIT_MAX_ROLES, SPLIT_MAX_SCENES } from "../planners/split-layout";
import { freeColumnX } from "./strips";

/** Names, perhaps with the shots in which each is seen. */
const entriesOf = (list: unknown) =>
  listOf(list)
    .map((one) => ({
      name: String(fieldsOf(one).name ?? one ?? "").trim(),
      frames: listOf(fieldsOf(one).frames).map(Number),
    }))
    .filter(({ name }) => name);
const namesOf = (list: unknown) => entriesOf(list).map(({ name }) => name);

/**
 * A missing, zero or unreadable end becomes start + 2, so { start: 3 } gives a shot from 3 to 5.
 */
function shotOf(given: unknown) {
  const frame = fieldsOf(given);
  const start = Number(frame.start) || 0;
  return { start, end: Number(frame.end) || start + 2, src: String(frame.mediaUrl ?? "") };
}

/** Lays a split video on the canvas: who plays, where, and for each shot its first frame and the video to be made. */
export function installSplitPlanTool(canvas: Canvas) {
  const { state } = canvas;

  const node = (type: string, fields: Partial<CanvasNode>) =>
    canvas.addNode(type, { x: 0, y: 0, ...fields, within: true }) as CanvasNode;

  function card(kind: "role" | "scene", name: string): CanvasNode {
    const splitSlot = { kind, name, ...(kind === "role" && { originalName: name }) };
    return node("subject", { title: name, members: [], splitSlot });
  }

  const lane = (splitLane: string, title: string) => node("label", { title, splitLane });

  // The frame has to exist before the video, whose split fields hold its id. An empty cast is
  // allowed and leaves roleNodeId empty.
  function column(given: unknown, index: number, cast: CanvasNode[], stamp: string) {
    const { start, end, src } = shotOf(given);
    const shot = index + 1;
    const frame = node("image", {
      title: `镜头 ${shot} 首帧 (${start.toFixed(1)}s)`,
      src,
      status: "ready",
      splitFrame: true,
    });
    const prompt = `参考 @图1 画面构图与视觉质感，生成第 ${shot} 镜头连续动作视频。`;
    // videoSeconds is the rounded length held between 4 and 15: a shot from 3 to 5 asks for 4
    // seconds, one from 2 to 8.4 for 6. The title and the split fields keep the real times.
    const video = node("video", {
      title: `镜头 ${shot} (${start.toFixed(1)}–${end.toFixed(1)}s)`,
      prompt,
      videoSeconds: Math.min(15, Math.max(4, Math.round(end - start))),
      split: {
        shot,
        start,
        end,
        frameNodeId: frame.id,
        frameSrc: src,
        roleNodeId: cast[0]?.id ?? "",
        roleNodeIds: cast.map(({ id }) => id),
        textNodeId: "",
        repaintedSrc: "",
        repaintNodeId: "",
      },
    });
    state.edges.push({ id: `edge-${stamp}-${index}`, from: frame.id, to: video.id, hidden: true });
    // Only now is the frame the video's first picture.
    video.prompt = canvas.bindPromptLabels(video, prompt);
    return { frame, video };
  }

  /** Beside the source there may be other results already. */
  function makeRoom(group: CanvasNode) {
    const others = state.nodes.filter(
      (one) => one !== group && one.parentId !== group.id && canvas.isContent(one),
    );
    // Top and size are the group's as they stand now, so this has to follow the layout; when
    // created, the group has just its minimum size. One shift for the group and its children keeps
    // the arrangement inside.
    const shift = freeColumnX(others, group.x, group.y, group) - group.x;
    for (const one of [group, ...canvas.groupChildren(group.id)]) one.x += shift;
  }

  // frame_node_ids leaves out shots without a frame id, so it can be shorter than shot_node_ids,
  // and the two need not match by index.
  function existing(group: CanvasNode): ToolResult {
    const shots = canvas.splitShots(group);
    canvas.presentResult(group.id);
    const data = {
      group_id: group.id,
      reused: true,
      shot_node_ids: shots.map((shot) => shot.id),
      frame_node_ids: shots.map((shot) => shot.split.frameNodeId).filter(Boolean),
    };
    return { ok: true, node_id: group.id, data };
  }

  function run({ source_id, source_title, frames, cast, durationSec }: Fields): ToolResult {
    const source = canvas.nodeById(String(source_id ?? ""));
    const known = source && canvas.splitGroupOf(source.id);
    if (known) return existing(known);
    // Refusing comes before pushHistory, so a refused call adds no step to the history.
    if (!Array.isArray(frames) || frames.length === 0) return refuse("缺少拆解帧数据 frames");
    const people = entriesOf(fieldsOf(cast).roles);
    const roles = people.map(({ name }) => name);
    const scenes = namesOf(fieldsOf(cast).scenes);
    canvas.pushHistory();
    const stamp = timeMark();
    // Surplus names get no card, but the group's split fields still list them.
    const roleCards = roles.slice(0, SPLIT_MAX_ROLES).map((name) => card("role", name));
    const sceneCards = scenes.slice(0, SPLIT_MAX_SCENES).map((name) => card("scene", name));
    const labels = [
      ...(roleCards.length > 0 ? [lane("role", "① 角色替换")] : []),
      ...(sceneCards.length > 0 ? [lane("scene", "② 场景参考")] : []),
      lane("shots", "③ 分镜镜头（点下方视频节点调整或提交生成）"),
    ];
    const columns = frames.map((frame, index) => {
      // Card number role belongs to people[role], because the cards were cut only at the end of
      // the same list. Frames count from 1. With A seen in 1 and 3 and B in 2, shot 2 gets B; shot
      // 4, where nobody is listed, falls back to A.
      const seen = roleCards.filter((_, role) => people[role].frames.includes(index + 1));
      return column(frame, index, seen.length > 0 ? seen : roleCards.slice(0, 1), stamp);
    });

    // A source at x 100, y 200 and 320 wide gives the origin 540, 160, and so a group at 516, 112.
    const origin: Point = source
      ? { x: Math.round(source.x + source.width + 120), y: Math.round(source.y - 40) }
      : canvas.viewportCenter();
    const title = cutTo(String(source_title || source?.title || "视频"), 18);
    const group: CanvasNode = {
      id: canvas.newNodeId("group"),
      type: "group",
      title: "",
      label: `拆解分镜 · ${title}`,
      groupColor: "purple",
      collapsed: false,
      parentId: null,
      x: Math.round(origin.x) - 24,
      y: Math.round(origin.y) - 48,
      width: GROUP_MIN_WIDTH,
      height: GROUP_MIN_HEIGHT,
      text: "",
      references: [],
      split: {
        sourceId: source?.id ?? "",
        layout: SPLIT_LAYOUT_VERSION,
        shotCount: frames.length,
        total: Number(durationSec) || 0,
        width: Number(frames[0]?.width) || source?.mediaWidth || 720,
        height: Number(frames[0]?.height) || source?.mediaHeight || 1280,
        strategy: "agent",
        roles,
        scenes,
        describeNote: "",
        recap: null,
      },
    };
    state.nodes.push(group);
    // The shape depends on group.split, which did not exist yet when the videos were made.
    for (const { video } of columns) setFields(video, shotShape({}, video.modelId, group.split ?? {}));
    const children = [...roleCards, ...sceneCards, ...labels, ...columns.flatMap(Object.values)];
    for (const child of children) child.parentId = group.id;
    canvas.relayoutSplitGroup(group, true);
    makeRoom(group);
    if (source) state.edges.push({ id: `edge-${stamp}-src`, from: source.id, to: group.id });
    canvas.presentResult(group.id);

    const named = (list: CanvasNode[]) => list.map(({ id, title: name }) => ({ id, name }));
    const data = {
      group_id: group.id,
      frame_node_ids: columns.map(({ frame }) => frame.id),
      shot_node_ids: columns.map(({ video }) => video.id),
      roles: named(roleCards),
      scenes: named(sceneCards),
    };
    return { ok: true, node_id: group.id, data };
  }

  canvas.operations.add({ name: "canvas_apply_split_plan", changes: true, run });
}
