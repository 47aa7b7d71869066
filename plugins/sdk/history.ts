import { newestFirst } from "./store";
import type { ToolSdk } from "./tool-sdk";

const MOST_ENTRIES = 30;

/**
 * The results that all panels of a plugin share. A change is made to what is stored at that moment, and waits for as
 * long as that cannot be read: neither a failed read nor a second panel costs an entry.
 */
export function createHistory<Entry extends { id: string; createdAt: number }>(
  { config, warn }: Pick<ToolSdk, "config" | "warn">,
  key: string,
  parse: (stored: unknown) => Entry[],
  shown: (entries: Entry[]) => void,
) {
  type Change = (entries: Entry[]) => Entry[];
  const unsaved: Change[] = [];
  let known: Entry[] = [];
  let work = Promise.resolve();
  const current = () =>
    newestFirst(unsaved.reduce((entries, change) => change(entries), known)).slice(0, MOST_ENTRIES);

  async function readAndWrite() {
    known = parse(await config.get(key));
    const count = unsaved.length;
    if (count > 0) {
      const entries = current();
      await config.set(key, entries);
      known = entries;
      unsaved.splice(0, count);
    }
    shown(current());
  }
  function sync() {
    work = work.then(readAndWrite).catch(warn(`config(${key}) failed`));
    return work;
  }
  function change(how: Change) {
    unsaved.push(how);
    shown(current());
    return sync();
  }

  void sync();
  return {
    stop: config.onChange(sync),
    add: (entry: Entry) => change((entries) => [entry, ...entries.filter(({ id }) => id !== entry.id)]),
    edit: (id: string, how: (entry: Entry) => Partial<Entry>) =>
      change((entries) => entries.map((entry) => (entry.id === id ? { ...entry, ...how(entry) } : entry))),
    remove: (id: string) => change((entries) => entries.filter((entry) => entry.id !== id)),
  };
}
