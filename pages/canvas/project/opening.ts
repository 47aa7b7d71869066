/*
 * Brings stored project documents onto the canvas, at the start and when a project is loaded by
 * name. The start first asks the store for the last project without giving a name; if none is
 * adopted and nothing has loaded yet, it loads the name shown at the beginning. Both ways lead
 * through contentOf, which mends old documents, and adoptProjectDoc, which merges the result with
 * what was begun meanwhile. They share the autosave's loaded flag: an answer that comes after it
 * is set, or after another project is shown, is dropped.
 */
import { normalizeKelvoMediaUrl } from "../../../common/addresses";
import type { QuickCutState } from "../../../common/quickcut/timeline";
import { isRunning } from "../../../common/records/node-status";
import { fieldsOf, isRecord } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasEdge, CanvasNode } from "../core/types";
import { inner } from "./inner";
import { type CanvasDocument, UNNAMED_PROJECT } from "./types";

declare module "../core/canvas" {
  interface Canvas {
    /** Brings back the project that was worked on last. */
    restoreProjectFromDisk(): Promise<boolean>;
    /** Settles when the start has decided which project is shown. */
    whenRestored(): Promise<unknown>;
    /** Settles when the shown project's document has been read, or it is known that there is none. */
    whenProjectLoaded(): Promise<void>;
    /** The canvas page has just been opened. */
    afterNavigate(): void;
  }
}

/** What the store has of a project; nothing of it when the project was never saved. */
interface Stored extends Damage {
  projectId?: string;
  folderId?: string;
  /**
   * The outer doc is the stored record with its name and time, the inner one the canvas content
   * itself.
   */
  doc?: { projectName?: string; savedAt?: string; doc?: Partial<CanvasDocument> };
}

interface Damage {
  recovered?: true;
  damaged?: true;
}

/** Whoever misses the last minutes, or everything, must not take it for their own mistake. */
export function tellDamage(canvas: Canvas, name: string, { recovered, damaged }: Damage): boolean {
  if (recovered) canvas.toast(`「${name}」最后一次保存的内容已损坏，打开的是再前一次的版本`, "alert");
  if (damaged) canvas.toast(`「${name}」的文件已损坏，内容读不出来；损坏的文件仍留在磁盘上`, "alert");
  // The answer lets the caller leave out its usual success message when a warning has been given.
  return Boolean(recovered || damaged);
}

const RETRY_MS = 3000;
const UNKNOWN_SIZE = 260;

/** An old document kept its timeline in a node of its own. */
type OldEditor = CanvasNode & Partial<QuickCutState>;

/**
 * A quickcut record of the document's own wins, even an empty one. Otherwise the first editor node
 * with a clip is taken, so of two editors where only the second has clips the second counts; with
 * no clips anywhere it is the first editor, and without editors null.
 */
function quickcutOf(doc: Partial<CanvasDocument>, editors: OldEditor[]): Partial<QuickCutState> | null {
  if (isRecord(doc.quickcut)) return doc.quickcut;
  const editor = editors.find((node) => node.tracks?.some((track) => track?.clips?.length)) ?? editors[0];
  if (!editor) return null;
  return {
    title: editor.title || "视频剪辑",
    tracks: editor.tracks ?? [],
    exportRatio: editor.exportRatio ?? null,
    quickcutAssets: editor.quickcutAssets ?? [],
    mediaSeeded: !!editor.mediaSeeded,
    outputNodeId: String(editor.outputNodeId ?? ""),
    selectedClipId: "",
    playhead: Number(editor.playhead) || 0,
  };
}

/** One node without a place would take the whole view with it. */
function mendBox(node: CanvasNode) {
  // Numeric text is converted, so "12" becomes 12, and what gives no number becomes 0. For the
  // sizes below 0 also counts as unknown: a width of 0 or undefined becomes 260.
  for (const side of ["x", "y"] as const) node[side] = Number(node[side]) || 0;
  for (const size of ["width", "height"] as const) node[size] = Number(node[size]) || UNKNOWN_SIZE;
}

function mendAddresses(given: object, fields: string[]) {
  const record = fieldsOf(given);
  for (const field of fields) {
    // Fields that hold no text are left alone, so a missing address does not become one.
    if (typeof record[field] === "string") record[field] = normalizeKelvoMediaUrl(record[field]);
  }
}

/** The nodes, edges and timeline of a stored document in today's form. */
export function contentOf(doc: Partial<CanvasDocument>) {
  const stored = (Array.isArray(doc.nodes) ? doc.nodes : []).filter(isRecord) as CanvasNode[];
  const editors = stored.filter((node) => node.type === "editor");
  const editorIds = new Set(editors.map((node) => node.id));
  const nodes = stored.filter((node) => node.type !== "editor");
  // The editor nodes have been taken out above, so an edge to or from one would lead to a node
  // that is not on the canvas.
  const edges = ((Array.isArray(doc.edges) ? doc.edges : []) as (CanvasEdge | null)[]).filter(
    (edge): edge is CanvasEdge => isRecord(edge) && !editorIds.has(edge.from) && !editorIds.has(edge.to),
  );
  const quickcut = quickcutOf(doc, editors as OldEditor[]);
  for (const track of quickcut?.tracks ?? [])
    for (const clip of track?.clips ?? []) mendAddresses(clip, ["src"]);
  for (const asset of quickcut?.quickcutAssets ?? []) mendAddresses(asset, ["src"]);
  for (const node of nodes) {
    mendBox(node);
    node.reveal = false;
    node.isNew = false;
    node.references = Array.isArray(node.references) ? node.references.filter(isRecord) : [];
    mendAddresses(node, ["src", "poster", "resolvedMediaUrl"]);
    for (const reference of node.references) mendAddresses(reference, ["src", "poster"]);
  }
  // hadEditors tells the caller that the content differs from what is on disk and has to be saved
  // in its new form.
  return { nodes, edges, quickcut, hadEditors: editors.length > 0 };
}

/** Marks a node whose generation was running for resumption; answers whether it was. */
function markInterrupted(node: CanvasNode): boolean {
  if (!isRunning(node)) return false;
  node.resumePending = true;
  node.error = "";
  return true;
}

export function installOpening(canvas: Canvas) {
  const { state, page, autosave } = canvas;
  let didInitialFit = false;
  // Set when a fit was asked for while another page was open; afterNavigate then makes up for it.
  let needsFit = false;
  let warnedOfLoad = false;
  let waiting: (() => void)[] = [];

  // To be called only when the content and its fingerprint are in place, since it releases whoever
  // waits in whenProjectLoaded. Later callers find the flag set and do not queue.
  function loaded() {
    autosave.loaded = true;
    for (const resolve of waiting) resolve();
    waiting = [];
  }

  function resetCanvasView() {
    state.selected = new Set();
    Object.assign(state, {
      connection: null,
      groupMenu: "",
      tidyUndo: null,
      imageTool: null,
      imageToolbarMenu: "",
      generationOpenedFor: null,
      generationClosedFor: null,
    });
    Object.assign(page, { pendingPosition: null, pendingConnection: null, pendingGroupId: null });
    canvas.hooks.closePanels.run();
  }

  const onCanvasPage = () => canvas.ui.state.route === "canvas";

  function fitWhenShown() {
    needsFit = !onCanvasPage();
    if (needsFit) return;
    didInitialFit = true;
    canvas.fit();
  }

  /** Shows a stored document; what the user has begun meanwhile stays on top of it. */
  function adoptProjectDoc(doc: Partial<CanvasDocument>, savedAt?: string, isFitted = false) {
    // Has to be taken before the state is overwritten below: the lists are put behind the stored
    // ones, and a begun timeline replaces the stored one only if it has content.
    const begun = { nodes: state.nodes, edges: state.edges, quickcut: state.quickcut, counter: page.counter };
    const chatBegun = inner(canvas).chatHistoryOf(state.projectName);
    const { nodes, edges, quickcut, hadEditors } = contentOf(doc);
    const interrupted = nodes.filter(markInterrupted).length;
    canvas.hooks.opening.run(nodes);

    // Without a stored counter the number of nodes serves. With 12 stored nodes, no counter and 3
    // begun, the page goes on from 12, as the larger of the two is kept below.
    const counter = doc.counter || nodes.length;
    Object.assign(state, {
      nodes: [...nodes, ...begun.nodes],
      edges: [...edges, ...begun.edges],
      quickcut: inner(canvas).hasQuickCutContent(begun.quickcut) ? begun.quickcut : quickcut,
      zoom: doc.zoom || 1,
      panX: doc.panX || 0,
      panY: doc.panY || 0,
    });
    page.counter = Math.max(counter, begun.counter);
    if (doc.background) state.background = doc.background;
    for (const setting of ["snap", "miniMap", "edgesVisible"] as const) {
      // A stored false has to count, while a setting that the document lacks keeps its present
      // value.
      if (typeof doc[setting] === "boolean") state[setting] = doc[setting];
    }
    // Undo steps from before would bring back a canvas without the stored nodes. Emptying comes
    // before the relayout, whose own step is thus the first that can be undone.
    page.history.length = 0;
    page.future.length = 0;
    inner(canvas).restoreChat(state.projectName, doc.chatHistory);

    const before = canvas.takeSnapshot();
    // Documents already in columns are not asked again. For others the counts of the handlers are
    // added up: 2, 0 and 3 give 5 moved nodes, and one undo step for all of them.
    const moved = doc.inColumns ? 0 : canvas.hooks.relayout.askAll().reduce((sum, count) => sum + count, 0);
    if (moved > 0) canvas.pushHistory(before);
    resetCanvasView();
    canvas.hooks.settingsLoaded.run();
    // Nodes that are first drawn for another view would be laid out for it.
    if (isFitted) fitWhenShown();
    canvas.renderAll();
    // Drawing fills in what old documents lack; that alone is no edit.
    const changed = moved > 0 || hadEditors || inner(canvas).hasContent(begun) || chatBegun.length > 0;
    // The digest is a number written as text and never empty, so "" differs from whatever is
    // computed next and the content counts as changed. The real digest is taken only after
    // drawing, which may have filled in fields.
    autosave.lastFingerprint = changed ? "" : inner(canvas).projectFingerprint();
    autosave.lastSavedAt = Date.parse(savedAt ?? "") || 0;
    if (moved > 0) canvas.toast(`画布已按一镜一列重排（${moved} 张出图）· Ctrl+Z 可撤销`);
    if (interrupted > 0) canvas.hooks.interrupted.run(interrupted);
  }

  /** The store's answer; a failure other than "nothing stored" is thrown. */
  async function read(projectName?: string): Promise<Stored> {
    if (inner(canvas).renameUnderWay()) await inner(canvas).renameUnderWay();
    const answer = await canvas.bridge?.projects.load({
      editor: inner(canvas).editorId,
      ...(projectName !== undefined && { projectName }),
    });
    // An empty answer passes as a project that was never saved. Without a bridge there is no
    // answer at all, which is thrown like a failed read.
    if (!answer?.ok && !answer?.empty) throw answer?.error ?? new Error("读取失败");
    return answer as Stored;
  }

  async function loadProjectDocFromDisk(name: string): Promise<boolean> {
    // With no store to read from, the canvas counts as loaded at once, or those waiting for the
    // document would wait forever.
    if (!canvas.bridge?.projects) {
      loaded();
      return false;
    }
    if (name !== state.projectName) return false;
    let answer: Stored;
    try {
      answer = await read(name);
    } catch (error) {
      if (name !== state.projectName) return false;
      // Told once for a series of failures. The reading is repeated every three seconds until it
      // succeeds or another project is shown, and a success allows the next warning.
      if (!warnedOfLoad) canvas.toast(`项目内容暂时读不出来，正在重试：${(error as Error).message}`, "alert");
      warnedOfLoad = true;
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
      return loadProjectDocFromDisk(name);
    }
    // The reading took time, so both are checked again. Adopting a document twice would double its
    // nodes, because those on the canvas are kept as begun work.
    if (name !== state.projectName || autosave.loaded) return false;
    warnedOfLoad = false;
    if (answer.projectId) page.activeProjectId = answer.projectId;
    const doc = answer.doc?.doc;
    const found = Array.isArray(doc?.nodes) && inner(canvas).hasContent(doc);
    if (found) {
      adoptProjectDoc(doc, answer.doc?.savedAt, true);
      // Their heights may have been mended.
      fitWhenShown();
      // The conversation is measured, and with it whatever the canvas shows: by now that is what the user will see.
      canvas.ui.renderChatSession(name);
    } else
      autosave.lastFingerprint = inner(canvas).hasContent(inner(canvas).projectDocument("auto").doc)
        ? ""
        : inner(canvas).projectFingerprint();
    loaded();
    canvas.element("chatTitle").textContent = name;
    tellDamage(canvas, name, answer);
    return found;
  }

  async function adoptLastProject(): Promise<boolean> {
    const initial = state.projectName;
    // A failed read counts as no last project here; the loading by name that follows has the
    // retries and the warning.
    const answer = await read().catch(() => null);
    if (state.projectName !== initial || autosave.loaded) return false;
    const record = answer?.doc;
    if (!Array.isArray(record?.doc?.nodes) || !inner(canvas).hasContent(record.doc)) return false;
    // The name must stand before the document is adopted, since the chat history is looked up and
    // restored under it.
    state.projectName = record.projectName || initial || UNNAMED_PROJECT;
    canvas.projectNames.live(state.projectName);
    page.activeProjectId = answer?.projectId ?? "";
    adoptProjectDoc(record.doc, record.savedAt);
    canvas.ui.renderChatSession(state.projectName);
    loaded();
    canvas.element("chatTitle").textContent = state.projectName;
    canvas.ui.onProjectRestored(
      state.projectName,
      typeof answer?.folderId === "string" ? answer.folderId : "",
    );
    canvas.hooks.projectShown.run(state.projectName);
    if (!tellDamage(canvas, state.projectName, answer ?? {}))
      canvas.toast(`已恢复上次的画布「${state.projectName}」`);
    return true;
  }

  let restoring: Promise<unknown> = Promise.resolve();
  async function restoreProjectFromDisk(): Promise<boolean> {
    const initial = state.projectName;
    const adopting = adoptLastProject();
    // Those waiting in whenRestored only need to know that the decision has been made, so a
    // failure does not reach them; the caller of this method still gets it.
    restoring = adopting.catch(() => undefined);
    const isAdopted = await adopting;
    // Only now is it settled whose draft belongs in the text box, as adopting may have changed the
    // project's name.
    inner(canvas).showFirstDraft();
    if (isAdopted) return true;
    return autosave.loaded ? false : loadProjectDocFromDisk(initial);
  }

  function afterNavigate() {
    canvas.hooks.entered.run();
    canvas.ui.renderCanvasFolderBar();
    const { activeElement: before } = document;
    requestAnimationFrame(() => {
      const viewport = canvas.element("canvasViewport");
      viewport.scrollTo(0, 0);
      // A later visit keeps its pan and zoom; the first one, or one with a fit still owed, fits
      // the content.
      if (didInitialFit && !needsFit) canvas.applyTransform();
      else {
        didInitialFit = true;
        needsFit = false;
        canvas.fit();
      }
      // Whoever writes already keeps the keyboard.
      const { activeElement: focused } = document;
      // The viewport takes the focus if it has not moved since the navigation, or has moved to
      // something that is not typed into.
      if (focused === before || !focused?.matches("input, textarea, [contenteditable]"))
        viewport.focus({ preventScroll: true });
    });
  }

  extend(canvas, {
    restoreProjectFromDisk,
    whenRestored: () => restoring,
    whenProjectLoaded: () =>
      autosave.loaded ? Promise.resolve() : new Promise((resolve) => waiting.push(resolve)),
    afterNavigate,
  });
  extend(inner(canvas), { loadProjectDocFromDisk, resetCanvasView, fitWhenShown });
}
