/*
 * Builds the tray icon's tooltip and menu from a snapshot of the scheduler and the channels, and
 * aligns the start at sign-in with a preference. The menu keeps no state but the tray itself:
 * setUp creates it, refresh reads a new snapshot and replaces tooltip and menu together, destroy
 * lets it go. Failures in setUp and applyAutoStart are logged instead of reaching the caller.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { reasonOf } from "../../common/values";
import type { Host, Tray, TrayItem } from "../../host";
import type { Life } from "./life";

export interface TraySnapshot {
  globalPaused: boolean;
  enabledCount: number;
  runningCount: number;
  /** The state of each channel's client; only "connected" counts as online. */
  qqbot?: string;
  weixin?: string;
}

function statusText({ globalPaused, enabledCount, runningCount }: TraySnapshot): string {
  if (globalPaused) return "定时任务：已全局暂停";
  // With 3 enabled and 1 running both numbers are shown; with 0 running the second part is left
  // out.
  return `定时任务：${enabledCount} 个启用${runningCount > 0 ? ` · ${runningCount} 运行中` : ""}`;
}

function channelText({ qqbot, weixin }: TraySnapshot): string {
  const word = (state?: string) => (state === "connected" ? "在线" : "未连");
  return `通道：QQ ${word(qqbot)} · 微信 ${word(weixin)}`;
}

export interface TrayMenuOptions {
  host: Pick<Host, "createTray" | "lifecycle">;
  life: Pick<Life, "force">;
  /** The folder with the application's icons. */
  assets: string;
  snapshot(): TraySnapshot;
  showMainWindow(): void;
  openSchedules(): void;
  setGlobalPaused(paused: boolean): void;
  log(line: string): void;
}

/** The icon that keeps the program within reach while its window is hidden. */
export function createTrayMenu(options: TrayMenuOptions) {
  const { host, life, assets, snapshot, showMainWindow, setGlobalPaused, log } = options;
  let tray: Tray | undefined;

  function menu(now: TraySnapshot): (TrayItem | null)[] {
    const paused = now.globalPaused;
    return [
      { label: statusText(now) },
      { label: channelText(now) },
      null,
      { label: "打开 Kelvo Design", onClick: showMainWindow },
      { label: "查看定时任务", onClick: options.openSchedules },
      {
        label: paused ? "恢复全部定时任务" : "暂停全部定时任务",
        // The click uses the state its label was made from, so it does what the user read even if
        // the scheduler has changed since.
        onClick: () => setGlobalPaused(!paused),
      },
      null,
      {
        label: "彻底退出 Kelvo Design",
        onClick() {
          life.force();
          host.lifecycle.quit();
        },
      },
    ];
  }

  /** Called after every change of the scheduler and the channels. */
  function refresh() {
    const now = snapshot();
    // Without a tray, before setUp or after destroy, nothing happens beyond reading the snapshot.
    tray?.set(`Kelvo Design · ${statusText(now)} · ${channelText(now)}`, menu(now));
  }

  return {
    refresh,
    stands: () => tray?.stands ?? false,
    setUp() {
      if (tray) return;
      try {
        const windowsIcon = join(assets, "kelvo-design.ico");
        const isWindows = process.platform === "win32" && existsSync(windowsIcon);
        const icon = isWindows ? windowsIcon : join(assets, "kelvo-icon-1024.png");
        // The tray must be assigned before refresh, which writes through it.
        tray = host.createTray({ icon, onClick: showMainWindow });
        refresh();
      } catch (error) {
        log(`[kelvo] Tray init failed: ${reasonOf(error)}`);
      }
    },
    destroy() {
      tray?.destroy();
      tray = undefined;
    },
  };
}

/** Brings the system's start at sign-in in line with the stored wish. */
export async function applyAutoStart(
  host: Pick<Host, "loginItems">,
  wanted: boolean,
  log: (line: string) => void,
) {
  try {
    // A failed query counts as off: a wish for on is then set, a wish for off changes nothing.
    if ((await host.loginItems.enabled().catch(() => false)) !== wanted) await host.loginItems.set(wanted);
  } catch (error) {
    log(`[kelvo] 开机自启动未能更改：${reasonOf(error)}`);
  }
}
