import type { CatalogEntry } from "../../../common/models/types";
import type { Markup } from "../../html";
import type { IconName } from "../../markup";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode, Reference } from "../core/types";

// biome-ignore lint/suspicious/noExplicitAny: one table holds tools whose drafts differ; each reads its own with `draft`
export type AnyDraft = any;

/**
 * A tool for finished pictures or films. It never changes its source: what it makes is a new node beside it. A new tool is one
 * such record, which its module adds with `canvas.toolbarTools.add`.
 */
export interface ToolbarTool<Draft extends object = AnyDraft> {
  id: string;
  /** On the button and the panel, and part of the result's title. */
  label: string;
  /** One line that says what it does. */
  desc: string;
  icon: IconName;
  /** Where it stands until the user arranges the toolbar: on the bar, or behind "更多"; there by `order`. */
  place: "bar" | "more";
  order: number;
  /** Carries a dot until it has been opened once. */
  isNew?: boolean;
  /** Works on films; without it on pictures. */
  on?: "film";
  /** Opens a panel plugin, whatever the picture is busy with. `missing` says why it cannot. */
  plugin?: { missing(): string };
  /** Works on panoramas too. */
  panorama?: boolean;
  /** A general model stands in for one that is made for this. */
  approximate?: boolean;
  /** Under which name its settings are stored; its id without it. */
  draftName?: string;
  /** The settings that count: what is stored on the node, with whatever is missing or wrong replaced. */
  draft?(stored: Partial<Draft>, node: CanvasNode): Draft;
  /** Without one its button does the work at once. */
  panel?: ToolPanel<Draft>;
  /** So it does for these. */
  skipsPanel?(node: CanvasNode): boolean;
  /** For tools that have a model make a picture. The send button starts it. */
  generation?: ToolGeneration<Draft>;
  /** The send button's work where it is anything else. A failure is shown to the user. */
  send?(node: CanvasNode, draft: Draft): unknown;
  /** What that costs; without it one picture of its generation, or nothing. */
  price?(node: CanvasNode, draft: Draft): string;
}

/**
 * The panel is drawn from the draft alone: controls and gestures change the draft, and the panel follows by itself.
 * Only what differs is touched, so the caret, pictures and surfaces stay.
 */
export interface ToolPanel<Draft extends object = AnyDraft> {
  title?: string;
  /** In the middle of the canvas in place of beside the picture. */
  modal?: boolean;
  /** For panels that need more room. */
  wide?: boolean;
  body(node: CanvasNode, draft: Draft): Markup;
  /** A few words at the foot: what will be made. */
  note?(node: CanvasNode, draft: Draft): string;
  /** The send button; without it there is none. */
  send?: {
    label: string | ((node: CanvasNode, draft: Draft) => string);
    /** The press that follows does something of which the user has been warned. */
    isWarning?(node: CanvasNode, draft: Draft): boolean;
    isReady?(node: CanvasNode, draft: Draft): boolean;
  };
  controls?: ToolControl<Draft>[];
  gestures?: ToolGesture<Draft>[];
  /** After each drawing, for surfaces that the tool paints itself (mark those `data-own`). */
  drawn?(node: CanvasNode, draft: Draft, panel: HTMLElement): void;
  /** It has just been opened. */
  opened?(node: CanvasNode, draft: Draft, by: "user" | "agent"): void;
}

/** Something in the panel that reacts to the user, found by a selector such as `[data-crop-aspect]`. */
export interface ToolControl<Draft extends object = AnyDraft> {
  on: "click" | "input" | "change" | "keydown";
  control: string;
  run(use: { node: CanvasNode; draft: Draft; element: HTMLElement; value: string; event: Event }): unknown;
}

/** A drag in the panel. Points are fractions of the element's box, 0 to 1, and may lie beyond it. */
export interface ToolGesture<Draft extends object = AnyDraft> {
  on: string;
  /** Answers what each move does; nothing when the press means nothing here. */
  press(use: {
    node: CanvasNode;
    draft: Draft;
    element: HTMLElement;
    target: Element;
    point: { x: number; y: number };
    event: PointerEvent;
  }): { move?(point: { x: number; y: number }, event: PointerEvent): void; end?(): void } | undefined;
}

export interface ToolGeneration<Draft extends object = AnyDraft> {
  /** The order to the model; empty while the user has yet to say what they want. */
  prompt(node: CanvasNode, draft: Draft): string;
  /** What the user has to do first, if anything. */
  missing?(node: CanvasNode, draft: Draft): string | undefined;
  /** What the result's node asks for beside prompt and model: ratio, tier, quality, its size on the canvas. */
  fields?(node: CanvasNode, draft: Draft): Partial<CanvasNode>;
  /** The pictures that the model sees; without it the source alone. */
  references?(node: CanvasNode, draft: Draft): Reference[] | Promise<Reference[]>;
  /** How many they are; one without it. Some models charge for them. */
  pictures?(draft: Draft): number;
  /** Which of the image models can do it; all without it. */
  models?(all: CatalogEntry[]): CatalogEntry[];
  /** The model's id until the user picks another. */
  model?(): string;
  /** The panel offers no choice of model. */
  fixedModel?: boolean;
  /** Notes on the source, when the request goes off. */
  started?(node: CanvasNode, draft: Draft): void;
}

declare module "../core/canvas" {
  interface Canvas {
    readonly toolbarTools: {
      add(...tools: ToolbarTool[]): void;
      get(id: string): ToolbarTool | undefined;
      /** Those of pictures, or of films, in the order of the toolbar as it comes. */
      all(on?: "film"): ToolbarTool[];
    };
    /** A tool's settings on a node; they are saved with it. Change the record, then call `canvas.toolDraftChanged()`. */
    toolDraft<Draft extends object = AnyDraft>(node: CanvasNode, toolId: string): Draft;
    /** Draws the open panel anew and has the project saved. Not needed after a panel's own controls and gestures. */
    toolDraftChanged(): void;
  }
}

export function installImageToolTable(canvas: Canvas) {
  const tools = new Map<string, ToolbarTool>();
  const rank = ({ place, order }: ToolbarTool) => order + (place === "bar" ? 0 : 10_000);

  extend(canvas, {
    toolbarTools: {
      add(...more) {
        for (const tool of more) {
          // The later one would silently take the place of the other, on another medium's toolbar too.
          if (tools.has(tool.id)) throw new Error(`Two tools are called "${tool.id}"`);
          tools.set(tool.id, tool);
        }
      },
      get: (id) => tools.get(id),
      all: (on) => [...tools.values()].filter((tool) => tool.on === on).sort((a, b) => rank(a) - rank(b)),
    },
    toolDraft<Draft extends object>(node: CanvasNode, toolId: string) {
      const field = tools.get(toolId)?.on === "film" ? "videoDraft" : "toolDraft";
      if (typeof node[field] !== "object" || !node[field]) node[field] = {};
      const name = tools.get(toolId)?.draftName ?? toolId;
      // Earlier versions stored every draft under its tool's id.
      const known = node[field][name] ?? node[field][toolId];
      if (name !== toolId) delete node[field][toolId];
      const stored = typeof known === "object" && known ? known : {};
      node[field][name] = stored;
      return Object.assign(stored, tools.get(toolId)?.draft?.(stored, node)) as Draft;
    },
  });
}
