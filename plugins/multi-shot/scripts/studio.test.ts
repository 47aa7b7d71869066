import { expect, test, vi } from "vitest";
import { defaultSetup, type Setup, togglePreset } from "./cameras";
import { PRESETS } from "./presets";
import { createStudio } from "./studio";

test.each([
  { when: "before the stored ones are read", isEarly: true, stays: true },
  { when: "not at all", isEarly: false, stays: false },
])("cameras chosen $when", async ({ isEarly, stays }) => {
  const [stored, chosen] = [1, 2].map((at) => togglePreset(defaultSetup(), PRESETS[at]));
  const set = vi.fn(async (_key: string, _setup: Setup) => undefined);
  const sdk = {
    storage: { get: async () => stored, set },
    config: { get: async () => [], onChange: () => () => {} },
    warn: () => () => {},
    on: () => () => {},
    track: () => {},
  };
  const studio = createStudio(sdk as never);
  if (isEarly) studio.edit(() => chosen);
  await studio.restored;
  studio.stop();
  const { cameras } = stays ? chosen : stored;
  expect(studio.store.get().setup.cameras).toEqual(cameras);
  expect(set.mock.calls.map(([, kept]) => kept.cameras)).toEqual(stays ? [cameras] : []);
});
