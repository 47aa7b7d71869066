import { knownIcon } from "../markup";
/** Pieces that the pane's screens are made of. */
import { thumbMarkup } from "../previews";
import { escapeHtml, icon } from "../shell/markup";

/** `attributes` is markup; the label is plain text. */
export const button = (label: string, attributes: string, kind = "small") =>
  `<button class="button ${kind}" type="button" ${attributes}>${escapeHtml(label)}</button>`;

export const badge = (text: string, on = false) =>
  `<span class="badge${on ? " accent" : ""}">${escapeHtml(text)}</span>`;

export const hint = (text: string) => `<p class="field-hint">${escapeHtml(text)}</p>`;

export const option = (value: string | number, label: string, selected: boolean) =>
  `<option value="${escapeHtml(value)}"${selected ? " selected" : ""}>${escapeHtml(label)}</option>`;

/** The region of a screen that carries this name. */
export const part = <Kind extends HTMLElement = HTMLElement>(screen: Element, name: string) =>
  screen.querySelector<Kind>(`[data-part="${name}"]`)!;

export const KIND_NAMES: Record<string, string> = { video: "视频", audio: "音频", image: "图片" };

export interface Asset {
  id: string;
  title: string;
  /** A media address, or the path of a file of this computer. */
  src: string;
  kind: string;
  prompt?: string;
}

export const canvasAssets = (): Asset[] => window.canvasDemo?.projectAssets() ?? [];

/** A page cannot show a file by its path, so such a one is shown by its name. */
function preview({ kind, src, title }: Asset): string {
  if (kind === "audio") return `<span>${KIND_NAMES.audio}</span>`;
  if (!/^(?:kelvo-|https:|data:|blob:)/i.test(src))
    return `${icon(knownIcon(kind, "image"))}<small>${escapeHtml(title)}</small>`;
  return thumbMarkup(src, 200, { isFilm: kind === "video" });
}

/** One medium to choose; `captioned` adds its title and kind below it. */
export function assetButton(asset: Asset, captioned: boolean): string {
  const name = escapeHtml(asset.title || (captioned ? "未命名素材" : "点击选择"));
  const marked = captioned || asset.kind === "video";
  return (
    `<button class="browser-asset" type="button" data-asset="${escapeHtml(asset.src)}" aria-pressed="false" title="${name}" aria-label="${name}">` +
    `<span class="browser-thumb">${preview(asset)}${marked ? badge(KIND_NAMES[asset.kind]) : ""}<b>✓</b></span>` +
    `${captioned ? `<small>${name}</small>` : ""}</button>`
  );
}

/** Without drawing them anew, which would load every preview again. What is no longer there is no longer chosen. */
export function markChosen(region: Element, chosen: Set<string>) {
  const buttons = [...region.querySelectorAll<HTMLElement>("[data-asset]")];
  for (const src of chosen) if (!buttons.some((one) => one.dataset.asset === src)) chosen.delete(src);
  for (const one of buttons) one.setAttribute("aria-pressed", String(chosen.has(one.dataset.asset!)));
}
