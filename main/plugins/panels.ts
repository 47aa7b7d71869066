/*
 * Opens, expands and closes panels and carries method calls to them and back. The host side serves
 * the program and its agents; the operations side takes what the panels send. A call finds its
 * surface, expands it if it is a card, waits until it is ready, sends a request with a call id,
 * and is settled when plugin.response brings that id back. Page, methods and snapshot live on the
 * surface, and the waits look at it again when it changes.
 */
import { plugins as table } from "../../common/channels/plugins";
import {
  CARD_EXPANDED,
  type HostAnswer,
  METHOD_REQUEST,
  type PluginRecord,
} from "../../common/plugins/records";
import { asText, cutTo, failureOf, fieldsOf, listOf, reasonOf } from "../../common/values";
import type { Host } from "../../host";
import type { PanelCanvas } from "./canvas";
import type { Operations } from "./hub";
import type { Manifests } from "./manifests";
import { createPending } from "./pending";
import { PANEL_ORIGIN } from "./scheme";
import type { Surface, Surfaces } from "./surfaces";

const SNAPSHOT_MAX = 6000;

export interface PanelsOptions {
  manifests: Manifests;
  surfaces: Surfaces;
  panelCanvas: PanelCanvas;
  windows: Pick<Host["windows"], "open" | "real">;
  openLimit: number;
}

/**
 * The const assertion keeps ok as the literal false, by which callers can tell a failure from an
 * answer with data.
 */
export const unknownPlugin = (id: string) => ({ ok: false, error: `插件 ${id} 不存在或清单不合法` }) as const;
const notOpen = (name: string) =>
  ({ ok: false, code: "plugin_not_open", error: `${name} 面板没有打开，请先 open_plugin_panel` }) as const;
const coded = (code: string, message: string) => Object.assign(new Error(message), { code });

/** Opens and closes panels, and calls the methods that they register. */
export function createPanels({ manifests, surfaces, panelCanvas, windows, openLimit }: PanelsOptions) {
  const { getPlugin, scan } = manifests;
  const calls = createPending<Surface>("method");
  // Calls to a closed panel fail at once; otherwise each would wait for its own limit, which can
  // be 300 seconds.
  surfaces.onClosed((closed) => calls.rejectWhere((one) => one === closed, coded("cancelled", "面板已关闭")));

  const openInstances = (id: string) => surfaces.all(id).map(({ instance }) => instance);
  const isCard = (id: string, instance: string) =>
    surfaces.all(id).some((one) => one.instance === instance && one.card);
  // Picks what callers may see of a surface; its page and window are left out.
  const told = ({ id, instance, card, methods = [] }: Surface) => ({ id, instance, card, methods });

  // The surface leaves the list before its window closes, since the window's closed callback asks
  // for the same removal. A pane has no window, so its page is told to drop it.
  function close(surface: Surface) {
    const { id, instance, window, page } = surface;
    surfaces.remove(surface);
    if (window) window.close();
    else page?.send(table.onPaneClose.channel, { id, instance });
  }

  function expand(surface: Surface) {
    surface.card = false;
    surfaces.tell(surface, CARD_EXPANDED);
  }

  // A panel is ready once it has a page and is a card, has registered its methods, or belongs to a
  // plugin that declares none. An empty list counts as registered. Callers take a missing surface
  // as a panel that did not become ready.
  const whenReady = ({ id, methodCount }: PluginRecord, instance?: string) =>
    surfaces.until(() => {
      const surface = surfaces.find(id, instance);
      return surface?.page && (surface.card || surface.methods || methodCount === 0) ? surface : undefined;
    }, openLimit);

  // Without real windows the canvas is asked for a pane, and the surface is added later, when the
  // page attaches it. With them the surface is added here, still without a page, which
  // attachWindow fills in.
  async function show({ id, name, width, height, displayMode }: PluginRecord, instance: string) {
    if (!windows.real) return panelCanvas.ask("openPane", { id, instance });
    const surface: Surface = {
      id,
      instance,
      card: displayMode === "launcher",
      window: windows.open(
        { origin: PANEL_ORIGIN, title: name, width, height, aside: true },
        { closed: () => surfaces.remove(surface), failed: () => close(surface) },
      ),
    };
    surfaces.add(surface);
  }

  // Gives the newest snapshot among the plugin's open instances, or of the one named: of two taken
  // at 10 and 20, the one at 20. Null when there is none.
  function getState(id: string, instance?: string) {
    const known = surfaces
      .all(id)
      .filter((one) => !instance || one.instance === instance)
      .flatMap((one) => (one.snapshot ? [{ ...one.snapshot, instance: one.instance }] : []));
    return known.sort((a, b) => b.at - a.at)[0] ?? null;
  }

  const host = {
    scan,
    getPlugin,
    openInstances,
    isCard,
    getState,

    // Also answers for a closed panel, with open false and an empty state; null means that the
    // plugin itself is missing or invalid.
    describe(id: string, instance?: string) {
      const plugin = getPlugin(id);
      if (!plugin) return null;
      const surface = surfaces.find(id, instance);
      return {
        ...plugin,
        instance: surface?.instance ?? instance ?? "",
        open: !!surface,
        card: surface?.card ?? false,
        openInstances: openInstances(id),
        state: surface?.snapshot?.state ?? "",
        stateAt: surface?.snapshot?.at ?? null,
      };
    },

    /** Answers when the panel can be called. */
    async openPanel(id: string, instance?: string): Promise<HostAnswer<ReturnType<typeof told> & object>> {
      const plugin = getPlugin(id);
      if (!plugin) return unknownPlugin(id);
      // An open panel is brought forward and reused, and the answer says so.
      const open = surfaces.find(id, instance);
      open?.window?.show();
      try {
        if (!open) await show(plugin, instance ?? "");
      } catch (error) {
        return { ok: false, error: `面板打不开：${reasonOf(error)}` };
      }
      const surface = await whenReady(plugin, instance);
      if (!surface) return { ok: false, error: "面板打不开" };
      const data = { ...told(surface), name: plugin.name, reused: !!open, pane: !surface.window };
      return { ok: true, data };
    },

    async expandPanel(id: string, instance?: string): Promise<HostAnswer<object>> {
      const plugin = getPlugin(id);
      if (!plugin) return unknownPlugin(id);
      const surface = surfaces.find(id, instance);
      if (!surface) return notOpen(instance || id);
      // A panel that is no longer a card counts as a success, so asking twice is not an error.
      if (!surface.card) return { ok: true, data: { ...told(surface), expanded: false, already: true } };
      expand(surface);
      if (!(await whenReady(plugin, surface.instance))) return { ok: false, error: "面板打不开" };
      // The surface is read again after the wait, so the answer holds the methods that it
      // registered meanwhile.
      return { ok: true, data: { ...told(surface), expanded: true } };
    },

    /** Never rejects. */
    async callMethod(
      id: string,
      method: string,
      args: unknown,
      instance?: string,
    ): Promise<HostAnswer<unknown>> {
      const plugin = getPlugin(id);
      const surface = surfaces.find(id, instance);
      if (!plugin || !surface) return notOpen(instance || id);
      // The manifest decides what may be called, not the list that the panel registered. The error
      // names the declared methods, so the caller can choose again.
      const declared = plugin.methods.find(({ name }) => name === method);
      if (!declared) {
        const names = plugin.methods.map(({ name }) => name).join(" / ");
        return {
          ok: false,
          code: "method_not_found",
          error: `插件 ${id} 没有方法 ${method}（可用：${names}）`,
        };
      }
      // A card counts as ready without any methods, so it must be expanded before the wait.
      if (surface.card) expand(surface);
      // During the wait this panel may close and another open under its name. Comparing the
      // objects keeps the request from going to either of them.
      if ((await whenReady(plugin, surface.instance)) !== surface) return notOpen(instance || id);
      const late = coded("timeout", `插件方法 ${method} 超时（${declared.timeoutMs}ms）`);
      try {
        const data = await calls.ask(surface, declared.timeoutMs, late, (callId) =>
          surfaces.tell(surface, METHOD_REQUEST, { id: callId, method, args: fieldsOf(args) }),
        );
        return { ok: true, data };
      } catch (error) {
        // Timeouts, closed panels and errors from the panel all arrive here and become one form of
        // answer.
        return { ok: false, error: reasonOf(error), code: failureOf(error).code };
      }
    },
  };

  /** The panels' side of their methods. */
  const operations: Operations = {
    "plugin.ready"(surface, { methods }) {
      // Setting the field alone wakes nobody; changed() makes whenReady look again.
      surface.methods = listOf(methods).map(asText);
      surfaces.changed();
    },
    "plugin.state"(surface, { state }) {
      // A missing state becomes the text "null", which clears the snapshot. Text over 6000
      // characters is cut and may no longer parse, so the truncated flag goes with it.
      const text = JSON.stringify(state ?? null);
      const snapshot = {
        state: cutTo(text, SNAPSHOT_MAX),
        at: Date.now(),
        truncated: text.length > SNAPSHOT_MAX,
      };
      surface.snapshot = text === "null" ? undefined : snapshot;
    },
    "plugin.response"(surface, { id, ok, data, error }) {
      const call = calls.get(id);
      // An answer that comes after the limit finds no call, and one from a panel that was not
      // asked is ignored.
      if (call?.owner !== surface) return;
      if (ok) call.resolve(data);
      else call.reject(new Error(asText(error) || "插件方法执行失败"));
    },
  };

  return { host, operations, close, expand };
}

export type PanelHost = ReturnType<typeof createPanels>["host"];

/** The host as the agent of one panel sees it. */
export const scopeHost = (host: PanelHost, pluginId: string, instance: string): PanelHost => ({
  ...host,
  scan: () => host.scan().filter(({ id }) => id === pluginId),
  getPlugin: (id) => (id === pluginId ? host.getPlugin(id) : null),
  // For describe and callMethod the caller's instance is dropped, so the agent reaches the
  // instance it was made for.
  describe: (id) => (id === pluginId ? host.describe(id, instance) : null),
  callMethod: async (id, method, args) =>
    id === pluginId
      ? host.callMethod(id, method, args, instance)
      : { ok: false, code: "plugin_not_open", error: `这个会话只能操作 ${pluginId}，不能操作 ${id}` },
});
