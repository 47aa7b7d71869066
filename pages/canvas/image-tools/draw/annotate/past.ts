import type { Canvas } from "../../../core/canvas";
import type { Mark } from "./marks";

const STEPS = 30;

export interface Marks {
  shapes: Mark[];
  selectedId: string;
}

interface Steps {
  undo: Mark[][];
  redo: Mark[][];
  /** What the last step was part of. */
  last: string;
}

/** The undo steps of the marks on each picture. They end with the page: saved, they would outweigh the project. */
export function createPast(canvas: Canvas) {
  const past = new Map<string, Steps>();
  canvas.hooks.projectShown.add(() => past.clear());
  const stepsOf = (nodeId: string) => {
    const steps = past.get(nodeId) ?? { undo: [], redo: [], last: "" };
    past.set(nodeId, steps);
    return steps;
  };

  return {
    /** Notes how the marks were before a change. Changes of the same `part` in a row, such as typing, are one step. */
    note(nodeId: string, before: Mark[], part = "") {
      const steps = stepsOf(nodeId);
      if (!part || steps.last !== part) steps.undo = [...steps.undo, before].slice(-STEPS);
      Object.assign(steps, { redo: [], last: part });
    },
    /** Whether nothing else has happened since a part. */
    goesOn: (nodeId: string, part: string) => stepsOf(nodeId).last === part,
    /** Takes such a part out of the steps, and answers how the marks were before it. */
    withdraw(nodeId: string, part: string): Mark[] | undefined {
      const steps = stepsOf(nodeId);
      if (steps.last !== part) return undefined;
      steps.last = "";
      return steps.undo.pop();
    },
    /** Without steps, after a restart, the last mark goes first. */
    undo(nodeId: string, draft: Marks) {
      const steps = stepsOf(nodeId);
      const before = steps.undo.pop() ?? (draft.shapes.length > 0 ? draft.shapes.slice(0, -1) : undefined);
      if (!before) return;
      steps.redo.push(draft.shapes);
      steps.last = "";
      Object.assign(draft, { shapes: before, selectedId: "" });
    },
    redo(nodeId: string, draft: Marks) {
      const steps = stepsOf(nodeId);
      const next = steps.redo.pop();
      if (!next) return;
      steps.undo.push(draft.shapes);
      steps.last = "";
      Object.assign(draft, { shapes: next, selectedId: "" });
    },
    canUndo: (nodeId: string, { shapes }: Marks) => shapes.length > 0 || !!past.get(nodeId)?.undo.length,
    canRedo: (nodeId: string) => !!past.get(nodeId)?.redo.length,
  };
}
