import { fieldsOf } from "../../../common/values";
import type { IconName } from "../../markup";

/** Where the user reads something else than the tool's own title. */
const AGENT_TOOL_TITLES: Readonly<Record<string, string>> = {
  browser_act: "视觉操作网页",
  browser_query: "视觉读取网页",
  browser_publish_post: "发布作品到抖音/小红书",
  browser_control: "浏览器导航与账号",
  delegate_code_task: "委派代码任务",
};

/** A step that takes something away must not look like tidying. */
export const titleOfCall = (tool: string, args: unknown): string | undefined =>
  tool === "canvas_graph_op" && fieldsOf(args).action === "delete" ? "删除画布节点" : AGENT_TOOL_TITLES[tool];

/** By the beginning of the tool's name; the first that fits. */
const TOOL_ICONS: readonly [prefix: string, icon: IconName][] = [
  ["canvas_write_table", "table"],
  ["canvas_create_panorama", "panorama"],
  ["canvas_", "layout"],
  ["generate_image", "image"],
  ["stitch_image_grid", "grid"],
  ["image_", "image"],
  ["generate_video", "video"],
  ["submit_video_node", "video"],
  ["resolve_video_link", "link"],
  ["video_", "video"],
  ["generate_audio", "audio"],
  ["audio_", "audio"],
  ["media_", "audio"],
  ["character_", "users"],
  ["browser_", "globe"],
  ["connector_", "plug"],
  ["delegate_", "bot"],
];

export const toolIcon = (tool: string): IconName =>
  TOOL_ICONS.find(([prefix]) => tool.startsWith(prefix))?.[1] ?? "sparkles";

export const TOOL_STATUS_TEXT: Readonly<Record<string, string>> = {
  running: "执行中",
  waiting: "等待确认",
  done: "完成",
  failed: "失败",
  interrupted: "已中断",
};

export const SUBTASK_STATUS_TEXT: Readonly<Record<string, string>> = {
  running: "执行中",
  completed: "完成",
  blocked: "受阻",
  cancelled: "已取消",
  error: "失败",
};
