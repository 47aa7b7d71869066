// What the build handed over: the data, the drawing, and the parts that are drawn again.
import { iso, lineSvg, pathOf, solidSvg } from "../../../kit/iso-kit";
import * as G from "../../../kit/lathe";
import { find } from "../../shared/dom";
import type { Data } from "../layout";
import { makeParts } from "../parts";

declare const __DATA__: Data;
export const D = __DATA__;

export const stage = find(".iso-stage");
export const svg = find<SVGSVGElement>("svg", stage);
export const parts = makeParts({ iso, pathOf, solidSvg, lineSvg }, G, D.P, D);

export const all = (selector: string) => [...svg.querySelectorAll<SVGElement>(selector)];

/** Answers a function that replaces a group's content, when that differs. */
export function drawerOf(group: Element) {
  let drawn: string | undefined;
  return (markup: string) => {
    if (markup !== drawn) group.innerHTML = drawn = markup;
  };
}
