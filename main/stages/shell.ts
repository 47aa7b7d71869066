import { dirname, join } from "node:path";
import type { Host } from "../../host";
import { siteOrigin } from "../account/site";
import { createSecretStore } from "../base/secret-store";
import { createMainChannels } from "../channels";
import type { Settings } from "../settings";
import { answerApp } from "../shell/app-channels";
import { APP_SCHEME, serveAppFiles } from "../shell/app-files";
import { createLegalService } from "../shell/legal";
import type { Life } from "../shell/life";
import { answerWindowActions, type MainWindow } from "../shell/main-window";
import { createPreferences } from "../shell/preferences";
import { createRuntimes } from "../shell/runtimes";
import { createUpdater } from "../shell/updater";

export interface Surroundings {
  host: Host;
  life: Life;
  mainWindow: MainWindow;
  settings: Settings;
  /** The folder of all stores. */
  userData: string;
  /** The folder that holds the application's own files. */
  appRoot: string;
  log: (line: string) => void;
}

/** Nobody answers here, so without a gateway projects still open and every request says what is missing. */
const NO_GATEWAY = "http://127.0.0.1:9";

export type ShellStage = Surroundings & ReturnType<typeof startShell>;

/** What needs nothing but the desktop: channels, secrets, preferences, updates, the helper programs. */
export function startShell({ host, life, mainWindow, settings, userData, appRoot, log }: Surroundings) {
  const channels = createMainChannels(host);
  answerApp({ channels, host, life, name: settings.appName, version: settings.appVersion });
  answerWindowActions(channels, host, mainWindow);
  const secrets = createSecretStore(host.secrets);
  const preferences = createPreferences({ dir: userData, log });
  const legal = createLegalService({ preferences, contact: settings.contactEmail, log });
  legal.register(channels);

  const hasGateway = /^https?:\/\/./i.test(settings.gatewayUrl);
  if (!hasGateway) log(`[kelvo] 没有可用的网关地址，账号和生成暂不可用：${settings.gatewayUrl || "（空）"}`);
  const gatewayUrl = hasGateway ? settings.gatewayUrl : NO_GATEWAY;
  const updater = createUpdater({
    ...settings,
    userData,
    helper: join(appRoot, "main/update-apply-helper.cjs"),
    defaultFeed: settings.updateFeedUrl || `${siteOrigin(gatewayUrl)}/downloads/desktop/latest.json`,
    quit: host.lifecycle.quit,
    channels,
    preferences,
    log,
  });
  updater.start();
  const runtimes = createRuntimes({
    // Beside the sources, where the package build takes its copy from.
    appRoot: settings.archive ? appRoot : dirname(appRoot),
    resourcesDir: settings.archive && dirname(settings.archive),
    installer: { urls: settings.pythonInstallerUrls, sha256: settings.pythonInstallerSha256 },
    pipIndexUrl: settings.pipIndexUrl,
  });
  // The practice gateway makes its clips with the same one, should it start.
  if (runtimes.ffmpegDirEntries().length > 0) process.env.FFMPEG_PATH ||= runtimes.ffmpegPath();
  host.server.handleScheme(APP_SCHEME, serveAppFiles(appRoot));
  return { channels, secrets, preferences, legal, gatewayUrl, runtimes };
}
