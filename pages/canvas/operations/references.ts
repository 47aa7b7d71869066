import { ownSources } from "../../../common/models/references";
import { promptMarker, promptMarkers, replaceMarkers } from "../../../common/prompts/prompt-tokens";
import type { Canvas } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { CanvasNode } from "../core/types";

const MAX_REFERENCES = 12;

/** All that feeds a node, by ids: what is connected to it, and what was named on its card or came along with a copy. */
export function sourcesOf({ state, scene, nodeById }: Canvas, node: CanvasNode): string[] {
  const connected = state.edges.filter(({ from, to }) => String(to) === node.id && nodeById(from));
  const own = ownSources(scene, node).map(({ id }) => String(id));
  return [...new Set([...connected.map(({ from }) => String(from)), ...own])];
}

/** Connects nodes into another, as far as they exist; answers those that are newly connected. */
export function attachReferenceEdges(
  canvas: Canvas,
  target: CanvasNode,
  ids: unknown,
  replace = false,
): string[] {
  const { state } = canvas;
  if (replace) state.edges = state.edges.filter((edge) => String(edge.to) !== target.id);
  const linked: string[] = [];
  for (const given of Array.isArray(ids) ? ids.slice(0, MAX_REFERENCES) : []) {
    const from = String(given ?? "").trim();
    const isThere = state.edges.some((edge) => String(edge.from) === from && String(edge.to) === target.id);
    if (!from || from === target.id || isThere || !canvas.nodeById(from)) continue;
    const chance = Math.random().toString(36).slice(2, 5);
    state.edges.push({ id: `edge-${timeMark()}-${linked.length}-${chance}`, from, to: target.id });
    linked.push(from);
  }
  if (replace || linked.length > 0) canvas.hooks.edgesChanged.run();
  return linked;
}

/**
 * Others feed a node from now on. Where one takes the place of another, the prompt means the new one where it named the
 * old; what it names besides stays.
 */
export function leaveSources(canvas: Canvas, target: CanvasNode, ids: unknown[]) {
  const before = sourcesOf(canvas, target);
  if (target.prompt && before.length === ids.length) {
    target.prompt = replaceMarkers(target.prompt, (id, token) => {
      const heir = ids.includes(id) ? undefined : ids[before.indexOf(id)];
      return typeof heir === "string" && canvas.nodeById(heir) ? promptMarker(heir) : token;
    });
  }
  const named = promptMarkers(target.prompt).map(({ refId }) => refId);
  target.references = target.references.filter(({ id }) => named.includes(id) || !before.includes(id));
}

/** What a film was made with stays on its card, though the words that it was ordered with do not name it. */
export function keepUnnamed(node: CanvasNode) {
  const named = promptMarkers(node.prompt).map(({ refId }) => refId);
  node.references = node.references.map(({ viaPrompt, ...one }) =>
    viaPrompt && named.includes(one.id) ? { ...one, viaPrompt } : one,
  );
}
