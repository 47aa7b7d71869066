/*
 * Keeps the page's project records and gives other modules their lookups, names and ids. Each
 * change made here alters the shared state first, then stores it, then renders. Since the name
 * serves as the key, a free one has to be found before a project is registered. Folder ids are
 * resolved against the current folder list.
 */
import { canvas } from "../reach";
import type { ProjectMeta } from "../records";
import type { Shell } from "../shell";
import { isStorableCover, storeFolders, storeProjects } from "./stored";

/** The name of a canvas that nobody named yet; never a project of the library. */
export const PLACEHOLDER_PROJECT = "未分组";

/**
 * An unreadable time counts as 0 and sorts last; NaN would leave the comparison without a
 * consistent order.
 */
const instant = (time: string) => Date.parse(time) || 0;
export const newestFirst = (a: ProjectMeta, b: ProjectMeta) => instant(b.updatedAt) - instant(a.updatedAt);

/** The name that a canvas gets from the time it was made. */
export function unnamedProjectName(at?: Date): string {
  const time = at && !Number.isNaN(at.getTime()) ? at : new Date();
  const two = (value: number) => String(value).padStart(2, "0");
  // Local time with months counted from 0: 7 March, 9:05 gives "03-07 09:05".
  const day = `${two(time.getMonth() + 1)}-${two(time.getDate())}`;
  return `未命名创作 ${day} ${two(time.getHours())}:${two(time.getMinutes())}`;
}

/** The library's records: finding, naming, registering. Within the page a project is known by its name. */
export function installProjects(shell: Shell): void {
  const { state } = shell;

  const folderById = (id: string) => state.folders.find((folder) => folder.id === id);
  const projectByName = (name: string) => state.projects.find((project) => project.name === name);
  const persistProjects = () => storeProjects(state.projects);

  function autoProjectName(at?: Date): string {
    const base = unnamedProjectName(at);
    let name = base;
    // The first clash gets number 2: with "X" and "X 2" taken, the result is "X 3".
    for (let number = 2; projectByName(name); number += 1) name = `${base} ${number}`;
    return name;
  }

  function newId(): string {
    const taken = new Set(state.projects.map((project) => project.id));
    let time = Date.now();
    // Two projects made in the same millisecond would share an id, so the time is stepped on until
    // it is free.
    while (taken.has(`project-${time.toString(36)}`)) time += 1;
    return `project-${time.toString(36)}`;
  }

  // Does not check whether the name is taken; callers look first, or a second record would be
  // hidden behind the first.
  function registerProject(name: string, covers: string[] = [], folderId = ""): string {
    const now = new Date().toISOString();
    shell.spareCanvases.delete(name);
    state.projects.unshift({
      id: newId(),
      name,
      kind: "local",
      folderId: folderById(folderId) ? folderId : "",
      covers: covers.filter(isStorableCover),
      createdAt: now,
      updatedAt: now,
    });
    persistProjects();
    shell.render();
    return name;
  }

  function touchProject(rawName: string, covers: string[] = []): string {
    const name = String(rawName ?? "").trim();
    if (!name) return "";
    const project = projectByName(name);
    if (!project) return registerProject(name, covers);
    project.updatedAt = new Date().toISOString();
    const storable = covers.filter(isStorableCover);
    // Without a storable cover the old ones stay.
    if (storable.length > 0) project.covers = storable;
    state.projects.sort(newestFirst);
    persistProjects();
    shell.render();
    return name;
  }

  const projectFolderId = (name: string) => projectByName(name)?.folderId ?? "";
  const activeFolderForProject = (name: string) => folderById(projectFolderId(name)) ?? null;

  Object.assign(shell, {
    spareCanvases: new Set<string>(),
    folderById,
    projectByName,
    autoProjectName,
    persistProjects,
    // Reads state.folders at the time of the call, because the disk sync replaces the array.
    persistFolders: () => storeFolders(state.folders),
    shownProjectName: () =>
      (canvas()?.getProjectName() ?? "").trim() || (shell.currentChatProject() ?? "").trim(),
  });
  Object.assign(shell.replica, {
    registerProject,
    touchProject,
    projectFolderId,
    activeFolderForProject,
    activeFolderExportDir: (name: string) => activeFolderForProject(name)?.defaultExportDir ?? "",
  });
}
