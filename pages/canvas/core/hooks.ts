import type { Markup } from "../../html";
import type { CanvasEdge, CanvasNode, CanvasState } from "./types";

/** A list of listeners that are called in the order in which they were added. */
export interface Hook<Arguments extends unknown[] = []> {
  add(listener: (...given: Arguments) => void): void;
  run(...given: Arguments): void;
}

/** Long work that holds a node: until it ends, or is stopped, the node takes no other. */
export interface NodeWork {
  label: string;
  /** From 0 to 1; nothing while that cannot be told. */
  share?: number;
  stop?(): void;
}

/** Asks one after the other until one has an answer. */
export interface Question<Arguments extends unknown[], Answer> {
  add(listener: (...given: Arguments) => Answer | undefined): void;
  ask(...given: Arguments): Answer | undefined;
  /** The answers of all who have one. */
  askAll(...given: Arguments): Answer[];
}

/** Where the neighbours of the core join in. */
export interface Hooks {
  /** Before a whole redraw: layouts that must be right first. */
  beforeDraw: Hook;
  /** After the nodes were drawn: toolbars, viewers, measured heights. */
  nodesDrawn: Hook;
  /** After one node was drawn alone. */
  nodeDrawn: Hook;
  /** The selection changed or was redrawn. */
  selected: Hook;
  /** After a whole redraw. */
  drawn: Hook;
  /** The view moved: whatever follows a node on the screen follows now. */
  viewMoved: Hook;
  /** A node's card is drawn by a subsystem that marked the node. */
  body: Question<[CanvasNode], Markup>;
  /** Markup over a node's picture or clip. */
  mediaBadge: Question<[CanvasNode], Markup>;
  /** What holds a node, shown over it and on its toolbar. */
  work: Question<[CanvasNode], NodeWork>;
  /** A few words on a finished node's toolbar. */
  toolbarNote: Question<[CanvasNode], string>;
  /** The bar that a planner puts under its group's header. */
  groupBar: Question<[CanvasNode], string>;
  /** Buttons of an error card in place of "重试". */
  errorActions: Question<[CanvasNode], Markup>;
  /** What a double press there opens; the key tells whether both presses meant the same thing. */
  doublePress: Question<[Element], { key: string; open(): void }>;
  /** A right-click on a node, before its menu opens. */
  contextTarget: Hook<[target: Element, nodeId: string]>;
  /** The user closes what is open; each closes its own. */
  closePanels: Hook;
  /** The canvas settings came from a document; their switches follow. */
  settingsLoaded: Hook;
  /** The document changed by an operation; the document's keeper may want to save. */
  changed: Hook<[CanvasState]>;
  /** A stored document is about to be shown; each kind mends its own nodes. */
  opening: Hook<[CanvasNode[]]>;
  /** An old layout is brought up to date; answers how many nodes it moved. */
  relayout: Question<[], number>;
  /** So many generations were running when the document was saved. */
  interrupted: Hook<[count: number]>;
  /** Another project is shown, or the same under another name. */
  projectShown: Hook<[name: string]>;
  /** The user comes to the canvas. */
  entered: Hook;
  /** Somebody follows the node's generation, so that it is not lost. */
  followed: Question<[CanvasNode], true>;
  /** Something to decide before the node is paid for; the answer asks its user, and then goes on with the order. */
  beforeOrder: Question<[CanvasNode], (goOn: () => unknown) => unknown>;
  /** The gateway has taken what a node asked for: a film or a sound is on its way, and paid for. */
  taskTaken: Hook<[CanvasNode]>;
  /** Another picture or film takes the place of the node's own: what was known of that goes with it. */
  mediumLeaves: Hook<[CanvasNode]>;
  /** What a node had generated, or was given, stands on it now. */
  resultLanded: Hook<[CanvasNode]>;
  /** Nodes were duplicated or pasted: each original's id with its copy, and the edges that stood around the originals. */
  copied: Hook<[copies: Map<string, CanvasNode>, edges: CanvasEdge[]]>;
  /** An edge was made or removed. */
  edgesChanged: Hook;
  /**
   * A node is connected to another, or let go over it; answering true means that this did something else than make an
   * edge or move the node.
   */
  connect: Question<[source: CanvasNode, target: CanvasNode], true>;
}

const hook = <Arguments extends unknown[]>(): Hook<Arguments> => {
  const listeners: ((...given: Arguments) => void)[] = [];
  return {
    add: (listener) => void listeners.push(listener),
    run: (...given) => {
      for (const listener of listeners) listener(...given);
    },
  };
};

const question = <Arguments extends unknown[], Answer>(): Question<Arguments, Answer> => {
  const listeners: ((...given: Arguments) => Answer | undefined)[] = [];
  return {
    add: (listener) => void listeners.push(listener),
    ask(...given) {
      for (const listener of listeners) {
        const answer = listener(...given);
        if (answer !== undefined) return answer;
      }
      return undefined;
    },
    askAll: (...given) =>
      listeners
        .map((listener) => listener(...given))
        .filter((answer): answer is Answer => answer !== undefined),
  };
};

export const createHooks = (): Hooks => ({
  beforeDraw: hook(),
  nodesDrawn: hook(),
  nodeDrawn: hook(),
  selected: hook(),
  drawn: hook(),
  viewMoved: hook(),
  body: question(),
  mediaBadge: question(),
  work: question(),
  toolbarNote: question(),
  groupBar: question(),
  errorActions: question(),
  doublePress: question(),
  contextTarget: hook(),
  closePanels: hook(),
  settingsLoaded: hook(),
  changed: hook(),
  opening: hook(),
  relayout: question(),
  interrupted: hook(),
  projectShown: hook(),
  entered: hook(),
  followed: question(),
  beforeOrder: question(),
  taskTaken: hook(),
  mediumLeaves: hook(),
  resultLanded: hook(),
  copied: hook(),
  edgesChanged: hook(),
  connect: question(),
});
