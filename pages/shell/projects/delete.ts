/*
 * Deletes projects after a confirmation, one or many through the same path. The confirmation opens
 * at once, and a line about generations still running is added when the answers arrive. Deleting
 * clears the canvas, the chats, the selections and the list in that order and then stores the
 * list. Canvas and chats go by project name, the list and the selections by id.
 */
import { confirmRemoval } from "../dialog-parts";
import { escapeHtml } from "../markup";
import { canvas } from "../reach";
import type { ProjectMeta } from "../records";
import type { Shell } from "../shell";

const NAMES_SHOWN = 8;
const FATE = "画布内容与对话会一并删除且无法恢复。不会删除本地文件夹里的文件。";

/** What is being made there is paid for, and nobody will find it on a canvas. */
async function tellOfPaidWork(dialog: Element | undefined, projects: ProjectMeta[]) {
  const names = new Set(projects.map(({ name }) => name));
  const generations = window.kelvoDesktop?.generations;
  // Outside the desktop program there is no bridge, and both lists stay empty. What the canvas
  // itself reports still counts.
  const { jobs = [] } = (await generations?.list()) ?? {};
  const { nodes = [] } = (await generations?.inflight()) ?? {};
  const coming = [...jobs.filter(({ state }) => state === "pending"), ...nodes];
  // The same node can turn up as a job, in flight and on the canvas. Collecting ids in a set
  // counts it once, so a node reported by all three adds 1 to the number shown.
  const underWay = new Set([
    ...coming.filter(({ projectName }) => names.has(projectName)).map(({ nodeId }) => nodeId),
    ...[...names].flatMap((name) => canvas()?.nodesUnderWay(name) ?? []),
  ]);
  if (underWay.size === 0) return;
  const line = `<p role="status">其中 ${underWay.size} 项生成还在进行，费用照常；成品只会留在媒体库。</p>`;
  dialog?.querySelector(".modal-actions")?.insertAdjacentHTML("beforebegin", line);
}

export function installDeleteProjects(shell: Shell): void {
  const { state } = shell;

  function deleteProjects(given: ProjectMeta | (ProjectMeta | undefined)[]): number {
    const projects = [given].flat().filter((project) => project !== undefined);
    const names = new Set(projects.map((project) => project.name));
    const ids = new Set(projects.map((project) => project.id));
    // Read before anything is forgotten, to know later whether the canvas on screen is among the
    // deleted.
    const shown = canvas()?.getProjectName() ?? "";
    // Forgotten first: what the canvas leaves it would save otherwise.
    for (const name of names) canvas()?.forgetProject(name);
    // The old one could never be saved again. It is still listed, so the fresh one cannot take its name.
    if (names.has(shown)) shell.showSpareCanvas();
    for (const name of names) {
      shell.forgetChatRun(name);
      delete state.chatSessions[name];
      delete state.agentRoots[name];
    }
    state.projects = state.projects.filter((project) => !ids.has(project.id));
    for (const id of ids) {
      state.recentBatchSelected.delete(id);
      state.projectsBatchSelected.delete(id);
    }
    shell.persistProjects();
    // Counts distinct ids, so a project given twice is reported as one.
    return ids.size;
  }

  function confirmDeletion(projects: ProjectMeta[], confirmation: Parameters<typeof confirmRemoval>[1]) {
    const dialog = confirmRemoval(shell, confirmation);
    // Not awaited: the dialog must not wait for the answers. If asking fails, the confirmation
    // works without the extra line.
    tellOfPaidWork(dialog, projects).catch(console.error);
  }

  function openDeleteModal(project: ProjectMeta, onDone?: () => void): void {
    confirmDeletion([project], {
      title: "删除项目",
      text: `<p>将从当前列表移除「${escapeHtml(project.name)}」，${FATE}</p>`,
      action: "删除",
      // The caller's own follow-up runs between the deletion and the drawing, so what it changes
      // is already on the page when the toast appears.
      run() {
        deleteProjects(project);
        onDone?.();
        shell.render();
        shell.showToast("项目已删除");
        return true;
      },
    });
  }

  function openBatchDeleteModal(given: ProjectMeta[], onDone?: () => void): void {
    // Gaps in the selection are dropped before counting. None left means no dialog, and a single
    // project gets the dialog that names it.
    const projects = given.filter(Boolean);
    if (projects.length === 0) return;
    if (projects.length === 1) {
      openDeleteModal(projects[0], onDone);
      return;
    }
    const names = projects
      .slice(0, NAMES_SHOWN)
      .map(({ name }) => `<li title="${escapeHtml(name)}">${escapeHtml(name)}</li>`);
    // With 11 projects, 8 are named and a last line speaks of the other 3. With 8 or fewer the
    // rest is zero or negative and no such line appears.
    const more = projects.length - NAMES_SHOWN;
    if (more > 0) names.push(`<li>另有 ${more} 个项目</li>`);
    confirmDeletion(projects, {
      title: "批量删除项目",
      text: `<p>将从当前列表移除选中的 ${projects.length} 个项目，${FATE}</p><ul class="name-list">${names.join("")}</ul>`,
      action: `确认删除 (${projects.length})`,
      run() {
        const count = deleteProjects(projects);
        onDone?.();
        shell.render();
        shell.showToast(`已删除 ${count} 个项目`);
        return true;
      },
    });
  }

  Object.assign(shell, { deleteProjects, openDeleteModal, openBatchDeleteModal } satisfies Partial<Shell>);
}
