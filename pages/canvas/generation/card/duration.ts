/*
 * Draws the length setting of a film and serves its controls. The full markup is built once per
 * redraw; during a drag, each input event writes the seconds into the node and repaints only the
 * parts that depend on them. The end of the drag, the step buttons and the unlocking go through
 * showCardEdit instead. Hint and long-film entry come from the same helpers in both cases, so a
 * drag and a redraw show the same.
 */
import { escapeHtml, icon } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { onAction } from "./controls";
import { cardOf } from "./inner";
import { paint } from "./paint";

/**
 * Returns an empty string when there is nothing to say, which also clears an earlier hint during a
 * drag.
 */
function hintMarkup(canvas: Canvas, node: CanvasNode): string {
  const { active, text, actions } = canvas.longfilmDurationHint(node);
  if (!active) return "";
  const buttons = actions.map(
    ({ action, label }) =>
      `<button type="button" class="button small" data-generation-action="${action}">${escapeHtml(label)}</button>`,
  );
  return `<span>${escapeHtml(text)}</span>${buttons.join("")}`;
}

function longfilmEntryMarkup(canvas: Canvas, node: CanvasNode): string {
  const entry = canvas.longfilmEntry(node);
  if (!entry) return "";
  return `<button type="button" class="generation-longfilm" data-generation-action="${entry.action}">${icon("film")}${escapeHtml(entry.text)}</button>`;
}

/** What stands beside the title "时长", and what below it. */
export function videoDurationMarkup(canvas: Canvas, node: CanvasNode): { value: string; body: string } {
  // A locked length is shown as plain text with a button to unlock it, without slider or steps, so
  // live updates find no such elements then.
  const control = canvas.durationControl(node);
  if (control.locked) {
    const { current, tag, valueTitle, note, unlockTitle } = control;
    return {
      value: `<span title="${escapeHtml(valueTitle)}">${icon("clock")}${current}s ${escapeHtml(tag)}</span>`,
      body: `<p class="field-hint">${escapeHtml(note)}</p><button type="button" class="button small" data-duration-unlock="${escapeHtml(node.id)}" title="${escapeHtml(unlockTitle)}">${icon("pencil")}改成可调</button>`,
    };
  }
  const { current, options, index, splitMark } = control;
  // The slider runs over positions, not seconds: with options 5, 10 and 15 its max is 2, and value
  // 1 means 10 seconds. An empty list gives 0 instead of -1.
  const last = Math.max(0, options.length - 1);
  const step = (by: number, label: string, disabled: boolean) =>
    `<button type="button" class="icon-button small" data-duration-step="${by}" aria-label="${label}" title="${label}" ${disabled ? "disabled" : ""}>${icon(by < 0 ? "minus" : "plus")}</button>`;
  // A percentage along the track; 0 or a missing value draws no mark.
  const mark = splitMark ? `<i style="left:${splitMark}%" title="单段上限"></i>` : "";
  return {
    value: `<span class="generation-stepper">${step(-1, "缩短 1 秒", index <= 0)}<output data-duration-value>${current}s</output>${step(1, "加长 1 秒", index >= last)}</span>`,
    body: [
      `<div class="generation-range"><input type="range" id="videoDurationRange" aria-label="时长" min="0" max="${last}" step="1" value="${index}" />${mark}</div>`,
      `<p class="generation-ends"><span>${options[0]}s</span><span>${options[last]}s</span></p>`,
      // Filled and emptied while the user drags.
      `<p class="generation-split" data-duration-hint>${hintMarkup(canvas, node)}</p>`,
      `<div data-longfilm-entry>${longfilmEntryMarkup(canvas, node)}</div>`,
    ].join(""),
  };
}

export function installDuration(canvas: Canvas) {
  const card = canvas.element("generationOverlay");

  /** The slider must survive the drag, so only what depends on it follows. */
  function follow(node: CanvasNode) {
    // Looks the element up each time and passes over those that the card does not show at the
    // moment.
    const live = (name: string, markup: string) => {
      const element = card.querySelector<HTMLElement>(`[${name}]`);
      if (element) paint(element, markup);
    };
    live("data-duration-value", `${node.videoSeconds}s`);
    live("data-video-cost", escapeHtml(canvas.videoCostStrip(node)[0]));
    live("data-duration-hint", hintMarkup(canvas, node));
    live("data-longfilm-entry", longfilmEntryMarkup(canvas, node));
    cardOf(canvas).updateGenerationMeta(node);
    // Notes the edit without asking for the card to be shown anew; that waits for the change event
    // at the end of the drag.
    cardOf(canvas).noteCardEdit(node);
  }

  canvas.cardControls.push(
    {
      on: "input",
      control: "#videoDurationRange",
      run(node, element) {
        // The value is a string that holds a position: "2" with options 5, 10 and 15 gives 15. A
        // position without an option leaves the node as it is.
        const seconds = canvas.videoDurationOptions(node)[Number((element as HTMLInputElement).value)];
        if (!seconds) return;
        node.videoSeconds = seconds;
        follow(node);
      },
    },
    { on: "change", control: "#videoDurationRange", run: cardOf(canvas).showCardEdit },
    {
      on: "click",
      control: "[data-duration-step]",
      run(node, { dataset }) {
        // Read afresh on each click, because the node may have changed since the buttons were
        // drawn.
        const control = canvas.durationControl(node);
        if (control.locked) return;
        // The step arrives as "-1" or "1". From index 0 a step back asks for position -1, which is
        // undefined, so the check below ends it; the same happens past the last option.
        const seconds = control.options[control.index + Number(dataset.durationStep)];
        if (!seconds) return;
        node.videoSeconds = seconds;
        cardOf(canvas).showCardEdit(node);
      },
    },
    {
      on: "click",
      control: "[data-duration-unlock]",
      run(node) {
        // Shows the edit only if the unlocking reports success.
        if (canvas.unlockLongformSegment(node)) cardOf(canvas).showCardEdit(node);
      },
    },
    onAction("longfilm", (node) => canvas.openLongfilmSetup(node, {})),
    onAction("longform", (node) => canvas.openLongformDuration(node)),
    onAction("switch-video-value-direct", (node) => {
      // The answer is the message for the user; without one nothing is shown or announced.
      const told = canvas.switchToValueDirect(node);
      if (!told) return;
      cardOf(canvas).showCardEdit(node);
      canvas.toast(told);
    }),
  );
}
