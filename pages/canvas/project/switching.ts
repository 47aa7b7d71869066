import { type Canvas, extend } from "../core/canvas";
import { inner } from "./inner";
import { type CanvasSaveRequest, emptyProjectState, UNNAMED_PROJECT } from "./types";

declare module "../core/canvas" {
  interface Canvas {
    setProject(name?: string): void;
    /** As `renameProject`; answers the project's name afterwards, which is the old one when the store refuses. */
    renameCurrentProject(name: string, renamed?: Renamed): Promise<string>;
    /**
     * Gives a project, shown or not, another name. `renamed` is called in the moment in which the name changes, so that
     * nobody meets a name under which nothing is found, and once more with the names turned round when the store
     * refuses. Answers whether the new name stays.
     */
    renameProject(from: string, to: string, renamed?: Renamed): Promise<boolean>;
    /** Drops a deleted project. */
    forgetProject(name: string): void;
    setDraft(text: string): void;
    /** Old documents may still show the samples of the first version. */
    clearDemoNodes(): boolean;
  }
}

type Renamed = (from: string, to: string) => void;

const RENAME_FAILED = "项目改名没有保存，原项目仍可打开";
const HIDDEN_RENAME_FAILED = "改名没能写到磁盘，内容保留在原名下";

export function installSwitching(canvas: Canvas) {
  const { state, page, autosave, projectStates, projectNames } = canvas;
  const chatInput = () => document.getElementById("chatInput") as HTMLTextAreaElement | null;

  /** Keeps the project that is being left in memory, and on disk when anything of it is not there yet. */
  function leave() {
    canvas.closeStep();
    const name = state.projectName;
    if (projectNames.isForgotten(name)) {
      projectStates.delete(name);
      return;
    }
    inner(canvas).keepDraft(name);
    const project = canvas.captureProject();
    projectStates.set(name, project);
    if (!project.loaded) {
      // Begun before the stored document came: it is put on top of that as soon as it can be read.
      project.unsaved = inner(canvas).hasContent(inner(canvas).projectDocument("switch-away").doc);
      return;
    }
    const pending =
      autosave.writing !== null || inner(canvas).projectFingerprint() !== autosave.lastFingerprint;
    if (pending) void canvas.saveProjectState(name, project, "switch-away", false);
  }

  function show(name: string) {
    const project = projectStates.get(name) ?? emptyProjectState();
    projectStates.delete(name);
    state.projectName = name;
    const { nodes, edges, quickcut, zoom, panX, panY } = project;
    Object.assign(state, { nodes, edges, quickcut, zoom, panX, panY });
    Object.assign(page, {
      activeProjectId: project.projectId,
      counter: project.counter,
      history: [...project.history],
      future: [...project.future],
    });
    autosave.loaded = project.loaded;
    autosave.dirty = false;
    inner(canvas).showDraft(name);
    inner(canvas).resetCanvasView();
    canvas.renderAll();
    // What the last write did not take is still an edit.
    autosave.lastFingerprint = project.unsaved ? "" : inner(canvas).projectFingerprint();
    inner(canvas).fitWhenShown();
    if (!project.loaded) void inner(canvas).loadProjectDocFromDisk(name);
  }

  function refreshConversation() {
    const { ui } = canvas;
    const name = state.projectName;
    canvas.element("chatTitle").textContent = name;
    ui.renderChatSession(name);
    ui.updateChatSuggestion(name);
    ui.renderCanvasFolderBar();
  }

  function setProject(given = "") {
    const name = given.trim() || UNNAMED_PROJECT;
    if (name !== state.projectName) {
      leave();
      projectNames.live(name);
      show(name);
      canvas.hooks.projectShown.run(name);
    }
    refreshConversation();
    canvas.ui.syncChatBusyUi();
    canvas.ui.dispatchQueuedChat();
  }

  /** Another project that this page works on goes by the name; the store may not know it yet. */
  function isTaken(name: string) {
    const other = projectStates.get(name);
    return (
      name === state.projectName || (!!other && (other.projectId !== "" || inner(canvas).hasContent(other)))
    );
  }

  function moveName(from: string, to: string, renamed?: Renamed) {
    const held = projectStates.get(from);
    projectStates.delete(from);
    projectStates.delete(to);
    if (held) projectStates.set(to, held);
    inner(canvas).moveDraft(from, to);
    const isShown = state.projectName === from;
    if (isShown) state.projectName = to;
    renamed?.(from, to);
    if (!isShown) return;
    refreshConversation();
    canvas.hooks.projectShown.run(to);
  }

  function continueInCopy(mark: string, copy: string, projectId: string) {
    const name = canvas.resolveProjectName(mark);
    if (!name) return;
    canvas.ui.moveConversation(name, copy);
    projectNames.renamed(name, copy);
    // The lists mark the project that is shown when they are drawn.
    moveName(name, copy, () => canvas.ui.registerProject(copy, [], canvas.ui.projectFolderId(name)));
    // Its user may have left it before the answer came.
    const held = projectStates.get(copy);
    if (held) held.projectId = projectId;
    else if (state.projectName === copy) page.activeProjectId = projectId;
    canvas.ui.showToast(`「${name}」在另一个窗口里改过，这里的内容已另存为「${copy}」`, "alert");
  }

  /** A refused rename gives the name back: what has been begun under it meanwhile goes on under another. */
  function giveWay(name: string) {
    const next = canvas.ui.giveWay(name);
    projectNames.renamed(name, next);
    projectNames.live(name);
    moveName(name, next);
    // Until now it could not be read.
    if (state.projectName === next) void inner(canvas).loadProjectDocFromDisk(next);
  }

  /** The new name holds at once, so that nobody meets one under which nothing is found; the store may refuse it. */
  async function moveProject(from: string, to: string, request: () => CanvasSaveRequest, renamed?: Renamed) {
    const mark = canvas.projectMark(from);
    projectNames.renamed(from, to);
    moveName(from, to, renamed);
    if (!canvas.bridge?.projects) return { ok: true, projectId: "" } as const;
    return inner(canvas).storeNewName(from, request(), (answer) => {
      // It has been deleted meanwhile, and the store still has it under its old name.
      if (!canvas.resolveProjectName(mark)) return inner(canvas).forgetStored(from);
      if (state.projectName === from || projectStates.has(from)) giveWay(from);
      const taken = answer?.ok === false && answer.error.code === "PROJECT_EXISTS";
      projectNames.renameRefused(from, to, taken);
      moveName(to, from, renamed);
    });
  }

  /** The store may still refuse the rename before, and then the name is another project's. */
  let renaming: Promise<unknown> = Promise.resolve();
  function afterOthers<T>(rename: () => Promise<T>): Promise<T> {
    const turn = renaming.then(rename);
    renaming = turn.catch(() => undefined);
    return turn;
  }

  async function renameCurrentProject(given: string, renamed?: Renamed): Promise<string> {
    const name = given.trim();
    const before = state.projectName;
    if (!name || name === before) return before;
    const mark = canvas.projectMark();
    await afterOthers(() => renameShown(mark, name, renamed));
    return canvas.resolveProjectName(mark) || before;
  }

  /** Answers nothing when another project has been opened before it could begin. */
  async function renameShown(mark: string, to: string, renamed?: Renamed): Promise<boolean | undefined> {
    await canvas.whenProjectLoaded();
    while (autosave.writing) await autosave.writing;
    const from = canvas.resolveProjectName(mark);
    if (state.projectName !== from) return undefined;
    if (from === to) return true;
    if (isTaken(to)) {
      canvas.toast(`已存在项目「${to}」`, "alert");
      return false;
    }
    autosave.lastFingerprint = "";
    // Until the store knows the new name it would refuse every other save.
    return inner(canvas).writeAlone(async () => {
      const answer = await moveProject(from, to, () => inner(canvas).projectDocument("rename"), renamed);
      autosave.dirty = true;
      if (answer?.ok && state.projectName === to) page.activeProjectId = answer.projectId;
      if (!answer?.ok) canvas.toast(answer?.error.message || RENAME_FAILED, "alert");
      return answer?.ok === true;
    });
  }

  async function renameMarked(mark: string, to: string, renamed?: Renamed): Promise<boolean> {
    // In memory it can be opened while the store does not know the new name yet.
    const project = await inner(canvas)
      .ensureBackgroundProjectState(mark)
      .catch(() => null);
    const from = canvas.resolveProjectName(mark);
    // It has been deleted meanwhile.
    if (!from) return false;
    if (project === undefined) {
      return (await renameShown(mark, to, renamed)) ?? renameMarked(mark, to, renamed);
    }
    if (from === to) return true;
    if (project && !isTaken(to)) {
      const request = () => ({
        ...inner(canvas).projectDocument("rename", to, project),
        folderId: undefined,
        background: true,
      });
      if ((await moveProject(from, to, request, renamed))?.ok) return true;
    }
    canvas.toast(HIDDEN_RENAME_FAILED, "alert");
    return false;
  }

  function forgetProject(given: string) {
    const name = given.trim();
    if (!name) return;
    projectNames.forget(name);
    inner(canvas).moveDraft(name);
    if (name !== state.projectName) projectStates.delete(name);
    inner(canvas).forgetStored(name);
  }

  function setDraft(text: string) {
    state.draft = text;
    const input = chatInput();
    if (!input) return;
    input.value = text;
    input.dispatchEvent(new Event("input", { bubbles: true }));
    canvas.ui.updateChatSuggestion(state.projectName);
    requestAnimationFrame(() => {
      input.focus();
      input.setSelectionRange(text.length, text.length);
    });
  }

  function clearDemoNodes() {
    const demo = (id: string) => id.startsWith("demo-node-");
    const untouched =
      page.history.length === 0 &&
      page.future.length === 0 &&
      state.nodes.length > 0 &&
      state.nodes.every((node) => demo(node.id)) &&
      state.edges.every((edge) => demo(edge.from) && demo(edge.to));
    if (!untouched) return false;
    state.nodes = [];
    state.edges = [];
    inner(canvas).resetCanvasView();
    canvas.renderAll();
    inner(canvas).fitWhenShown();
    return true;
  }

  extend(canvas, {
    setProject,
    renameCurrentProject,
    renameProject(from, to, renamed) {
      const mark = canvas.projectMark(from);
      return afterOthers(() => renameMarked(mark, to, renamed));
    },
    forgetProject,
    setDraft,
    clearDemoNodes,
  });
  extend(inner(canvas), { continueInCopy });
}
