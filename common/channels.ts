import { account, points } from "./channels/account";
import { agent, skills } from "./channels/agent";
import { app, top } from "./channels/app";
import { browser } from "./channels/browser";
import { canvasTools } from "./channels/canvas";
import { chatBots } from "./channels/chat-bots";
import { connectors } from "./channels/connectors";
import type { BridgeGroup } from "./channels/define";
import { externalMcp } from "./channels/external-mcp";
import { characterGallery } from "./channels/gallery";
import { clipboard, doc, media } from "./channels/media";
import { mirabo } from "./channels/mirabo";
import { plugins } from "./channels/plugins";
import { quickcut } from "./channels/quickcut";
import { schedules } from "./channels/schedules";
import { legal, updater } from "./channels/shell";
import { generations, knowledge, projects, workspace } from "./channels/stores";
import { videoTools } from "./channels/video-tools";
import { viralStudio } from "./channels/viral";

/**
 * Every channel between the main window's page and the main process. The page's bridge, the handlers and
 * the tests are all typed by this table; a name stands here once.
 */
export const channels = {
  app,
  account,
  points,
  mirabo: { ...mirabo, ...agent },
  skills,
  projects,
  generations,
  workspace,
  knowledge,
  schedules,
  channels: chatBots,
  media,
  clipboard,
  doc,
  videoTools,
  viralStudio,
  quickcut,
  characterGallery,
  legal,
  updater,
  externalMcp,
  connectors,
  browser,
  plugins,
};

/** Members that stand on the bridge itself. */
export const topLevel = { ...top, ...canvasTools };

type Groups = { [Name in keyof typeof channels]: BridgeGroup<(typeof channels)[Name]> };

/** The object `kelvoDesktop` of the main window's page. */
export interface KelvoDesktop extends Groups, BridgeGroup<typeof topLevel> {
  readonly isDesktop: true;
  /** The local path of a file that the user picked or dropped; empty when it has none. */
  pathForFile(file: File): string;
  /** More scripts that listen: no event is told before they have run. */
  scriptsFollow(run: Promise<unknown>): void;
  /** Work that must reach the main process before the window closes. */
  beforeClose(work: () => unknown): void;
}

export type { Envelope, ErrorRecord } from "./channels/define";
