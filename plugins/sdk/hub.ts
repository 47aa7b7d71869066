/*
 * Builds the object through which a panel's page talks to its host. Its methods mostly turn their
 * arguments into one named call over the bridge, after bringing media into a form that can be
 * sent. Events from the bridge flow the other way, through a shared `listen` that filters them by
 * name. A small snapshot of theme and locale is kept up to date by such a listener, so both can be
 * read without asking the host. Longer runs are followed through `onDone`, which `superResolution`
 * also uses to wait for its result.
 */
import {
  type DagEnvelope,
  HOST_FOUND_AGAIN,
  HUB_CHANGED,
  type HubDocument,
  type HubModel,
  type HubResource,
  type HubTextItem,
  type InRow,
} from "../../common/plugins/records";
import { asText, type Fields, fieldsOf } from "../../common/values";
import type { Bridge } from "./bridge";
import { waitForDagDone } from "./generation";

/** Bytes, an address, or a medium of the canvas. */
export type Source = Blob | string | { url?: string; path?: string; name?: string };
type Placed = { sourceNodeId?: string };
type Inserted = { id: string; reused: boolean; error?: string };
type Types = { type?: string | string[] };

export type Hub = ReturnType<typeof createHub>;

/**
 * Brings the wish into list form: "image" becomes ["image"], a list stays as it is, and a missing
 * or empty type gives an empty list.
 */
const typesOf = ({ type = [] }: Types) => [type].flat().filter(Boolean);

/**
 * Prepares a source for calls that take the content itself: a blob becomes bytes, anything else is
 * passed on as an address. For a blob, a given name wins over the file's own, and "upload.bin" is
 * the last resort.
 */
async function transferable(source: Source, name?: string) {
  if (source instanceof Blob) {
    const own = source instanceof File ? source.name : "";
    return {
      bytes: new Uint8Array(await source.arrayBuffer()),
      type: source.type,
      name: name || own || "upload.bin",
    };
  }
  // For a medium of the canvas, `path` is preferred to `url`.
  const url = typeof source === "string" ? source : source?.path || source?.url;
  if (!url) throw new Error("无法识别的素材来源");
  return { url, name };
}

/** What a panel's page can ask of the host. */
export function createHub({ meta, call, on }: Bridge) {
  const { pluginId, instance, nodeId } = meta;
  // Holds known values only. At the start, an unknown theme counts as dark and an unknown locale
  // as Chinese.
  const snapshot = {
    theme: meta.theme === "light" ? "light" : "dark",
    locale: meta.locale === "en" ? "en" : "zh",
  };
  // Returns the bridge's unsubscribe function, which callers pass on as their own way to stop.
  const listen = (name: string, callback: (data: Fields) => void) =>
    on(({ event, data }) => event === name && callback(fieldsOf(data)));
  // Subscribed while the hub is being built, hence before any listener of the page. The bridge
  // calls handlers in the order they were added, so `app.onChange` callbacks find the snapshot
  // already updated.
  listen("app:change", ({ theme, locale }) => {
    if (theme === "light" || theme === "dark") snapshot.theme = theme;
    if (locale === "zh" || locale === "en") snapshot.locale = locale;
  });

  const uploadToCdn = async ({ source, name }: { source: Source; name?: string }) =>
    call<{ url: string; fileId: string }>("files.upload", { source: await transferable(source, name) });

  // Prepares a source for calls that need an address: a blob is uploaded first and replaced by the
  // address it got. Unlike `transferable`, this takes only `url` from a medium and ignores `path`.
  // `usualName` serves the upload alone; the returned name stays undefined if none was given.
  async function addressed(source: Source, name?: string, usualName = "image.png") {
    if (source instanceof Blob)
      return { url: (await uploadToCdn({ source, name: name || usualName })).url, name };
    const url = typeof source === "string" ? source : source?.url;
    if (!url) throw new Error("插入节点缺少可用的图片地址");
    return { url, name: name || asText(fieldsOf(source).name) };
  }
  const inserting =
    (op: string, usualName: string) =>
    async ({ source, name, sourceNodeId = nodeId }: Placed & { source: Source; name?: string }) =>
      call<Inserted>(op, { source: await addressed(source, name, usualName), sourceNodeId, name });

  const store = (name: "storage" | "config") => ({
    get: (key: string) => call(`${name}.get`, { key }),
    set: (key: string, value: unknown) => call(`${name}.set`, { key, value }),
    delete: (key: string) => call(`${name}.delete`, { key }),
    keys: () => call<string[]>(`${name}.keys`),
    onChange: (callback: (change: Fields) => void) => listen(`${name}:change`, callback),
  });

  /** An end that came before the subscription is not told again, unless the way to the host broke off in between. */
  function onDone(id: string, callback: (envelope: DagEnvelope) => void) {
    // Both listeners stay active until the returned function is called, so the callback can run
    // more than once. `waitForDagDone` therefore stops at the first envelope.
    const endings = [
      listen("dag:done", ({ runId, envelope }) => runId === id && callback(envelope as DagEnvelope)),
      listen(HOST_FOUND_AGAIN, () =>
        call<{ envelope?: DagEnvelope } | null>("dag.state", { runId: id }).then(
          (run) => run?.envelope && callback(run.envelope),
          () => undefined,
        ),
      ),
    ];
    return () => {
      for (const end of endings) end();
    };
  }

  return {
    ready: Promise.resolve({ ...snapshot, pluginId, instance }),
    app: {
      // Getters, so that `hub.app.theme` gives the present value and not the one from the time the
      // hub was built.
      get theme() {
        return snapshot.theme;
      },
      get locale() {
        return snapshot.locale;
      },
      // A copy, so a caller who changes it does not alter the hub's own state.
      getSnapshot: () => ({ ...snapshot }),
      onChange: (callback: (now: typeof snapshot) => void) =>
        listen("app:change", () => callback({ ...snapshot })),
    },
    onRun: (callback: () => void) => listen("host:run", () => callback()),
    storage: store("storage"),
    config: store("config"),

    canvas: {
      getCurrentNodeId: () => nodeId,
      getIncomingResources: <Item extends HubResource | HubTextItem = HubResource>(wish: Types = {}) =>
        call<Item[]>("canvas.incoming", { type: typesOf(wish) }),
      /** Also once at the start, for what is connected already. */
      onIncomingChange(callback: () => void) {
        // Deferred to a microtask, so the caller first finishes its running code and holds the
        // unsubscribe function before the callback comes. Without a node there is no first call,
        // only later changes.
        if (nodeId) queueMicrotask(callback);
        return listen(HUB_CHANGED, () => callback());
      },
      pickAsset: ({
        multiple = false,
        maxCount = 0,
        ...wish
      }: Types & { multiple?: boolean; maxCount?: number }) =>
        call<HubResource[]>("canvas.pickAsset", { type: typesOf(wish), multiple, maxCount }),
      insertImageNode: inserting("canvas.insertImage", "image.png"),
      insertVideoNode: inserting("canvas.insertVideo", "video.mp4"),
      /**
       * They stand in one block, with so many side by side. A picture that is on the canvas already is not added again,
       * unless each shall have a card of its own.
       */
      async insertImagesAsGroup(
        wish: Placed & { sources: Source[]; label?: string; columns?: number; ownCards?: boolean },
      ) {
        const { sourceNodeId = nodeId, label = "", columns, ownCards } = wish;
        const sources = [];
        // One after another, which keeps the pictures in the given order. If one has no address or
        // its upload fails, the group is not inserted at all.
        for (const source of wish.sources) sources.push(await addressed(source));
        return call<{ ids: string[]; count: number }>("canvas.insertGroup", {
          sources,
          sourceNodeId,
          label,
          columns,
          ownCards,
        });
      },
      addPlaceholder: (
        wish: Placed & Partial<InRow> & { prompt?: string; model?: string; mediaType?: string },
      ) => call<string>("canvas.addPlaceholder", { sourceNodeId: nodeId, mediaType: "image", ...wish }),
      // An empty id means that no card could be added, as when `submitRun` goes on without one.
      // There is nothing to mark then, and the host is not called.
      failPlaceholder: async (placeholderId: string, message = "生成失败") =>
        placeholderId
          ? call<{ ok: boolean }>("canvas.failPlaceholder", { placeholderId, message })
          : undefined,
      async superResolution(
        wish: { source: Source } & Partial<
          Record<"resolution" | "aspectRatio" | "filename" | "placeholderId", string>
        >,
      ) {
        if (!wish.source) throw new Error("superResolution 缺少 source");
        const source = await addressed(wish.source);
        // The source is written after the spread, so the prepared address replaces the original
        // one, which may be a blob.
        const { run_id } = await call<{ run_id: string }>("canvas.superResolution", { ...wish, source });
        // The first call only starts the run; the picture comes with the run's end. An envelope
        // without outputs is treated as a failure, and of several outputs only the first is
        // returned.
        const { asset_outputs, error } = await waitForDagDone({ onDone }, run_id);
        if (asset_outputs.length === 0) throw new Error(error);
        return { url: asset_outputs[0].url };
      },
    },

    dag: {
      // Translates the workflow's snake case names into those of the call. Fields not listed here
      // do not reach the host.
      submit: (run: { dag_id?: string; inputs?: Fields; asset_keys?: string[]; placeholderId?: string }) =>
        call<{ run_id: string }>("dag.submit", {
          dagId: run.dag_id,
          assetKeys: run.asset_keys,
          inputs: run.inputs,
          placeholderId: run.placeholderId,
        }),
      onDone,
    },

    files: {
      uploadToCdn,
      async writeToPluginDir({ path, source }: { path: string; source: Source }) {
        if (!source) throw new Error("writeToPluginDir 缺少 source");
        return call<{ url: string }>("files.writeToPluginDir", { path, source: await transferable(source) });
      },
      pickDocument: () => call<HubDocument>("files.pickDocument"),
      async extractDocument(source: Source, name?: string) {
        if (!source) throw new Error("extractDocument 缺少文件");
        return call<HubDocument>("files.extractDocument", { source: await transferable(source, name) });
      },
    },

    models: { list: () => call<HubModel[]>("models.list") },
    prompt: {
      optimize: (wish: { text: string; ratio?: string; chain?: string[]; references?: Fields[] }) =>
        call<{ text: string; model: string }>("prompt.optimize", {
          ...wish,
          chain: wish.chain?.filter(Boolean).slice(0, 4),
        }),
    },
    ui: {
      notify: (message: string, kind: "info" | "warning" | "error" = "info") =>
        call("ui.notify", { message, kind }),
    },
  };
}
