import { type Canvas, extend } from "../core/canvas";
import { type Inner, inner } from "./inner";
import type { CanvasDocument, CanvasSaveRequest, ProjectState } from "./types";

/** The write-keeper of the shown project. */
export interface Autosave {
  enabled: boolean;
  /** The stored document of the shown project is on the canvas, or there is none. Nothing is written before. */
  loaded: boolean;
  writing: Promise<boolean> | null;
  /** A save was asked for while one was running. */
  dirty: boolean;
  /** The digest as last written or loaded; empty differs from every other. */
  lastFingerprint: string;
  lastSavedAt: number;
  /** A failure was shown and nothing has succeeded since. */
  warned: boolean;
  /** Why the last write failed; nothing after a success. */
  failure: Failure | null;
}
interface Failure {
  code?: string;
  message?: string;
}

declare module "../core/canvas" {
  interface Canvas {
    readonly autosave: Autosave;
    readonly projectStates: Map<string, ProjectState>;
    /** Writes the shown project when it has changed; answers the write under way, whether it succeeds. */
    flushProjectSave(reason?: string): Promise<boolean> | undefined;
    /** The same a little later, so that a burst of edits is written once. */
    scheduleProjectSave(reason?: string): void;
    /** Writes a project that may not be the shown one; answers whether it is on disk. */
    flushProjectSaveFor(name: string, reason?: string): Promise<boolean>;
    /** Writes a project in memory that is not shown; tried again later when it fails. */
    saveProjectState(
      name: string,
      project: ProjectState,
      reason: string,
      background?: boolean,
    ): Promise<boolean>;
  }
}

/** An empty canvas must not replace stored content for these reasons, unless it was emptied here. */
const GUARD_REASONS = new Set(["switch-away", "switch-in", "new-creation", "rename", "hide", "unload"]);
/** Whoever has deleted everything and goes on to another project at once must not find it all again. */
const isEdited = ({ history, future }: Pick<ProjectState, "history" | "future">) =>
  history.length + future.length > 0;
const SCHEDULE_MS = 600;
const TICK_MS = 3000;
/** A toast is soon gone, and whoever works on must know that nothing of it is kept. */
const REMIND_MS = 60_000;
const LAST_WORDS = 30_000;

export function installSaving(canvas: Canvas) {
  const { state, page } = canvas;
  const store = () => canvas.bridge?.projects;
  const autosave: Autosave = {
    enabled: true,
    loaded: false,
    writing: null,
    dirty: false,
    lastFingerprint: "",
    lastSavedAt: 0,
    warned: false,
    failure: null,
  };
  const projectStates = new Map<string, ProjectState>();
  /** All writes follow each other: a rename must meet neither those under the old name nor those under the new one. */
  let lastTurn: Promise<unknown> = Promise.resolve();
  let turnsLeft = 0;
  /** A rename that the store has not answered yet. */
  let renaming: { from: string; to: string } | null = null;
  let renameUnderWay: Promise<unknown> | null = null;
  /** Counts the saves asked for, so that an older write does not clear the mark of a newer change. */
  const asked = new WeakMap<ProjectState, number>();

  function inTurn<T>(job: () => Promise<T>): Promise<T> {
    turnsLeft += 1;
    const turn = lastTurn.then(job).finally(() => void (turnsLeft -= 1));
    lastTurn = turn.catch(() => undefined);
    return turn;
  }

  /** The name under which the store knows a project now; empty when it has been deleted. */
  function storedName(mark: string): string {
    const name = canvas.resolveProjectName(mark);
    return renaming?.to === name ? renaming.from : name;
  }

  /** The first failure is shown, until something succeeds. */
  function reportSave(error: unknown) {
    autosave.failure = error ? (error as Failure) : null;
    if (!error) {
      if (autosave.warned) canvas.toast("画布自动保存已恢复");
      autosave.warned = false;
      return;
    }
    if (!autosave.warned) {
      const { code, message } = typeof error === "string" ? { message: error } : (error as Failure);
      const way = code === "PROJECT_OWNER_DENIED" ? "。换回原账号，或把内容复制到新画布" : "";
      canvas.toast(`画布没能自动保存：${message || "未知原因"}${way}`, "alert");
    }
    autosave.warned = true;
  }

  /** Whether an empty canvas would replace something. */
  async function wouldErase(request: CanvasSaveRequest, edited: boolean): Promise<boolean> {
    if (edited || !GUARD_REASONS.has(request.reason) || inner(canvas).hasContent(request.doc)) return false;
    const stored = await store()
      ?.load({ projectName: request.projectName })
      .catch(() => null);
    return !!stored?.ok && inner(canvas).hasContent(stored.doc.doc as CanvasDocument);
  }

  async function write(
    request: CanvasSaveRequest,
    edited: boolean,
  ): Promise<{ projectId?: string; copiedTo?: string; skipped?: true }> {
    // It may have been deleted while this waited for its turn.
    const { projectName } = request;
    if (!projectName || canvas.projectNames.isForgotten(projectName) || (await wouldErase(request, edited)))
      return { skipped: true };
    const answer = await store()?.save(request);
    if (!answer?.ok) throw answer?.error ?? true;
    return answer;
  }

  function flushProjectSave(reason = "auto"): Promise<boolean> | undefined {
    const name = state.projectName;
    if (!store() || !autosave.enabled || !autosave.loaded || canvas.projectNames.isForgotten(name))
      return undefined;
    if (autosave.writing) {
      autosave.dirty = true;
      return autosave.writing.then(() => autosave.writing ?? true);
    }
    const digest = inner(canvas).projectFingerprint();
    if (digest === autosave.lastFingerprint && reason !== "manual") return undefined;
    canvas.ui.keepProject(name);
    const request = inner(canvas).projectDocument(reason);
    if (page.activeProjectId) request.expectedProjectId = page.activeProjectId;
    const mark = canvas.projectMark(name);
    const edited = isEdited(page);

    return writeAlone(() =>
      inTurn(() => write({ ...request, projectName: storedName(mark) }, edited)).then(
        (answer) => {
          if (answer.copiedTo) inner(canvas).continueInCopy(mark, answer.copiedTo, answer.projectId ?? "");
          if (state.projectName === canvas.resolveProjectName(mark)) {
            if (answer.projectId) page.activeProjectId = answer.projectId;
            if (!answer.skipped) autosave.lastFingerprint = digest;
          }
          autosave.lastSavedAt = Date.now();
          reportSave(null);
          return true;
        },
        (error) => {
          reportSave(error);
          return false;
        },
      ),
    );
  }

  function writeAlone(job: () => Promise<boolean>): Promise<boolean> {
    const writing = job().finally(() => {
      autosave.writing = null;
      if (!autosave.dirty) return;
      autosave.dirty = false;
      void flushProjectSave("auto");
    });
    autosave.writing = writing;
    return writing;
  }

  const backgroundRequest = (name: string, project: ProjectState, reason: string, background: boolean) => {
    const request = inner(canvas).projectDocument(reason, name, project);
    // The store keeps the folder of a project that nobody looks at.
    if (background) Object.assign(request, { folderId: undefined, background });
    if (project.projectId) request.expectedProjectId = project.projectId;
    return request;
  };

  async function saveProjectState(name: string, project: ProjectState, reason: string, background = true) {
    if (!store() || !project.loaded || canvas.projectNames.isForgotten(name)) return false;
    const count = (asked.get(project) ?? 0) + 1;
    asked.set(project, count);
    project.unsaved = true;
    canvas.ui.keepProject(name);
    const mark = canvas.projectMark(name);
    try {
      const answer = await inTurn(() => {
        const request = backgroundRequest(canvas.resolveProjectName(mark), project, reason, background);
        return write({ ...request, projectName: storedName(mark) }, isEdited(project));
      });
      if (answer.copiedTo) inner(canvas).continueInCopy(mark, answer.copiedTo, answer.projectId ?? "");
      if (answer.projectId) project.projectId = answer.projectId;
      if (asked.get(project) === count && !answer.skipped) project.unsaved = false;
      reportSave(null);
      return true;
    } catch (error) {
      reportSave(error);
      return false;
    }
  }

  const storeNewName: Inner["storeNewName"] = (from, request, refused) => {
    renaming = { from, to: request.projectName };
    const turn = inTurn(async () => {
      const answer = await store()
        ?.save({ ...request, renameFrom: from })
        .catch(() => undefined);
      renaming = null;
      if (!answer?.ok) refused(answer);
      renameUnderWay = null;
      return answer;
    });
    renameUnderWay = turn;
    return turn;
  };

  function forgetStored(projectName: string) {
    const forget = async () => void (await store()?.forget({ projectName }));
    // By then another project may have been given the name.
    const again = async () => (canvas.projectNames.isForgotten(projectName) ? forget() : undefined);
    if (turnsLeft > 0) void inTurn(again).catch(() => undefined);
    // Until the store has taken a new name, it knows the renamed project under this one.
    if (renaming?.from !== projectName) void forget().catch(() => undefined);
  }

  async function flushProjectSaveFor(given: string, reason = "auto"): Promise<boolean> {
    const name = canvas.resolveProjectName(given);
    if (!name || canvas.projectNames.isForgotten(name)) return false;
    if (name === state.projectName) {
      await canvas.whenProjectLoaded();
      if (name === state.projectName) return (await flushProjectSave(reason)) ?? !!store();
    }
    let project: ProjectState | undefined;
    try {
      project = await inner(canvas).ensureBackgroundProjectState(name);
    } catch (error) {
      reportSave(error);
      return false;
    }
    if (!project) return flushProjectSaveFor(name, reason);
    if (
      !isEdited(project) &&
      !inner(canvas).hasContent(inner(canvas).projectDocument(reason, name, project).doc)
    )
      return false;
    return saveProjectState(name, project, reason);
  }

  let scheduled: ReturnType<typeof setTimeout> | undefined;
  function scheduleProjectSave(reason = "auto") {
    if (scheduled !== undefined) return;
    scheduled = setTimeout(() => {
      scheduled = undefined;
      void flushProjectSave(reason);
    }, SCHEDULE_MS);
  }

  extend(canvas, {
    autosave,
    projectStates,
    flushProjectSave,
    scheduleProjectSave,
    flushProjectSaveFor,
    saveProjectState,
  });
  extend(inner(canvas), { storeNewName, renameUnderWay: () => renameUnderWay, forgetStored, writeAlone });

  canvas.hooks.changed.add(() => {
    if (!page.backgroundToolContext) scheduleProjectSave("edit");
  });
  if (!store()) return;

  const hasChanged = () => autosave.loaded && inner(canvas).projectFingerprint() !== autosave.lastFingerprint;
  const unsavedElsewhere = () =>
    [...projectStates].filter(([name, project]) => project.unsaved && name !== state.projectName);

  setInterval(() => {
    // Nobody edits a hidden page, but what could not be written is tried again there, too.
    if ((!document.hidden || autosave.failure) && hasChanged()) scheduleProjectSave("edit");
    for (const [name] of turnsLeft > 0 ? [] : unsavedElsewhere()) void flushProjectSaveFor(name, "edit");
  }, TICK_MS);
  setInterval(() => {
    if (autosave.failure) autosave.warned = false;
  }, REMIND_MS);
  document.addEventListener("visibilitychange", () => document.hidden && void flushProjectSave("hide"));

  /** A page that goes hears no more answers: what would wait for one is sent at once. */
  function sendRest() {
    const rest = unsavedElsewhere().map(([name, project]) => ({ name, project, background: true }));
    if (hasChanged()) {
      rest.push({ name: state.projectName, project: canvas.captureProject(), background: false });
    }
    for (const { name, project, background } of rest) {
      const request = backgroundRequest(name, project, "unload", background);
      const isOurs = project.loaded && !canvas.projectNames.isForgotten(name);
      if (isOurs && (isEdited(project) || inner(canvas).hasContent(request.doc)))
        void store()
          ?.save(request)
          .catch(() => undefined);
    }
  }
  window.addEventListener("pagehide", sendRest);
  // More than a few letters do not get out of a page that goes: its user is asked to stay until they are saved.
  window.addEventListener("beforeunload", (event) => {
    if (!hasChanged() && unsavedElsewhere().length === 0) return;
    void flushProjectSave("unload");
    const isLong = () => JSON.stringify(inner(canvas).projectDocument("unload").doc).length > LAST_WORDS;
    // What was refused before will be refused again.
    if (autosave.failure || isLong()) event.preventDefault();
  });
  // Closing the window waits for this.
  canvas.bridge?.beforeClose(() =>
    Promise.all(
      [state.projectName, ...unsavedElsewhere().map(([name]) => name)].map((name) =>
        flushProjectSaveFor(name, "unload"),
      ),
    ),
  );
}
