import { expect, test, vi } from "vitest";
import { createHumanInputDriver } from "./hands";

test("hands do nothing on a covered page, and go on when a user who was called comes back", async () => {
  const input = vi.fn(async () => undefined);
  let isShown = false;
  const options = { isShown: () => isShown };
  const covered = vi.fn(() => {
    expect(input).not.toHaveBeenCalled();
    isShown = true;
    return 60_000;
  });
  await expect(createHumanInputDriver({ input } as any, options).type("雨")).rejects.toThrow("遮挡");
  await createHumanInputDriver({ input } as any, { ...options, covered }).type("雨");
  expect(covered).toHaveBeenCalledTimes(1);
  expect(input).toHaveBeenCalledTimes(1);
});
