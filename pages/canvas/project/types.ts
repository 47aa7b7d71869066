import type { Background, CanvasEdge, CanvasNode, CanvasState, Step } from "../core/types";

/** What is saved of one canvas. */
export type CanvasDocument = {
  nodes: CanvasNode[];
  edges: CanvasEdge[];
  quickcut: CanvasState["quickcut"];
  counter: number;
  zoom: number;
  panX: number;
  panY: number;
  background: Background;
  miniMap: boolean;
  edgesVisible: boolean;
  snap: boolean;
  chatHistory: unknown[];
  /** Older documents, which lack it, are brought to one column a shot when they open; these have been, or need not be. */
  inColumns?: boolean;
};

/** A project in memory. The shown one lives in the canvas state and is captured into such a record when it is left. */
export interface ProjectState
  extends Pick<
    CanvasDocument,
    "nodes" | "edges" | "quickcut" | "counter" | "zoom" | "panX" | "panY" | "inColumns"
  > {
  projectId: string;
  history: Step[];
  future: Step[];
  /** The stored document is in here, or there is none. Before that nothing may be written. */
  loaded: boolean;
  /** Something here is not on disk yet. */
  unsaved: boolean;
}

export const emptyProjectState = (): ProjectState => ({
  projectId: "",
  nodes: [],
  edges: [],
  quickcut: null,
  counter: 0,
  zoom: 1,
  panX: 0,
  panY: 0,
  inColumns: true,
  history: [],
  future: [],
  loaded: false,
  unsaved: false,
});

export interface CanvasSaveRequest {
  projectName: string;
  reason: string;
  doc: CanvasDocument;
  folderId?: string;
  expectedProjectId?: string;
  renameFrom?: string;
  background?: boolean;
  editor: string;
}

export const UNNAMED_PROJECT = "未分组";
