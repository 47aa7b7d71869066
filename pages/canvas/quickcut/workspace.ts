// The editor's page in a frame over the canvas, and the canvas's end of their messages.
import { servedAddress } from "../../../common/addresses";
import { ratioOf } from "../../../common/quickcut/clips";
import { type FromEditor, type Handlers, hear } from "../../../common/quickcut/messages";
import { ensureQuickCutTracks, type QuickCutState } from "../../../common/quickcut/timeline";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { createExports, type Send, storeTimeline } from "./export";
import { importLocalIntoQuickCut, quickCutAssets, seedEditorFromCanvas } from "./pool";

/**
 * The open editor as the rest of the canvas sees it; quickWorkspace is null while there is none.
 */
interface Workspace {
  /**
   * The mark taken at opening, not a plain name, so that the project is still found by it after a
   * rename.
   */
  project: string;
  /** Gives the page the cut as it is stored. */
  showCut(): void;
  close(): void;
}

declare module "../core/canvas" {
  interface Canvas {
    /** The cut of the project that is being worked on. */
    ensureQuickCutState(): QuickCutState;
    quickWorkspace: Workspace | null;
    openQuickCutWorkspace(options?: { anchor?: CanvasNode }): void;
    /** Opens the editor with this node's film on its timeline. */
    addLinkToClip(node: CanvasNode): void;
  }
}

const PAGE = "kelvo-app://app/quickcut/index.html";
/** The page speaks when its scripts run, so one that is loaded and silent is broken. */
const SILENCE = 2000;

/** Above a page whose files were replaced under the running program: it has no way out of its own. */
function wayOut(restart: (() => void) | undefined, close: () => void): HTMLElement {
  const bar = Object.assign(document.createElement("div"), { className: "quickcut-way-out" });
  const button = (label: string, press: () => void) => {
    const made = Object.assign(document.createElement("button"), { className: "button", type: "button" });
    made.textContent = label;
    made.addEventListener("click", press);
    bar.append(made);
  };
  // Without the desktop bridge nothing can restart the app, so only the way back to the canvas is
  // offered.
  if (restart) button("重启应用", restart);
  button("返回画布", close);
  return bar;
}

/**
 * The frame loads, the page says ready, the timeline is seeded once, and then the page is sent the
 * cut. From there on it reports its changes and the canvas stores them. The message listener and
 * the theme observer belong to one opening, and close removes both.
 */
export function installQuickCutWorkspace(canvas: Canvas) {
  const { state } = canvas;
  const exportQuickCut = createExports(canvas);
  const root = document.documentElement;
  const isShown = (project: string) => canvas.resolveProjectName(project) === state.projectName;
  // The theme travels in the fragment, so a change of theme alone does not load the page anew and
  // lose what it holds.
  const pageAddress = () =>
    `${servedAddress(PAGE, location.port)}${"ownWindow" in root.dataset ? "?own" : ""}#${root.dataset.theme}`;

  function openQuickCutWorkspace({ anchor }: { anchor?: CanvasNode } = {}) {
    const project = canvas.projectMark();
    const frame = Object.assign(document.createElement("iframe"), {
      className: "quickcut-frame",
      title: "快剪台",
      allow: "autoplay; clipboard-write",
      src: pageAddress(),
    });
    const overlay = Object.assign(document.createElement("div"), { className: "quickcut-workspace" });
    overlay.append(frame);
    // Messages are sent to this origin alone and heard from it alone, so it is read from the
    // address that the frame was given.
    const { origin } = new URL(frame.src);
    const send: Send = (type, payload) =>
      frame.contentWindow?.postMessage({ source: "kelvo", type, payload }, origin);
    const assets = () => quickCutAssets(canvas, canvas.ensureQuickCutState(), anchor?.id);
    // Set at the first ready and then kept: a page that says ready again waits for the same
    // seeding and does not start a second one.
    let seeding: Promise<void> | undefined;
    let isSeeded = false;
    let silence: ReturnType<typeof setTimeout> | undefined;
    let bar: HTMLElement | undefined;
    const { app } = canvas.bridge ?? {};
    frame.addEventListener("load", () => {
      // The page may have spoken before its load event. Then seeding is already set, and a timer
      // started now would put the bar over a working page.
      if (seeding || bar) return;
      silence = setTimeout(() => {
        bar = wayOut(app && (() => void app.relaunch()), close);
        overlay.prepend(bar);
      }, SILENCE);
    });

    function showCut() {
      // A page that had the cut before the seeding would report it back without.
      if (!isSeeded || !isShown(project)) return;
      const { title, exportRatio, tracks } = canvas.ensureQuickCutState();
      send("quickcut:init", {
        title,
        ratio: ratioOf(exportRatio),
        tracks,
        assets: assets(),
        canAnalyze: !!canvas.bridge?.quickcut,
      });
    }

    const handlers: Handlers<FromEditor> = {
      async ready() {
        clearTimeout(silence);
        bar?.remove();
        // A failed seeding is swallowed, so that the page still gets the cut as it is instead of
        // waiting for good.
        seeding ??= seedEditorFromCanvas(canvas, project, anchor?.id).catch(() => undefined);
        await seeding;
        isSeeded = true;
        showCut();
      },
      // No project is passed along here, so it is the check in onMessage that keeps a page from
      // writing its timeline into another project's cut.
      change: (timeline) => Array.isArray(timeline.tracks) && storeTimeline(canvas, timeline),
      close,
      async import() {
        const added = await importLocalIntoQuickCut(canvas, project);
        if (added.length > 0) send("quickcut:assets", { assets: added });
      },
      "refresh-assets": ({ silent }) => send("quickcut:assets", { assets: assets(), silent }),
      async analyze({ reqId = "", src = "", kind = "" }) {
        const answer = await canvas.bridge?.quickcut.analyze({ src, kind }).catch(() => undefined);
        // An answer goes out in any case and carries the request's id. Without a bridge, or after
        // a failure, ok is false and data is null.
        send("quickcut:analyzed", { reqId, src, ok: !!answer?.ok, data: answer?.ok ? answer.data : null });
      },
      export: ({ timeline }) => exportQuickCut(project, timeline, send),
    };
    const onMessage = (event: MessageEvent) =>
      isShown(project) && hear(event, { window: frame.contentWindow, origin, tag: "quickcut" }, handlers);
    // Using replace leaves no entry in the history, so going back does not step through old
    // themes.
    const theme = new MutationObserver(() => frame.contentWindow?.location.replace(pageAddress()));

    // Called by the cover, the bar, the page itself or a change of project. It uses uncover, which
    // is declared below, so it must not run before canvas.cover has returned.
    function close() {
      clearTimeout(silence);
      window.removeEventListener("message", onMessage);
      theme.disconnect();
      uncover();
      document.body.classList.remove("is-quickcut-open");
      canvas.quickWorkspace = null;
    }

    const uncover = canvas.cover(overlay, close);
    window.addEventListener("message", onMessage);
    theme.observe(root, { attributeFilter: ["data-theme"] });
    document.body.classList.add("is-quickcut-open");
    canvas.quickWorkspace = { project, showCut, close };
    frame.focus();
  }

  const addLinkToClip = (anchor: CanvasNode) => openQuickCutWorkspace({ anchor });

  extend(canvas, {
    // The result is written back into the state, so what callers change on the returned cut stays
    // with the project.
    ensureQuickCutState: () => (state.quickcut = ensureQuickCutTracks(state.quickcut)),
    quickWorkspace: null,
    openQuickCutWorkspace,
    addLinkToClip,
  });
  // A project that was only renamed keeps its editor.
  canvas.hooks.projectShown.add(() => {
    // Left open over another project, the editor would have all its messages ignored.
    if (canvas.quickWorkspace && !isShown(canvas.quickWorkspace.project)) canvas.quickWorkspace.close();
  });
  canvas.addActions.set("editor", () => openQuickCutWorkspace());
  canvas.toolbarTools.add({
    id: "clip",
    label: "剪辑",
    desc: "把这段视频放上时间线，和别的素材剪成一条",
    icon: "scissors",
    on: "film",
    place: "bar",
    order: 5,
    send: addLinkToClip,
  });
}
