// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { openPageStudio } from "../../../tests/support/page-studio";

const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：保温杯" };

// wordsFor gets the clip's prompt from before and after the table was rewritten; the last value
// says whether the order is to count as old.
test.each<[string, (before: string, now: string) => string, boolean]>([
  ["in new words is not old", (_, now) => now.replace("[Shot 1]", "[Shot 1] A photo album lands."), false],
  ["in the words of its card is", (_, now) => now.replace(/@<ref:.*?>/, "@图1"), true],
  ["in those that its card had before is, too", (before) => before, true],
])("a clip that is ordered after its storyboard has changed, %s", async (_, wordsFor, isOld) => {
  const { studio, question } = await openPageStudio();
  await studio.run(POXI);
  const [table] = studio.canvas.of("table");
  const [clip, other] = studio.canvas.of("video");
  await studio.canvas.call("canvas_graph_op", { action: "delete", node_ids: [other!.id] });
  // With a source and the status ready, the clip stands as already filmed.
  Object.assign(clip!, { src: "kelvo-media://media/film.mp4", status: "ready" });
  const before = clip!.prompt;
  // A deep copy, so that the edits below reach the card through canvas_write_table and not by
  // changing its rows directly.
  const { title, columns, rows } = structuredClone({ ...table! });
  rows[0][2] = "85mm单人特写急推，周桂芬把相册摔在桌上，眉峰拧紧";
  rows[0][3] = rows[0][3].replace(/「.*」/, "「这里的账往后都归我来管」");
  const steps = [
    () => ({ tool: "canvas_get_node", args: { id: clip!.id } }),
    () => ({ tool: "canvas_write_table", args: { title, columns, rows } }),
    () => {
      // The clip's prompt is read only when this step is reached, after the table has been
      // written; before was taken as a string earlier and keeps the old words.
      const args = { node_id: clip!.id, prompt: wordsFor(before, clip!.prompt), wait: false };
      return { tool: "submit_video_node", args };
    },
    () => ({ reply: "第一段在重新出片。" }),
  ];
  studio.prompter = () => steps.shift()?.();
  const { refusals, record } = await studio.run({ ...POXI, message: "第一镜改成摔相册，重新出片" });
  expect(refusals).toEqual([]);
  expect([question() !== undefined, record.includes("没有照新分镜更新")]).toEqual([isOld, isOld]);
});
