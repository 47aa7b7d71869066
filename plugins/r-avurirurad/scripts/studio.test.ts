/*
 * Checks what happens to an unfinished story when the panel is closed and opened again, and when
 * the user moves between old boards and a new task. `panels` gives several studios one shared
 * storage object, so that each `open` acts as the next visit. The tests put boards straight into
 * the store's history and call the handlers that the studio registered, in place of a real host.
 */
import { expect, test } from "vitest";
import { DEFAULT_GRID } from "./grid";
import { createStudio } from "./studio";

const BOARD = {
  id: "board",
  createdAt: 1,
  prompt: "已经画过的故事",
  gridSetting: DEFAULT_GRID,
  referenceImages: [],
  status: "success" as const,
};

/** Panels that are opened one after another on what the program stores for them. */
function panels(stored: Record<string, unknown> = {}) {
  // Values are cloned both ways, so a later visit cannot see an object that an earlier one still
  // holds.
  const place = {
    get: async (key: string) => structuredClone(stored[key]),
    set: async (key: string, value: unknown) => void (stored[key] = structuredClone(value)),
    onChange: () => () => {},
  };
  return async function open(connectedPrompt?: string) {
    const hears: Record<string, (payload: object) => void> = {};
    // The model list stays pending, so no model is chosen and nothing is dispatched on `window`.
    const sdk = {
      storage: place,
      config: place,
      models: { list: () => new Promise(() => {}) },
      // A warning counts as a failed test, which brings errors to light that the studio would
      // merely report.
      warn: () => (error: unknown) => expect.fail(String(error)),
      on: (event: string, handler: (payload: object) => void) => {
        hears[event] = handler;
        return () => {};
      },
      emit: async () => undefined,
      track: () => {},
    };
    const studio = createStudio(sdk as never);
    await studio.restored;
    // Injected after the stored story has been read, so the tests have a fixed order: the
    // connected prompt meets a box that is already filled, or an empty one.
    if (connectedPrompt) hears["params:inject"]({ connectedPrompt });
    return { ...studio, hears, get: studio.store.get };
  };
}

test("a story that no board was made of is there again with its layout; one that has its board makes room", async () => {
  // The stored value is a bare string here, without a layout, and has to be accepted as well.
  const open = panels({ "ngrids:story": "从前写下的一段" });
  const first = await open("海边日出");
  expect(first.get().story).toBe("从前写下的一段");

  const grid = { rows: 2, cols: 2, cell_ratio: "9:16" };
  first.store.set({ story: "小猫出门远行", grid });
  first.stop();
  const second = await open("海边日出");
  expect(second.get()).toMatchObject({ story: "小猫出门远行", grid });

  await second.generateStoryboard();
  const [{ id: taskId }] = second.get().creating;
  // An empty address ends the generation without a picture: the entry goes, no board enters the
  // history, and the story stays kept.
  second.hears["generate:result"]({ taskId, done: true, imageUrl: "" });
  second.stop();
  const afterFailure = await open("海边日出");
  expect(afterFailure.get().story).toBe("小猫出门远行");

  // Now a board has this prompt, so the kept story is given up and the connected prompt fills the
  // box on the next visit.
  afterFailure.store.set({ history: [{ ...BOARD, prompt: "小猫出门远行" }] });
  afterFailure.stop();
  const third = await open("海边日出");
  expect(third.get()).toMatchObject({ story: "海边日出", grid: DEFAULT_GRID });

  // Only the connected prompt was in the box, so looking at a board must not cause anything to be
  // kept.
  third.store.set({ history: [BOARD] });
  third.selectEntry(BOARD);
  third.stop();
  const fourth = await open("海边日出");
  expect(fourth.get().story).toBe("海边日出");

  // A draft of the user's own, by contrast, must outlast a look at a board.
  fourth.store.set({ history: [BOARD], story: "还没画的故事" });
  fourth.selectEntry(BOARD);
  fourth.stop();
  expect((await open("海边日出")).get().story).toBe("还没画的故事");
});

test("the way back from an old board leads to what was being written, and from there to an empty form", async () => {
  const { store, get, selectEntry, newTask, generateStoryboard } = await panels()();
  const draft = {
    story: "还没画的故事",
    grid: { rows: 2, cols: 2, cell_ratio: "9:16" },
    references: [{ url: "kelvo-media://media/cat.png" }],
  };
  const empty = { story: "", grid: DEFAULT_GRID, references: [] };
  store.set({ history: [BOARD], ...draft });
  selectEntry(BOARD);
  newTask();
  expect(get()).toMatchObject({ ...draft, activeId: undefined });
  // The draft itself is in the box now and belongs to no board, so the second call empties the
  // form.
  newTask();
  expect(get()).toMatchObject(empty);

  // One that is being made is an old board, too.
  store.set({ story: "正在画的故事" });
  await generateStoryboard();
  newTask();
  expect(get()).toMatchObject(empty);
  store.set(draft);
  selectEntry(get().creating[0]);
  newTask();
  expect(get()).toMatchObject(draft);

  // Once changed, the story no longer equals the board's prompt. It counts as the user's current
  // writing, and a new task clears it.
  selectEntry(BOARD);
  store.set({ story: "改过的旧故事" });
  newTask();
  expect(get()).toMatchObject(empty);
});
