import { join } from "node:path";
import type { Page } from "puppeteer-core";
import type { Program } from "./rig";

/** Shows the canvas of a project, a new one where there is none of that name. */
export async function openProject(page: Page, name: string) {
  await page.evaluate((project) => {
    const { state, registerProject, openWorkspace } = window.replica!;
    if (!state.projects.some((known) => known.name === project)) registerProject(project);
    openWorkspace(project);
  }, name);
  await page.waitForSelector("#canvasPage:not([hidden])");
}

/** Makes a canvas as a person does, from the library. */
export async function newCanvas(page: Page) {
  await page.click("[data-route='projects']");
  await page.click("#createButton");
  await page.click("[data-create='canvas']");
  await page.waitForSelector("#canvasPage:not([hidden])");
}

/** Sends a message to the agent as soon as it takes one: its last answer can be read before that run has ended. */
export async function say(page: Page, text: string) {
  await page.waitForFunction(() => !window.replica!.isChatBusy() || window.replica!.takesWords());
  await page.evaluate((text) => {
    const input = document.querySelector<HTMLTextAreaElement>("#chatInput")!;
    input.value = text;
    input.form!.requestSubmit();
  }, text);
}

/** Waits until the conversation says so. */
export const hears = (page: Page, text: string) =>
  page.waitForFunction(
    (text) => document.querySelector("#chatMessages")?.textContent?.includes(text),
    {},
    text,
  );

/** Waits for a toast that came after the last one that was waited for. */
export const toast = (page: Page, text: string) =>
  page.waitForFunction(
    (text) => {
      const { toasts } = window as unknown as { toasts: string[] };
      const at = toasts.findIndex((toast) => toast.includes(text));
      return at >= 0 && toasts.splice(0, at + 1);
    },
    {},
    text,
  );

/** Answers the dialog that asks before a tool works, and gives back what it said. */
export async function decide(page: Page, button: "Approve" | "Reject" = "Approve"): Promise<string> {
  await page.waitForSelector(`#toolConfirm${button}:not([disabled])`);
  const text = await page.$eval(".modal", (modal) => modal.textContent ?? "");
  await page.click(`#toolConfirm${button}`);
  // The next one asks in the same place.
  await page.waitForFunction((text) => document.querySelector(".modal")?.textContent !== text, {}, text);
  return text;
}

/** Where a medium of the program lies on the disk. */
export const mediaFile = ({ userData }: Pick<Program, "userData">, src = "") =>
  join(userData, "media", decodeURIComponent(src.split("/").at(-1)!));
