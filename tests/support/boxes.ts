import type { Page } from "puppeteer-core";

/** Presses a button of the host's message box or chooser by its text. */
export async function pressButton(page: Page, text: string) {
  // Found and pressed in one step: a box that has just opened may still be drawn anew.
  await page.waitForFunction(
    (wanted) => {
      const buttons = [...document.querySelectorAll("host-box")].flatMap((box) => [
        ...(box.shadowRoot?.querySelectorAll("button") ?? []),
      ]);
      const button = buttons.find((one) => one.textContent?.trim() === wanted);
      button?.click();
      return !!button;
    },
    {},
    text,
  );
}

/** Waits until the box complains about something. */
export const boxComplains = (page: Page) =>
  page.waitForFunction(
    () => document.querySelector("host-box")?.shadowRoot?.querySelector("[role=alert]")?.textContent,
  );

/** Types a path into the host's file chooser and accepts it. */
export async function choosePath(page: Page, path: string, button: string) {
  const input = await page.waitForSelector('host-box >>> input[name="path"]');
  await input?.evaluate((element, value) => {
    (element as HTMLInputElement).value = value;
  }, path);
  await pressButton(page, button);
}
