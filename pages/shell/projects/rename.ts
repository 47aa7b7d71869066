/*
 * Renames a project from a dialog, provided the trimmed name is neither empty, unchanged, reserved
 * nor taken. The new name is applied through one callback that moves the conversation, updates the
 * record, saves the list and repaints. A canvas that can rename decides when to call it and may
 * call it back; without one it runs once, directly.
 */
import { askForName, cutName } from "../dialog-parts";
import { PLACEHOLDER_PROJECT } from "../library/projects";
import { canvas } from "../reach";
import type { ProjectMeta } from "../records";
import type { Shell } from "../shell";

const MAX_PROJECT_NAME = 40;

/** A project's conversation, its run and its document are all kept under its name and move with it. */
export function installRenameProject(shell: Shell): void {
  async function renameProject(project: ProjectMeta, rawName: string): Promise<boolean> {
    const name = cutName(rawName, MAX_PROJECT_NAME);
    // Both are read before takeName overwrites them; an undone rename needs them to restore the
    // old time as well as the name.
    const { name: before, updatedAt } = project;
    if (!name || name === before) return false;
    if (shell.projectByName(name) || name === PLACEHOLDER_PROJECT) {
      shell.showToast(`已经有叫「${name}」的项目了，换一个名字`, "alert");
      return false;
    }
    // Called once more with the names turned round when the store refuses.
    const takeName = (from: string, to: string) => {
      shell.moveConversation(from, to);
      project.name = to;
      project.updatedAt = to === before ? updatedAt : new Date().toISOString();
      shell.persistProjects();
      shell.render();
    };
    const page = canvas();
    if (page?.renameProject) return page.renameProject(before, name, takeName);
    takeName(before, name);
    return true;
  }

  Object.assign(shell, {
    renameProject,
    openRenameModal(project) {
      askForName(shell, {
        title: "重命名项目",
        label: "项目名称",
        value: project.name,
        length: MAX_PROJECT_NAME,
        async save(name) {
          const renamed = await renameProject(project, name);
          if (renamed) shell.showToast(`已重命名为「${name}」`);
          // False tells the dialog that nothing was saved.
          return renamed;
        },
      });
    },
  } satisfies Partial<Shell>);
}
