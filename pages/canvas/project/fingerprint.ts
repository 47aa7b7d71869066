import { fieldsOf } from "../../../common/values";
import type { ChatEntry } from "../../conversation/records";
import type { CanvasEdge, CanvasNode, CanvasState } from "../core/types";

/** Hashed whole however long they are; of other texts beyond the limit the length, the head and the tail must do. */
const WHOLE = new Set(["prompt", "text", "title", "cell"]);
const LONG = 2000;
const HEAD = 48;
const TAIL = 24;

/**
 * A digest of everything that is saved, so that the autosave knows whether something changed since the last write. It
 * lives in memory only. It runs every few seconds over the whole canvas: long texts such as inlined media count by
 * their length and their ends.
 */
export function projectFingerprint(
  state: Pick<
    CanvasState,
    "projectName" | "nodes" | "edges" | "quickcut" | "background" | "miniMap" | "edgesVisible" | "snap"
  >,
  chatHistory: ChatEntry[],
  unsaved: string[],
): string {
  let hash = 2166136261;

  const mix = (code: number) => {
    hash = Math.imul(hash ^ code, 16777619);
  };
  const text = (value: string, from = 0, to = value.length) => {
    for (let index = from; index < to; index += 1) mix(value.charCodeAt(index));
  };

  function add(value: unknown, whole: boolean) {
    if (value === undefined || value === null) mix(1);
    else if (typeof value === "string") {
      if (whole || value.length <= LONG) text(value);
      else {
        mix(value.length);
        text(value, 0, HEAD);
        text(value, value.length - TAIL);
      }
    } else if (typeof value === "object") addRecord(value as Record<string, unknown>, Array.isArray(value));
    else text(String(value));
    mix(31);
  }

  function addRecord(record: Record<string, unknown>, list = false) {
    for (const key of Object.keys(record)) {
      if (unsaved.includes(key)) continue;
      // Cells of a table and entries of a list are short texts that the user edits.
      if (!list) text(key);
      add(record[key], list || WHOLE.has(key));
    }
    mix(29);
  }

  const box = (node: CanvasNode) => ({
    ...node,
    x: Math.round(node.x || 0),
    y: Math.round(node.y || 0),
    width: Math.round(node.width || 0),
    height: Math.round(node.height || 0),
    // A panorama that turns by itself is not being edited.
    panoramaCamera: node.panoramaAutoRotate ? undefined : node.panoramaCamera,
    progress: node.progress === undefined ? undefined : Math.round(node.progress),
  });

  add(state.projectName, true);
  for (const node of state.nodes) addRecord(box(node));
  for (const edge of state.edges) addRecord(edge as CanvasEdge & Record<string, unknown>);
  add(state.quickcut, false);
  add([state.background, state.miniMap, state.edgesVisible, state.snap], true);
  for (const entry of chatHistory) addRecord(fieldsOf(entry));
  return String(hash >>> 0);
}
