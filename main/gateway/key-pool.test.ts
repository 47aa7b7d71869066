/*
 * Checks how createKeyPool hands out slots when one key is full, when waiters time out or queue,
 * and when concurrency is 0.
 */
import { expect, test } from "vitest";
import { createKeyPool } from "./key-pool";

const createPool = (concurrency: number) =>
  createKeyPool({ keys: () => ["a", "b"], concurrency, slotWaitTimeout: 20 });

test("a slot goes to the next in line, once, and never to one who gave up", async () => {
  const pool = createPool(1);
  const release = await pool.acquireSlot("a");
  expect(pool.orderedKeysForGeneration()).toEqual(["b", "a"]);
  const started: string[] = [];
  const wait = (name: string, limit = 0) => pool.acquireSlot("a", limit).then(() => started.push(name));
  const impatient = wait("impatient", 10);
  const waiting = [wait("first"), wait("second")];
  await expect(impatient).rejects.toMatchObject({ code: "SLOT_TIMEOUT" });
  release();
  // The second call must change nothing: if it lowered the count and woke a waiter again, "second"
  // would start beside "first" under a limit of 1.
  release();
  await waiting[0];
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(started).toEqual(["first"]);
});

test("without a limit nobody waits", async () => {
  const pool = createPool(0);
  await Promise.all(Array.from({ length: 9 }, () => pool.acquireSlot("a")));
});
