import type { Fields } from "../../../common/values";
import { type Canvas, extend } from "./canvas";

/** What an operation answers. Whoever reads it counts everything but `ok: false` as a success. */
export interface ToolResult {
  ok: boolean;
  data?: Fields;
  /** The node that was made or changed. */
  node_id?: string;
  error?: string;
  code?: string;
}

/** The rest of an operation that needs pictures: it works away from the canvas and then lands what came of it. */
export interface ToolRest<Outcome> {
  work(): Promise<Outcome>;
  land(outcome: Outcome): ToolResult | ToolRest<unknown>;
}

export interface ToolOptions {
  /** A program outside asks. */
  external?: boolean;
  /** Never change a node that is there already: the new one will carry the request's own mark. */
  createOnly?: boolean;
}

export type ToolChange = boolean | "node";

/** What agents and other programs can ask of a canvas. The subsystem that owns the work registers it. */
export interface CanvasOperation {
  name: string;
  /** A success is saved; "node" when it touches only the card of the node that it answers. */
  changes?: ToolChange | ((args: Fields) => ToolChange);
  /** Programs outside may use it, too. */
  outside?: boolean;
  /**
   * Works on `canvas.state`, which holds the project that is meant, shown or not. It must end at once; whoever has to
   * wait answers the rest. What it selects is selected for the user only while their hands are off the canvas.
   */
  run(args: Fields, options: ToolOptions): ToolResult | ToolRest<unknown>;
}

export const refuse = (error: string, code?: string): ToolResult => ({
  ok: false,
  error,
  ...(code && { code }),
});

declare module "./canvas" {
  interface Canvas {
    readonly operations: {
      add(...tools: CanvasOperation[]): void;
      get(name: string): CanvasOperation | undefined;
      changes(name: string, args: Fields): ToolChange;
    };
    /** Runs an operation on the canvas as it stands; only those that read or draw pictures answer later. */
    applyTool(name: string, args?: Fields, options?: ToolOptions): ToolResult | Promise<ToolResult>;
    /** The user drags, types or chooses something on the canvas right now: neither selection nor view may change. */
    handsOn(): boolean;
    /** Selects an operation's result, and brings it into view when the user is not at work on the canvas. */
    presentResult(nodeId: string): void;
    /** Brings a node into view as `presentResult` does, and leaves the selection alone. */
    followResult(nodeId: string): void;
  }
}

const EDITOR = "input, textarea, select, [contenteditable]:not([contenteditable='false'])";

export function installOperations(canvas: Canvas) {
  const { state, page } = canvas;
  const tools = new Map<string, CanvasOperation>();
  let presented = "";

  function handsOn(): boolean {
    const active = document.activeElement;
    const types = !!active?.matches(EDITOR) && canvas.element("canvasArea").contains(active);
    return types || !!canvas.gesture.current || !canvas.element("addNodeMenu").hidden;
  }

  /** An operation that fails half-way leaves nothing behind. */
  function whole<T>(work: () => T): T {
    const last = page.history.at(-1);
    try {
      return work();
    } catch (error) {
      canvas.dropStepsAfter(last);
      throw error;
    }
  }

  /**
   * Runs a step of an operation. On the shown project it runs apart from the page, as it does on any other: what the
   * user has selected, typed or is about to connect stays, and the canvas is drawn once.
   */
  const quietly = <T extends ToolResult | ToolRest<unknown>>(changes: ToolChange, work: () => T): T =>
    canvas.inStep(undefined, () => (page.backgroundToolContext ? whole(work) : apart(changes, work)));

  function apart<T extends ToolResult | ToolRest<unknown>>(changes: ToolChange, work: () => T): T {
    const project = canvas.captureProject();
    let result: T | undefined;
    let chosen = state.selected;
    presented = "";
    try {
      return canvas.withWorkspaceState(state.projectName, project, () => {
        result = whole(work);
        chosen = state.selected;
        return result;
      });
    } finally {
      const { nodes, edges, quickcut, counter, history, future } = project;
      Object.assign(state, { nodes, edges, quickcut });
      Object.assign(page, { counter, history, future });
      if (!result || "ok" in result) show(changes, result, chosen);
    }
  }

  function show(changes: ToolChange, result: ToolResult | undefined, chosen: Set<string>) {
    if (!changes) return;
    const node = canvas.nodeById(result?.node_id);
    if (changes === "node" && node) canvas.renderNode(node);
    else {
      const isFree = !!result?.ok && !handsOn();
      if (isFree && chosen.size > 0) {
        state.selected = chosen;
        page.unpressed.add(chosen);
      }
      for (const id of state.selected) if (!canvas.nodeById(id)) state.selected.delete(id);
      canvas.renderAll();
      if (isFree && presented) canvas.revealNode(canvas.nodeById(presented));
    }
    canvas.hooks.changed.run(state);
  }

  const changes = (name: string, args: Fields): ToolChange => {
    const rule = tools.get(name)?.changes ?? false;
    return typeof rule === "function" ? rule(args ?? {}) : rule;
  };

  function applyTool(name: string, args: Fields = {}, options: ToolOptions = {}) {
    const tool = tools.get(name);
    if (!tool) return refuse(`未知画布操作 ${name}`);
    const project = canvas.ownerProject();
    const begun = quietly(changes(name, args), () => tool.run(args ?? {}, options));
    return "land" in begun ? finish(project, begun) : begun;
  }

  async function finish(project: string, rest: ToolRest<unknown>): Promise<ToolResult> {
    const outcome = await rest.work();
    const landed = await canvas.workIn(project, () => quietly(true, () => rest.land(outcome)));
    if (landed && "land" in landed) return finish(project, landed);
    return landed ?? refuse(`项目「${project}」已被删除`);
  }

  extend(canvas, {
    operations: {
      add: (...more) => {
        for (const tool of more) tools.set(tool.name, tool);
      },
      get: (name) => tools.get(name),
      changes,
    },
    applyTool,
    handsOn,
    presentResult(nodeId) {
      state.selected = new Set([nodeId]);
      presented = nodeId;
    },
    followResult(nodeId) {
      presented = nodeId;
    },
  });
}
