import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";

declare module "../core/canvas" {
  interface Canvas {
    /**
     * Measures the films that a node follows, as far as nobody knows how long they are: that decides how long the new
     * one can be. Those of older projects do not say it.
     */
    learnFilmLengths(nodeId: string, project: string): Promise<void>;
  }
}

export function installFilmLengths(canvas: Canvas) {
  /** By their addresses; 0 where it cannot be told. */
  const lengths = new Map<string, number | Promise<number>>();

  async function measure(src: string) {
    const measuring = lengths.get(src) ?? canvas.probeMediaDuration(src);
    lengths.set(src, measuring);
    lengths.set(src, await measuring);
  }

  const unmeasured = (node: CanvasNode | undefined) =>
    node?.type === "video" ? canvas.offeredVideos(node).filter(({ durationSec }) => !durationSec) : [];

  async function learnFilmLengths(nodeId: string, project: string) {
    const films = await canvas.workIn(project, () => unmeasured(canvas.nodeById(nodeId)));
    if (!films?.length) return;
    await Promise.all(films.map(({ src }) => measure(src)));
    if (!films.some(({ src }) => lengths.get(src))) return;
    await canvas.landIn(project, "film-length", () => {
      const node = canvas.nodeById(nodeId);
      for (const { id, src } of unmeasured(node)) {
        const film = canvas.nodeById(id) ?? node?.references.find((one) => one.id === id);
        const seconds = lengths.get(src);
        if (film && typeof seconds === "number") film.durationSec = seconds;
      }
    });
    if (canvas.overlayNodeId === nodeId) canvas.redrawCard(canvas.nodeById(nodeId));
  }

  extend(canvas, { learnFilmLengths });
}
