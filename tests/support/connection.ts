import type { Page } from "puppeteer-core";

/** Loads the page anew as one that can lose its way to the program; it finds it again by itself. */
export async function reloadLosable(page: Page) {
  await page.evaluateOnNewDocument(() => {
    const Socket = WebSocket;
    window.WebSocket = class extends Socket {
      constructor(...address: ConstructorParameters<typeof WebSocket>) {
        super(...address);
        window.addEventListener("lose-program", () => this.close());
      }
    };
  });
  await page.reload();
}

export const loseProgram = (page: Page) =>
  page.evaluate(() => void window.dispatchEvent(new Event("lose-program")));
