/*
 * Gives inReadingOrder cards at chosen positions and joins the names of what comes back, which
 * must spell the expected string. The first table holds plain cards, which are read by rows alone;
 * the second holds pictures that belong to strips, so that reading by columns comes in as well. No
 * card has an id, so all get the same place in the last sort, which is stable and leaves the order
 * as it was.
 */
import { expect, test } from "vitest";
import { inReadingOrder } from "./reading-order";

const card = (name: string, x: number, y: number, width = 320, height = 180) => ({
  name,
  x,
  y,
  width,
  height,
});

// One neighbour in the row is enough to join it. In the rising row, card 1 (160 to 340) shares
// only 20 with card 3, but 100 of 180 with card 2.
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

const frame = (name: string, x: number, y: number, stripKey = "Clip01") => ({
  ...card(name, x, y),
  type: "image",
  stripKey,
});

// By rows alone, the first case would read 162345. Card 6 counts as a second column though it
// stands alone, because its top is level with that of the stacked one.
test.each([
  [
    "a strip with a new column",
    ["1", "2", "3", "4", "5"].map((name, at) => frame(name, 0, at * 208)).concat(frame("6", 360, 0)),
    "123456",
  ],
  [
    "the strips of two shots, and what stands beside them",
    [
      frame("1", 0, 0),
      frame("2", 0, 208),
      frame("3", 360, 0, "Clip02"),
      frame("4", 360, 208, "Clip02"),
      { ...card("5", 720, 0), type: "text", stripKey: "" },
    ],
    "12345",
  ],
  [
    "a strip whose pictures the user has laid in rows",
    [frame("1", 0, 0), frame("2", 360, 0), frame("3", 0, 208), frame("4", 360, 208)],
    "1234",
  ],
  [
    "a strip laid in rows, of which the lower one was moved up",
    [frame("3", 0, 208), frame("4", 360, 208), frame("1", 0, 0), frame("2", 360, 0)],
    "1234",
  ],
  [
    "a strip whose full columns have changed places",
    ["6", "7", "8", "9", "1", "2", "3", "4", "5"].map((name, at) =>
      frame(name, at < 4 ? 360 : 0, (at < 4 ? at : at - 4) * 208),
    ),
    "123456789",
  ],
  [
    "a shot whose first picture has only its name",
    [
      { ...frame("1", 0, 0, ""), title: "Clip01_KF1" },
      frame("2", 0, 208),
      frame("3", 360, 0, "Clip02"),
      frame("4", 360, 208, "Clip02"),
    ],
    "1234",
  ],
  [
    "a strip of which one was dragged away",
    [frame("1", 0, 0), frame("3", 700, 900), frame("2", 0, 208)],
    "123",
  ],
])("%s is read in its order", (_, cards, order) => {
  const names = inReadingOrder<ReturnType<typeof frame>>(cards).map(({ name }) => name);
  expect(names.join("")).toBe(order);
});
