/*
 * Wires manifests, surfaces, stored values, canvas, panels, runs and files into one host and
 * answers two kinds of callers. Pages of the main program name a pane by plugin id and instance,
 * while a panel window is recognised by the window that its page belongs to. Both ways end in one
 * function that looks the operation up by name. The list of surfaces is the state that all these
 * parts share.
 */
import { join } from "node:path";
import { panelWindow, plugins as table } from "../../common/channels/plugins";
import { NOT_ATTACHED, type PluginRecord, type Theme } from "../../common/plugins/records";
import { asText, fieldsOf } from "../../common/values";
import type { Host, Page } from "../../host";
import type { MainChannels } from "../channels";
import type { MainWindow } from "../shell/main-window";
import { createPanelCanvas } from "./canvas";
import { createPluginFiles, type FilesOptions } from "./files";
import { createHubOperations, type HubOptions } from "./hub";
import { createManifests } from "./manifests";
import { createPanels, unknownPlugin } from "./panels";
import { createPanelRuns, type RunsOptions } from "./runs";
import { PANEL_ORIGIN, PLUGIN_SCHEME, servePanelWindow, servePlugins } from "./scheme";
import { createSurfaces, type Surface } from "./surfaces";
import { createPluginValues } from "./values";

/** The rest of the program speaks Chinese. */
const LOCALE = "zh";

/**
 * The omitted options are made in createPluginHost from the other ones, so a caller cannot supply
 * them.
 */
export type PluginHostOptions = Omit<FilesOptions, "dialogs"> &
  Omit<RunsOptions, "panelCanvas" | "surfaces" | "measure"> &
  Pick<HubOptions, "gateway" | "paidPictures" | "optimizePrompt"> & {
    host: Host;
    channels: MainChannels;
    mainWindow: MainWindow;
    pluginDir: string;
    appRoot: string;
    /** How long a panel may take to open, in milliseconds. */
    openLimit: number;
  };

/** Puts the host of the panel plugins together, and answers the pages that hold their frames. */
export function createPluginHost(options: PluginHostOptions) {
  const { host, channels, mainWindow, pluginDir, appRoot, userData, openLimit, log } = options;
  // With an empty path, join would give a relative one, and manifests would be looked up in the
  // working directory.
  if (!pluginDir) throw new Error("createPluginHost 需要 pluginDir");
  const manifests = createManifests(pluginDir);
  const surfaces = createSurfaces();
  const values = createPluginValues(join(userData, "hub-state.json"), log);
  const panelCanvas = createPanelCanvas(channels, mainWindow, surfaces);
  const panels = createPanels({ manifests, surfaces, panelCanvas, windows: host.windows, openLimit });
  // The options are spread first, so the pieces made here win over anything of the same name.
  const hub = createHubOperations({
    ...options,
    surfaces,
    panelCanvas,
    values,
    runs: createPanelRuns({
      ...options,
      surfaces,
      panelCanvas,
      measure: (address) => options.materials.withMaterial(address, host.pictures.measure),
    }),
    files: createPluginFiles({ ...options, dialogs: host.dialogs }),
    showMainWindow: mainWindow.show,
  });
  // A Map holds just these entries, so a name such as "constructor" finds nothing, where a plain
  // object would give an inherited function. If both sides define a name, the panels' operation
  // wins.
  const operations = new Map(Object.entries({ ...hub, ...panels.operations }));
  // Goes into the address of each frame configured from now on; frames already open hear of a
  // change through app:change.
  let theme: Theme = "dark";

  host.server.handleScheme(PLUGIN_SCHEME, servePlugins(pluginDir));
  host.server.handleOrigin(PANEL_ORIGIN, servePanelWindow(join(appRoot, "pages")));

  // The id stands in the host part of the address, which fits because a valid id holds just
  // lowercase letters, digits and hyphens. For "relight" in the dark theme the address ends in
  // ://relight/?__theme=dark&__locale=zh.
  const configOf = ({ id, name, width, height }: PluginRecord) => ({
    id,
    name,
    width,
    height,
    src: `${PLUGIN_SCHEME}://${id}/?__theme=${theme}&__locale=${LOCALE}`,
  });
  // The page is part of the match, so a page that names the id and instance of another page's pane
  // finds nothing.
  const paneOf = (page: Page, id: string, instance: string) =>
    surfaces.all(id).find((surface) => surface.page === page && surface.instance === instance);
  // The first test skips panes: they have no window, and would match a page for which no window is
  // found.
  const windowOf = (page: Page) =>
    surfaces.all().find(({ window }) => window && window === host.windows.of(page));

  // The code on the first error lets a caller tell a closed panel from a failed operation. A
  // handler that returns nothing, such as plugin.ready, is answered with null; a promise is passed
  // on as it is.
  function operate(surface: Surface | undefined, op: string, payload: unknown) {
    if (!surface) throw Object.assign(new Error("面板已关闭"), { code: NOT_ATTACHED });
    const operation = operations.get(op);
    if (!operation) throw new Error(`面板不能使用 ${op}`);
    return operation(surface, fieldsOf(payload)) ?? null;
  }

  // Invalid plugins are listed too, with their errors, whereas the handlers below treat them as
  // unknown.
  channels.handle(table.list, () => ({
    ok: true as const,
    data: manifests.scan().map((plugin) => {
      const instances = panels.host.openInstances(plugin.id);
      const cards = instances.filter((instance) => panels.host.isCard(plugin.id, instance));
      return { ...plugin, open: instances.length > 0, instances, cards };
    }),
  }));
  channels.handle(table.paneConfig, ({ id }) => {
    const plugin = manifests.getPlugin(id);
    return plugin ? { ok: true as const, data: configOf(plugin) } : unknownPlugin(id);
  });
  // A new pane replaces whatever has the same id and instance. If the old one is on the same page
  // it is just removed, since close would tell that page to shut the very pane it is attaching;
  // elsewhere it is closed in full.
  channels.handle(table.attachPane, ({ id, instance }, page) => {
    if (!manifests.getPlugin(id)) return unknownPlugin(id);
    for (const other of surfaces.all(id).filter((one) => one.instance === instance)) {
      if (other.page === page) surfaces.remove(other);
      else panels.close(other);
    }
    const surface = { id, instance, page, card: false };
    surfaces.add(surface);
    // The callback holds this object and not its name, so it asks for the removal of this surface
    // and not of a later one with the same id and instance.
    page.onGone(() => surfaces.remove(surface));
    return { ok: true as const, data: { id, instance, pane: true as const } };
  });
  // Detaching a pane that is not attached still succeeds; the detached flag tells the two cases
  // apart.
  channels.handle(table.detachPane, ({ id, instance }, page) => {
    const surface = paneOf(page, id, instance);
    if (surface) surfaces.remove(surface);
    return { ok: true as const, data: { id, instance, pane: false as const, detached: !!surface } };
  });
  channels.handle(table.relayCall, ({ id, instance, op, payload }, page) =>
    operate(paneOf(page, id, instance), op, payload),
  );
  // Without an instance the event goes to all open surfaces. With one it goes to each surface of
  // that name, whichever plugin it belongs to. An empty event goes to nobody.
  channels.listen(table.emitHubEvent, ({ instance, event, data }) => {
    for (const surface of event ? surfaces.all() : []) {
      if (!instance || surface.instance === instance) surfaces.tell(surface, event, data);
    }
  });
  channels.listen(table.syncTheme, (told) => {
    const now = told.theme === "light" ? "light" : "dark";
    if (now === theme) return;
    theme = now;
    for (const surface of surfaces.all()) surfaces.tell(surface, "app:change", { theme, locale: LOCALE });
  });

  // The surface was added without a page when its window was opened, and gets it here. Its methods
  // are cleared because a newly loaded page has to register them again, and changed() makes those
  // who wait for the panel look once more.
  host.channels.handle(PANEL_ORIGIN, panelWindow.attachWindow.channel, (_, page) => {
    const surface = windowOf(page);
    const plugin = surface && manifests.getPlugin(surface.id);
    if (!surface || !plugin) throw new Error("面板打不开");
    Object.assign(surface, { page, methods: undefined });
    surfaces.changed();
    const { instance, card } = surface;
    return { ...configOf(plugin), description: plugin.description, instance, card };
  });
  host.channels.handle(PANEL_ORIGIN, panelWindow.expandCard.channel, (_, page) => {
    const surface = windowOf(page);
    if (surface?.card) panels.expand(surface);
  });
  host.channels.handle(PANEL_ORIGIN, table.relayCall.channel, (request, page) => {
    const surface = windowOf(page);
    // A page that had lost the program comes back as another.
    if (surface) surface.page = page;
    return operate(surface, asText(request?.op), request?.payload);
  });

  return {
    ...panels.host,
    // The flush comes last, so it also covers values set while the panels were being closed.
    closeAll() {
      for (const surface of surfaces.all()) panels.close(surface);
      values.flush();
    },
  };
}
