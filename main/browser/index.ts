import type { Surface } from "../../common/records/browser";
import { reasonOf } from "../../common/values";
import type { Host } from "../../host";
import type { SecretStore } from "../base/secret-store";
import type { Page } from "../channels";
import { type CoreOptions, createBrowserCore } from "./core";
import { createLoginChecks } from "./login-checks";
import { createLogins } from "./logins";
import { createActions } from "./page/actions";
import { createCapture } from "./page/capture";
import { createDownload } from "./page/download";
import { createMediaScan } from "./page/media-scan";
import { pickedPaths } from "./page/upload-files";
import { createUploads } from "./page/uploads";
import { createSocialPublisher } from "./publish";
import { createSpaces } from "./spaces";
import { hasPost } from "./tabs";
import { createBrowserVizdrive } from "./vision";
import { createVisionConfig } from "./vision/config";
import type { ModelOptions } from "./vision/model";

export interface BrowserOptions extends CoreOptions, Pick<ModelOptions, "chat" | "fetch"> {
  host: Pick<Host, "sessions" | "dialogs" | "pictures" | "server">;
  settings: CoreOptions["settings"] & { publishConfirmTimeout: number };
  secrets: SecretStore;
  /** Whether the main window has a page that could show a login window. */
  hasWindow(): boolean;
}

const NOT_TAKEN = "网页的这个位置不接收拖来的文件；请用左侧的「传素材」";

interface Drop {
  surface: Surface;
  x: number;
  y: number;
  files: string[];
}

export type BrowserHost = ReturnType<typeof createBrowserHost>;

/** The embedded browser, for the pane, the agent and whoever publishes. Making it starts nothing. */
export function createBrowserHost(options: BrowserOptions) {
  const { host, preferences, secrets, settings, chat, fetch } = options;
  const core = createBrowserCore(options);
  const { tabs, view, sheet, snapshotState, listProfiles, open, close, navigate } = core;
  const checks = createLoginChecks(core);
  const spaces = createSpaces(core, checks);
  const captureViewport = createCapture(core, host.pictures);
  const uploads = createUploads(core);
  const visionConfig = createVisionConfig(preferences, secrets);
  const vision = createBrowserVizdrive(core, captureViewport, { config: visionConfig, chat, fetch });
  const publisher = createSocialPublisher({
    core,
    uploads,
    vision,
    confirmTimeout: settings.publishConfirmTimeout,
  });

  const surfaces = { pane: view.stream, sheet };

  return {
    snapshotState,
    listProfiles,
    open,
    close,
    navigate,
    captureViewport,
    visionConfig,
    vision,
    ...spaces,
    ...uploads,
    ...createLogins(core, checks, options.hasWindow),
    surfaces,
    /** Files that somebody lets fall on a shown page pass as those that are chosen in its own dialog. */
    async drop({ surface, x, y, files }: Drop, from: Page) {
      try {
        const isCopy = files.every(host.server.isSentCopy);
        const paths = pickedPaths(files, isCopy ? {} : core.places);
        if (!(await surfaces[surface].drop(paths, { x, y }, from))) core.tell(NOT_TAKEN);
      } catch (error) {
        core.tell(reasonOf(error));
      }
    },
    setBounds: view.setBounds,
    setScale: host.sessions.setScale,
    checkCreatorLogins: checks.checkCreatorLogins,
    performAction: createActions(core, spaces),
    /** Names a page, else the active one, when its reload would send a form again. */
    sentForm: (tabId?: string) => tabs.find(tabId)?.page?.state.sentForm ?? "",
    /** Whether a post waits there for its user. */
    holdsPost(tabId?: string) {
      const tab = tabs.find(tabId);
      return tab !== undefined && hasPost(tab);
    },
    holdsWriting: core.holdsWriting,
    isWorkedIn: core.isWorkedIn,
    workIn: core.workIn,
    closeTabsOf: core.closeTabsOf,
    tabsOf: core.tabsOf,
    spaceOf: core.spaceOf,
    extractPageMedia: createMediaScan(core),
    downloadMediaToLibrary: createDownload(core, fetch),
    publishSocialPost: publisher.publishPost,
    /** Ends every page; the spaces and their sign-ins stay. */
    destroyAll() {
      publisher.cancelWaiting();
      view.close();
      sheet.close();
      checks.forget();
      tabs.removeAll();
      view.syncViewAttachment();
    },
  };
}
