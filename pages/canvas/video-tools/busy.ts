import { type Canvas, extend } from "../core/canvas";
import type { NodeWork } from "../core/hooks";
import type { CanvasNode } from "../core/types";

export interface VideoBusy {
  /** How far it is; a label in place of the first one, where there is more to say. */
  tell(share?: number, label?: string): void;
  /** Ends this work and no other. */
  end(): void;
}

declare module "../core/canvas" {
  interface Canvas {
    /**
     * Long work takes a film, which then takes no other; nothing when the film is taken already. Work that cannot be
     * stopped goes on when its user frees the film.
     */
    beginVideoBusy(node: CanvasNode, label: string, stop?: () => void): VideoBusy | undefined;
    /** What holds a film of the project that is worked on now. */
    videoBusyEntryOf(node: Pick<CanvasNode, "id"> | undefined): NodeWork | undefined;
  }
}

interface Entry extends NodeWork {
  nodeId: string;
  /** As a mark, since projects are renamed meanwhile. */
  project: string;
}

export function installVideoBusy(canvas: Canvas) {
  const entries = new Set<Entry>();

  function videoBusyEntryOf(node: Pick<CanvasNode, "id"> | undefined) {
    if (!node || entries.size === 0) return undefined;
    const project = canvas.projectMark();
    return [...entries].find((entry) => entry.nodeId === node.id && entry.project === project);
  }

  function show({ nodeId, project }: Entry) {
    if (canvas.page.backgroundToolContext || project !== canvas.projectMark()) return;
    const node = canvas.nodeById(nodeId);
    if (node) canvas.renderNode(node);
    canvas.renderImageToolbar();
  }

  extend(canvas, {
    videoBusyEntryOf,
    beginVideoBusy(node, label, stop) {
      if (videoBusyEntryOf(node)) return undefined;
      const entry: Entry = {
        nodeId: node.id,
        project: canvas.projectMark(),
        label,
        stop:
          stop ??
          (() => {
            entries.delete(entry);
            show(entry);
            canvas.toast("已解除等待");
          }),
      };
      entries.add(entry);
      show(entry);
      return {
        tell(share = entry.share, next = entry.label) {
          Object.assign(entry, { share, label: next });
          show(entry);
        },
        end() {
          if (entries.delete(entry)) show(entry);
        },
      };
    },
  });

  canvas.hooks.work.add(videoBusyEntryOf);
  canvas.hooks.toolbarNote.add((node) => {
    if (entries.size === 0 || canvas.mediumOf(node) !== "film") return undefined;
    const project = canvas.projectMark();
    const latest = [...entries].filter((entry) => entry.project === project).at(-1);
    return latest && `别处 · ${latest.label}`;
  });
}
