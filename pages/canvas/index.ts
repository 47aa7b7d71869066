import type { CanvasApi } from "./api";
import { createCanvas } from "./core/canvas";
import { coreModules, modules } from "./modules";

const canvas = createCanvas();
for (const install of [...coreModules, ...modules]) install(canvas);

const { state, page } = canvas;
const api: CanvasApi = {
  addNode: canvas.addNode,
  fit: canvas.fit,
  getState: () => ({
    projectName: state.projectName,
    nodes: state.nodes.map((node) => ({ ...node })),
    edges: state.edges.map((edge) => ({ ...edge })),
    zoom: state.zoom,
    panX: state.panX,
    panY: state.panY,
    tool: state.tool,
    selectedCount: state.selected.size,
    miniMap: state.miniMap,
    background: state.background,
    connection: state.connection && { ...state.connection },
    pendingConnection: page.pendingConnection && { ...page.pendingConnection },
    historyLength: page.history.length,
    futureLength: page.future.length,
  }),
};
window.canvasDemo = api;
canvas.renderAll();
