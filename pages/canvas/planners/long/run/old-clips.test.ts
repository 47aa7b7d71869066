// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { installContextMenu } from "../../../commands/context-menu";
import { giveUp } from "../../../commands/node-text";
import { installSelectionCommands } from "../../../commands/selection";
import { overlaps } from "../../../core/boxes";
import { longformGroupBarMarkup } from "../bar";
import { isLongGroup, type LongNode, longformShots } from "../group";
import { laidFilm, layDrama, order, photosOf } from "../long.fixture";
import { stitchLongform } from "../stitch";

/** A finished short drama, and what its bar says of its clips. */
async function finishedDrama() {
  const film = await laidFilm([]);
  const { canvas, run, settled } = film;
  for (const install of [installContextMenu, installSelectionCommands]) install(canvas);
  const { parentId } = layDrama(canvas, 1, 2, 3)[0];
  // The group is looked up by its id at every call, so a test reads the node that the canvas holds
  // at that moment, also after an order, an undo or a redo.
  const group = () => canvas.nodeById(parentId) as LongNode;
  // Clip 2, for example, gets the row "Shot 2｜0–5s", "Clip2", "第2句" and an empty sound, so the
  // spoken line of clip n is `rows[n - 1][2]`, which is the cell that the tests edit.
  const rows = [1, 2, 3].map((clip) => [`Shot ${clip}｜0–5s`, `Clip${clip}`, `第${clip}句`, ""]);
  const table = canvas.addNode("table", { columns: ["镜号", "分段", "台词", "音效"], rows })!;
  // The rows that count as filmed have to be a copy of their own. The tests write into
  // `table.rows` in place, and an array shared by both would change with it, so that no difference
  // between storyboard and film could show.
  table.filmed = { film: "短剧", rows: structuredClone(rows) };
  await run(group());
  // The spy starts after the run, so `stitch` looks through later messages alone.
  const toast = vi.spyOn(canvas, "toast");
  return {
    canvas,
    table,
    group,
    fails: film.fails,
    run: () => run(group()),
    order: (id: string) => order(film, id),
    clips: () => longformShots(canvas, group()),
    // Takes the list of numbers out of the bar, such as "1、2" from "第 1、2 段是旧内容", and gives an
    // empty string when the bar says nothing of the kind.
    old: (of = group()) => /第 ([\d、]+) 段是旧内容/.exec(longformGroupBarMarkup(canvas, of))?.[1] ?? "",
    // Resolves to all arguments of the first toast that begins with 已缝合, so a test can also see
    // whether a second argument such as "alert" was passed.
    async stitch() {
      await settled(stitchLongform(canvas, group()));
      return toast.mock.calls.find(([message]) => message.startsWith("已缝合"));
    },
  };
}

test("a drama's bar and its joined film name the clips that are of before a change, until they are made again", async () => {
  const { canvas, clips, table, order, old, stitch } = await finishedDrama();
  expect(old()).toBe("");
  // Changes the cards of clips 1 and 2, while the storyboard stays as it was filmed.
  for (const clip of clips().slice(0, 2)) clip.prompt = clip.prompt!.replace("短发", "银色短发");
  expect(old()).toBe("1、2");
  // Row 2, cell 2 is the line of clip 3. Its card is untouched, so this shows that a change in the
  // storyboard makes a clip old just as one on the card does.
  table.rows![2][2] = "改过的一句";
  expect(old()).toBe("1、2、3");
  await order(clips()[0].id);
  expect(old()).toBe("2、3");
  expect(await stitch()).toEqual([
    expect.stringMatching(/^已缝合 .* · 第 2、3 段还是改动之前的内容$/),
    "alert",
  ]);
  // A film of the user's own takes the place of clips 2 and 3, which makes them current without an
  // order.
  for (const clip of clips().slice(1))
    canvas.putMedium(clip, { src: `kelvo-media://media/own-${clip.id}.mp4`, imported: true });
  expect(old()).toBe("");
});

test("nothing is old in a finished drama, nor in its copy", async () => {
  const { canvas, group, table, old, stitch } = await finishedDrama();
  // The storyboard is copied alone here. The edit goes into the copy, and the drama still goes by
  // the table that it was laid from, so nothing turns old.
  canvas.state.selected = new Set([table.id]);
  canvas.duplicateSelected();
  canvas.state.nodes.at(-1)!.rows![0][2] = "另一版的一句";
  expect(old()).toBe("");
  canvas.state.selected = new Set([group().id]);
  canvas.duplicateSelected();
  const copy = canvas.state.nodes.findLast(isLongGroup)!;
  expect([copy.id === group().id, longformShots(canvas, copy).length, old(copy)]).toEqual([false, 3, ""]);
  expect(await stitch()).toEqual([expect.not.stringContaining("改动之前")]);
  longformShots(canvas, copy)[1].prompt += "窗外下着雨。";
  expect(old(copy)).toBe("2");
  // A copy of a copy takes over which clips are old: segment 2 was changed in the first copy and
  // is still named in the second.
  canvas.state.selected = new Set([copy.id]);
  canvas.duplicateSelected();
  expect(old(canvas.state.nodes.findLast(isLongGroup))).toBe("2");
});

test("a drama that is copied whole and its original each go by their own storyboard", async () => {
  const { canvas, group, table, old } = await finishedDrama();
  canvas.state.selected = new Set([table.id, group().id]);
  canvas.duplicateSelected();
  const copy = canvas.state.nodes.findLast(isLongGroup)!;
  const seen = () => [old(), old(copy)];
  // The last node that has `filmed` is the copied table. Its first row belongs to clip 1 of the
  // copied drama, so the original stays current.
  canvas.state.nodes.findLast(({ filmed }) => filmed)!.rows![0][2] = "另一版的一句";
  expect(seen()).toEqual(["", "1"]);
  table.rows![1][2] = "改过的一句";
  expect(seen()).toEqual(["2", "1"]);
});

test.each(["image", "audio"])(
  "a clip is old when it gets another %s, or they change places, not when one is deleted",
  async (type) => {
    const { canvas, clips, order, old } = await finishedDrama();
    const [{ id }] = clips();
    const [her, kitchen, other] = photosOf("阿嬷", "灶台", "竹篮").map(
      ({ name, src }) => canvas.addNode(type, { title: name, src, status: "ready" })!,
    );
    for (const source of [her, kitchen]) canvas.connectNodes(source.id, id);
    canvas.nodeById(id)!.prompt += ` ${promptMarker(her.id)} 在 ${promptMarker(kitchen.id)} 边`;
    // This order fixes what the clip was made with: two sources in the order 阿嬷, 灶台. The third
    // source is left unconnected until the end.
    await order(id);
    // Turning the edges round swaps the two sources without adding or removing one, and turning
    // them back makes the clip current again, so it is the present state that is compared and not
    // whether something was touched.
    canvas.state.edges.reverse();
    expect(old()).toBe("1");
    canvas.state.edges.reverse();
    canvas.state.selected = new Set([her.id]);
    canvas.deleteSelected();
    expect(old()).toBe("");
    canvas.connectNodes(other.id, id);
    expect(old()).toBe("1");
  },
);

test("a clip is old for as long as it shows its old film, whatever was ordered since", async () => {
  const { canvas, clips, fails, order, run, old } = await finishedDrama();
  const [{ id }] = clips();
  fails.task = () => ({ state: "failed", files: [] });
  /** Ordered twice in vain, and then 重试, which leaves the earlier film on the card. */
  async function failAgain() {
    await order(id);
    await run();
    expect([clips()[0].status, old()]).toEqual(["error", ""]);
    // Puts the card back to ready with the earlier film on it, after both orders have failed.
    // While its status was still error, the bar did not count it as old.
    Object.assign(clips()[0], { status: "ready", ...giveUp(clips()[0]) });
    return old();
  }
  expect(await failAgain()).toBe("");
  // The failed orders were sent with this new text, yet the film on the card is still the one from
  // before it, so the clip has to stay old.
  canvas.nodeById(id)!.prompt += "，下雪了";
  expect(await failAgain()).toBe("1");
  fails.task = () => undefined;
  await order(id);
  expect([clips()[0].status, old()]).toEqual(["ready", ""]);
  // An undo brings the earlier film back, and with it the mark that it is old; a redo takes both
  // away again.
  canvas.undo();
  expect([clips()[0].status, old()]).toEqual(["ready", "1"]);
  canvas.redo();
  expect(old()).toBe("");
});

test("a drama is joined in the order of its storyboard, also after a change by hand and an undo, and no clip is old by that", async () => {
  const { canvas, table, clips, old, group } = await finishedDrama();
  const ids = () => clips().map(({ id }) => id);
  const [one, two, three] = ids();
  const lines = ["开门", "倒水", "关灯"].map((line, at) => [`Shot ${at + 1}｜0–5s`, `Clip${at + 1}`, line]);
  const [first, second, third] = lines as [string[], string[], string[]];
  // Gives clip n the nth line as the row that it was filmed from, by which it can be found again
  // when the rows move.
  for (const [at, clip] of clips().entries()) clip.filmed = { rows: [lines[at]!] };
  // Writes the rows as one step of the history: what was there is kept first, the change is
  // announced, and then the step is closed, so that a single undo takes it back whole.
  const write = (...rows: string[][]) => {
    canvas.pushHistory();
    canvas.nodeById(table.id)!.rows = rows;
    canvas.hooks.changed.run(canvas.state);
    canvas.closeStep();
  };
  write(first, second, third);
  const places = clips().map(({ x }) => x);
  // Numbers the segments anew by position, so a row that moves from third to second place reads
  // Clip2 instead of Clip3.
  const numbered = (...rows: string[][]) => rows.map((row, at) => row.with(1, `Clip${at + 1}`));
  // The third line comes before the second in both cases: once with a new row between and all
  // segments renumbered, once with the rows moved and their old labels kept. The clips must follow
  // the lines and not the labels, and they trade places on the canvas while the places themselves
  // stay.
  for (const rows of [numbered(first, ["Shot 2｜0–5s", "", "敲门"], third, second), [first, third, second]]) {
    write(...rows);
    expect([ids(), clips().map(({ x }) => x), old()]).toEqual([[one, three, two], places, ""]);
    canvas.undo();
    expect([ids(), old()]).toEqual([[one, two, three], ""]);
  }
  // The second line is gone from the storyboard. Its clip is kept, goes to the end as segment 3,
  // and is named in the bar as not being in the storyboard.
  write(...numbered(first, third));
  expect([ids(), old()]).toEqual([[one, three, two], ""]);
  expect(longformGroupBarMarkup(canvas, group())).toContain("第 3 段不在分镜里");
});

test("a part that a joined drama gets does not lie under its joined film", async () => {
  const { canvas, group, stitch } = await finishedDrama();
  // The joined film has to exist before the new parts come, as the group grows towards it.
  await stitch();
  for (const clip of layDrama(canvas, 4, 5)) {
    const master = canvas.nodeById(group().longform.masterId)!;
    expect([clip.parentId, overlaps(group(), master)]).toEqual([group().id, false]);
  }
});
