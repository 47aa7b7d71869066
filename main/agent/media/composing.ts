import { setTimeout as sleep } from "node:timers/promises";
import { inReadingOrder } from "../../../common/planning/reading-order";
import { holdsSpeech } from "../../../common/prompts/speech";
import { isVoice, type NodeView, nodesIn } from "../../../common/records/node-view";
import type { StitchRequest, TrackLine } from "../../../common/records/stitch";
import { asText, type Fields, fieldsOf, hundredths, sum, trimmedText } from "../../../common/values";
import type { VideoTools } from "../../video";
import type { VideoSplit } from "../../video/split";
import { type Hand, type MediaNode, titled, withHand } from "../hand";
import type { BuiltInArgs } from "../tools/declared";
import { land, type Made, told } from "./films";

/** A whole storyboard takes the page a while. */
const PLAN_MS = 15_000;
const READING_WAIT = 10 * 60_000;
const LOOK_AGAIN = 1000;
const FADE_SECONDS = 0.35;
const REFERENCE_MODEL = "video-value";
const REFERENCE_PROMPT =
  "以@视频1 的人物动作、运镜与时间节奏作为白膜动态参考，结合参考主体的外观、服装与场景真实渲染成片。";
const REFERENCE_READY =
  "白膜节点已按「video-value」模型与静音参考段配好；如需直接生片可调 submit_video_node 提交";

/** Speech ends in a breath of silence; less than this is no word. */
const WORDLESS_SECONDS = 0.2;

/** Low enough for music under voices, and loud enough for a voice-over that was brought as a file. */
const TRACK_VOLUME = 0.5;

/** What of a track is not heard, since the picture ends before it. Music may end so, and a film that was shortened. */
function cutOff(
  { audioSec, durationSec = 0 }: { audioSec: number; durationSec?: number },
  mayBeSpeech: boolean,
) {
  const soundCutSec = hundredths(audioSec - durationSec);
  if (soundCutSec <= WORDLESS_SECONDS) return {};
  const fact = `声音长 ${audioSec} 秒，画面只有 ${durationSec} 秒：最后 ${soundCutSec} 秒听不到`;
  const advice = "。是旁白的话就没有说完：把话写短重新配音，或者如实告诉用户";
  return { soundCutSec, note: mayBeSpeech ? fact + advice : fact };
}

const idsOf = (value: unknown): string[] =>
  (Array.isArray(value) ? value : []).map(trimmedText).filter(Boolean);

/** The films of a group as they are read. Those that are not made yet are told apart. */
async function filmsOfGroup(hand: Hand, groupId: string) {
  const listed = await hand.call("canvas_list_nodes", { type: "video", detail: true });
  if (!listed.ok) throw new Error(listed.error);
  const members = inReadingOrder(nodesIn(listed).filter((node) => String(node.parentId ?? "") === groupId));
  // One that is being made again still has its film.
  const isMade = (node: NodeView) => node.hasSrc === true;
  const films: MediaNode[] = [];
  for (const { id } of members.filter(isMade)) films.push(await hand.medium(id));
  return {
    films,
    missing: members.filter((node) => !isMade(node)).map((node) => node.title),
  };
}

const PICTURES = new Set(["image", "panorama", "subject"]);

/** On a card, what is said often stands without quotation marks. Only how loud the music is hangs on these words. */
const SPEAKING =
  /(?<![小传]|(?:(?<!不[得能])[不没无]|(?<![特分告道送临])别(?!人))[要有任何人物在能会需须用必许准得可以想让再开口出现带加]*)(?:说(?!明)|讲(?![台究])|聊|喊|吆喝|(?<![访顾疑学])问(?![号题])|告诉|口播|(?<!产品|商品)介绍|推荐)|(?<!no(?:body| one) )\b(?:says?|speaks?|talks?|tells?)\b/i;

/**
 * Whether nobody speaks in a film, as far as can be told: it was made from pictures and a prompt without a line, or joined
 * from such films. What is said in a file is not known.
 */
async function isWordless(hand: Hand, film: NodeView, seen = new Set<string>()): Promise<boolean> {
  const { type, imported, joinedFrom, prompt, dialogue, upstream = [] } = film;
  for (const id of joinedFrom ?? []) {
    if (seen.has(id)) continue;
    seen.add(id);
    const part = await hand.read(id).catch(() => undefined);
    if (!part || !(await isWordless(hand, part, seen))) return false;
  }
  if (joinedFrom) return joinedFrom.length > 0;
  const words = trimmedText(prompt);
  const isSpoken = !!dialogue || holdsSpeech(words) || SPEAKING.test(words);
  const isMade = type === "video" && !imported && !!words;
  return isMade && !isSpoken && upstream.every((source) => PICTURES.has(source.type));
}

type Args = BuiltInArgs<"video_stitch_clips">;

const fadeOf = ({ transition }: Args) => (transition === "fade" ? FADE_SECONDS : Number(transition) || 0);

interface Plan {
  request: StitchRequest;
  /** The nodes of its clips, and of the sound that was laid under them. */
  clips: string[];
  sound?: string;
  /** Whether a track is speech; nothing without one. */
  isSpeech?: boolean;
  notes?: string[];
  /** The film's own place, where it has one, and what it is joined from. */
  card?: Fields;
}

/** A narration with as many lines for each clip begins anew with each of them; any other plays as it was read. */
function linesOverClips(args: Args, films: MediaNode[], { prompt }: MediaNode): TrackLine[] | undefined {
  const lines = asText(prompt).split("\n").filter(trimmedText);
  const each = lines.length / films.length;
  const lengths = films.map(({ start = 0, end, durationSec }) => (end || durationSec || Number.NaN) - start);
  if (films.length < 2 || each < 1 || !Number.isInteger(each) || !lengths.every((one) => one > 0))
    return undefined;
  return films.map((_, clip) => ({
    text: lines.slice(clip * each, (clip + 1) * each).join("\n"),
    at: hundredths(sum(lengths.slice(0, clip)) - clip * fadeOf(args)),
  }));
}

/** Clips that only this call has brought together. */
async function planOfClips(args: Args, films: MediaNode[], hand: Hand): Promise<Plan> {
  const track = args.audio_node_id && (await hand.sound(args.audio_node_id, ["audio", "video", "link"]));
  const isInFront = !!track && isVoice(track);
  const trackYields = !!track && !isInFront;
  const wordless = await Promise.all(films.map((film) => trackYields && isWordless(hand, film)));
  return {
    request: {
      clips: films.map(({ address: url, start, end }, at) => ({
        url,
        start,
        end,
        ...(wordless[at] && { isSpoken: false }),
      })),
      audioUrl: track ? track.address : "",
      trackYields,
      trackLines: isInFront ? linesOverClips(args, films, track) : undefined,
      bgmVolume: TRACK_VOLUME,
      keepClipAudio: args.keep_clip_audio !== false,
      fps: 30,
    },
    clips: films.map(({ id }) => id),
    ...(track && { isSpeech: isInFront, sound: track.type === "audio" ? track.id : undefined }),
  };
}

/** A film that was planned on the canvas is joined as its own button does it. */
async function planOf(
  args: Args,
  node_ids: string[],
  films: MediaNode[],
  hand: Hand,
  signal?: AbortSignal,
): Promise<Plan> {
  const { group_id, audio_node_id, keep_clip_audio } = args;
  const ask = () => hand.call("canvas_join_film", { group_id, node_ids, audio_node_id, keep_clip_audio });
  let answer = await ask();
  if (answer.data?.awaited) hand.tell("正在等旁白念好");
  for (let left = READING_WAIT; answer.data?.awaited && left > 0; left -= LOOK_AGAIN) {
    await sleep(LOOK_AGAIN, undefined, { signal });
    answer = await ask();
  }
  if (!answer.ok) throw new Error(answer.error);
  const { awaited, request: planned, clips, reading, notes, isWhole, ...card } = answer.data ?? {};
  if (awaited) throw new Error("旁白还在念，等它念好再拼");
  if (!planned) return { ...(await planOfClips(args, films, hand)), notes: idsOf(notes) };
  const request = planned as StitchRequest;
  const keepClipAudio = keep_clip_audio ?? request.keepClipAudio;
  // Whoever wants it otherwise gets another film.
  const isAsPlanned =
    isWhole && keepClipAudio === request.keepClipAudio && !fadeOf(args) && !args.width && !args.height;
  return {
    request: { ...request, keepClipAudio },
    clips: idsOf(clips),
    notes: idsOf(notes),
    ...(!!reading && { sound: asText(reading), isSpeech: true }),
    ...(!!isAsPlanned && { card }),
  };
}

/** Nothing when that is gone by now, as after a new plan. */
async function landOnCard(hand: Hand, made: Made, card: Fields) {
  const answer = await hand.call("canvas_join_film", { ...card, film: made }, { timeoutMs: PLAN_MS });
  const { ok, node_id, data } = answer;
  return ok ? { ok, node_id, data: { node_id, ...data, ...told(made) } } : undefined;
}

/** Films made of several, or out of another's movement. */
export function createComposingOps(tools: VideoTools, { splitAll }: VideoSplit) {
  const stitchClips = withHand("video_stitch_clips", "拼合视频失败", async (args, hand, { signal }) => {
    const groupId = trimmedText(args.group_id);
    const ids = idsOf(args.node_ids);
    const group = groupId ? await filmsOfGroup(hand, groupId) : { films: [], missing: [] };
    // Whoever names films of the group means these, in their order.
    const isChoice = group.films.some(({ id }) => ids.includes(id));
    const { films, missing } = isChoice ? { films: [], missing: [] } : group;
    for (const id of ids) films.push(await hand.medium(id));
    if (films.length === 0) {
      const error = "没有找到可拼接的已就绪视频片段（请传 node_ids 列表或含视频子节点的 group_id）";
      return { ok: false, error };
    }
    const plan = await planOf(args, ids, films, hand, signal);
    const { request, clips, sound, isSpeech, notes = [], card } = plan;
    const title = titled(args.title, "拼接成片");
    const made = await tools.stitchClips(
      {
        ...request,
        transition: fadeOf(args) || request.transition,
        width: args.width,
        height: args.height,
        fps: args.fps || request.fps,
        label: title,
      },
      hand.work(`正在拼合 ${clips.length} 段视频`),
    );
    const result =
      (card && (await landOnCard(hand, made, { ...card, title: titled(args.title, "") }))) ??
      (await land(hand, "video", title, made, groupId || ids[0], [...clips, ...(sound ? [sound] : [])]));
    const cut = isSpeech === undefined ? {} : cutOff(made, isSpeech);
    const note = [...notes, cut.note, fieldsOf(result.data).note].filter(Boolean).join("。");
    const facts = {
      clipCount: clips.length,
      clip_node_ids: clips,
      hasAudio: made.audioMuxed,
      audioSec: made.audioSec,
      ...cut,
      ...(note && { note }),
    };
    return {
      ...result,
      data: { ...result.data, ...facts, ...(missing.length > 0 && { skipped_unfinished: missing }) },
    };
  });

  const whiteModel = withHand("video_white_model", "提取白膜参考段失败", async (args, hand) => {
    const node = await hand.medium(args.node_id);
    const seconds = Math.min(15, Math.max(2, Math.round(Number(args.seconds) || 5)));
    const work = hand.work("正在截取动作参考");
    const reference = await tools.whiteModelRef({ url: node.address, seconds, start: args.start }, work);
    const { mediaUrl: refVideoUrl, durationSec, width, height } = reference;
    const node_id = await hand.place({
      kind: "video",
      title: titled(args.title, `${node.title || "参考"} · 白膜复刻`),
      prompt: trimmedText(args.prompt) || REFERENCE_PROMPT,
      modelId: REFERENCE_MODEL,
      seconds,
      ratio: width && height ? `${width}:${height}` : undefined,
      refVideos: [{ name: "动作参考", src: refVideoUrl, durationSec }],
      reference_node_ids: idsOf(args.reference_node_ids),
      derivedFrom: node.id,
    });
    const data = { node_id, refVideoUrl, durationSec, modelId: REFERENCE_MODEL, next_step: REFERENCE_READY };
    return { ok: true, node_id, data };
  });

  const splitStoryboard = withHand("video_split_storyboard", "拆解视频失败", async (args, hand) => {
    const node = await hand.medium(args.node_id);
    const { address: url } = node;
    const work = hand.work("正在扫描视频切镜转场并截取各镜头代表帧");
    const maxShots = Math.min(20, Math.max(2, Number(args.max_shots) || 12));
    const split = await splitAll({ url, maxShots, withDescribe: args.describe !== false }, work);
    const { cuts, cast, durationSec, width, height, credits, note } = split;
    const frames = split.frames.map(({ mediaUrl }, shot) => ({
      start: cuts[shot - 1] ?? 0,
      end: cuts[shot] ?? durationSec,
      mediaUrl,
    }));
    const plan = args.build_group !== false && {
      source_id: node.id,
      source_title: node.title || "拆解视频",
      cuts,
      cast,
      durationSec,
      frames: frames.map((frame) => ({ ...frame, width, height })),
    };
    const built = plan && (await hand.call("canvas_apply_split_plan", plan, { timeoutMs: PLAN_MS }));
    const group_id = (built && built.ok && (built.node_id || asText(built.data?.group_id))) || "";
    const { shot_node_ids, frame_node_ids, reused } = (group_id && built && built.data) || {};
    return {
      ok: true,
      ...(group_id && { node_id: group_id }),
      credits,
      data: {
        group_id,
        source_node_id: node.id,
        shotCount: frames.length,
        cuts,
        cast,
        frames,
        ...(group_id && { shot_node_ids, frame_node_ids }),
        ...(!!reused && { reused }),
        ...(note && { note }),
        ...(built && !group_id && { warning: `分镜编组没有建成：${built.error || "画布没有回应"}` }),
      },
    };
  });

  return { stitchClips, whiteModel, splitStoryboard };
}
