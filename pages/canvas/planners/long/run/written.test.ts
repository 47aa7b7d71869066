// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { edit } from "../../laying";
import { type LongNode, longformShots } from "../group";
import { laidFilm, order, plannedFilm } from "../long.fixture";
import { replanLongfilm } from "../replan";
import { compileLongfilmShotNodePrompt } from "./references";

/**
 * The marks at 10 and 20 seconds split the 30 seconds that these tests ask for into three
 * segments: 林夏 is alone in the first, 老周 alone in the other two. Who is in a segment can thus be
 * changed by swapping one name.
 */
const SHOTS = "[Shot 1] 林夏推开门。 [Shot 2] At 00:10.000, 老周喝茶。 [Shot 3] At 00:20.000, 老周看报。";
const SOUNDS = "overall_soundscape: 底噪。\n\nnon_diegetic_music: N/A";
const FIELDS = `integrated_multimodal_description: 胶片质感。${SHOTS}\n\n${SOUNDS}`;
const SUBJECTS = `subject_definitions:
<Subject 1> 来自 @图1 的林夏，提供长相、发型、体型和服装，不提供背景和站姿。

summary: [参考生成] 雨天。

retention_analysis:
<Subject 1> fully_preserved，长相和服装不变。

detailed_description: ${SHOTS}

${SOUNDS}`;

test.each([
  ["beside a photo", SHOTS, ["林夏.png"]],
  ["beside a photo of a defined subject", SUBJECTS, ["林夏.png"]],
  ["where the lead is drawn", SHOTS, []],
  ["where the lead is drawn for a text in fields", FIELDS, []],
])("who takes another's place in a written segment brings their own looks, %s", async (_, prompt, photos) => {
  const laid = await laidFilm([]);
  const { canvas } = laid;
  const content = JSON.stringify({
    characters: [
      { name: "老周", appearance: "白发，蓝布衫" },
      { name: "林夏", appearance: "短发" },
    ],
    materials: photos.length > 0 ? { 图1: "林夏" } : {},
    shots: ["林夏", "老周", "老周"].map((name) => ({ prompt: "一句话", characters: [name] })),
  });
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  const film = await plannedFilm(
    laid,
    { prompt, target: 30 },
    photos.map((title) => ({ title })),
  );
  const shot = longformShots(canvas, film)[2];
  // Writes the words into the third segment, compiles it in place and gives back the compiled
  // prompt with the number of cards wired to it. Each call starts from what the last one left in
  // the prompt, so the order of the steps below matters.
  function changed(text = "") {
    shot.prompt = text;
    compileLongfilmShotNodePrompt(canvas, film, shot);
    return [shot.prompt, canvas.connectedNodes(shot).length] as const;
  }
  const first = changed(shot.prompt);
  expect(first[0]).toContain("白发");
  const other = changed(shot.prompt!.replace("老周看报", "林夏看报"));
  // 林夏 brings her photo where the row has one, so one card is wired, and none where it has not.
  // Neither the name nor the white hair of 老周 may stay behind in the compiled text.
  expect(other).toEqual([expect.not.stringMatching(/老周|白发/), photos.length]);
  expect(changed(shot.prompt!.replace("林夏看报", "老周看报")), "who is given back").toEqual(first);
  // A model may write the other name wherever it finds the first.
  expect(changed(shot.prompt!.replaceAll("老周", "林夏"))).toEqual(other);
  // Puts 老周 and his planned looks back first: without them the next replacement would find no 白发
  // and change nothing.
  changed(shot.prompt!.replace("林夏看报", "老周看报"));
  changed(shot.prompt!.replace("白发", "黑发"));
  const [joined] = changed(shot.prompt!.replace("老周看报", "老周看报，林夏倒茶"));
  // Exactly one description of 老周 may match. A second one would mean that the planned white hair
  // was added again beside the edited black hair.
  expect(joined.match(/老周：[^。]*/g), "whose looks were changed").toEqual(["老周：黑发，蓝布衫"]);
  expect(changed(joined.replace("老周看报，", ""))).toEqual([
    expect.not.stringMatching(/老周|黑发/),
    photos.length,
  ]);
});

test("whoever has taken another's place in a written segment is there without their photo after a new plan, too", async () => {
  const laid = await laidFilm([]);
  const { canvas, films, run, settled } = laid;
  const content = JSON.stringify({
    characters: ["林夏", "老周"].map((name) => ({ name, appearance: "蓝布衫" })),
    materials: { 图1: "林夏" },
    shots: ["林夏", "老周", "老周"].map((name) => ({ prompt: "一句话", characters: [name] })),
  });
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  const film = await plannedFilm(laid, { prompt: SHOTS, target: 30 }, [{ title: "林夏.png" }]);
  await run(film);
  // Swaps words in a film's first segment, orders it, and tells how many reference pictures the
  // latest request carried.
  const bought = async (of: LongNode, from: string, to: string) => {
    const [shot] = longformShots(canvas, of);
    shot.prompt = shot.prompt!.replaceAll(from, to);
    await order(laid, shot.id);
    return films().at(-1).refImages.length;
  };
  // Only 林夏 has a photo in the plan: the first request carries it, and the one ordered after 老周
  // has taken her place carries none.
  expect([films()[0].refImages.length, await bought(film, "林夏", "老周")]).toEqual([1, 0]);
  // Dialogs left open by the order would come first in the page, and the click below would hit one
  // of them instead of the new plan's.
  for (const shown of document.querySelectorAll("dialog")) shown.remove();
  await settled(replanLongfilm(canvas, film));
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  const next = canvas.state.nodes.findLast(({ longform }) => longform?.plan) as LongNode;
  // Only the action is reworded here, no name. The planner's reply still lists 林夏 for this
  // segment, so zero pictures shows that the written words decide in the new film.
  expect([next.id === film.id, await bought(next, "推开门", "关上窗")]).toEqual([false, 0]);
});

test.each(["老周", "王奶奶"])(
  "an undo after a written segment was ordered with %s takes the change back, not the film",
  async (name) => {
    const laid = await laidFilm([]);
    const { canvas } = laid;
    // One reply serves every planChat call, so it holds the shots of the plan as well as who is
    // seen in segment 1. 王奶奶 is not among the characters, which covers somebody whom the plan does
    // not know.
    const content = JSON.stringify({
      characters: ["林夏", "老周"].map((one) => ({ name: one, appearance: "蓝布衫" })),
      materials: { 图1: "林夏", 图2: "老周" },
      segments: [{ segment: 1, seen: [name], says: [], renamed: {} }],
      shots: ["林夏", "老周", "老周"].map((one) => ({ prompt: "一句话", characters: [one] })),
    });
    Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
    const photos = [{ title: "林夏.png" }, { title: "老周.png" }];
    const film = await plannedFilm(laid, { prompt: SHOTS, target: 30 }, photos);
    // A deep copy, since the edit below changes the node itself and the last check would otherwise
    // compare it with its own new state.
    const { id, prompt, references } = structuredClone(longformShots(canvas, film)[0]);
    edit(canvas, () => {
      canvas.nodeById(id)!.prompt = prompt!.replaceAll("林夏", name);
    });
    await order(laid, id);
    canvas.undo();
    // A single undo has to restore the words and the references together, while the status stays
    // ready because the clip is kept.
    expect(canvas.nodeById(id)).toMatchObject({ status: "ready", prompt, references });
  },
);
