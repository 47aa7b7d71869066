import { type Fields, fieldsOf } from "../../../common/values";
import { type Box, overlaps } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import type { CanvasNode, Point } from "../core/types";
import { inner } from "./inner";

interface Laid extends Point {
  id: string;
  /** Which call of its step has ordered it. */
  at: number;
}

/** Steps whose last pictures may still come. */
const KEPT_STEPS = 20;

/**
 * The pictures of one step come as they are done, and stand as they were ordered: whatever comes late changes places
 * with those behind it. Once somebody else has moved one of them, all stay where they are.
 */
export function createStepOrder(canvas: Canvas) {
  const steps = new Map<string, Laid[]>();

  const byCall = (laid: Laid[]) => laid.toSorted((one, other) => one.at - other.at);
  const keyOf = (node: CanvasNode) => inner(canvas).stripKeyOf(node);
  const nodeOf = ({ id }: Laid) => canvas.nodeById(id) as CanvasNode;

  /** Gives the pictures of a strip its places, from top to bottom. */
  function sortStrip(strip: Laid[]) {
    const [first] = strip.map(nodeOf);
    const isEven = strip.every((one) => {
      const { width, height } = nodeOf(one);
      return width === first!.width && height === first!.height;
    });
    if (!isEven) return;
    const places = strip.map(({ x, y }) => ({ x, y })).sort((a, b) => a.x - b.x || a.y - b.y);
    for (const [index, one] of byCall(strip).entries()) move(one, places[index]!);
  }

  function move(one: Laid, { x, y }: Point) {
    Object.assign(one, { x, y });
    Object.assign(nodeOf(one), { x, y });
  }

  /** Gives whole columns the places of their neighbours, with their headers. */
  function sortColumns(strips: Map<string, Laid[]>) {
    const { nodes } = canvas.state;
    const columns = [...strips].flatMap(([key, laid]) => {
      const { x } = laid[0]!;
      const own = nodes.filter((node) => node.type === "image" && keyOf(node) === key);
      const isWhole = own.length === laid.length && laid.every((one) => one.x === x);
      const header = nodes.filter((node) => node.type === "label" && node.stripKey === key);
      const at = Math.min(...laid.map((one) => one.at));
      return isWhole ? [{ laid, header, x, at, width: Math.max(...own.map((node) => node.width)) }] : [];
    });
    if (columns.some(({ width }) => width !== columns[0]!.width)) return;
    const places = columns.map(({ x }) => x).sort((a, b) => a - b);
    const sorted = columns.toSorted((one, other) => one.at - other.at);
    const moved = new Set(columns.flatMap(({ laid }) => laid.map(({ id }) => id)));
    const others = nodes.filter((node) => canvas.isContent(node) && !moved.has(node.id));
    const isFree = (box: Box) => !others.some((node) => overlaps(node, box));
    const fits = sorted.every(({ laid }, index) =>
      laid.every((one) => isFree({ ...nodeOf(one), x: places[index]! })),
    );
    if (!fits) return;
    for (const [index, { laid, header }] of sorted.entries()) {
      for (const one of laid) move(one, { x: places[index]!, y: one.y });
      for (const label of header) label.x = places[index]!;
    }
  }

  return (ordered: unknown, node: CanvasNode) => {
    const { step, at }: Fields = fieldsOf(ordered);
    if (!step || !node.stripKey) return;
    const name = String(step);
    const laid = (steps.get(name) ?? []).filter(({ id }) => canvas.nodeById(id));
    const isMoved = (one: Laid) => {
      const { x, y, parentId } = nodeOf(one);
      return x !== one.x || y !== one.y || !!parentId;
    };
    if (laid.some(isMoved)) return;
    laid.push({ id: node.id, at: Number(at), x: node.x, y: node.y });
    steps.delete(name);
    steps.set(name, laid);
    if (steps.size > KEPT_STEPS) steps.delete([...steps.keys()][0]!);
    const strips = new Map<string, Laid[]>();
    for (const one of laid) {
      const key = keyOf(nodeOf(one));
      strips.set(key, [...(strips.get(key) ?? []), one]);
    }
    for (const strip of strips.values()) sortStrip(strip);
    sortColumns(strips);
  };
}
