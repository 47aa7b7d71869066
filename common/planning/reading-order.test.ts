import { expect, test } from "vitest";
import { inReadingOrder } from "./reading-order";

const card = (name: string, x: number, y: number, width = 320, height = 180) => ({
  name,
  x,
  y,
  width,
  height,
});

test.each([
  ["a row laid by hand", [card("3", 800, 98), card("1", 0, 103), card("2", 400, 100)], "123"],
  ["a row that rises", [card("1", 0, 160), card("2", 400, 80), card("3", 800, 0)], "123"],
  [
    "rows with an upright card",
    [card("4", 380, 510), card("1", 0, 0, 270, 480), card("3", 0, 500), card("2", 380, 0)],
    "1234",
  ],
  [
    "two rows beside an upright card",
    [
      card("1", 0, 0, 270, 480),
      card("5", 800, 240),
      card("4", 400, 236),
      card("3", 800, 0),
      card("2", 400, 4),
    ],
    "12345",
  ],
  ["a pile, in the order in which it lies", [card("1", 0, 0), card("2", 0, 0)], "12"],
])("%s is read as people do", (_, cards, order) => {
  expect(
    inReadingOrder(cards)
      .map(({ name }) => name)
      .join(""),
  ).toBe(order);
});
