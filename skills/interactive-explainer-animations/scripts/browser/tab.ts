import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { type PageModules, pageCode } from "./page-code";
import { type Browser, launch, Refusal } from "./pipe";

const LOAD_MS = 10_000;

interface Thrown {
  text: string;
  exception?: { description?: string };
}

export interface Viewport {
  width: number;
  height: number;
  /** Device pixels a CSS pixel. */
  scale: number;
}

/** What differs between the tools. */
export interface Tool {
  profile: string;
  /** How many characters of a console line and of an exception are kept. */
  consoleLimit: number;
  exceptionLimit: number;
  tellThrown?(details: object): string;
}

export interface Visit extends Viewport {
  /** A file or an address. */
  page: string;
  reduced?: boolean;
  theme?: string;
  /** Scripts that run before the page's own. */
  early?: string[];
  /** By how much the processor is slowed. */
  throttle?: number;
}

/** A page module whose functions are called from outside. Arguments and results travel as JSON. */
export type Remote<Module> = {
  [Name in keyof Module]: Module[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never;
};

const describe = ({ exception, text }: Thrown) => exception?.description ?? text;

export class Tab {
  /** The page's console errors, warnings and uncaught exceptions. */
  readonly problems: string[] = [];
  /** Its script broke off: what it draws may not be there to be checked. */
  hasThrown = false;
  viewport: Viewport = { width: 0, height: 0, scale: 1 };
  private readonly loaded = new Set<string>();

  private constructor(
    private readonly browser: Browser,
    private readonly tool: Tool,
    private readonly targetId: string,
    private readonly sessionId: string,
  ) {}

  static async open(browser: Browser, tool: Tool, background = false): Promise<Tab> {
    const { targetId } = await browser.send<{ targetId: string }>("Target.createTarget", {
      url: "about:blank",
      background,
    });
    const { sessionId } = await browser.send<{ sessionId: string }>("Target.attachToTarget", {
      targetId,
      flatten: true,
    });
    return new Tab(browser, tool, targetId, sessionId);
  }

  send<Result = unknown>(method: string, params?: object): Promise<Result> {
    return this.browser.send(method, params, this.sessionId);
  }

  async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.send<{
      result: { value?: unknown };
      exceptionDetails?: Thrown;
    }>("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true });
    if (exceptionDetails) throw new Error((this.tool.tellThrown ?? describe)(exceptionDetails));
    return result.value;
  }

  inPage<Name extends keyof PageModules>(name: Name): Remote<PageModules[Name]> {
    const place = `globalThis[Symbol.for("iso-tools/${name}")]`;
    const call = async (member: string, args: unknown[]) => {
      if (!this.loaded.has(name)) await this.evaluate(`void (${place} ??= ${pageCode(name)})`);
      this.loaded.add(name);
      // An argument that is left out must stay so: JSON would make it null.
      return this.evaluate(
        `${place}.${member}(${args.map((value) => JSON.stringify(value) ?? "undefined")})`,
      );
    };
    return new Proxy({} as Remote<PageModules[Name]>, {
      get:
        (_, member: string) =>
        (...args: unknown[]) =>
          call(member, args),
    });
  }

  async resize({ width, height, scale }: Viewport): Promise<void> {
    this.viewport = { width, height, scale };
    await this.send("Emulation.setDeviceMetricsOverride", {
      width,
      height,
      deviceScaleFactor: scale,
      mobile: width < 600,
    });
  }

  /** Lends a blank tab, for work that must not disturb this one. */
  async aside<Result>(work: (tab: Tab) => Promise<Result>): Promise<Result> {
    const tab = await Tab.open(this.browser, this.tool, true);
    const result = await work(tab);
    await this.browser.send("Target.closeTarget", { targetId: tab.targetId });
    return result;
  }

  async visit(visit: Visit): Promise<void> {
    this.listen();
    await this.send("Runtime.enable");
    await this.send("Page.enable");
    for (const source of visit.early ?? [])
      await this.send("Page.addScriptToEvaluateOnNewDocument", { source });
    const features = [
      ...(visit.reduced ? [{ name: "prefers-reduced-motion", value: "reduce" }] : []),
      ...(visit.theme ? [{ name: "prefers-color-scheme", value: visit.theme }] : []),
    ];
    if (features.length) await this.send("Emulation.setEmulatedMedia", { features });
    await this.resize(visit);
    if ((visit.throttle ?? 1) > 1)
      await this.send("Emulation.setCPUThrottlingRate", { rate: visit.throttle });

    // The load may be told before the navigation is answered. A page that never loads is taken as it is.
    const loaded = new Promise((done) => {
      this.browser.on("Page.loadEventFired", this.sessionId, done);
      setTimeout(done, LOAD_MS).unref();
    });
    const url = /^(?:https?|file):/.test(visit.page) ? visit.page : pathToFileURL(resolve(visit.page)).href;
    const { errorText } = await this.send<{ errorText?: string }>("Page.navigate", { url }).catch((error) => {
      if (error instanceof Refusal) return { errorText: error.message };
      throw error;
    });
    if (errorText) throw new Error(`Navigation failed: ${errorText}`);
    await loaded;
  }

  private listen() {
    const { browser, sessionId, tool, problems } = this;
    browser.on<{ type: string; args: { value?: unknown; description?: string }[] }>(
      "Runtime.consoleAPICalled",
      sessionId,
      ({ type, args }) => {
        const text = args.map(({ value, description }) => value ?? description ?? "").join(" ");
        if (type === "error" || type === "warning")
          problems.push(`console.${type}: ${text.slice(0, tool.consoleLimit)}`);
      },
    );
    browser.on<{ exceptionDetails: Thrown }>("Runtime.exceptionThrown", sessionId, ({ exceptionDetails }) => {
      problems.push(`exception: ${describe(exceptionDetails)}`.slice(0, tool.exceptionLimit));
      this.hasThrown = true;
    });
    // A click may lead to another page, which has none of our modules.
    browser.on("Runtime.executionContextsCleared", sessionId, () => this.loaded.clear());
  }

  printProblems(): void {
    console.log(this.problems.join("\n") || "console: clean");
  }
}

/** Shows a page in a browser of its own for the length of `work`. */
export async function withPage<Result>(
  tool: Tool,
  visit: Visit,
  work: (tab: Tab) => Promise<Result>,
): Promise<Result> {
  const browser = await launch(tool.profile);
  try {
    const tab = await Tab.open(browser, tool);
    await tab.visit(visit);
    return await work(tab);
  } finally {
    await browser.close();
  }
}

export function writeFile(path: string, content: string, encoding: "utf8" | "base64"): string {
  mkdirSync(dirname(resolve(path)), { recursive: true });
  writeFileSync(path, content, encoding);
  return resolve(path);
}
