/*
 * Adds four toolbar tools that take something out of a film: the picture shown now, a sheet of
 * pictures at even steps, the sound track, and clips of speech. Each hands
 * `canvas.runVideoToolJob` a `work` step, which asks the bridge, and a `land` step, which turns
 * the bridge's answer into new nodes through `addMadeFromVideo`. `land` returns those nodes
 * together with the text that tells the user what was made. The voices tool alone checks model
 * access and quota before its job starts.
 */
import { SEPARATED_SOUND } from "../../../common/records/node-view";
import { html } from "../../html";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { hasModelAccess } from "../generation/access";
import { shortTitle } from "./jobs";

/** Larger than other pictures, since it holds many. */
const SHEET_SIDE = 560;

/** Parts of a film that stand for themselves: pictures, sound, voices. */
export function installPieceTools(canvas: Canvas) {
  /** What the user sees is what is captured. */
  const shownTime = ({ id }: CanvasNode) => canvas.nodeElement(id)?.querySelector("video")?.currentTime || 0;

  const captureVideoFrame = (node: CanvasNode) => {
    // Read before the job starts, so a film that plays on meanwhile does not shift the moment
    // asked for.
    const time = shownTime(node);
    return canvas.runVideoToolJob(node, {
      label: "截帧",
      work: (bridge, film) => bridge.frame({ ...film, time }),
      land(source, made) {
        // Taken from the bridge's answer and not from the time asked for; 3.14 reads `3.1s`.
        const at = `${made.time.toFixed(1)}s`;
        const { mediaWidth, mediaHeight } = source;
        // The film's own width and height come after the spread, so they replace any size that
        // `made` carries.
        const size = { ...made, width: mediaWidth, height: mediaHeight };
        const title = `${shortTitle(source)} · ${at}`;
        const frame = canvas.addMadeFromVideo("image", source, size, { title });
        return { nodes: [frame], done: `已截取 ${at} 画面` };
      },
    });
  };

  const captureSecondFrames = (node: CanvasNode) =>
    canvas.runVideoToolJob(node, {
      label: "逐秒抽帧",
      work: (bridge, film) => bridge.secondFrames({ ...film, intervalSec: 1 }),
      land(source, sheet) {
        const { frames, cols, rows, intervalSec, stepAdjusted } = sheet;
        // When the step was adjusted, the title names the interval from the answer: an
        // `intervalSec` of 3 gives `每3秒抽帧`.
        const step = stepAdjusted ? `每${intervalSec}秒抽帧` : "逐秒抽帧";
        const title = `${shortTitle(source, 16)} · ${step} ${rows}×${cols}`;
        // This `node` is the new sheet and hides the outer parameter; within `land` the film is
        // `source`.
        const node = canvas.addMadeFromVideo("image", source, sheet, { title }, SHEET_SIDE);
        const done = stepAdjusted
          ? `视频较长，已按每 ${intervalSec} 秒 1 帧抽取 ${frames} 帧（${rows}×${cols}）`
          : `已逐秒抽取 ${frames} 帧（${rows}×${cols} 拼图）`;
        return { nodes: [node], done };
      },
    });

  const separateAudio = (node: CanvasNode) =>
    canvas.runVideoToolJob(node, {
      label: "分离音频",
      work: (bridge, film) => bridge.audio({ ...film, quality: "media" }),
      land(source, made) {
        const { durationSec } = made;
        const fields = { title: `${shortTitle(source, 20)} · 音轨`, durationSec, model: SEPARATED_SOUND };
        const track = canvas.addMadeFromVideo("audio", source, made, fields);
        return { nodes: [track], done: "已分离音频并生成音频节点" };
      },
    });

  async function extractDialogueVoicesFromVideo(node: CanvasNode) {
    // Access comes first, so no quota is asked for without it. A refusal of either ends here,
    // before any job begins.
    if (!(await hasModelAccess(canvas)) || !(await canvas.ui.requireQuota("tokens"))) return;
    await canvas.runVideoToolJob(node, {
      label: "提取角色音色",
      busy: "识别对白音色…",
      work: (bridge, film) => bridge.extractVoices(film),
      land(source, { clips }) {
        // Throwing keeps an empty answer from being reported as a success with 0 clips.
        if (clips.length === 0) throw new Error("这段视频没有识别到对白切片");
        const nodes = clips.map((clip) => {
          const title = clip.label ? `角色音色 · ${clip.label}` : "原声切片";
          // The words spoken in the clip become the prompt of its audio node.
          const { durationSec, text: prompt } = clip;
          const fields = { title, durationSec, prompt, model: "视频原声切片" };
          return canvas.addMadeFromVideo("audio", source, clip, fields);
        });
        return { nodes, done: `已从视频提取 ${nodes.length} 段 .wav 角色参考音` };
      },
    });
  }

  canvas.toolbarTools.add(
    {
      id: "frame",
      label: "截帧",
      desc: "把当前画面存成一张图片",
      icon: "camera",
      on: "film",
      place: "bar",
      order: 10,
      send: captureVideoFrame,
    },
    {
      id: "audio",
      label: "分离音频",
      desc: "把声音单独取出来",
      icon: "music",
      on: "film",
      place: "bar",
      order: 40,
      send: separateAudio,
    },
    {
      id: "sec-frames",
      label: "逐秒抽帧",
      desc: "每秒一帧，拼成一张图",
      icon: "grid",
      on: "film",
      place: "bar",
      order: 50,
      send: captureSecondFrames,
    },
    {
      id: "voices",
      label: "角色音色",
      desc: "听出对白，截取每个人的声音",
      icon: "mic",
      on: "film",
      place: "more",
      order: 30,
      panel: {
        body: () =>
          html`<p class="tool-hint">听出片里的对白，最多为三位角色各截一段原声，以后配音时可作参考。</p>`,
        send: { label: "开始提取" },
      },
      price: () => "按转写用量扣文本额度",
      send: extractDialogueVoicesFromVideo,
    },
  );
}
