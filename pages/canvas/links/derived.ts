/*
 * New nodes are made here from a link's film: its sound as an audio node, or a stretch of it as a
 * silent video node. Both jobs go through `derive`, which marks the link as busy in the shared
 * linkWork, waits for the material, then adds the node and an edge from the link. The sound comes
 * from the bridge's video tools, or is decoded in the page where there are none. A stretch is
 * recorded in the page while an unseen player runs through it.
 */
import { SEPARATED_SOUND } from "../../../common/records/node-view";
import { cutTo, failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import { mediaEvent, readableOrigin, releaseMedia } from "../../media-elements";
import { encodeWav } from "../../sound/wav";
import { storeMedia } from "../../store-media";
import { type Canvas, extend } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";
import { ensureLinkNode } from "./link-node";
import type { LinkWork } from "./resolve";
import { SHORTEST, trimRange } from "./trim-panel";

interface SoundTrack {
  mediaUrl: string;
  durationSec: number;
}

/**
 * The order is the preference: the first format the recorder supports wins. If none does,
 * recorderType answers "" and the trim is refused before any work starts.
 */
const FORMATS = [
  "video/mp4;codecs=avc1",
  "video/webm;codecs=vp9",
  "video/webm;codecs=vp8",
  "video/webm",
  "video/mp4",
];
const FRAME_RATE = 30;
const BITS_PER_SECOND = 6_000_000;
const LOAD_MS = 15_000;
const SEEK_MS = 10_000;

const recorderType = () =>
  typeof MediaRecorder === "undefined"
    ? ""
    : (FORMATS.find((format) => MediaRecorder.isTypeSupported(format)) ?? "");

/** Plays a part of a film where nobody sees it, and records what it shows. */
async function recordPart(canvas: Canvas, src: string, start: number, end: number, mimeType: string) {
  const player = document.createElement("video");
  Object.assign(player, { muted: true, playsInline: true, preload: "auto" });
  // This must come before `src`, which starts the request: a film from another origin that was
  // loaded without permission cannot be captured.
  player.crossOrigin = readableOrigin(src);
  try {
    // The wait begins before `src` is set, so the event cannot be missed. If it fails, an error on
    // the player means an unplayable film, otherwise the time ran out.
    const loaded = mediaEvent(player, "loadedmetadata", LOAD_MS);
    player.src = canvas.mediaAddress(src);
    if (!(await loaded)) throw new Error(player.error ? "视频无法播放，不能裁剪" : "视频加载超时");
    const sought = mediaEvent(player, "seeked", SEEK_MS);
    player.currentTime = start;
    if (!(await sought)) throw new Error("视频无法播放，不能裁剪");

    const { captureStream } = player as { captureStream?: (rate: number) => MediaStream };
    if (!captureStream) throw new Error("当前环境不支持 captureStream");
    const stream = captureStream.call(player, FRAME_RATE);
    // The clip carries the picture only; the codecs named in FORMATS are all picture codecs.
    for (const track of stream.getAudioTracks()) stream.removeTrack(track);
    const recorder = new MediaRecorder(stream, { mimeType, videoBitsPerSecond: BITS_PER_SECOND });
    const chunks: Blob[] = [];
    recorder.ondataavailable = ({ data }) => data.size > 0 && chunks.push(data);
    const stopped = new Promise((resolve) => recorder.addEventListener("stop", resolve, { once: true }));
    // Recording starts before playback, so the beginning of the part is not lost. Data then
    // arrives in slices of about 200 ms.
    recorder.start(200);
    await player.play();
    // Recording runs at playing speed: a part of ten seconds takes about ten seconds.
    await playUntil(player, end);
    recorder.stop();
    // The recorder hands over its last data before it fires "stop", so `chunks` is complete only
    // after this wait.
    await stopped;
    for (const track of stream.getTracks()) track.stop();
    return new Blob(chunks, { type: mimeType.split(";")[0] });
  } finally {
    releaseMedia(player);
  }
}

/** A hidden page draws no frames, so the clock and the player's own news count too. */
function playUntil(player: HTMLVideoElement, end: number): Promise<void> {
  return new Promise((resolve) => {
    const check = () => {
      // Playback counts as done 0.05 s early, to make up for the gaps between checks: with an end
      // of 12.5 it stops from 12.45 on. The film's own end or an error also ends the wait, which
      // could otherwise last forever.
      if (player.currentTime < end - 0.05 && !player.ended && !player.error) return;
      clearInterval(timer);
      player.pause();
      resolve();
    };
    // `check` uses this constant, but first runs from a tick or an event, when it is already set.
    // Later calls through the remaining listeners change nothing.
    const timer = setInterval(check, 20);
    player.addEventListener("timeupdate", check);
    player.addEventListener("ended", check);
    player.addEventListener("error", check);
  });
}

/** New material from a link's film; the film itself stays as it is. */
export function installDerivedMedia(canvas: Canvas) {
  const { state } = canvas;

  /** Holds the whole film in memory, so it serves only where the main process cannot. */
  async function decodeAudioInPage({ src }: CanvasNode): Promise<SoundTrack> {
    if (!canvas.bridge?.media) throw new Error("当前环境无法保存本地素材");
    const response = await fetch(canvas.mediaAddress(src), { credentials: "include" });
    if (!response.ok) throw new Error(`读取视频失败（HTTP ${response.status}）`);
    if (typeof AudioContext === "undefined") throw new Error("当前环境不支持音频解码");
    const decoder = new AudioContext();
    try {
      const sound = await decoder.decodeAudioData(await response.arrayBuffer()).catch(() => {
        throw new Error("这个视频没有可解码的音轨");
      });
      const file = new Blob([encodeWav(sound) as BlobPart], { type: "audio/wav" });
      const mediaUrl = await storeMedia(canvas, file, {
        prefix: "audio",
        ext: ".wav",
        otherwise: "保存音频失败",
      });
      return { mediaUrl, durationSec: Math.round(sound.duration) };
    } finally {
      // Browsers hold audio resources for each open context, so it is closed after a failure as
      // well. Nothing needs to wait for that.
      void decoder.close();
    }
  }

  /** The sound of a node's film as a media file; fails in words for the user. */
  async function extractAudioAsset(node: CanvasNode): Promise<SoundTrack> {
    const tools = canvas.bridge?.videoTools;
    // The page steps in only where the tools are absent. When they are there and fail, their error
    // goes to the user, with the hint after the message if there is one.
    if (!tools) return decodeAudioInPage(node);
    try {
      const sound = await dataOf(tools.audio({ url: node.src ?? "", quality: "media" }), "分离音频失败");
      return { mediaUrl: sound.mediaUrl, durationSec: Math.round(sound.durationSec || 0) };
    } catch (error) {
      throw new Error(
        [failureOf(error).message || "分离音频失败", failureOf(error).hint].filter(Boolean).join("："),
      );
    }
  }

  /** One job a link; what it makes lands beside the card, wherever that stands by then. */
  async function derive(
    { id }: CanvasNode,
    kind: LinkWork["kind"],
    failure: string,
    make: () => Promise<(link: CanvasNode) => { type: string; fields: Partial<CanvasNode>; done: string }>,
  ) {
    // Both kinds of work share this lock, so a trim asked for during a separation is ignored.
    // Nothing is awaited between this check and the mark below, so two quick clicks cannot both
    // get through.
    if (inner(canvas).linkWork.has(id)) return;
    const owner = canvas.projectMark();
    inner(canvas).linkWork.set(id, { kind });
    canvas.renderAll();
    try {
      // The slow work is over here, but what comes back is a function: it describes the new node
      // from the link as it is now, so a title changed meanwhile is taken up.
      const describe = await make();
      await canvas.landIn(owner, "link", () => {
        const link = canvas.nodeById(id);
        // With the link gone there is nothing to stand beside or draw an edge from, so no node is
        // made.
        if (!link) return;
        const { type, fields, done } = describe(ensureLinkNode(link));
        canvas.pushHistory();
        const made = canvas.addNode(type, { status: "ready", ...fields, within: true }) as CanvasNode;
        canvas.placeDerivedNode(link, made);
        state.edges.push({ id: `edge-${timeMark()}`, from: id, to: made.id });
        // A selected node's card would open over the link.
        state.selected = new Set();
        canvas.toast(done);
      });
    } catch (error) {
      canvas.toast(failureOf(error).message || failure, "alert");
    } finally {
      // This must also happen after a failure, or the link would refuse every later job.
      inner(canvas).linkWork.delete(id);
      canvas.renderAll();
    }
  }

  const nameOf = ({ linkTitle, title }: CanvasNode, length: number, otherwise: string) =>
    cutTo(String(linkTitle || title || otherwise), length);

  async function extractLinkAudio(node: CanvasNode) {
    if (!node.src) return;
    await derive(node, "audio", "分离音频失败", async () => {
      const { mediaUrl: src, durationSec } = await extractAudioAsset(node);
      return (link) => {
        const title = `${nameOf(link, 20, "视频")} · 音轨`;
        return {
          type: "audio",
          fields: { title, src, durationSec, model: SEPARATED_SOUND },
          done: "已分离音频并生成音频节点",
        };
      };
    });
  }

  function openLinkTrim(node: CanvasNode) {
    const link = ensureLinkNode(node);
    // Each opening starts over with the whole film. An unknown or unreadable length gives 0 to 0,
    // which is too short to apply.
    link.trim = { open: true, start: 0, end: Number(link.durationSec) || 0 };
    canvas.renderAll();
  }

  function closeLinkTrim(node: CanvasNode) {
    ensureLinkNode(node).trim.open = false;
    canvas.renderAll();
  }

  async function applyLinkTrim(node: CanvasNode) {
    const { src } = node;
    if (!src || !canvas.bridge) return;
    // The range is read once, before the work begins, so moving the handles during recording
    // changes neither the clip nor its title.
    const { start, end, length } = trimRange(ensureLinkNode(node));
    // Written as a negation so that NaN is refused as well; `length < SHORTEST` would let it
    // through.
    if (!(length >= SHORTEST)) {
      canvas.toast("裁剪区间至少 0.5 秒", "alert");
      return;
    }
    const mimeType = recorderType();
    if (!mimeType) {
      canvas.toast("当前环境不支持视频录制", "alert");
      return;
    }
    await derive(node, "trim", "裁剪失败", async () => {
      const clip = await recordPart(canvas, src, start, end, mimeType);
      // A recorder that delivered no data still yields a Blob, just an empty one; it is stopped
      // here, before it is stored.
      if (clip.size === 0) throw new Error("录制结果为空");
      const ext = mimeType.includes("mp4") ? ".mp4" : ".webm";
      const saved = await storeMedia(canvas, clip, { prefix: "clip", ext, otherwise: "保存裁剪结果失败" });
      return (link) => {
        ensureLinkNode(link).trim.open = false;
        const title = `${nameOf(link, 18, "片段")} · ${length.toFixed(1)}s`;
        // Rounded to tenths to go with the title: a length of 3.27 gives 3.3 here and "3.3s"
        // there.
        const durationSec = Math.round(length * 10) / 10;
        return {
          type: "video",
          fields: { title, src: saved, mediaKind: "video", durationSec },
          done: `已生成 ${length.toFixed(1)} 秒片段`,
        };
      };
    });
  }

  extend(inner(canvas), { extractLinkAudio, openLinkTrim, closeLinkTrim, applyLinkTrim });
}
