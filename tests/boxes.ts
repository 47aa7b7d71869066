import type { ElementHandle, Page } from "puppeteer-core";

/** Presses a button of the host's message box or chooser by its text. */
export async function pressButton(page: Page, text: string) {
  const button = await page.waitForFunction(
    (wanted) => {
      const buttons = [...document.querySelectorAll("host-box")].flatMap((box) => [
        ...(box.shadowRoot?.querySelectorAll("button") ?? []),
      ]);
      return buttons.find((one) => one.textContent?.trim() === wanted);
    },
    {},
    text,
  );
  await (button as ElementHandle<HTMLButtonElement>).click();
}

/** Types a path into the host's file chooser and accepts it. */
export async function choosePath(page: Page, path: string, button: string) {
  const input = await page.waitForSelector('host-box >>> input[name="path"]');
  await input?.evaluate((element, value) => {
    (element as HTMLInputElement).value = value;
  }, path);
  await pressButton(page, button);
}
