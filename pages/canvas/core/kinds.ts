import type { Markup } from "../../html";
import type { IconName } from "../../markup";
import type { CanvasNode } from "./types";

/** How a node kind looks and behaves. A new kind is one such record, registered by the module that owns it. */
export interface NodeKind {
  type: string;
  /** The preset of a new node. */
  title: string;
  width: number;
  height: number;
  /** The word in "已添加…节点". */
  word: string;
  icon: IconName;
  resizable?: boolean;
  /** The card shows its own title. */
  headless?: boolean;
  /** People add it from the menu, there in this order; `note` stands beside its title. */
  menu?: { order: number; note?: string };
  /** Agents may make it. */
  byAgents?: boolean;
  /** Marks a place and is no content: groups, counts and arrangements pass it over. */
  isMark?: boolean;
  /** Says what connecting means, where it means something of its own. */
  handleLabel?: string;
  /** Cannot be connected. */
  unconnectable?: boolean;
  /** The card tells of its failures itself, with what mends them. */
  ownFailures?: boolean;
  /** The card below the heading: one element. */
  body(node: CanvasNode): Markup;
  /** A kind that draws its whole element: each entry one element or nothing. */
  parts?(node: CanvasNode): string[];
  /** Further classes, attributes and style of the node's element. */
  look?(node: CanvasNode): {
    className?: string;
    attributes?: Record<string, string | undefined>;
    style?: string;
  };
  /** Fills in the kind's own fields; runs on every new node. */
  prepare?(node: CanvasNode): void;
  /** What a node has from the start that a person adds from the menu. */
  blank?(): Partial<CanvasNode>;
  /** Puts the caret into the node, for whoever writes into it next. */
  write?(node: CanvasNode): void;
}

export interface Kinds {
  add(kind: NodeKind): void;
  get(type: string): NodeKind;
  has(type: string): boolean;
  all(): NodeKind[];
}

export function createKinds(): Kinds {
  const kinds = new Map<string, NodeKind>();
  return {
    add: (kind) => void kinds.set(kind.type, kind),
    // A kind without a card of its own borrows the image's preset.
    get: (type) => kinds.get(type) ?? { ...(kinds.get("image") as NodeKind), word: "演示" },
    has: (type) => kinds.has(type),
    all: () => [...kinds.values()],
  };
}
