/*
 * Draws a slider for a number and keeps its parts in step when the value changes.
 * sliderMarkupInner turns the slider's settings into markup, filling gaps with defaults;
 * syncChoiceSliderBox later reads the bounds and the unit back from that markup, so the DOM holds
 * the state between calls. Both pass values through given and clamp, and both take their wording
 * from sliderDisplayLabel.
 */
import type { QuestionSlider } from "../../../common/records/agent";
import { clamp } from "../../../common/values";
import { escapeHtml } from "../../markup";

/**
 * Number("") and Number(null) are 0, which would pass for a real value, so both are turned into
 * NaN first and end in the fallback, as undefined does.
 */
const given = (value: unknown, fallback: number): number => {
  const number = value === "" || value === null ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : fallback;
};

/**
 * Adds minutes to long times: 90 gives "90s（1 分 30 秒）", 120 gives "120s（2 分钟）", and 45 stays
 * "45s".
 */
function sliderDisplayLabel(value: unknown, unit = "s"): string {
  const seconds = Number(value);
  // The negated comparison also catches NaN, which is not >= 60, so text that isn't a number is
  // shown as it came.
  if (unit !== "s" || !(seconds >= 60)) return `${value}${unit}`;
  const rest = seconds % 60;
  const minutes = Math.floor(seconds / 60);
  return `${value}s（${rest ? `${minutes} 分 ${rest} 秒` : `${minutes} 分钟`}）`;
}

/** How much of the track is filled, in per cent. */
const filled = (value: number, min: number, max: number) =>
  max > min ? Math.round(((value - min) / (max - min)) * 1000) / 10 : 0;

export function sliderMarkupInner(slider: Partial<QuestionSlider>): string {
  const min = given(slider.min, 4);
  const max = given(slider.max, 120);
  // Zero, negative and unreadable steps become 1.
  const step = Number(slider.step) > 0 ? Number(slider.step) : 1;
  // A missing value starts at the minimum; one outside the bounds is pulled to the nearer bound.
  const value = clamp(given(slider.value, min), min, max);
  const unit = slider.unit ?? "s";
  const label = escapeHtml(sliderDisplayLabel(value, unit));
  const bounds = [min, max].map((bound) => escapeHtml(sliderDisplayLabel(bound, unit))).join(" ~ ");
  const presets = (slider.presets ?? []).map(
    (preset) =>
      `<button type="button" class="button small" data-choice-slider-preset="${escapeHtml(preset.value)}" aria-pressed="${Number(preset.value) === value}">${escapeHtml(preset.label || `${preset.value}${unit}`)}</button>`,
  );
  return (
    `<div class="choice-slider" data-choice-slider data-unit="${escapeHtml(unit)}">` +
    `<div class="choice-slider-head"><strong data-choice-slider-readout>${label}</strong><span>${bounds}</span></div>` +
    `<input type="range" min="${min}" max="${max}" step="${step}" value="${value}" aria-label="调节时长或数值" aria-valuetext="${label}" style="--filled: ${filled(value, min, max)}%" />` +
    `${presets.length > 0 ? `<div class="choice-slider-presets">${presets.join("")}</div>` : ""}` +
    `<button type="button" class="button primary" data-choice-slider-confirm>确定使用 ${label} →</button></div>`
  );
}

/** Brings the whole box in line with a value; answers what it stands for. */
export function syncChoiceSliderBox(
  box: Element | null,
  raw: unknown,
): { val: number; unit: string; answer: string } | undefined {
  if (!box) return undefined;
  const range = box.querySelector<HTMLInputElement>("input[type='range']");
  const min = given(range?.min, 4);
  const max = given(range?.max, 120);
  const unit = (box as HTMLElement).dataset.unit ?? "s";
  // An empty or unreadable input gives the minimum, so the box has a number to show while someone
  // is still typing.
  const val = clamp(given(raw, min), min, max);
  const label = sliderDisplayLabel(val, unit);
  if (range) {
    range.value = String(val);
    // For 34 between 4 and 120 this is 30 / 116, rounded to 25.9%.
    range.style.setProperty("--filled", `${filled(val, min, max)}%`);
    range.setAttribute("aria-valuetext", label);
  }
  box.querySelector("[data-choice-slider-readout]")!.textContent = label;
  box.querySelector("[data-choice-slider-confirm]")!.textContent = `确定使用 ${label} →`;
  for (const preset of box.querySelectorAll<HTMLElement>("[data-choice-slider-preset]")) {
    preset.setAttribute("aria-pressed", String(Number(preset.dataset.choiceSliderPreset) === val));
  }
  // The answer leaves out the minutes that the label may show: 90 is answered as "90s".
  return { val, unit, answer: `${val}${unit}` };
}
