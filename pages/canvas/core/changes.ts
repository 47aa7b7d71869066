import { type Fields, isRecord } from "../../../common/values";
import { clonePlain } from "./clone";

/**
 * What differs between two states of a plain value, as deep as it can be told: so that taking it back touches nothing
 * that others have changed beside it.
 */
export type Change =
  | { kind: "value"; before: unknown; now: unknown }
  | { kind: "record"; fields: Map<string, Change> }
  | {
      kind: "list";
      made: Map<string, Fields>;
      /** In their order, with their places. */
      gone: { at: number; item: Fields }[];
      changed: Map<string, Change>;
    };

/** The names of both records; mostly they have the same. */
const namesOf = (one: Fields, other: Fields) => [
  ...Object.keys(one),
  ...Object.keys(other).filter((name) => !Object.hasOwn(one, name)),
];

function isSame(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (Array.isArray(one) && Array.isArray(other))
    return one.length === other.length && one.every((item, at) => isSame(item, other[at]));
  if (!isRecord(one) || !isRecord(other)) return false;
  return namesOf(one, other).every((name) => isSame(one[name], other[name]));
}

/** Edges that were made in one moment share their id; their ends tell them apart. */
const keyOf = ({ id, from, to }: Fields) => (from === undefined ? String(id) : `${id} ${from} ${to}`);

/** The items of a list by their keys; nothing when they have none, or share one. */
function itemsOf(value: unknown): Map<string, Fields> | undefined {
  if (!Array.isArray(value)) return undefined;
  const items = new Map<string, Fields>();
  for (const item of value) if (isRecord(item) && item.id) items.set(keyOf(item), item);
  return items.size === value.length ? items : undefined;
}

function recordChange(before: Fields, now: Fields): Change | undefined {
  const fields = new Map<string, Change>();
  for (const name of namesOf(before, now)) {
    const change = changeOf(before[name], now[name]);
    if (change) fields.set(name, change);
  }
  return fields.size > 0 ? { kind: "record", fields } : undefined;
}

function listChange(before: Map<string, Fields>, now: Map<string, Fields>): Change | undefined {
  const made = new Map<string, Fields>();
  const changed = new Map<string, Change>();
  for (const [key, item] of now) {
    const old = before.get(key);
    const change = old && changeOf(old, item);
    if (change) changed.set(key, change);
    if (!old) made.set(key, clonePlain(item));
  }
  const gone = [...before].flatMap(([key, item], at) => (now.has(key) ? [] : { at, item: clonePlain(item) }));
  return made.size + gone.length + changed.size > 0 ? { kind: "list", made, gone, changed } : undefined;
}

/** Whether the items that both lists have stand in the same order. */
function isInOrder(before: Map<string, Fields>, now: Map<string, Fields>): boolean {
  const kept = [...now.keys()].filter((key) => before.has(key));
  return [...before.keys()].filter((key) => now.has(key)).every((key, at) => key === kept[at]);
}

/** What differs; nothing when the values are the same. */
export function changeOf(before: unknown, now: unknown): Change | undefined {
  if (before === now) return undefined;
  if (isRecord(before) && isRecord(now)) return recordChange(before, now);
  const [old, items] = [itemsOf(before), itemsOf(now)];
  if (old && items && isInOrder(old, items)) return listChange(old, items);
  return isSame(before, now)
    ? undefined
    : { kind: "value", before: clonePlain(before), now: clonePlain(now) };
}

/** Whether an item is left alone: one that the change has made and what became of it, or one that it took away. */
type Stays = (item: never, present?: never) => boolean;

/**
 * The value without the change. What has another value by now than the change gave it stays: the later one wins. The
 * given value is left as it is; what the change does not touch is shared with it.
 */
export function takenBack<Value>(change: Change | undefined, value: Value, stays?: Stays): Value;
export function takenBack(change: Change | undefined, value: unknown, stays: Stays = () => false): unknown {
  if (change?.kind === "value") return isSame(value, change.now) ? clonePlain(change.before) : value;
  if (change?.kind === "record" && isRecord(value)) {
    const record = { ...value };
    for (const [name, one] of change.fields) {
      record[name] = takenBack(one, value[name]);
      if (record[name] === undefined) delete record[name];
    }
    return [...change.fields.keys()].every((name) => record[name] === value[name]) ? value : record;
  }
  const items = change?.kind === "list" ? itemsOf(value) : undefined;
  if (change?.kind !== "list" || !items) return value;

  const list: Fields[] = [];
  for (const [key, item] of items) {
    const made = change.made.get(key);
    if (!made || stays(made as never, item as never)) list.push(takenBack(change.changed.get(key), item));
  }
  for (const { at, item } of change.gone) {
    if (!items.has(keyOf(item)) && !stays(item as never)) list.splice(at, 0, clonePlain(item));
  }
  return isSameList(list, value as unknown[]) ? value : list;
}

const isSameList = (one: unknown[], other: unknown[]) =>
  one.length === other.length && one.every((item, at) => item === other[at]);
