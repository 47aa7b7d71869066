/*
 * Carries out the agent's work on films that lie on the canvas: measuring, taking frames and
 * sound, editing and transcribing. An operation looks its node up through the hand, passes the
 * address to the video tools with a progress label, and has the outcome placed as a new node.
 * Files go through land, which other media tools can use too. Where one call makes several files,
 * each lands by itself and severalLanded sums them up, so that one failure does not hide the rest.
 * Probing places nothing, but writes what it measured back to a video node.
 */
import { fieldsOf, isRecord, listOf, reasonOf, trimmedText } from "../../../common/values";
import type { ToolResult } from "../../base/tools/record";
import type { VideoTools } from "../../video";
import { type Hand, type MediaNode, titled, withHand } from "../hand";
import type { BuiltInArgs } from "../tools/declared";

export interface Made {
  mediaUrl: string;
  name: string;
  bytes: number;
  durationSec?: number;
  width?: number;
  height?: number;
}

/**
 * Times beyond this number are dropped without an error: of 15 asked for, the first 12 are taken.
 */
const MAX_FRAMES = 12;
/**
 * Short names for the corners of a watermark. A position that is not listed goes to the tool as it
 * was given.
 */
const PLACES: Record<string, string> = {
  tl: "top-left",
  tr: "top-right",
  bl: "bottom-left",
  br: "bottom-right",
};

const REVIEW = "逐个对照候选时间前后的原片画面，确认切镜并排除快速动作、运镜或闪光造成的误报。";

/**
 * An unknown duration is told as 0, while an unknown size is left out. Height is told only along
 * with a width.
 */
export const told = ({ mediaUrl, name, bytes, durationSec = 0, width, height }: Made) => ({
  mediaUrl,
  name,
  bytes,
  durationSec,
  ...(width && { width, height }),
});

/** Puts a finished file on the canvas, beside what it was made from. A film of several remembers them all. */
export async function land(
  hand: Hand,
  kind: string,
  title: string,
  made: Made,
  from?: string,
  joinedFrom?: string[],
) {
  const { mediaUrl: src, durationSec, width, height } = made;
  // Half a size is no size: both sides must be known and above zero, or the node gets neither.
  const size = width && height ? { width, height } : {};
  // Unlike in the answer to the model, an unknown duration is left out here, so the node does not
  // claim to last 0 seconds.
  const facts = {
    ...(durationSec && { durationSec }),
    ...size,
    ...(from && { derivedFrom: from }),
    joinedFrom,
  };
  // The speech check for joined films reads fields of these names: it goes by joinedFrom first,
  // and otherwise does not count an imported film as wordless.
  const node_id = await hand.place({ kind, title, src, status: "ready", imported: true, ...facts });
  return { ok: true, node_id, data: { node_id, title, ...told(made) } };
}

interface Landed {
  node_id: string;
  /** Why no node shows it. */
  failure?: unknown;
}

/**
 * Turns a failure into a value, so that a loop over several files goes on to the next one. An
 * empty node_id marks the file that has no node.
 */
const tryToLand = (...result: Parameters<typeof land>): Promise<Landed> =>
  land(...result).catch((failure: unknown) => ({ node_id: "", failure }));

/** Whatever stands on the canvas is told of, or the model would have it made again because of the one that does not. */
function severalLanded(landed: Landed[], data: object): ToolResult {
  // An empty id becomes an empty list, which flatMap drops, so only nodes that exist are counted.
  const node_ids = landed.flatMap(({ node_id }) => node_id || []);
  const lost = landed.find(({ failure }) => failure);
  // The call fails as a whole only when nothing landed. With two of three files placed it succeeds
  // and carries the first failure as a warning.
  if (lost && node_ids.length === 0) throw lost.failure;
  const warning = lost && { warning: reasonOf(lost.failure) };
  return { ok: true, node_id: node_ids[0], node_ids, data: { node_ids, ...data, ...warning } };
}

/** A share of one, or percent. */
const share = (value: unknown) => {
  const number = Number(value) || 0;
  // Anything beyond 1.001 either way is read as percent: 50 gives 0.5, -30 gives -0.3 and 250 is
  // held at 1. A plain 1 is the full share and not one percent, and the small margin forgives
  // rounding. What is no number gives 0.
  return Math.min(1, Math.max(-1, Math.abs(number) > 1.001 ? number / 100 : number));
};

function ratioPair(text: unknown): [number, number] {
  // Takes a colon, a full-width colon or a slash, with decimals and spaces, so "2.39 : 1" gives
  // 2.39 and 1.
  const match = /^\s*(\d+(?:\.\d+)?)\s*[:/：]\s*(\d+(?:\.\d+)?)\s*$/.exec(trimmedText(text));
  const [width, height] = [Number(match?.[1]), Number(match?.[2])];
  // Without a match both sides are NaN, which fails the comparison just as a zero does; either way
  // the ratio falls back to 9:16.
  return width > 0 && height > 0 ? [width, height] : [9, 16];
}

function transcript(text: string, segments: { start: number; end: number; text: string }[]) {
  const lines = segments.map((one) => `[${one.start.toFixed(1)}s–${one.end.toFixed(1)}s] ${one.text}`);
  // The notice that no speech was heard appears only when both the text and the segments are
  // empty. With segments alone, the timeline follows an empty first line.
  const whole = text || (lines.length > 0 ? "" : "（未识别出清晰语音台词）");
  return [whole, ...(lines.length > 0 ? ["", "--- 时间轴 ---", ...lines] : [])].join("\n");
}

/** What the agent does with films that lie on the canvas; every result is a new node, and no original changes. */
export function createFilmOps(tools: VideoTools) {
  const probe = withHand("video_probe", "探测视频信息失败", async (args, hand) => {
    const node = await hand.medium(args.node_id, ["video", "link", "audio"]);
    // The name is taken out so that it does not reach the answer with the other facts.
    const { name: _, ...facts } = await tools.probe({ url: node.address });
    const { durationSec, width, height } = facts;
    if (node.type === "video" && (durationSec || width)) {
      // Only measured values are patched, so a zero cannot overwrite what the node already knows.
      const known = { ...(durationSec && { durationSec }), ...(width && { width, height }) };
      await hand.call("canvas_patch_node", { id: node.id, ...known });
    }
    // A sound has no pictures to scan, so the scan options are ignored for it.
    const shots = node.type === "audio" ? {} : await shotsOf(node, args, hand);
    return { ok: true, node_id: node.id, data: { node_id: node.id, ...facts, ...shots } };
  });

  async function shotsOf({ address: url }: MediaNode, args: BuiltInArgs<"video_probe">, hand: Hand) {
    // Detail asks for a scan by itself, also when scan_shots is not set.
    const detail = args.scan_detail === true;
    if (!detail && !args.scan_shots) return {};
    // Kept between 2 and 24: 50 becomes 24 and 1 becomes 2, while 0 or a missing value becomes 12.
    const maxShots = Math.min(24, Math.max(2, Number(args.max_shots) || 12));
    const {
      cuts,
      cutCandidates,
      strategy: cutStrategy,
    } = await tools.scanShots({ url, maxShots, detail }, hand.work("正在找镜头切换点"));
    // A detailed scan returns candidates with the instruction to check them against the picture; a
    // plain one returns its cuts as settled.
    return detail ? { cutCandidates, cutStrategy, cutReview: REVIEW } : { cuts, cutStrategy };
  }

  const extractFrame = withHand("video_extract_frame", "视频截帧失败", async (args, hand) => {
    const node = await hand.medium(args.node_id);
    // A list of times wins over a single time, and an empty list counts as none. Without either,
    // the frame is taken at 0.2 seconds. Negative or unreadable times become 0.
    const times: number[] = (args.times?.length ? args.times : [args.time ?? 0.2])
      .slice(0, MAX_FRAMES)
      .map((time: unknown) => Math.max(0, Number(time) || 0));
    const base = trimmedText(args.title) || node.title || "视频";
    const work = hand.work("正在截取画面");
    const frames: (Landed & { mediaUrl: string; time: number })[] = [];
    for (const [index, wanted] of times.entries()) {
      // The time that the tool reports goes into the title and the answer, and not the one that
      // was asked for.
      const { time, ...frame } = await tools.extractFrame({ url: node.address, time: wanted }, work);
      const name = times.length > 1 ? `帧 ${index + 1} (${time.toFixed(1)}s)` : `截帧 (${time.toFixed(1)}s)`;
      const landed = await tryToLand(hand, "image", titled("", `${base} · ${name}`), frame, node.id);
      frames.push({ ...landed, mediaUrl: frame.mediaUrl, time });
    }
    // Leaves the failure out of the answer. A frame that did not land is still listed with its
    // mediaUrl, under an empty node_id.
    const shown = frames.map(({ node_id, mediaUrl, time }) => ({ node_id, mediaUrl, time }));
    return severalLanded(frames, { source_node_id: node.id, frames: shown });
  });

  const extractAudio = withHand("video_extract_audio", "分离音频失败", async (args, hand) => {
    const node = await hand.medium(args.node_id);
    const work = hand.work("正在分离音轨");
    const made = await tools.extractAudio({ url: node.address, quality: args.quality }, work);
    const landed = await land(
      hand,
      "audio",
      titled(args.title, `${node.title || "视频"} · 提取音频`),
      made,
      node.id,
    );
    return { ...landed, data: { ...landed.data, source_node_id: node.id } };
  });

  type Edit = (args: BuiltInArgs<"video_edit_local">, node: MediaNode, hand: Hand) => Promise<ToolResult>;
  const base = (node: MediaNode) => node.title || "视频";
  // The keys are the action names that a call may give, so a new edit needs no more than an entry
  // here.
  const EDITS: Record<string, Edit> = {
    async watermark({ text, position, size, opacity, title }, node, hand) {
      if (!trimmedText(text)) return { ok: false, error: "添加视频水印需要提供 text 文字内容" };
      const made = await tools.watermark(
        {
          url: node.address,
          text: trimmedText(text),
          position: position && (PLACES[position] ?? position),
          size,
          opacity: Math.abs(share(opacity)),
        },
        hand.work("正在添加水印"),
      );
      return land(hand, "video", titled(title, `${base(node)} · 水印`), made, node.id);
    },
    async color({ brightness, contrast, saturation, title }, node, hand) {
      // Each level ends up between -1 and 1, where 20 means 0.2, and one that was not given is 0.
      const levels = {
        brightness: share(brightness),
        contrast: share(contrast),
        saturation: share(saturation),
      };
      const made = await tools.colorAdjust({ url: node.address, ...levels }, hand.work("正在调色"));
      return land(hand, "video", titled(title, `${base(node)} · 调色`), made, node.id);
    },
    async upscale({ factor, title }, node, hand) {
      // Held between 1.2 and 3: a factor of 4 gives 3, and a missing one gives 2. The answer names
      // the factor that was really used.
      const times = Math.min(3, Math.max(1.2, Number(factor) || 2));
      const made = await tools.upscale({ url: node.address, factor: times }, hand.work("正在放大视频"));
      const landed = await land(hand, "video", titled(title, `${base(node)} · ${times}x放大`), made, node.id);
      return { ...landed, data: { ...landed.data, factor: times } };
    },
    async crop_ratio({ ratio, mode, anchor, short_side, title }, node, hand) {
      const [ratioW, ratioH] = ratioPair(ratio);
      // Any mode but "pad" crops. The ratio is written anew from its numbers, so "16/9" is told
      // and titled as "16:9".
      const wanted = { ratio: `${ratioW}:${ratioH}`, mode: mode === "pad" ? "pad" : "crop" } as const;
      const made = await tools.cropRatio(
        {
          url: node.address,
          ratioW,
          ratioH,
          anchor,
          mode: wanted.mode,
          shortSide: Number(short_side) || 1080,
        },
        hand.work("正在改变画面比例"),
      );
      const landed = await land(
        hand,
        "video",
        titled(title, `${base(node)} · ${wanted.ratio}`),
        made,
        node.id,
      );
      return { ...landed, data: { ...landed.data, ...wanted } };
    },
    async slice({ segments, start, end, title }, node, hand) {
      const listed = listOf(segments).filter(isRecord);
      // A single start or end counts only when there is no usable entry in segments.
      const isOne = listed.length === 0 && (start !== undefined || end !== undefined);
      // Only a start without an end needs the film measured: from 5 in a film of 20 seconds, the
      // slice runs from 5 to 20. An end of 8 alone gives 0 to 8.
      const to = end ?? (isOne ? (await tools.probe({ url: node.address })).durationSec : 0);
      const wanted = isOne ? [{ start: start ?? 0, end: to }] : listed;
      if (wanted.length === 0) return { ok: false, error: "切片需要提供 start/end 或 segments 数组" };
      const request = {
        url: node.address,
        segments: wanted as { start: number; end: number }[],
        label: base(node),
        keepAudio: true,
      };
      const { clips } = await tools.sliceSegments(request, hand.work("正在剪切片段"));
      const landed: Landed[] = [];
      for (const [index, clip] of clips.entries()) {
        // The wished title serves a single clip only; several clips are numbered instead, so that
        // they can be told apart.
        const name =
          clips.length === 1 ? titled(title, `剪辑切片 · ${base(node)}`) : `片段${index + 1} · ${base(node)}`;
        landed.push(await tryToLand(hand, "video", titled("", name), clip, node.id));
      }
      const cut = clips.map((clip) => ({ ...told(clip), start: clip.start, end: clip.end }));
      return severalLanded(landed, { clips: cut });
    },
  };

  const editLocal = withHand("video_edit_local", "视频本地处理失败", async (args, hand) => {
    const node = await hand.medium(args.node_id);
    hand.tell(`正在执行视频本地处理（${args.action}）…`);
    // Looks at own keys only, or an action called "constructor" would find a function that every
    // object inherits.
    const edit = Object.hasOwn(EDITS, args.action) && EDITS[args.action];
    if (!edit) return { ok: false, error: `不支持的视频本地编辑动作：${args.action ?? ""}` };
    const result = await edit(args, node, hand);
    // The edit's own data comes last and would win over the action name. A failed edit is passed
    // on as it is.
    return result.ok ? { ...result, data: { action: args.action, ...fieldsOf(result.data) } } : result;
  });

  /** What has been paid for reaches the canvas also when the run is stopped meanwhile. */
  const transcribe = withHand("video_transcribe", "语音转写失败", async (args, hand, { signal }) => {
    const node = await hand.medium(args.node_id, ["video", "link", "audio"]);
    const work = hand.work("正在听写语音");
    async function listen(): Promise<ToolResult> {
      const seconds = Math.max(0, Number(args.seconds) || 0);
      const heard = await tools.transcribe({ url: node.address, seconds, model: args.model }, work);
      const { credits, transcribedSec, sourceDurationSec, trimmed } = heard;
      const segments = heard.segments.map(({ start, end, text }) => ({ start, end, text: text.trim() }));
      const title = titled(args.title, `${node.title || "媒体"} · 语音转写`);
      const content = transcript(heard.text, segments);
      // Read after the transcription has finished. If the run was stopped by then, the text goes
      // to the canvas even when no node was wanted, since the caller has already had its answer.
      const wanted = args.save_text_node !== false || signal?.aborted;
      // A node that cannot be placed leaves this undefined, and the answer then points to the
      // source node while still carrying the text.
      const text_node_id =
        wanted &&
        (await hand.place({ kind: "text", title, content, derivedFrom: node.id }).catch((error) => {
          // The words themselves are what was paid for.
          hand.tell(`转写已完成，但没能写到画布：${error.message}`);
        }));
      const data = {
        source_node_id: node.id,
        ...(text_node_id && { text_node_id }),
        text: heard.text,
        durationSec: transcribedSec,
        credits,
        ...(trimmed && { note: `只转写了前 ${transcribedSec} 秒，全长 ${sourceDurationSec} 秒` }),
        segments,
      };
      return { ok: true, node_id: text_node_id || node.id, credits: credits ?? 0, data };
    }
    const listening = listen();
    // Settles only on an abort and never rejects, so without one the transcription alone decides
    // the result.
    const stopped = new Promise<ToolResult>((resolve) => {
      const error = "已停止；如果转写已经提交，文字稍后仍会写到画布";
      signal?.addEventListener("abort", () => resolve({ ok: false, error, code: "CANCELLED" }));
    });
    // The race ends the waiting and not the work: after a stop, listen runs on and can still place
    // its node. Should it fail then, the race has already handled that promise, and the error goes
    // nowhere.
    return Promise.race([listening, stopped]);
  });

  return { probe, extractFrame, extractAudio, editLocal, transcribe };
}
