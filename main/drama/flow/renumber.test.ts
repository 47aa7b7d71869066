// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { longformGroupBarMarkup } from "../../../pages/canvas/planners/long/bar";
import { isLongGroup, longformShots } from "../../../pages/canvas/planners/long/group";
import { openPageStudio } from "../../../tests/support/page-studio";
import { openStudio } from "../../../tests/support/studio";
import { COMPILER_SYSTEM } from "../clips/compile-prompts";

type Rows = string[][];
const KITCHEN = ["我只想半夜喝口热水", "冰箱门响您也要来管", "灯是我开的我自己来关", "您先回屋里去睡吧"];

/** The parts one behind the other, with the numbers and times that follow from that. */
function joined(parts: Rows[]): Rows {
  // Shot number and time run on across the parts and are not reset between them, so a part put in
  // the middle moves what follows to later shots and times.
  let [shot, time] = [0, 0];
  return parts.flatMap((rows, part) =>
    rows.map((row) => {
      // The lookahead takes just the figures that stand before a dash or an "s": from "Shot
      // 3｜4–6.5s" come 4 and 6.5, not the 3. The two serve only for the length of the shot, here
      // 2.5 seconds.
      const [from = 0, to = 0] = row[0]!.match(/[\d.]+(?=–|s)/g)!.map(Number);
      const begin = time;
      // Rounded to tenths, since sums of fractions drift: 0.1 + 0.2 would be written out as
      // 0.30000000000000004.
      time = Math.round((time + to - from) * 10) / 10;
      shot += 1;
      // `with` returns copies, so the parts stay as they were read and a test can join them again
      // in another order. Without the g flag just the first number in the name changes, and that
      // is the clip's.
      return row.with(0, `Shot ${shot}｜${begin}–${time}s`).with(1, row[1]!.replace(/\d+/, `${part + 1}`));
    }),
  );
}

const ORDER = { skillId: "duanju-poxi", message: "目标时长：60秒。产品：保温杯" };
/**
 * The prefix "Clip1" would also match "Clip10", so this split holds for films of fewer than ten
 * clips.
 */
const partsOf = (rows: Rows) =>
  [1, 2, 3, 4].map((clip) => rows.filter(([, name]) => name!.startsWith(`Clip${clip}`)));
/**
 * Shot, time and name columns stay those of the given part; `joined` puts them right later.
 * KITCHEN has four lines, so a part of more than four rows would get "undefined" as its words.
 */
const inKitchen = (part: Rows) =>
  part.map((row, at) =>
    row
      .with(2, "过肩反打，深夜的厨房里，林晚端着杯子")
      .with(3, `林晚【咬牙回怼】「${KITCHEN[at]}」2.0s（9字）`),
  );

/** A film of four clips, made and paid for. */
async function paidFilm() {
  const { canvas, studio, question } = await openPageStudio();
  await studio.run(ORDER);
  const clips = () => longformShots(canvas, canvas.state.nodes.find(isLongGroup)!);
  // A finished video with a source is what makes these clips paid for; without this step the tests
  // would be about clips that still wait.
  for (const { id } of clips())
    await studio.canvas.call("canvas_patch_node", {
      id,
      status: "ready",
      src: `kelvo-media://media/${id}.mp4`,
    });
  const [table] = studio.canvas.of("table");
  const parts = partsOf(table!.rows);
  const kitchen = inKitchen(parts[0]!);
  const drawn = () => studio.canvas.of("image").map(({ title }) => title as string);
  return {
    canvas,
    studio,
    question,
    clips,
    drawn,
    parts,
    kitchen,
    bar: () => longformGroupBarMarkup(canvas, canvas.state.nodes.find(isLongGroup)!),
    /**
     * Its model writes the storyboard and draws what the program then says is missing; `early`: what it draws in the same
     * step. Answers which pictures.
     */
    async write(to: Rows[], early?: string) {
      // The pictures are counted before the run, so that the slice at the end holds what this run
      // has added.
      const { length } = drawn();
      const [one, other] = studio.canvas.of("image");
      const reference_node_ids = [one!.id, other!.id];
      const draw = (title: string) => ({
        tool: "generate_image",
        args: { title, prompt: "@图1 在 @图2 里，无产品", ratio: "9:16", reference_node_ids },
      });
      const write = { tool: "canvas_update_node", args: { id: table!.id, rows: joined(to) } };
      const steps: object[] = [early ? { tools: [write, draw(early)] } : write];
      // Compiler requests are passed over first, or they would use up steps that are meant for the
      // model that writes.
      studio.prompter = ({ system, turns }) => {
        if (system === COMPILER_SYSTEM) return undefined;
        // The program names a missing keyframe in the last turn, and its title goes into the queue
        // at once. For a part added third: the write, then a request for Clip03_KF1, its drawing,
        // and the closing reply once the queue is empty.
        const lacks = turns.at(-1)!.text.match(/标题写成「(.*?)」/)?.[1];
        if (lacks) steps.push(draw(lacks));
        return steps.shift() ?? { reply: "改好了。" };
      };
      const { refusals } = await studio.run({ ...ORDER, message: "照我说的改" });
      // A refused write would also draw nothing, and the empty lists that the tests expect would
      // then prove nothing.
      expect(refusals).toEqual([]);
      return drawn().slice(length);
    },
    /** Its user types the parts into the storyboard and speaks of something else. Answers what the model is told of that. */
    async type(to: Rows[], onAsked = () => undefined as void) {
      // The rows are set on the node itself and not through a tool, so the program meets them as
      // an edit made by hand.
      studio.canvas.of("table")[0]!.rows = joined(to);
      studio.prompter = () => {
        onAsked();
        return { reply: "好的。" };
      };
      await studio.run({ ...ORDER, message: "谢谢" });
      return studio.requests.at(-1)!.turns.findLast(({ text }) => text.includes("已被用户手动修改"))!.text;
    },
    told: () =>
      studio.requests
        .at(-1)!
        .turns.map(({ text }) => text)
        .join("\n"),
  };
}

test("whoever adds a part in the middle of a paid film pays for that part alone, also when it goes and comes back", async () => {
  const film = await paidFilm();
  const { parts, kitchen, clips, canvas } = film;
  const before = clips();
  // Looked up by the ids from before the change, so a clip is compared with itself whatever number
  // it has by then.
  const known = () =>
    before
      .map(({ id }) => canvas.nodeById(id)!)
      .map(({ id, prompt, references }) => ({ id, prompt, references }));
  const words = structuredClone(known());
  const titles = film.drawn();
  const [one, two, three, four] = parts as [Rows, Rows, Rows, Rows];

  // The new part takes number 3, and the old third and fourth clips become 4 and 5. One keyframe
  // is drawn, for the new part, and the paid clips keep prompts and references.
  expect(await film.write([one, two, kitchen, three, four])).toEqual(["Clip03_KF1"]);
  expect(film.told()).toContain("分镜里的 Clip03 还没有视频节点");
  expect(film.told()).toContain("Clip04 现在是 Clip05");
  expect(film.told()).not.toContain("其他改动还没有写进视频节点");
  expect(known()).toEqual(words);
  expect(clips().map(({ title }) => title.slice(0, 6))).toEqual(["Clip01", "Clip02", "Clip04", "Clip05"]);
  expect([film.question(), film.bar()]).toEqual([undefined, expect.not.stringContaining("旧内容")]);

  // The part goes, comes back, the second one goes, and in the end the first order is restored.
  // The added part's keyframe is not drawn a second time when the part returns.
  for (const to of [parts, [one, two, kitchen, three, four], [one, three, four], parts])
    expect(await film.write(to)).toEqual([]);
  expect(known()).toEqual(words);
  expect(clips().map(({ id }) => id)).toEqual(before.map(({ id }) => id));
  expect(film.drawn().slice(0, titles.length)).toEqual(titles);
});

test("clips are numbered once when the program is killed while the model hears of a part that was typed in", async () => {
  const { type, studio, parts, kitchen, clips } = await paidFilm();
  const [one, ...others] = parts as [Rows, ...Rows[]];
  const { runStore } = studio;
  const records = () => runStore.list().map(({ runId }) => structuredClone(runStore.load(runId)!));
  let left = records();
  // The callback runs at each request and overwrites `left`, so what stays is the records as they
  // stood at the last request, before that run could finish.
  await type([one, kitchen, ...others], () => void (left = records()));
  for (const { runId } of runStore.list()) runStore.drop(runId);
  for (const record of left) runStore.save(record.runId, record);
  await type([one, kitchen, ...others]);
  // Each later clip has moved by one and not by two, though the same rows were met twice. Number 2
  // is free because the typed part has no video yet.
  expect(clips().map(({ segment_index }) => segment_index)).toEqual([1, 3, 4, 5]);
});

test("the copy of a drama keeps its numbers when a part was added to the original that is gone since", async () => {
  const { write, type, parts, kitchen, canvas, clips } = await paidFilm();
  const [one, ...others] = parts as [Rows, ...Rows[]];
  const originals = new Set(canvas.state.nodes.map(({ id }) => id));
  canvas.state.selected = originals;
  canvas.duplicateSelected();
  // This goes to the original's table, whose id `paidFilm` has kept. After the deletion `type`
  // finds the copy's table as the first one.
  await write([one, kitchen, ...others]);
  canvas.state.selected = originals;
  canvas.deleteSelected();
  await type(parts);
  expect(clips().map(({ segment_index }) => segment_index)).toEqual([1, 2, 3, 4]);
});

test("a keyframe that is drawn in the step that adds its part is that part's, and no other clip loses its own", async () => {
  const { write, parts, kitchen, told } = await paidFilm();
  const [one, ...others] = parts as [Rows, ...Rows[]];
  expect(await write([one, kitchen, ...others], "Clip02_KF1")).toEqual(["Clip02_KF1"]);
  expect(told()).toContain("分镜里的 Clip02 还没有视频节点");
  expect(await write(parts)).toEqual([]);
  // The dot does not cross line breaks, so one line must name both. The old Clip02_KF1 is still
  // known, as Clip03_KF1, although a new picture has taken its former title.
  expect(told()).toMatch(/Clip05_KF2\(.*Clip03_KF1\(/);
});

test("the keyframes of a drama stand under the names that their clips have now", async () => {
  const { write, parts, kitchen, canvas } = await paidFilm();
  const [one, ...others] = parts as [Rows, ...Rows[]];
  await write([one, kitchen, ...others]);
  const { nodes } = canvas.state;
  const frames = nodes.filter(({ type, title }) => type === "image" && title.startsWith("Clip"));
  const headed = frames.map(({ title, x }) => {
    const head = nodes.find((node) => node.type === "label" && node.x === x);
    return title.startsWith(`${head?.title}_KF`);
  });
  // Two keyframes for each of the four clips and one for the added part make nine. The fixed
  // length also keeps an empty list from passing.
  expect(headed).toEqual(Array(9).fill(true));
});

test("of a part that its user types into the storyboard the model hears as the only change", async () => {
  const { type, parts, kitchen } = await paidFilm();
  const [one, ...others] = parts as [Rows, ...Rows[]];
  const told = await type([one, kitchen, ...others]);
  expect([told.match(/新增行：第 (\d+) 行/)?.[1], told.includes("改动明细")]).toEqual(["4", false]);
});

test("a part that is typed in at the pause gets its keyframes before the clips are made", async () => {
  const studio = openStudio();
  const pause = await studio.resume(await studio.run({ ...ORDER, stepByStep: true }));
  const [table] = studio.canvas.of("table");
  const [one, ...others] = partsOf(table!.rows) as [Rows, ...Rows[]];
  table!.rows = joined([one, inKitchen(one), ...others]);
  studio.prompter = () => ({ reply: "好的。" });
  // Counted before the pause is resumed, so that this index finds the first request after it: the
  // model must hear of the missing keyframes right away.
  const begun = studio.requests.length;
  await studio.resume(pause);
  const told = studio.requests[begun]!.turns.map(({ text }) => text).join("\n");
  expect(told).toContain("分镜里的 Clip02 还没有关键帧。请先用 generate_image 画好它们");
});
