import { canvas } from "../reach";
import type { Shell } from "../shell";
import { PLACEHOLDER_PROJECT } from "./projects";
import { isStorableCover } from "./stored";

const MAX_COVERS = 3;

/** What happens to the library when the user enters or leaves the canvas, or starts a new one. */
export function installCanvasProjects(shell: Shell): void {
  const { state } = shell;
  const now = () => new Date().toISOString();

  function moveProjectRuntimeState(from: string, to: string): void {
    if (!from || !to || from === to) return;
    const { runs, pendingQuestions, choiceCollapsedByProject, agentRoots, agentSpent } = state;
    if (runs[from] && !runs[to]) {
      runs[to] = runs[from];
      delete runs[from];
    }
    if (pendingQuestions[from] && !pendingQuestions[to]) {
      pendingQuestions[to] = pendingQuestions[from];
      pendingQuestions[to].projectName = to;
      delete pendingQuestions[from];
    }
    for (const map of [choiceCollapsedByProject, agentRoots, agentSpent]) {
      if (!map || !(from in map)) continue;
      map[to] = map[from];
      delete map[from];
    }
  }

  function moveConversation(from: string, to: string): void {
    if (state.chatSessions[from]) {
      state.chatSessions[to] = state.chatSessions[from];
      delete state.chatSessions[from];
    }
    moveProjectRuntimeState(from, to);
  }

  const dropProject = (name: string) => {
    state.projects = state.projects.filter((project) => project.name !== name);
  };

  function giveWay(name: string): string {
    const { covers, folderId } = shell.projectByName(name) ?? {};
    let number = 2;
    while (shell.projectByName(`${name} ${number}`)) number += 1;
    const next = `${name} ${number}`;
    moveConversation(name, next);
    dropProject(name);
    return shell.registerProject(next, covers, folderId);
  }

  /** The name that the canvas is about to take. */
  let coming = "";
  const isUnnamed = () => ["", PLACEHOLDER_PROJECT].includes((canvas()?.getProjectName() ?? "").trim());

  function nameUnnamedCanvas(): string {
    const name = shell.autoProjectName();
    coming = name;
    dropProject(PLACEHOLDER_PROJECT);
    shell.registerProject(name);
    void takeName(name);
    return name;
  }

  /** The canvas may refuse, or turn out to be still opening the project of the last visit. */
  async function takeName(name: string): Promise<void> {
    // Until the name changes, what is said belongs to the unnamed canvas.
    const taken = await Promise.resolve(canvas()?.renameCurrentProject(name, moveConversation)).catch(
      () => "",
    );
    coming = "";
    if (taken === name) {
      shell.renderRecentProjects();
      return;
    }
    dropProject(name);
    shell.persistProjects();
    shell.render();
  }

  function showSpareCanvas(): void {
    const name = shell.autoProjectName();
    shell.spareCanvases.add(name);
    canvas()?.setProject(name);
  }

  function keepProject(name: string): void {
    if (shell.spareCanvases.has(name)) shell.registerProject(name);
  }

  function ensureCanvasProject(): string {
    const shown = canvas()?.getProjectName().trim();
    // Without a canvas there is nothing to name; registering would add an empty card at every entry.
    if (shown === undefined) return "";
    if (isUnnamed()) return coming || nameUnnamedCanvas();
    // Looking at a project is no change: its time and its place in the lists stay.
    return shell.projectByName(shown) || shell.spareCanvases.has(shown)
      ? shown
      : shell.registerProject(shown);
  }

  const shownCovers = () =>
    (canvas()?.projectAssets() ?? [])
      .filter((asset) => asset.kind === "image" && isStorableCover(asset.src))
      .slice(0, MAX_COVERS)
      .map((asset) => asset.src);

  /** Before another project comes onto the canvas. Having been looked at changes no project's time. */
  function keepCanvasCovers(): void {
    const project = shell.projectByName((canvas()?.getProjectName() ?? "").trim());
    const covers = shownCovers();
    if (!project || covers.length === 0) return;
    project.covers = covers;
    shell.persistProjects();
  }

  function saveCanvasProjectOnExit(): void {
    const name = (canvas()?.getProjectName() ?? "").trim();
    if (!name) return;
    void canvas()?.flushSave("leave");
    if (name === PLACEHOLDER_PROJECT || shell.spareCanvases.has(name)) return;
    const covers = shownCovers();
    const project = shell.projectByName(name);
    if (!project) {
      shell.registerProject(name, covers);
      return;
    }
    project.updatedAt = now();
    if (covers.length > 0) project.covers = covers;
    shell.persistProjects();
    shell.render();
  }

  function onProjectRestored(rawName: string, folderId = ""): void {
    const name = String(rawName ?? "").trim();
    if (!name || name === PLACEHOLDER_PROJECT) return;
    // Until the folder list has come from disk, an unknown folder may well exist.
    const folder = folderId && (!shell.foldersSyncedFromDisk || shell.folderById(folderId)) ? folderId : "";
    if (!shell.projectByName(name)) shell.registerProject(name);
    const project = shell.projectByName(name)!;
    project.updatedAt = now();
    project.folderId ||= folder;
    shell.persistProjects();
    shell.render();
  }

  async function createProjectFile(projectName: string, folderId: string): Promise<void> {
    const doc = { nodes: [], edges: [] };
    await window.kelvoDesktop?.projects
      ?.save({ projectName, folderId, reason: "create", createOnly: true, doc })
      .catch(() => {});
  }

  function expandFolder(id: string): void {
    const folder = shell.folderById(id);
    if (!folder?.collapsed) return;
    folder.collapsed = false;
    shell.persistFolders();
    window.kelvoDesktop?.workspace.updateFolder({ id, collapsed: false }).catch(() => {});
  }

  async function createCanvasInFolder(folderId = "", { silent = false } = {}): Promise<string> {
    const folder = shell.folderById(folderId);
    if (folder) expandFolder(folder.id);
    // First: what is left may take a name by it.
    void canvas()?.flushSave("new-creation");
    const name = shell.autoProjectName();
    shell.registerProject(name, [], folder?.id);
    canvas()?.setProject(name);
    state.chatSessions[name] ??= [];
    shell.navigate("canvas");
    // Now or never: while the store writes, the user begins to type somewhere.
    requestAnimationFrame(() => document.getElementById("chatInput")?.focus());

    if (window.kelvoDesktop?.projects) await createProjectFile(name, folder?.id ?? "");
    else void canvas()?.flushSave("manual");

    shell.renderCanvasFolderBar();
    if (!silent) shell.showToast(folder ? `已在「${folder.name}」新建画布` : `已新建画布「${name}」`);
    return name;
  }

  function folderOfContext(): string {
    const { route, activeFolderFilter, selectedFolderId } = state;
    if (route === "canvas") return shell.projectFolderId(shell.shownProjectName());
    if (route === "projects" && activeFolderFilter !== "all" && activeFolderFilter !== "ungrouped") {
      return activeFolderFilter;
    }
    return route === "home" ? selectedFolderId : "";
  }

  Object.assign(shell, {
    moveProjectRuntimeState,
    expandFolder,
    isComing: (name: string) => name === coming && isUnnamed(),
    ensureCanvasProject,
    showSpareCanvas,
    keepCanvasCovers,
    saveCanvasProjectOnExit,
    createProjectFile,
    createCanvasInFolder,
  });
  Object.assign(shell.replica, {
    onProjectRestored,
    keepProject,
    moveConversation,
    giveWay,
    startNewCreation: (folderId?: unknown) =>
      void createCanvasInFolder(typeof folderId === "string" ? folderId : folderOfContext()),
  });
}
