/*
 * Connects the MCP service to the main window's page: it builds the service, registers the
 * handlers that manage it, and starts it. Requests pass through answer, which checks the sender
 * and turns a result, a cancellation or an exception into a reply; those that return a status also
 * go through answerStatus, which adds the old canvases. The folder picker and the save handler
 * share chosenDirectory, so a new folder must be picked before it can be saved.
 */
import { realpathSync } from "node:fs";
import { channels as table } from "../../common/channels";
import type { Call } from "../../common/channels/define";
import type { McpPreferences, McpReply, McpStatus } from "../../common/channels/external-mcp";
import { failureOf, isRecord } from "../../common/values";
import type { Host, PageWindow } from "../../host";
import type { AuthService } from "../account/auth-service";
import type { CanvasBridge } from "../agent/canvas-bridge";
import type { SecretStore } from "../base/secret-store";
import type { MainChannels } from "../channels";
import type { MainWindow } from "../shell/main-window";
import type { ProjectStore } from "../stores/project-store";
import { createOldCanvases } from "./old-canvases";
import { createKelvoProjectTools } from "./project-tools";
import { createKelvoMcpService, type McpService } from "./service";
import type { CloudAddresses, CloudHost, MediaJobs, MediaJobsHost } from "./types";
import { createVideoApproval } from "./video-approval";

export interface McpDesktopOptions {
  channels: MainChannels;
  dialogs: Pick<Host["dialogs"], "message" | "pickFolder">;
  mainWindow: Pick<MainWindow, "get" | "show">;
  canvas: Pick<CanvasBridge, "call">;
  projects: ProjectStore;
  account: Pick<AuthService, "getMcpOwnerKey" | "captureMcpSession" | "onMcpAccountInvalidated">;
  secrets: SecretStore;
  createMedia(host: MediaJobsHost): MediaJobs;
  /**
   * Not called here; it reaches the service through the spread options, whereas createMedia is
   * wrapped first.
   */
  createCloud(host: CloudHost): CloudAddresses;
  appVersion: string;
  userData: string;
  log(line: string): void;
}

/** The service for agents outside, with everything about it that the user sees and decides. */
export function registerKelvoMcpDesktop(options: McpDesktopOptions) {
  const { channels, dialogs, mainWindow, account, log } = options;
  const { externalMcp } = table;
  /** A folder counts only when the person picked it, not because a page names it. */
  let chosenDirectory = "";

  const projectTools = createKelvoProjectTools({
    ...options,
    onProjectCreated: (workspace) =>
      channels.send(table.schedules.onProjectPrepare, { workspace, isNew: true }),
  });
  // The spread comes first so that projects, account and createMedia below replace the raw options
  // of the same names.
  const service: McpService = createKelvoMcpService({
    ...options,
    projects: projectTools,
    account: {
      getMcpOwnerKey: account.getMcpOwnerKey,
      // Resolves to true or rejects, never to false, so a caller has to treat a rejection as a no.
      async confirmOwner(ownerKey) {
        await account.captureMcpSession(ownerKey).verify();
        return true;
      },
    },
    createMedia: (getPreferences) =>
      options.createMedia({
        getPreferences,
        resolveProject: projectTools.resolveProject,
        mayChange: (projectId) => options.projects.mayChange({ projectId }),
        approveVideo: createVideoApproval({ dialogs, mainWindow, getPreferences }),
      }),
  });
  const oldCanvases = createOldCanvases(options);
  // Service methods are handed over without their object, here and in the handlers below, so they
  // are not called with service as this.
  const forgetAccount = account.onMcpAccountInvalidated(service.invalidateCloudAccount);

  /** Answers the main window alone; work without a result was called off by the person. */
  function answer<Request, Data extends object>(
    member: Call<Request, McpReply<Data>>,
    work: (request: Request, window: PageWindow) => Promise<Data | undefined>,
  ) {
    channels.handle(member, async (request, page): Promise<McpReply<Data>> => {
      // Fetched for each request, since the window may have closed or been replaced; without one,
      // the request is refused.
      const window = mainWindow.get();
      if (!window?.pages().includes(page)) {
        return { ok: false, error: "只能在 Kelvo Design 主窗口管理 MCP 连接" };
      }
      try {
        const data = await work(request as Request, window);
        return data ? { ok: true, data } : { ok: false, canceled: true };
      } catch (error) {
        return { ok: false, error: failureOf(error).message || "无法更新 MCP 设置" };
      }
    });
  }

  const withOldCanvases = async (status: McpStatus): Promise<McpStatus> => ({
    ...status,
    legacyProjects: status.cloudSignedIn ? await oldCanvases.list() : [],
  });
  const answerStatus = <Request>(
    member: Call<Request, McpReply>,
    work: (request: Request, window: PageWindow) => Promise<McpStatus | undefined>,
  ) =>
    answer(member, async (request, window) => {
      const status = await work(request, window);
      // A cancelled request has no status and must stay undefined, or answer would report it as a
      // success.
      return status && withOldCanvases(status);
    });

  answerStatus(externalMcp.status, service.status);
  answerStatus(externalMcp.save, async (request) => {
    const given: Partial<McpPreferences> = isRecord(request) ? request : {};
    // A request that leaves the directory out counts as one that sends "", and is saved that way.
    const exportDirectory = given.exportDirectory ?? "";
    // The saved directory is accepted so that other settings can be changed after a restart, when
    // chosenDirectory is empty again. The comparison is exact: with /a/b saved, /a/b/ is refused.
    const known = ["", service.getPreferences().exportDirectory, chosenDirectory];
    if (!known.includes(exportDirectory)) throw new Error("请通过选择目录按钮授权导出目录");
    return service.save({ ...given, exportDirectory });
  });
  answerStatus(externalMcp.rotate, service.rotate);
  answerStatus(externalMcp.startCloud, service.startCloud);
  answerStatus(externalMcp.saveCloud, service.saveCloud);
  answerStatus(externalMcp.rotateCloud, service.rotateCloud);
  // A claim that the person turns down gives undefined, hence a cancelled reply; a successful one
  // returns a fresh status.
  answerStatus(externalMcp.claimProject, async (projectId, window) =>
    (await oldCanvases.claim(projectId, window)) ? service.status() : undefined,
  );
  answer(externalMcp.pickExportDirectory, async (_, window) => {
    const picked = await dialogs.pickFolder({
      window,
      title: "选择 Kelvo Design 的 MCP 导出目录",
      create: true,
    });
    if (!picked) return undefined;
    // Stored with links resolved, because the export later refuses a directory whose real path
    // differs from the saved one. If resolving fails, the earlier choice stays. Nothing is saved
    // until the page sends a save.
    chosenDirectory = realpathSync(picked);
    return { path: chosenDirectory };
  });

  // Not awaited, so the handlers work even if the start fails; a failure is only logged, by code
  // or name.
  service.start().catch((error) => log(`[kelvo:mcp] 无法启动本地 MCP 服务 ${error?.code ?? error?.name}`));

  return {
    ...service,
    // Placed after the spread to replace the service's own close; the account listener goes first,
    // so no invalidation reaches a closing service.
    close() {
      forgetAccount();
      return service.close();
    },
  };
}
