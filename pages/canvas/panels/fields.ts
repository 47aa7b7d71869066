export {};

declare module "../core/types" {
  interface CanvasNode {
    /** On a card that waits for a panel's picture: the node or panel instance that it was made for. */
    placeholderFor?: string;
    /** When that card was made, in milliseconds. */
    createdAt?: number;
  }
}
