// What runs inside the page is built to modules of its own in page/, each one expression that gives its exports.
import { readFileSync } from "node:fs";

export interface PageModules {
  probe: typeof import("../page/probe");
  early: typeof import("../page/early");
  "line-ends": typeof import("../page/line-ends");
  figure: typeof import("../page/figure");
  order: typeof import("../page/order");
  pops: typeof import("../page/pops");
  sheet: typeof import("../page/sheet");
}

export function pageCode(name: keyof PageModules): string {
  // This file is bundled into the tools, so its address is theirs.
  const text = readFileSync(new URL(`./page/${name}.mjs`, import.meta.url), "utf8");
  return text.slice(text.indexOf("(() =>"), text.lastIndexOf(";"));
}

/** A script for the start of every page. */
export const earlyCall = (name: keyof PageModules["early"]): string => `${pageCode("early")}.${name}()`;
