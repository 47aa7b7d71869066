/*
 * Checks the input driver against a stub page whose `input` only records what it gets. The first
 * test pairs a page that stays covered with one whose `covered` callback uncovers it; the second
 * shows how text is cut into pieces and when a line break turns into a press of Enter.
 */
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

test("no line break is typed alone, which would send a form that nobody was asked about", async () => {
  const typed: string[] = [];
  const input = async ({ text }: { text: string }) => void typed.push(text);
  const checkPress = () => Promise.reject(new Error("没有人在场"));
  const evaluate = async () => false;
  const { type } = createHumanInputDriver({ input, evaluate } as any, { checkPress });
  // Twelve signs fill the first piece, so the breaks after them go with the next one: "\n\n雨\n" is
  // typed as a whole.
  const text = "第一行一共有十二个字整整\n\n雨\n";
  await type(text.replaceAll("\n", "\r\n"));
  for (const end of ["\n", "\r\n"]) await expect(type(end)).rejects.toThrow("没有人在场");
  expect([typed.join(""), typed.filter((piece) => piece.trim() === "")]).toEqual([text, []]);
});
