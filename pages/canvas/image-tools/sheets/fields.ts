/*
 * Holds the ratios and resolution tiers that a sheet can have, a check for tier ids, and the
 * markup of a labelled setting.
 */
import { IMAGE_TIERS } from "../../../../common/models/catalogue";
import { html, type Markup } from "../../../html";

export const SHEET_RATIOS = ["9:16", "16:9", "1:1"];
export const TIERS = IMAGE_TIERS.map(({ id, label }) => ({ value: id, label }));
export const isTier = (id: string) => TIERS.some(({ value }) => value === id);

/** A setting with its name before it. */
export const field = (name: string, control: Markup) =>
  html`<div class="sheet-field"><span>${name}</span>${control}</div>`;
