/*
 * Builds, as HTML strings, the two sections of a video node's card that deal with its references:
 * the numbered order of images, sounds and videos, and the row of reference videos with its add
 * button. An empty string means that a section is left out. The markup and installSlots are tied
 * by data attributes: the buttons carry a kind, a key and a step, or the key to remove, and the
 * click controls read these back and pass them on to the canvas or the card.
 */
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../../common/models/catalogue";
import { videoCapsOf } from "../../../../common/models/catalogue-rules";
import {
  videoAudioLimit,
  videoRefKey,
  videoRefLimit,
  videoVideoLimit,
} from "../../../../common/models/references";
import { refVideoIssue } from "../../../../common/models/submit-rules";
import type { ReferenceRecord } from "../../../../common/models/types";
import { escapeHtml, icon } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { cardOf } from "./inner";
import { inlineMediaThumbMarkup, mediaGlyph } from "./prompt-markup";
import { section } from "./sheet";

const isTransfer = (node: CanvasNode) => node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL;

/** The references in the order in which they are sent; models know them by their numbers. */
export function videoSlotMarkup(canvas: Canvas, node: CanvasNode): string {
  const images = canvas.videoImageReferences(node);
  const audios = canvas.videoAudioReferences(node);
  const videos = videoVideoLimit(node) > 0 ? canvas.offeredVideos(node) : [];
  // A lone image has no order to settle, so the section appears from two images on, or as soon as
  // there is a sound or a video. With one image and one sound the list shows just the sound, while
  // the heading still counts the image.
  if (images.length < 2 && audios.length === 0 && videos.length === 0) return "";

  const value = [
    `图 ${images.length}/${videoRefLimit(node)}`,
    videoAudioLimit(node) > 0 ? `音 ${audios.length}/${videoAudioLimit(node)}` : "",
    videoVideoLimit(node) > 0 ? `视频 ${videos.length}/${videoVideoLimit(node)}` : "",
  ];
  // Places count from 1, so it is the ninth image that is labelled as the scene; for the transfer
  // model each image stands for a character to replace.
  const imageRole = (place: number) => (isTransfer(node) ? "替换角色" : place === 9 ? "场景" : "人物");
  const rows = [
    ...slotRows(images.length > 1 ? images : [], videoRefLimit(node), imageRole),
    ...slotRows(audios, videoAudioLimit(node), (place) => `角色 ${place}`),
    ...slotRows(videos, videoVideoLimit(node), () => "参考视频"),
  ];
  return section(
    "出场顺序",
    value.filter(Boolean).join(" · "),
    `<ol class="generation-slots">${rows.join("")}</ol>`,
  );
}

/** What stands behind the model's limit is not sent, until it is moved up. */
function slotRows(references: ReferenceRecord[], limit: number, roleOf: (place: number) => string) {
  // The kind and key together tell the click control which list and which entry to move; a
  // reference without a kind counts as an image.
  const arrow = (reference: ReferenceRecord, step: number, disabled: boolean) => {
    const label = step < 0 ? "往前挪" : "往后挪";
    return `<button type="button" class="icon-button small" data-move-slot="${reference.kind || "image"}" data-move-key="${escapeHtml(videoRefKey(reference))}" data-move-dir="${step}" aria-label="${label}" title="${label}" ${disabled ? "disabled" : ""}>${step < 0 ? "↑" : "↓"}</button>`;
  };
  return references.map((reference, index) => {
    const name = escapeHtml(reference.name || "素材");
    const thumb = inlineMediaThumbMarkup(reference) || mediaGlyph(reference.kind);
    // The index counts from 0 and the number shown from 1: with a limit of 3, the row numbered 4
    // has index 3 and is the first to be marked idle.
    const idle = index < limit ? "" : ' class="is-idle" title="超出这个版本的上限，不会送出"';
    return `<li${idle}><b>${index + 1}</b>${thumb}<span title="${name}">${name}</span><small>${roleOf(index + 1)}</small>${arrow(reference, -1, index === 0)}${arrow(reference, 1, index === references.length - 1)}</li>`;
  });
}

/** The films whose motion the model follows. */
export function videoRefVideoMarkup(canvas: Canvas, node: CanvasNode): string {
  const caps = videoCapsOf(node.modelId);
  const limit = caps?.maxRefVideos ?? 0;
  if (limit === 0) return "";
  const videos = canvas.videoVideoReferences(node);
  const issue = caps?.refVideoWindow ? refVideoIssue(videos[0]) : "";
  const chips = videos.map((video) => {
    // A missing or unreadable duration fails the comparison with 0, so the name then stands
    // without seconds; 4.6 is shown as 5s.
    const seconds = Number(video.durationSec) > 0 ? ` ${Math.round(Number(video.durationSec))}s` : "";
    const name = `${escapeHtml(video.name || "参考视频")}${seconds}`;
    return `<span class="chip${issue ? " is-invalid" : ""}" title="${name}">${icon("video")}<span>${name}</span><button type="button" data-remove-refvideo="${escapeHtml(videoRefKey(video))}" aria-label="移除参考视频" title="移除参考视频">${icon("x")}</button></span>`;
  });
  const warning = issue
    ? `<p class="notice warning">${icon("alert")}<span>${issue}。<b>换成 2–15 秒的一段，或先剪短。</b></span></p>`
    : "";
  const add = isTransfer(node)
    ? "上传参考视频"
    : caps?.kind === "motion"
      ? "选一段要模仿的舞蹈 / 动作视频"
      : videos.length > 0
        ? "再添一段参考视频"
        : "选一段参考视频";
  const button =
    videos.length < limit
      ? `<button type="button" class="button small" data-generation-action="add-refvideo">${icon("plus")}${add}</button>`
      : "";
  const hint = caps?.refVideoHint ? `<p class="field-hint">${escapeHtml(caps.refVideoHint)}</p>` : "";
  return section(
    caps?.kind === "motion" ? "动作来源" : "参考视频",
    isTransfer(node) ? "必填" : `最多 ${limit} 段`,
    `<div class="generation-row">${chips.join("")}${button}</div>${warning}${hint}`,
  );
}

export function installSlots(canvas: Canvas) {
  canvas.cardControls.push(
    {
      on: "click",
      control: "[data-move-slot]",
      // Dataset values are strings, so a step written as "-1" has to become a number again. If
      // moveVideoSlot reports that nothing moved, the card is not shown anew.
      run(node, { dataset: { moveSlot = "", moveKey = "", moveDir } }) {
        if (!canvas.moveVideoSlot(node, moveSlot, moveKey, Number(moveDir))) return;
        cardOf(canvas).showCardEdit(node);
      },
    },
    {
      on: "click",
      control: "[data-remove-refvideo]",
      // The button holds the key from videoRefKey, but the removal goes by id: "video:abc" is
      // passed on as "abc", and a key without that prefix stays as it is.
      run: (node, { dataset }) =>
        cardOf(canvas).removeReferenceById(node, dataset.removeRefvideo?.replace(/^video:/, "")),
    },
  );
}
