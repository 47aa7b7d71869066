/*
 * Puts the sound of a node's first video reference onto its finished film. The bridge merges the
 * two, and the answer lands in the project the node belonged to at the start, provided the node
 * still shows the same film. Node ids in a shared set keep two merges of one node from
 * overlapping.
 */
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";

export function installReferenceSound(canvas: Canvas) {
  /** Not on the node: a mark that was saved or brought back by an undo would never end. */
  const restoring = new Set<string>();

  async function restore(node: CanvasNode) {
    const merge = canvas.bridge?.media?.muxRefAudio;
    const [reference] = canvas.videoVideoReferences(node);
    const { id, src } = node;
    if (!merge || !reference?.src || !src || node.audioRestored || restoring.has(id)) return;
    const project = canvas.ownerProject();
    // Marked before the first await, so a second call stops at the check above; the finally block
    // lifts the mark on every way out.
    restoring.add(id);
    try {
      const answer = await merge({ video: src, source: reference.src, seconds: reference.durationSec || 0 });
      if (!answer.ok) {
        // A silent reference is nothing to complain about.
        if (answer.error.code !== "NO_AUDIO") {
          canvas.toast(`参考原声没贴上：${answer.error.message || "未知原因"}`, "alert");
        }
        return;
      }
      const { mediaUrl, seconds, trimmed } = answer.data;
      const note = trimmed ? "已贴回参考原声，并按参考时长截断" : "已贴回参考原声";
      const landed = await canvas.landIn(project, "generation", () => {
        const film = canvas.nodeById(id);
        // It may have been generated anew meanwhile.
        if (film?.src !== src || film.status !== "ready") return false;
        canvas.aboutMedium(film, () => {
          const { madeFrom } = film;
          canvas.putMedium(film, { src: mediaUrl, audioRestored: true, audioNote: note, madeFrom });
          if (seconds) film.durationSec = seconds;
        });
        return true;
      });
      // Nothing is announced when the film was replaced during the merge.
      if (landed) canvas.toast(note);
    } catch (error) {
      console.warn("[video] 参考原声回贴失败", error);
    } finally {
      restoring.delete(id);
    }
  }

  extend(inner(canvas), { restoreReferenceAudio: restore });
}
