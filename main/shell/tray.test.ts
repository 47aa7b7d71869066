/*
 * Runs the tray menu against a fake tray that keeps only the last tooltip and menu it was given.
 * Entries are pressed by label, so a press does nothing when the shown menu lacks that label, and
 * the final list would then differ. The snapshot is swapped by hand, and refresh must follow
 * before the menu reflects it.
 */
import { expect, test } from "vitest";
import type { Tray, TrayItem } from "../../host";
import { createTrayMenu, type TraySnapshot } from "./tray";

test("the menu tells the state, and its actions follow what it shows", () => {
  let now: TraySnapshot = { globalPaused: false, enabledCount: 3, runningCount: 0, qqbot: "connecting" };
  let shown: { tooltip: string; menu: (TrayItem | null)[] } | undefined;
  const done: unknown[] = [];
  const tray: Tray = {
    stands: true,
    set: (tooltip, menu) => void (shown = { tooltip, menu }),
    destroy: () => undefined,
  };
  const menu = createTrayMenu({
    host: { createTray: () => tray, lifecycle: { quit: () => done.push("quit") } as any },
    life: { force: () => void done.push("force") },
    assets: "",
    snapshot: () => now,
    showMainWindow: () => undefined,
    openSchedules: () => undefined,
    setGlobalPaused: (paused) => void done.push(paused),
    log: () => undefined,
  });
  const press = (label: string) => shown?.menu.find((item) => item?.label === label)?.onClick?.();

  menu.setUp();
  expect(shown?.tooltip).toBe("Kelvo Design · 定时任务：3 个启用 · 通道：QQ 未连 · 微信 未连");
  press("暂停全部定时任务");
  now = { globalPaused: true, enabledCount: 3, runningCount: 1, weixin: "connected" };
  menu.refresh();
  expect(shown?.tooltip).toBe("Kelvo Design · 定时任务：已全局暂停 · 通道：QQ 未连 · 微信 在线");
  press("恢复全部定时任务");
  press("彻底退出 Kelvo Design");
  // True comes from the menu built while nothing was paused, false from the one built while
  // paused; force must precede quit.
  expect(done).toEqual([true, false, "force", "quit"]);
});
