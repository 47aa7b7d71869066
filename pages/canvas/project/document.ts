/*
 * Turns the live canvas into what is written to the store and tells whether it changed. A project
 * record, the shown one unless another is given, goes through projectDocument, which adds view
 * settings, folder and chat history to form the save request. The fingerprint is taken from the
 * live state instead, so checking for changes needs no request. The store's copy of a conversation
 * returns through restoreChat, and hasContent decides whether a document holds anything worth
 * showing or keeping.
 */
import { type Canvas, extend } from "../core/canvas";
import { fieldsWhere } from "../core/fields";
import { timeMark } from "../core/lookups";
import { projectFingerprint } from "./fingerprint";
import { inner } from "./inner";
import type { CanvasDocument, CanvasSaveRequest, ProjectState } from "./types";

declare module "../core/canvas" {
  interface Canvas {
    /** The shown project as a record of its own; the lists are the live ones. */
    captureProject(): ProjectState;
  }
}

export function installProjectDocument(canvas: Canvas) {
  const { state, page } = canvas;
  // Fields of these two fates are skipped by the fingerprint at whatever depth they occur, so a
  // change in them alone gives the same digest.
  const unsaved = fieldsWhere(canvas, ({ fate }) => fate === "passing" || fate === "measured");
  const editorId = `${timeMark()}-${Math.random().toString(36).slice(2)}`;

  const chatHistoryOf = (projectName: string) => canvas.ui.exportChatHistory(projectName);

  function restoreChat(projectName: string, stored: unknown) {
    if (Array.isArray(stored)) canvas.ui.restoreChatSession(projectName, stored);
  }

  const hasQuickCutContent = (quickcut: CanvasDocument["quickcut"] | undefined) =>
    !!quickcut &&
    ((quickcut.tracks ?? []).some((track) => track?.clips?.length > 0) || !!quickcut.quickcutAssets?.length);

  // Nodes, edges and quickcut are shared with the canvas, while the undo lists are copied: opening
  // a document empties the page's own lists in place, which would otherwise empty this record's
  // too.
  const captureProject = (): ProjectState => ({
    projectId: page.activeProjectId,
    nodes: state.nodes,
    edges: state.edges,
    quickcut: state.quickcut,
    counter: page.counter,
    zoom: state.zoom,
    panX: state.panX,
    panY: state.panY,
    inColumns: true,
    history: [...page.history],
    future: [...page.future],
    loaded: canvas.autosave.loaded,
    unsaved: false,
  });

  function projectDocument(
    reason: string,
    name = state.projectName,
    project = captureProject(),
  ): CanvasSaveRequest {
    const { nodes, edges, quickcut, counter, zoom, panX, panY, inColumns } = project;
    const { background, miniMap, edgesVisible, snap } = state;
    return {
      projectName: name,
      folderId: canvas.ui.projectFolderId(name),
      reason,
      editor: editorId,
      doc: {
        nodes,
        edges,
        quickcut,
        counter,
        zoom,
        panX,
        panY,
        background,
        miniMap,
        edgesVisible,
        snap,
        inColumns,
        chatHistory: chatHistoryOf(name),
      },
    };
  }

  extend(canvas, { captureProject });
  extend(inner(canvas), {
    editorId,
    projectDocument,
    projectFingerprint: () => projectFingerprint(state, chatHistoryOf(state.projectName), unsaved),
    chatHistoryOf,
    restoreChat,
    hasQuickCutContent,
    // Works on partial documents, as missing lists count as empty: a document with only a zoom and
    // a background gives false, one chat entry is enough for true.
    hasContent: (doc) =>
      !!doc &&
      ((doc.nodes?.length ?? 0) > 0 ||
        (doc.chatHistory?.length ?? 0) > 0 ||
        hasQuickCutContent(doc.quickcut)),
  });
}
