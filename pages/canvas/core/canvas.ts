import type { KelvoDesktop } from "../../../common/channels";
import { type Commands, createCommands } from "./commands";
import { type Controls, createControls } from "./controls";
import { createHooks, type Hooks } from "./hooks";
import { createKinds, type Kinds } from "./kinds";
import type { CanvasPage, CanvasState } from "./types";

/**
 * The canvas as its modules see it: one object that each module extends with the operations it owns. A module
 * declares them (`declare module "…/core/canvas" { interface Canvas { … } }`), installs them with `extend`, and calls
 * the others' through the same object, so that no module imports another and the order of installing hardly matters.
 */
export interface Canvas {
  readonly state: CanvasState;
  readonly page: CanvasPage;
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

export function createCanvas(): Canvas {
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
    backgroundToolContext: null,
    activeProjectId: "",
  };
  const canvas: object = {
    commands: createCommands(),
    controls: createControls(() => canvas as Canvas),
    state,
    page,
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

/** Adds a module's operations to the canvas. */
export function extend(canvas: Canvas, members: Partial<Canvas>) {
  Object.defineProperties(canvas, Object.getOwnPropertyDescriptors(members));
}
