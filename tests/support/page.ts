import { vi } from "vitest";
import { assemble } from "../../build/markup.mjs";
import type { Replica } from "../../pages/shell/replica";
import { wholeBridge } from "./bridge";

interface Surroundings {
  /** Local storage as an earlier visit left it; everything but text is stored as JSON. */
  stored?: Record<string, unknown>;
  /** Groups of `kelvoDesktop`; without any the page runs in a plain browser tab. */
  desktop?: Record<string, unknown>;
  /** Members of `canvasDemo`. */
  canvas?: Record<string, unknown>;
}

let heard: Parameters<Document["addEventListener"]>[] = [];

/** What a test leaves out of its canvas does nothing. */
const wholeCanvas = (members: object) =>
  new Proxy(members, {
    get: (given, name) => Reflect.get(given, name) ?? (() => (name === "getProjectName" ? "" : undefined)),
  });

/** The main window's page with a freshly started shell, in a test that runs with happy-dom. */
export async function openPage({ stored = {}, desktop, canvas }: Surroundings = {}): Promise<Replica> {
  for (const [type, listener, options] of heard) document.removeEventListener(type, listener, options);
  heard = [];
  const addEventListener = Document.prototype.addEventListener;
  document.addEventListener = (...args: Parameters<Document["addEventListener"]>) => {
    heard.push(args);
    addEventListener.apply(document, args);
  };

  localStorage.clear();
  for (const [key, value] of Object.entries(stored)) {
    localStorage.setItem(key, typeof value === "string" ? value : JSON.stringify(value));
  }
  document.body.innerHTML = assemble("shell/markup.html");
  Object.assign(window, {
    kelvoDesktop: desktop && wholeBridge(desktop),
    canvasDemo: canvas && wholeCanvas(canvas),
  });
  vi.resetModules();
  await import("../../pages/shell/index");
  return window.replica!;
}

export const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));

export const press = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();

export const type = (selector: string, text: string) => {
  const field = document.querySelector<HTMLInputElement>(selector)!;
  field.value = text;
  field.dispatchEvent(new Event("input", { bubbles: true }));
};

export const key = (name: string, target: Element = document.body, options: KeyboardEventInit = {}) =>
  target.dispatchEvent(
    new KeyboardEvent("keydown", { key: name, bubbles: true, cancelable: true, ...options }),
  );
