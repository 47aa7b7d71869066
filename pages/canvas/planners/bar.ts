import { escapeHtml, type IconName, icon } from "../../markup";

/* The pieces of a planner's bar, and of its dialogs. All texts are plain. */

export interface ButtonLook {
  icon?: IconName;
  title?: string;
  tone?: "primary" | "quiet";
  disabled?: boolean;
  /** A switch, and whether it is on. */
  pressed?: boolean;
}

/** `attribute` says what it does, `value` to which node. */
export function actionButton(attribute: string, value: string, label: string, look: ButtonLook = {}): string {
  const more = [
    attribute && `${attribute}="${escapeHtml(value)}"`,
    look.title && `title="${escapeHtml(look.title)}"`,
    look.pressed !== undefined && `aria-pressed="${look.pressed}"`,
    look.disabled && "disabled",
  ];
  return `<button type="button" class="button small ${look.tone ?? ""}" ${more.filter(Boolean).join(" ")}>${look.icon ? icon(look.icon) : ""}${escapeHtml(label)}</button>`;
}

export const waitingButton = (label: string) =>
  actionButton("", "", label, { icon: "clock", tone: "primary", disabled: true });

export const chip = (label: string, look: { icon?: IconName; title?: string; tone?: string | false } = {}) =>
  `<span class="badge ${look.tone || ""}"${look.title ? ` title="${escapeHtml(look.title)}"` : ""}>${look.icon ? icon(look.icon) : ""}${escapeHtml(label)}</span>`;

/** A bar of two rows: the steps with what can be done next, then figures and a hint. `current` counts from 1. */
export function wizardBar(bar: {
  steps: { label: string; isDone: boolean }[];
  current: number;
  actions: string[];
  figures: string[];
  hint: string;
}): string {
  const steps = bar.steps.map(({ label, isDone }, at) => {
    const state = at + 1 === bar.current ? ' aria-current="step"' : isDone ? " data-done" : "";
    return `<li${state}><b>${at + 1}</b><span>${label}</span></li>`;
  });
  const hint = escapeHtml(bar.hint);
  return (
    `<div class="wizard-bar"><div><ol class="wizard-steps">${steps.join("")}</ol>${bar.actions.join("")}</div>` +
    `<div>${bar.figures.join("")}<p title="${hint}">${hint}</p></div></div>`
  );
}

export const selectOptions = (labels: Record<string, string>, selected: string) =>
  Object.entries(labels)
    .map(
      ([value, label]) =>
        `<option value="${value}"${value === selected ? " selected" : ""}>${escapeHtml(label)}</option>`,
    )
    .join("");
