import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { characterTransferVideoSettings } from "../../../common/models/character-transfer";
import { trimmedText } from "../../../common/values";
import type { RunCanvas, ToolArgs, ToolResult } from "../types";
import { referenceIds } from "./references";

const MAX_LINKS = 12;
const NEXT_STEP =
  "视频节点已建好，等用户自己选模型/画幅/清晰度后点生成；不要说视频已经生成，也不要再建一个同样的节点";

const refuse = (error: string): ToolResult => ({ ok: false, error });

function settingsOf(args: ToolArgs) {
  if (args.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) {
    const { prompt, seconds, video_subject_to_replace: videoSubjectToReplace } = args;
    const settings = characterTransferVideoSettings({ prompt, seconds, videoSubjectToReplace });
    return { title: "角色迁移", ratio: "9:16", resolution: "768P", ...settings };
  }
  const prompt = trimmedText(args.prompt);
  if (!prompt) return { error: "缺少镜头描述：prompt 不能为空" };
  const seconds = Math.min(120, Math.max(1, Number(args.seconds) || 5));
  return { title: "AI 视频", ratio: "", resolution: "", prompt, seconds };
}

/** Places a video node with its wishes and submits nothing: what a video costs cannot be taken back. */
export async function writeVideoNode(args: ToolArgs, { canvas }: { canvas: RunCanvas }): Promise<ToolResult> {
  const settings = settingsOf(args);
  if (settings.error !== undefined) return refuse(settings.error);
  const title = trimmedText(args.title) || settings.title;
  const answer = await canvas.call("canvas_write_node", {
    kind: "video",
    ...settings,
    title,
    ratio: args.ratio || settings.ratio,
    resolution: args.resolution || settings.resolution,
    modelId: args.modelId ?? "",
    reference_node_ids: referenceIds(args.reference_node_ids).slice(0, MAX_LINKS),
  });
  if (!answer.ok || !answer.node_id) return refuse(answer.error || "无法在画布上创建视频节点");
  const { seconds } = settings;
  const references = answer.data?.references ?? 0;
  const data = { title, awaiting_user: true, seconds, references, next_step: NEXT_STEP };
  return { ok: true, title, node_id: answer.node_id, data };
}
