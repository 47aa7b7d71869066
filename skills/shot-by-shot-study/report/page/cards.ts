/*
 * Turns one shot into the markup of its card, including both keyframes, its tags, its beat and its
 * sound. Labels, colours and addresses come from the lookups in the data module, and the helpers
 * return an empty string for what a shot lacks, so shotCard can join them without tests. Text from
 * the document is escaped here as it enters the markup.
 */
import type { ShotRecord } from "../../study/document";
import { esc } from "../../study/markup";
import { fmtTime } from "../../study/numbers";
import {
  colorOf,
  config,
  frameAddress,
  frameName,
  type Letter,
  label,
  namesOf,
  secondsOf,
  words,
} from "./data";

/**
 * The placeholder takes the same "frame-b" class as the picture, so a missing second frame can be
 * styled like a present one.
 */
export function keyframe(id: string, letter: Letter): string {
  const address = frameAddress(id, letter);
  const second = letter === "b" ? "frame-b" : "";
  return address
    ? `<img class="${second}" src="${esc(address)}" alt="${esc(frameName(id, letter))}" loading="lazy">`
    : `<div class="frame-missing ${second}">${esc(id)}${letter}<br>${esc(words.missing)}</div>`;
}

/**
 * A note without a rhythm is not shown. The kind is the outer class, by which shotCard uses the
 * same beat in both of its layouts.
 */
function beat({ rhythm, rhythmNote }: ShotRecord, kind: string): string {
  if (!rhythm) return "";
  const dot = `<i style="background:${esc(colorOf(config.rhythmColors, rhythm))}"></i>`;
  const note = rhythmNote ? ` <span class="beat-note">${esc(rhythmNote)}</span>` : "";
  return `<div class="${kind}"><span class="beat">${dot}${esc(label("rhythms", rhythm))}</span>${note}</div>`;
}

const said = (mark: string, text: string) =>
  text ? `<div class="audio-text"><span>${esc(mark)} · </span>${esc(text)}</div>` : "";

/** It carries both layouts; the style sheet shows one. */
export function shotCard(shot: ShotRecord): string {
  // These are the escaped forms for direct insertion. The calls to keyframe take shot.id instead,
  // since keyframe escapes for itself and would otherwise do it twice.
  const [id, frame] = [esc(shot.id), esc(shot.frame)];
  const [category, camera] = [esc(label("cats", shot.category)), esc(label("cams", shot.camera))];
  const size = `<span class="tag size">${esc(label("sizes", shot.size))}</span>`;
  const subjects = esc(namesOf(shot).join(" / ") || "—");
  // A shot with no usable length shows as 0.00.
  const seconds = secondsOf(shot).toFixed(2);
  // In the last cell the plus binds tighter than ||, so the dash appears only when both the sound
  // and the on-screen text are empty.
  return `<button class="shot-card" id="card-${id}" data-player-shot="${id}" aria-label="${id} ${frame}">
<div class="card-image">${keyframe(shot.id, "a")}${keyframe(shot.id, "b")}<span class="number">${id}</span><span class="seconds">${seconds}s</span></div>
<div class="card-body">
  <div class="card-meta"><span class="mono">${fmtTime(shot.start)}</span>${size}</div>
  <div class="card-desc">${frame}</div>
  <div class="card-bottom"><span>${category} · ${camera}</span><span>${subjects}</span></div>${beat(shot, "card-beat")}
</div>
<div class="row-content">
  <div class="row-time mono">${fmtTime(shot.start)}<br>${fmtTime(shot.end)}<b>${seconds} s</b></div>
  <div class="row-tags">${size}<span class="tag">${category}</span><span class="tag cam">${camera}</span><div class="row-subject">${subjects}</div></div>
  <div class="row-desc">${frame}${beat(shot, "row-beat")}</div>
  <div class="row-audio">${said(words.audioMark, shot.audio) + said(words.textMark, shot.onscreenText) || "—"}</div>
</div></button>`;
}
