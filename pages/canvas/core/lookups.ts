import { type Canvas, extend } from "./canvas";
import type { CanvasNode, Point } from "./types";

declare module "./canvas" {
  interface Canvas {
    nodeById(id: string | null | undefined): CanvasNode | undefined;
    isGroup(node: CanvasNode | null | undefined): boolean;
    /** Anything but a mark such as a label. */
    isContent(node: CanvasNode): boolean;
    groupChildren(groupId: string): CanvasNode[];
    /** The nodes that are drawn, wherever the view is. */
    visibleNodes(): CanvasNode[];
    /** The topmost node under a world point; a child before its group, a label never. */
    hitNode(point: Point, excludeId?: string): CanvasNode | null;
    toWorld(clientX: number, clientY: number): Point;
    viewportCenter(): Point;
    /** Where the viewport lies in the window; read once and kept, since asking costs a layout. */
    viewportBox(): DOMRect;
    /** "node-<counter>-<time>"; unique in the project. */
    newNodeId(prefix?: "node" | "group"): string;
  }
}

export const timeMark = () => Date.now().toString(36);

export function installLookups(canvas: Canvas) {
  const { state, page } = canvas;
  // Where each id stood last; checked at every use, since anybody may change the list.
  let places = new Map<string, number>();

  function nodeById(id: string | null | undefined) {
    if (!id) return undefined;
    const place = places.get(id);
    const known = place === undefined ? undefined : state.nodes[place];
    if (known?.id === id) return known;
    places = new Map(state.nodes.map((node, index) => [node.id, index]));
    return state.nodes[places.get(id) ?? -1];
  }

  const isGroup = (node: CanvasNode | null | undefined) => node?.type === "group";
  const isContent = ({ type }: CanvasNode) => !canvas.kinds.get(type).isMark;

  function visibleNodes() {
    const collapsed = new Set(
      state.nodes.filter((node) => isGroup(node) && node.collapsed).map((node) => node.id),
    );
    return state.nodes.filter((node) => !node.hidden && !(node.parentId && collapsed.has(node.parentId)));
  }

  const contains = (node: CanvasNode, { x, y }: Point) =>
    x >= node.x && x <= node.x + node.width && y >= node.y && y <= node.y + node.height;

  function hitNode(point: Point, excludeId?: string) {
    const under = visibleNodes()
      .filter((node) => node.id !== excludeId && isContent(node) && contains(node, point))
      .reverse();
    return under.find((node) => !isGroup(node)) ?? under[0] ?? null;
  }

  let box: DOMRect | null = null;
  const viewport = canvas.element("canvasViewport");
  const screen = viewport.closest<HTMLElement>("#canvasPage");
  const forget = () => void (box = null);
  new ResizeObserver(() => {
    forget();
    // More of the world may be seen now, and whatever follows a node has moved.
    canvas.hooks.viewMoved.run();
  }).observe(viewport);
  window.addEventListener("resize", forget);

  function viewportBox() {
    if (box?.width) return box;
    // A hidden page has no size. To ask for it would lay out the page that is shown.
    if (screen?.hidden) return new DOMRect();
    box = viewport.getBoundingClientRect();
    return box;
  }

  function toWorld(clientX: number, clientY: number) {
    const box = viewportBox();
    return {
      x: (clientX - box.left - state.panX) / state.zoom,
      y: (clientY - box.top - state.panY) / state.zoom,
    };
  }

  function viewportCenter() {
    const box = viewportBox();
    return toWorld(box.left + box.width / 2, box.top + box.height / 2);
  }

  extend(canvas, {
    nodeById,
    isGroup,
    isContent,
    groupChildren: (groupId) => state.nodes.filter((node) => node.parentId === groupId),
    visibleNodes,
    hitNode,
    toWorld,
    viewportCenter,
    viewportBox,
    newNodeId(prefix = "node") {
      page.counter += 1;
      return `${prefix}-${page.counter}-${timeMark()}`;
    },
  });
}
