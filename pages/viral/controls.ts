import { html, icon, type Markup } from "../html";

/** The page's controls. A button names its action and a field its handler; the shown tab has both. */

export interface ButtonLook {
  value?: string | number;
  look?: string;
  id?: string;
  title?: string;
  disabled?: boolean;
  /** Its work is under way. */
  busy?: boolean;
}

const optional = (name: string, value: string | undefined) => value && html` ${name}="${value}"`;

export const button = (
  label: string | Markup,
  action: string,
  { value, look, id, title, disabled, busy }: ButtonLook = {},
) =>
  html`<button class="button ${look}" type="button" data-act="${action}" data-value="${value}"${optional("id", id)}${optional("title", title)}${disabled || busy ? " disabled" : ""}>${busy && icon("loader", "spinner")}${label}</button>`;

export const removeButton = (label: string, action: string, value: string | number = "") =>
  html`<button class="icon-button small" type="button" data-act="${action}" data-value="${value}" aria-label="${label}" title="${label}">${icon("x")}</button>`;

export type Options = Iterable<readonly [value: string | number, label: string]>;

/** One of several, all in sight. */
export const switches = (
  label: string,
  action: string,
  options: Options,
  current: string,
  { id, filters = false }: { id?: string /** They choose what a list shows. */; filters?: boolean } = {},
) =>
  html`<div class="${filters ? "filters" : "tabs"}" role="group" aria-label="${label}"${optional("id", id)}>${[
    ...options,
  ].map(
    ([value, text]) =>
      html`<button type="button" data-act="${action}" data-value="${value}" aria-pressed="${value === current}">${text}</button>`,
  )}</div>`;

export interface FieldLook {
  /** Which of several, such as a shot's place. */
  at?: number;
  placeholder?: string;
  rows?: number;
  /** The label is only read out. */
  bare?: boolean;
}

const labelled = (label: string, name: string, control: Markup, bare?: boolean) =>
  bare ? control : html`<label class="field" data-key="${name}"><span>${label}</span>${control}</label>`;

export function textField(
  label: string,
  name: string,
  value: string,
  { at, placeholder, rows, bare }: FieldLook = {},
) {
  const marks = html`class="input" data-field="${name}" data-at="${at}" aria-label="${label}" placeholder="${placeholder}" spellcheck="false"`;
  // The parser drops one line break at the start of a text area.
  const control = rows
    ? html`<textarea ${marks} rows="${rows}">${`\n${value}`}</textarea>`
    : html`<input ${marks} type="text" autocomplete="off" value="${value}" />`;
  return labelled(label, name, control, bare);
}

export function selectField(
  label: string,
  name: string,
  options: Options,
  current: string | number,
  bare?: boolean,
) {
  const choices = [...options].map(
    ([value, text]) =>
      html`<option value="${value}"${String(value) === String(current) ? " selected" : ""}>${text}</option>`,
  );
  return labelled(
    label,
    name,
    html`<select class="input" data-field="${name}" aria-label="${label}">${choices}</select>`,
    bare,
  );
}

/** Its handler hears "on" or the empty text. */
export const checkField = (label: string | Markup, name: string, checked: boolean, at?: number) =>
  html`<label class="check" data-key="${name}"><input type="checkbox" data-field="${name}" data-at="${at}"${checked ? " checked" : ""} /><span>${label}</span></label>`;

export const problem = (text: string) =>
  text && html`<p class="notice danger" role="alert">${icon("alert")}<span>${text}</span></p>`;

export const badge = (text: string | undefined, look = "") =>
  text && html`<span class="badge ${look}">${text}</span>`;
