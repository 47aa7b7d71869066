import type { ProjectMeta } from "../records";

/** Leaves only what is shown in a batch selection; an empty list ends the mode. */
export function trimSelection(selected: Set<string>, shown: ProjectMeta[]): void {
  const ids = new Set(shown.map((project) => project.id));
  for (const id of selected) if (!ids.has(id)) selected.delete(id);
}

/** The state of a "select all" box. */
export function syncSelectAll(box: HTMLInputElement | null, selected: Set<string>, shown: ProjectMeta[]) {
  if (!box) return;
  box.checked = shown.length > 0 && selected.size === shown.length;
  box.indeterminate = selected.size > 0 && !box.checked;
}

/** Selects everything that is shown, or nothing. */
export function selectAll(selected: Set<string>, shown: ProjectMeta[], all: boolean): void {
  selected.clear();
  if (all) for (const project of shown) selected.add(project.id);
}

export const element = <E extends HTMLElement = HTMLElement>(id: string) =>
  document.getElementById(id) as E | null;
