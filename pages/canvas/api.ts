import { isRunning } from "../../common/records/node-status";
import type { Canvas } from "./core/canvas";
import { wasOrdered } from "./generation/video-request";
import { namePictures } from "./operations/references";
import { longVideoApi } from "./planners/long/api";
import { oldBeginning } from "./planners/long/look";
import { changedSince } from "./planners/long/run/storyboard";
import { workbenchApi } from "./planners/workbench";

/** `window.canvasDemo`: how the other scripts of the page reach the canvas. */
export type CanvasApi = ReturnType<typeof createCanvasApi>;

export function createCanvasApi(canvas: Canvas) {
  const { state, page } = canvas;
  let chosen = { from: state.selected, pressed: [] as string[] };
  const cardNodeId = () => (canvas.element("generationOverlay").hidden ? null : canvas.overlayNodeId);
  return {
    /** Starts the canvas, once all modules are installed. */
    init() {
      canvas.bindToolBridge();
      canvas.renderAll();
      void canvas.restoreProjectFromDisk();
      void canvas.syncGenerationLimit();
    },
    addNode(...[type, options]: Parameters<Canvas["addNode"]>) {
      // Whoever works beside the canvas does not mean what was pressed there last.
      page.pendingPosition = null;
      const node = canvas.addNode(type, options);
      // Where there was room, it may lie outside the view.
      if (options?.clear) canvas.revealNode(node);
      return node;
    },
    fit: canvas.fit,
    showHelp: canvas.showHelp,
    select(ids: string[]) {
      state.selected = new Set(ids);
      canvas.renderSelection();
    },
    /** `pressed` stays the same list until another choice is made, also of the same nodes. */
    selection() {
      const { selected, nodes } = state;
      if (chosen.from !== selected)
        chosen = { from: selected, pressed: page.unpressed.has(selected) ? [] : [...selected] };
      return { pressed: chosen.pressed, newest: nodes.at(-1)?.id };
    },
    resize: canvas.applyTransform,
    getProjectName: () => state.projectName,
    setProject: canvas.setProject,
    renameCurrentProject: canvas.renameCurrentProject,
    renameProject: canvas.renameProject,
    forgetProject: canvas.forgetProject,
    /** The nodes of a project in memory that are being made. */
    nodesUnderWay(project: string): string[] {
      const nodes =
        project === state.projectName ? state.nodes : (canvas.projectStates.get(project)?.nodes ?? []);
      return nodes.filter(isRunning).map(({ id }) => id);
    },
    projectMade: canvas.projectNames.live,
    projectMark: canvas.projectMark,
    resolveProjectName: canvas.resolveProjectName,
    setDraft: canvas.setDraft,
    keepUnsent: canvas.keepUnsent,
    addToLeftDraft: canvas.addToLeftDraft,
    clearDemoNodes: canvas.clearDemoNodes,
    afterNavigate: canvas.afterNavigate,
    projectAssets: canvas.projectAssets,
    projectCitationAssets: canvas.projectCitationAssets,
    clipboardSnapshot: canvas.clipboardSnapshot,
    getExportableNodes: canvas.getExportableNodes,
    flushSave: canvas.flushProjectSave,
    scheduleSave: canvas.scheduleProjectSave,
    flushSaveFor: canvas.flushProjectSaveFor,
    importLocalPaths: canvas.importLocalPaths,
    loadCatalog: canvas.loadCatalog,
    refreshGatewayLists: canvas.refreshGatewayLists,
    addChatActions: canvas.addChatActions,
    plevik: workbenchApi(canvas),
    syncDramaCard: canvas.syncDramaCard,
    /** Generates what a node asks for; settles when its run is over. */
    async submitGeneration(nodeId: string) {
      const node = canvas.nodeById(nodeId);
      if (node) await canvas.submitGeneration(node);
    },
    /** What has changed since a film's clip was written; empty when nothing has. `words`: those that its order brings along. */
    changedSince(nodeId: string, words = ""): string {
      const node = canvas.nodeById(nodeId);
      if (!node) return "";
      const clip = words ? { ...node, prompt: namePictures(canvas, node, words) } : node;
      // An order may only repeat what stands on the card, or what its film was made from.
      const isRetold = clip.prompt !== node.prompt && !wasOrdered(node, canvas, clip);
      return (changedSince(canvas, [clip], isRetold)?.text ?? "") + oldBeginning(canvas, node);
    },
    ...longVideoApi(canvas),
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
      generationNodeId: cardNodeId(),
      historyLength: page.history.length,
      futureLength: page.future.length,
    }),
    /** For finding out what went wrong on somebody's computer. */
    debugState: () => ({
      overlayNodeId: canvas.overlayNodeId,
      overlayHidden: cardNodeId() === null,
      selected: [...state.selected],
      tasks: [...canvas.generationTasks.keys()],
      closedFor: state.generationClosedFor,
      panoramas: canvas.panoramaReport(),
      resumeTrace: canvas.resumeTrace.slice(-12),
    }),
  };
}
