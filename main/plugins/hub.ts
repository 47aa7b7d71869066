/*
 * Builds the table of named operations that a panel can call. Each handler gets the calling
 * surface and loose payload fields, narrows what it uses and passes the work to the values,
 * canvas, runs, files or gateway. Two calls of one factory make the storage and config operations.
 * Canvas inserts share a path that checks source addresses and adds the ids of cards still waiting
 * for a bought picture, and the two pickers share one that brings the main window forward.
 */
import type { OptimizeRequest, OptimizeResult } from "../../common/chat";
import type { HubModel } from "../../common/plugins/records";
import { asText, cutTo, type Fields, fieldsOf, listOf, recordsOf, trimmedText } from "../../common/values";
import type { PaidPictures } from "../agent/generation/paid-pictures";
import type { Gateway } from "../gateway";
import type { PanelCanvas } from "./canvas";
import { allowedAddress, type PluginFiles } from "./files";
import type { PanelRuns } from "./runs";
import type { Surface, Surfaces } from "./surfaces";
import type { PluginValues } from "./values";

/**
 * A handler may answer with a plain value or a promise; the caller passes either on.
 */
export type Operations = Record<string, (surface: Surface, payload: Fields) => unknown>;

export interface HubOptions {
  surfaces: Surfaces;
  panelCanvas: PanelCanvas;
  runs: PanelRuns;
  files: PluginFiles;
  values: PluginValues;
  gateway: Pick<Gateway, "listModels">;
  paidPictures: Pick<PaidPictures, "awaited">;
  optimizePrompt(request: OptimizeRequest): Promise<OptimizeResult>;
  showMainWindow(): void;
}

/** Everything that a panel may ask for. Who asks is known from the way that the request took, never from its words. */
export function createHubOperations(options: HubOptions): Operations {
  const { surfaces, panelCanvas, runs, files, values, gateway, paidPictures } = options;

  // Makes the same four operations over two scopes. For plugin "relight" with instance "a",
  // storage lives under "relight/a" and belongs to that one instance, while config lives under
  // "relight" and is shared by all its instances.
  function store(name: "storage" | "config"): Operations {
    const isShared = name === "config";
    const of = ({ id, instance }: Surface) =>
      isShared ? values.of("plugins", id) : values.of("nodes", `${id}/${instance}`);
    // Returns true so that the && in set and delete ends in true. A config change is told to each
    // open surface of the plugin, including the one that made it.
    const changed = (surface: Surface, key: unknown) => {
      for (const one of isShared ? surfaces.all(surface.id) : [surface]) {
        surfaces.tell(one, `${name}:change`, { key });
      }
      return true;
    };
    return {
      [`${name}.get`]: (surface, { key }) => of(surface).get(asText(key)),
      [`${name}.keys`]: (surface) => of(surface).keys(),
      // When the store answers with something falsy, no change event goes out and that answer is
      // returned.
      [`${name}.set`]: (surface, { key, value }) =>
        of(surface).set(asText(key), value) && changed(surface, key),
      [`${name}.delete`]: (surface, { key }) => of(surface).delete(asText(key)) && changed(surface, key),
    };
  }

  // Accepts a bare address or an object, and keeps nothing of the object but url and name. An
  // empty url skips the address check and goes on as an empty string.
  function checked(source: unknown) {
    const { url, name } = typeof source === "string" ? { url: source, name: "" } : fieldsOf(source);
    return { url: url ? allowedAddress(url) : "", name };
  }
  /** Cards that wait for a picture which is being bought are not for an export to take. */
  const insert = (op: string, surface: Surface, payload: Fields) =>
    panelCanvas.ask(
      op,
      { ...payload, reserved: paidPictures.awaited().map(({ nodeId }) => nodeId) },
      surface,
    );

  /** The user answers there, and comes back to a panel that has a window of its own. */
  async function inMainWindow({ window }: Surface, ask: () => Promise<unknown>) {
    if (window) options.showMainWindow();
    return ask().finally(() => window?.focus());
  }

  return {
    ...store("storage"),
    ...store("config"),
    "canvas.incoming": (surface, { type }) => panelCanvas.ask("incoming", { types: type }, surface),
    "canvas.pickAsset": (surface, { type, multiple, maxCount }) =>
      inMainWindow(surface, () =>
        panelCanvas.ask("pickAsset", { types: type, multiple, maxCount }, surface).catch((error) => {
          // Nobody waits for what would be picked now.
          panelCanvas.ask("endPick", {}, surface, { lasting: true }).catch(() => undefined);
          // The panel gets the picker's own error: endPick is not awaited and its failure is
          // dropped, so it can neither delay nor replace this one.
          throw error;
        }),
      ),
    "canvas.insertImage": (surface, payload) =>
      insert("insertImage", surface, { ...payload, source: checked(payload.source) }),
    "canvas.insertVideo": (surface, payload) =>
      insert("insertVideo", surface, { ...payload, source: checked(payload.source) }),
    "canvas.insertGroup": (surface, payload) =>
      insert("insertGroup", surface, { ...payload, sources: listOf(payload.sources).map(checked) }),
    "canvas.addPlaceholder": runs.addPlaceholder,
    "canvas.failPlaceholder": runs.failPlaceholder,
    "canvas.superResolution": runs.superResolution,
    "dag.submit": runs.submit,
    "dag.state": runs.state,
    "files.upload": (_, payload) => files.upload(payload),
    "files.writeToPluginDir": ({ id }, payload) => files.writeToPluginDir(id, payload),
    "files.pickDocument": (surface) => inMainWindow(surface, files.pickDocument),
    "files.extractDocument": (_, payload) => files.extractDocument(payload),
    // Lists the image models that take at least one reference picture; a model that states no
    // maximum counts as 0 and is left out. If the gateway fails, the list is empty.
    async "models.list"(): Promise<HubModel[]> {
      const catalogue = await gateway.listModels().catch(() => undefined);
      return (catalogue?.image ?? [])
        .map(({ id, display_name, pricing, max_ref_images = 0 }) => ({
          id,
          label: display_name || id,
          credits: pricing?.credits_per_image ?? null,
          maxRefImages: max_ref_images,
        }))
        .filter(({ maxRefImages }) => maxRefImages > 0);
    },
    // References without an address are dropped before the first four are taken, and default
    // labels are numbered after that. With three unlabelled references of which the second has no
    // src, the labels are 图1 and 图2.
    async "prompt.optimize"(_, { text, ratio, chain, references }) {
      if (!trimmedText(text)) throw new Error("先写下故事，再点优化");
      const { prompt, model } = await options.optimizePrompt({
        prompt: trimmedText(text),
        kind: "image",
        ratio: asText(ratio),
        chain: listOf(chain).map(asText),
        references: recordsOf(references)
          .filter(({ src }) => trimmedText(src))
          .slice(0, 4)
          .map(({ src, kind, label }, index) => ({
            src: allowedAddress(src),
            kind: kind === "video" ? "video" : "image",
            label: asText(label) || `图${index + 1}`,
          })),
      });
      return { text: cutTo(prompt, 6900), model, credits: null };
    },
    "ui.notify"(surface, { message, kind }) {
      // A kind other than error or warning, such as "success", is shown as info.
      panelCanvas.notify(surface, asText(message), kind === "error" || kind === "warning" ? kind : "info");
      return true;
    },
  };
}
