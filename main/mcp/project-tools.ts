/*
 * Turns agents' requests into calls on the project store and the canvas. Tools that are given a
 * project id look it up through resolveProject in the list that the owner may see, so a project
 * outside that list is reported as not found. Reading prefers the live canvas and falls back on
 * the store. Both kinds of node go through write, which asks the store for permission before it
 * touches the canvas and turns a failed answer into a ToolError. Nothing is remembered here
 * between calls; a repeated request is known by the key sent along with it.
 */
import { createHash } from "node:crypto";
import { inReadingOrder } from "../../common/planning/reading-order";
import { type NodeView, nodesIn } from "../../common/records/node-view";
import { isRecord } from "../../common/values";
import type { CanvasBridge } from "../agent/canvas-bridge";
import type { CanvasAnswer } from "../base/tools/record";
import { UNNAMED } from "../stores/project-names";
import type { ProjectStore } from "../stores/project-store";
import { nodeItem } from "./node-item";
import { type ProjectItem, ToolError } from "./types";

const PAGE = 24;
const MAX_NAME = 40;
const MAX_PAGE = 50;

export interface ProjectToolsOptions {
  canvas: Pick<CanvasBridge, "call">;
  projects: Pick<ProjectStore, "list" | "load" | "save" | "mayChange">;
  /** The library of the main window does not know the project yet. */
  onProjectCreated(name: string): void;
}

export type ProjectTools = ReturnType<typeof createKelvoProjectTools>;

type Owner = string | null;
interface Written {
  project_id: string;
  node_id: string;
  /** An earlier copy of the request had made the node. */
  reused?: true;
}
interface TextRequest {
  project_id: string;
  request_id?: string;
  title: string;
  content: string;
}
interface StoryboardRequest {
  project_id: string;
  request_id?: string;
  title: string;
  columns: string[];
  rows: string[][];
}

const invalid = (message: string) => new ToolError("INVALID_ARGUMENT", message);
/** Characters, as the tools' schemas count them: an emoji is one. */
const isFilled = (value: unknown, longest: number) =>
  typeof value === "string" && value.trim() !== "" && [...value].length <= longest;
/**
 * What is no number counts as 0: undefined gives NaN and then 0, while 2.9 gives 2.
 */
const wholePart = (value: unknown) => Math.floor(Number(value)) || 0;

/**
 * Columns are checked before rows because each row is measured against the number of columns.
 */
function checkStoryboard({ title, columns, rows, request_id }: StoryboardRequest) {
  if (!isFilled(title, 80)) throw invalid("分镜标题必须为 1–80 个字符");
  // With columns missing the comparison is false, so the agent gets a ToolError and not a
  // TypeError.
  const isHead = columns?.length >= 1 && columns.length <= 8 && columns.every((name) => isFilled(name, 60));
  if (!isHead) throw invalid("分镜需要 1–8 个非空表头，每个表头最多 60 个字符");
  // Blank cells are allowed beside a filled one: ["1", ""] passes, ["", " "] doesn't.
  const isRow = (row: string[]) =>
    row?.length === columns.length &&
    row.every((cell) => typeof cell === "string" && [...cell].length <= 240) &&
    row.some((cell) => cell.trim() !== "");
  // The whole condition is negated so that missing rows are refused too; asking for a length below
  // 1 would let undefined through.
  if (!(rows?.length >= 1 && rows.length <= 60 && rows.every(isRow))) {
    throw invalid("分镜需要 1–60 行，每行与表头列数相同且包含内容，单格最多 240 个字符");
  }
  if (request_id !== undefined && !isFilled(request_id, 120)) throw invalid("请求 ID 必须为 1–120 个字符");
}

/**
 * What agents outside do with projects. With an owner they reach that account's projects alone; the user's own agents
 * on this computer reach all. Writing goes through the canvas, which alone changes documents.
 */
export function createKelvoProjectTools({ canvas, projects, onProjectCreated }: ProjectToolsOptions) {
  // Hiding a project here also hides it from resolveProject, so knowing its id is not enough to
  // reach it.
  async function listProjects(ownerKey: Owner = null): Promise<{ projects: ProjectItem[] }> {
    const rows = (await projects.list({ ownerKey })).projects;
    return {
      projects: rows
        .filter(({ projectId, name }) => projectId && name !== UNNAMED)
        .map(({ projectId, name, savedAt, nodes }) => ({
          project_id: projectId,
          name,
          updated_at: savedAt,
          node_count: nodes,
        })),
    };
  }

  // Lists afresh each time, so the canvas is addressed by the project's present name and not by
  // one the agent remembers.
  async function resolveProject(projectId: string, ownerKey: Owner = null): Promise<ProjectItem> {
    const found = (await listProjects(ownerKey)).projects.find(({ project_id }) => project_id === projectId);
    if (!found) throw new ToolError("PROJECT_NOT_FOUND", "找不到指定项目，请重新读取项目列表");
    return found;
  }

  const nameThe = ({ name, project_id }: ProjectItem) => ({ workspace: name, workspaceId: project_id });

  /** The key marks the node for good: the same request sent again finds it instead of making another. */
  async function write(
    project: ProjectItem,
    { tool, input, key, unsaved }: { tool: string; input: object; key: string; unsaved: string },
  ): Promise<Written> {
    // The canvas would take the node and never get it to disk.
    if (!(await projects.mayChange({ projectId: project.project_id }))) {
      throw new ToolError("PROJECT_OWNER_DENIED", "当前账号没有该画布的访问权限");
    }
    // The digest depends on the order of the fields as well as their values. Reordering the input
    // objects below would change it for equal content, and stored nodes would no longer match.
    const mutationFingerprint = createHash("sha256").update(JSON.stringify(input)).digest("hex");
    // Without a key neither mutation field is sent, since spreading an empty string adds nothing.
    const answer: CanvasAnswer = await canvas.call(
      tool,
      { ...input },
      { ...nameThe(project), durable: true, ...(key && { mutationKey: key, mutationFingerprint }) },
    );
    // Success without a node id counts as failure too, for there would be no node to report.
    if (!answer.ok || !answer.node_id) {
      throw new ToolError(answer.code || "CANVAS_WRITE_FAILED", answer.error || unsaved);
    }
    // When false, the spread adds nothing, so the field is absent rather than false.
    const reused = answer.data?.reused === true && { reused: true as const };
    return { project_id: project.project_id, node_id: answer.node_id, ...reused };
  }

  return {
    listProjects,
    resolveProject,

    async createProject({ name: given }: { name: string }, ownerKey: Owner = null) {
      // Split by code points so that no emoji is halved. The second trim is for a cut that falls
      // just after a space, as with 39 letters, a space and more text.
      const name = [...given.trim()].slice(0, MAX_NAME).join("").trim();
      if (!name || name === UNNAMED) throw invalid("画布项目名称不能为空且不能为「未分组」");
      const saved = await projects.save(
        {
          projectName: name,
          doc: { nodes: [], edges: [] },
          reason: "external-agent-create",
          background: true,
          createOnly: true,
        },
        { ownerKey },
      );
      if (!saved.ok) {
        const { code, message } = saved.error;
        // Looked up in the owner's own list: if the name belongs to someone else, nothing is found
        // and the store's error goes out instead of that project.
        const known = (await listProjects(ownerKey)).projects.find((project) => project.name === name);
        if (code === "PROJECT_EXISTS" && known) return { ...known, reused: true };
        throw new ToolError(code || "PROJECT_CREATE_FAILED", message || "无法新建画布项目");
      }
      try {
        onProjectCreated(name);
      } catch {
        // The project is there; the library finds it at its next look.
      }
      return {
        project_id: saved.projectId,
        name,
        updated_at: saved.savedAt,
        node_count: 0,
        created: true,
      };
    },

    /** As the canvas has it now, else as it was saved last. */
    async getProject(
      { project_id, ...page }: { project_id: string; offset?: number; limit?: number },
      ownerKey: Owner = null,
    ) {
      const project = await resolveProject(project_id, ownerKey);
      const offset = Math.max(0, wholePart(page.offset));
      // Absent or 0 gives 24, -5 gives 1 and 200 gives 50.
      const limit = Math.min(MAX_PAGE, Math.max(1, wholePart(page.limit) || PAGE));
      const args = { detail: true, offset, limit, as_read: true };
      const live = await canvas.call("canvas_list_nodes", args, nameThe(project));
      let nodes: unknown[] = nodesIn(live);
      // May be NaN when the canvas gave no data; the fallback then replaces it.
      let count = Number(live.data?.count);
      if (!live.ok || !Array.isArray(live.data?.nodes)) {
        const saved = await projects.load(
          { projectName: project.name, projectId: project.project_id },
          { ownerKey },
        );
        if (!saved.ok) {
          const { code, message } = saved.error;
          throw new ToolError(code || "PROJECT_NOT_FOUND", message || "找不到指定项目");
        }
        // Entries that are no records go before counting and slicing, so offsets and count refer
        // to the same sequence. The live answer isn't sliced, as the canvas was given offset and
        // limit.
        const all = inReadingOrder((saved.doc.doc.nodes ?? []).filter(isRecord));
        count = all.length;
        nodes = all.slice(offset, offset + limit);
      }
      // Moves on by what was received, not by the limit: 24 nodes from offset 24 of 50 give 48,
      // and the last two give null.
      const next = offset + nodes.length;
      return {
        ...project,
        node_count: count,
        nodes: (nodes.filter(isRecord) as unknown as NodeView[]).map(nodeItem),
        next_offset: next < count ? next : null,
      };
    },

    async addText(request: TextRequest, ownerKey: Owner = null): Promise<Written> {
      const project = await resolveProject(request.project_id, ownerKey);
      // Trimmed before both the length check and the fingerprint, so outer spaces don't make a
      // repeated request look different.
      const title = request.title.trim();
      const content = request.content.trim();
      if (!isFilled(title, 80)) throw invalid("文本标题必须为 1–80 个字符");
      if (!isFilled(content, 8000)) throw invalid("文本内容必须为 1–8000 个字符");
      // A blank id counts as none here, whereas a storyboard with a blank id is refused.
      const id = request.request_id?.trim();
      return write(project, {
        tool: "canvas_write_node",
        input: { kind: "text", title, content },
        key: id ? `mcp-text:${id}` : "",
        unsaved: "文本节点未保存",
      });
    },

    async addStoryboard(request: StoryboardRequest, ownerKey: Owner = null) {
      const project = await resolveProject(request.project_id, ownerKey);
      checkStoryboard(request);
      const { title, columns, rows, request_id } = request;
      // Only the title is trimmed; headings and cells go as given, so a space more in a cell gives
      // another fingerprint.
      const written = await write(project, {
        tool: "canvas_write_table",
        input: { title: title.trim(), columns, rows },
        key: request_id ? `mcp-storyboard:${request_id}` : "",
        unsaved: "分镜未保存",
      });
      return { ...written, columns: columns.length, rows: rows.length };
    },
  };
}
