// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { openPage, press } from "../../../tests/support/page";
import { data, desktop, text } from "./account.fixture";
import { formatCredits, quotaAmount, quotaClockText, quotaRow } from "./quota";
import { quotaUsedFor } from "./usage";

// Restored after each test, so that a failed expectation cannot leave the faked date to the next
// one.
afterEach(() => void vi.useRealTimers());

test("amounts read exactly up to a million", () => {
  // The first sum is really 0.30000000000000004 and has to be rounded. From a million on the unit
  // changes: 1,200,000 / 10,000 is 120万.
  expect([0.1 + 0.2, 999_999, 1_200_000, 3e8].map(formatCredits)).toEqual(["0.3", "999,999", "120万", "3亿"]);
  const calls = quotaRow("tokens")!;
  expect([2000, 1_200_000].map((units) => quotaAmount(calls, units))).toEqual([
    "2,000 次调用",
    "120万次调用",
  ]);
  expect(quotaClockText(598)).toBe("9:58");
});

test("a sum over days has no holes", () => {
  const full = { quotaUsed: { images: 2, videoSeconds: 5, tokens: 1 } };
  // Images add up to 2 + 1. Video is missing on the second day and -1 is no amount, so both quotas
  // drop out instead of showing a partial sum.
  expect(quotaUsedFor([full, { quotaUsed: { images: 1, tokens: -1 } }])).toEqual({ images: 3 });
  expect(quotaUsedFor([full, { quotaUsed: null }])).toBeNull();
  expect(quotaUsedFor([])).toBeNull();
});

test("the dialog shows what is left and what was used, newest day first", async () => {
  // Only Date is faked, so promises and timers run as usual. Month 6 is July.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 6, 20, 12) });
  const day = (date: string, images: number) => ({ date, quotaUsed: { images, videoSeconds: 0, tokens: 0 } });
  // Thirty days back from July 20 begin on June 21, so the 50 of June 1 stay out and the total is
  // 4 + 0 + 3 = 7.
  const days = [day("2026-06-01", 50), day("2026-07-01", 4), day("2026-07-19", 0), day("2026-07-20", 3)];
  const usage = async () => data({ scoped: true, refundedQuota: { images: 1 }, days });
  // These cover a negative rest, shown as 0, a plain quarter, and a total of 0, which has no
  // percentage.
  const quota = {
    images: { left: -3, total: 200 },
    videoSeconds: { left: 50, total: 200 },
    tokens: { left: 7, total: 0 },
  };
  const points = { usage, overview: async () => data({ keyBudget: { quota } }) };
  const replica = await openPage({ desktop: desktop({ points }) });
  await replica.refreshAccountSession();
  await replica.openAccount("no such tab");
  const rows = [...document.querySelectorAll(".quota-row")].map((row) =>
    row.textContent!.replace(/\s+/g, " ").trim(),
  );
  expect(rows).toEqual(["图片 0 张 共 200 张 0.0%", "视频 50 秒 共 200 秒 25.0%", "文本 7 次调用 —"]);
  expect([text("#ovSpendImages"), text("#pointsRefunded")]).toEqual(["7 张", "图片 1 张"]);
  const list = () => [...document.querySelectorAll("#ptsChart li")].map((row) => row.textContent);
  // July 19 used nothing and gets no row.
  expect(list()).toEqual(["2026-07-20图片 3 张", "2026-07-01图片 4 张"]);
  press("[data-range='7']");
  expect(list()).toEqual(["2026-07-20图片 3 张"]);
});
