import { fieldsOf, listOf } from "../../../common/values";
import type { ToolbarTool } from "./tools";

/** Where the user has put the tools, and which new ones they have opened. Kept in the page's local storage. */
export interface ToolbarLayout {
  schema: 4;
  /** On the bar. */
  pinned: string[];
  /** Behind "更多". */
  more: string[];
  seen: string[];
}
export type Zone = "bar" | "more";

/** Pictures and films have their own. */
const keyOf = (on?: "film") => `kelvo:${on ? "video" : "image"}-toolbar:prefs`;

/** Every tool stands in exactly one place, whatever was stored: tools come and go with the program's versions. */
export function normalizeLayout(stored: unknown, tools: Pick<ToolbarTool, "id" | "place">[]): ToolbarLayout {
  const raw = fieldsOf(stored);
  const layout: ToolbarLayout = { schema: 4, pinned: [], more: [], seen: [] };
  const left = new Set(tools.map(({ id }) => id));
  const seen = new Set(listOf(raw.seen));
  layout.seen = [...left].filter((id) => seen.has(id));
  const put = (ids: unknown[], zone: "pinned" | "more") => {
    for (const id of ids) if (left.delete(id as string)) layout[zone].push(id as string);
  };
  const usual = (place: Zone) => tools.filter((tool) => tool.place === place).map(({ id }) => id);

  const isOlder = raw.schema !== 4 && Array.isArray(raw.pinned);
  if (isOlder) {
    // Layouts of that time held the bar alone.
    const isBeforeThree = raw.schema !== 3;
    if (isBeforeThree && !listOf(raw.pinned).includes("de-ai")) put(["de-ai"], "pinned");
    put(listOf(raw.pinned), "pinned");
    if (isBeforeThree) put(["six-view"], "pinned");
  } else {
    put(listOf(raw.pinned), "pinned");
    put(listOf(raw.more), "more");
    put(usual("bar"), "pinned");
  }
  put(
    tools.map(({ id }) => id),
    "more",
  );
  return layout;
}

/** The layout with a tool at another place, the end of the zone by default; nothing when it stands there already. */
export function movedTool(
  layout: ToolbarLayout,
  id: string,
  zone: Zone,
  index?: number,
): ToolbarLayout | undefined {
  const target = zone === "more" ? "more" : "pinned";
  const next = { ...layout, pinned: [...layout.pinned], more: [...layout.more] };
  const from = next.pinned.includes(id) ? "pinned" : "more";
  const old = next[from].indexOf(id);
  if (old >= 0) next[from].splice(old, 1);
  // The place was pointed at in the row that still held the tool.
  const isLater = from === target && old >= 0 && old < (index ?? 0);
  const place = Math.min(next[target].length, Math.max(0, (index ?? next[target].length) - Number(isLater)));
  if (from === target && place === old) return undefined;
  next[target].splice(place, 0, id);
  return next;
}

export function readLayout(tools: ToolbarTool[], on?: "film"): ToolbarLayout {
  let stored: unknown;
  try {
    stored = JSON.parse(localStorage.getItem(keyOf(on)) ?? "null");
  } catch {
    // The usual layout serves.
  }
  return normalizeLayout(stored, tools);
}

export function storeLayout(layout: ToolbarLayout, on?: "film") {
  try {
    localStorage.setItem(keyOf(on), JSON.stringify(layout));
  } catch {
    // It holds for as long as the page does.
  }
}
