/*
 * Shows a stitched film segment by segment beside what was planned for it. The dialog opens at
 * once with placeholders, and the frames from the middles of the segments are filled in by
 * redrawing only the list of cards. Without a stitched film no frame is asked for, and the dialog
 * says so.
 */
import { stripPromptMarkers } from "../../../../common/prompts/prompt-tokens";
import { longformClock } from "../../../../common/seconds";
import { cutTo, hundredths, sum } from "../../../../common/values";
import { escapeHtml } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import { openDialog, paragraph } from "../dialog";
import { grabFrames } from "../plan/source";
import { checkLine } from "./analysis/markup";
import { indexOf, type LongNode, longformMasterOf, longformShots, spanOf } from "./group";

/**
 * Segments beyond the twelfth get a card without a picture, which keeps the number of grabs small
 * for a long film.
 */
const MOST_FRAMES = 12;

/** `otherwise` stands where there is no frame. */
function card(
  { longform: { plan } }: LongNode,
  shot: LongNode,
  at: number,
  frame: string,
  otherwise: string,
): string {
  // The plan's shot is found by the recorded `index` and not by position, so a missing plan or
  // shot simply leaves the event line out.
  const eventIds = plan?.shots.find(({ index }) => index === indexOf(shot))?.eventIds ?? [];
  // A shot may cover several events; the one that comes first in the plan's list is named.
  const event = plan?.events.find(({ id }) => eventIds.includes(id));
  const name = `第 ${at + 1} 段`;
  // A compiled prompt begins with its definitions, which say nothing of the shot.
  const told = stripPromptMarkers(shot.longform.rawPrompt || shot.prompt || "");
  return [
    "<figure>",
    frame ? `<img src="${escapeHtml(frame)}" alt="${name}" />` : `<div>${otherwise}</div>`,
    `<figcaption><b>${name} · ${Math.round(spanOf(shot) * 10) / 10}s</b>`,
    event ? paragraph(`事件：${event.title}`) : "",
    `${paragraph(cutTo(told, 90))}</figcaption></figure>`,
  ].join("");
}

/** The stitched film beside its plan. The frames are taken while it is open, and cost nothing. */
export async function openLongformReview(canvas: Canvas, group: LongNode) {
  const { review, total = 0 } = group.longform;
  // Taken once, so that spans, middles and cards agree on the same order while the frames are on
  // their way.
  const shots = longformShots(canvas, group);
  const spans = shots.map(spanOf);
  // The middle of a segment within the stitched film: spans of 10 and 6 seconds give 5 and 10 + 3
  // = 13. `slice(0, at)` may run on the full list, since `at` stays below the limit.
  const middles = spans
    .slice(0, MOST_FRAMES)
    .map((span, at) => hundredths(sum(spans.slice(0, at)) + span / 2));
  const film = longformMasterOf(canvas, group)?.src;
  const checks = review?.checks.map(({ level, label, detail }) => checkLine(level, `${label}：${detail}`));
  // `isTaking` separates a frame that is still to come from one that is missing. It is unset on
  // the second drawing, so what has no picture by then says so.
  const cards = (frames: string[], isTaking = false) =>
    shots
      .map((shot, at) => {
        const frame = frames[at] ? canvas.mediaAddress(frames[at]) : "";
        return card(group, shot, at, frame, isTaking && at < MOST_FRAMES ? "取画面…" : "没有画面");
      })
      .join("");
  const dialog = openDialog(canvas, {
    title: `复看 · ${longformClock(total)}`,
    icon: "film",
    wide: true,
    body: [
      paragraph(review?.summary ?? "还没有缝合记录"),
      `<ul class="long-checks">${checks?.join("") ?? checkLine("info", "还没缝合过，没有可复看的成片。")}</ul>`,
      `<div class="long-review">${cards([], Boolean(film))}</div>`,
      paragraph("逐段对照：画面是否符合这一段的描述、段与段之间能不能接上", "field-hint"),
    ].join(""),
    actions: [{ label: "关闭" }],
  });
  // Looked up within this dialog, which may not have opened at all.
  const list = dialog?.querySelector(".long-review");
  // If the grab fails, an empty list redraws the cards, so none of them is left saying that its
  // picture is on the way.
  if (film && list) list.innerHTML = cards(await grabFrames(canvas, film, middles).catch(() => []));
}
