/*
 * Declares the tools as plain records that pair an input schema and a needed permission with a
 * `run`. The records hold no state: `run` hands the input on to `projects` with the owner key, or
 * to `media` with the whole grant. Neither the permission nor the schema is enforced by `run`, so
 * a caller has to check the input and obtain the grant first.
 */
import { z } from "zod";
import type { ProjectTools } from "./project-tools";
import type { GrantContext, MediaJobs } from "./types";

/**
 * The first three are granted for each project; "create_project" has no project yet and depends on
 * all projects being open.
 */
export type Permission = "read" | "write" | "generate" | "create_project";

export interface Workers {
  projects: ProjectTools;
  media: MediaJobs;
}

export interface Tool {
  name: string;
  description: string;
  /** What the user must have granted; absent: nothing. */
  permission?: Permission;
  /**
   * Passed on to agents as a hint; it restricts nothing here.
   */
  readOnly?: true;
  input: z.ZodObject;
  run(input: unknown, grant: GrantContext, workers: Workers): Promise<object>;
}

/**
 * Trims before measuring, so " n " becomes "n" and a text of blanks fails as empty.
 */
const text = (longest: number) => z.string().trim().min(1).max(longest);
/**
 * Both ends count: `whole(4, 25)` takes 4 and 25.
 */
const whole = (least: number, most: number) => z.number().int().min(least).max(most);
const id = text(120);
const title = text(80);
const prompt = text(2048);
/**
 * A tool with the permission "read", "write" or "generate" needs this field, because the grant is
 * looked up by it. Without it the call is refused wherever only some projects are open.
 */
const project = { project_id: id };
/**
 * `request_id` lets an agent repeat a call after a lost answer without naming a second job.
 */
const request = { ...project, request_id: id };
/**
 * Shared by the draft and its submission. A setting left out stays absent, and no default is
 * filled in here.
 */
const videoSettings = {
  model: id.optional(),
  ratio: z.enum(["16:9", "9:16", "4:3", "3:4", "1:1", "21:9", "3:2", "2:3"]).optional(),
  seconds: whole(4, 25).optional(),
  resolution: z.enum(["480P", "720P", "768P", "1080P"]).optional(),
};

/** `run` gets what `input` let through. */
const tool = <Shape extends z.ZodRawShape>(
  given: Omit<Tool, "input" | "run"> & {
    /**
     * Becomes a strict object, so a misspelled option fails the call instead of being silently
     * dropped.
     */
    input: Shape;
    /**
     * Typed from the shape beside it, so the compiler notices when `run` and the schema drift
     * apart.
     */
    run(input: z.output<z.ZodObject<Shape>>, grant: GrantContext, workers: Workers): Promise<object>;
  },
): Tool => ({ ...given, input: z.strictObject(given.input) as z.ZodObject }) as Tool;

/** Everything that agents outside can ask for. */
export const TOOLS: readonly Tool[] = [
  tool({
    name: "kelvo_list_projects",
    description: "列出当前连接器获准访问的 Kelvo Design 画布项目。使用返回的 project_id 调用其他工具。",
    readOnly: true,
    input: {},
    // Asks for no permission and filters instead. An entry in the grants is enough: a project with
    // just `generate` is listed, although reading it is refused.
    async run(_, { ownerKey, allowAllProjects, grants }, { projects }) {
      const list = await projects.listProjects(ownerKey);
      if (allowAllProjects) return list;
      return { projects: list.projects.filter(({ project_id }) => Object.hasOwn(grants, project_id)) };
    },
  }),
  tool({
    name: "kelvo_create_project",
    description:
      "在 Kelvo Design 中新建空白画布项目（需开启「允许访问全部画布」）。返回 project_id 可直接用于后续写入与生成。",
    permission: "create_project",
    input: { name: text(40) },
    run: (input, { ownerKey }, { projects }) => projects.createProject(input, ownerKey),
  }),
  tool({
    name: "kelvo_get_project",
    description: "读取指定项目的画布节点与内容预览，可对节点分页。",
    permission: "read",
    readOnly: true,
    input: { ...project, offset: z.number().int().min(0).optional(), limit: whole(1, 50).optional() },
    run: (input, { ownerKey }, { projects }) => projects.getProject(input, ownerKey),
  }),
  tool({
    name: "kelvo_add_text",
    description: "在指定项目新增文本/脚本节点并保存。重试时沿用 request_id。",
    permission: "write",
    input: { ...request, title, content: text(8000) },
    run: (input, { ownerKey }, { projects }) => projects.addText(input, ownerKey),
  }),
  tool({
    name: "kelvo_add_storyboard",
    description: "在指定项目新增可编辑的分镜表并保存。每行单元格必须与表头数量一致。重试时沿用 request_id。",
    permission: "write",
    input: {
      ...request,
      title,
      columns: z.array(text(60)).min(1).max(8),
      rows: z
        .array(z.array(z.string().max(240)).min(1).max(8))
        .min(1)
        .max(60),
    },
    // Titles of columns are trimmed and must not be empty, while cells are kept as sent and may
    // be. The schema measures each row by itself.
    run: (input, { ownerKey }, { projects }) => projects.addStoryboard(input, ownerKey),
  }),
  tool({
    name: "kelvo_submit_image",
    description:
      "提交生图任务。使用本机 Kelvo 账号额度。返回 job_id，可用 kelvo_get_job 查询。重试时沿用 request_id。",
    permission: "generate",
    input: {
      ...request,
      prompt,
      title: title.optional(),
      model: id.optional(),
      ratio: z.enum(["1:1", "3:2", "2:3", "16:9", "9:16", "4:3", "3:4"]).optional(),
      count: whole(1, 4).optional(),
      reference_node_ids: z.array(id).max(9).optional(),
    },
    run: (input, grant, { media }) => media.submitImage(input, grant),
  }),
  tool({
    name: "kelvo_get_job",
    description:
      "查询 Kelvo 生图或视频任务当前状态、画布节点及结果。待确认的视频需要用户在 Kelvo Design 窗口确认。",
    permission: "generate",
    readOnly: true,
    input: { ...project, job_id: id },
    // Needs "generate" although it only reads, so whoever may start jobs may follow them, and a
    // grant to read does not suffice.
    run: (input, grant, { media }) => media.getJob(input, grant),
  }),
  tool({
    name: "kelvo_export_asset",
    description: "把指定项目中已完成的本机媒体节点导出到 Kelvo 设置中授权的目录，返回同机文件路径。",
    permission: "read",
    input: { ...project, node_id: id },
    // Reading is enough to export, but the tool is not marked `readOnly`, as it puts a file
    // outside the project.
    run: (input, grant, { media }) => media.exportAsset(input, grant),
  }),
  tool({
    name: "kelvo_create_video_draft",
    description: "创建可编辑的视频草稿节点，将参考素材保存在画布里。视频出片需单独提交。",
    permission: "write",
    input: {
      ...request,
      prompt,
      title: title.optional(),
      reference_node_ids: z.array(id).max(12).optional(),
      ...videoSettings,
    },
    // Needs "write" and not "generate", because a draft changes the canvas without starting a
    // film.
    run: (input, grant, { media }) => media.createVideoDraft(input, grant),
  }),
  tool({
    name: "kelvo_submit_video",
    description:
      "提交已有视频草稿并返回任务 ID。开启「提交视频前弹窗确认」时，Kelvo Design 会显示视频时长与参数，用户同意后开始生成。重试时沿用 request_id。",
    permission: "generate",
    input: { ...request, node_id: id, ...videoSettings },
    // Takes the video settings once more, so they can also be given at submission.
    run: (input, grant, { media }) => media.submitVideo(input, grant),
  }),
];
