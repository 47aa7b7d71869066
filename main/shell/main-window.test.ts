/*
 * Checks whether closing the main window hides it, asks for a quit or lets it go, depending on the
 * platform, the tray and the running work. The life is a stub and its host's quit only counts, so
 * nothing ends by itself: a test plays the user who stays by calling state.stays, which
 * createMainWindow replaces with its own listener. The windows are the host's headless ones.
 */
import { expect, test, vi } from "vitest";
import type { Host } from "../../host";
import { createHeadlessWindows } from "../../host/windows";
import type { Life } from "./life";
import { answerWindowActions, createMainWindow } from "./main-window";

/** A program whose work is the given films; `asked` counts the quits, and `stays` calls one off. */
function createTestLife({ films = (): number => 0, tray = false } = {}) {
  const state = { asked: 0, stays: (_why: "work" | "edits") => {} };
  // Only films is counted here. Calling one of the missing counts throws inside describeWork,
  // which takes it as zero.
  const life = {
    ending: () => false,
    leaves: () => false,
    hasTray: () => tray,
    onStay: (listener: typeof state.stays) => void (state.stays = listener),
    work: { films },
  } as Life;
  const windows = createHeadlessWindows({ pages: () => [] } as never, () => undefined);
  // The unused parameter types the mock's calls, so that the hint can be taken out of them.
  const show = vi.fn(async (_: object) => undefined);
  const lifecycle = { quit: () => void (state.asked += 1) };
  return { life, state, show, host: { windows, lifecycle, notifications: { show } as object } as Host };
}

test("a start that comes while the window still saves its last work waits, and is not sent away", async () => {
  let saved = () => {};
  // Saving stays pending until the test calls saved, which holds the window between open and
  // closed.
  const page = { settle: () => new Promise<void>((resolve) => (saved = resolve)) };
  const windows = createHeadlessWindows({ pages: () => [page] } as never, () => undefined);
  const { life } = createTestLife();
  const mainWindow = createMainWindow({ host: { windows } as Host, life, log: () => undefined });
  expect(mainWindow.claim()).toBe(true);
  mainWindow.get()!.close();
  expect(mainWindow.claim()).toBe(false);
  saved();
  await expect.poll(mainWindow.get).toBeUndefined();
  expect(mainWindow.claim()).toBe(true);
});

test.each([
  ["linux", true, "asks whether to quit", 1, 0],
  ["darwin", true, "is only hidden", 0, 1],
  ["darwin", false, "asks whether to quit", 1, 0],
])(
  "on %s (with a tray: %s) a window whose film is still being made %s",
  (platform, tray, _, asked, hidden) => {
    let films = 1;
    const { life, host, state } = createTestLife({ films: () => films, tray });
    const mainWindow = createMainWindow({ host, life, log: () => undefined, platform });
    mainWindow.show();
    const hide = vi.spyOn(mainWindow.get()!, "hide");
    mainWindow.get()!.close();
    expect([state.asked, hide.mock.calls.length, mainWindow.get()?.closed]).toEqual([asked, hidden, false]);
    state.stays("work");
    // Without a tray, staying for work hides the window now. With one, the count remains what the
    // close left: 0 on linux, 1 on darwin.
    expect(hide).toHaveBeenCalledTimes(tray ? hidden : 1);
    films = 0;
    mainWindow.get()!.close();
    expect([state.asked, mainWindow.get()?.closed]).toEqual([asked, true]);
  },
);

test("a window whose canvas could not be saved stays until its user gives the edits up", async () => {
  const { life, host } = createTestLife();
  const answers = [true, false];
  // Replaced before show, because opening the window hands over the function that life holds at
  // that moment.
  life.keepsEdits = async () => answers.shift()!;
  const mainWindow = createMainWindow({ host, life, log: () => undefined });
  mainWindow.show();
  mainWindow.get()!.close();
  await expect.poll(() => answers.length).toBe(1);
  await expect.poll(() => mainWindow.get()?.closed).toBe(false);
  mainWindow.get()!.close();
  await expect.poll(mainWindow.get).toBeUndefined();
});

test("on a Mac the hint at closing tells of no tray and no double click", () => {
  const { life, host, show } = createTestLife({ tray: true });
  const mainWindow = createMainWindow({ host, life, log: () => undefined, platform: "darwin" });
  mainWindow.hideWhile(() => true);
  mainWindow.show();
  mainWindow.get()!.close();
  const [[hint]] = show.mock.calls;
  // A 菜单栏 must occur after which neither 托盘 nor 双击 follows. The JSON text is a single line, so the
  // dot reaches to its end.
  expect(JSON.stringify(hint)).toMatch(/菜单栏(?!.*(?:托盘|双击))/);
});

test.each([
  [true, 0, 1],
  [false, 1, 0],
])(
  "while tasks need the program (with a tray: %s) its own button can end it",
  async (tray, asked, notices) => {
    const { life, host, state, show } = createTestLife({ tray });
    const mainWindow = createMainWindow({ host, life, log: () => undefined });
    mainWindow.hideWhile(() => true);
    mainWindow.show();
    const hide = vi.spyOn(mainWindow.get()!, "hide");
    mainWindow.get()!.close();
    // Closing hides the window in both rows without asking; the notice appears only where a tray
    // exists.
    expect([state.asked, hide.mock.calls.length, show.mock.calls.length]).toEqual([0, 1, notices]);

    let press = async (_action: string, _page: object): Promise<unknown> => undefined;
    // The fake handle stores the registered answer in press, so that the test can push the button
    // itself.
    answerWindowActions(
      { handle: (_: string, answer: typeof press) => (press = answer) } as never,
      host,
      mainWindow,
    );
    await press("close", { origin: "main" });
    // Who stays to save a canvas needs its window.
    state.stays("edits");
    expect([state.asked, mainWindow.get()?.closed]).toEqual([asked, false]);
    // With a tray the button closes the window, which hides it a second time. Without one it
    // quits, and staying for edits must not hide the window, so the count stays 1.
    expect(hide).toHaveBeenCalledTimes(tray ? 2 : 1);
  },
);
