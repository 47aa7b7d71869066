import type { PointsOverview, QuotaBucket, QuotaUnits } from "../../../common/channels/account";

const tidy = new Intl.NumberFormat("zh-CN", { maximumFractionDigits: 2 });

/** Amounts, prices and counts. Exact below a million, because people compare them before they pay. */
export function formatCredits(value: number): string {
  const [step, word] = value >= 1e8 ? [1e8, "亿"] : value >= 1e6 ? [1e4, "万"] : [1, ""];
  return `${tidy.format(value / step)}${word}`;
}

export const isAmount = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value) && value >= 0;

export interface QuotaRow {
  key: QuotaBucket;
  name: string;
  label: string;
  unit: string;
  color: string;
  /** The price of one unit, or of as many as make a price that can be read. */
  per: [units: number, text: string];
}

/** The three quotas, in the order in which they are always listed. None can be spent in place of another. */
export const QUOTA_ROWS: readonly QuotaRow[] = [
  {
    key: "images",
    name: "图片",
    label: "图片额度",
    unit: "张",
    color: "var(--quota-images)",
    per: [1, "张"],
  },
  {
    key: "videoSeconds",
    name: "视频",
    label: "视频额度",
    unit: "秒",
    color: "var(--quota-video)",
    per: [1, "秒"],
  },
  {
    key: "tokens",
    name: "文本",
    label: "文本额度",
    unit: "次调用",
    color: "var(--quota-text)",
    per: [1000, "千次"],
  },
];

/** Where the overview shows what was used of each. */
export const SPEND_IDS = { images: "ovSpendImages", videoSeconds: "ovSpendVideo", tokens: "ovSpendTokens" };

export const quotaRow = (bucket: unknown) => QUOTA_ROWS.find((row) => row.key === bucket);

/** An amount with its unit: "300 张", "1,200 次调用", "120万次调用". */
export function quotaAmount({ unit }: QuotaRow, units: number): string {
  const amount = formatCredits(units);
  return unit === "次调用" && /[万亿]$/.test(amount) ? `${amount}${unit}` : `${amount} ${unit}`;
}

/** One line naming every quota that has an amount; empty when none has. */
export const quotaSummary = (units: QuotaUnits | null | undefined): string =>
  QUOTA_ROWS.flatMap((row) => {
    const amount = units?.[row.key];
    return isAmount(amount) ? `${row.name} ${quotaAmount(row, amount)}` : [];
  }).join(" · ");

/** What was really used or given back, without the zeros. */
export const quotaMoved = (units: QuotaUnits | null | undefined): QuotaUnits =>
  Object.fromEntries(Object.entries(units ?? {}).filter(([, amount]) => amount !== 0));

/** Seconds as a clock shows them: 598 is "9:58". */
export const quotaClockText = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;

export type PointsSnapshot = Partial<Omit<PointsOverview, "keyBudget">> & {
  keyBudget: Pick<PointsOverview["keyBudget"], "quota" | "error">;
};

/** Null when the snapshot does not tell. */
export const quotaLeft = (bucket: QuotaBucket, snapshot: PointsSnapshot | null | undefined): number | null =>
  snapshot?.keyBudget?.quota?.[bucket]?.left ?? null;
