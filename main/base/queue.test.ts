import { expect, test } from "vitest";
import { createQueue } from "./queue";

test("who is stopped while waiting for a long piece of work is not kept by it, and never begins", async () => {
  const inTurn = createQueue();
  const done: string[] = [];
  let finish = () => {};
  const first = new AbortController();
  const long = inTurn(async () => {
    await new Promise<void>((resolve) => (finish = resolve));
    return "published";
  }, first.signal);
  const stop = new AbortController();
  const waiting = inTurn(async () => done.push("stopped"), stop.signal);
  const next = inTurn(async () => done.push("next"));
  await Promise.resolve();
  // What has begun may be past its last moment to stop, and tells itself what came of it.
  first.abort();
  stop.abort();
  await expect(waiting).rejects.toThrow("操作已取消");
  finish();
  expect(await long).toBe("published");
  await next;
  expect(done).toEqual(["next"]);
});
