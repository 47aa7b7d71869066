import { expect, test } from "vitest";
import type { Host } from "../../host";
import { createHeadlessWindows } from "../../host/windows";
import type { Life } from "./life";
import { createMainWindow } from "./main-window";

test("a start that comes while the window still saves its last work waits, and is not sent away", async () => {
  let saved = () => {};
  const page = { settle: () => new Promise<void>((resolve) => (saved = resolve)) };
  const windows = createHeadlessWindows({ pages: () => [page] } as never, () => undefined);
  const life = { ending: () => false, leaves: () => false } as Life;
  const mainWindow = createMainWindow({ host: { windows } as Host, life, log: () => undefined });
  expect(mainWindow.claim()).toBe(true);
  mainWindow.get()!.close();
  expect(mainWindow.claim()).toBe(false);
  saved();
  await expect.poll(mainWindow.get).toBeUndefined();
  expect(mainWindow.claim()).toBe(true);
});
