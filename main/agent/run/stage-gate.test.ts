/*
 * Plays skills that want their papers read and their user asked before a picture is made, and
 * looks at what is refused and what is paid. One test walks through both refusals in turn; the
 * other takes the ways round them.
 */
import { expect, test } from "vitest";
import { done, paidTool, sentText, startAgent } from "./run.fixture";

const args = { prompt: { type: "string" }, path: { type: "string" } } as const;
const tools = [
  paidTool(async () => done(), { name: "generate_image", args }),
  paidTool(async () => ({ ok: true }), { name: "read_skill_file", sideEffect: "none", args }),
];
const image = { tool: "generate_image", args: { prompt: "主角" } };
const read = { tool: "read_skill_file", args: { path: "references/stage-01.md" } };
const question = { kind: "question", question: "什么风格？", options: [{ label: "写实" }] };
/**
 * Has the words for both rules: the tool's name with `references/`, and `question` with 先问.
 */
const skillPrompt =
  '先用 read_skill_file 读 references/stage-01.md。第 1 步：用 {"kind":"question"} 先问用户风格，确认后再生成。';

test("nothing is made before the skill's papers are read and the user was asked", async () => {
  const { run, requests } = startAgent({ tools });
  const summary = await run(
    [image, read, { ...image, args: { prompt: "主角 2" } }, question, image, { reply: "好了" }],
    {
      message: "做这个技能",
      skillId: "kepu",
      skillPrompt,
      askQuestion: async () => "写实",
    },
  );
  // Request 1 follows the first image and request 3 the second: reading has lifted the first
  // refusal but not the other.
  expect(sentText(requests[1])).toContain("要求先调用 read_skill_file");
  expect(sentText(requests[3])).toContain("要求先通过");
  // Three images were ordered and one was paid for.
  expect(summary).toMatchObject({ stopReason: "reply", credits: 5 });
});

test("who asks for a later step, or goes on with a conversation, is not held up", async () => {
  const history = [{ role: "assistant", content: "已经选好写实风格。" }];
  // The first two messages lift both rules. History or an unattended run lifts only the asking, so
  // those scripts still read first.
  const cases = [
    { script: [image], message: "直接出图" },
    { script: [image], message: "从第 3 步继续" },
    { script: [read, image], message: "继续", history },
    { script: [read, image], message: "做这个技能", unattended: true },
  ];
  for (const { script, ...input } of cases) {
    const summary = await startAgent({ tools }).run([...script, { reply: "好了" }], {
      skillPrompt,
      ...input,
    });
    expect(summary.credits).toBe(5);
  }
});
