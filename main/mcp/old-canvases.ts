import type { Host, PageWindow } from "../../host";
import type { McpBillingScope } from "../account/identity";
import { UNNAMED } from "../stores/project-names";
import type { ProjectStore } from "../stores/project-store";

const BIND = 1;

export interface OldCanvasesOptions {
  dialogs: Pick<Host["dialogs"], "message">;
  projects: Pick<ProjectStore, "listUnowned" | "claimUnowned">;
  account: {
    getMcpOwnerKey(): string | null;
    captureMcpSession(ownerKey: string): McpBillingScope;
  };
}

/** Canvases from before there were accounts. Agents in the cloud reach them once the user says whose they are. */
export function createOldCanvases({ dialogs, projects, account }: OldCanvasesOptions) {
  /** The canvas that is nobody's in particular serves everybody who uses this computer, and stays out of it. */
  const list = async () =>
    (await projects.listUnowned()).projects
      .filter(({ projectId, name }) => projectId && name !== UNNAMED)
      .map(({ projectId, name }) => ({ projectId, name }));

  return {
    list,

    /** False when the user would rather not. */
    async claim(projectId: unknown, window: PageWindow): Promise<boolean> {
      if (typeof projectId !== "string" || !projectId.trim() || projectId.length > 120) {
        throw new Error("画布编号无效");
      }
      const ownerKey = account.getMcpOwnerKey();
      if (!ownerKey) throw new Error("请先登录 Kelvo Design");
      const scope = account.captureMcpSession(ownerKey);
      await scope.verify();
      const project = (await list()).find((one) => one.projectId === projectId);
      if (!project) throw new Error("旧画布不存在或已绑定账号");
      const pressed = await dialogs.message({
        window,
        type: "question",
        title: "确认旧画布归属",
        message: `将「${project.name}」绑定到当前 Kelvo Design 账号？`,
        detail: "确认后，此画布将按当前账号的 Agent 权限开放。",
        buttons: ["取消", "确认绑定"],
        defaultId: 0,
        cancelId: 0,
      });
      if (pressed !== BIND) return false;
      // Somebody else may have signed in while the question stood there.
      await scope.verify();
      scope.assertCurrent();
      const claimed = await projects.claimUnowned(projectId, ownerKey);
      if (!claimed.ok) throw new Error(claimed.error.message || "无法绑定画布");
      return true;
    },
  };
}
