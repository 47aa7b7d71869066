/*
 * Connects the pages' schedule channels to the scheduler. Most handlers pass the request on, while
 * reads are wrapped as successful results. Times written in words go first to fixed rules, then to
 * a language model, and what is found passes through the same preview as a cron expression, so
 * both are normalized and checked alike. Failures come back as an error text and not as an
 * exception where the handler here checks them itself.
 */
import { channels as table } from "../../common/channels";
import { inCamelCase, outermostObject, textIn } from "../../common/lenient-json";
import { HIDDEN_SECRET, MODES, type ScheduleSpec, scheduleLabel } from "../../common/records/schedules";
import { asText, fieldsOf, trimmedText } from "../../common/values";
import type { MainChannels, Page } from "../channels";
import { sendWebhook } from "../shell/webhook";
import type { Scheduler } from "./scheduler";
import { checkSchedule, comingRuns, normalizeSchedule } from "./times";
import { scheduleFromWords } from "./words";

const refuse = (error: string) => ({ ok: false as const, error });
const give = <Data>(data: Data) => ({ ok: true as const, data });

/**
 * The error is looked for after normalizing, so the check, the label and the coming runs all speak
 * of the same completed schedule.
 */
function preview(given: Partial<ScheduleSpec> | undefined) {
  const schedule = normalizeSchedule(given);
  const error = checkSchedule(schedule, Date.now());
  if (error) return refuse(error);
  const times = comingRuns(schedule, Date.now());
  return give({ schedule, label: scheduleLabel(schedule), times });
}

const READ_WORDS = `把用户说的时间换成一个 JSON 对象，只输出这个对象。字段：
mode（${MODES.join("、")} 之一）、time（"HH:mm"）、weekdays（0 是周日）、
dayOfMonth、intervalMinutes、runAt（带时区的 ISO 时间，仅 once）、cron（仅 cron，每月最后一天写 L）、
missing（用户提到的条件或例外里，这些字段表达不了的原话，没有就是 ""）。
“晚上不要”“周末除外”这样的条件不能丢：用 cron 表达；说的要做什么不是条件。`;

/** [1, 3], "1,3" or ["周一"]; without any the usual ones would pass for what the user has said. */
const daysIn = (value: unknown) =>
  [...asText(value).matchAll(/(?:周|星期|礼拜)([日一二三四五六天])|[0-7]/g)].map(([digit, name]) =>
    name ? "日一二三四五六天".indexOf(name) % 7 : Number(digit) % 7,
  );

export interface ScheduleChannelOptions {
  scheduler: Scheduler;
  /** Asks a language model. */
  ask(request: { system: string; message: string }): Promise<{ content: string }>;
  /** A page that asks for the tasks listens to them, too. */
  heard(page: Page): void;
}

export function answerSchedules(channels: Pick<MainChannels, "handle">, options: ScheduleChannelOptions) {
  const { scheduler, ask } = options;
  const { schedules } = table;
  const { handle } = channels;

  /** Words that the rules know need no model. */
  async function readWords(
    text: string,
  ): Promise<(Partial<ScheduleSpec> & { missing?: string }) | undefined> {
    const known = scheduleFromWords(text);
    if (known) return known;
    const message = `现在是 ${new Date().toString()}。用户说：${text}`;
    // A failed request counts as an empty answer: no mode is found and the words are refused as
    // not understood.
    const answer = await ask({ system: READ_WORDS, message }).catch(() => undefined);
    const found = fieldsOf(inCamelCase(outermostObject(answer?.content ?? "")));
    // Accepts "Weekly" for "weekly"; a mode outside the list, such as "hourly", leads to a
    // refusal.
    const mode = MODES.find((one) => one === trimmedText(found.mode).toLowerCase());
    const weekdays = daysIn(found.weekdays);
    // "Hourly on working days" as an hourly task would run on all.
    const isNarrower = /daily|monthly|interval/.test(mode ?? "") && weekdays.length % 7 > 0;
    // Five weekdays with an interval leave a remainder of 5 and are refused, while none or all
    // seven restrict nothing. The parsed days replace the model's own form of them.
    return mode && !isNarrower ? { ...found, mode, missing: textIn(found, "missing"), weekdays } : undefined;
  }

  handle(schedules.list, (_, page) => {
    // Registers the page before the snapshot is taken, so no change can fall between the two.
    options.heard(page);
    return give(scheduler.snapshot());
  });
  handle(schedules.create, (input) => scheduler.createTask(input));
  // The id picks the task and is kept out of the patch.
  handle(schedules.update, ({ id, ...patch }) => scheduler.updateTask(id, patch));
  handle(schedules.delete, ({ id }) => scheduler.deleteTask(id));
  handle(schedules.toggle, ({ id, enabled }) => scheduler.toggleTask(id, enabled));
  handle(schedules.runNow, ({ id }) => scheduler.runNow(id));
  handle(schedules.stopRun, ({ id }) => scheduler.stopRun(id));
  handle(schedules.runs, (request) => give(scheduler.runs(request?.id, request?.limit)));
  handle(schedules.previewCron, preview);
  handle(schedules.nlToCron, async ({ text }) => {
    // Limits what can reach the model to 200 characters.
    const words = trimmedText(text).slice(0, 200);
    if (!words) return refuse("请先写下执行时间，例如「每周一早上九点」");
    const found = await readWords(words);
    if (!found) return refuse("没看懂这个时间，请只写什么时候执行，例如「每周一早上九点」");
    // A condition that the fields cannot express is named to the user, since a schedule without it
    // would run at unwanted times.
    return found.missing ? refuse(`「${found.missing}」没法设成执行时间，请换个说法`) : preview(found);
  });
  handle(schedules.testWebhook, async ({ url, type, secret, id }) => {
    const sent = await sendWebhook({
      url,
      type,
      secret: secret === HIDDEN_SECRET ? scheduler.webhookSecret(id) : secret,
      event: {
        taskName: "测试推送",
        status: "test",
        trigger: "test",
        replySummary: "收到这条消息，说明通知已经接通。",
        finishedAt: new Date().toISOString(),
      },
    });
    // Gives the type that the sending settled on, which need not be the one requested.
    return sent.ok ? give({ type: sent.type, status: sent.status }) : refuse(sent.error);
  });
  handle(schedules.getSettings, () => give(scheduler.settings()));
  handle(schedules.updateSettings, (patch) => scheduler.updateSettings(patch));
  handle(schedules.setGlobalPaused, ({ paused }) => scheduler.setGlobalPaused(paused));
}
