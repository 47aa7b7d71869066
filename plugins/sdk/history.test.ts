/*
 * Checks the shared history against a stored list in memory that can be made unreadable. The tests
 * cover changes that wait for a readable store and two histories writing to the same one.
 */
import { expect, test } from "vitest";
import { createHistory } from "./history";

type Entry = { id: string; createdAt: number };

function shared(stored: Entry[]) {
  const disk = { stored, isReadable: true };
  const config = {
    // Reads the flag at each call, so a test can switch between failing and working reads while a
    // history is open.
    get: async () => (disk.isReadable ? disk.stored : Promise.reject(new Error("no"))),
    set: async (_: string, value: Entry[]) => void (disk.stored = value),
    onChange: () => () => {},
  };
  const open = () =>
    createHistory<Entry>(
      { config, warn: () => () => {} } as never,
      "key",
      (value) => value as Entry[],
      () => {},
    );
  return { disk, open, ids: () => disk.stored.map(({ id }) => id).join("") };
}

test("nothing is written while the history cannot be read, and what waited is added later", async () => {
  const { disk, open, ids } = shared([{ id: "a", createdAt: 1 }]);
  disk.isReadable = false;
  const history = open();
  // Resolves although the read fails, because the history catches the error and keeps the change
  // for the next attempt.
  await history.add({ id: "b", createdAt: 2 });
  expect(ids()).toBe("a");
  disk.isReadable = true;
  await history.add({ id: "c", createdAt: 3 });
  expect(ids()).toBe("cba");
});

test("two panels keep each other's entries, up to the thirty newest", async () => {
  const { disk, open, ids } = shared(
    Array.from({ length: 29 }, (_, index) => ({ id: ".", createdAt: index })),
  );
  const [one, other] = [open(), open()];
  await one.add({ id: "a", createdAt: 100 });
  await other.add({ id: "b", createdAt: 101 });
  // 29 stored entries and two new ones make 31, so the oldest is cut. The change stub never calls
  // back: the second history knows of "a" only by reading before it writes.
  expect([ids().slice(0, 3), disk.stored.length]).toEqual(["ba.", 30]);
});
