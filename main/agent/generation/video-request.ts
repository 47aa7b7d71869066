import type { MiraboVideoRequest } from "../../../common/gateway";
import { CHARACTER_TRANSFER_VIDEO_MODEL, KELVO_DEFAULT_VIDEO_MODEL } from "../../../common/models/catalogue";
import { characterTransferVideoSettings } from "../../../common/models/character-transfer";
import { type NodeView, nodeIn } from "../../../common/records/node-view";
import { trimmedText } from "../../../common/values";
import type { RunCanvas, ToolArgs } from "../../base/tools/record";
import type { BuiltInArgs } from "../tools/declared";

interface Surroundings {
  canvas: RunCanvas;
  /** The model chosen for the run, when neither the call nor the node names one. */
  videoModelId?: string;
}

const FALLBACK_PROMPT = "根据参考画面与动作自然流畅地延续动态运镜";
const NO_PROMPT =
  "视频节点缺少 prompt 画面描述（也未连接参考图/参考视频），请先用 canvas_update_node 填写或通过参数传入";
/** The gateway request for a node with what is connected to it, or why there can be none. */
function requestFor(
  node: NodeView,
  args: BuiltInArgs<"submit_video_node">,
  videoModelId: string | undefined,
): MiraboVideoRequest | { error: string } {
  const model = args.model || node.modelId || videoModelId || KELVO_DEFAULT_VIDEO_MODEL;
  const { prompt = "", refImages = [], refVideos = [], refAudios = [], orientation } = node.videoInput ?? {};
  const references = { refImages, refVideos };

  if (model === CHARACTER_TRANSFER_VIDEO_MODEL) {
    const settings = characterTransferVideoSettings({
      prompt,
      seconds: args.seconds ?? node.seconds,
      videoSubjectToReplace: args.video_subject_to_replace ?? node.videoSubjectToReplace,
    });
    if ("error" in settings) return settings;
    const ratio = args.ratio || (orientation === "landscape" ? "16:9" : "9:16");
    return { model, ...references, ...settings, ratio, resolution: args.resolution || "768P" };
  }
  const isReferenced = refImages.length > 0 || refVideos.length > 0;
  const text = trimmedText(prompt) || (isReferenced ? FALLBACK_PROMPT : "");
  if (!text) return { error: NO_PROMPT };
  if (Number(args.seconds) > 15) return { error: "seconds 不能大于 15" };
  const wanted = Math.round(Number(args.seconds ?? node.seconds)) || 5;
  return {
    model,
    ...references,
    refAudios,
    prompt: text,
    seconds: Math.min(15, Math.max(4, wanted)),
    ratio: args.ratio || node.ratio || "",
    resolution: args.resolution || node.resolution || "768P",
  };
}

/** The node that a call names, with what would be sent for it, or why it cannot be sent. */
export async function prepareSubmission(
  args: ToolArgs,
  { canvas, videoModelId }: Surroundings,
): Promise<{ node: NodeView; request: MiraboVideoRequest } | { error: string }> {
  const answer = await canvas.call("canvas_get_node", {
    id: args.node_id,
    with_video_input: true,
    prompt: args.prompt,
  });
  const node = answer.ok && nodeIn(answer);
  if (!node) return { error: answer.error || `找不到节点 ${args.node_id}` };
  if (node.type !== "video") {
    return { error: `节点 ${args.node_id} 类型是 ${node.type}，只能提交 video 类型节点` };
  }
  const request = requestFor(node, args as BuiltInArgs<"submit_video_node">, videoModelId);
  return "error" in request ? { error: String(request.error) } : { node, request };
}
