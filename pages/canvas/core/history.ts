import { isRunning } from "../../../common/records/node-status";
import { type Canvas, extend } from "./canvas";
import { type Change, changeOf, takenBack } from "./changes";
import { clonePlain } from "./clone";
import { HISTORY_LIMIT } from "./constants";
import { isLaidOut } from "./media-size";
import { setFields } from "./set-fields";
import type { CanvasEdge, CanvasNode, Snapshot, Step } from "./types";

/** What a gesture or a typed field is about: these fields of these nodes. */
export interface StepPart {
  nodes: string[];
  fields: readonly (keyof CanvasNode)[];
}

declare module "./canvas" {
  interface Canvas {
    /** The document at this moment; a gesture takes one when it starts. */
    takeSnapshot(): Snapshot;
    /**
     * Begins an undo step; call it before the first change. To the step belongs what changes from the given snapshot,
     * else from now, until the caller's work is over: until it waits for the first time. With a part it is only that
     * part, so that what others did during a gesture is not taken back.
     */
    pushHistory(snapshot?: Snapshot, part?: StepPart): Step;
    /**
     * Something is typed into these fields of a node; call it before every letter. What is typed in one go is one step,
     * until `endTyping` or another step. Typing that comes to nothing leaves none.
     */
    beginTyping(node: CanvasNode, fields: StepPart["fields"]): void;
    endTyping(): void;
    /**
     * Goes on with a step after a wait; without one, keeps what the work does out of the step that is open. A step that
     * has been undone or forgotten meanwhile takes nothing more. The work must not wait.
     */
    inStep<T>(step: Step | undefined, work: () => T): T;
    /** The step to which belongs what is changed now. */
    readonly openStep: Step | undefined;
    /** Ends the open step. Whoever puts another document in the place of this one does that first. */
    closeStep(): void;
    /** A generation of the node begins. What its run writes is no step; the open one only notes that it ordered it. */
    beginRun(node: CanvasNode, fields: Partial<CanvasNode>): void;
    /**
     * Puts on a node what was made for it. A first result belongs to no step, so none takes it away; one that replaces
     * another belongs to the step that ordered it, which leads back to the old one.
     */
    landResult<T>(node: CanvasNode, land: () => T): T;
    /** Late facts about a node's picture or film, such as its size, go wherever an undo takes that itself. */
    aboutMedium<T>(node: CanvasNode, work: () => T): T;
    /** What is known of the words of some cards goes wherever an undo takes their newest change. */
    aboutWords<T>(nodes: readonly CanvasNode[], work: () => T): T;
    /** The node, or what a step keeps of a deleted one: whatever is written there comes back with it. */
    heldNode(id: string): CanvasNode | undefined;
    undo(): void;
    redo(): void;
    /** What was deleted and can come back, the latest last. */
    deletedNodes(): CanvasNode[];
    /**
     * Puts a deleted node back, with all that went in the same step; what was made, written or moved since stays. It
     * belongs to the caller's step. Answers the nodes as they were before that deletion.
     */
    bringBack(id: string): CanvasNode[];
    /** Takes back without a trace what was recorded after a step. */
    dropStepsAfter(last: Step | undefined): void;
  }
}

interface OpenStep {
  step: Step;
  part?: StepPart;
  before: Snapshot;
}

const placeOf = ({ x, y, width, height, parentId }: CanvasNode) => ({ x, y, width, height, parentId });

const changeOfNode = (nodes: Change | undefined, id: string) =>
  nodes?.kind === "list" ? nodes.changed.get(id) : undefined;

/** How the change of a node has put one picture or film in the place of another. */
function pictureChange(own: Change | undefined) {
  const src = own?.kind === "record" ? own.fields.get("src") : undefined;
  return src?.kind === "value" ? src : undefined;
}

export function installHistory(canvas: Canvas) {
  const { state, page } = canvas;
  let open: OpenStep | undefined;
  /** What is done now is another's, or came after a wait. */
  let isApart = false;
  let moment = 0;
  /** When a generation began: by its node, and later by what it has made. */
  const orders = new Map<string, number>();

  /** What was ordered for the node is still to come. */
  const isAwaited = (node: CanvasNode) =>
    isRunning(node) || Boolean(node.recoveryId) || canvas.hooks.followed.ask(node) === true;

  /**
   * Whether a card has been paid for since its user made it. It stays when the making is undone: who takes back one step
   * after the other would lose the result with it. What a tool or a planner makes goes as it came, in one step; but not
   * while its picture is still to come, for that needs a card to arrive on.
   */
  function isPaidSince(made: CanvasNode, now?: CanvasNode): boolean {
    // A film that is joined from a group's parts is nothing without them.
    if (!now || made.longformMaster || made.plevikMaster) return false;
    // A copy of a failed card waits for nothing of its own.
    const isCopied = made.status === "error" && now.status === "error" && !orders.has(now.id);
    if (isAwaited(now)) return !isCopied;
    return (
      Boolean(now.src) &&
      !(made.src || isAwaited(made) || made.derivedFrom || made.derivedFor || isLaidOut(made))
    );
  }

  const takeSnapshot = (): Snapshot => clonePlain({ nodes: state.nodes, edges: state.edges });

  /** As much of a document as a part needs. */
  const partOf = ({ nodes }: Snapshot, part: StepPart): Snapshot => ({
    nodes: nodes.filter(({ id }) => part.nodes.includes(id)),
    edges: [],
  });
  const stateBefore = (part?: StepPart) => (part ? clonePlain(partOf(state, part)) : takeSnapshot());

  function changesSince({ before, part }: OpenStep): Omit<Step["changes"][number], "at"> {
    if (!part)
      return { nodes: changeOf(before.nodes, state.nodes), edges: changeOf(before.edges, state.edges) };
    // Whether the nodes themselves are there is not what it is about.
    const seen = (nodes: CanvasNode[], others: CanvasNode[]) =>
      nodes
        .filter(({ id }) => others.some((other) => other.id === id))
        .map((node) => Object.fromEntries(["id", ...part.fields].map((name) => [name, node[name as "id"]])));
    const { nodes } = partOf(state, part);
    return { nodes: changeOf(seen(before.nodes, nodes), seen(nodes, before.nodes)) };
  }

  function closeStep() {
    const ended = open;
    open = undefined;
    if (!ended || !page.history.includes(ended.step)) return;
    const changes = changesSince(ended);
    moment += 1;
    if (changes.nodes || changes.edges) ended.step.changes.push({ ...changes, at: moment });
    else if (ended.part && ended.step.changes.length === 0)
      page.history.splice(page.history.indexOf(ended.step), 1);
  }

  function record(): Step {
    const step: Step = { changes: [], ordered: new Set() };
    page.history.push(step);
    if (page.history.length > HISTORY_LIMIT) page.history.shift();
    return step;
  }

  /** The parts of a group keep to its plan once they are made. */
  const isOrderedSince = (node: CanvasNode, at: number) =>
    (orders.get(isAwaited(node) ? node.id : (node.src ?? "")) ?? 0) > at &&
    (isAwaited(node) || !isLaidOut(node));

  /** What has been ordered after that moment, and the sources of what may still wait to be sent. */
  function orderedSince({ nodes, edges }: Snapshot, at: number) {
    const ordered = nodes.filter((node) => isOrderedSince(node, at));
    const waiting = new Set(ordered.filter(isAwaited).map(({ id }) => id));
    const sources = new Set(edges.filter(({ to }) => waiting.has(to)).map(({ from }) => from));
    const needed = nodes.filter(({ id }) => sources.has(id));
    return { kept: new Map([...ordered, ...needed].map((node) => [node.id, node])), sources };
  }

  /** The document without the step. An undo leaves a card that is ordered what it is made from. */
  function without(step: Step, { nodes, edges }: Snapshot, isUndo = false): Snapshot {
    for (const { at, ...change } of step.changes.toReversed()) {
      const { kept, sources } = orderedSince(isUndo ? { nodes, edges } : { nodes: [], edges: [] }, at);
      const stays = (made: CanvasNode, now?: CanvasNode) =>
        isUndo && (sources.has(made.id) || isPaidSince(made, now));
      nodes = takenBack(change.nodes, nodes, stays).map((node) => {
        const present = kept.get(node.id) ?? node;
        // The way back to an earlier picture stays open.
        const isFree = present === node || present.src !== node.src;
        return isFree ? node : { ...present, ...placeOf(node) };
      });
      const shown = new Set(nodes.map(({ src }) => src));
      nodes = nodes.map((node) => withLostPicture(changeOfNode(change.nodes, node.id), node, shown));
      edges = takenBack(change.edges, edges, ({ to }: CanvasEdge) => kept.has(to));
    }
    return { nodes, edges };
  }

  /**
   * Brings a picture back that no card shows, also when its own has another by now. That one is a press away; this one
   * would be gone, and may have been paid for.
   */
  function withLostPicture(own: Change | undefined, node: CanvasNode, shown: Set<unknown>): CanvasNode {
    const lost = pictureChange(own)?.before;
    if (own?.kind !== "record" || !lost || shown.has(lost)) return node;
    // A run that goes on now stays what it is.
    const replaced = [...own.fields].flatMap(([name, one]) =>
      one.kind === "value" && name !== "status" ? [[name, one.now]] : [],
    );
    return takenBack(own, { ...node, ...Object.fromEntries(replaced) });
  }

  /**
   * An edit of the user's ends what could be redone, but for pictures and films that the canvas lost by an undo: they may
   * have been paid for.
   */
  function endRedo() {
    if (isApart) return;
    const shown = new Set<unknown>(state.nodes.map(({ src }) => src));
    const taken = ({ nodes }: Step["changes"][number]) =>
      nodes?.kind === "list"
        ? [
            ...nodes.gone.map(({ item }) => item.src),
            ...[...nodes.changed.values()].map((own) => pictureChange(own)?.before),
          ]
        : [];
    page.future = page.future.filter(({ changes }) =>
      changes.flatMap(taken).some((src) => src && !shown.has(src)),
    );
  }

  function pushHistory(snapshot?: Snapshot, part?: StepPart) {
    closeStep();
    endRedo();
    const step = record();
    open = {
      step,
      part,
      before: snapshot && part ? partOf(snapshot, part) : (snapshot ?? stateBefore(part)),
    };
    queueMicrotask(() => open?.step === step && closeStep());
    return step;
  }

  function beginTyping({ id }: CanvasNode, fields: StepPart["fields"]) {
    if (canvas.openStep && open?.part?.fields === fields && open.part.nodes[0] === id) return;
    closeStep();
    endRedo();
    const part = { nodes: [id], fields };
    open = { step: record(), part, before: stateBefore(part) };
  }

  function inStep<T>(step: Step | undefined, work: () => T): T {
    if (step && step === open?.step) return work();
    const [outer, wasApart] = [open, isApart];
    closeStep();
    isApart = true;
    if (step && page.history.includes(step)) open = { step, before: takeSnapshot() };
    const own = open;
    try {
      return work();
    } finally {
      isApart = wasApart;
      // Unless the work has begun a step itself.
      if (open?.step === own?.step) {
        closeStep();
        // Typing goes on in a step of its own when another has come to lie on the first.
        const isCovered = outer?.part && page.history.at(-1) !== outer.step;
        if (outer && !isCovered) open = { ...outer, before: stateBefore(outer.part) };
      }
    }
  }

  /** What is typed at this moment orders nothing. */
  const orderingStep = () => (open?.part ? undefined : canvas.openStep);

  function stepOfResult({ id, src }: CanvasNode): Step | undefined {
    const ordering = page.history.findLast(({ ordered }) => ordered.has(id));
    ordering?.ordered.delete(id);
    if (!src) return undefined;
    // Who has undone the order, or loaded the page anew since, still finds the way back.
    return orderingStep() ?? ordering ?? record();
  }

  /** Whether an undo of the step would take the node's picture or film. */
  const hasBrought = ({ changes }: Step, { id, src }: CanvasNode) =>
    Boolean(src) && changes.some(({ nodes }) => pictureChange(changeOfNode(nodes, id))?.now === src);

  const hasWritten = ({ changes }: Step, { id }: CanvasNode, ...fields: (keyof CanvasNode)[]) =>
    changes.some(({ nodes }) => {
      const own = changeOfNode(nodes, id);
      return own?.kind === "record" && fields.some((name) => own.fields.has(name));
    });

  /** Words that were written on since stay, and so does what is known of them. */
  function withKnown(step: Step, node: CanvasNode): CanvasNode {
    const old = hasWritten(step, node, "prompt") ? canvas.nodeById(node.id) : undefined;
    return old?.filmed && old.prompt === node.prompt ? { ...node, filmed: old.filmed } : node;
  }

  /** Answers whether that changed anything. The step is its own reverse then. */
  function takeBack(step: Step, isUndo = false): boolean {
    const before = { nodes: state.nodes, edges: state.edges };
    let { nodes, edges } = without(step, before, isUndo);
    nodes = nodes.map((node) => withKnown(step, node));
    const present = new Set(nodes.map(({ id }) => id));
    // What came later may hang on a node that goes, and what comes back on one that has gone since.
    edges = edges.filter(({ from, to }) => present.has(from) && present.has(to));
    nodes = nodes.map((node) =>
      node.parentId && !present.has(node.parentId) ? { ...node, parentId: null } : node,
    );

    const [old, now] = [new Set(before.nodes), new Set(nodes)];
    const touched = [
      ...before.nodes.filter((node) => !now.has(node)),
      ...nodes.filter((node) => !old.has(node)),
    ];
    const frames = new Set(touched.map((node) => (canvas.isGroup(node) ? node.id : node.parentId)));
    state.nodes = nodes.map((node) => (frames.has(node.id) ? { ...node } : node));
    state.edges = edges;
    for (const id of frames) canvas.syncGroupBounds(canvas.nodeById(id));
    const change = { nodes: changeOf(before.nodes, state.nodes), edges: changeOf(before.edges, state.edges) };
    const hasChanged = Boolean(change.nodes || change.edges);
    if (hasChanged) step.changes = [{ ...change, at: moment }];
    for (const node of state.nodes) {
      // Their timers know the old record.
      if (!old.has(node)) for (const mark of ["isNew", "reveal"] as const) if (node[mark]) node[mark] = false;
    }
    for (const id of state.selected) if (!present.has(id)) state.selected.delete(id);
    return hasChanged;
  }

  /** Whether the step has written on a card that keeps its words until what is ordered with them has come. */
  const isHeld = ({ changes }: Step) =>
    state.nodes.some(
      (node) => isAwaited(node) && changes.some(({ nodes }) => changeOfNode(nodes, node.id) !== undefined),
    );

  const deletedIn = ({ changes }: Step) =>
    changes
      .flatMap(({ nodes }) => (nodes?.kind === "list" ? nodes.gone : []))
      .map(({ item }) => item as unknown as CanvasNode);

  function bringBack(id: string): CanvasNode[] {
    const at = page.history.findLastIndex((step) => deletedIn(step).some((node) => node.id === id));
    const now = { nodes: state.nodes, edges: state.edges };
    const before = page.history.slice(at).reduceRight((document, step) => without(step, document), now);
    // What the step has put in its place stays.
    const kept = (change?: Change) => (change?.kind === "list" ? { ...change, made: new Map() } : change);
    const changes = page.history[at].changes.map(({ nodes, edges, ...more }) => ({
      ...more,
      nodes: kept(nodes),
      edges: kept(edges),
    }));
    takeBack({ changes, ordered: new Set() }, true);
    return before.nodes;
  }

  function move(from: Step[], to: Step[], isUndo = false) {
    closeStep();
    for (const step of from.toReversed()) {
      const refusal = step.refusal?.();
      if (refusal) return canvas.toast(refusal, "alert");
      const hasChanged = takeBack(step, isUndo);
      // Whoever presses wants to see something taken back.
      if (!hasChanged && isUndo && isHeld(step)) continue;
      from.splice(from.indexOf(step), 1);
      if (!hasChanged) continue;
      to.push(step);
      canvas.renderAll();
      return canvas.hooks.changed.run(state);
    }
  }

  extend(canvas, {
    takeSnapshot,
    pushHistory,
    beginTyping,
    endTyping: () => void (open?.part && closeStep()),
    inStep,
    get openStep() {
      return open && page.history.includes(open.step) ? open.step : undefined;
    },
    closeStep,
    beginRun(node, fields) {
      orderingStep()?.ordered.add(node.id);
      inStep(undefined, () => {
        moment += 1;
        orders.set(node.id, moment);
        setFields(node, fields);
      });
    },
    landResult(node, land) {
      const landed = inStep(stepOfResult(node), land);
      if (node.src) orders.set(node.src, orders.get(node.id) ?? 0);
      return landed;
    },
    aboutMedium: (node, work) =>
      inStep(
        page.history.findLast((step) => hasBrought(step, node)),
        work,
      ),
    aboutWords: (written, work) =>
      inStep(
        page.history.findLast((step) => written.some((node) => hasWritten(step, node, "prompt", "rows"))),
        work,
      ),
    heldNode(id) {
      const deleted = [...page.history, ...page.future].flatMap(deletedIn);
      return canvas.nodeById(id) ?? deleted.findLast((node) => node.id === id);
    },
    undo: () => move(page.history, page.future, true),
    redo: () => move(page.future, page.history),
    deletedNodes: () =>
      page.history
        .filter((step) => !step.refusal?.())
        .flatMap(deletedIn)
        .filter(({ id }) => !canvas.nodeById(id)),
    bringBack,
    dropStepsAfter(last) {
      closeStep();
      const steps = page.history.splice(last ? page.history.lastIndexOf(last) + 1 : 0);
      for (const step of steps.toReversed()) takeBack(step);
    },
  });
}
