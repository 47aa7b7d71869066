import { appendFileSync, mkdirSync, readFileSync, renameSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { type Fields, failureOf, isRecord, reasonOf, recordsOf } from "../../common/values";
import { writeFileAtomic } from "../base/json-files";

const LOG_MAX_BYTES = 2 * 1024 * 1024;
const EVENTS_IN_MEMORY = 200;

type Lists = Record<string, Fields[]>;

/** One record an id, at its first place and with its last content. */
const listsIn = (data: Fields): Lists =>
  Object.fromEntries(
    Object.entries(data).map(([key, list]) => {
      const records = recordsOf(list).filter(({ id }) => typeof id === "string");
      return [key, [...new Map(records.map((record) => [record.id, record])).values()]];
    }),
  );

/**
 * What a deck keeps: the history of its picks, the pool of written cards, and a log. Every use reads the file again and
 * nothing waits in between, so runs that draw at the same time cannot undo each other. Without a file, all is in memory.
 */
export function createDeckFiles(stateFile: string, log: (line: string) => void) {
  const base = stateFile.replace(/\.json$/i, "");
  const [poolFile, logFile] = [".pool.json", ".ideas.log.jsonl"].map((ending) => stateFile && base + ending);
  const memory = { history: {} as Lists, pool: {} as Lists };
  const events: string[] = [];

  function read(file: string, otherwise: Lists): Lists {
    try {
      const data: unknown = file ? JSON.parse(readFileSync(file, "utf8")) : otherwise;
      if (!isRecord(data)) throw new Error("文件内容不是一个对象");
      return listsIn(data);
    } catch (error) {
      if (failureOf(error).code === "ENOENT") return otherwise;
      throw error;
    }
  }

  function write(file: string, lists: Lists) {
    if (!file) return;
    mkdirSync(dirname(file), { recursive: true });
    writeFileAtomic(file, JSON.stringify(lists));
  }

  /** Logs a failure under these words; it is thrown unless there is something to answer in its place. */
  function trying<Result>(words: string, work: () => Result, otherwise?: Result): Result {
    try {
      return work();
    } catch (error) {
      log(`${words}：${reasonOf(error)}`);
      if (otherwise === undefined) throw error;
      return otherwise;
    }
  }

  const loadHistory = () => trying("抽卡记录读取失败", () => read(stateFile, memory.history));
  const loadPool = () =>
    trying("创意池读取失败，按空池处理", () => read(poolFile, poolFile ? {} : memory.pool), {});

  return {
    poolFile,
    logFile,
    logs: () => [...events],
    /** A damaged history is an error, and is never written over. */
    history: (key: string) => loadHistory()[key] ?? [],
    changeHistory(key: string, change: (records: Fields[]) => Fields[]) {
      const history = loadHistory();
      const changed = { ...history, [key]: change(history[key] ?? []) };
      trying("抽卡记录写入失败", () => write(stateFile, changed));
      memory.history = changed;
    },

    /** The pool is only a cache: its failures stop nothing. */
    loadPool,
    savePool(pool: Lists) {
      memory.pool = pool;
      trying("创意池写入失败", () => write(poolFile, pool), null);
    },

    logEvent(event: Fields) {
      const line = JSON.stringify({ t: new Date().toISOString(), ...event });
      if (events.push(line) > EVENTS_IN_MEMORY) events.shift();
      if (!logFile) return;
      const append = () => {
        mkdirSync(dirname(logFile), { recursive: true });
        if ((statSync(logFile, { throwIfNoEntry: false })?.size ?? 0) > LOG_MAX_BYTES)
          renameSync(logFile, `${logFile}.1`);
        appendFileSync(logFile, `${line}\n`);
      };
      trying("写卡日志写入失败", append, null);
    },
  };
}
