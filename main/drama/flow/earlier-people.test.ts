/*
 * Runs several films in one simulated studio and checks what the model is told of characters from
 * earlier films. The tests search the recorded requests for the note's heading and compare its
 * entries with the canvas nodes. They also cover the length of a following episode, changes within
 * a single film, and an order whose reading failed at first.
 */
import { expect, test } from "vitest";
import type { Asked } from "../../../practice/chat/asked";
import { dramaAnswer } from "../../../practice/chat/drama";
import { openStudio } from "../../../tests/support/studio";

const order = (skillId: string, product: string) => ({
  skillId,
  message: `目标时长：30秒。产品：${product}`,
});
const FILM = order("duanju-poxi", "旋转拖把");
const NOTE = "以前的片子里的角色";
const allOf = ({ turns }: Asked) => turns.map(({ text }) => text).join("\n");

test("whoever writes the next episode and draws it knows who has played before, also in the film before the last", async () => {
  const studio = openStudio();
  await studio.run(FILM);
  const { nodes } = studio.canvas;
  // Both nodes are held here before the rival's is removed from the canvas, so the test can still
  // name the one whose picture is gone.
  const [lead, rival] = ["角色_1", "角色_2"].map(
    (name) => nodes.find(({ title }) => title.startsWith(name))!,
  );
  nodes.splice(nodes.indexOf(rival!), 1);
  studio.reading = { film: 1, wants: "new" };
  await studio.run(order("duanju-dushi", "保温杯"));
  // The split leaves the closing 》 on the title, which is why the expectation below adds only the
  // opening mark.
  const between = studio.canvas.of("table")[1]!.title.split("《")[1];

  // Marks where the third film's requests begin; those of the first two are left out.
  const { length } = studio.requests;
  const message = "再拍一集，还是《母亲离家》里的人。产品：吸水巾";
  await studio.resume(await studio.run({ ...FILM, message, stepByStep: true }));
  const told = studio.requests.slice(length).filter((asked) => allOf(asked).includes(NOTE));
  const [first, plan, drawing] = [
    told[0]!,
    told.find(({ text }) => text.includes('"phase":"plan"'))!,
    told.find((asked) => allOf(asked).includes("[分步阶段交接]"))!,
  ].map(allOf);
  for (const text of [first, plan, drawing]) {
    // The piece before the first dash is the rest of the heading. The entries run from the latest
    // film back to the one before it.
    const [last = "", before = ""] = text!.split(NOTE)[1]!.split("\n- ").slice(1);
    expect(last).toContain(`《${between}（30 秒）：`);
    expect(before).toContain(`《母亲离家》（30 秒）：${lead!.title}（node_id ${lead!.id}）：28 岁女性`);
    expect(before).toContain(`${rival!.title}（图已经删除，不能引用）`);
  }
  // What its user says is the last word, and the chosen outline comes before those who may not be wanted.
  expect(first!.indexOf(message)).toBeGreaterThan(first!.indexOf(NOTE));
  expect(plan!.indexOf(NOTE)).toBeGreaterThan(plan!.indexOf('"label":"A《'));
});

test("the next episode may be as long as the one before, which no word of its user tells", async () => {
  const studio = openStudio();
  await studio.run({ ...FILM, message: "目标时长：60秒。产品：旋转拖把" });
  studio.reading = { film: 1, wants: "new" };
  // Has the simulated model plan for 60 seconds although the request text holds 30, as a model
  // following the previous episode might. The last row of both tables must then reach 60s.
  studio.prompter = (asked) =>
    dramaAnswer({ ...asked, text: asked.text.replace('"duration":30', '"duration":60') });
  await studio.run({ ...FILM, message: "故事接着往下拍。产品：旋转拖把" });
  expect(studio.canvas.of("table").map(({ rows }) => rows.at(-1)[0])).toEqual(
    Array(2).fill(expect.stringContaining("60s")),
  );
});

// Redrawing a keyframe, whether in step-by-step mode or not, continues the same film, so no
// request may carry the note.
test("a film hears nothing of its own people, whatever its user changes in it", async () => {
  const studio = openStudio();
  await studio.resume(await studio.run({ ...FILM, stepByStep: true }));
  await studio.resume(await studio.run({ message: "请重绘 Clip01_KF2", stepByStep: true }));
  await studio.run({ ...FILM, message: "请重绘 Clip01_KF1" });
  expect(studio.requests.filter((asked) => allOf(asked).includes(NOTE))).toEqual([]);
});

test("an order that nobody had understood hears of them when it is taken up, as their cards show them by now", async () => {
  const studio = openStudio();
  await studio.run(FILM);
  const lead = studio.canvas.nodes.find(({ title }) => title.startsWith("角色_1"))!;
  // Changes the card after its film is done. The expected age of 30 can then come only from the
  // node's present prompt.
  Object.assign(lead, {
    prompt: "30 岁女性林晚，短发，穿黑色西装。",
    src: "kelvo-media://media/by-hand.png",
  });
  // The failed reading leaves the order unprocessed. A working one is set before the resume, and
  // the first request after that must already carry the note.
  studio.reading = new Error("模型繁忙");
  const unread = await studio.run({ ...FILM, message: "再拍一集，还是她们，这回卖榨汁杯" });
  studio.reading = { film: 0, wants: "new" };
  const { length } = studio.requests;
  await studio.resume(unread);
  expect(allOf(studio.requests[length]!)).toContain(
    `${lead.title}（node_id ${lead.id}）：30 岁女性林晚，短发`,
  );
});
