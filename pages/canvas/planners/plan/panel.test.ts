// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { refused, startPlanning } from "../planner.fixture";

// Goes through the whole life of a changed plan: closed, confirmed in vain, then laid. The first
// two must keep the change, and the last must forget it.
test.each(["ref-recreate", "replicate", "split"])(
  "a changed plan of %s is there at the next start, until it is laid",
  async (tool) => {
    const planning = await startPlanning();
    const { canvas, answers, useTool, press, agree, told, modalRoot } = planning;
    const lines = () => [...modalRoot.querySelectorAll("textarea")].map(({ value }) => value);
    // Kept so that the answers can be put back after the failure below.
    const frames = [answers.frame, answers.frames];

    await useTool(tool);
    expect(lines()).toEqual(["", ""]);
    await press("[data-plan-count='1']");
    const [box] = modalRoot.querySelectorAll("textarea");
    box.value = "大家好";
    // Setting a value by script fires no event. It has to bubble, because the panel listens on its
    // body and not on the box.
    box.dispatchEvent(new Event("input", { bubbles: true }));
    canvas.ui.closeModal();

    await useTool(tool);
    expect(lines()).toEqual(["大家好", "", ""]);
    // The build fails after the panel has closed, so it does not answer true and the entry stays.
    answers.frame = answers.frames = () => refused("磁盘已满");
    await agree("3 ");
    await told("磁盘已满");

    await useTool(tool);
    expect(lines()).toEqual(["大家好", "", ""]);
    [answers.frame, answers.frames] = frames;
    await agree("3 ");
    await expect.poll(() => canvas.state.nodes.filter(({ type }) => type === "group")).toHaveLength(1);
    await expect.poll(() => canvas.videoBusyEntryOf(planning.source)).toBeUndefined();

    // Undoing takes the group away but does not bring the change back: the plan starts again with
    // its two computed shots.
    canvas.undo();
    await useTool(tool);
    expect(lines()).toEqual(["", ""]);
  },
);

// A new name for the open project leaves the dialog standing, while going to another project
// closes it and tells where the plan is. The three boxes at the end are the two computed shots and
// the one that was added.
test("a plan goes with its project, and is there again with what was changed in it", async () => {
  const { canvas, useTool, press, told, modalRoot } = await startPlanning();
  await useTool("ref-recreate");
  await press("[data-plan-count='1']");
  await canvas.renameProject("甲", "甲二");
  expect(modalRoot.hidden).toBe(false);
  canvas.setProject("乙");
  expect(modalRoot.hidden).toBe(true);
  await told("回到那条视频再点一次就能打开");

  canvas.setProject("甲二");
  await useTool("ref-recreate");
  expect(modalRoot.querySelectorAll("textarea")).toHaveLength(3);
});

test.each(["ref-recreate", "replicate", "split"])("%s of a sound costs nothing", async (tool) => {
  const { answers, sent, useTool, told } = await startPlanning();
  // A film with sound but no picture size. Each tool has to stop before anything is transcribed,
  // split or described.
  answers.probe = () => ({ ok: true, data: { durationSec: 16, width: 0, height: 0, hasAudio: true } });
  await useTool(tool);
  await told("没有画面");
  expect([sent.transcribe, sent.splitAll, sent.describe]).toEqual([[], [], []]);
});

test("what has been learnt since replaces a closed plan, but for the lines that the user has typed", async () => {
  const { canvas, answers, useTool, press, modalRoot } = await startPlanning(32);
  const lines = () => [...modalRoot.querySelectorAll("textarea")].map(({ value }) => value);
  answers.transcribe = () => refused("网络断开");
  await useTool("replicate");
  const last = [...modalRoot.querySelectorAll("textarea")].at(-1)!;
  last.value = "我写的";
  last.dispatchEvent(new Event("input", { bubbles: true }));
  // Four shots become five, and the typed line moves along with the last of them.
  await press("[data-plan-count='1']");
  expect(lines()).toEqual(["", "", "", "", "我写的"]);
  canvas.ui.closeModal();

  // One word for every 8 seconds of the 32. The new cut has four shots again, and the typed line
  // stands where "听到24" would have been.
  const words = [0, 8, 16, 24].map((start) => ({ word: `听到${start}`, start: start + 0.5, end: start + 8 }));
  answers.transcribe = () => ({ ok: true, data: { text: "听到", words, segments: [] } });
  await useTool("replicate");
  expect(lines()).toEqual(["听到0", "听到8", "听到16", "我写的"]);
  canvas.ui.closeModal();
});

// The chosen sound lives in the flow's `choices`, not in the draft, and has to come back as well.
test("so is what was decided beside the cuts", async () => {
  const { canvas, useTool, press, modalRoot } = await startPlanning();
  await useTool("ref-recreate");
  await press("[data-plan-audio='original']");
  canvas.ui.closeModal();
  await useTool("ref-recreate");
  expect(modalRoot.querySelector("[data-plan-audio][aria-pressed='true']")?.textContent).toBe(
    "保留原片母带原声",
  );
});

test("a model that makes only shorter shots has the film cut anew", async () => {
  const { canvas, source, useTool, press, modalRoot } = await startPlanning(24);
  const counts: number[] = [];
  // The first round joins three shots into two, the second finds these two again with the same
  // model, and the third has a model for which they are too long, so the film is back at three.
  for (const modelId of ["video-value", "video-value", "video-fast"]) {
    source.modelId = modelId;
    await useTool("replicate");
    // 16 and 8 seconds.
    if (counts.length === 0) await press("[data-plan-count='-1']");
    counts.push(modalRoot.querySelectorAll("textarea").length);
    canvas.ui.closeModal();
  }
  expect(counts).toEqual([2, 2, 3]);
});

test("a film without a word is not said to be cut by seconds where the picture cuts it", async () => {
  const { answers, useTool, modalRoot } = await startPlanning();
  answers.shots = () => ({ ok: true, data: { cuts: [10] } });
  await useTool("ref-recreate");
  expect(modalRoot.textContent).toContain("切点取自画面切换");
  // The end of the pattern matters: neither the words about cutting by seconds nor a price may
  // follow.
  expect(modalRoot.querySelector(".plan-note")!.textContent).toMatch(/没听到人声$/);
});
