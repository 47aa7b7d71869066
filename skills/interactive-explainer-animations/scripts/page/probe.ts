// What the tools ask of a page. Without a selector they mean the figure's card.
import type { TurnHook } from "../../kit/turning/controller";

export interface TargetBox {
  /** In the document. */
  x: number;
  y: number;
  w: number;
  h: number;
  /** In the viewport. */
  vx: number;
  vy: number;
}

const FOCUSABLE = '[tabindex="0"]';

function find(select?: string): Element | null {
  if (!select) return document.querySelector(".iso-plate") ?? document.querySelector("svg") ?? document.body;
  try {
    return document.querySelector(select);
  } catch {
    return null;
  }
}

/** Scrolls the element to the middle of the viewport and measures it. */
export function boxOf(select?: string): TargetBox | null {
  const element = find(select);
  if (!element) return null;
  element.scrollIntoView({ block: "center", behavior: "instant" });
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left + scrollX, y: top + scrollY, w: width, h: height, vx: left, vy: top };
}

export function focus(select?: string): void {
  const element = select ? find(select) : document.querySelector(FOCUSABLE);
  const target = element?.matches(FOCUSABLE)
    ? element
    : (element?.querySelector(FOCUSABLE) ?? element?.closest(FOCUSABLE) ?? element);
  (target as HTMLElement | null)?.focus();
}

export function readout(select?: string): string {
  const element = select ? find(select) : null;
  const scope = element
    ? (element.closest(".iso-plate") ?? element.querySelector(".iso-plate") ?? element)
    : document;
  return scope.querySelector("[data-readout]")?.textContent ?? "";
}

/** Wakes what waits to come into view. */
export async function scrollThrough(): Promise<void> {
  for (let top = 0, end = document.documentElement.scrollHeight; top < end; top += 400) {
    scrollTo({ top, behavior: "instant" });
    await new Promise((done) => setTimeout(done, 60));
  }
  scrollTo({ top: 0, behavior: "instant" });
}

export const scrollsSideways = (): boolean => document.documentElement.scrollWidth > innerWidth + 1;

export async function frames(count: number): Promise<void> {
  for (let i = 0; i < count; i++) await new Promise(requestAnimationFrame);
}

/** Through the page's hook, which also stops its tour. */
export async function turn(value: number, group?: string): Promise<void> {
  const hook = (window as { __isoTurn?: TurnHook }).__isoTurn;
  if (!hook) throw new Error("this page has no window.__isoTurn");
  hook.set(group ? { [group]: value } : value);
  await frames(2);
}
