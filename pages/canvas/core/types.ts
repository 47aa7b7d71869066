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

export interface Reference {
  id: string;
  name: string;
  src: string;
  kind: MediaKind;
  durationSec?: number;
  poster?: string;
  mime?: string;
  [field: string]: any;
}

/**
 * One item on the canvas. The common fields stand here; a node kind and the subsystems that work on it keep their
 * own fields beside them, and all of them are saved.
 */
export interface CanvasNode {
  id: string;
  type: string;
  title: string;
  x: number;
  y: number;
  width: number;
  height: number;
  text: string;
  references: Reference[];
  isNew?: boolean;
  status?: NodeStatus;
  src?: string;
  poster?: string;
  mediaKind?: MediaKind;
  mediaWidth?: number;
  mediaHeight?: number;
  mediaRatio?: string;
  mediaRatioLabel?: string;
  durationSec?: number;
  progress?: number;
  error?: string;
  /** The group that the node belongs to; where it lies decides nothing. */
  parentId?: string | null;
  /** The node's result was handed over to another node. */
  hidden?: boolean;
  /** New media has just landed. */
  reveal?: boolean;
  queuedFor?: number;
  resumed?: boolean;
  resumePending?: boolean;
  prompt?: string;
  modelId?: string;
  model?: string;
  columns?: string[];
  rows?: string[][];
  label?: string;
  groupColor?: string;
  collapsed?: boolean;
  editing?: boolean;
  derivedFrom?: string;
  derivedKind?: string;
  derivedFor?: string;
  [field: string]: any;
}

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
  quickcut: Record<string, any> | null;
  connection: Connection | null;
  generationOpenedFor: string | null;
  generationClosedFor: string | null;
  groupMenu: "" | "tidy" | "color";
  tidyUndo: Record<string, any> | null;
  imageTool: { id: string; nodeId: string } | null;
  imageToolbarMenu: string;
  background: Background;
  miniMap: boolean;
  edgesVisible: boolean;
  snap: boolean;
  draft: string;
}

/** One undo step: the nodes and edges as they were. Neither the view nor the timeline's cut is part of it. */
export interface Snapshot {
  nodes: CanvasNode[];
  edges: CanvasEdge[];
  counter: number;
}

/** What lives beside the state record for as long as the page does. */
export interface CanvasPage {
  /** The last node counter of the shown project; saved with the document. */
  counter: number;
  history: Snapshot[];
  future: Snapshot[];
  /** Where the next node lands. */
  pendingPosition: Point | null;
  pendingConnection: PendingConnection | null;
  pendingGroupId: string | null;
  /** Set while another project's state stands in `state`; nothing is drawn and nothing is toasted then. */
  backgroundToolContext: { projectName: string } | null;
  activeProjectId: string;
}
