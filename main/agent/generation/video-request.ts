import type { MiraboVideoRequest } from "../../../common/gateway";
import { CHARACTER_TRANSFER_VIDEO_MODEL, KELVO_DEFAULT_VIDEO_MODEL } from "../../../common/models/catalogue";
import { characterTransferVideoSettings } from "../../../common/models/character-transfer";
import { trimmedText } from "../../../common/values";
import type { RunCanvas, ToolArgs } from "../types";

interface Surroundings {
  canvas: RunCanvas;
  /** The model chosen for the run, when neither the call nor the node names one. */
  videoModelId?: string;
}

type Node = Record<string, any>;

const FALLBACK_PROMPT = "根据参考画面与动作自然流畅地延续动态运镜";
const NO_PROMPT =
  "视频节点缺少 prompt 画面描述（也未连接参考图/参考视频），请先用 canvas_update_node 填写或通过参数传入";
const KINDS: Record<string, "images" | "videos" | "audios"> = {
  image: "images",
  panorama: "images",
  video: "videos",
  link: "videos",
  audio: "audios",
};

async function connectedMedia(canvas: RunCanvas, upstream: Node[] = []) {
  const media = { images: [] as string[], videos: [] as string[], audios: [] as string[] };
  for (const { id, type } of upstream) {
    const answer = id && KINDS[type] ? await canvas.call("canvas_get_node", { id }) : undefined;
    const address = answer?.ok && (answer.data?.resolvedMediaUrl || answer.data?.src);
    if (address) media[KINDS[type]].push(address);
  }
  return media;
}

/** The gateway request for a node as it stands, or why there can be none. */
async function requestFor(
  node: Node,
  args: ToolArgs,
  { canvas, videoModelId }: Surroundings,
): Promise<MiraboVideoRequest | { error: string }> {
  const model = args.model || node.modelId || videoModelId || KELVO_DEFAULT_VIDEO_MODEL;
  const isTransfer = model === CHARACTER_TRANSFER_VIDEO_MODEL;
  const input: Node | undefined = isTransfer ? node.videoInput : undefined;
  const media = await connectedMedia(canvas, input ? [] : node.upstream);
  const own = node.refVideos?.length ? node.refVideos : media.videos;
  const refVideos = input?.refVideos ?? own;
  const refImages = input?.refImages ?? media.images;
  const shape = input?.orientation && (input.orientation === "landscape" ? "16:9" : "9:16");
  const common = { model, refImages, refVideos, ratio: args.ratio || shape || node.ratio || "" };

  if (isTransfer) {
    const settings = characterTransferVideoSettings({
      prompt: args.prompt ?? input?.prompt ?? node.prompt,
      seconds: args.seconds ?? node.seconds,
      videoSubjectToReplace: args.video_subject_to_replace ?? node.videoSubjectToReplace,
    });
    return "error" in settings ? settings : { ...common, ...settings, resolution: args.resolution || "768P" };
  }
  const isReferenced = refImages.length > 0 || refVideos.length > 0;
  const prompt = trimmedText(args.prompt || node.prompt) || (isReferenced ? FALLBACK_PROMPT : "");
  if (!prompt) return { error: NO_PROMPT };
  if (Number(args.seconds) > 15) return { error: "seconds 不能大于 15" };
  const wanted = Math.round(Number(args.seconds ?? node.seconds)) || 5;
  const seconds = Math.min(15, Math.max(4, wanted));
  const resolution = args.resolution || node.resolution || "768P";
  return { ...common, prompt, seconds, resolution, refAudios: media.audios };
}

/** The node that a call names, with what would be sent for it, or why it cannot be sent. */
export async function prepareSubmission(
  args: ToolArgs,
  surroundings: Surroundings,
): Promise<{ node: Node; request: MiraboVideoRequest } | { error: string }> {
  const {
    ok,
    data: node,
    error,
  } = await surroundings.canvas.call("canvas_get_node", {
    id: args.node_id,
    with_video_input: true,
  });
  if (!ok || !node) return { error: error || `找不到节点 ${args.node_id}` };
  if (node.type !== "video") {
    return { error: `节点 ${args.node_id} 类型是 ${node.type}，只能提交 video 类型节点` };
  }
  const request = await requestFor(node, args, surroundings);
  return "error" in request ? { error: String(request.error) } : { node, request };
}
