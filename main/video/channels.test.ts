/*
 * Drives the registered handlers through a plain map in place of the real message channels, and
 * counts how often the paid operation behind them really runs.
 */
import { expect, test, vi } from "vitest";
import { createPaidAnswers } from "../base/paid-once";
import { registerVideoChannels } from "./channels";
import { createJobs } from "./jobs";

test("what was heard once is paid for once, also for a page that was loaded anew; a failure is asked again", async () => {
  const transcribe = vi.fn(async () => ({ text: "你好" }));
  const handlers = new Map<string, (request: unknown, page: object) => unknown>();
  const handle = (member: any, handler: any) => void handlers.set(member.channel, handler);
  registerVideoChannels({ handle } as any, {
    videoTools: { transcribe } as any,
    videoSplit: {} as any,
    jobs: createJobs(),
    paid: createPaidAnswers(),
    log: () => undefined,
  });
  const ask = (name: string, once?: string) => handlers.get(`kelvo:video:${name}`)!({ url: "a", once }, {});
  const heard = { ok: true, data: { text: "你好" } };

  // Only the first call fails; the ones after it fall back to the usual answer.
  transcribe.mockRejectedValueOnce(new Error("网络断开"));
  expect(await ask("transcribe", "a")).toMatchObject({ ok: false });
  // The page goes while it is listened to.
  const both = [ask("transcribe", "a"), ask("transcribe", "a")];
  expect(await Promise.all(both)).toEqual([heard, heard]);
  expect(await ask("transcribe", "a")).toEqual(heard);
  // The failed ask and the pair that shared one run make two; the later ask with the same key adds
  // none.
  expect(transcribe).toHaveBeenCalledTimes(2);

  ask("forget", "a");
  await ask("transcribe", "a");
  await ask("transcribe");
  // Forgetting the key costs a third call, and an ask without a key a fourth.
  expect(transcribe).toHaveBeenCalledTimes(4);
});
