import { promptMarker, replaceMarkers } from "../../../common/prompts/prompt-tokens";
import type { Canvas } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { CanvasNode } from "../core/types";

const MAX_REFERENCES = 12;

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

/** Where one reference takes the place of another, the prompt means the new one where it named the old. */
export function passNamesOn(canvas: Canvas, target: CanvasNode, ids: unknown[]) {
  const before = canvas.state.edges
    .filter(({ from, to }) => to === target.id && canvas.nodeById(from))
    .map(({ from }) => from);
  if (!target.prompt || before.length !== ids.length) return;
  target.prompt = replaceMarkers(target.prompt, (id, token) => {
    const heir = ids.includes(id) ? undefined : ids[before.indexOf(id)];
    return typeof heir === "string" && canvas.nodeById(heir) ? promptMarker(heir) : token;
  });
}
