/*
 * Builds markup strings for the choices, lengths, facts and footers of dialogs, and reports a
 * chosen length to a callback. `lengthControl` and `onLength` are a pair that meets only in the
 * data attributes, so a renamed attribute must change in both. No state is kept here: the length
 * goes out through `set`, and which preset is pressed changes only when the caller draws the
 * control again.
 */
import { clamp } from "../../../../common/values";
import { escapeHtml } from "../../../markup";
import { onPress } from "../../../shell/dialog-parts";

/* The controls that the dialogs of long videos share. Their dialogs are drawn with `follow`, so a slider survives its drag. */

export interface Option {
  value: string;
  /**
   * Put into the button as markup, just as it is, whereas `title` is escaped.
   */
  label: string;
  title?: string;
  disabled?: boolean;
}

function choice(attribute: string, { value, label, title, disabled }: Option, isChosen: boolean): string {
  const more = `${title ? ` title="${escapeHtml(title)}"` : ""}${disabled ? " disabled" : ""}`;
  return `<button type="button" class="choice" ${attribute}="${value}" aria-pressed="${isChosen}"${more}>${label}</button>`;
}

/**
 * The attribute also serves as the row's `data-key`. With `chosen` undefined, no button is
 * pressed.
 */
export const choiceRow = (name: string, attribute: string, options: Option[], chosen: string | undefined) =>
  `<div class="plan-row" data-key="${attribute}"><span>${name}</span><div class="choices" role="group" aria-label="${name}">${options.map((option) => choice(attribute, option, option.value === chosen)).join("")}</div></div>`;

/** Its buttons carry `data-long-cuts`: "inner" or "each". */
export const cutStyleRow = (multiShot: boolean | undefined, innerTitle: string) =>
  choiceRow(
    "切镜方式",
    "data-long-cuts",
    [
      { value: "each", label: "每个剪辑点单独生成", title: "每个原片剪辑点单独生成一次：逐个按剪辑点生成" },
      {
        value: "inner",
        label: "段内含剪辑点",
        title: `${innerTitle}：段边界改由单次生成上限决定，段内的刀仍来自事件时间线`,
      },
    ],
    multiShot ? "inner" : "each",
  );

/**
 * The limits and presets are in seconds.
 */
export interface LengthRange {
  min: number;
  max: number;
  presets: number[];
  /** Of the minutes' field. */
  mostMinutes: number;
}

export function lengthControl(target: number, { min, max, presets, mostMinutes }: LengthRange): string {
  const buttons = presets.map((seconds) => {
    // From a minute on, the label is in minutes: 45 gives 45 秒, 90 gives 1.5 分钟.
    const label = seconds < 60 ? `${seconds} 秒` : `${seconds / 60} 分钟`;
    // The target may be a fraction, so less than a second's difference counts as equal: 59.6
    // presses the preset of 60, 61 does not.
    return choice("data-length-preset", { value: String(seconds), label }, Math.abs(seconds - target) < 1);
  });
  const field = (name: string, label: string, most: number, value: number) =>
    `<input class="input" type="number" min="0" max="${most}" value="${value}" aria-label="${label}" data-length-${name} />`;
  // The two fields split the target: 135 becomes 2 minutes and 15 seconds.
  return (
    `<div class="long-length"><div class="choices">${buttons.join("")}</div>` +
    `<div><input type="range" min="${min}" max="${max}" step="1" value="${target}" aria-label="成片总时长" data-length-slider />` +
    `${field("minutes", "分钟", mostMinutes, Math.floor(target / 60))}分${field("seconds", "秒", 59, target % 60)}秒</div></div>`
  );
}

export function onLength(
  body: HTMLElement,
  { min, max, mostMinutes }: LengthRange,
  set: (target: number) => void,
) {
  // Presets, slider and fields all pass through here, so `set` gets whole seconds within the
  // range: with a minimum of 10, 4.4 is rounded to 4 and raised to 10.
  const choose = (seconds: number) => set(clamp(Math.round(seconds), min, max));
  // A missing, empty or unreadable field counts as 0.
  const typed = (name: string, most: number) =>
    clamp(Number(body.querySelector<HTMLInputElement>(`[data-length-${name}]`)?.value) || 0, 0, most);
  onPress(body, "data-length-preset", (seconds) => choose(Number(seconds)));
  // The slider reports while it is dragged; the number fields wait for `change`, so a half-typed
  // number is not taken.
  body.addEventListener("input", ({ target }) => {
    const slider = target as HTMLInputElement;
    if (slider.matches("[data-length-slider]")) choose(Number(slider.value));
  });
  body.addEventListener("change", ({ target }) => {
    // Either field sends both: 2 and 30 make 150.
    if ((target as Element).matches("[data-length-minutes], [data-length-seconds]"))
      choose(60 * typed("minutes", mostMinutes) + typed("seconds", 59));
  });
}

/** The items are markup. */
export const factList = (facts: (string | false | undefined)[]) =>
  `<ul class="long-facts">${facts.map((fact) => (fact ? `<li>${fact}</li>` : "")).join("")}</ul>`;

export const footer = (note: string, id: string, label: string, isBlocked = false) =>
  `<div class="plan-foot"><small>${note}</small><button type="button" class="button" data-close-modal>取消</button><button type="button" class="button primary" id="${id}" data-long-next data-autofocus${isBlocked ? " disabled" : ""}>${label}</button></div>`;
