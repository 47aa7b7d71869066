/*
 * Lets an agent list the saved projects, move its run to one of them, or read one while staying
 * where it is. Switching and inspecting share one name lookup, which prefers an exact name and
 * will not choose between several partial hits. Switching changes the run's context and then asks
 * the canvas for a node count, whereas inspecting leaves the context alone and names the project
 * in the canvas call. Inspecting falls back on the stored document when the canvas gives nothing
 * usable.
 */
import { inReadingOrder } from "../../common/planning/reading-order";
import { nodesIn } from "../../common/records/node-view";
import type { ProjectRow } from "../../common/records/projects";
import { at, type Fields, fieldsOf, trimmedText } from "../../common/values";
import { refusal } from "../base/tools/answers";
import {
  defineTool,
  type ToolArgs,
  type ToolContext,
  type ToolDefinition,
  type ToolResult,
} from "../base/tools/record";
import type { ProjectStore } from "./project-store";

const named = (rows: ProjectRow[]) => rows.map(({ name }) => `「${name}」`).join("、");

export interface ProjectToolOptions {
  projects: Pick<ProjectStore, "list" | "load" | "save" | "mayChange">;
  /** The page's library must know the project. */
  prepareProject(name: string, isNew: boolean): void;
  openProject(name: string): void;
}

/** A stored node in a few words, for a project that the canvas cannot read at the moment. */
function summarize(node: Fields, detail: boolean) {
  // A node that has a src but no status counts as "ready"; with neither, the status is an empty
  // string.
  const status = node.status || (node.src ? "ready" : "");
  const summary = { id: node.id, type: node.type, title: node.title ?? "", status };
  if (!detail) return summary;
  const isTable = node.type === "table";
  const rows = Array.isArray(node.rows) ? node.rows : [];
  // Spreading false adds no key, so absent fields stay out of the answer. Texts stop at 400
  // characters and tables at five rows, but rowCount keeps the whole number: 12 rows give rowCount
  // 12 and a preview of five.
  return {
    ...summary,
    ...(node.type === "text" && !!node.text && { text: String(node.text).slice(0, 400) }),
    ...(!!node.prompt && { prompt: String(node.prompt).slice(0, 400) }),
    ...(isTable && { columns: node.columns ?? [], rowCount: rows.length, rowsPreview: rows.slice(0, 5) }),
    ...(!!node.path && { path: node.path }),
  };
}

/** With which the agent looks beyond the canvas that it was started on. */
export function createProjectTools({ projects, prepareProject, openProject }: ProjectToolOptions) {
  // A list that cannot be read counts as an empty one, so the lookup then finds nothing instead of
  // throwing.
  const saved = () =>
    projects.list().catch(() => ({ ok: true as const, lastProject: "", projects: [] as ProjectRow[] }));

  /** The project of that name, or the only one whose name contains it. */
  async function match(query: string): Promise<{ project?: ProjectRow; error: string; ambiguous: boolean }> {
    const { projects: rows } = await saved();
    const exact = rows.find(({ name }) => name === query);
    const similar = rows.filter(({ name }) => name.toLowerCase().includes(query.toLowerCase()));
    // An exact name wins even when longer names contain it. Case is ignored for partial hits only.
    if (!exact && similar.length > 1) {
      const error = `匹配到多个同名或相近画布项目：${named(similar.slice(0, 6))}，请说明完整项目名`;
      return { error, ambiguous: true };
    }
    // The error text is filled in even when a project was found, so callers must decide by project
    // and ambiguous, never by error.
    return { project: exact ?? similar[0], error: `未找到名为「${query}」的画布项目`, ambiguous: false };
  }

  async function list(_: ToolArgs, { workspace }: ToolContext): Promise<ToolResult> {
    const { lastProject, projects: rows } = await saved();
    const activeWorkspace = workspace || lastProject;
    // The count covers all projects, though at most 60 are listed.
    const data = {
      activeWorkspace,
      lastOpenedProject: lastProject,
      count: rows.length,
      projects: rows.slice(0, 60),
    };
    return { ok: true, data };
  }

  async function switchTo(
    args: { name: string; create_if_missing?: boolean; open_in_ui?: boolean },
    context: ToolContext,
  ): Promise<ToolResult> {
    const query = trimmedText(args.name);
    if (!query) return refusal("缺少目标画布名称 name");
    const { project, error, ambiguous } = await match(query);
    // Only an explicit false forbids creation; with the argument left out, an unknown name becomes
    // a new project.
    if (ambiguous || (!project && args.create_if_missing === false)) return refusal(error);
    const workspace = project?.name ?? query;
    // This has to come before setWorkspace, so that a refusal leaves the run on its former
    // project.
    if (project && !(await projects.mayChange(project))) return refusal("当前账号没有该画布的访问权限");
    if (!project) {
      const empty = { nodes: [], edges: [] };
      const made = await projects.save({
        projectName: workspace,
        doc: empty,
        reason: "agent-create",
        createOnly: true,
        background: true,
      });
      // Returning here keeps the run from pointing at a project that could not be saved.
      if (!made.ok) return refusal(made.error.message);
    }
    context.setWorkspace(workspace);
    prepareProject(workspace, !project);
    // Whoever works at the computer meanwhile keeps their screen.
    const openedInUi = args.open_in_ui === true && !context.unattended;
    if (openedInUi) openProject(workspace);
    const live = await context.canvas.call("canvas_list_nodes", { limit: 12 }, { workspace });
    // The canvas's own count comes first, then the length of the nodes it returned. If the call
    // fails, the saved count stands in, or 0 for a new project; a reported 0 is kept because ??
    // skips only null and undefined.
    const counted = live.ok ? (live.data?.count ?? at(live.data?.nodes, "length")) : undefined;
    const nodeCount = counted ?? project?.nodes ?? 0;
    const data = { workspace, created: !project, nodeCount, openedInUi };
    return { ok: true, data };
  }

  async function inspect(
    args: { name: string; detail?: boolean },
    context: ToolContext,
  ): Promise<ToolResult> {
    const query = trimmedText(args.name);
    if (!query) return refusal("项目名称不能为空");
    const { project, error, ambiguous } = await match(query);
    if (ambiguous) return refusal(error);
    // An unlisted name is still tried as typed; the lookup's error is returned only if neither the
    // canvas nor the store yields nodes.
    const workspace = project?.name ?? query;
    const detail = args.detail !== false;
    const live = await context.canvas.call(
      "canvas_list_nodes",
      { detail, limit: 50, as_read: true },
      { workspace },
    );
    if (live.ok && live.data) {
      const nodes = nodesIn(live);
      const count = Number(live.data.count ?? nodes.length);
      // Zero live nodes are believed for a listed project only. For an unknown name the stored
      // document is tried next.
      if (count > 0 || project) return { ok: true, data: { workspace, count, nodes } };
    }
    const stored = await projects.load({ projectName: workspace }).catch(() => undefined);
    const nodes: unknown[] | undefined = stored?.ok ? stored.doc.doc?.nodes : undefined;
    if (!nodes) return refusal(error);
    // Sorting comes before the cut, so the 60 nodes kept are the first in reading order. With 75
    // stored nodes, count is 75 and nodes holds 60.
    const summaries = inReadingOrder(nodes.map(fieldsOf))
      .slice(0, 60)
      .map((node) => summarize(node, detail));
    return { ok: true, data: { workspace, count: nodes.length, nodes: summaries } };
  }

  const tools: ToolDefinition[] = [
    defineTool({
      name: "canvas_list_projects",
      title: "查看全部画布项目",
      description: "列出全部已保存的画布项目、节点数和保存时间，以及当前工作的画布。管理或切换项目前先调用。",
      args: {},
      sideEffect: "none",
      inDramas: true,
      run: list,
    }),
    defineTool({
      name: "canvas_switch_project",
      title: "切换或新建目标画布",
      description:
        "把这次对话的工作画布切换到另一个项目，没有就新建；之后写画布、看节点、生成图片和视频都落在新的画布上。",
      args: {
        name: { type: "string", maxLength: 80, required: true, desc: "项目名，可以只写一部分" },
        create_if_missing: { type: "boolean", desc: "没有匹配时是否新建，默认 true" },
        open_in_ui: {
          type: "boolean",
          desc: "窗口是否也切过去，默认 false（在后台写入并保存）。true 会带用户离开这段对话，他看不到你的回复",
        },
      },
      sideEffect: "canvas",
      countsAs: "nothing",
      inDramas: true,
      run: switchTo,
    }),
    defineTool({
      name: "canvas_inspect_project",
      title: "查看指定画布内容",
      description: "查看任意项目的节点清单而不离开当前画布，用来跨项目找素材或总结进度。",
      args: {
        name: { type: "string", maxLength: 80, required: true, desc: "项目名" },
        detail: { type: "boolean", desc: "是否返回提示词、正文和表头，默认 true" },
      },
      sideEffect: "none",
      inDramas: true,
      resultLimit: 11_500,
      run: inspect,
    }),
  ];
  return { tools };
}
