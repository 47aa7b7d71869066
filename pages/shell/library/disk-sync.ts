/*
 * Reconciles the page's state with what the desktop stores report. The folder list from disk
 * replaces the page's list, while project rows are merged one at a time by name. The folder sync
 * sets a flag on the shell that the project merge reads to decide whether an unknown folder id
 * means a missing folder. Content saved under the placeholder name is turned into a named project
 * before the rows are merged.
 */
import type { ProjectRow } from "../../../common/records/projects";
import type { Shell } from "../shell";
import { newestFirst, PLACEHOLDER_PROJECT, unnamedProjectName } from "./projects";
import { randomSuffix } from "./stored";

/** Brings the page's library in line with the folder store and the project store. It adds, never removes. */
export function installDiskSync(shell: Shell): void {
  const { state } = shell;

  async function syncFoldersFromDisk(): Promise<number> {
    const answer = await window.kelvoDesktop?.workspace.folders().catch(() => null);
    // No desktop, a rejected call and a refusal all end here, before any state is touched, so the
    // folders already held stay.
    if (!answer?.ok || !Array.isArray(answer.data)) return 0;
    state.folders = answer.data;
    shell.foldersSyncedFromDisk = true;
    shell.persistFolders();

    const listed = new Set(state.folders.map((folder) => folder.id));
    if (!listed.has(state.selectedFolderId)) state.selectedFolderId = "";
    // "all" and "ungrouped" are filters rather than folder ids, so they survive even though the
    // list does not contain them.
    if (!["all", "ungrouped"].includes(state.activeFolderFilter) && !listed.has(state.activeFolderFilter)) {
      state.activeFolderFilter = "all";
    }
    const orphans = state.projects.filter((project) => project.folderId && !listed.has(project.folderId));
    for (const project of orphans) project.folderId = "";
    if (orphans.length > 0) shell.persistProjects();
    shell.render();
    return state.folders.length;
  }

  /** Work that was saved before its canvas had a name gets one, as a project of its own. */
  async function adoptPlaceholderProject(savedAt: string | undefined): Promise<string> {
    const store = window.kelvoDesktop?.projects;
    if (!store) return "";
    const loaded = await store.load({ projectName: PLACEHOLDER_PROJECT }).catch(() => null);
    if (!loaded?.ok || !loaded.doc?.doc?.nodes?.length) return "";
    const { doc } = loaded.doc;

    // Takes the first stamp that parses: a missing one gives an invalid date, whose number is NaN
    // and so falsy. With neither, the name falls back to the present time.
    const time = [loaded.doc.savedAt, savedAt].map((value) => new Date(value ?? "")).find((at) => +at);
    const name = unnamedProjectName(time);
    // An earlier start may have adopted this very content without being able to clean up.
    if (shell.projectByName(name)) return "";
    const saved = await store
      .save({ projectName: name, reason: "adopt-placeholder", createOnly: true, doc })
      .catch(() => null);
    // The placeholder is forgotten only after the copy is saved; a failed save leaves it for a
    // later sync.
    if (!saved?.ok) return "";
    store.forget({ projectName: PLACEHOLDER_PROJECT }).catch(() => {});
    // The name may have been registered while the save was under way, and registering again would
    // add a second card.
    return shell.projectByName(name) ? name : shell.registerProject(name);
  }

  function mergeRow(row: ProjectRow): "added" | "changed" | "same" {
    // Until the folders have been read, the row's folder id is taken on trust; afterwards it must
    // be in the list.
    const known = !shell.foldersSyncedFromDisk || shell.folderById(row.folderId ?? "");
    const diskFolder = row.folderId && known ? row.folderId : "";
    const project = shell.projectByName(row.name);
    if (!project) {
      const savedAt = row.savedAt || new Date().toISOString();
      state.projects.push({
        id: `project-${row.name.length}-${randomSuffix()}`,
        name: row.name,
        kind: "local",
        folderId: diskFolder,
        covers: [],
        createdAt: savedAt,
        updatedAt: savedAt,
        fromDisk: true,
      });
      return "added";
    }
    let change: "changed" | "same" = "same";
    // ISO stamps of one format sort as text in time order. The page's time only moves forward.
    if (row.savedAt && row.savedAt > project.updatedAt) {
      project.updatedAt = row.savedAt;
      change = "changed";
    }
    // A usable folder from disk wins. If the row names none, the page's folder is written to the
    // store. If it names an unknown one, neither side changes.
    if (diskFolder && diskFolder !== project.folderId) {
      project.folderId = diskFolder;
      change = "changed";
    } else if (!row.folderId && shell.folderById(project.folderId)) {
      window.kelvoDesktop?.projects
        .setFolder({ projectName: row.name, folderId: project.folderId })
        .catch(() => {});
    }
    return change;
  }

  async function syncProjectsFromDisk(): Promise<number> {
    const before = new Set(state.projects.map((project) => project.name));
    const answer = await window.kelvoDesktop?.projects.list().catch(() => null);
    const rows = answer?.projects ?? [];

    let added = 0;
    const unnamed = rows.find((row) => row.name === PLACEHOLDER_PROJECT && (row.nodes ?? 0) > 0);
    if (unnamed && (await adoptPlaceholderProject(unnamed.savedAt))) added += 1;

    let changed = added > 0;
    for (const row of rows) {
      if (!row.name || row.name === PLACEHOLDER_PROJECT) continue;
      // Deleted or renamed here while the store was answering: the old list must not bring it back.
      if (before.has(row.name) && !shell.projectByName(row.name)) continue;
      const outcome = mergeRow(row);
      if (outcome === "added") added += 1;
      if (outcome !== "same") changed = true;
    }
    if (changed) {
      // Merged rows were pushed to the end, so the order by time has to be restored before
      // storing.
      state.projects.sort(newestFirst);
      shell.persistProjects();
      shell.render();
    }
    return added;
  }

  Object.assign(shell.replica, {
    syncFoldersFromDisk,
    syncProjectsFromDisk,
    async syncWorkspaceAndProjects() {
      // The folders first: the projects' folder ids are checked against them.
      await syncFoldersFromDisk();
      await syncProjectsFromDisk();
    },
  });
}
