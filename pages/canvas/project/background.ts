import { type Canvas, extend } from "../core/canvas";
import { inner } from "./inner";
import { contentOf, tellDamage } from "./opening";
import { type CanvasDocument, emptyProjectState, type ProjectState } from "./types";

declare module "../core/canvas" {
  interface Canvas {
    /**
     * Runs work with another project's state in the place of the shown one. The work must end before it returns:
     * never hold the swap across a wait.
     */
    withWorkspaceState<T>(name: string, project: ProjectState, work: () => T): T;
    /** Runs work in a project, shown or not; nothing when the project has been deleted. */
    workIn<T>(projectName: string, work: () => T): Promise<T | undefined>;
    /**
     * The rule for everything that arrives after a wait: note the project when the work begins, and land the result
     * in that project, shown or not, looking nodes up again by their ids. Answers when it is written; `saved` is only
     * called when it is really on disk.
     */
    landIn<T>(
      projectName: string,
      reason: string,
      work: () => T,
      saved?: (result: T) => void,
    ): Promise<T | undefined>;
    /** The project that is being worked on right now. */
    ownerProject(): string;
    /**
     * Where a node is now, given the name that its project had: that may have been renamed, and its old name given to
     * another project.
     */
    projectOfNode(projectName: string, nodeId: string): string;
  }
}

function fromDocument(
  doc: CanvasDocument,
  { nodes, edges, quickcut }: ReturnType<typeof contentOf>,
  projectId: string,
  begun: ProjectState | undefined,
): ProjectState {
  return {
    projectId,
    nodes: [...nodes, ...(begun?.nodes ?? [])],
    edges: [...edges, ...(begun?.edges ?? [])],
    quickcut,
    counter: Math.max(doc.counter || nodes.length, begun?.counter ?? 0),
    zoom: doc.zoom || 1,
    panX: doc.panX || 0,
    panY: doc.panY || 0,
    // One that the main process has just created is no older document.
    inColumns: doc.inColumns || nodes.length === 0,
    history: begun?.history ?? [],
    future: begun?.future ?? [],
    loaded: true,
    unsaved: !!begun?.unsaved,
  };
}

export function installBackgroundProjects(canvas: Canvas) {
  const { state, page, projectStates } = canvas;
  const loads = new Map<string, Promise<ProjectState | undefined>>();

  async function load(name: string): Promise<ProjectState | undefined> {
    // It may be the one that is about to be shown.
    await canvas.whenRestored();
    await inner(canvas).renameUnderWay();
    const answer = await canvas.bridge?.projects.load({ projectName: name, editor: inner(canvas).editorId });
    // Only a project that the store does not know starts from nothing; any other failure must not be written over.
    if (answer && !answer.ok && !answer.empty) throw answer.error;
    if (name === state.projectName || canvas.projectNames.isForgotten(name)) return undefined;
    const held = projectStates.get(name);
    if (held?.loaded) return held;
    if (answer) tellDamage(canvas, name, answer);
    let project: ProjectState = { ...(held ?? emptyProjectState()), projectId: "", loaded: true };
    if (answer?.ok) {
      const doc = answer.doc.doc as CanvasDocument;
      const content = contentOf(doc);
      // When its user comes to it, it is shown as it stands here.
      canvas.hooks.opening.run(content.nodes);
      project = fromDocument(doc, content, answer.projectId, held);
      if (held && inner(canvas).hasQuickCutContent(held.quickcut)) project.quickcut = held.quickcut;
    }
    projectStates.set(name, project);
    // Every save carries the conversation; without it the stored one would be emptied.
    if (answer?.ok) inner(canvas).restoreChat(name, answer.doc.doc.chatHistory);
    return project;
  }

  async function ensureBackgroundProjectState(given: string) {
    const name = canvas.resolveProjectName(given);
    if (!name || name === state.projectName) return undefined;
    const held = projectStates.get(name);
    if (held?.loaded) return held;
    const running = loads.get(name) ?? load(name).finally(() => loads.delete(name));
    loads.set(name, running);
    return running;
  }

  /** Neither project's work belongs to a step of the other. */
  const withWorkspaceState: Canvas["withWorkspaceState"] = (name, project, work) =>
    canvas.inStep(undefined, () => swapped(name, project, work));

  function swapped<T>(name: string, project: ProjectState, work: () => T): T {
    const shown = { state: { ...state }, page: { ...page } };
    const { nodes, edges, quickcut, zoom, panX, panY, counter, history, future } = project;
    Object.assign(state, { nodes, edges, quickcut, zoom, panX, panY });
    Object.assign(page, { counter, history, future, backgroundToolContext: { projectName: name } });
    // What the user's hands are doing belongs to the shown project.
    Object.assign(state, { selected: new Set(), connection: null, groupMenu: "", tidyUndo: null });
    Object.assign(page, { pendingPosition: null, pendingConnection: null, pendingGroupId: null });
    try {
      return work();
    } finally {
      canvas.closeStep();
      Object.assign(project, {
        nodes: state.nodes,
        edges: state.edges,
        quickcut: state.quickcut,
        zoom: state.zoom,
        panX: state.panX,
        panY: state.panY,
        counter: page.counter,
        history: page.history,
        future: page.future,
      });
      Object.assign(state, shown.state);
      Object.assign(page, shown.page);
    }
  }

  async function workIn<T>(projectName: string, work: () => T): Promise<T | undefined> {
    const name = canvas.resolveProjectName(projectName);
    if (!name || canvas.projectNames.isForgotten(name)) return undefined;
    if (name === state.projectName) await canvas.whenProjectLoaded();
    // While this waits the user may show, rename or delete it, so where the work is done is decided last.
    const project = await ensureBackgroundProjectState(name);
    const now = canvas.resolveProjectName(projectName);
    // What arrives after a wait is no part of what the user does meanwhile.
    if (now === name && now === state.projectName) return canvas.inStep(undefined, work);
    return now === name && project ? withWorkspaceState(name, project, work) : workIn(projectName, work);
  }

  async function landIn<T>(
    projectName: string,
    reason: string,
    work: () => T,
    saved?: (result: T) => void,
  ): Promise<T | undefined> {
    let landed: { name: string; result: T } | undefined;
    await workIn(projectName, () => {
      const name = page.backgroundToolContext?.projectName ?? state.projectName;
      landed = { name, result: work() };
    });
    if (!landed) return undefined;
    const { name, result } = landed;
    if (canvas.resolveProjectName(name) === state.projectName) canvas.renderAll();
    if (await canvas.flushProjectSaveFor(name, reason)) saved?.(result);
    return result;
  }

  function projectOfNode(projectName: string, nodeId: string): string {
    const holds = (name: string) =>
      (name === state.projectName ? state : projectStates.get(name))?.nodes.some(({ id }) => id === nodeId);
    // After a restart only the open project itself can tell that it once had the name.
    const candidates = [...canvas.projectNames.bearers(projectName), state.projectName];
    return candidates.find(holds) ?? canvas.resolveProjectName(projectName);
  }

  extend(canvas, {
    projectOfNode,
    withWorkspaceState,
    workIn,
    landIn,
    ownerProject: () => page.backgroundToolContext?.projectName ?? state.projectName,
  });
  extend(inner(canvas), { ensureBackgroundProjectState });
}
