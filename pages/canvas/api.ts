import type { AddNodeOptions } from "./core/model";
import type { CanvasEdge, CanvasNode } from "./core/types";

/** `window.canvasDemo`: how the other scripts of the page reach the canvas. Members come with their modules. */
export interface CanvasApi {
  addNode(type: string, overrides?: AddNodeOptions): CanvasNode | undefined;
  fit(): void;
  getState(): CanvasStateView;
  [member: string]: any;
}

export interface CanvasStateView {
  projectName: string;
  nodes: CanvasNode[];
  edges: CanvasEdge[];
  zoom: number;
  panX: number;
  panY: number;
  [field: string]: any;
}
