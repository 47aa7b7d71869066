import { type Canvas, extend } from "../core/canvas";

declare module "../core/canvas" {
  interface Canvas {
    /** The name under which a project is known now, by an earlier name or by its mark; "" when there is none. */
    resolveProjectName(name: string | null | undefined): string;
    /**
     * A project, the one that is being worked on right now when no name is given, as a mark that names it whatever
     * becomes of its name. Work that takes a while keeps it and gives it to `landIn`.
     */
    projectMark(name?: string): string;
    readonly projectNames: ProjectNames;
  }
}

export interface ProjectNames {
  renamed(from: string, to: string): void;
  /** The store refused the new name, which may be another project's. */
  renameRefused(from: string, to: string, taken: boolean): void;
  /** A project of this name is shown or made: whatever the name meant before is over. */
  live(name: string): void;
  /** All projects that the name has meant while the page is open, under their present names. */
  bearers(name: string): string[];
  forget(name: string): void;
  isForgotten(name: string): boolean;
}

/** What became of project names while the page is open: results on their way still name the old ones. */
export function installProjectNames(canvas: Canvas) {
  const successors = new Map<string, string>();
  const forgotten = new Set<string>();
  /** What became of the projects whose old names were given to new ones. */
  const former = new Map<string, string[]>();
  /** Each project of this page under a mark of its own, since names are given anew. */
  const marks = new Map<string, string>();
  const marked = new Map<string, string>();

  function markOf(name: string): string {
    const mark = marks.get(name) ?? `\u0000project-${marked.size + 1}`;
    marks.set(name, mark);
    marked.set(mark, name);
    return mark;
  }

  function moveMark(from: string, to: string) {
    const mark = marks.get(from);
    marks.delete(from);
    if (!mark) return;
    marks.set(to, mark);
    marked.set(mark, to);
  }

  extend(canvas, {
    resolveProjectName(name) {
      const own = marked.get(name ?? "");
      if (own !== undefined) return own;
      let current = (name ?? "").trim();
      for (let steps = successors.size; steps > 0 && successors.has(current); steps -= 1) {
        current = successors.get(current) as string;
      }
      return current;
    },
    projectMark: (name = canvas.ownerProject()) => markOf(canvas.resolveProjectName(name)),
    projectNames: {
      renamed(from, to) {
        moveMark(from, to);
        successors.delete(to);
        successors.set(from, to);
        forgotten.delete(to);
      },
      renameRefused(from, to, taken) {
        successors.delete(from);
        // A new project that was deleted under the old name does not take this one with it.
        forgotten.delete(from);
        moveMark(to, from);
        // Work begun under the new name belongs to this project, unless it was begun in the other one.
        if (!taken) successors.set(to, from);
      },
      live(name) {
        const successor = successors.get(name);
        if (successor) former.set(name, [...(former.get(name) ?? []), successor]);
        successors.delete(name);
        forgotten.delete(name);
      },
      bearers: (name) => [name, ...(former.get(name) ?? [])].map(canvas.resolveProjectName),
      forget(name) {
        forgotten.add(name);
        const mark = marks.get(name);
        marks.delete(name);
        // What still works for it has nowhere to land.
        if (mark) marked.set(mark, "");
      },
      isForgotten: (name) => forgotten.has(name),
    },
  });
}
