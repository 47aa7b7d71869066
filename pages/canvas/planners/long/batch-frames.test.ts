// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { CanvasNode } from "../../core/types";
import { longformGroupBarMarkup } from "./bar";
import { openBatchFrameDialog } from "./batch-frames";
import { bibleOf, laidFilm, speaks } from "./long.fixture";

// Two shots share one lead. The batch has to draw the lead before the frames, or the run would
// draw it later and leave the frames showing an older look.
test("first frames that are drawn in a batch before the run show the lead that it will have", async () => {
  const storyBible = bibleOf({ 甲: "短发" });
  const film = await laidFilm(speaks("甲", "甲"), { storyBible, keyframesFirst: true });
  const { canvas, group, sent, settled, run } = film;
  openBatchFrameDialog(canvas, group);
  // Dialogs of earlier tests may still be in the document, so the newest one is taken.
  const dialog = [...document.querySelectorAll("dialog")].at(-1)!;
  expect(dialog.textContent).toContain("「定妆参考」还没有图，会先生成。预计使用 1 张图片");
  dialog.querySelector<HTMLElement>(".primary")!.click();
  // The click gives no promise to wait for, so a timer gives the batch time to finish.
  await settled(new Promise((resolve) => setTimeout(resolve, 20_000)));
  await run();
  const drawn = sent.filter(({ size }) => size).map(({ refImages }) => refImages?.length ?? 0);
  // The first picture is the lead, drawn without a reference, and each of the two frames then gets
  // one. The run that follows asks for no further picture, and the bar shows no chip about an
  // outdated look.
  expect([drawn, longformGroupBarMarkup(canvas, group).includes("旧定妆")]).toEqual([[0, 1, 1], false]);
});

test("the batch of first frames shows a picture by its slot, and orders it", async () => {
  const film = await laidFilm(speaks("甲"), { storyBible: bibleOf({ 甲: "短发" }), keyframesFirst: true });
  const { canvas, group, frames, sent, settled, run } = film;
  await run();
  const [lead] = canvas.connectedNodes(frames()[0]);
  frames()[0].prompt = `@<ref:${lead.id}> 站在雨里`;
  openBatchFrameDialog(canvas, group);
  const dialog = [...document.querySelectorAll("dialog")].at(-1)!;
  expect(dialog.querySelector<HTMLInputElement>("[data-frame-text]")!.value).toBe("@图1 站在雨里");
  dialog.querySelector<HTMLElement>(".primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  // The stored prompt keeps the id, so it still points at the same picture if the slots change;
  // only the request carries the slot.
  expect([frames()[0].prompt, sent.at(-1).prompt]).toEqual([`@<ref:${lead.id}> 站在雨里`, "@图1 站在雨里"]);
});

test("the batch leaves tail bridges out, and puts back a frame that gets no new picture", async () => {
  // `with` counts from 0, so the second of three beats becomes the continuing one. The batch
  // therefore offers 2 first frames, not 3.
  const beats = speaks("甲", "甲", "甲").with(1, { seconds: 10, prompt: "接着", transitionType: "continue" });
  const { run, canvas, group, fails, frames, shots, settled } = await laidFilm(beats, {
    mode: "hybrid",
    keyframesFirst: true,
  });
  await run();
  const stateOf = ({ src, prompt, status, error }: CanvasNode) => ({ src, prompt, status, error });
  // Cloned because the batch writes to the frame nodes themselves; plain references would compare
  // them with their own new values.
  const before = frames().map((frame) => structuredClone(frame));
  // Refuses only prompts that contain this text, so one frame of the batch fails while another
  // succeeds.
  fails.image = ({ prompt }) =>
    prompt.includes("画面2") && { code: "BAD_REQUEST", status: 400, message: "拒收" };
  openBatchFrameDialog(canvas, group);
  const submit = document.querySelector<HTMLElement>("dialog .primary")!;
  expect(submit.textContent).toBe("生成 2 张首帧");
  submit.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  // Frames after the first must end as they began in picture, prompt, status and error, whether
  // they were left out or refused.
  expect(frames().slice(1).map(stateOf)).toEqual(before.slice(1).map(stateOf));
  const pictures = canvas.videoImageReferences(shots()[0]).map(({ src }) => src);
  // The new picture has to take the old one's place in the shot; a list that held both would still
  // send the old one.
  expect([pictures[0], pictures.includes(before[0].src!)]).toEqual([frames()[0].src, false]);
  expect(frames()[0].title).toBe("第 1 段起点帧");

  // A project that was closed in between still has the old picture in the shot's own copy.
  const [copy] = shots()[0].references;
  // Puts the old address back into the copy, as a saved project might hold it, and expects the
  // opening hook to fetch the frame's current one.
  copy.src = before[0].src!;
  canvas.hooks.opening.run(canvas.state.nodes);
  expect(copy.src).toBe(frames()[0].src);
});

test("the batch draws what is asked for and leaves the stills of a film alone", async () => {
  const { canvas, group, frames, sent, settled } = await laidFilm(speaks("甲", "甲", "甲"), {
    keyframesFirst: true,
  });
  // A finished picture without a prompt: there are no words to draw it from again.
  const still = { prompt: "", status: "ready", src: "kelvo-media://media/still.png" } as const;
  const lead = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor);
  for (const one of [...frames(), lead]) Object.assign(one!, still);
  // Opens the dialog, types words for the second frame if there are any, and submits. It returns
  // what the button said before the click.
  async function draw(words?: string) {
    openBatchFrameDialog(canvas, group);
    const dialog = [...document.querySelectorAll("dialog")].at(-1)!;
    const submit = dialog.querySelector<HTMLButtonElement>(".primary")!;
    if (words) {
      const field = dialog.querySelector<HTMLInputElement>("[data-frame-text='1']")!;
      field.value = words;
      // Setting `value` from code fires no event, so the dialog would not learn of the new text
      // without this one.
      field.dispatchEvent(new Event("input", { bubbles: true }));
    }
    const told = [submit.textContent, submit.disabled];
    submit.click();
    await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
    return told;
  }
  // Nothing can be drawn without words, so the button counts 0 and is disabled. With words for one
  // frame, exactly one request goes out, the lead is not drawn again, and only the second picture
  // changes.
  expect(await draw()).toEqual(["生成 0 张首帧", true]);
  expect(await draw("雨夜的街")).toEqual(["生成 1 张首帧", false]);
  expect(sent.map(({ prompt }) => prompt)).toEqual(["雨夜的街"]);
  expect(frames().map(({ src }) => src === still.src)).toEqual([true, false, true]);
});
