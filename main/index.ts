import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { startHost, takeInstanceLock } from "../host";
import { startServices } from "./services";
import { settings } from "./settings";
import { installErrorLog } from "./shell/error-log";
import { openMainWindow, servePages } from "./shell/main-window";
import { startPractice } from "./shell/practice";
import { userDataFolder } from "./shell/user-data";

const appRoot = dirname(dirname(fileURLToPath(import.meta.url)));
const userData = settings.userData || userDataFolder(settings.appName);
const log = (line: string) => console.log(line);

async function start() {
  installErrorLog(userData);
  try {
    mkdirSync(userData, { recursive: true });
  } catch {
    console.error(`[kelvo] 无法写入数据文件夹 ${userData}；请检查权限，或用 KELVO_USER_DATA 指定另一个`);
    process.exit(1);
  }
  const first = await takeInstanceLock(userData, () => window?.show());
  log(`[kelvo] main boot ${process.pid}`);
  log(`[kelvo] single instance ${first}`);
  if (!first) return;

  const practice = settings.gatewayUrl
    ? undefined
    : startPractice({ script: join(appRoot, "practice/index.js"), dir: join(userData, "practice"), log });
  const headless =
    settings.headless ||
    (process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY);
  const host = await startHost({
    name: settings.appName,
    domain: "kelvo.localhost",
    dataDir: userData,
    wireDir: join(appRoot, "host"),
    headless,
  });
  servePages(host, join(appRoot, "pages"));
  if (practice) settings.gatewayUrl = await practice;
  const services = startServices({ host, settings, userData, appRoot, log });
  services.canvas.bindWindow(() => window);
  window = openMainWindow(host);
  return services;
}

let window: ReturnType<typeof openMainWindow> | undefined;
/** Absent when another instance runs already. */
export const services = await start();
