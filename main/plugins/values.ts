/*
 * Keeps panel values in memory, by shelf and owner, and saves them all to one JSON file. Loading
 * turns the stored records into nested maps; a set or delete marks them dirty and starts a timer,
 * and the flush that follows writes both shelves at once. Call flush before quitting, or the
 * latest changes may stay unsaved.
 */
import { fieldsOf, isRecord, reasonOf } from "../../common/values";
import { previousName, readJson, writeJsonKeepingPrevious } from "../base/json-files";

const SAVE_MS = 250;

/** "nodes" is by plugin and instance, "plugins" by plugin. */
export type Shelf = "nodes" | "plugins";

/** What panels remember. */
export function createPluginValues(file: string, log: (line: string) => void) {
  // The first of the two that yields a record is taken, so the previous copy stands in for a main
  // file that yields none.
  const stored = [file, previousName(file)].map(readJson).find(isRecord) ?? {};
  const mapOf = (value: unknown) => new Map(Object.entries(fieldsOf(value)));
  const load = (shelf: Shelf) =>
    new Map([...mapOf(stored[shelf])].map(([owner, values]) => [owner, mapOf(values)]));
  const shelves = { nodes: load("nodes"), plugins: load("plugins") };
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDirty = false;

  function flush() {
    clearTimeout(timer);
    timer = undefined;
    if (!isDirty) return;
    const plain = (shelf: Shelf) =>
      Object.fromEntries([...shelves[shelf]].map(([owner, values]) => [owner, Object.fromEntries(values)]));
    // The mark is cleared after the write, so a failed save is tried again at the next change or
    // flush.
    try {
      writeJsonKeepingPrevious(file, { nodes: plain("nodes"), plugins: plain("plugins") });
      isDirty = false;
    } catch (error) {
      log(`[plugins] 面板数据没能保存：${reasonOf(error)}`);
    }
  }

  function changed() {
    isDirty = true;
    // A running timer is kept: changes at 0 ms and at 200 ms are both saved at about 250.
    timer ??= setTimeout(flush, SAVE_MS);
    return true;
  }

  return {
    flush,
    of(shelf: Shelf, owner: string) {
      const values = shelves[shelf].get(owner) ?? new Map<string, unknown>();
      return {
        get: (key: string) => values.get(key) ?? null,
        keys: () => [...values.keys()],
        set(key: string, value: unknown) {
          // An undefined value becomes null, since JSON would drop it.
          shelves[shelf].set(owner, values.set(key, value ?? null));
          return changed();
        },
        delete(key: string) {
          values.delete(key);
          return changed();
        },
      };
    },
  };
}

export type PluginValues = ReturnType<typeof createPluginValues>;
