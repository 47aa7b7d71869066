import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { failureOf } from "../common/values";
import { startHost, takeInstanceLock } from "../host";
import { trustSystemCertificates } from "./base/certificates";
import { removeUnfinished } from "./base/json-files";
import { userDataFolder } from "./base/user-data";
import { botServices, settings } from "./settings";
import { installErrorLog } from "./shell/error-log";
import { createLife } from "./shell/life";
import { createMainWindow, type MainWindow, servePages } from "./shell/main-window";
import { startPractice } from "./shell/practice";
import { removeOldVersions } from "./shell/updater/old-versions";
import { skillLibraries } from "./skills/folder";
import { serveSkillPictures } from "./skills/pictures";

const script = fileURLToPath(import.meta.url);
const appRoot = dirname(dirname(script));
const userData = settings.userData || userDataFolder(settings.appName);
const log = (line: string) => console.log(line);

/** Ends a start that cannot go on; the person reads what to do instead of a stack trace. */
function giveUp(line: string): never {
  console.error(`[kelvo] ${line}`);
  process.exit(1);
}

async function start() {
  installErrorLog(userData);
  const problem = `无法写入数据文件夹 ${userData}；请检查权限和剩余空间，或用 KELVO_USER_DATA 指定另一个`;
  let first = false;
  try {
    // Projects and picked files are nobody else's business on a shared machine.
    mkdirSync(userData, { recursive: true, mode: 0o700 });
    // A second start can come before the first one's window is there; then that window is on its way.
    first = await takeInstanceLock(userData, () => mainWindow?.claim() ?? true);
  } catch (error) {
    const hangs = `${settings.appName} 已经在运行，但没有响应；请在系统的任务管理器中结束它，再重新启动`;
    giveUp(failureOf(error).code === "ETIMEDOUT" ? hangs : problem);
  }
  log(`[kelvo] main boot ${process.pid}`);
  log(`[kelvo] single instance ${first}`);
  if (!first) return;
  for (const folder of [userData, join(userData, "projects")]) removeUnfinished(folder);
  if (settings.archive) void removeOldVersions(userData, appRoot).catch(() => undefined);

  const { headless } = settings;
  const host = await startHost({
    name: settings.appName,
    id: settings.appId,
    command: [process.execPath, settings.archive ? join(dirname(settings.archive), "start.mjs") : script],
    domain: "kelvo.localhost",
    dataDir: userData,
    wireDir: join(appRoot, "host"),
    browser: settings.browser,
    browserSetting: "KELVO_BROWSER",
    headless,
    announce: (address) => log(`[kelvo] open ${address}`),
  }).catch((error) => giveUp(error.code === "EACCES" ? problem : `无法启动：${error.message}`));
  let isReady = () => {};
  const ready = new Promise<void>((resolve) => (isReady = resolve));
  servePages(host, join(appRoot, "pages"), ready, serveSkillPictures(skillLibraries(appRoot, userData)));
  const life = createLife({ host, timeout: settings.quitCleanupTimeout, log });
  mainWindow = createMainWindow({ host, life, log });
  mainWindow.show();
  const practice = settings.gatewayUrl
    ? undefined
    : startPractice({ script: join(appRoot, "practice/index.js"), dir: join(userData, "practice"), log });
  host.windows.onAllClosed(() => {
    if (process.platform !== "darwin" || !life.hasTray()) host.lifecycle.quit();
  });
  try {
    const [{ startServices }] = await Promise.all([
      // Read while the browser starts: it is most of the program, and the window needs none of it.
      import("./services"),
      trustSystemCertificates(log),
      // The keychain may ask the person first; what it seals cannot be read before.
      host.secrets.opened,
    ]);
    if (practice) {
      settings.gatewayUrl = await practice;
      // Also when the practice gateway did not start: its drawings must never reach a real account.
      settings.creatorSites ||= Number(/:(\d+)/.exec(settings.gatewayUrl)?.[1] ?? 9);
      settings.botServices = botServices(new URL(settings.gatewayUrl || "http://127.0.0.1:9").origin);
    }
    return startServices({ host, life, mainWindow, settings, userData, appRoot, log });
  } catch (error) {
    void host.dialogs.message({
      type: "error",
      title: "部分功能没有启动",
      message: "应用的一部分服务启动失败，请重新打开应用。如果一直如此，请把下面这个文件发给我们。",
      detail: join(userData, "logs", "main-error.log"),
    });
    throw error;
  } finally {
    isReady();
  }
}

let mainWindow: MainWindow | undefined;
/** Absent when another instance runs already. */
export const services = await start();
