/*
 * Keeps checkpoints as JSON files in `agent-runs`, so that a stopped run can be taken up later.
 * `save` turns the run's id into a file name and shortens a record that is too large; `load` and
 * `list` give back those that have a conversation; `drop` removes one and `prune` clears out old
 * ones. Failed writes and removals come back as null or false and do not throw, so a full disk
 * does not end a run.
 */
import { mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { asText, failureOf, fieldsOf, isRecord } from "../../../common/values";
import { readJson, removeUnfinished, writeFileAtomic } from "../../base/json-files";
import { latestMessages } from "./messages";
import type { Checkpoint, RunStore } from "./state";

/**
 * Counted apart for the user's own runs and the unattended ones, so up to 40 files can remain.
 */
const MAX_FILES = 20;
const MAX_AGE_MS = 7 * 86_400_000;
const MAX_BYTES = 2 * 1024 * 1024;
const SHORT_CONVERSATION = 24;

export interface RunStoreOptions {
  /** The folder of all stores; without one nothing is kept. */
  dir: string;
  log?: (line: string) => void;
}

/**
 * Dots, slashes and spaces fall away, so the name cannot lead out of the folder: `../run 1`
 * becomes `run1`. If nothing is left, `fileOf` gives no path, and nothing is read or written.
 */
const fileIdOf = (runId: unknown) =>
  String(runId ?? "")
    .replace(/[^\w-]/g, "")
    .slice(0, 80);

function modifiedAt(file: string): number {
  try {
    return statSync(file).mtimeMs;
  } catch {
    // A file whose time cannot be read counts as the oldest, so `prune` sorts it last and tries to
    // remove it.
    return 0;
  }
}

/** What stopped runs need to go on: one file a run. */
export function createAgentRunStore({ dir, log = console.log }: RunStoreOptions) {
  const base = dir ? join(dir, "agent-runs") : "";
  const fileOf = (id: string) => (base && id ? join(base, `${id}.json`) : "");

  function textOf(record: Checkpoint): string | undefined {
    try {
      const text = JSON.stringify(record);
      // Measured in bytes, not characters: a Chinese character takes three in UTF-8. A record
      // without a list of messages has nothing to shorten and is kept whole.
      if (Buffer.byteLength(text) <= MAX_BYTES || !Array.isArray(record.conversation)) return text;
      const tasks = [record.userGoal, record.message].map(asText);
      // The goal and the message are handed over along with the limit of 24 messages, as the tasks
      // that the shortened conversation is about.
      const conversation = latestMessages(record.conversation, SHORT_CONVERSATION, tasks);
      return JSON.stringify({ ...record, conversation, truncated: true });
    } catch {
      return undefined;
    }
  }

  function load(runId: unknown): Checkpoint | null {
    const path = fileOf(fileIdOf(runId));
    const record = path ? readJson(path) : undefined;
    const usable = isRecord(record) && Array.isArray(record.conversation) && record.conversation.length > 0;
    return usable ? (record as Checkpoint) : null;
  }

  function names(): string[] {
    try {
      return base ? readdirSync(base).filter((name) => name.endsWith(".json")) : [];
    } catch {
      // Before the first `save` the folder does not exist, which means the same as an empty one.
      return [];
    }
  }

  return {
    base,
    load,

    list: () =>
      names()
        .map((name) => load(name.slice(0, -".json".length)))
        .filter((record): record is Checkpoint => record !== null)
        .sort((one, other) => Number(one.updatedAt) - Number(other.updatedAt)),

    save(runId, record) {
      const id = fileIdOf(runId);
      const path = fileOf(id);
      if (!path) return null;
      try {
        mkdirSync(base, { recursive: true });
      } catch (error) {
        log(`[agent-runs] 创建目录失败：${failureOf(error).message}`);
        return null;
      }
      // The cleaned id replaces the run's own, so a record names the file it is in. `updatedAt` is
      // what `list` sorts by, the oldest first.
      const text = textOf({ ...record, runId: id, updatedAt: Date.now() });
      if (text === undefined) return null;
      try {
        writeFileAtomic(path, text);
        return { runId: id, path, bytes: Buffer.byteLength(text) };
      } catch (error) {
        log(`[agent-runs] 写入失败 ${path}：${failureOf(error).message}`);
        return null;
      }
    },

    drop(runId) {
      const path = fileOf(fileIdOf(runId));
      if (!path) return false;
      try {
        rmSync(path);
        return true;
      } catch {
        return false;
      }
    },

    /** For the start, while no run writes. */
    prune(now = Date.now()) {
      const found = names();
      if (found.length === 0) return { removed: 0 };
      removeUnfinished(base);
      // Newest first, because the counting below keeps the first ones it meets.
      const files = found
        .map((name) => ({ path: join(base, name), at: modifiedAt(join(base, name)) }))
        .sort((one, other) => other.at - one.at);
      // An hourly task that fails all weekend must not push out what the user has half done.
      const counts = { own: 0, unattended: 0 };
      let removed = 0;
      files.forEach(({ path, at }) => {
        const kind = fieldsOf(readJson(path)).unattended ? "unattended" : "own";
        counts[kind] += 1;
        // Both limits must hold. The 21st unattended file goes even if it is an hour old, and a
        // single own file goes once it is more than seven days old.
        if (counts[kind] <= MAX_FILES && now - at <= MAX_AGE_MS) return;
        try {
          rmSync(path);
          removed += 1;
        } catch {
          // It only takes up space.
        }
      });
      return { removed };
    },
  } satisfies RunStore & { base: string };
}
