import "../core/types";

declare module "../core/types" {
  interface CanvasNode {
    label?: string;
    groupColor?: string;
    collapsed?: boolean;
  }
}
