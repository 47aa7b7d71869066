// Real input events and pictures.
import { setTimeout as pause } from "node:timers/promises";
import type { TargetBox } from "../page/probe";
import type { Tab } from "./tab";

type Point = readonly [x: number, y: number];

/** In the viewport, at these shares of an element's width and height. */
export const pointIn = ({ vx, vy, w, h }: TargetBox, fx: number, fy: number): Point => [
  vx + w * fx,
  vy + h * fy,
];

export async function mouse(
  tab: Tab,
  type: "mouseMoved" | "mousePressed" | "mouseReleased",
  [x, y]: Point,
  held = false,
): Promise<void> {
  const moving = type === "mouseMoved";
  const button = {
    button: held || !moving ? "left" : "none",
    buttons: Number(held || type === "mousePressed"),
  };
  await tab.send("Input.dispatchMouseEvent", { type, x, y, ...button, clickCount: moving ? 0 : 1 });
}

export async function glide(
  tab: Tab,
  from: Point,
  to: Point,
  steps: number,
  between: () => Promise<unknown>,
  held = false,
): Promise<void> {
  for (let k = 1; k <= steps; k++) {
    await mouse(
      tab,
      "mouseMoved",
      [from[0] + ((to[0] - from[0]) * k) / steps, from[1] + ((to[1] - from[1]) * k) / steps],
      held,
    );
    await between();
  }
}

/** Comes in at the element's corner, so that the page sees the pointer enter and travel. */
export async function hover(tab: Tab, box: TargetBox, fx: number, fy: number): Promise<void> {
  const corner: Point = [box.vx + 2, box.vy + 2];
  await mouse(tab, "mouseMoved", corner);
  await pause(60);
  await glide(tab, corner, pointIn(box, fx, fy), 12, () => pause(30));
}

const CODES = new Map(
  Object.entries({
    " ": "Space",
    "-": "Minus",
    "=": "Equal",
    ",": "Comma",
    ".": "Period",
    "/": "Slash",
    ";": "Semicolon",
    "'": "Quote",
    "[": "BracketLeft",
    "]": "BracketRight",
    "\\": "Backslash",
    "`": "Backquote",
  }),
);

const codeOf = (key: string) =>
  CODES.get(key) ?? (key.length > 1 ? key : /\d/.test(key) ? `Digit${key}` : `Key${key.toUpperCase()}`);

export async function press(tab: Tab, key: string, code = codeOf(key)): Promise<void> {
  const enter = key === "Enter" ? 13 : undefined;
  const text = enter ? "\r" : key.length === 1 ? key : undefined;
  await tab.send("Input.dispatchKeyEvent", {
    type: "keyDown",
    key,
    code,
    text,
    windowsVirtualKeyCode: enter ?? (key === " " ? 32 : 0),
  });
  await tab.send("Input.dispatchKeyEvent", { type: "keyUp", key, code, windowsVirtualKeyCode: enter });
}

/** x, y, width and height, in CSS pixels from an element's top left corner. */
export type Region = readonly number[];

/** A PNG in base64: of the region, or else of the box with a margin. */
export async function picture(
  tab: Tab,
  box: TargetBox,
  margin: number,
  scale = 1,
  region?: Region,
): Promise<string> {
  const [x, y, width, height] = region ?? [-margin, -margin, box.w + 2 * margin, box.h + 2 * margin];
  // A clip that begins outside the page makes the browser draw the page at a pixel ratio of 1.
  const clip = { x: Math.max(0, box.x + x), y: Math.max(0, box.y + y), width, height, scale };
  return (
    await tab.send<{ data: string }>("Page.captureScreenshot", {
      format: "png",
      captureBeyondViewport: true,
      clip,
    })
  ).data;
}

/** The browser knows of no element at a point outside its viewport, so all of the element is brought into it. */
export async function wholeInView<Result>(
  tab: Tab,
  select: string | undefined,
  work: () => Promise<Result>,
): Promise<Result> {
  const probe = tab.inPage("probe");
  const before = tab.viewport;
  const height = Math.ceil((await probe.boxOf(select))?.h ?? 0) + 16;
  if (height <= before.height) return work();
  await tab.resize({ ...before, height });
  await probe.frames(2);
  await probe.boxOf(select);
  const result = await work();
  await tab.resize(before);
  return result;
}
