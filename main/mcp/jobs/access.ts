import type { McpPermission, McpPreferences } from "../../../common/channels/external-mcp";
import { isNodeGone, type NodeQuestion, nodeIn } from "../../../common/records/node-view";
import type { Fields } from "../../../common/values";
import type { McpBillingScope } from "../../account/identity";
import type { CanvasBridge } from "../../agent/canvas-bridge";
import type { CanvasAnswer } from "../../base/tools/record";
import type { MediaJobsHost, ProjectItem } from "../types";
import { Refusal } from "./records";

/** The account that a job works and pays for; none for programs on this computer, which use the user's own keys. */
export type Scope = McpBillingScope | null;

/** A project's canvas as the generation tools use it. */
export interface ProjectCanvas {
  call(tool: string, args?: Fields): Promise<CanvasAnswer>;
}

export interface AccessOptions {
  host: Pick<MediaJobsHost, "getPreferences" | "resolveProject" | "mayChange">;
  canvas: Pick<CanvasBridge, "call">;
  account: {
    getMcpOwnerKey(): string | null;
    captureMcpSession(ownerKey: string): McpBillingScope;
  };
  isClosed(): boolean;
}

export type Access = ReturnType<typeof createAccess>;

const NODE_GONE = "画布节点不可用，请确认目标项目和节点仍存在";

const CHANGES = ["canvas_write_node", "canvas_patch_node"];
/** A project that is not shown is read and written whole. */
const CANVAS_TIMEOUT = 20_000;

/** What an outside agent may do now; asked again before every step, since the user may withdraw it at any time. */
export function createAccess({ host, canvas, account, isClosed }: AccessOptions) {
  function scopeOf(ownerKey: string | null | undefined): Scope {
    if (!ownerKey) return null;
    if (ownerKey !== account.getMcpOwnerKey()) {
      throw new Refusal("当前登录账号已变更，请重新连接云端 Agent");
    }
    const scope = account.captureMcpSession(ownerKey);
    scope.assertCurrent();
    return scope;
  }

  async function project(id: string, scope: Scope): Promise<ProjectItem> {
    scope?.assertCurrent();
    const found = await host.resolveProject(id, scope?.ownerKey ?? null);
    if (!found?.name) throw new Refusal("目标项目已不存在，请重新列出 Kelvo 项目。");
    scope?.assertCurrent();
    return found;
  }

  async function permission(id: string, wanted: McpPermission, scope: Scope): Promise<McpPreferences> {
    if (isClosed()) throw new Refusal("Kelvo 正在退出");
    if (scope) await project(id, scope);
    const settings = host.getPreferences();
    const grant = Object.hasOwn(settings.grants, id) ? settings.grants[id] : undefined;
    if (!settings.enabled || !(settings.allowAllProjects || grant?.[wanted] === true)) {
      throw new Refusal("此项目的外部 Agent 权限已关闭");
    }
    // Programs on this computer see the projects of every account.
    if (!scope && wanted !== "read" && !(await host.mayChange(id))) {
      throw new Refusal("当前账号没有该画布的访问权限");
    }
    return settings;
  }

  /**
   * `mutationKey`: a second run of the same job finds the nodes that the first one wrote. `snapshots`: nodes by id as
   * they were when they were checked; they are not read again.
   */
  function canvasOf(
    id: string,
    scope: Scope,
    { mutationKey, snapshots }: { mutationKey?: string; snapshots?: Map<string, CanvasAnswer> } = {},
  ): ProjectCanvas {
    let writes = 0;
    return {
      async call(tool, args = {}) {
        const { name } = await project(id, scope);
        const kept = tool === "canvas_get_node" ? snapshots?.get(String(args.id)) : undefined;
        if (kept) return kept;
        const isWrite = tool === "canvas_write_node";
        if (isWrite) writes += 1;
        const answer = await canvas.call(tool, args, {
          workspace: name,
          workspaceId: id,
          durable: CHANGES.includes(tool),
          ...(isWrite && mutationKey && { mutationKey: `${mutationKey}:${writes}` }),
          timeoutMs: CANVAS_TIMEOUT,
        });
        scope?.assertCurrent();
        return answer;
      },
    };
  }

  return { scopeOf, project, permission, canvasOf };
}

/** The node with all that tools may know of it. */
export async function readNode(canvas: ProjectCanvas, id: string, args: NodeQuestion = {}) {
  const answer = await canvas.call("canvas_get_node", { id, ...args });
  const node = answer.ok && nodeIn(answer);
  if (!node) {
    // Else the agent would look for a node that is there.
    const isGone = answer.ok || !answer.error || isNodeGone(answer);
    throw new Refusal(isGone ? NODE_GONE : answer.error);
  }
  return { answer, node };
}
