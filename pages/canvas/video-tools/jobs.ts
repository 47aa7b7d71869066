import type { KelvoDesktop } from "../../../common/channels";
import type { Envelope } from "../../../common/channels/define";
import type { FilmRequest } from "../../../common/channels/video-tools";
import { cutTo, failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import { friendlyMessage } from "../../friendly-message";
import { storeMedia } from "../../store-media";
import { type Canvas, extend } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { CanvasNode } from "../core/types";

export type VideoBridge = KelvoDesktop["videoTools"];

export interface VideoToolJob<Made> {
  /** In messages: "比例裁剪" runs as "比例裁剪中…". */
  label: string;
  /** Where that reads badly. */
  busy?: string;
  work(bridge: VideoBridge, film: FilmRequest): Promise<Envelope<Made>>;
  /** Puts what was made on the canvas, and says so; new nodes are an undo step. */
  land(source: CanvasNode, made: Made): { nodes: CanvasNode[]; done: string };
  /** Hears what the user is told when it fails; not of a stop. */
  failed?(message: string): void;
}

declare module "../core/canvas" {
  interface Canvas {
    /** An address under which the main process can read a node's film; one that only the page has is stored first. */
    videoLocalUrl(node: CanvasNode): Promise<string>;
    /**
     * Has the main process work on a film. The result lands beside it, in the project where it was asked for. Answers
     * what was made; nothing when that failed, was refused or stopped, which the user has been told.
     */
    runVideoToolJob<Made>(node: CanvasNode, job: VideoToolJob<Made>): Promise<Made | undefined>;
    /** Adds what was made from a film: beside it, at its own size, and knowing where it comes from. */
    addMadeFromVideo(
      type: "image" | "video" | "audio",
      source: CanvasNode,
      made: { mediaUrl: string; width?: number; height?: number },
      fields: Partial<CanvasNode>,
      longestSide?: number,
    ): CanvasNode;
  }
}

/** The first words of a film's title, for the titles of what is made from it. The mark of a tool is not cut in two. */
export function shortTitle({ title, derivedFrom }: Partial<CanvasNode>, length = 18): string {
  const whole = title || "视频";
  const mark = derivedFrom ? whole.lastIndexOf(" · ") : -1;
  return cutTo(whole, mark > 0 && mark < length && whole.length > length ? mark : length);
}

export function installVideoJobs(canvas: Canvas) {
  const { state } = canvas;
  const listeners = new Map<string, (share?: number, stage?: string) => void>();
  let isListening = false;

  function listen(bridge: VideoBridge) {
    if (isListening) return;
    isListening = true;
    bridge.onProgress(({ jobId, share }) => listeners.get(jobId)?.(share));
    bridge.onReversePromptProgress(({ jobId, percent, stage }) => listeners.get(jobId)?.(percent, stage));
  }

  async function videoLocalUrl({ id, src = "" }: CanvasNode): Promise<string> {
    if (!/^blob:/i.test(src)) return src;
    if (!canvas.bridge?.media) throw new Error("当前环境无法保存本地素材");
    const project = canvas.projectMark();
    const content = await (await fetch(src)).blob();
    const file = { prefix: "video", ext: ".mp4", otherwise: "素材落盘失败" };
    const stored = await storeMedia(canvas, content, file);
    await canvas.landIn(project, "video-tool", () => {
      const node = canvas.nodeById(id);
      if (node?.src === src) canvas.aboutMedium(node, () => void (node.src = stored));
    });
    return stored;
  }

  const addMadeFromVideo: Canvas["addMadeFromVideo"] = (type, source, made, fields, longestSide) => {
    const { width, height } = canvas.kinds.get(type);
    const box = { width, height } as CanvasNode;
    if (type !== "audio") canvas.setMediaNodeDisplaySize(box, made.width ?? 0, made.height ?? 0, longestSide);
    const node = canvas.addNode(type, {
      ...box,
      ...canvas.derivedPlacement(source, box.width, box.height),
      status: "ready",
      src: made.mediaUrl,
      derivedFrom: source.id,
      within: true,
      ...fields,
    }) as CanvasNode;
    // An input it is not: made anew, the result would be paid for by the original's length.
    const edge = { id: `edge-${timeMark()}-${node.id}`, from: source.id, to: node.id, lineage: true };
    // A white model is a film of its own.
    const isJoined = fields.derivedKind !== "whitemodel" && canvas.nodeById(source.id);
    if (isJoined) state.edges.push(edge);
    return node;
  };

  /** Whoever has turned to something else meanwhile is left alone. */
  function show({ id }: CanvasNode, nodes: CanvasNode[]) {
    const isWaiting = state.selected.size === 1 && state.selected.has(id) && !state.imageTool;
    if (canvas.page.backgroundToolContext || !isWaiting || canvas.handsOn() || nodes.length === 0) return;
    state.selected = new Set(nodes.map((node) => node.id));
    canvas.revealNode(nodes[0]);
  }

  async function runVideoToolJob<Made>(
    node: CanvasNode,
    { label, work, land, failed, busy: doing = `${label}中…` }: VideoToolJob<Made>,
  ) {
    const bridge = canvas.bridge?.videoTools;
    if (!bridge) {
      canvas.toast("视频工具需要在桌面版里使用", "alert");
      return undefined;
    }
    listen(bridge);
    const jobId = `film-${timeMark()}-${Math.random().toString(36).slice(2, 8)}`;
    let isStopped = false;
    const busy = canvas.beginVideoBusy(node, doing, () => {
      isStopped = true;
      busy?.tell(undefined, "正在停止…");
      void bridge.cancel({ jobId });
    });
    if (!busy) {
      canvas.toast("这条视频还有任务在跑，等它结束再点", "alert");
      return undefined;
    }
    const project = canvas.projectMark();
    listeners.set(jobId, (share, stage) => !isStopped && busy.tell(share, stage));
    canvas.closeImageToolPanel();
    try {
      const url = await videoLocalUrl(node);
      if (isStopped) throw { code: "CANCELLED" };
      const made = await dataOf(work(bridge, { url, jobId }), `${label}失败`);
      busy.end();
      await canvas.landIn(project, "video-tool", () => {
        const before = canvas.takeSnapshot();
        // The source may be gone by now; its place and name are not.
        const { nodes, done } = land(canvas.heldNode(node.id) ?? node, made);
        if (nodes.length > 0) canvas.pushHistory(before);
        show(node, nodes);
        canvas.toast(done);
      });
      return made;
    } catch (error) {
      if (failureOf(error).code === "CANCELLED") canvas.toast(`已停止${label}`);
      else {
        canvas.toast(friendlyMessage(error), "alert");
        failed?.(friendlyMessage(error));
      }
      return undefined;
    } finally {
      listeners.delete(jobId);
      busy.end();
    }
  }

  extend(canvas, { videoLocalUrl, addMadeFromVideo, runVideoToolJob });
}
