import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";

/** The three quotas of a key: images, seconds of video, text calls. */
export const BUCKETS = ["images", "videoSeconds", "tokens"] as const;
export type Bucket = (typeof BUCKETS)[number];
export type Units = Record<Bucket, number>;

export interface Account {
  uid: string;
  phone: string;
  /** The name of the plan bought last. */
  plan: string | null;
  /** The first key of an account brings the welcome quota. */
  welcomed: boolean;
  createdAt: number;
}

export interface Key {
  id: string;
  uid: string;
  secret: string;
  name: string;
  /** The one key of an account that the desktop program uses is "desktop". */
  kind: "desktop" | "plain";
  left: Units;
  total: Units;
  createdAt: number;
}

/** Something that was paid for and could be given back. */
export interface Bill {
  id: string;
  keyId: string;
  bucket: Bucket;
  units: number;
  credits: number;
  model: string;
  at: number;
  /** "open" until its work is delivered; an open bill without a task is given back at the next start. */
  state: "open" | "settled" | "refunded";
  taskId?: string;
  /** Names the caller's request, so that a repeat is booked once. */
  requestId?: string;
}

export interface ModelUse {
  kind: string;
  credits: number;
  calls: number;
  images: number;
  seconds: number;
}

/** What one key used on one day. */
export interface DayUse {
  calls: number;
  credits: number;
  refundedCredits: number;
  used: Units;
  refunded: Units;
  models: Record<string, ModelUse>;
}

export interface Order {
  id: string;
  /** Guards the payment page. */
  ticket: string;
  uid: string;
  keyId: string;
  planId: string;
  planName: string;
  bucket: Bucket;
  units: number;
  amount: number;
  status: "pending" | "delivered" | "expired";
  createdAt: number;
  expireAt: number;
  deliveredAt: number | null;
}

export interface Task {
  id: string;
  uid: string;
  kind: "video" | "speech";
  billId: string;
  model: string;
  seconds: number | null;
  state: "queued" | "running" | "succeeded" | "failed";
  createdAt: number;
  finishedAt?: number;
  /** The result's name in the files folder. */
  file?: string;
  durationSec?: number;
  format?: string;
  voiceId?: string;
  error?: { code: string; message: string };
  /** The result exists although the task failed. */
  recoverable?: boolean;
}

export interface Voice {
  id: string;
  uid: string;
  name: string;
  durationSec: number;
  file: string;
  createdAt: number;
}

export interface State {
  /** The port of the last start. */
  port: number;
  accounts: Record<string, Account>;
  /** Digest of a session's token → whose it is. */
  sessions: Record<string, { uid: string; expires: number }>;
  keys: Record<string, Key>;
  bills: Record<string, Bill>;
  usage: Record<string, Record<string, DayUse>>;
  orders: Record<string, Order>;
  tasks: Record<string, Task>;
  voices: Record<string, Voice>;
  /** Texts that were spoken, the newest first. */
  lines: { text: string; speed: number }[];
  /** Pictures that were drawn: what they look like and what they were drawn from, the newest first. */
  pictures: { print: string; prompt: string }[];
  /** Paid submissions since the folder was made, by kind. */
  paid: Record<string, number>;
}

const empty = (): State => ({
  port: 0,
  accounts: {},
  sessions: {},
  keys: {},
  bills: {},
  usage: {},
  orders: {},
  tasks: {},
  voices: {},
  lines: [],
  pictures: [],
  paid: {},
});

/** Windows replaces nothing that is open, and virus scanners open every new file for a moment. */
function moveInto(from: string, to: string) {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return renameSync(from, to);
    } catch (refusal) {
      if (process.platform !== "win32" || attempt === 8) throw refusal;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, attempt * 20);
    }
  }
}

export type Store = ReturnType<typeof openStore>;

const DAY = 86_400_000;

/**
 * One record in memory and on disk. Every operation changes `state` and calls `save` before it answers, so what a
 * caller was told is never lost.
 */
export function openStore(dir: string) {
  const stateFile = join(dir, "state.json");
  const files = join(dir, "files");
  mkdirSync(files, { recursive: true });

  function write(file: string, data: string | Uint8Array) {
    const draft = `${file}.${process.pid}.tmp`;
    writeFileSync(draft, data, { mode: 0o600 });
    moveInto(draft, file);
  }

  function load(): State {
    let text: string;
    try {
      text = readFileSync(stateFile, "utf8");
    } catch {
      return empty();
    }
    try {
      return { ...empty(), ...JSON.parse(text) };
    } catch {
      const aside = join(dir, `state.unreadable-${Date.now()}.json`);
      renameSync(stateFile, aside);
      console.error(`[practice] 账本无法读取，已另存为 ${aside}，从空账本开始`);
      return empty();
    }
  }

  const state = load();

  /** Results are fetched soon after they are made; what is older than a week goes. */
  function tidy(now = Date.now()) {
    if (!existsSync(files)) return;
    const kept = new Set(Object.values(state.voices).map((voice) => voice.file));
    for (const name of readdirSync(files)) {
      const file = join(files, name);
      if (!kept.has(name) && now - statSync(file).mtimeMs > 7 * DAY) rmSync(file, { force: true });
    }
    const old = (at: number) => now - at > 30 * DAY;
    for (const task of Object.values(state.tasks)) {
      if (task.finishedAt && old(task.finishedAt)) delete state.tasks[task.id];
    }
    for (const bill of Object.values(state.bills)) {
      if (bill.state !== "open" && old(bill.at)) delete state.bills[bill.id];
    }
    for (const [digest, session] of Object.entries(state.sessions)) {
      if (session.expires < now) delete state.sessions[digest];
    }
  }

  return {
    state,
    save: () => write(stateFile, JSON.stringify(state)),
    tidy,
    /** The path of a result or upload; names never carry a folder. */
    file: (name: string) => join(files, name),
    writeFile: (name: string, data: string | Uint8Array) => write(join(files, name), data),
  };
}
