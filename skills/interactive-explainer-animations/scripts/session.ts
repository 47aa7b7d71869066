// How long an outside coding agent worked on a figure and what it spent, read from the transcripts of its host.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

const SKILL_ID = "interactive-explainer-animations";
/** A longer pause counts as this much work. */
export const IDLE_CAP = 600_000;

export interface Measure {
  minutes: number;
  tokens: number;
  from: string;
  to: string;
}

/** Null for no input, undefined for one that is no duration. */
export function parseMinutes(input: unknown): number | null | undefined {
  const text = String(input ?? "")
    .trim()
    .toLowerCase();
  if (!text) return null;
  // A bare number is minutes, so "0" gives 0 here, while "0m" ends as undefined below.
  if (/^\d+$/.test(text)) return Number(text);
  // Both parts are optional: "1,5 h" gives 90 and "1h 20m" gives 80. Text that doesn't match
  // leaves both at 0, which becomes undefined.
  const [, hours = "0", minutes = "0"] =
    text.match(/^(?:(\d+(?:[.,]\d+)?)\s*(?:h|hrs?|hours?))?\s*(?:(\d+)\s*(?:m|mins?|minutes?))?$/) ?? [];
  return Math.round(Number(hours.replace(",", ".")) * 60 + Number(minutes)) || undefined;
}

/** Null for no input, undefined for one that is no count. */
export function parseTokens(input: unknown): number | null | undefined {
  const text = String(input ?? "")
    .toLowerCase()
    .replace(/[\s,_]/g, "")
    .replace(/tokens?$/, "");
  if (!text) return null;
  const [, digits, unit] = text.match(/^(\d+(?:\.\d+)?)([km]?)$/) ?? [];
  // Without a match digits is undefined and count is NaN, which fails both comparisons below.
  // "1.2M tokens" arrives as 1.2m and gives 1200000.
  const count = Math.round(Number(digits) * (unit === "k" ? 1e3 : unit === "m" ? 1e6 : 1));
  return count >= 1 && count <= 1e10 ? count : undefined;
}

/** The session's own transcript, then those of its sub-agents. */
export function sessionFiles(
  id: string | undefined,
  root = join(homedir(), ".claude", "projects"),
): string[] {
  // The id becomes part of a path, so only hex digits and hyphens pass.
  if (!id || !/^[\da-f-]{8,64}$/i.test(id) || !existsSync(root)) return [];
  const folder = readdirSync(root)
    .map((project) => join(root, project, id))
    .find((path) => existsSync(`${path}.jsonl`));
  if (!folder) return [];
  const sides = existsSync(folder) ? readdirSync(folder, { recursive: true, encoding: "utf8" }) : [];
  return [
    `${folder}.jsonl`,
    ...sides.filter((name) => name.endsWith(".jsonl")).map((name) => join(folder, name)),
  ];
}

interface Entry {
  timestamp: string;
  /** The squashed text of an ask; empty for anything else. */
  ask: string;
  /** A streamed answer is written several times under one key. */
  key: string;
  spent: number;
}

/**
 * Anything but an object becomes an empty one, so fields of a malformed line read as undefined
 * instead of throwing.
 */
const fieldsOf = (value: unknown) =>
  (typeof value === "object" && value ? value : {}) as Record<string, unknown>;
const squashed = (text: string) => text.toLowerCase().replace(/\s+/g, " ").trim();

function textOf(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === "string" ? content : "";
  return content
    .map(fieldsOf)
    .filter(({ type }) => type === "text")
    .map(({ text }) => text)
    .join("\n");
}

/**
 * Returns a list so that flatMap drops lines that are empty, broken or without a timestamp.
 */
function entryOf(line: string): Entry[] {
  let fields: Record<string, unknown>;
  try {
    fields = fieldsOf(JSON.parse(line));
  } catch {
    return [];
  }
  const { timestamp, type, isSidechain, sessionId, agentId, uuid } = fields;
  if (typeof timestamp !== "string") return [];
  const { content, usage, id } = fieldsOf(fields.message);
  const counts = ["input_tokens", "cache_creation_input_tokens", "output_tokens"].map(
    (name) => Number(fieldsOf(usage)[name]) || 0,
  );
  return [
    {
      timestamp,
      ask: type === "user" && !isSidechain ? squashed(textOf(content)) : "",
      key: [sessionId, agentId, id ?? uuid].join(":"),
      spent: type === "assistant" ? counts.reduce((sum, count) => sum + count) : 0,
    },
  ];
}

/** From the ask that began the figure up to the one that published it. */
export function measure(files: readonly string[], { prompt = "" } = {}): Measure | null {
  const [main = [], ...sides] = files.map((file) => readFileSync(file, "utf8").split("\n").flatMap(entryOf));
  // Timestamps are compared as text, which is time order as long as they share one ISO format and
  // zone.
  main.sort((a, b) => Number(a.timestamp > b.timestamp) - Number(a.timestamp < b.timestamp));
  // Every string includes the empty one, so without a prompt this must find nothing, or the first
  // entry would pass for the ask.
  const asking = (words: string) => (words ? main.find(({ ask }) => ask.includes(words)) : undefined);
  // The start is the first ask with the opening 48 characters of the prompt, else the first that
  // names the skill, else the first entry. Prompt and asks are both squashed, so case and line
  // breaks don't matter.
  const from = (asking(squashed(prompt).slice(0, 48)) ?? asking(SKILL_ID) ?? main[0])?.timestamp;
  if (!from) return null;
  const end = main.find(
    ({ timestamp, ask }) =>
      timestamp > from && /\bpublish\b/.test(ask) && /\b(?:community|gallery)\b/.test(ask),
  )?.timestamp;
  // The starting entry counts and the publishing ask doesn't. Sub-agents' entries are cut to the
  // same span.
  const window = [main, ...sides]
    .flat()
    .filter(({ timestamp }) => timestamp >= from && (!end || timestamp < end));

  const answers = new Map<string, number>();
  // Repeated writes of one answer count once, by their largest: 10, 40 and 90 under one key add 90
  // and not 140.
  for (const { key, spent } of window) answers.set(key, Math.max(spent, answers.get(key) ?? 0));
  const tokens = [...answers.values()].reduce((sum, spent) => sum + spent, 0);
  if (!tokens) return null;

  const times = window
    .map(({ timestamp }) => Date.parse(timestamp))
    .filter(Number.isFinite)
    .sort((a, b) => a - b);
  // times[i] is the entry before time, because slice dropped the first. Pauses of 2 and 30 minutes
  // count as 2 + 10 = 12.
  const active = times.slice(1).reduce((sum, time, i) => sum + Math.min(time - times[i], IDLE_CAP), 0);
  const to = end ?? (times.length ? new Date(times[times.length - 1]).toISOString() : from);
  return { minutes: Math.max(1, Math.round(active / 60_000)), tokens, from, to };
}

export function fromThisSession({
  prompt,
  env = process.env,
  root,
}: {
  prompt?: string;
  env?: NodeJS.ProcessEnv;
  root?: string;
} = {}): Measure | null {
  return measure(sessionFiles(env.CLAUDE_CODE_SESSION_ID, root), { prompt });
}

export function describe({ minutes, tokens }: Pick<Measure, "minutes" | "tokens">): string {
  // 95 gives "1 h 35 min" and 120 gives "2 h".
  const time =
    minutes < 60
      ? `${minutes} min`
      : `${Math.floor(minutes / 60)} h${minutes % 60 ? ` ${minutes % 60} min` : ""}`;
  const count =
    tokens >= 1e6
      ? `${Math.round(tokens / 1e5) / 10}M`
      : tokens >= 1e3
        ? `${Math.round(tokens / 1e3)}k`
        : tokens;
  return `about ${time} and ${count} tokens`;
}
