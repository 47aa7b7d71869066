/*
 * Checks what becomes of a storyboard already on the canvas when a run reads it: its story is told
 * again in a new table, or the table itself is filmed. A shared helper scripts both sides of the
 * model, the tool call that reads the table and the short answer about what the user wants. The
 * cases then look at the canvas nodes and at the text of the recorded requests.
 */
import { expect, test } from "vitest";
import { openStudio, type Studio } from "../../../tests/support/studio";
import { bringStoryboard } from "./given.fixture";

/** Another film is wanted, and the model first reads a storyboard that tells its story. */
function filmAgain(studio: Studio, id: string, input: Parameters<Studio["run"]>[0]) {
  // Two kinds of question are answered here. The phrase matched is part of the system prompt in
  // given.ts, so rewording it there would hand that question the film answer.
  studio.beforeReading = async () => {
    const isOfTable = studio.readings.at(-1)!.system.includes("这张分镜表");
    studio.reading = isOfTable ? { wants: "given" } : { film: 1, wants: "new" };
  };
  // Held per call of the helper, so a test that runs twice reads the table in each run, and once
  // per run.
  let hasRead = false;
  studio.prompter = ({ system }) => {
    if (hasRead || !system.includes("<skill ")) return undefined;
    hasRead = true;
    return { tool: "canvas_get_node", args: { id } };
  };
  return studio.run(input);
}

test.each([
  ["duanju-poxi", 30, false],
  ["duanju-daihuo", 15, false],
  ["duanju-poxi", 30, true],
])(
  "another version tells the story in its own storyboard, as long as the first: %s, %d s, first one waits %s",
  async (skillId, seconds, stepByStep) => {
    const studio = openStudio();
    const { canvas } = studio;
    await studio.run({ skillId, stepByStep, message: `目标时长：${seconds}秒。产品：保温杯` });
    // A deep copy: with a plain reference, a change made to the first film's nodes in place would
    // show on both sides of the comparison.
    const before = structuredClone(canvas.nodes);
    const [{ id, rows }] = canvas.of("table") as [{ id: string; rows: string[][] }];
    const message = "照第一部的分镜再来一条，卖雨伞，一键直出";
    const { refusals } = await filmAgain(studio, id, { skillId, message });
    expect([refusals, canvas.nodes.slice(0, before.length)]).toEqual([[], before]);
    const [, own] = canvas.of("table");
    expect(own!.rows.at(-1)[0]).toBe(rows.at(-1)![0]);
    expect(JSON.stringify(own!.rows)).toContain("雨伞");
    const clips = canvas.of("video").filter((clip) => !before.some((one) => one.id === clip.id));
    expect(new Set(clips.map(({ storyboard }) => storyboard))).toEqual(new Set([own!.id]));
    const plan = studio.requests.findLast(({ text }) => text.includes('"phase":"plan"'));
    expect(plan!.text).toContain(rows[0]![3]);
  },
);

test("who has a story told again and leaves its topic open gets that story: its writer is offered no other", async () => {
  const studio = openStudio();
  const order = { skillId: "daihuo-shipin", message: "目标时长：30秒。产品：保温杯" };
  await studio.run(order);
  const [{ id }] = studio.canvas.of("table") as [{ id: string }];
  const askQuestion = async ({ header }: { header: string }) => (/Stage 1/.test(header) ? "你定" : null);
  await filmAgain(studio, id, { ...order, message: "照第一部的故事再来一条，卖雨伞", askQuestion });
  const plan = studio.requests.findLast(({ text }) => text.includes('"phase":"plan"'))!.text;
  // The first line ends as retell builds it for a 30 s table, then come the user's answer and the
  // old storyboard as a markdown table.
  expect(plan).toMatch(/同一个故事，30秒\n你定\n\| 镜号/);
});

// The brought table was neither written by canvas_write_table nor drawn from, so isOfOther stays
// false in the second run and no second table appears.
test.each(["duanju-poxi", "duanju-daihuo", "xiju-daihuo"])(
  "a storyboard that its user has brought is filmed by %s when they begin anew before anything was drawn",
  async (skillId) => {
    const studio = openStudio();
    const { card } = await bringStoryboard(studio);
    const order = { skillId, stepByStep: true, message: "产品：吸水巾。照画布上的分镜拍" };
    await filmAgain(studio, card.id, order);
    const last = await filmAgain(studio, card.id, { ...order, message: "照画布上的分镜拍，产品是吸水巾" });
    await studio.resume(last);
    expect(studio.canvas.of("table")).toHaveLength(1);
    expect(studio.canvas.of("image").length).toBeGreaterThan(0);
  },
);
