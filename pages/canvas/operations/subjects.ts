/*
 * Registers one canvas tool whose `action` either creates a subject node or works on an existing
 * one. `run` sends `create` down its own path, since there is no node to look up yet; other
 * actions go through the `actions` table, where a returned string becomes a refusal and an object
 * is spread into the reply's data. The actions in that table refuse before they call
 * `pushHistory`, so a refusal leaves no undo step behind.
 */
import type { Fields } from "../../../common/values";
import { cutTo } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { refuse, type ToolResult } from "../core/operations";
import type { CanvasNode } from "../core/types";

/** Agents gather the pictures of one character, product or place into a subject. */
export function installSubjectTool(canvas: Canvas) {
  const members = (node: CanvasNode) => canvas.ensureSubjectNode(node).members;
  const described = (node: CanvasNode) => members(node).map(({ id, name, src }) => ({ id, name, src }));

  function add(node: CanvasNode, { member_node_ids, role }: Fields): number {
    return canvas.addSubjectMembers(node, candidates(member_node_ids, role)).length;
  }

  // Ids that name no node, or a node without `src`, drop out silently, and anything but an array
  // counts as an empty list. One `role` goes to all pictures of the call; null or undefined leaves
  // the key out altogether.
  const candidates = (ids: unknown, role: unknown) =>
    (Array.isArray(ids) ? ids : [])
      .map((id) => canvas.nodeById(String(id)))
      .filter((node): node is CanvasNode => !!node?.src)
      .map((node) => ({
        src: String(node.src),
        name: node.title || node.id,
        ...(role !== undefined && role !== null && { role: String(role) }),
      }));

  function create(args: Fields): ToolResult {
    canvas.pushHistory();
    const title = cutTo(String(args.title ?? ""), 80) || "主体库";
    const node = canvas.addNode("subject", { title, members: [], within: true, clear: true }) as CanvasNode;
    const addedCount = add(node, args);
    canvas.presentResult(node.id);
    const data = { node_id: node.id, title: node.title, addedCount, members: described(node) };
    return { ok: true, node_id: node.id, data };
  }

  const actions: Record<string, (node: CanvasNode, args: Fields) => Record<string, unknown> | string> = {
    list_members: (node) => ({
      count: members(node).length,
      members: members(node).map(({ id, name, src, role }) => ({ id, name, src, role })),
    }),
    add_members(node, args) {
      // Without this check, ids that lead nowhere would record an undo step for no change.
      // `create` does not check, so it can make a subject without pictures.
      if (candidates(args.member_node_ids, args.role).length === 0) return "没有可加入的有效图片节点";
      canvas.pushHistory();
      return { addedCount: add(node, args), members: described(node) };
    },
    remove_member(node, { member_id }) {
      if (!member_id) return "请提供要移除的 member_id";
      const id = String(member_id);
      if (!members(node).some((member) => member.id === id)) return `找不到成员 ${id}`;
      canvas.pushHistory();
      canvas.removeSubjectMember(node, id);
      return { count: members(node).length };
    },
  };

  function run(args: Fields): ToolResult {
    const action = String(args.action ?? "").trim();
    if (action === "create") return create(args);
    const id = String(args.node_id ?? "");
    const node = canvas.nodeById(id);
    if (node?.type !== "subject") return refuse(`找不到主体节点 ${id}`);
    // Own keys only: a plain lookup would also find inherited names such as "toString" and call
    // them.
    if (!Object.hasOwn(actions, action)) return refuse(`不支持的主体库操作：${action}`);
    const report = actions[action](node, args);
    if (typeof report === "string") return refuse(report);
    return { ok: true, node_id: node.id, data: { node_id: node.id, ...report } };
  }

  canvas.operations.add({ name: "canvas_subject_op", changes: true, run });
}
