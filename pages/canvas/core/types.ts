import type { ReferenceRecord } from "../../../common/models/types";
import type { FieldsOf } from "../../../common/node-fields";
import type { QuickCutState } from "../../../common/quickcut/timeline";
import type { Box } from "./boxes";
import type { Change } from "./changes";
import type { Always, coreFields } from "./fields";

/** The records of the canvas document. They are saved field for field. */

export type NodeStatus =
  | "empty"
  | "queued"
  | "generating"
  | "ready"
  | "error"
  // Set by agents: a link that is being resolved, and drafts that are left to the user.
  | "parsing"
  | "awaiting_user"
  | "idle";
export type MediaKind = "image" | "video" | "audio";

export interface Reference extends ReferenceRecord {
  name: string;
  kind: MediaKind;
}

/**
 * One item on the canvas. Each folder declares the fields that it owns in its `fields.ts`.
 * A stored node may hold more than is declared anywhere: that is kept and saved as it came.
 */
export interface CanvasNode extends Always, Omit<FieldsOf<typeof coreFields>, keyof Always> {}

/** `from` is an input of `to`. */
export interface CanvasEdge {
  id: string;
  from: string;
  to: string;
  /** Feeds generation but is never drawn. */
  hidden?: boolean;
  /** Records where something came from; never an input. */
  lineage?: boolean;
}

export interface Point {
  x: number;
  y: number;
}

export interface Connection extends Point {
  sourceId: string;
  targetId: string | null;
  /** The pointer was released over empty canvas; the add menu holds the connection open. */
  pinned?: boolean;
}

export interface PendingConnection {
  sourceId: string;
  placement: "beside" | "drop";
}

export type Background = "plain" | "dots" | "grid";

/** The shown project's canvas. The record is the document: a redraw or a save reads what it holds now. */
export interface CanvasState {
  nodes: CanvasNode[];
  edges: CanvasEdge[];
  selected: Set<string>;
  zoom: number;
  panX: number;
  panY: number;
  tool: "select" | "hand";
  projectName: string;
  quickcut: Partial<QuickCutState> | null;
  connection: Connection | null;
  generationOpenedFor: string | null;
  generationClosedFor: string | null;
  groupMenu: "" | "tidy" | "color";
  /** The offer to take a tidying back. */
  tidyUndo: {
    before: (Box & { id: string })[];
    groupId: string;
    timer: ReturnType<typeof setTimeout>;
  } | null;
  imageTool: { id: string; nodeId: string } | null;
  imageToolbarMenu: string;
  background: Background;
  miniMap: boolean;
  edgesVisible: boolean;
  snap: boolean;
  draft: string;
}

/** What undo steps are about. Neither the view nor the timeline's cut is part of it: that has a history of its own. */
export interface Snapshot {
  nodes: CanvasNode[];
  edges: CanvasEdge[];
}

/** One undo step. */
export interface Step {
  /** What it has changed, the latest last. `at` counts up through all steps. */
  changes: { nodes?: Change; edges?: Change; at: number }[];
  /** The nodes whose generation began in it and has not brought anything yet. */
  ordered: Set<string>;
  /** Why it cannot be taken back yet: its work goes on, and buys from what it has written. */
  refusal?(): string | undefined;
}

/** What lives beside the state record for as long as the page does. */
export interface CanvasPage {
  /** The last node counter of the shown project; saved with the document. */
  counter: number;
  history: Step[];
  future: Step[];
  /** Where the next node lands. */
  pendingPosition: Point | null;
  pendingConnection: PendingConnection | null;
  pendingGroupId: string | null;
  /** Selections that no user has pressed: a card is only moved or wired, or a result is shown. */
  unpressed: WeakSet<Set<string>>;
  /** Set while another project's state stands in `state`; nothing is drawn and nothing is toasted then. */
  backgroundToolContext: { projectName: string } | null;
  activeProjectId: string;
}
