import { expect, test } from "vitest";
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

test("a window whose film is still being made closes only through the question of the quit", () => {
  const windows = createHeadlessWindows({ pages: () => [] } as never, () => undefined);
  let films = 1;
  let asked = 0;
  const life = { ending: () => false, leaves: () => false, work: { films: () => films } } as Life;
  const host = { windows, lifecycle: { quit: () => void (asked += 1) } } as Host;
  const mainWindow = createMainWindow({ host, life, log: () => undefined });
  mainWindow.show();
  mainWindow.get()!.close();
  expect([asked, mainWindow.get()?.closed]).toEqual([1, false]);
  films = 0;
  mainWindow.get()!.close();
  expect([asked, mainWindow.get()?.closed]).toEqual([1, true]);
});
