/*
 * Provides the tool `canvas_graph_op`: `run` looks up an action, which resolves the ids it was
 * given, refuses when nothing usable is left, and then changes `state.nodes` and `state.edges`
 * directly or through the canvas's own commands. Undo, redo and bringing back deleted nodes run
 * inside `step`, which compares the canvas before and after to report what happened. `layFree`
 * finds room for copied groups and returned nodes. `makeRoomFor` does so for a tidied group, and
 * relies on `tidied`, which lasts from call to call.
 */
import { inReadingOrder } from "../../../common/planning/reading-order";
import type { Fields } from "../../../common/values";
import { cutTo } from "../../../common/values";
import { noteLastSeen } from "../commands/selection";
import { overlaps, unionBox } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import { changeOf } from "../core/changes";
import { HISTORY_LIMIT } from "../core/constants";
import { refuse, type ToolResult } from "../core/operations";
import { freePlace, makeWay, withRoomToGrow } from "../core/room";
import { setFields } from "../core/set-fields";
import { HEADER_RISE, stripHeaders } from "../core/strip-headers";
import type { CanvasNode } from "../core/types";
import type { TidyKind } from "../groups/groups";
import { missing } from "./reading";
import { takeOff, unsentOn } from "./references";

const LAYOUTS: TidyKind[] = ["grid", "horizontal", "vertical"];
/** Loose nodes are laid out on cells of at least this size. */
const CELL = { width: 220, height: 160, gap: 40 };

/** Else an agent promises for ever that it can bring them back. */
const UNDO_UNTIL = `窗口关闭或刷新，或画布上再有 ${HISTORY_LIMIT} 步操作`;
const NOTHING_UNDONE = "没有撤销任何内容";
/** So many deleted nodes are named to whoever asks for one that is not among them. */
const MOST_NAMED = 12;

const nameOf = ({ title, label }: CanvasNode) => title || label;
const isCalled = (name: string) => (node: CanvasNode) => node.id === name || nameOf(node) === name;
const idOf = (value: unknown) => (value === undefined || value === null ? "" : String(value));
const idList = (value: unknown) => (Array.isArray(value) ? value.map(idOf) : []);

/** Wires, groups, arranges and removes nodes with the commands that the user has, so that both undo alike. */
export function installGraphTool(canvas: Canvas) {
  const { state } = canvas;

  // Unknown ids drop out silently, while repeated ones stay; callers that count or remove must
  // make them distinct.
  const existing = (ids: string[]) =>
    ids.map((id) => canvas.nodeById(id)).filter((node): node is CanvasNode => !!node);
  const listed = ({ node_id, node_ids }: Fields) => existing([idOf(node_id), ...idList(node_ids)]);
  // The commands for duplicating and grouping take no nodes but work on the selection, so it has
  // to be set before them.
  const select = (nodes: CanvasNode[]) => {
    state.selected = new Set(nodes.map((node) => node.id));
  };

  const actions: Record<string, (args: Fields) => ToolResult> = {
    connect({ from_id, to_id }) {
      const from = canvas.nodeById(idOf(from_id));
      const to = canvas.nodeById(idOf(to_id));
      if (!from || !to) return refuse(`连线失败：${missing(canvas, from ? to_id : from_id).error}`);
      if (from === to) return refuse("不能把节点连向自己");
      canvas.connectNodes(from.id, to.id);
      return { ok: true, data: { from_id: from.id, to_id: to.id, ...unsentOn(canvas, to) } };
    },

    disconnect({ from_id, to_id }) {
      const pair = { from_id: idOf(from_id), to_id: idOf(to_id) };
      const isWired = canvas.disconnectNodes(pair.from_id, pair.to_id);
      const to = canvas.nodeById(pair.to_id);
      // Looked at even when a wire was cut, since a reference may hang on the node besides; either
      // one makes the call a success.
      const hadPhoto = to && takeOff(canvas, to, pair.from_id);
      if (!isWired && !hadPhoto) return refuse("这两个节点之间没有连线");
      return { ok: true, data: pair };
    },

    delete(args) {
      const nodes = listed(args);
      if (nodes.length === 0) return refuse("找不到要删除的节点");
      // Comes after the refusal and before the first change, so a call that finds nothing leaves
      // no step in the history.
      canvas.pushHistory();
      const children = nodes.filter(canvas.isGroup).flatMap((group) => canvas.groupChildren(group.id));
      // The set counts a child once even if it was named beside its group: a group of three with
      // one of them named too gives a `deletedCount` of 4.
      const gone = new Set([...nodes, ...children].map((node) => node.id));
      noteLastSeen(canvas, gone);
      state.nodes = state.nodes.filter((node) => !gone.has(node.id));
      state.edges = state.edges.filter((edge) => !gone.has(edge.from) && !gone.has(edge.to));
      for (const { parentId } of nodes) canvas.syncGroupBounds(canvas.nodeById(parentId));
      canvas.hooks.edgesChanged.run();
      return { ok: true, data: { deletedCount: gone.size, deletedIds: [...gone], undo_until: UNDO_UNTIL } };
    },

    duplicate(args) {
      const nodes = listed(args);
      if (nodes.length === 0) return refuse("找不到要复制的节点");
      select(nodes);
      // Must be taken before the copies exist, as `layFree` knows them by their absence from it.
      const before = canvas.takeSnapshot().nodes;
      canvas.duplicateSelected();
      // The command leaves its copies selected, and this is how their ids are learned.
      const createdIds = [...state.selected];
      if (nodes.some(canvas.isGroup)) {
        // On each other, nobody could tell the cards of two groups apart.
        layFree(before, before);
        if (nodes.some(canvas.isInView)) canvas.followResult(createdIds[0]);
      }
      return { ok: true, node_id: createdIds[0], data: { createdIds } };
    },

    group({ node_ids, title, label = title, color }) {
      // Counted after repeats, groups and unknown ids are gone: two ids of the same card are one
      // member and get refused.
      const members = existing([...new Set(idList(node_ids))]).filter(
        (node) => !canvas.isGroup(node) && canvas.isContent(node),
      );
      if (members.length < 2) return refuse("编组至少需要 2 个有效节点 id");
      select(members);
      const group = canvas.createGroupFromSelection();
      if (!group) return refuse("编组失败");
      if (label) group.label = cutTo(String(label), 80);
      if (color) group.groupColor = String(color).slice(0, 30);
      const data = { group_id: group.id, label: group.label ?? "", childCount: members.length };
      return { ok: true, node_id: group.id, data };
    },

    ungroup({ group_id, node_id }) {
      const id = idOf(group_id || node_id);
      if (!canvas.isGroup(canvas.nodeById(id))) return refuse(`找不到编组 ${id}`);
      canvas.ungroupNode(id);
      return { ok: true, data: { group_id: id } };
    },

    tidy({ group_id, node_id, layout: given }) {
      const id = idOf(group_id || node_id);
      // An unknown layout falls back to the grid instead of being refused.
      const layout = LAYOUTS.find((one) => one === given) ?? "grid";
      if (!id) return tidyLoose(layout);
      if (!canvas.isGroup(canvas.nodeById(id))) return refuse(`找不到编组 ${id}`);
      canvas.tidyGroup(id, layout);
      // Needs the places that tidying has just given to the children.
      makeRoomFor(canvas.nodeById(id)!);
      return { ok: true, node_id: id, data: { group_id: id, layout } };
    },

    rename({ group_id, node_id, title, label }) {
      const id = idOf(group_id || node_id);
      const node = canvas.nodeById(id);
      if (!node) return refuse(`找不到节点或编组 ${id}`);
      const text = cutTo(idOf(title || label).trim(), 80);
      if (!text) return refuse("重命名需要提供 title 或 label");
      canvas.pushHistory();
      node[canvas.isGroup(node) ? "label" : "title"] = text;
      return { ok: true, node_id: id, data: { id, title: text } };
    },

    undo({ node_id, group_id, title, label, node_ids }) {
      const given = (names: unknown[]) => names.map((name) => idOf(name).trim()).filter(Boolean);
      const ids = given([node_id, group_id, ...idList(node_ids)]);
      // Beside an id, a title tells of the same node, and may be that of another deleted one.
      const wanted = ids.length > 0 ? ids : given([title, label]);
      return wanted.length > 0 ? putBack(wanted) : step(canvas.undo, NOTHING_UNDONE);
    },
    redo: () => step(canvas.redo, "没有重做任何内容"),
  };

  /** One after the other, until one of them is tidied anew. */
  const tidied = new Set<string>();

  /**
   * Groups of cards that lay mixed have one place, and an agent cannot move them. Later groups only count once they are
   * tidied: those of one order keep it.
   */
  function makeRoomFor(group: CanvasNode) {
    // A group that comes up again starts a new round. After A, B and A again, the set holds A
    // alone, and B counts as settled only if it stands before A in `state.nodes`.
    if (tidied.has(group.id)) tidied.clear();
    tidied.add(group.id);
    const earlier = state.nodes.slice(0, state.nodes.indexOf(group)).map(({ id }) => id);
    const settled = new Set([...earlier, ...tidied]);
    const isLoose = (node: CanvasNode) => !node.parentId && !canvas.isGroup(node);
    // For a card its group decides, for a group its own id; loose cards count in any case.
    const stays = (node: CanvasNode) => isLoose(node) || settled.has(node.parentId || node.id);

    const children = canvas.groupChildren(group.id);
    const others = canvas
      .visibleNodes()
      .filter((node) => node !== group && node.parentId !== group.id && canvas.isContent(node));
    // Cards are compared with cards, so frames that merely overlap move nothing.
    const isCovered = (node: CanvasNode) =>
      !canvas.isGroup(node) && stays(node) && children.some((child) => overlaps(child, node));
    const covered = others.filter(isCovered);
    if (covered.length === 0) return;
    // What only leaves loose cards may be all that is tidied: then no group below it goes away.
    const taken = covered.every(isLoose) ? others : others.filter(stays);
    // The group and its children sink by the same amount and keep their layout: from y 100 to a
    // free place at 900, a child at 140 goes to 940.
    const fall = freePlace(group, taken, true).y - group.y;
    for (const node of [group, ...children]) node.y += fall;
  }

  /** What its user has done since, and may have paid for, stays: whoever names a node never takes back the newest step. */
  function putBack(wanted: string[]): ToolResult {
    const deleted = canvas.deletedNodes();
    // All names are checked before anything comes back, so one unknown name refuses the whole
    // request with the canvas untouched.
    const unknown = wanted.find((name) => !deleted.some(isCalled(name)));
    if (unknown) {
      const isThere = state.nodes.some(isCalled(unknown));
      // One may have been deleted twice.
      const others = new Set(deleted.toReversed().map((node) => `「${nameOf(node)}」${node.id}`));
      return refuse(
        `没有撤销：${isThere ? `「${unknown}」就在画布上` : `删掉的节点里没有「${unknown}」`}。能放回的，最近删的在前：${[...others].slice(0, MOST_NAMED).join("、") || "无"}`,
      );
    }
    return step(() => {
      // Pushed to the history only after the loop, so that all returned nodes together are a
      // single step to undo.
      const before = canvas.takeSnapshot();
      for (const name of wanted) {
        // The newest deletion wins when several deleted nodes share a name.
        const { id } = deleted.findLast(isCalled(name))!;
        // Two of the names may mean the same node, which is then already there.
        if (canvas.nodeById(id)) continue;
        // Arguments are evaluated from left to right, so the snapshot is taken before `bringBack`
        // changes the canvas. The other way round, the returned node would count as present and
        // would not be given room.
        layFree(canvas.takeSnapshot().nodes, canvas.bringBack(id));
        canvas.followResult(id);
      }
      canvas.pushHistory(before);
    }, NOTHING_UNDONE);
  }

  /** Where something has come to lie since `earlier`, what is there again goes to free room below. */
  function layFree(present: CanvasNode[], earlier: CanvasNode[]) {
    // `now` holds what was there just before the nodes came back, `then` what stood at the earlier
    // time; neither contains later changes to the live nodes.
    const [now, then] = [present, earlier].map((nodes) => new Map(nodes.map((node) => [node.id, node])));
    // An overlap counts only if it is new: two nodes that already overlapped in `earlier` are left
    // as they were. A copy has no entry there, so any overlap with it counts.
    const hasCome = (other: CanvasNode, node: CanvasNode) => {
      const [there, here] = [then.get(other.id), then.get(node.id)];
      return overlaps(other, node) && !(there && here && overlaps(there, here));
    };
    const back = state.nodes.filter(({ id }) => !now.has(id));
    const others = canvas.visibleNodes().filter(({ id }) => now.has(id));
    // Only groups that were already there are frames. The children of a group that has itself come
    // back have none, and move together with it.
    const frameOf = ({ parentId }: CanvasNode) => others.find(({ id }) => id === parentId);
    // One round for each group and one for nodes without any, so that those belonging together
    // move as one.
    for (const frame of new Set(back.map(frameOf))) {
      const own = back.filter((node) => frameOf(node) === frame);
      const beside = frame ? others.filter((node) => frameOf(node) === frame) : others;
      if (frame) {
        // Where their group has been moved meanwhile, they belong there; one of the others may have been moved alone.
        const members = beside.filter((node) => then.get(node.id)?.parentId === frame.id);
        const hasStayed = ({ id, x, y }: CanvasNode) => then.get(id)!.x === x && then.get(id)!.y === y;
        // A member that has not moved shows that the group has stayed, and gives no shift. Else
        // the first member is the measure, or the frame if no earlier member is left.
        const { id } = members.find(hasStayed) ?? members[0] ?? frame;
        // A member that went from x 100 to 400 gives a shift of 300, so a node returning at 150 is
        // set to 450.
        const [old, present] = [then.get(id)!, now.get(id)!];
        for (const node of own)
          setFields(node, { x: node.x + present.x - old.x, y: node.y + present.y - old.y });
      }
      if (beside.some((other) => own.some((node) => hasCome(other, node)))) {
        const { left: x, top: y, right, bottom } = unionBox(own);
        // The box around all of them is placed as a whole, and only its change in y is used, so
        // their arrangement survives.
        const fall = freePlace({ x, y, width: right - x, height: bottom - y }, beside, true).y - y;
        for (const node of own) node.y += fall;
      }
      if (!frame) continue;
      // The frame may have grown around what returned, so its neighbours are checked only after
      // this. `makeWay` also gets the frame as it was before.
      canvas.syncGroupBounds(frame);
      const around = others.filter((node) => node !== frame && frameOf(node) !== frame);
      if (around.some((other) => hasCome(other, frame))) makeWay(state.nodes, frame, now.get(frame.id)!);
    }
  }

  /** The last step may be the user's own, so whoever asked for one hears what it was. */
  function step(move: () => void, nothing: string): ToolResult {
    // Taken before the move, because everything reported below is the difference from it.
    const { nodes, edges } = canvas.takeSnapshot();
    move();
    const old = new Map(nodes.map((node) => [node.id, node]));
    const named = (list: CanvasNode[]) => list.map(({ id, title, label }) => ({ id, title: title || label }));
    const data = {
      came_back: named(state.nodes.filter(({ id }) => !old.has(id))),
      went: named(nodes.filter(({ id }) => !canvas.nodeById(id))),
      changed: named(state.nodes.filter((node) => old.has(node.id) && changeOf(old.get(node.id), node))),
      ...(changeOf(edges, state.edges) && { connections: "有变化" }),
    };
    // `connections` is a text and has a length too, so a step that changed nothing but wires still
    // counts as one.
    const hasMoved = Object.values(data).some(({ length }) => length > 0);
    return hasMoved ? { ok: true, data } : refuse(nothing);
  }

  function tidyLoose(layout: TidyKind): ToolResult {
    const loose = state.nodes.filter((node) => !node.parentId && !canvas.isGroup(node));
    const nodes = inReadingOrder(loose.filter(canvas.isContent));
    // Loose nodes that are no content get no cell of their own; a header found among them moves
    // along with its node.
    const headers = stripHeaders([...nodes, ...loose.filter((node) => !canvas.isContent(node))]);
    const count = nodes.length;
    if (count === 0) return { ok: true, data: { count } };
    canvas.pushHistory();
    // Five nodes in a grid take 3 columns, the square root rounded up, and so 2 rows.
    const columns = { vertical: 1, horizontal: count, grid: Math.ceil(Math.sqrt(count)) }[layout];
    const rooms = nodes.map(withRoomToGrow);
    // All cells share the size of the largest room, with 240 standing in for a missing width:
    // rooms of 300 and 0 give max(220, 300, 240) + 40 = 340.
    const width = Math.max(CELL.width, ...rooms.map((room) => room.width || 240)) + CELL.gap;
    const rise = headers.size > 0 ? HEADER_RISE : 0;
    const height = Math.max(CELL.height, ...rooms.map((room) => room.height || 180)) + CELL.gap + rise;
    // The gap after the last column and row is taken off: three columns of 340 are 980 wide.
    const grid = {
      x: Math.min(...nodes.map((node) => node.x || 0)),
      y: Math.min(...nodes.map((node) => node.y || 0)),
      width: columns * width - CELL.gap,
      height: Math.ceil(count / columns) * height - CELL.gap,
    };
    // Groups stay where they are, with all that is in them.
    const groups = state.nodes.filter(canvas.isGroup);
    // The layout starts at the nodes' present top left corner, and goes elsewhere only if a group
    // would lie under it.
    const { x, y } = groups.some((group) => overlaps(group, grid)) ? freePlace(grid, groups) : grid;
    nodes.forEach((node, index) => {
      node.x = Math.round(x + (index % columns) * width);
      node.y = Math.round(y + Math.floor(index / columns) * height);
      const header = headers.get(node);
      if (header) setFields(header, { x: node.x, y: node.y - HEADER_RISE });
    });
    return { ok: true, data: { count, layout } };
  }

  canvas.operations.add({
    name: "canvas_graph_op",
    changes: true,
    run(args) {
      const action = idOf(args.action).trim();
      if (!Object.hasOwn(actions, action)) return refuse(`不支持的画布操作：${action}`);
      const result = actions[action](args);
      // A success also names its action; a refusal passes unchanged.
      return result.ok ? { ...result, data: { action, ...result.data } } : result;
    },
  });
}
