import { isDeepStrictEqual } from "node:util";
import { isFilmCalled } from "../../../common/film-names";
import { CHARACTER_TRANSFER_VIDEO_MODEL, KELVO_DEFAULT_VIDEO_MODEL } from "../../../common/models/catalogue";
import { videoCapsOf } from "../../../common/models/catalogue-rules";
import { characterTransferVideoSettings } from "../../../common/models/character-transfer";
import { type NodeView, nodeIn, nodesIn } from "../../../common/records/node-view";
import { asText, reasonOf, trimmedText } from "../../../common/values";
import { refusal } from "../../base/tools/answers";
import type { CanvasAnswer, ChatOrigin, RunCanvas, ToolArgs, ToolResult } from "../../base/tools/record";
import type { DramaGuard } from "../types";
import { ordersInChat } from "../unattended";
import { preflightVideoPrompt } from "./prompt-guard";
import { MAX_LINKS, readReferenceNodes, referenceIds, requireReferenceNodes } from "./references";
import { storyboardLines } from "./storyboard-lines";
import { filmOf } from "./video-request";

export interface VideoNodeOptions extends Pick<ChatOrigin, "channelContext"> {
  canvas: RunCanvas;
  /** Of an agent's run; programs outside have none. */
  unattended?: boolean;
  /** False always places a new node. */
  reuseDraft?: boolean;
  /** Of the film that the clip belongs to. */
  xijuGuard?: Pick<DramaGuard, "isDuanju" | "titleInFilm" | "storyboardOf" | "renewed" | "kept">;
  /** Whoever has laid these may be about to order them. */
  others?: readonly string[];
}

/** Two prompts that begin alike for so long are the same wish. */
const REUSE_PROMPT_CHARS = 80;
const PLACED =
  "视频节点已建好，等用户自己选模型/画幅/清晰度后点生成；不要说视频已经生成，也不要再建一个同样的节点";
const WAITING = "这个提示词的视频节点画布上已经有了，等用户自己选参数后点生成；不要说视频已经生成";
/** Where the run is told when it orders a film itself. */
const ORDERED = "。如果用户已经说了要成片，就不用等他点，照「生成视频」一节提交";

const RENEWED = "它的提示词已经是这次写的，不用再改";
const USERS_WORDS =
  "它的提示词用户已经改过，保留了用户的，没有换成这次的；用户现在要求改写时用 canvas_update_node";

interface Wish {
  title: string;
  prompt: string;
  seconds: number;
  ratio: string;
  resolution: string;
}

type Transfer = Wish & { videoSubjectToReplace: string };

function transferSettings(args: ToolArgs): Transfer | { error: string } {
  const { prompt, seconds, video_subject_to_replace: videoSubjectToReplace } = args;
  const settings = characterTransferVideoSettings({ prompt, seconds, videoSubjectToReplace });
  if ("error" in settings) return settings;
  // Unless another is named, its card takes the film's shape.
  return { title: "角色迁移", ratio: "", resolution: "768P", ...settings };
}

function plainSettings({ prompt: wish, seconds: wanted }: ToolArgs): Wish | { error: string } {
  const prompt = trimmedText(wish);
  if (!prompt) return { error: "缺少镜头描述：prompt 不能为空" };
  const seconds = Math.min(120, Math.max(1, Number(wanted) || 5));
  return { title: "AI 视频", ratio: "", resolution: "", prompt, seconds };
}

/** More is said than the clip has time for. */
const TOO_LONG = "D03";

/** The prompt as it may be written, with the lines of the clip, or all that is wrong with it. */
async function guarded(
  args: ToolArgs,
  { title, prompt, seconds }: Wish,
  references: string[],
  { canvas, xijuGuard }: VideoNodeOptions,
): Promise<{ prompt: string; lines: string[]; warning?: string } | { error: string }> {
  const declared = Array.isArray(args.dialogue_lines) ? args.dialogue_lines.map(asText) : null;
  const found = declared
    ? undefined
    : await storyboardLines(canvas, {
        segmentIndex: args.segment_index,
        title,
        prompt,
        seconds,
        film: args.segment_group,
        storyboard: xijuGuard?.storyboardOf?.(args),
      });
  const lines = declared ?? found ?? null;
  const refs = await requireReferenceNodes(references, canvas).catch(reasonOf);
  if (typeof refs === "string") return { error: refs };
  const report = preflightVideoPrompt({
    prompt,
    refs: refs.map((node) => ({ ...node, title: xijuGuard?.titleInFilm?.(node.id) ?? node.title })),
    seconds,
    dialogueLines: lines,
    inferredDialogue: !!found,
    title,
  });
  if (!report.ok) return { error: report.errorText };
  const tooLong = report.warnings.find(({ code }) => code === TOO_LONG);
  const warning = tooLong && `${tooLong.message}：${tooLong.hint}`;
  return { prompt: report.prompt, lines: lines ?? [], warning };
}

/** Where the clip stands in its film. */
function placeInFilm({ segment_group, segment_index }: ToolArgs, lines: string[]) {
  const dialogue = lines.join("\n");
  const group = trimmedText(segment_group).slice(0, 80);
  const index = Math.round(Number(segment_index));
  return {
    ...(dialogue && { dialogue }),
    ...(group && { segment_group: group }),
    ...(index > 0 && { segment_index: index }),
  };
}

/** The node that an earlier call of the same wish has left, still to be made. The clips of all films begin alike. */
async function waitingNode(
  { canvas, others, xijuGuard: { renewed } = {} }: VideoNodeOptions,
  { title, prompt }: Wish,
  place: ReturnType<typeof placeInFilm>,
) {
  const listed = await canvas.call("canvas_list_nodes", { type: "video", detail: true });
  const start = prompt.slice(0, REUSE_PROMPT_CHARS);
  // A film's clip keeps its place when its story, and so its title, changes.
  const { segment_group: film, segment_index } = place;
  const isPlaced = film && segment_index;
  for (const { id, prompt: its } of candidates(listed, others, isPlaced ? undefined : title)) {
    const isAlike = asText(its).slice(0, REUSE_PROMPT_CHARS) === start;
    if (!isAlike && !renewed?.includes(id)) continue;
    const node = nodeIn(await canvas.call("canvas_get_node", { id, with_maker: true }));
    const group = node?.segment_group;
    const isOfFilm = renewed ? group === film : film ? isFilmCalled(film, group) : !group;
    if (isOfFilm && node?.segment_index === segment_index) return { ...node, id };
  }
  return undefined;
}

/**
 * A corrected clip must not be paid for with its old prompt; what the call does not name, and the words of the user, stay
 * as they are. Answers why the node could not be changed.
 */
async function rewrite(
  canvas: RunCanvas,
  { id, isReworded }: Pick<NodeView, "id" | "isReworded">,
  { prompt, ...settings }: Partial<Wish & { modelId: string }>,
  references: string[],
  dialogue = "",
  storyboard?: string,
) {
  const words = !isReworded && { prompt };
  const lines = !isReworded && dialogue !== "" && { dialogue };
  const links = references.length > 0 && { reference_node_ids: references };
  const linked = await canvas.call("canvas_update_node", { id, ...words, ...links, storyboard });
  const { ok, error } = linked.ok
    ? await canvas.call("canvas_patch_node", { id, ...settings, ...lines })
    : linked;
  return ok ? "" : error || "无法更新已有的视频节点";
}

const candidates = (listed: CanvasAnswer, others: readonly string[] = [], title?: string) =>
  nodesIn(listed).filter(
    ({ id, status, hasSrc, title: its }) =>
      status === "empty" && !hasSrc && !others.includes(id) && (title === undefined || its === title),
  );

const longestOf = (model: string) => videoCapsOf(model || KELVO_DEFAULT_VIDEO_MODEL)?.duration.max;
/** A card keeps its model, unless that would cut a film into parts which the run's own makes in one. */
const longerModel = (own = "", wanted: string, seconds: number) =>
  (longestOf(own) ?? seconds) < seconds && seconds <= (longestOf(wanted) ?? 0) ? wanted : undefined;

/** With its pictures as they are named on cards. */
async function transferWords({ prompt }: Wish, references: string[], { canvas }: VideoNodeOptions) {
  const refs = await readReferenceNodes(references, canvas);
  return { prompt: preflightVideoPrompt({ prompt, refs }).prompt, lines: [] };
}

/** A transfer with the same words may still be of another person, so all of it must agree. */
async function waitingTransfer({ canvas, others }: VideoNodeOptions, wish: Transfer, references: string[]) {
  const listed = await canvas.call("canvas_list_nodes", { type: "video", detail: true });
  for (const { id } of candidates(listed, others, wish.title)) {
    const node = nodeIn(await canvas.call("canvas_get_node", { id, with_photos: true }));
    if (!node) continue;
    // What its user has added there since makes it no other one.
    const isOrdered = (one: { id: string; photo?: string }) =>
      one.photo === undefined || references.includes(one.id);
    const sources = (node.upstream ?? []).filter(isOrdered).map((one) => one.id);
    const isSame =
      node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL &&
      asText(node.prompt) === wish.prompt &&
      node.seconds === wish.seconds &&
      (!wish.ratio || node.ratio === wish.ratio) &&
      (node.videoSubjectToReplace || "person") === wish.videoSubjectToReplace &&
      isDeepStrictEqual(sources, references);
    if (isSame) return { ...node, id };
  }
  return undefined;
}

/** Places a video node with its wishes and submits nothing: what a video costs cannot be taken back. */
export async function writeVideoNode(args: ToolArgs, options: VideoNodeOptions): Promise<ToolResult> {
  const { canvas, reuseDraft } = options;
  const isTransfer = args.modelId === CHARACTER_TRANSFER_VIDEO_MODEL;
  const settings = isTransfer ? transferSettings(args) : plainSettings(args);
  if ("error" in settings) return refusal(settings.error);
  const references = referenceIds(args.reference_node_ids).slice(0, MAX_LINKS);
  const wish = {
    ...settings,
    title: trimmedText(args.title) || settings.title,
    ratio: asText(args.ratio) || settings.ratio,
    resolution: asText(args.resolution) || settings.resolution,
  };
  const checked: Awaited<ReturnType<typeof guarded>> = isTransfer
    ? await transferWords(wish, references, options)
    : await guarded(args, wish, references, options);
  if ("error" in checked) return refusal(checked.error);
  wish.prompt = checked.prompt;

  const { title, seconds } = wish;
  const { warning } = checked;
  const place = placeInFilm(args, checked.lines);
  const storyboard = options.xijuGuard?.storyboardOf?.(args);
  // Only where clips are audited does the drama itself offer to make them.
  const inChat = ordersInChat(options, options.xijuGuard?.isDuanju && storyboard);
  const whoOrders = inChat || (options.unattended === false && !storyboard ? ORDERED : "");
  /** Where its people speak in an earlier clip, too, it needs their voices first: better told than refused. */
  async function howToOrder(node_id: string) {
    if (!whoOrders || !place.segment_group) return whoOrders;
    const clip = nodeIn(await canvas.call("canvas_get_node", filmOf({ node_id })));
    return clip?.whyHeld ? `${whoOrders}，但不是现在：${clip.whyHeld}` : whoOrders;
  }
  const find = () =>
    isTransfer ? waitingTransfer(options, wish as Transfer, references) : waitingNode(options, wish, place);
  const waiting = reuseDraft === false ? undefined : await find();
  if (waiting) {
    const modelId = longerModel(waiting.modelId, asText(args.modelId), seconds);
    const given = { ...wish, seconds: Number(args.seconds) ? seconds : undefined, modelId };
    const isLeft = isTransfer || options.xijuGuard?.kept?.includes(waiting.id);
    const failure = isLeft
      ? ""
      : await rewrite(canvas, waiting, given, references, place.dialogue, storyboard);
    if (failure) return refusal(failure);
    const { segment_group, isReworded } = waiting;
    const words = isReworded ? USERS_WORDS : RENEWED;
    const own = isTransfer || (isLeft && !isReworded) ? WAITING : `${WAITING}。${words}`;
    const next_step = own + (await howToOrder(waiting.id));
    // The card's own length was not looked at.
    const told = given.seconds && warning;
    const data = { title, awaiting_user: true, reused: true, segment_group, next_step, warning: told };
    return { ok: true, title, node_id: waiting.id, data };
  }
  const answer = await canvas.call("canvas_write_node", {
    kind: "video",
    ...wish,
    modelId: args.modelId ?? "",
    reference_node_ids: references,
    storyboard,
    ...place,
  });
  if (!answer.ok || !answer.node_id) return refusal(answer.error || "无法在画布上创建视频节点");
  const data = {
    title,
    awaiting_user: true,
    seconds,
    references: answer.data?.references ?? 0,
    not_sent: answer.data?.not_sent,
    segment_group: answer.data?.segment_group,
    next_step: PLACED + (await howToOrder(answer.node_id)),
    warning,
  };
  return { ok: true, title, node_id: answer.node_id, data };
}
