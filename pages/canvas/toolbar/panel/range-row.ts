import { html, type Markup } from "../../../html";
import type { ToolControl } from "../tools";

export interface Range {
  label: string;
  /** The field of the draft. */
  field: string;
  min: number;
  max: number;
  step?: number;
  unit?: string;
}

/** A slider with its value; where it passes zero there is a mark. */
export function rangeRow({ label, field, min, max, step = 1, unit = "°" }: Range, value: number): Markup {
  const zero = min < 0 ? html`<i style="left:${((-min / (max - min)) * 100).toFixed(2)}%"></i>` : "";
  return html`<label class="range-row"><span>${label}</span><output>${value}${unit}</output><span class="range-track">${zero}<input type="range" aria-label="${label}" data-range="${field}" min="${min}" max="${max}" step="${step}" value="${value}" /></span></label>`;
}

/** Makes a panel's sliders set their fields. */
export const rangeControl: ToolControl = {
  on: "input",
  control: "[data-range]",
  run: ({ draft, element, value }) => void (draft[element.dataset.range as string] = Number(value)),
};
