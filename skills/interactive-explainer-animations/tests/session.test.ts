/*
 * Checks how working time and tokens are read from typed text, put into words and measured from a
 * session's transcripts. The measuring test runs on a small transcript tree written to a temporary
 * folder when the module loads, and removed after the tests.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { describe, fromThisSession, parseMinutes, parseTokens } from "../scripts/session";

test("durations and counts are read as people write them", () => {
  // Null means nothing was typed, undefined that the text was refused. A comma is a decimal mark
  // here, so 1,5h is 90 minutes.
  expect(["1h 30m", "1.5 hours", "1,5h", "90", "0", " ", "1h30", "0 min"].map(parseMinutes)).toEqual([
    90,
    90,
    90,
    90,
    0,
    null,
    undefined,
    undefined,
  ]);
  // In counts a comma or a space groups thousands instead, and zero is refused.
  expect(["120k", "1.5M tokens", "1 234,567", "", "0", "12x", "10001m"].map(parseTokens)).toEqual([
    120_000,
    1_500_000,
    1_234_567,
    null,
    undefined,
    undefined,
    undefined,
  ]);
});

test.each([
  [45, 120_000, "about 45 min and 120k tokens"],
  [120, 2_500_000, "about 2 h and 2.5M tokens"],
  [125, 999, "about 2 h 5 min and 999 tokens"],
])("%i minutes and %i tokens are worded", (minutes, tokens, phrase) => {
  expect(describe({ minutes, tokens })).toBe(phrase);
});

const root = mkdtempSync(join(tmpdir(), "kelvo-transcripts-"));
afterAll(() => rmSync(root, { recursive: true }));

const ID = "abcd-1234";
const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString();
const ask = (minute: number, content: unknown, more = {}) => ({
  type: "user",
  timestamp: at(minute),
  message: { content },
  ...more,
});
const answer = (minute: number, id: string, output_tokens: number, more = {}) => ({
  type: "assistant",
  timestamp: at(minute),
  ...more,
  message: { id, usage: { output_tokens, input_tokens: 1, cache_read_input_tokens: 9000 } },
});

mkdirSync(join(root, "project", ID, "agents"), { recursive: true });
/**
 * Each file ends in half a line of JSON, as when it is read during a write; the reader has to get
 * past it.
 */
const write = (name: string, ...entries: object[]) =>
  writeFileSync(
    join(root, "project", name),
    `${entries.map((entry) => JSON.stringify(entry)).join("\n")}\n{torn`,
  );
// From minute 3 the count is (449 + 1) + (49 + 1) = 500 tokens, the second pair from the agent's
// file: output plus input, without cache reads, and one entry for an id repeated within a file.
// The sidechain's wish to publish does not end the span; the ask at minute 40 does, which leaves
// out the late answer. Of the 37 minutes between, 13 count, since long silences are not counted in
// full.
write(
  `${ID}.jsonl`,
  ask(0, "Use Interactive-Explainer-Animations"),
  answer(1, "early", 4999),
  ask(3, [{ type: "text", text: "Draw  a\nPUMP, please" }]),
  answer(5, "streamed", 449),
  answer(4, "streamed", 99),
  ask(6, "publish to the gallery", { isSidechain: true }),
  ask(40, "Publish it to the community"),
  answer(41, "late", 7000),
);
write(`${ID}/agents/a.jsonl`, answer(31, "streamed", 49, { agentId: "a" }));

test.each([
  [
    "from the ask that holds the prompt",
    ID,
    "draw a pump",
    { minutes: 13, tokens: 500, from: at(3), to: at(40) },
  ],
  [
    "else from the ask that names the skill",
    ID,
    "other",
    { minutes: 16, tokens: 5500, from: at(0), to: at(40) },
  ],
  ["not at all under an id that is a path", `../project/${ID}`, "", null],
])("a session is measured %s", (_, id, prompt, measured) => {
  expect(fromThisSession({ prompt, root, env: { CLAUDE_CODE_SESSION_ID: id } })).toEqual(measured);
});
