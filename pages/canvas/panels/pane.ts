import { HUB_CHANGED, NOT_ATTACHED, type PluginRow } from "../../../common/plugins/records";
import { failureOf, reasonOf } from "../../../common/values";
import { createPluginFrame, type PluginFrame } from "../../plugin-frame";
import type { Canvas } from "../core/canvas";

const CHAT_HIDDEN = "is-workbench-hidden";

export interface PaneWish {
  pluginId: string;
  instance: string;
  title?: string;
  /** The picture that it is opened on. */
  sourceId?: string;
  /** Whoever talks to the agent goes on seeing the conversation. */
  keepChat?: boolean;
}

export type PluginPane = ReturnType<typeof createPluginPane>;

/** One panel plugin in the place of the canvas, which keeps its document and selection beneath. */
export function createPluginPane(canvas: Canvas, closed: () => void) {
  const { state } = canvas;
  const element = canvas.element("pluginPane");
  const toggle = canvas.element("pluginPaneChat");
  const chat = canvas.element("canvasChat");
  const host = canvas.bridge?.plugins;
  let pluginCache: PluginRow[] | null = null;
  let shown: (PaneWish & { frame: PluginFrame; uncover(): void; project(): string }) | undefined;
  /** Of two wishes that overlap, the later one counts. */
  let turn = 0;

  async function refreshCanvasPlugins() {
    pluginCache = (await host?.list().catch(() => undefined))?.data ?? [];
    return pluginCache;
  }

  const isWorkbenchChatHidden = () => chat.matches(`.${CHAT_HIDDEN}, .is-aside`);
  function paintToggle() {
    const hidden = isWorkbenchChatHidden();
    toggle.setAttribute("aria-pressed", String(!hidden));
    toggle.title = toggle.ariaLabel = hidden ? "显示右侧对话栏" : "收起对话栏，让工作台铺满";
  }
  function setWorkbenchChatHidden(hidden: boolean) {
    chat.classList.toggle(CHAT_HIDDEN, hidden);
    paintToggle();
  }

  function closePluginPane({ detach = true } = {}): boolean {
    if (!shown) return false;
    const { pluginId: id, instance, frame, uncover } = shown;
    shown = undefined;
    frame.remove();
    element.hidden = true;
    uncover();
    // The browser pane watches it.
    element.classList.remove("canvas-cover");
    canvas.element("canvasArea").append(element);
    setWorkbenchChatHidden(false);
    closed();
    canvas.renderImageToolbar();
    if (detach) host?.detachPane({ id, instance }).catch(() => undefined);
    return true;
  }

  /** Asking again for the panel that is shown closes it. */
  async function openPluginPane(wish: PaneWish): Promise<boolean> {
    const { pluginId: id, instance } = wish;
    if (!id || !instance) return false;
    if (!host) {
      canvas.toast("内嵌面板仅在 Kelvo Design 桌面版可用", "alert");
      return false;
    }
    if (shown?.pluginId === id && shown.instance === instance) return closePluginPane();
    const project = canvas.projectMark();
    const projectNow = () => canvas.resolveProjectName(project);
    turn += 1;
    const mine = turn;
    const config = await host
      .paneConfig({ id })
      .catch((error) => ({ ok: false as const, error: reasonOf(error) }));
    if (!config.ok) canvas.toast(config.error || "面板打不开", "alert");
    if (!config.ok || mine !== turn || projectNow() !== state.projectName) return false;

    closePluginPane();
    const uncover = canvas.cover(element, closePluginPane);
    // Requests keep their order, so the host knows the pane before the frame can ask anything.
    host.attachPane({ id, instance }).catch(() => undefined);
    let attaching: Promise<unknown> | undefined;
    const relayCall: typeof host.relayCall = async (request) => {
      try {
        return await host.relayCall(request);
      } catch (error) {
        if (failureOf(error).code !== NOT_ATTACHED || shown?.frame !== frame) throw error;
        // The page had lost the program for a moment, and was forgotten there with its pane.
        attaching ??= host.attachPane({ id, instance }).finally(() => (attaching = undefined));
        await attaching;
        return host.relayCall(request);
      }
    };
    const frame = createPluginFrame({ ...host, relayCall }, config.data, instance);
    shown = { ...wish, frame, uncover, project: projectNow };
    canvas.element("pluginPaneTitle").textContent = wish.title || config.data.name;
    canvas.element("pluginPaneBody").replaceChildren(frame.element);
    element.hidden = false;
    setWorkbenchChatHidden(!wish.keepChat);
    if (!wish.keepChat) frame.element.focus();
    canvas.toast(`「${config.data.name}」已开在工作台，右上角「退出工作台」回画布`);
    return true;
  }

  canvas.element("pluginPaneExit").addEventListener("click", () => closePluginPane());
  toggle.addEventListener("click", () => {
    const hide = !isWorkbenchChatHidden();
    if (!hide) canvas.ui.openChatPane();
    setWorkbenchChatHidden(hide);
  });
  // The conversation also steps aside by a button of its own.
  new MutationObserver(paintToggle).observe(chat, { attributeFilter: ["class"] });
  host?.onPaneClose(({ id, instance }) => {
    if (shown?.pluginId === id && shown.instance === instance) closePluginPane({ detach: false });
  });
  canvas.hooks.projectShown.add((name) => {
    if (shown && shown.project() !== name) closePluginPane();
  });
  // When the operation that changed it is over.
  const incomingChanged = () =>
    queueMicrotask(() => host?.emitHubEvent({ instance: "", event: HUB_CHANGED, data: null }));
  canvas.hooks.edgesChanged.add(incomingChanged);
  canvas.hooks.resultLanded.add(incomingChanged);

  return {
    element,
    openPluginPane,
    closePluginPane,
    refreshCanvasPlugins,
    /** Null until the list has been fetched. */
    plugins: () => pluginCache,
    isPluginPaneOpen: () => !!shown,
    /** The picture that a panel works on: the one its pane was opened from, else the node that it is named after. */
    sourceOf: (instance: string) => (shown?.instance === instance && shown.sourceId) || instance,
    async openPluginWorkbench(pluginId: string, instance = `wb-${pluginId}`, { keepChat = false } = {}) {
      const plugin = (await refreshCanvasPlugins()).find(({ id }) => id === pluginId);
      return !!plugin && openPluginPane({ pluginId, instance, title: plugin.name, keepChat });
    },
  };
}
