import type { Clipboard, ClipboardContent } from "../clipboard";
import type { HostServer } from "../server";
import type { DevtoolsData } from "./devtools";
import type { DrivenBrowser } from "./start";

export interface BrowserClipboardOptions {
  server: HostServer;
  /** The browser of the windows, while one runs. */
  running(): Promise<DrivenBrowser> | undefined;
  /** Paths of files that were copied in a file manager. */
  copiedFiles(): Promise<string[]>;
}

const ORIGIN = "clipboard";
const EMPTY = { text: "", html: "", image: null, files: [] };

// These run in the page: its functions get text and base64, because that is what the debugger carries.
const READ = `(async () => {
  const found = {};
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const blob = await item.getType(type).catch(() => null);
      if (!blob) continue;
      const address = await new Promise((resolve) => {
        const reader = new FileReader();
        reader.onload = () => resolve(reader.result);
        reader.readAsDataURL(blob);
      });
      found[type] = address.slice(address.indexOf(",") + 1);
    }
  }
  return found;
})()`;
const WRITE = `(async (parts) => {
  const blobs = {};
  for (const [type, base64] of Object.entries(parts)) {
    blobs[type] = await (await fetch("data:" + type + ";base64," + base64)).blob();
  }
  await navigator.clipboard.write([new ClipboardItem(blobs)]);
})`;

/** The system's clipboard, reached through a page that nobody sees and that alone has the right to it. */
export function createBrowserClipboard({ server, running, copiedFiles }: BrowserClipboardOptions): Clipboard {
  const pages = new WeakMap<DrivenBrowser, Promise<string>>();
  server.handleOrigin(ORIGIN, () => new Response("", { headers: { "content-type": "text/plain" } }));

  async function open({ devtools }: DrivenBrowser): Promise<string> {
    const origin = `http://${ORIGIN}.${server.domain}`;
    await devtools.send("Browser.grantPermissions", {
      origin,
      permissions: ["clipboardReadWrite", "clipboardSanitizedWrite"],
    });
    const { targetId } = await devtools.send("Target.createTarget", { url: "about:blank", hidden: true });
    const { sessionId } = await devtools.send("Target.attachToTarget", { targetId, flatten: true });
    await devtools.send("Emulation.setFocusEmulationEnabled", { enabled: true }, sessionId);
    await devtools.send("Page.navigate", { url: origin }, sessionId);
    return sessionId;
  }

  async function evaluate(expression: string): Promise<DevtoolsData> {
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
  }

  return {
    async read() {
      const [found, files] = await Promise.all([
        evaluate(READ).catch(() => ({})),
        copiedFiles().catch(() => []),
      ]);
      const bytes = (type: string) => Buffer.from(found[type] ?? "", "base64");
      return {
        ...EMPTY,
        text: bytes("text/plain").toString("utf8"),
        html: bytes("text/html").toString("utf8"),
        image: found["image/png"] ? bytes("image/png") : null,
        files,
      };
    },
    async write({ text, html, image }: Partial<ClipboardContent>) {
      const parts: Record<string, string> = {};
      if (image) parts["image/png"] = Buffer.from(image).toString("base64");
      if (html) parts["text/html"] = Buffer.from(html).toString("base64");
      if (text || Object.keys(parts).length === 0) {
        parts["text/plain"] = Buffer.from(text ?? "").toString("base64");
      }
      await evaluate(`${WRITE}(${JSON.stringify(parts)})`);
    },
  };
}
