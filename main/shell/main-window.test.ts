import { expect, test, vi } from "vitest";
import type { Host } from "../../host";
import { createHeadlessWindows } from "../../host/windows";
import type { Life } from "./life";
import { createMainWindow } from "./main-window";

test("a start that comes while the window still saves its last work waits, and is not sent away", async () => {
  let saved = () => {};
  const page = { settle: () => new Promise<void>((resolve) => (saved = resolve)) };
  const windows = createHeadlessWindows({ pages: () => [page] } as never, () => undefined);
  const life = { ending: () => false, leaves: () => false, work: { films: () => 0 } } as Life;
  const mainWindow = createMainWindow({ host: { windows } as Host, life, log: () => undefined });
  expect(mainWindow.claim()).toBe(true);
  mainWindow.get()!.close();
  expect(mainWindow.claim()).toBe(false);
  saved();
  await expect.poll(mainWindow.get).toBeUndefined();
  expect(mainWindow.claim()).toBe(true);
});

test.each([
  ["linux", "asks whether to quit", 1, 0],
  ["darwin", "is only hidden", 0, 1],
])("on %s a window whose film is still being made %s", (platform, _, questions, hidden) => {
  const windows = createHeadlessWindows({ pages: () => [] } as never, () => undefined);
  let films = 1;
  let asked = 0;
  const life = { ending: () => false, leaves: () => false, work: { films: () => films } } as Life;
  const host = { windows, lifecycle: { quit: () => void (asked += 1) } } as Host;
  const mainWindow = createMainWindow({ host, life, log: () => undefined, platform });
  mainWindow.show();
  const hide = vi.spyOn(mainWindow.get()!, "hide");
  mainWindow.get()!.close();
  expect([asked, hide.mock.calls.length, mainWindow.get()?.closed]).toEqual([questions, hidden, false]);
  films = 0;
  mainWindow.get()!.close();
  expect([asked, mainWindow.get()?.closed]).toEqual([questions, true]);
});
