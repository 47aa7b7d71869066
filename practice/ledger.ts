import { Refusal } from "./http";
import { newId } from "./ids";
import { type Bill, BUCKETS, type Bucket, type DayUse, type Key, type Store, type Units } from "./store";

const LABELS: Record<Bucket, string> = { images: "图片额度", videoSeconds: "视频额度", tokens: "文本额度" };

export interface Price {
  bucket: Bucket;
  units: number;
  /** The price in credits, as the catalogue quotes it. */
  credits: number;
  model: string;
  kind: "image" | "video" | "speech" | "transcription" | "voice" | "chat" | "prompt" | "link";
  images?: number;
  seconds?: number;
}

export type Ledger = ReturnType<typeof createLedger>;

/** Quotas are debited before the work starts and given back when it fails. */
export function createLedger({ state, save }: Store) {
  const dayOf = (keyId: string, at: number): DayUse => {
    const days = (state.usage[keyId] ??= {});
    return (days[dateText(at)] ??= {
      calls: 0,
      credits: 0,
      refundedCredits: 0,
      used: { images: 0, videoSeconds: 0, tokens: 0 },
      refunded: { images: 0, videoSeconds: 0, tokens: 0 },
      models: {},
    });
  };

  function refund(bill: Bill) {
    if (bill.state === "refunded") return;
    bill.state = "refunded";
    const key = state.keys[bill.keyId];
    if (key) key.left[bill.bucket] += bill.units;
    const day = dayOf(bill.keyId, Date.now());
    day.refunded[bill.bucket] += bill.units;
    day.refundedCredits += bill.credits;
    save();
  }

  return {
    /** `note` runs before the one write, so that a task and its bill reach the disk together. */
    charge(key: Key, price: Price, note?: (bill: Bill) => void): Bill {
      const { bucket, units, credits, model, kind } = price;
      if (key.left[bucket] < units || key.left[bucket] <= 0)
        throw new Refusal(
          402,
          "insufficient_quota",
          `${LABELS[bucket]}不足：需要 ${units}，剩余 ${key.left[bucket]}`,
        );
      key.left[bucket] -= units;
      const at = Date.now();
      const bill: Bill = {
        id: newId("bill"),
        keyId: key.id,
        bucket,
        units,
        credits,
        model,
        at,
        state: "open",
      };
      state.bills[bill.id] = bill;
      state.paid[kind] = (state.paid[kind] ?? 0) + 1;

      const day = dayOf(key.id, at);
      day.calls += 1;
      day.credits += credits;
      day.used[bucket] += units;
      const use = (day.models[model] ??= { kind, credits: 0, calls: 0, images: 0, seconds: 0 });
      use.credits += credits;
      use.calls += 1;
      use.images += price.images ?? 0;
      use.seconds += price.seconds ?? 0;
      note?.(bill);
      save();
      return bill;
    },

    /** The work was delivered: the money is spent. */
    settle(bill: Bill) {
      bill.state = "settled";
      if (!bill.taskId && !bill.requestId) delete state.bills[bill.id];
      save();
    },

    refund,

    /** The program ended in the middle of these; nobody will ever get their results. */
    refundAbandoned() {
      for (const bill of Object.values(state.bills)) {
        if (bill.state === "open" && !bill.taskId && !bill.requestId) refund(bill);
      }
    },

    grant(key: Key, bucket: Bucket, units: number) {
      key.left[bucket] += units;
      key.total[bucket] += units;
    },

    /** Usage of one key or of several, by window, day and model. */
    usage(keyIds: string[], now = Date.now()) {
      const dates = Array.from({ length: 30 }, (_, back) => dateText(now, back)).reverse();
      const dayRecords = (date: string) =>
        keyIds.map((id) => state.usage[id]?.[date]).filter((day) => day !== undefined);
      const today = dates[29];
      const all = [...new Set(keyIds.flatMap((id) => Object.keys(state.usage[id] ?? {})))];
      const sum = (wanted: string[]) => windowOf(wanted.flatMap(dayRecords));
      return {
        windows: {
          today: sum([today]),
          yesterday: sum([dates[28]]),
          week: sum(dates.slice(-7)),
          last30d: sum(dates),
          month: sum(all.filter((date) => date.slice(0, 7) === today.slice(0, 7))),
          all: sum(all),
        },
        days: dates.map((date) => {
          const records = dayRecords(date);
          const { credits, calls, refunded } = windowOf(records);
          return {
            date,
            credits,
            calls,
            refunded,
            quotaUsed: unitsOf(records.map((day) => day.used)),
            refundedQuota: unitsOf(records.map((day) => day.refunded)),
          };
        }),
        models: modelsOf(dates.flatMap(dayRecords)),
        refundedQuota: unitsOf(dates.flatMap(dayRecords).map((day) => day.refunded)),
      };
    },
  };
}

/** The calendar day where the person sits, `back` days before. */
function dateText(at: number, back = 0): string {
  const date = new Date(at);
  date.setDate(date.getDate() - back);
  const two = (value: number) => String(value).padStart(2, "0");
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

const total = (numbers: number[]) => Math.round(numbers.reduce((sum, one) => sum + one, 0) * 100) / 100;

const unitsOf = (list: Units[]) =>
  Object.fromEntries(BUCKETS.map((bucket) => [bucket, total(list.map((units) => units[bucket]))])) as Units;

function windowOf(days: DayUse[]) {
  const uses = days.flatMap((day) => Object.values(day.models));
  return {
    credits: total(days.map((day) => day.credits)),
    calls: total(days.map((day) => day.calls)),
    refunded: total(days.map((day) => day.refundedCredits)),
    images: total(uses.map((use) => use.images)),
    seconds: total(uses.map((use) => use.seconds)),
    tokens: total(days.map((day) => day.used.tokens)),
  };
}

function modelsOf(days: DayUse[]) {
  const models = new Map<
    string,
    { model: string; kind: string; credits: number; calls: number; images: number; seconds: number }
  >();
  for (const [model, use] of days.flatMap((day) => Object.entries(day.models))) {
    const sum = models.get(model) ?? { model, kind: use.kind, credits: 0, calls: 0, images: 0, seconds: 0 };
    sum.credits = total([sum.credits, use.credits]);
    sum.calls += use.calls;
    sum.images += use.images;
    sum.seconds += use.seconds;
    models.set(model, sum);
  }
  return [...models.values()];
}
