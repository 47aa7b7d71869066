import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll } from "vitest";
import type { Replica } from "../shell/replica";
import type { ShellState } from "../shell/state";
import { type Canvas, type CanvasModule, createCanvas } from "./core/canvas";
import { coreModules, fields } from "./modules";

/** A page's timers end with it: those of an earlier test would save its projects into the next one's. */
function ownTimers() {
  const started: NodeJS.Timeout[] = [];
  for (const name of ["setTimeout", "setInterval"] as const) {
    const start = globalThis[name] as typeof setTimeout;
    const recorded = (...given: Parameters<typeof setTimeout>) => {
      const timer = start(...given);
      started.push(timer);
      return timer;
    };
    Object.assign(globalThis, { [name]: recorded });
  }
  const end = () => started.splice(0).forEach(clearTimeout);
  afterAll(end);
  return end;
}
const endTimers = ownTimers();

const pageMarkup = (name: string) => readFileSync(join(import.meta.dirname, "..", name), "utf8");

/** The shell while its user looks at the canvas. What a test does not give it does nothing. */
function quietShell(toasts: string[]): Replica {
  const given: Partial<Replica> = {
    showToast: (message) => void toasts.push(message),
    state: { route: "canvas", chatMentions: [] as unknown[] } as ShellState,
    modalRoot: Object.assign(document.createElement("div"), { hidden: true }),
    exportChatHistory: () => [],
    // Signed in, and able to pay.
    requireModelLogin: () => true,
    requireQuota: async () => true,
    handleModelAuthError: async () => false,
    handleQuotaShortfall: async () => false,
  };
  return new Proxy(given as Replica, {
    get: (own, name) => (name in own ? Reflect.get(own, name) : () => undefined),
  });
}

/**
 * A canvas with its core and basic node kinds over the real markup, for module tests (they run with
 * `// @vitest-environment happy-dom`). `toasts` gathers what the user would read.
 */
export function testCanvas(...modules: CanvasModule[]): { canvas: Canvas; toasts: string[] } {
  endTimers();
  document.body.innerHTML = ["canvas/markup.html", "canvas/panels/markup.html", "conversation/pane.html"]
    .map(pageMarkup)
    .join("");
  const toasts: string[] = [];
  window.replica = quietShell(toasts);
  const canvas = createCanvas(fields);
  // Until generation is installed, which most tests do without.
  canvas.modelListFor = () => [];
  for (const install of [...coreModules, ...modules]) install(canvas);
  return { canvas, toasts };
}

/** The project store as the page sees it: documents by name, each with an id; `next` decides over the next answers. */
export function fakeProjects() {
  const files = new Map<string, { projectId: string; doc: any }>();
  const saves: any[] = [];
  const next: { load?: () => Promise<unknown> | unknown; save?: () => Promise<unknown> | unknown } = {};
  let counter = 0;
  const refuse = (code: string, message: string) => ({ ok: false, error: { code, message } });

  const projects = {
    async load({ projectName }: { projectName?: string } = {}) {
      const own = await next.load?.();
      if (own) return own;
      const file = files.get(projectName ?? "");
      if (!file) return { ...refuse("NO_PROJECT", "找不到项目"), empty: true };
      return {
        ok: true,
        projectId: file.projectId,
        folderId: "",
        doc: { projectName, doc: structuredClone(file.doc) },
      };
    },
    async list() {
      return { ok: true, projects: [...files].map(([name, { projectId }]) => ({ name, projectId })) };
    },
    async save(request: any) {
      const sent = structuredClone(request);
      const own = await next.save?.();
      if (own) return own;
      const { projectName, renameFrom, expectedProjectId, doc } = sent;
      if (renameFrom && files.has(projectName))
        return refuse("PROJECT_EXISTS", `已存在项目「${projectName}」`);
      const before = files.get(renameFrom ?? projectName);
      if (!renameFrom && expectedProjectId && before?.projectId !== expectedProjectId) {
        return refuse("PROJECT_CHANGED", "目标项目已改名或删除，请重新定位");
      }
      if (!before) counter += 1;
      const projectId = before?.projectId ?? `id-${counter}`;
      if (renameFrom) files.delete(renameFrom);
      files.set(projectName, { projectId, doc });
      saves.push(sent);
      return { ok: true, projectId };
    },
    async forget({ projectName }: { projectName: string }) {
      files.delete(projectName);
      return { ok: true };
    },
  };
  return { projects, files, saves, next };
}
