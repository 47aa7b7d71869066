import type { VideoOrder } from "../../../common/gateway";
import {
  CHARACTER_TRANSFER_VIDEO_MODEL,
  KELVO_DEFAULT_VIDEO_MODEL,
  KELVO_VIDEO_CAPS,
} from "../../../common/models/catalogue";
import { canvasVideoModelId, videoCapsOf } from "../../../common/models/catalogue-rules";
import { characterTransferVideoSettings } from "../../../common/models/character-transfer";
import { computeLongfilmSegmentMax } from "../../../common/models/longfilm";
import { normalizeVideoGatewayResolution } from "../../../common/models/resolution";
import { mediaKindOf } from "../../../common/records/media";
import { type NodeQuestion, type NodeView, nodeIn } from "../../../common/records/node-view";
import { asText, trimmedText } from "../../../common/values";
import type { RunCanvas, ToolArgs } from "../../base/tools/record";
import type { BuiltInArgs } from "../tools/declared";
import { readReferenceNodes } from "./references";

interface Surroundings {
  canvas: RunCanvas;
  /** The model chosen for the run, when neither the call nor the node names one. */
  videoModelId?: string;
}

const FALLBACK_PROMPT = "根据参考画面与动作自然流畅地延续动态运镜";
/** The only one that character transfer has. */
export const TRANSFER_RESOLUTION = "768P";
const UNNOTICED_SECONDS = 0.1;
/** A long film's segment first gets the end of the one before it, which is cut while the canvas is read. */
const READ_TIMEOUT = 20_000;
const NO_PROMPT =
  "视频节点缺少 prompt 画面描述（也未连接参考图/参考视频），请先用 canvas_update_node 填写或通过参数传入";

interface Wishes {
  seconds?: number;
  ratio?: string;
  resolution?: string;
}

/**
 * Asks the canvas for a node with what its card would send, had it the settings that a call names. `voices_follow`:
 * whoever orders it brings the first clip's voices to the others.
 */
export const filmOf = ({
  node_id: id,
  prompt,
  model,
  ratio,
  resolution,
  video_subject_to_replace,
  voices_follow,
}: ToolArgs & Pick<NodeQuestion, "voices_follow">): NodeQuestion => ({
  id,
  voices_follow,
  video_subject_to_replace,
  with_video_input: true,
  prompt,
  model,
  ratio,
  resolution,
});

const soldAs = (model: string | undefined) => videoCapsOf(canvasVideoModelId(asText(model)))?.upstreamId;

/** What the node's card would send; of a model that the canvas does not know, the references alone. */
function orderOf({ videoInput: order = {} }: Partial<NodeView>, model: string): VideoOrder {
  const upstream = soldAs(model);
  if (upstream && upstream === soldAs(order.variant)) return order;
  const { prompt, refImages, refVideos, refAudios } = order;
  return { prompt, refImages, refVideos, refAudios };
}

/**
 * The node that a call names, as it is to be sent. Panoramas and links have no place on its card, and a clip of its own,
 * as of a white model, goes before the films that are connected.
 */
export async function readFilm(args: ToolArgs, { canvas, videoModelId }: Surroundings) {
  const answer = await canvas.call("canvas_get_node", filmOf(args), { timeoutMs: READ_TIMEOUT });
  const node = (answer.ok && nodeIn(answer)) || undefined;
  const { upstream = [], refVideos: own = [] } = node ?? {};
  const model = asText(args.model) || node?.modelId || videoModelId || KELVO_DEFAULT_VIDEO_MODEL;
  const further = upstream.filter(({ type }) => type === "panorama" || type === "link").map(({ id }) => id);
  if (!node || model === CHARACTER_TRANSFER_VIDEO_MODEL || further.length + own.length === 0)
    return { answer, node };
  const { refImages = [], refVideos = [], ...order } = node.videoInput ?? {};
  const sources = (await readReferenceNodes(further, canvas)).flatMap(({ type, resolvedMediaUrl, src }) => {
    const source = resolvedMediaUrl || src;
    return source ? { source, isPicture: type === "panorama" || mediaKindOf(source) === "image" } : [];
  });
  const linked = (isWanted: boolean) =>
    sources.flatMap(({ source, isPicture }) => (isPicture === isWanted ? source : []));
  const sourceOf = (film: (typeof refVideos)[number]) => (typeof film === "string" ? film : film.src);
  const films =
    own.length > 0
      ? own.map((source) => refVideos.find((film) => sourceOf(film) === source) ?? source)
      : [...refVideos, ...linked(false)];
  const caps = videoCapsOf(canvasVideoModelId(model));
  const videoInput: VideoOrder = {
    ...order,
    refImages: [...new Set([...refImages, ...linked(true)])].slice(0, caps?.maxRefImages),
    refVideos: films.slice(0, caps?.maxRefVideos),
  };
  return { answer, node: { ...node, videoInput } };
}

/** The film that would be sent and billed for any model but character transfer. */
export function takeFor(node: Partial<NodeView>, args: Wishes, model: string) {
  const order = orderOf(node, model);
  const { refImages = [], refVideos = [], refAudios = [] } = order;
  const ratio = args.ratio || order.ratio || node.ratio || "";
  // The order has the wish in it, by the name that its model gives that quality.
  const resolution =
    normalizeVideoGatewayResolution(order.resolution, order.resolutionTier) ||
    args.resolution ||
    node.resolution ||
    "768P";
  const longest = computeLongfilmSegmentMax({
    shotModelId: canvasVideoModelId(model),
    capsTable: KELVO_VIDEO_CAPS,
    tier: resolution,
    ratio,
    hasRefImages: refImages.length > 0,
    hasRefVideos: refVideos.length > 0,
    hasRefAudios: refAudios.length > 0,
  });
  const wanted = Math.round(Number(args.seconds ?? order.seconds ?? node.seconds)) || 5;
  return { ratio, resolution, longest, seconds: Math.min(longest, Math.max(4, wanted)) };
}

/** Why the film is shorter than its node was to be; empty when it is not. */
function shortened(node: NodeView, seconds: number, longest: number): string {
  // The card of an agent's clip in a group tells no more seconds than its model can make.
  const whole = node.segment_group && (node.nextSpan ?? node.span);
  const wanted = Math.round(whole || node.seconds || 0);
  if (wanted <= seconds) return "";
  if (seconds < longest) return `节点要 ${wanted} 秒，时长按参考视频收到 ${seconds} 秒`;
  return `节点要 ${wanted} 秒，它的模型按现在的设置一次最多生成 ${longest} 秒，成片只有 ${longest} 秒`;
}

const lastShotAt = (prompt: string) =>
  Math.max(
    0,
    ...[...prompt.matchAll(/\[Shot \d+\],? At (\d+):([\d.]+\d)/g)].map(
      ([, minutes, seconds]) => Number(minutes) * 60 + Number(seconds),
    ),
  );

interface Prepared {
  request: VideoOrder;
  /** The film will not be what the node asks for. */
  notice?: string;
  /** Its model makes none as long as it was ordered; a film that follows another one is only as long as that. */
  isCut?: boolean;
  /** The part of a longer film gets this length, which is not the one that it has there. */
  newLength?: number;
}

/** Why a film that its model cannot make in one piece is not bought as its beginning; empty when it can. */
export function whyInParts({ request, notice, isCut }: Prepared): string {
  if (!isCut) return "";
  const { seconds: longest } = request;
  return `没有提交，也没有扣费：${notice}。要做满，就把内容分成几段：每段用 generate_video 另建一个视频节点，不超过 ${longest} 秒，画幅和参考素材照这个节点，segment_group 写同一个新名字，segment_index 写第几段；都建好后在同一步里一起提交，全部出片后用 video_stitch_clips 拼成一部。这个节点是你这次建的，就先删掉它。用户只要 ${longest} 秒的，写 seconds: ${longest} 再提交`;
}

/** The gateway request for a node: what its card would send, and over it what the call names. */
function requestFor(
  node: NodeView,
  args: BuiltInArgs<"submit_video_node">,
  videoModelId: string | undefined,
): Prepared | { error: string } {
  const model = args.model || node.modelId || videoModelId || KELVO_DEFAULT_VIDEO_MODEL;
  const order = orderOf(node, model);
  const { prompt = "", refImages = [], refVideos = [] } = order;

  if (model === CHARACTER_TRANSFER_VIDEO_MODEL) {
    const settings = characterTransferVideoSettings({
      prompt,
      seconds: args.seconds ?? order.seconds ?? node.seconds,
      videoSubjectToReplace: args.video_subject_to_replace ?? node.videoSubjectToReplace,
    });
    if ("error" in settings) return settings;
    const ratio = args.ratio || order.ratio || "9:16";
    return {
      request: { ...order, model, ...settings, ratio, resolution: TRANSFER_RESOLUTION },
    };
  }
  if (node.whyHeld) return { error: `没有提交，也没有扣费：${node.whyHeld}` };
  const isReferenced = refImages.length > 0 || refVideos.length > 0;
  const text = trimmedText(prompt) || (isReferenced ? FALLBACK_PROMPT : "");
  if (!text) return { error: NO_PROMPT };
  const { seconds, ratio, resolution, longest } = takeFor(node, args, model);
  if (Number(args.seconds) > longest) return { error: `seconds 不能大于 ${longest}` };
  // A model that was told how long the longest is, names that.
  const notice = args.seconds && seconds < longest ? "" : shortened(node, seconds, longest);
  const planned = takeFor(node, { ...args, seconds: undefined }, model).seconds;
  const isRetimed = seconds !== planned || seconds < (node.span ?? 0) - UNNOTICED_SECONDS;
  if (isRetimed && node.lengthLock) return { error: `没有提交，也没有扣费：${node.lengthLock}` };
  const last = lastShotAt(text);
  // What lies behind the end would be paid for and never be seen.
  if (seconds < planned && last >= seconds)
    return {
      error: `没有提交，也没有扣费：提示词里最后一个镜头从第 ${last} 秒才开始，${seconds} 秒的片段放不下。先用 canvas_update_node 把各镜头的时间和台词收进 ${seconds} 秒，再提交`,
    };
  return {
    request: { ...order, model, prompt: text, seconds, ratio, resolution },
    ...(notice && { notice, isCut: seconds === longest }),
    ...(isRetimed && node.span && { newLength: seconds }),
  };
}

/** The node that a call names, with what would be sent for it, or why it cannot be sent. */
export async function prepareSubmission(
  args: ToolArgs,
  { canvas, videoModelId }: Surroundings,
): Promise<({ node: NodeView } & Prepared) | { error: string }> {
  const { answer, node } = await readFilm(args, { canvas, videoModelId });
  if (!node) return { error: answer.error || `找不到节点 ${args.node_id}` };
  if (node.type !== "video") {
    return { error: `节点 ${args.node_id} 类型是 ${node.type}，只能提交 video 类型节点` };
  }
  const prepared = requestFor(node, args as BuiltInArgs<"submit_video_node">, videoModelId);
  return "error" in prepared ? prepared : { node, ...prepared };
}
