import type { MiraboVideoRequest } from "../../../common/gateway";
import {
  CHARACTER_TRANSFER_VIDEO_MODEL,
  KELVO_DEFAULT_VIDEO_MODEL,
  KELVO_VIDEO_CAPS,
} from "../../../common/models/catalogue";
import { canvasVideoModelId } from "../../../common/models/catalogue-rules";
import { characterTransferVideoSettings } from "../../../common/models/character-transfer";
import { computeLongfilmSegmentMax } from "../../../common/models/longfilm";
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

/** The film that would be sent and billed for any model but character transfer. */
export function takeFor(
  { ratio: ownRatio, resolution: ownResolution, seconds: ownSeconds, videoInput }: Partial<NodeView>,
  args: { seconds?: number; ratio?: string; resolution?: string },
  model: string,
) {
  const { refImages = [], refVideos = [], refAudios = [] } = videoInput ?? {};
  const ratio = args.ratio || ownRatio || "";
  const resolution = args.resolution || ownResolution || "768P";
  const longest = computeLongfilmSegmentMax({
    shotModelId: canvasVideoModelId(model),
    capsTable: KELVO_VIDEO_CAPS,
    tier: resolution,
    ratio,
    hasRefImages: refImages.length > 0,
    hasRefVideos: refVideos.length > 0,
    hasRefAudios: refAudios.length > 0,
  });
  const wanted = Math.round(Number(args.seconds ?? ownSeconds)) || 5;
  return { ratio, resolution, wanted, longest, seconds: Math.min(longest, Math.max(4, wanted)) };
}

/** The gateway request for a node with what is connected to it, or why there can be none. */
function requestFor(
  node: NodeView,
  args: BuiltInArgs<"submit_video_node">,
  videoModelId: string | undefined,
): { request: MiraboVideoRequest; notice?: string } | { error: string } {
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
    return {
      request: { model, ...references, ...settings, ratio, resolution: args.resolution || "768P" },
    };
  }
  const isReferenced = refImages.length > 0 || refVideos.length > 0;
  const text = trimmedText(prompt) || (isReferenced ? FALLBACK_PROMPT : "");
  if (!text) return { error: NO_PROMPT };
  const { seconds, ratio, resolution, longest, wanted } = takeFor(node, args, model);
  if (Number(args.seconds) > longest) return { error: `seconds 不能大于 ${longest}` };
  return {
    request: { model, ...references, refAudios, prompt: text, seconds, ratio, resolution },
    ...(wanted > longest && {
      notice: `节点要 ${wanted} 秒，它的模型按现在的设置一次最多生成 ${longest} 秒，成片只有 ${longest} 秒`,
    }),
  };
}

/**
 * The node that a call names, with what would be sent for it, or why it cannot be sent. `notice`: the film will not be
 * what the node asks for.
 */
export async function prepareSubmission(
  args: ToolArgs,
  { canvas, videoModelId }: Surroundings,
): Promise<{ node: NodeView; request: MiraboVideoRequest; notice?: string } | { error: string }> {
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
  const prepared = requestFor(node, args as BuiltInArgs<"submit_video_node">, videoModelId);
  return "error" in prepared ? prepared : { node, ...prepared };
}
