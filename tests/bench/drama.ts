/*
 * Times a practice drama in two parts: compiling its clips with a chat reply of fixed delay, then
 * the two audits alone. One guard carries the state throughout. The table and pictures are
 * recorded in it first, the compiler works through it, and the audited clips are read back from
 * it, so the stage has to run before the audits are measured.
 */
import { setTimeout } from "node:timers/promises";
import type { ChatResult } from "../../common/chat";
import { compileAllClipsParallel } from "../../main/drama/clips/compiler";
import { createXijuGuard } from "../../main/drama/guard";
import { auditStoryboardDialogue } from "../../main/drama/storyboard/audit";
import { compileClip } from "../../practice/chat/drama/clips";
import { promptFor } from "../../practice/chat/drama/film";
import { COLUMNS, storyboardOf } from "../../practice/chat/drama/story";
import { type Row, timed, usual } from "./rows";

const CHAT_DELAY = 1000;
const PICTURES = [
  "角色_1_主角林晚",
  "角色_2_周桂芬",
  "场景_2A",
  "产品_1",
  ...[1, 2, 3, 4, 5, 6].map((clip) => `Clip0${clip}_KF1`),
];

/**
 * Runs the work 20 times in a row and lets `usual` reduce the timings to one number, as a single
 * run of work this short says little.
 */
async function usually(work: () => unknown): Promise<number> {
  const times: number[] = [];
  while (times.length < 20) times.push(await timed(work));
  return usual(times);
}

/** The last stage of a drama of 90 seconds beside one chat call, and its audits beside a JSON round trip. */
export async function measureDrama(): Promise<Row[]> {
  const guard = createXijuGuard({ skillId: "duanju-poxi" });
  const rows = storyboardOf(90, "旋转拖把");
  guard.recordToolSuccess(
    "canvas_write_table",
    { title: "分镜剧本", columns: COLUMNS, rows },
    { node_id: "table" },
  );
  for (const title of PICTURES)
    guard.recordToolSuccess(
      "generate_image",
      { title, prompt: promptFor(title, "旋转拖把") },
      { node_id: title },
    );

  const stage = await timed(async () => {
    const report = await compileAllClipsParallel({
      xijuGuard: guard,
      storyboardTable: { rows },
      generatedImages: guard.state.generatedImages,
      model: "practice",
      mirabo: {
        // The reply is made from the first message, so a call without messages would throw here.
        // Calls that overlap share the wait; six in a row would take at least 6000 ms against the
        // 1000 beside them.
        async chatStream({ rawMessages = [] }) {
          await setTimeout(CHAT_DELAY);
          return { content: JSON.stringify(compileClip(String(rawMessages[0].content))) } as ChatResult;
        },
      },
    });
    if (!report.ok) throw new Error(JSON.stringify(report));
  });

  const padding = "Dust drifts through the window light while the two hold still. ".repeat(120);
  // Brings a prompt with "[Shot 2]" in it to 7400 characters: one of 1400 gets 5999 of padding and
  // a newline. The padding holds 63 × 120 = 7560, so it cannot run out. The sum works for prompts
  // of up to 7399.
  const clips = guard.getAuditedVideoClips().map((clip) => ({
    ...clip,
    prompt: clip.prompt.replace("[Shot 2]", `${padding.slice(0, 7399 - clip.prompt.length)}\n[Shot 2]`),
  }));
  // Doubling the rows fills 32 places as long as the storyboard has at least 16.
  const table = { columns: COLUMNS, rows: [...rows, ...rows].slice(0, 32) };
  const audit = () => [
    auditStoryboardDialogue(table, { includeStructure: true }),
    guard.auditVideoPrompt({ clips }),
  ];
  return [
    {
      name: "six clips compiled and audited, beside one chat call",
      value: stage,
      beside: CHAT_DELAY,
      unit: "ms",
    },
    {
      name: "32 shots and six prompts of 7400 characters audited",
      value: await usually(audit),
      beside: await usually(() => JSON.parse(JSON.stringify({ table, clips }))),
      unit: "ms",
    },
  ];
}
