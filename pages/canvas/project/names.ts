import { type Canvas, extend } from "../core/canvas";

declare module "../core/canvas" {
  interface Canvas {
    /** The name under which a project is known now; "" when there is none. */
    resolveProjectName(name: string | null | undefined): string;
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

  extend(canvas, {
    resolveProjectName(name) {
      let current = (name ?? "").trim();
      for (let steps = successors.size; steps > 0 && successors.has(current); steps -= 1) {
        current = successors.get(current) as string;
      }
      return current;
    },
    projectNames: {
      renamed(from, to) {
        successors.delete(to);
        successors.set(from, to);
        forgotten.delete(to);
      },
      renameRefused(from, to, taken) {
        successors.delete(from);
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
      forget: (name) => void forgotten.add(name),
      isForgotten: (name) => forgotten.has(name),
    },
  });
}
