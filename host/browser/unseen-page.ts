import type { HostServer } from "../server";
import type { DevtoolsData } from "./devtools";
import type { DrivenBrowser } from "./start";

export interface UnseenPageOptions {
  server: HostServer;
  /** The browser of the windows, while one runs. */
  running(): Promise<DrivenBrowser> | undefined;
}

/** Runs a script there and answers its value; fails while no browser runs. */
export type Evaluate = (expression: string) => Promise<DevtoolsData>;

/** macOS writes it on each notice. */
const ORIGIN = "desktop";

/** A page that nobody sees and that alone has the right to the clipboard and to notices. */
export function createUnseenPage({ server, running }: UnseenPageOptions): Evaluate {
  const pages = new WeakMap<DrivenBrowser, Promise<string>>();
  server.handleOrigin(ORIGIN, () => new Response("", { headers: { "content-type": "text/plain" } }));

  async function open({ devtools }: DrivenBrowser): Promise<string> {
    const origin = `http://${ORIGIN}.${server.domain}`;
    await devtools.send("Browser.grantPermissions", {
      origin,
      permissions: ["clipboardReadWrite", "clipboardSanitizedWrite", "notifications"],
    });
    const { targetId } = await devtools.send("Target.createTarget", { url: "about:blank", hidden: true });
    const { sessionId } = await devtools.send("Target.attachToTarget", { targetId, flatten: true });
    await devtools.send("Emulation.setFocusEmulationEnabled", { enabled: true }, sessionId);
    await devtools.send("Page.navigate", { url: origin }, sessionId);
    return sessionId;
  }

  return async (expression) => {
    const browser = await running();
    if (!browser) throw new Error("没有打开的窗口");
    let page = pages.get(browser);
    if (!page) {
      page = open(browser);
      page.catch(() => pages.delete(browser));
      pages.set(browser, page);
    }
    const { result, exceptionDetails } = await browser.devtools.send(
      "Runtime.evaluate",
      { expression, awaitPromise: true, returnByValue: true },
      await page,
    );
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  };
}
