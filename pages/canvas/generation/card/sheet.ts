import { html, type Markup } from "../../../html";

/** One setting of a parameter sheet: its name, what it stands at, and the controls. */
export const section = (title: string, value: string, body: string | Markup, name = "") =>
  `<section${name ? ` data-section="${name}"` : ""}><h4>${title}<span>${value}</span></h4>${body}</section>`;

export interface Option {
  value: string;
  label: string | Markup;
  title?: string;
}

/** A row of options, of which one is in force; `attribute` tells the control what was picked. */
export const options = (name: string, attribute: string, current: string | undefined, list: Option[]) =>
  html`<div class="choices" role="group" aria-label="${name}">${list.map(
    ({ value, label, title }) =>
      html`<button type="button" class="choice" ${attribute}="${value}" aria-pressed="${value === current}"${title && html` title="${title}"`}>${label}</button>`,
  )}</div>`;

const LONGER_SIDE = 15;

/** The shape of a frame, drawn small. */
function ratioGlyph({ w, h }: { w: number; h: number }): Markup {
  const scale = LONGER_SIDE / Math.max(w, h);
  const width = Math.max(4, Math.round(w * scale));
  const height = Math.max(4, Math.round(h * scale));
  return html`<svg aria-hidden="true" width="${width + 2}" height="${height + 2}" viewBox="0 0 ${width + 2} ${height + 2}"><rect x="1" y="1" width="${width}" height="${height}" rx="2" fill="none" stroke="currentColor" stroke-width="1.4" /></svg>`;
}

/** Nothing for what is no ratio, such as "自动". */
export function glyphOf(ratio: string) {
  const [w, h] = ratio.split(":").map(Number);
  return w > 0 && h > 0 && ratioGlyph({ w, h });
}

export const ratioOption = (ratio: string): Option => ({
  value: ratio,
  label: html`${glyphOf(ratio)}${ratio}`,
});
