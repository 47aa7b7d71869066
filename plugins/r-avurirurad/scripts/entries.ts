/*
 * Describes a generated storyboard and rebuilds the history from stored data whose shape cannot be
 * relied on. Each field is read by its type and falls back on its own, so one bad value does not
 * cost the whole entry. The remaining helpers derive a new entry or pick addresses, and leave the
 * entry they are given unchanged.
 */
import { fieldsOf, isRecord, listOf, recordsOf, textsOf } from "../../../common/values";
import type { GridSetting } from "./grid";

export interface HdSub {
  status: "creating" | "success" | "failed";
  url?: string;
}

/** One generated storyboard. */
export interface Entry {
  id: string;
  createdAt: number;
  prompt: string;
  gridSetting: GridSetting;
  referenceImages: string[];
  status: "creating" | "success";
  imageUrl?: string;
  /** The copies in the plugin's folder. */
  localImageUrl?: string;
  subImageUrls?: string[];
  /** Enlarged frames by their index, and those indexes with the newest first. */
  hdSubs?: Record<number, HdSub>;
  hdOrder?: number[];
}

const text = (value: unknown) => (typeof value === "string" ? value : undefined);
const figure = (value: unknown) => (typeof value === "number" ? value : undefined);

function parseHdSubs(stored: unknown): Entry["hdSubs"] {
  const subs = Object.entries(fieldsOf(stored)).flatMap(([index, sub]) => {
    // Dropped are keys that are not plain indexes, values that are not records, and successes
    // without an address.
    if (!/^\d+$/.test(index) || !isRecord(sub) || (sub.status === "success" && !text(sub.url))) return [];
    // An enlargement stored as "creating" comes back as failed, so it does not seem to be under
    // way for ever. The outer brackets keep the pair whole through flatMap.
    return [[index, { status: sub.status === "success" ? "success" : "failed", url: text(sub.url) }]];
  });
  return subs.length > 0 ? Object.fromEntries(subs) : undefined;
}

/**
 * Numbers stored as strings are not converted: rows "4" gives the default 3.
 */
export function gridSettingOf(stored: unknown): GridSetting {
  const { rows, cols, cell_ratio } = fieldsOf(stored);
  return { rows: figure(rows) ?? 3, cols: figure(cols) ?? 3, cell_ratio: text(cell_ratio) ?? "16:9" };
}

/**
 * Entries without a text id or a grid, and failed ones, are left out; those that remain are all
 * marked "success".
 */
export const parseStoredEntries = (stored: unknown): Entry[] =>
  recordsOf(stored)
    .filter(({ id, gridSetting, status }) => text(id) && gridSetting && status !== "failed")
    .map((one) => ({
      id: String(one.id),
      createdAt: figure(one.createdAt) ?? 0,
      prompt: text(one.prompt) ?? "",
      gridSetting: gridSettingOf(one.gridSetting),
      referenceImages: textsOf(one.referenceImages),
      status: "success",
      imageUrl: text(one.imageUrl),
      localImageUrl: text(one.localImageUrl),
      subImageUrls: Array.isArray(one.subImageUrls) ? textsOf(one.subImageUrls) : undefined,
      hdSubs: parseHdSubs(one.hdSubs),
      hdOrder: one.hdOrder ? listOf(one.hdOrder).flatMap((index) => figure(index) ?? []) : undefined,
    }));

/**
 * Puts the cell first and removes its older place: order [2, 0] with cell 0 becomes [0, 2].
 * Without a stored order the existing indexes are taken as they come.
 */
export const withHdSub = ({ hdSubs, hdOrder, ...entry }: Entry, cell: number, sub: HdSub): Entry => ({
  ...entry,
  hdSubs: { ...hdSubs, [cell]: sub },
  hdOrder: [cell, ...(hdOrder ?? Object.keys(hdSubs ?? {}).map(Number)).filter((other) => other !== cell)],
});

/**
 * Only a complete set counts, nine addresses for 3 × 3; otherwise the caller has to cut the
 * picture again.
 */
export const storedCells = ({ subImageUrls, gridSetting: { rows, cols } }: Entry) =>
  subImageUrls?.length === rows * cols ? subImageUrls : undefined;

export const wholeOf = ({ localImageUrl, imageUrl = "" }: Entry) => localImageUrl ?? imageUrl;
