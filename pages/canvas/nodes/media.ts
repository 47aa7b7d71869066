/*
 * Registers the image, video and audio kinds and adds derivedAudioSourceLabel to the canvas.
 * Images and videos share one body, which draws the media with its badges or, without a usable
 * file, a placeholder. Sounds get a player whose caption tells where they came from, judged by
 * model, marks, file name and title. Missing pictures are marked by listeners on the node
 * container, apart from the drawing.
 */
import { KELVO_DEFAULT_VIDEO_MODEL } from "../../../common/models/catalogue";
import { SEPARATED_SOUND } from "../../../common/records/node-view";
import { longformClock } from "../../../common/seconds";
import { html, icon } from "../../html";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";

declare module "../core/canvas" {
  interface Canvas {
    /** Names a sound that was taken out of a video; empty for any other. */
    derivedAudioSourceLabel(node: CanvasNode): string;
  }
}

const DERIVED_LABELS = ["视频原声切片", SEPARATED_SOUND, "第 1 段原生音色"];

/**
 * The tests run from the surest sign to the weakest, and the first match decides. A model that
 * already is a label wins over the marks, and longfilmVoiceAnchor rules out any guess from names.
 * For example, a src ending in /voice-a1.wav gives 视频原声切片 whatever its title.
 */
function derivedAudioSourceLabel(node: CanvasNode): string {
  if (node.type !== "audio") return "";
  const model = (node.model ?? "").trim();
  const title = node.title ?? "";
  const src = node.src ?? "";
  if (DERIVED_LABELS.includes(model)) return model;
  if (node.longfilmVoiceAnchor) return "";
  if (node.plevikVoice) return "第 1 段原生音色";
  if (/(?:^|\/)voice-[\w-]+\.wav(?:\?|$)/i.test(src) || /^角色音色\s*·/.test(title)) return "视频原声切片";
  if (/^音色样本\s*·/.test(title)) return "第 1 段原生音色";
  // Both signs are needed here: audio-7.m4a counts with the title "海 · 音轨", but not with "海"
  // alone.
  if (/(?:^|\/)audio-[\w-]+\.(?:m4a|wav)(?:\?|$)/i.test(src) && /·\s*音轨$/.test(title))
    return SEPARATED_SOUND;
  return "";
}

/** Speech that was made here, not a sound that came as a file. */
export const isGeneratedSpeech = ({ type, taskId, remotePollUrl }: CanvasNode) =>
  type === "audio" && Boolean(taskId || remotePollUrl);

export function installMediaNodes(canvas: Canvas) {
  const placeholder = (node: CanvasNode) => {
    const waiting = node.split ? html`<span>等待出片</span>` : "";
    return html`<div class="node-body node-placeholder">${icon(canvas.kinds.get(node.type).icon)}${waiting}</div>`;
  };

  function mediaView(node: CanvasNode) {
    // The address goes into data-source, not src, so this markup by itself loads no file.
    const source = html`data-source="${node.src}"`;
    const media = canvas.isVideoSource(node)
      ? html`<video ${source} data-poster="${node.poster}" muted playsinline preload="metadata"></video>`
      : html`<img ${source} alt="${node.title}" draggable="false" />`;
    const badges = [
      canvas.isVideoSource(node) && node.durationSec
        ? html`<span class="badge">${longformClock(node.durationSec)}</span>`
        : "",
      ...canvas.hooks.mediaBadge.askAll(node),
      node.approximate ? html`<span class="badge" title="用通用图生图近似生成">近似</span>` : "",
      node.resultDemo ? html`<span class="badge">演示结果</span>` : "",
    ];
    return html`<div class="node-body node-media${node.reveal ? " is-revealing" : ""}">${media}<div class="node-badges">${badges}</div></div>`;
  }

  const visual = (node: CanvasNode) =>
    node.src && node.status !== "empty" ? mediaView(node) : placeholder(node);

  /** Its file was moved or deleted. Neither event bubbles. */
  const markMissing = (event: Event) => {
    // A later successful load takes the mark away again, since toggle gets false for any event but
    // error.
    const picture = event.target as Element;
    if (picture.matches("img[data-source]"))
      picture.parentElement?.classList.toggle("is-missing", event.type === "error");
  };
  // Capturing on the container also covers cards that are drawn later, without a listener on each
  // picture.
  for (const type of ["error", "load"])
    canvas.element("canvasNodes").addEventListener(type, markMissing, true);

  canvas.kinds.add({
    type: "image",
    title: "图片",
    width: 300,
    height: 323,
    word: "图片",
    icon: "image",
    menu: { order: 3 },
    byAgents: true,
    body: visual,
  });
  canvas.kinds.add({
    type: "video",
    title: "视频",
    width: 350,
    height: 220,
    word: "视频",
    icon: "video",
    menu: { order: 4, note: "质量版" },
    byAgents: true,
    body: visual,
    prepare(node) {
      // A chosen model or an existing file is left alone; the default is for a blank video.
      if (node.modelId || node.src) return;
      node.modelId = KELVO_DEFAULT_VIDEO_MODEL;
      const known = canvas.modelListFor("video").find((model) => model.id === node.modelId);
      // The fixed name stands in when the model list does not hold the default id.
      node.model = known?.displayName ?? "极速版 Flex";
    },
  });
  canvas.kinds.add({
    type: "audio",
    title: "音频",
    width: 320,
    height: 130,
    word: "音频",
    icon: "audio",
    menu: { order: 5 },
    byAgents: true,
    // Drawing writes to the node: a recognised sound gets its label as its model, so the next call
    // finds it in DERIVED_LABELS.
    body(node) {
      if (!node.src || node.status === "empty") return placeholder(node);
      // The label counts as the sound's model from now on, wherever its model is named.
      node.model = derivedAudioSourceLabel(node) || node.model;
      // The card writes its defaults into a sound for which it is opened; they have not made it.
      const made = isGeneratedSpeech(node) ? node.model || node.modelId || "AI 音频" : "音频";
      // A sound with a taskId but no model or modelId reads "AI 音频"; one with neither label nor
      // task reads "音频".
      const caption = derivedAudioSourceLabel(node) || made;
      return html`<div class="node-body node-audio"><audio src="${canvas.mediaAddress(node.src)}" controls preload="metadata"></audio><span>${caption}</span></div>`;
    },
  });
  extend(canvas, { derivedAudioSourceLabel });
}
