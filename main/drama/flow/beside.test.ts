/*
 * Tests what happens when a user with a finished film, or one in the making, asks for something
 * more: a clip or list beside it, another version of a clip, a rewritten storyboard, or work by a
 * script. Most tests first run ORDER to get a film on the studio's canvas, then script the model's
 * next tool calls through the prompter and compare refusals and canvas nodes. The studio keeps its
 * canvas, prompter and reading from run to run, so the order of runs within a test matters.
 */
import { expect, test } from "vitest";
import { COLUMNS, storyboardOf } from "../../../practice/chat/drama/story";
import { openStudio, type Studio } from "../../../tests/support/studio";
import { bringStoryboard } from "./given.fixture";

const ORDER = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：桂花米糕" };
const FILM = "《母亲离家》";

const clip = (args: object) => ({
  tool: "generate_video",
  args: { prompt: "店员把蒸笼端到窗口，队伍慢慢往前挪", seconds: 5, ...args },
});
const list = (columns: string[], ...rows: string[][]) => ({
  tool: "canvas_write_table",
  args: { title: "片头分镜", columns, rows },
});
const OPENING = ["Shot 1｜0–5s", "Clip1｜片头", "门头，灯牌亮起", "老板【笑】「今天也现蒸」", "引入"];

/**
 * Each step is given out once, refused or not, so a refused call is followed by the next step and
 * not tried again. When the steps run out, a plain reply ends the run.
 */
function order(studio: Studio, ...steps: object[]) {
  studio.prompter = () => steps.shift() ?? { reply: "好了。" };
  return studio.run({ message: "片子以外再要点别的" });
}

// The last value is the group that the new node should have. A clip that claims the film's own
// group loses it, while the names of other groups stay, even one that begins with the film's
// title.
test.each([
  ["an opening", clip({ title: "片头" }), undefined],
  [
    "an ending in the film's own group",
    clip({ title: "片尾", segment_group: FILM, segment_index: 3 }),
    undefined,
  ],
  ["a first clip of others", clip({ title: "排队", segment_group: "门店", segment_index: 1 }), "门店"],
  [
    "one of the film's bloopers",
    clip({ title: "笑场", segment_group: `${FILM}花絮`, segment_index: 1 }),
    `${FILM}花絮`,
  ],
  ["a shot list with the film's columns", list(COLUMNS, OPENING), undefined],
  [
    "a shot list with the film's columns and as many rows",
    list(
      COLUMNS,
      ...Array.from({ length: 9 }, (_, at) => [
        `Shot ${at + 1}｜${2 * at}–${2 * at + 2}s`,
        ...OPENING.slice(1),
      ]),
    ),
    undefined,
  ],
  [
    "a shot list of its own",
    list(["镜号", "画面", "台词"], ["1", "门头", "无"], ["2", "蒸笼", "无"]),
    undefined,
  ],
])("beside a film %s is simply made, however the message is read", async (_, step, group) => {
  // Every case runs under three readings of the message, each in a fresh studio, since a node left
  // from one would be counted in the next.
  for (const [wants, stepByStep] of [["change"], ["beside"], ["beside", true]] as const) {
    const studio = openStudio();
    await studio.run({ ...ORDER, stepByStep });
    // A deep copy, because nodes changed in place would otherwise change the expectation with
    // them.
    const film = structuredClone(studio.canvas.nodes);
    studio.reading = { film: 1, wants };
    const { refusals } = await order(studio, step);
    // New nodes are expected behind the film's. Anything in others means that the step made more
    // than the one node asked for.
    const [made, ...others] = studio.canvas.nodes.slice(film.length);
    const { title } = step.args as { title: string };
    expect([refusals, made?.title, made?.segment_group, others]).toEqual([[], title, group, []]);
    expect(studio.canvas.nodes.slice(0, film.length)).toEqual(film);
  }
});

// Two ways to point at the film's second clip: by its title alone, or under another title by group
// and index, with the group written without its 《》 and with a number added.
test.each([{ title: "第二段" }, { title: "特写", segment_group: "母亲离家 2", segment_index: 2 }])(
  "a clip that the storyboard has is audited before it is paid for: %j",
  async (args) => {
    const studio = openStudio();
    await studio.run(ORDER);
    const { refusals } = await order(studio, clip(args));
    expect(refusals).toEqual([expect.stringContaining("请先调用 audit_video_prompt")]);
  },
);

test.each([
  ["ready", ""],
  ["empty", "Seen from the street. "],
])(
  "of a film whose clips are %s another version of one lies beside it, and no opening that was audited",
  async (status, words) => {
    const studio = openStudio();
    await studio.run(ORDER);
    const clips = studio.canvas.of("video");
    // The status is set by hand, so the same film serves for both rows; the row with empty clips
    // also changes the prompt by putting words in front.
    for (const one of clips) one.status = status;
    const { prompt, seconds, reference_node_ids } = clips[1]!;
    const again = { title: "第二段", prompt: words + prompt, seconds, reference_node_ids };
    // The first audit mixes an opening with a clip of the film and is refused. The second has the
    // clip alone and passes, and the generate call then relies on it, giving no prompt of its own.
    const { refusals } = await order(
      studio,
      { tool: "audit_video_prompt", args: { clips: [{ title: "片头", prompt: "门头亮起灯牌" }, again] } },
      { tool: "audit_video_prompt", args: { clips: [again] } },
      { tool: "generate_video", args: { audited: true, segment_group: FILM } },
    );
    expect(refusals).toEqual([expect.stringMatching(/「片头」不在这部片子的分镜里.*segment_index/)]);
    // The film has two clips, so the new version is the third video. It carries index 2 although
    // no call gave one.
    expect(studio.canvas.of("video").slice(2)).toMatchObject([{ title: "第二段", segment_index: 2 }]);
  },
);

test("a storyboard that is written anew is known by its lines, whatever it and its columns are called", async () => {
  const studio = openStudio();
  await studio.run(ORDER);
  const [table] = studio.canvas.of("table");
  const columns = ["镜", "段落", "画面", "谁说什么", "作用"];
  // Only the purpose column differs, so the spoken lines in column 3 are what is left to recognise
  // the storyboard by. with returns new rows and leaves those on the canvas as they are.
  const rows = table!.rows.map((row: string[]) => row.with(4, "换个收法"));
  await order(
    studio,
    { tool: "audit_dialogue", args: { columns, rows } },
    { tool: "canvas_write_table", args: { title: "新版分镜", audited: true } },
  );
  // The same id and a single table show that the card was rewritten in place and no second one
  // laid beside it.
  expect(studio.canvas.of("table")).toMatchObject([{ id: table!.id, columns, rows }]);
});

test.each([
  ["整片压到15秒", 60, 15, "《短版》"],
  ["整片压到15秒", 30, 14, "《短版》"],
  ["台词全部重写，搞笑一点", 30, 26, "分镜剧本 · 《账本风波》（搞笑版）"],
  ["换个故事", 30, 36, "《新来的邻居》"],
])(
  "a story that is written anew keeps its storyboard's card: %s, %i s, then %i s",
  async (message, from, to, title) => {
    const studio = openStudio();
    // The order's 30 seconds are replaced by the starting length, so the first row begins with a
    // film of 60.
    await studio.run({ ...ORDER, message: ORDER.message.replace("30", `${from}`) });
    const [table] = studio.canvas.of("table");
    // Putting 哦 before the closing quote alters each quoted line, so here, unlike in the test
    // above, the card cannot be found by equal lines.
    const written = storyboardOf(to, "桂花米糕").map((row) => row.with(3, row[3].replace("」", "哦」")));
    const steps = [
      { tool: "audit_dialogue", args: { columns: COLUMNS, rows: written } },
      { tool: "canvas_write_table", args: { title, audited: true } },
    ];
    studio.prompter = () => steps.shift() ?? { reply: "好了。" };
    await studio.run({ message });
    expect(studio.canvas.of("table")).toMatchObject([{ id: table!.id, rows: written }]);
  },
);

test("a script may work on a film that is done", async () => {
  const studio = openStudio();
  await studio.run(ORDER);
  const briefs: string[] = [];
  const codeAgent = {
    async run({ brief }: { brief: string }) {
      briefs.push(brief);
      return { ok: true, status: "completed", summary: "好了" };
    },
  };
  // The prompter is asked again after the script has run; by then a brief is recorded, and it
  // replies instead of delegating a second time.
  studio.prompter = () => (briefs.length > 0 ? { reply: "好了。" } : { kind: "delegate", brief: "加字幕" });
  await studio.run({ message: "给片子加上中文字幕", codeAgent, workspaceRoot: "/ours" });
  expect(briefs).toEqual(["加字幕"]);
});

test("a storyboard that its user has brought is changed at its pause, also after a break, and no other clip has its lines", async () => {
  const studio = openStudio();
  const { reading } = await bringStoryboard(studio);
  // The first run reads the brought storyboard and then stops at the pause of a film made step by
  // step.
  const steps = [reading, { reply: "就拍这张。" }];
  studio.prompter = () => steps.shift();
  const film = { skillId: "duanju-poxi", stepByStep: true };
  await studio.run({ ...film, message: "产品：吸水巾。照画布上的分镜拍" });
  studio.reading = { film: 1, wants: "beside" };
  const beside = await order(studio, clip({ title: "排队", segment_index: 1 }));
  studio.reading = undefined;
  // This breaks the run that carries the wish for a new first line. The next run says only 继续 and
  // its prompter gives no step, so the wish has to outlast the break to reach the table.
  studio.prompter = () => {
    throw new Error("网络断了");
  };
  await studio.run({ ...film, message: "第一句改成「今天谁也别想走出这门」" });
  studio.prompter = () => undefined;
  const changed = await studio.run({ ...film, message: "继续" });
  expect([beside.refusals, changed.refusals]).toEqual([[], []]);
  expect(studio.canvas.of("table")[0]!.rows[0][3]).toContain("今天谁也别想走出这门");
});
