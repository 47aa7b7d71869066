import type { CanvasToolRequest } from "../../../common/channels/canvas";
import { failureOf } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import { refuse, type ToolResult } from "../core/operations";
import { type Inner, inner } from "./inner";
import { applyOnce, keep, runOutsideRequest } from "./outside";

declare module "../core/canvas" {
  interface Canvas {
    /** Listens for the operations that the main process asks for; each gets exactly one answer. */
    bindToolBridge(): void;
  }
}

export function installToolBridge(canvas: Canvas) {
  const { state, projectStates } = canvas;
  /** Programs outside are served one after the other, whatever project they mean. */
  let outsideQueue: Promise<unknown> = Promise.resolve();

  const applyToolForWorkspace: Inner["applyToolForWorkspace"] = async (
    tool,
    args,
    workspace = "",
    marks = {},
  ) => {
    // Until the start has decided what is shown, nobody can have meant it.
    if (!workspace.trim()) await canvas.whenProjectLoaded();
    const project = canvas.resolveProjectName(workspace) || state.projectName;
    const result = await canvas.workIn(project, () =>
      applyOnce(canvas, { requestId: "", tool, args, ...marks }),
    );
    if (!result) return refuse(`项目「${project}」已被删除`);
    if (!result.ok || !canvas.operations.changes(tool, args)) return result;
    if (marks.durable) {
      // What could not be saved stands on the canvas all the same, and may wait for something.
      return { ...(await keep(canvas, project, "agent", result)), node_id: result.node_id };
    }
    saveBehind(project);
    return result;
  };

  /** The shown project is saved by its own keeper. */
  function saveBehind(given: string) {
    const project = canvas.resolveProjectName(given);
    const held = projectStates.get(project);
    if (held && project !== state.projectName)
      void canvas.saveProjectState(project, held, "agent-background");
  }

  function answer(request: CanvasToolRequest): Promise<ToolResult> {
    const { tool, args, workspace, workspaceId, durable, mutationKey, deadline } = request;
    if (!workspaceId) {
      return applyToolForWorkspace(tool, args, workspace, { durable, mutationKey, deadline }).then(
        ({ ok, data, node_id, error }) => ({
          ok,
          data,
          node_id,
          error: error ?? "",
        }),
      );
    }
    const turn = outsideQueue.then(() => runOutsideRequest(canvas, request));
    outsideQueue = turn.catch(() => undefined);
    return turn;
  }

  function failed({ tool, workspace, workspaceId }: CanvasToolRequest, error: unknown): ToolResult {
    console.error("[canvas-tool]", tool, error);
    if (workspaceId) return refuse(failureOf(error).message || "外部画布操作失败", "CANVAS_ERROR");
    const project = canvas.resolveProjectName(workspace);
    const isShown = !project || project === state.projectName;
    return refuse(failureOf(error).message || (isShown ? "画布操作失败" : "后台画布操作失败"));
  }

  extend(canvas, {
    bindToolBridge() {
      const { bridge } = canvas;
      bridge?.onCanvasToolRequest(async (request) => {
        const { requestId } = request ?? {};
        if (!requestId) return;
        const result = await answer(request).catch((error) => failed(request, error));
        bridge.sendCanvasToolResult({ requestId, ...result });
      });
      // What a start restores behind the library says nothing of where the user works.
      let isEntered = false;
      const tell = () => isEntered && bridge?.tellCanvasProject({ projectName: state.projectName });
      canvas.hooks.projectShown.add(tell);
      canvas.hooks.entered.add(() => {
        isEntered = true;
        tell();
      });
    },
  });
  extend(inner(canvas), { applyToolForWorkspace });
}
