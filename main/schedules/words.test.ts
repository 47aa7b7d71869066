/*
 * Holds the reading of spoken schedules, the template filler and the automatic answer to exact
 * results. The present is passed in as a fixed instant, so relative times do not drift between
 * runs. Rows that expect undefined pin the strict side: a phrase with a condition left over must
 * yield no schedule at all.
 */
import { expect, it } from "vitest";
import type { QuestionCard } from "../../common/records/agent";
import { pickFirstRecommendedAnswer } from "./answers";
import { fillTemplate, scheduleFromWords } from "./words";

// 周五到周日 counts its closing Sunday as 7, runs 5, 6, 7 and takes each modulo 7, hence [5, 6, 0].
it.each([
  ["每天早上9点", { mode: "daily", time: "09:00" }],
  ["每周一、三、五 10:30", { mode: "weekly", weekdays: [1, 3, 5], time: "10:30" }],
  ["周一到周五下午三点半", { mode: "weekly", weekdays: [1, 2, 3, 4, 5], time: "15:30" }],
  ["周五到周日晚上八点", { mode: "weekly", weekdays: [5, 6, 0], time: "20:00" }],
  ["每月十五号上午十点", { mode: "monthly", dayOfMonth: 15, time: "10:00" }],
  ["每隔30分钟", { mode: "interval", intervalMinutes: 30 }],
  ["每两个小时", { mode: "interval", intervalMinutes: 120 }],
  ["每隔一个半小时", { mode: "interval", intervalMinutes: 90 }],
  ["半小时后", { mode: "once", runAt: "2026-12-27T08:31:00.000Z" }],
  ["5分钟以后执行一次", { mode: "once", runAt: "2026-12-27T08:06:00.000Z" }],
  ["大后天 8:00", { mode: "once", runAt: new Date(2026, 11, 30, 8).toISOString() }],
  ["每天晚上12点", { mode: "daily", time: "00:00" }],
  ["今晚十二点", { mode: "once", runAt: new Date(2026, 11, 28).toISOString() }],
  ["每天九点十五", { mode: "daily", time: "09:15" }],
  ["每小时跑一次。", { mode: "interval", intervalMinutes: 60 }],
  ["每小时一次，晚上不要", undefined],
  ["每天9点，下雨就算了", undefined],
  ["5分钟后，只在工作日", undefined],
  ["每天早上9点和晚上9点", undefined],
  ["12月31日晚上8点", undefined],
  ["每个月最后一天晚上八点", undefined],
  ["除了周末每天9点", undefined],
  ["下周一早上9点", undefined],
  ["每小时，早上9点到晚上6点", undefined],
  ["每天晚上", undefined],
  ["早上9点，每周一", undefined],
  ["9点，每月1号", undefined],
  ["晚上8点，明天", undefined],
  ["每天9点，周末除外", undefined],
  ["以后再说", undefined],
])("reads %s", (text, schedule) => {
  // The 20 seconds round up to 08:01, so half an hour later is 08:31. 今晚十二点 is hour 24 of the
  // local 27th, which is midnight of the 28th.
  expect(scheduleFromWords(text, new Date("2026-12-27T08:00:20Z"))).toEqual(schedule);
});

it("fills templates in the task's own zone", () => {
  // In Shanghai this is already 07:30 on the 27th, so date and weekday must both come from the
  // zone.
  const at = new Date("2026-12-26T23:30:00Z");
  // Spaces and case drop out of a name before lookup; "constructor" is merely inherited by the
  // table of values, so it stays as written.
  const template = "{{taskName}} {{ date }} {{MM-DD HH:mm}} {{weekday}} {{constructor}}";
  expect(fillTemplate(template, { taskName: "早报", at, timeZone: "Asia/Shanghai" })).toBe(
    "早报 2026-12-27 12-27 07:30 周日 {{constructor}}",
  );
});

const card = (labels: string[], badges: string[] = []): QuestionCard => ({
  header: "选方案",
  question: "哪一个？",
  options: labels.map((label, index) => ({ id: `${index}`, label, description: "", badge: badges[index] })),
  multiple: false,
  allowCustom: true,
});
const free = { targetDuration: 0, aspectRatio: "", audioMode: "" };

// A wish outranks a badge, and a badge outranks order: 30秒 wins over the badged 15秒.
it.each([
  [card(["换一批", "方案甲", "方案乙"]), free, "方案甲"],
  [card(["查看全部", "跳过这一步", "家庭伦理"]), free, "家庭伦理"],
  [card(["方案甲", "方案乙"], ["", "推荐"]), free, "方案乙"],
  [card(["15秒", "30秒", "60秒"], ["推荐"]), { ...free, targetDuration: 30 }, "30秒"],
  [card(["竖屏 9:16", "横屏 16:9"]), { ...free, aspectRatio: "16:9" }, "横屏 16:9"],
])("answers in the user's place: %#", (question, wishes, answer) => {
  expect(pickFirstRecommendedAnswer(question, wishes)).toEqual({ answer });
});
