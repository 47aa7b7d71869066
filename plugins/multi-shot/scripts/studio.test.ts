/*
 * Tests the studio with a small fake SDK: which setup wins when stored cameras and early choices
 * compete, and how the agent's camera method treats a list or a single label. Each test builds its
 * own studio and stops it, so that its interval does not go on running.
 */
import { expect, test, vi } from "vitest";
import { agentMethods } from "./agent";
import { defaultSetup, type Setup, togglePreset } from "./cameras";
import { PRESETS } from "./presets";
import { createStudio } from "./studio";

/**
 * Just the storage differs between tests. The cast lets this partial object pass as the full SDK.
 */
function start(storage: object) {
  const sdk = {
    storage,
    config: { get: async () => [], onChange: () => () => {} },
    // warn returns a function because the studio uses its result as a rejection handler.
    warn: () => () => {},
    on: () => () => {},
    track: () => {},
  };
  return createStudio(sdk as never);
}

test.each([
  { when: "before the stored ones are read", isEarly: true, stays: true },
  { when: "not at all", isEarly: false, stays: false },
])("cameras chosen $when", async ({ isEarly, stays }) => {
  const [stored, chosen] = [1, 2].map((at) => togglePreset(defaultSetup(), PRESETS[at]));
  const set = vi.fn(async (_key: string, _setup: Setup) => undefined);
  const studio = start({ get: async () => stored, set });
  // Runs before the stored answer is handled, since promise callbacks wait until the current code
  // has finished.
  if (isEarly) studio.edit(() => chosen);
  await studio.restored;
  studio.stop();
  const { cameras } = stays ? chosen : stored;
  expect(studio.store.get().setup.cameras).toEqual(cameras);
  // An early choice is written once, after the read has been answered; a setup that was merely
  // read back is not written again.
  expect(set.mock.calls.map(([, kept]) => kept.cameras)).toEqual(stays ? [cameras] : []);
});

test("the agent chooses all cameras at once, or switches one", () => {
  const studio = start({ get: async () => undefined, set: async () => undefined });
  studio.stop();
  const set = (label: unknown) => agentMethods(studio)["angle.set"]({ label });
  // Four labels give three cameras, because the short and the long label for the left side name
  // the same preset.
  expect(set(["左侧", "右侧", "背影", "左侧视角"])).toMatchObject({
    selected: ["左侧视角", "右侧视角", "背影"],
  });
  expect(() => set(["特写", "海底"])).toThrow("没有这个机位：海底");
  expect(() => set(["特写", "鸟瞰", "背影", "左侧", "右侧"])).toThrow("一次最多 4 个机位");
  // A single label toggles. Right goes off while left and back remain, which also shows that the
  // two rejected lists above changed nothing.
  expect(set("右侧")).toMatchObject({ selected: ["左侧视角", "背影"] });
  expect(set("特写")).toMatchObject({ current: "特写", selected: ["左侧视角", "背影", "特写"] });
});
