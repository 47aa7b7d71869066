import { type Canvas, extend } from "./canvas";
import { clonePlain } from "./clone";
import { HISTORY_LIMIT, RUN_FIELDS, TOOL_FIELDS } from "./constants";
import { isLaidOut } from "./media-size";
import { setFields } from "./set-fields";
import type { CanvasNode, Snapshot } from "./types";

declare module "./canvas" {
  interface Canvas {
    /** The document at this moment; a gesture takes one when it starts. */
    takeSnapshot(): Snapshot;
    /**
     * Records one undo step: the given snapshot, else the document as it is now. Call it before the first change. A
     * gesture names the nodes that it touched since its snapshot: what others did meanwhile is not its own to undo.
     */
    pushHistory(snapshot?: Snapshot, touched?: Iterable<string>): Snapshot;
    /**
     * Does what is no step of its own. Whatever has been recorded has it then, too, so that an undo of something else
     * does not take it away. Of a long work that is one step, only what was recorded since that.
     */
    withoutStep<T>(work: () => T, since?: Snapshot): T;
    /** The same for the settings of one node, which decide about what is bought. Words are steps of their own. */
    changeSettings(node: CanvasNode, change: () => void): void;
    /** The same for a generation that begins now: no recorded step shall take its result away. */
    runWithoutStep(node: CanvasNode): void;
    /** A node has got what was paid for: no recorded step leads back to when it had nothing. */
    keepResult(node: CanvasNode): void;
    /** What a run has made beside its node belongs to all steps that were recorded while it ran. */
    addToPast(node: CanvasNode, made: CanvasNode[]): void;
    undo(): void;
    redo(): void;
    /** Installs a document as it was, without losing what has run since. */
    restoreSnapshot(snapshot: Snapshot): void;
  }
}

/** What is typed, and the references that come with it. */
const WORDS = new Set(["prompt", "previousPrompt", "references"]);

const running = (node: CanvasNode) => node.status === "queued" || node.status === "generating";

export function installHistory(canvas: Canvas) {
  const { state, page } = canvas;
  const taken = new WeakMap<Snapshot, number>();
  let clock = 0;

  const recorded = () => [...page.history, ...page.future];
  const recordedAs = (id: string) =>
    recorded().flatMap(({ nodes }) => nodes.find((node) => node.id === id) ?? []);

  function takeSnapshot(): Snapshot {
    const snapshot = {
      nodes: clonePlain(state.nodes),
      edges: clonePlain(state.edges),
      counter: page.counter,
    };
    clock += 1;
    taken.set(snapshot, clock);
    return snapshot;
  }

  /** The step of a gesture alone: the document as it is now, with the touched nodes as they were. */
  function ownStep(before: Snapshot, touched: Iterable<string>): Snapshot {
    const ids = new Set(touched);
    const old = new Map(before.nodes.filter((node) => ids.has(node.id)).map((node) => [node.id, node]));
    const step = takeSnapshot();
    // Steps that others recorded meanwhile saw the gesture half done.
    const since = page.history.filter((other) => (taken.get(other) ?? 0) > (taken.get(before) ?? 0));
    for (const one of [step, ...since]) one.nodes = one.nodes.map((node) => old.get(node.id) ?? node);
    return step;
  }

  /** What has been done since a moment, to be done in another step: new nodes and edges, and fields that changed. */
  function changesSince(before: Snapshot): (other: Snapshot) => void {
    const known = new Map(before.nodes.map((node) => [node.id, node]));
    const edges = new Set(before.edges.map(({ id }) => id));
    const now = clonePlain({ nodes: state.nodes, edges: state.edges });
    const made = now.nodes.filter(({ id }) => !known.has(id));
    const laid = now.edges.filter(({ id }) => !edges.has(id));
    const changed = new Map<string, Partial<CanvasNode>>();
    for (const node of now.nodes) {
      const old = known.get(node.id);
      const isNews = ([name, value]: [string, unknown]) =>
        JSON.stringify(value) !== JSON.stringify(old?.[name as keyof CanvasNode]);
      const fields = old ? Object.entries(node).filter(isNews) : [];
      if (fields.length > 0) changed.set(node.id, Object.fromEntries(fields));
    }
    return (other) => {
      const nodes = other.nodes.map((node) =>
        changed.has(node.id) ? { ...node, ...changed.get(node.id) } : node,
      );
      Object.assign(other, { nodes: [...nodes, ...made], edges: [...other.edges, ...laid] });
    };
  }

  /**
   * A generation that ran when the snapshot was taken has gone on since: its node keeps what it has now. Answers whether
   * that needs another box than the snapshot knew.
   */
  function keepRun(node: CanvasNode): boolean {
    const present = canvas.nodeById(node.id);
    if (!present || !(running(node) || running(present))) return false;
    const { width, height } = node;
    const hasNews = present.src && present.src !== node.src;
    // A planner numbers its nodes and gives them their size.
    const look = hasNews && !isLaidOut(node) ? (["title", "width", "height"] as const) : [];
    for (const field of [...RUN_FIELDS, ...look]) {
      if (present[field] === undefined) delete node[field];
      else setFields(node, { [field]: clonePlain(present[field]) });
    }
    return node.width !== width || node.height !== height;
  }

  /**
   * A card that its user had made before it was paid for stands in all steps from now on: who takes back one step after
   * the other would lose the result with the card. What a tool or a planner makes goes as it came, in one step.
   */
  function keepCard(id: string) {
    const { history } = page;
    const made = history.findIndex(({ nodes }) => nodes.some((node) => node.id === id));
    const card = history[made]?.nodes.find((node) => node.id === id);
    if (!card || card.src || running(card) || card.derivedFrom) return;
    if (isLaidOut(card) || card.longformMaster || card.plevikMaster) return;
    for (const { nodes } of history.slice(0, made)) {
      if (!card.parentId || nodes.some((node) => node.id === card.parentId)) nodes.push(clonePlain(card));
    }
  }

  /** What was set in a node's tools, or bought with them, is no step of its own, so no step may take it away. */
  function keepToolFields(node: CanvasNode) {
    const present = canvas.nodeById(node.id);
    for (const field of TOOL_FIELDS)
      if (present?.[field] !== undefined) setFields(node, { [field]: present[field] });
  }

  function restoreSnapshot(snapshot: Snapshot) {
    const nodes = clonePlain(snapshot.nodes);
    const reshaped = nodes.filter(keepRun);
    for (const node of nodes) {
      keepToolFields(node);
      node.isNew = false;
    }
    state.nodes = nodes;
    state.edges = clonePlain(snapshot.edges);
    canvas.syncGroupsOf(reshaped.map(({ id }) => id));
    // Ids made since must never be made again. The timeline's cut has a history of its own in its editor.
    page.counter = Math.max(page.counter, snapshot.counter);
    const ids = new Set(nodes.map((node) => node.id));
    state.selected = new Set([...state.selected].filter((id) => ids.has(id)));
  }

  function step(from: Snapshot[], to: Snapshot[]) {
    const snapshot = from.pop();
    if (!snapshot) return;
    to.push(takeSnapshot());
    restoreSnapshot(snapshot);
    canvas.renderAll();
    canvas.hooks.changed.run(state);
  }

  extend(canvas, {
    takeSnapshot,
    pushHistory(snapshot = takeSnapshot(), touched) {
      const step = touched ? ownStep(snapshot, touched) : snapshot;
      page.history.push(step);
      if (page.history.length > HISTORY_LIMIT) page.history.shift();
      page.future.length = 0;
      return step;
    },
    withoutStep(work, since) {
      const begun = since ? (taken.get(since) ?? 0) : 0;
      const others = recorded().filter((one) => (taken.get(one) ?? 0) > begun);
      if (others.length === 0) return work();
      const before = takeSnapshot();
      const result = work();
      const news = changesSince(before);
      for (const other of others) news(other);
      return result;
    },
    changeSettings(node, change) {
      const [before, last] = [{ ...node }, page.history.at(-1)];
      change();
      if (page.history.at(-1) !== last) return;
      const isChanged = (name: string) =>
        !WORDS.has(name) && node[name as keyof CanvasNode] !== before[name as keyof CanvasNode];
      const fields = Object.fromEntries(Object.entries(node).filter(([name]) => isChanged(name)));
      if (Object.keys(fields).length === 0) return;
      for (const { nodes } of recorded())
        for (const one of nodes) if (one.id === node.id) setFields(one, clonePlain(fields));
    },
    addToPast({ id }, made) {
      for (const { nodes } of recorded())
        if (nodes.some((node) => node.id === id && running(node))) nodes.push(...clonePlain(made));
    },
    runWithoutStep({ id }) {
      for (const node of recordedAs(id)) if (node.status !== "ready") node.status = "queued";
    },
    keepResult({ id }) {
      keepCard(id);
      for (const node of recordedAs(id)) if (!node.src) node.status = "queued";
    },
    undo: () => step(page.history, page.future),
    redo: () => step(page.future, page.history),
    restoreSnapshot,
  });
}
