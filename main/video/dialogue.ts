import { isRecord, trimmedText } from "../../common/values";

/** Which parts of a film let which of its people be heard. */

export interface Line {
  start: number;
  end: number;
  text: string;
}

export interface VoiceSpan extends Line {
  label: string;
}

interface Role {
  label: string;
  /** A line that only this person says. */
  hint: string;
  /** Where they speak, when the caller knows it. */
  span?: { start: number; end: number };
}

const MAX_VOICES = 3;
/** Two lines that are closer are one. */
const MAX_GAP = 0.6;
const SHORTEST_LINE = 0.25;
/** How much of a hint must be in a line that stands for it. */
const ALIKE = 0.35;

export interface VoiceLimits {
  padSec?: number;
  minClipSec?: number;
  /** Speech models take no more of all voices together. */
  maxTotalSec?: number;
}

const limitsOf = ({ padSec = 0.06, minClipSec = 0.6, maxTotalSec = 0 }: VoiceLimits) => ({
  margin: Math.max(0, Number(padSec) || 0),
  shortest: Math.max(0, Number(minClipSec) || 0),
  budget: maxTotalSec > 0 ? maxTotalSec : 15,
});

function roleOf(given: unknown, index: number): Role {
  const usual = `角色${index + 1}`;
  if (!isRecord(given)) return { label: trimmedText(typeof given === "string" && given) || usual, hint: "" };
  const start = Number(given.start ?? given.start_sec);
  const end = Number(given.end ?? given.end_sec);
  return {
    label: trimmedText(given.name) || trimmedText(given.label) || usual,
    hint: trimmedText(given.lineHint ?? given.line ?? given.match ?? given.text),
    ...(end > start && { span: { start, end } }),
  };
}

/** Joins the closest lines until there is one for each role. */
function merged(lines: Line[], count: number): Line[] {
  const list = [...lines];
  while (list.length > count) {
    const gaps = list.slice(1).map((line, index) => Math.max(0, line.start - list[index].end));
    const least = Math.min(...gaps);
    if (least > MAX_GAP) break;
    const at = gaps.indexOf(least);
    const [one, other] = list.slice(at, at + 2);
    const text = [one.text, other.text].filter(Boolean).join(" ");
    list.splice(at, 2, { start: one.start, end: other.end, text });
  }
  return list;
}

const plain = (text: string) => text.replace(/[\s\p{P}]+/gu, "").toLowerCase();

function lineFor(hint: string, lines: Line[]): Line | undefined {
  const wanted = plain(hint);
  if (!wanted) return undefined;
  const holding = lines.findLast(({ text }) => plain(text).includes(wanted));
  if (holding) return holding;
  const alike = lines.map((line) => {
    const said = plain(line.text);
    if (said && wanted.includes(said)) return 1 + said.length;
    const shared = [...new Set(wanted)].filter((sign) => said.includes(sign)).length;
    return shared / Math.max(1, Math.min(said.length, wanted.length));
  });
  const best = Math.max(...alike);
  return best >= ALIKE ? lines[alike.indexOf(best)] : undefined;
}

/** Room to breathe around each line: at most to the middle of the pause before the next, which takes half of the rest. */
function widened(spans: VoiceSpan[], duration: number, margin: number): VoiceSpan[] {
  const order = [...spans].sort((one, other) => one.start - other.start);
  const wide = new Map<VoiceSpan, VoiceSpan>();
  let before: number | undefined;
  for (const [place, span] of order.entries()) {
    const after = order[place + 1];
    const first = before === undefined ? 0 : Math.min(span.start, (before + span.start) / 2);
    const last = after ? Math.max(span.end, (span.end + after.start) / 2) : duration || span.end + margin;
    const start = Math.max(first, span.start - margin);
    before = Math.min(last, span.end + margin);
    wide.set(span, { ...span, start, end: before });
  }
  return spans.map((span) => wide.get(span) ?? span);
}

/** Shortens the longest ones at their end until all fit. */
export function withinBudget(spans: VoiceSpan[], limits: VoiceLimits = {}): VoiceSpan[] {
  const { shortest, budget } = limitsOf(limits);
  const list = spans.map((span) => ({ ...span }));
  const length = ({ start, end }: VoiceSpan) => end - start;
  for (;;) {
    const excess = list.reduce((sum, span) => sum + length(span), 0) - budget;
    const longest = list.reduce((one, other) => (length(other) > length(one) ? other : one), list[0]);
    if (!(excess > 0.01) || length(longest) <= shortest + 0.1) return list;
    longest.end -= Math.min(excess, length(longest) - shortest);
  }
}

/** One part of the film for each role, or the first voices when nobody is asked for. */
export function pickVoices(
  transcript: Line[],
  given: unknown,
  duration: number,
  limits: VoiceLimits = {},
): VoiceSpan[] {
  const { margin, shortest } = limitsOf(limits);
  const roles = (Array.isArray(given) ? given : []).slice(0, MAX_VOICES).map(roleOf);
  const lines = transcript.filter(({ start, end }) => end - start >= SHORTEST_LINE);
  if (roles.length === 0) {
    const voices = lines.filter(({ start, end }) => end - start >= shortest).slice(0, MAX_VOICES);
    return withinBudget(
      widened(
        voices.map((line, index) => ({ ...line, label: `角色${index + 1}` })),
        duration,
        margin,
      ),
      limits,
    );
  }
  const usable = roles.some(({ hint }) => hint) ? lines : merged(lines, roles.length);
  const taken = new Set<Line>();
  const known: VoiceSpan[] = [];
  const heard: VoiceSpan[] = [];
  const picked = roles.flatMap(({ label, hint, span }) => {
    if (span) {
      known.push({ label, text: hint, ...span });
      return known.slice(-1);
    }
    const free = usable.filter((line) => !taken.has(line));
    const line = lineFor(hint, free) ?? free[0];
    if (!line) return [];
    taken.add(line);
    heard.push({ label, text: line.text || hint, start: line.start, end: line.end });
    return heard.slice(-1);
  });
  const wide = new Map(widened(heard, duration, margin).map((span, index) => [heard[index], span]));
  return withinBudget(
    picked.map((span) => wide.get(span) ?? span),
    limits,
  );
}
