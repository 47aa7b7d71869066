import type { KelvoDesktop } from "../../../common/channels";
import { type Commands, createCommands } from "./commands";
import { type Controls, createControls } from "./controls";
import type { NodeFields } from "./fields";
import { createHooks, type Hooks } from "./hooks";
import { createKinds, type Kinds } from "./kinds";
import type { CanvasPage, CanvasState } from "./types";

/**
 * The canvas as its folders see it: one object that carries what one folder offers to another, and nothing else. A
 * module declares such members (`declare module "…/core/canvas" { interface Canvas { … } }`) and installs them with
 * `extend`. What only one folder uses is a plain function, or stands in that folder's `inner.ts`.
 */
export interface Canvas {
  readonly state: CanvasState;
  readonly page: CanvasPage;
  /** All that a node can hold, and what becomes of it. */
  readonly fields: NodeFields;
  readonly kinds: Kinds;
  readonly hooks: Hooks;
  readonly commands: Commands;
  readonly controls: Controls;
  /** The main process; absent in a plain preview. */
  readonly bridge: KelvoDesktop | undefined;
  /** The shell's services. */
  readonly ui: NonNullable<Window["replica"]>;
  /** An element of the canvas page by its id. */
  element<E extends HTMLElement = HTMLElement>(id: string): E;
}

export type CanvasModule = (canvas: Canvas) => void;

export function createCanvas(fields: NodeFields): Canvas {
  const elements = new Map<string, HTMLElement>();
  const state: CanvasState = {
    nodes: [],
    edges: [],
    selected: new Set(),
    zoom: 1,
    panX: 0,
    panY: 0,
    tool: "select",
    projectName: "未分组",
    quickcut: null,
    connection: null,
    generationOpenedFor: null,
    generationClosedFor: null,
    groupMenu: "",
    tidyUndo: null,
    imageTool: null,
    imageToolbarMenu: "",
    background: "dots",
    miniMap: true,
    edgesVisible: true,
    snap: false,
    draft: "",
  };
  const page: CanvasPage = {
    counter: 0,
    history: [],
    future: [],
    pendingPosition: null,
    pendingConnection: null,
    pendingGroupId: null,
    unpressed: new WeakSet(),
    backgroundToolContext: null,
    activeProjectId: "",
  };
  const canvas: object = {
    commands: createCommands(),
    controls: createControls(() => canvas as Canvas),
    state,
    page,
    fields,
    kinds: createKinds(),
    hooks: createHooks(),
    get bridge() {
      return window.kelvoDesktop;
    },
    get ui() {
      return window.replica as NonNullable<Window["replica"]>;
    },
    element(id: string) {
      const known = elements.get(id);
      if (known?.isConnected) return known;
      const found = document.getElementById(id);
      if (!found) throw new Error(`The page has no element ${id}`);
      elements.set(id, found);
      return found;
    },
  };
  // The rest is installed by the modules.
  return canvas as Canvas;
}

/** Adds a module's operations to the canvas, or to its folder's inner part. */
export function extend<Whole extends object>(whole: Whole, members: NoInfer<Partial<Whole>>) {
  Object.defineProperties(whole, Object.getOwnPropertyDescriptors(members));
}

/** An object that a folder keeps for itself beside each canvas; its modules `extend` it as they do the canvas. */
export function innerPart<Part extends object>(): (canvas: Canvas) => Part {
  const parts = new WeakMap<Canvas, Part>();
  return (canvas) => {
    const part = parts.get(canvas) ?? ({} as Part);
    parts.set(canvas, part);
    return part;
  };
}
