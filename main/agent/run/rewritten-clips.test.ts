// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Fields } from "../../../common/values";
import { openPageStudio } from "../../../tests/support/page-studio";

/**
 * The tests change cells by their place: 0 is the shot with its time, 1 the clip, 2 the picture, 3
 * the words. Without the column 分段 the words stand at 2.
 */
const COLUMNS = ["镜号", "分段", "画面", "台词"];
/**
 * Three shots make two clips: Clip01 holds Shot 1 and Shot 2, of which the second has no words,
 * and Clip02 holds Shot 3.
 */
const ROWS = [
  ["Shot 1｜0–3s", "Clip01", "他揭开锅盖", "老周说：“今天有鱼。”"],
  ["Shot 2｜3–6s", "Clip01", "热气散开", "无台词"],
  ["Shot 3｜6–10s", "Clip02", "她坐下", "阿琴说：“那就来一条。”"],
];
const CLOSING = ["Shot 4｜10–14s", "Clip03", "他关灯", "老周说：“打烊了。”"];

/**
 * `line` is what is spoken, in quotes, and `light` is only seen. So two prompts can differ in one
 * and agree in the other, which is what tells a clip that was merely changed from one that says
 * the new line.
 */
const promptOf = (line: string, light = "清晨") => `subject_definitions:
<Subject 1>: 老周，四十岁，围裙。

summary:
小馆里有人说话。

retention_analysis:
长相不变。

detailed_description:
全程保持画面干净，原生全画幅实拍。
[Shot 1] ${light}的小馆，<Subject 1> 看着门口。<Subject 1> speaks in Chinese: "${line}"

overall_soundscape:
店内底噪。

non_diegetic_music:
N/A`;
/**
 * The line goes in twice, in the prompt and as `dialogue_lines`. A later `rewrite` passes the
 * prompt alone, and `lines()` must show the new words all the same.
 */
const laid = (segment_index: number, line: string) => ({
  tool: "generate_video",
  args: {
    title: `Clip0${segment_index}`,
    prompt: promptOf(line),
    seconds: 6,
    segment_group: "小馆",
    segment_index,
    dialogue_lines: [line],
  },
});

/** A film that was made after another: no host of a drama leads the messages about it. */
async function openFilm(columns = COLUMNS, rows = ROWS) {
  const { canvas, studio, question } = await openPageStudio();
  // Read anew at each `say`: the first message runs with this skill, and the later ones with none,
  // since it is emptied below.
  let skillId = "reference-video-recreation-workflow";
  const steps: unknown[] = [];
  studio.prompter = () => steps.shift();
  const say = async (message: string, ...calls: unknown[]) => {
    // The calls of a message are queued with a closing reply behind them, so that its run comes to
    // an end and leaves no step for the next message.
    steps.push(...calls, { reply: "改好了。" });
    // A refused call would leave the film as it was, and the checks after it would then prove
    // nothing. So a refusal fails the test here.
    expect((await studio.run({ skillId, message })).refusals).toEqual([]);
  };
  const options = ["人物", "产品"].map((label, at) => ({ id: `${at}`, label }));
  await say(
    "照这条链接复刻",
    { kind: "question", header: "确认", question: "换掉什么？", options },
    { tool: "canvas_write_table", args: { title: "拆解表", columns, rows } },
    laid(1, "今天有鱼。"),
    laid(2, "那就来一条。"),
  );
  skillId = "";
  const { id } = studio.canvas.of("table")[0]!;
  // Taken once, at the opening. `rewrite`, `order` and `remove` count from 1 in this list, so they
  // do not reach a clip that is laid later.
  const clips = studio.canvas.of("video").map((clip) => clip.id);
  return {
    say,
    question,
    // A copy, so that a test can build new rows from it without changing the canvas by the way.
    rows: () => structuredClone(canvas.nodeById(id)!.rows!),
    // Stands for the user's own typing: it changes the card directly, as a history step of its
    // own, and no tool call of the chat has part in it.
    type(rows: string[][]) {
      canvas.pushHistory();
      canvas.nodeById(id)!.rows = rows;
      canvas.closeStep();
    },
    remove: (clip: number) =>
      canvas.applyTool("canvas_graph_op", { action: "delete", node_ids: [clips[clip - 1]] }),
    lines: () => studio.canvas.of("video").map(({ dialogue }) => dialogue),
    // The table is read before it is written, and written whole. It keeps the columns of the
    // opening, so rows need as many cells as those have.
    retable: (rows: string[][]) => [
      { tool: "canvas_get_node", args: { id } },
      { tool: "canvas_update_node", args: { id, columns, rows } },
    ],
    rewrite: (clip: number, fields: Fields) => [
      { tool: "canvas_get_node", args: { id: clips[clip - 1] } },
      { tool: "canvas_update_node", args: { id: clips[clip - 1], ...fields } },
    ],
    order: (clip: number, prompt: string) => [
      { tool: "submit_video_node", args: { node_id: clips[clip - 1], prompt } },
    ],
  };
}

test("先更新各段 ends once the clips are rewritten: also one whose place has changed, and one that is new", async () => {
  const film = await openFilm();
  const [first, ...others] = film.rows();
  const rows = [
    ["Shot 1｜0–4s", "", "天亮了", "无台词"],
    first!.with(3, "老周说：“今天只有虾。”"),
    ...others,
    CLOSING,
  ];
  // The new wordless shot takes Clip01, so what was Clip01 is now Clip02 and what was Clip02 is
  // Clip03. The cards keep their old numbers: the first must be matched with its changed line, and
  // the second, whose words are the same, must not be called old.
  film.type(rows.map((row, at) => row.with(1, ["Clip01", "Clip02", "Clip02", "Clip03", "Clip04"][at]!)));
  const { text, wish } = film.question()!;
  expect(text).toMatch(/^Shot 1 在/);
  // The closing clip is laid as number 4 though it is the third card: the wordless opening gets
  // none, and nothing asks for it.
  await film.say(wish, ...film.rewrite(1, { prompt: promptOf("今天只有虾。") }), laid(4, "打烊了。"));
  expect([film.question(), film.lines()]).toEqual([undefined, ["今天只有虾。", "那就来一条。", "打烊了。"]]);
});

test.each(["storyboard", "clip"])(
  "a clip that was changed by chat along with its storyboard is not old, unless its user had typed something there: first the %s",
  async (first) => {
    const film = await openFilm();
    // Reads the rows when it is called. After the user has typed the line about shrimps, the same
    // change keeps that line and alters the picture alone.
    const atNight = () => film.rows().map((row, at) => (at === 0 ? row.with(2, "夜里，他揭开锅盖") : row));
    const change = () => {
      const changes = [film.retable(atNight()), film.rewrite(1, { prompt: promptOf("今天有鱼。", "夜里") })];
      return (first === "clip" ? changes.toReversed() : changes).flat();
    };
    await film.say("第一段改成夜里", ...change());
    expect(film.question()).toBeUndefined();

    film.type(film.rows().map((row, at) => (at === 0 ? row.with(3, "老周说：“今天只有虾。”") : row)));
    const { text } = film.question()!;
    // The clip is rewritten, yet it still says the old line. What the user typed remains open, so
    // the question stays word for word.
    await film.say("第一段要下雨", ...film.rewrite(1, { prompt: promptOf("今天有鱼。", "雨夜") }));
    expect(film.question()?.text).toBe(text);
    await film.say("第一段还是改成夜里", ...change());
    expect(film.question()?.text).toBe(text);
    // A new card in place of the old one settles nothing either, as it is laid with the old line
    // again.
    film.remove(1);
    await film.say("第一段重做一条", laid(1, "今天有鱼。"));
    expect(film.question()?.text).toBe(text);
  },
);

test.each([
  ["今天只有虾。", undefined],
  ["今天有鱼。", expect.stringMatching(/^Shot 1 在/)],
])(
  "a clip that is ordered along with a new line of its storyboard, and says %s, is old: %s",
  async (said, old) => {
    const film = await openFilm();
    const rows = film.rows().map((row, at) => (at === 0 ? row.with(3, "老周说：“今天只有虾。”") : row));
    // The prompt comes with the order itself and not by an update before it. Being made after the
    // storyboard changed is not enough: the clip must also say the new line.
    const change = [...film.retable(rows), ...film.order(1, promptOf(said))];
    await film.say("第一句改成今天只有虾，重新生成", ...change);
    expect([film.question()?.text, film.lines()[0]]).toEqual([old, said]);
  },
);

test("a line that is new in the storyboard is still to be told by a clip that got another sky just before", async () => {
  const film = await openFilm();
  const rows = film.rows().map((row, at) => (at === 0 ? row.with(3, "老周说：“今天只有虾。”") : row));
  await film.say(
    "第一段改成夜里，第一句改成今天只有虾",
    ...film.rewrite(1, { prompt: promptOf("今天有鱼。", "夜里") }),
    ...film.retable(rows),
  );
  expect(film.question()?.text).toMatch(/^Shot 1 在/);
});

test("in a storyboard that numbers no clips, one is old for as long as it says what stood there", async () => {
  const film = await openFilm(
    COLUMNS.toSpliced(1, 1),
    ROWS.map((row) => row.toSpliced(1, 1)),
  );
  // With 分段 gone, place 2 holds the words. The middle shot stays wordless, so two lines face two
  // clips that no number ties to them.
  const told = (first: string, last: string) =>
    film.rows().map((row, at) => row.with(2, [first, "无台词", last][at]!));
  film.type(told("老周说：“今天只有虾。”", "阿琴说：“虾也行。”"));
  // Both lines are new, and one clip is rewritten at a time. After the first the question must
  // still be there, or its `wish` could not be read for the second.
  await film.say(film.question()!.wish, ...film.rewrite(1, { prompt: promptOf("今天只有虾。") }));
  await film.say(film.question()!.wish, ...film.rewrite(2, { prompt: promptOf("虾也行。") }));
  expect([film.question(), film.lines()]).toEqual([undefined, ["今天只有虾。", "虾也行。"]]);

  await film.say(
    "两句都改短",
    ...film.rewrite(1, { prompt: promptOf("只有虾。") }),
    ...film.rewrite(2, { prompt: promptOf("也行。") }),
    ...film.retable(told("老周说：“只有虾。”", "阿琴说：“也行。”")),
  );
  expect(film.question()).toBeUndefined();
  // A further row and its clip arrive together. The two older clips say what their rows say and
  // must not become old by the longer table.
  await film.say("再加一段", ...film.retable([...film.rows(), CLOSING.toSpliced(1, 1)]), laid(3, "打烊了。"));
  expect(film.question()).toBeUndefined();
});

test("a clip that is rewritten one message after its storyboard is old for as long as it does not say the new line", async () => {
  const film = await openFilm();
  const cry = film
    .rows()
    .map((row, at) => (at === 0 ? row.with(0, "Shot 1｜0–4s").with(3, "老周说：“有虾。”") : row));
  await film.say("第一句改成有虾", ...film.retable(cry));
  const { text } = film.question()!;
  // A trap: 有虾 is in the prompt, but as something on the table, while the spoken line is 嗯。 Words
  // that are seen do not count as said.
  await film.say(
    "第一段要下雨，桌上有虾",
    ...film.rewrite(1, { prompt: promptOf("嗯。", "桌上有虾的雨夜") }),
  );
  expect(film.question()?.text).toBe(text);
  await film.say("第一段重做", ...film.rewrite(1, { prompt: promptOf("有虾。") }));
  expect([film.question(), film.lines()[0]]).toEqual([undefined, "有虾。"]);
});

test("a clip that has only the new line of its storyboard is still old for what else was changed there", async () => {
  const film = await openFilm();
  const [first, second, ...others] = film.rows();
  // Both shots belong to Clip01: one gets a new line, the other a new picture.
  film.type([first!.with(3, "老周说：“有虾。”"), second!.with(2, "他吹熄了蜡烛"), ...others]);
  await film.say("第一句改成有虾", ...film.rewrite(1, { prompt: promptOf("有虾。") }));
  // The line is settled and the candle is not, so the question now begins with Shot 2.
  expect([film.question()?.text, film.lines()[0]]).toEqual([expect.stringMatching(/^Shot 2 在/), "有虾。"]);
});
