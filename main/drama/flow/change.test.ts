/*
 * Runs whole film orders against a studio with a scripted model, then checks the prompts,
 * storyboard rows, refusals and record that a follow-up message leaves behind. A first run with
 * the standard order usually fills the canvas. The test then edits the canvas by hand or sets
 * `studio.prompter`, sends another message and reads the canvas again. What the prompter returns
 * stands for the model's next answer, and undefined leaves that answer to the practice model.
 * Scripts are lists emptied by `shift`, so their order is the order of the model's calls. The
 * canvas is live: a test that needs the former state has to copy it before the next run.
 */
import { expect, test } from "vitest";
import { dramaAnswer } from "../../../practice/chat/drama";
import { openStudio, type Studio } from "../../../tests/support/studio";
import { COMPILER_SYSTEM } from "../clips/compile-prompts";

/**
 * The follow-up runs spread this order and replace its message, so the skill stays the same while
 * the product and length are left out. Its 30 seconds give a film of two clips, on which many
 * expectations below depend.
 */
const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };

test.each(["分镜剧本 · 《母亲离家》修改版", "母亲离家"])(
  "a film keeps its name and clips when the model calls its storyboard %s",
  async (title) => {
    const studio = openStudio();
    await studio.run(POXI);
    // Only the storyboard's title is swapped. Every other answer passes through as the practice
    // model gave it, so a failure can come from nothing but the name.
    studio.prompter = (asked) => {
      const answer = dramaAnswer(asked) as { tool?: string; args?: object } | undefined;
      return answer?.tool === "canvas_write_table" ? { ...answer, args: { ...answer.args, title } } : answer;
    };
    const { reply } = await studio.run({ ...POXI, message: "第一句改成「今天谁也别想走出这门」" });
    const clips = studio.canvas.of("video").map(({ prompt }) => prompt.includes("今天谁也别想走出这门"));
    // The list of clips is compared whole: the first has the new line, the second does not, and a
    // third clip made under the new title would fail the test.
    expect([reply.includes("《母亲离家》全流程已落地"), clips]).toEqual([true, [true, false]]);
  },
);

test.each([
  ["", false],
  [", also beside one that was typed into the storyboard", true],
])("a line that its model only calls changed is changed before the clips are made%s", async (_, isTyped) => {
  const studio = openStudio();
  await studio.run(POXI);
  const row = studio.canvas.of("table")[0]!.rows[3];
  // Writing into the row without a run is how these tests have the user type into the canvas. The
  // pattern takes what stands between the first 「 and the last 」, so the speaker before it and the
  // length behind it stay.
  if (isTyped) row[3] = row[3].replace(/「.*」/, "「你先把话给我说清楚」");
  // The one scripted answer claims the change without calling a tool. Once it is taken, `shift`
  // gives undefined and the practice model answers, so the line can reach the clip only if the
  // model is asked again after its claim.
  const claims: unknown[] = [{ reply: "第一句台词已经改成「今天谁也别想走出这门」啦！" }];
  // Requests to the compiler are let through before `shift` is reached. Otherwise one of them
  // could use up the claim that is meant for the chat model.
  studio.prompter = ({ system }) => (system === COMPILER_SYSTEM ? undefined : claims.shift());
  const { refusals } = await studio.run({ ...POXI, message: "第一句改成「今天谁也别想走出这门」" });
  expect([refusals, studio.canvas.of("video")[0]!.prompt.includes("今天谁也别想走出这门")]).toEqual([
    [],
    true,
  ]);
});

// The number is how many readings the message may cost: none where it names the film, one where it
// does not, and two where the clips are finished as well. A case without a fourth value leaves its
// clips "empty".
test.each([
  ["《母亲离家》的分镜表改过了，请照它更新视频节点", 0],
  ["分镜我改过了，更新一下视频", 1],
  // A finished clip still shows the old line.
  ["分镜我改过了，更新一下视频", 2, "ready"],
])(
  "who has the clips follow the storyboard gets the answer that they do, and nobody asks whether it is true: %s (%i)",
  async (message, read, status = "empty") => {
    const studio = openStudio();
    await studio.run(POXI);
    const row = studio.canvas.of("table")[0]!.rows[0];
    row[3] = row[3].replace(/「.*」/, "「你先把话给我说清楚」");
    for (const clip of studio.canvas.of("video")) clip.status = status;
    // The model answers with words alone, so whatever updates the clips is not a tool call of its
    // own.
    studio.prompter = ({ system }) =>
      system === COMPILER_SYSTEM ? undefined : { reply: "各段都更新好了。" };
    // The first run may have been read too, so the count is taken here and only the difference is
    // compared.
    const asked = studio.readings.length;
    const { reply } = await studio.run({ ...POXI, message });
    expect([reply.includes("更新好了"), studio.readings.length - asked]).toEqual([true, read]);
  },
);

// Each case gives the end of the new prompt, how often the model sends it, and whether the clip
// takes it. The last one also speaks of something unchanged, but of people in the picture and not
// of the text before, so it is taken at once.
test.each([
  ["（前文不变）", 1, false],
  // Who was told and writes it again means it.
  ["（前文不变）", 2, true],
  ["其他人不变。", 1, true],
])(
  "a clip keeps its prompt when the new one only points to it: %s %i times",
  async (more, times, isTaken) => {
    const studio = openStudio();
    await studio.run(POXI);
    const { id, prompt: before } = studio.canvas.of("video")[0]!;
    const prompt = `镜头从窗外推进来。${more}`;
    // The same call is repeated as it is. With one step the model gives in after the first attempt
    // and ends with its reply; with two it insists, and the second attempt goes through.
    const steps = Array(times).fill({ tool: "canvas_update_node", args: { id, prompt } });
    studio.prompter = () => steps.shift() ?? { reply: "改好了。" };
    await studio.run({ ...POXI, message: "第一段镜头改成从窗外推进来" });
    expect(studio.canvas.of("video")[0]!.prompt).toBe(isTaken ? prompt : before);
  },
);

test("the first of two films keeps its storyboard's title when the model takes the one that it was told last", async () => {
  const studio = openStudio();
  // A function, because the titles are read twice: once after the second film has been renamed and
  // once after the last run.
  const titles = () => studio.canvas.of("table").map(({ title }) => title);
  await studio.run(POXI);
  await studio.run({ ...POXI, message: "再来一条，目标时长：30秒。产品：竹编灯" });
  const [, second] = studio.canvas.of("table");
  // The two films would be hard to tell apart by a title that the practice model gave both, so the
  // second gets one of its own. `before` has to be read after this line, or the comparison at the
  // end would miss it.
  second!.title = "分镜剧本 · 《遗产条件》";
  const before = titles();
  studio.prompter = (asked) => {
    const answer = dramaAnswer(asked) as { tool?: string; args?: object } | undefined;
    if (answer?.tool !== "canvas_write_table") return answer;
    // Collects the storyboard titles from all turns in the order in which they were told. The
    // model then takes the last of them, whichever film it belongs to, and writes the changed
    // storyboard under it.
    const told = asked.turns.flatMap(({ text }) => text.match(/分镜剧本 · 《.+?》/g) ?? []);
    return { ...answer, args: { ...answer.args, title: told.at(-1) } };
  };
  studio.reading = { film: 2, wants: "change" };
  // The history points to the second film while the message speaks of the first, so the nearest
  // film is not the one that is meant.
  const history = [{ role: "assistant", content: "好了。", nodes: [{ id: second!.id }] }];
  await studio.run({ ...POXI, history, message: "第一条的第一句改成「今天谁也别想走出这门」" });
  // Both halves matter: the titles show that no storyboard was renamed or added, and the row shows
  // that the change still landed in the first film.
  expect([titles(), studio.canvas.of("table")[0]!.rows[0][3]]).toEqual([
    before,
    expect.stringContaining("别想走出"),
  ]);
});

test.each([true, false])(
  "how a film is made is told until one of its clips is ordered: ordered %s",
  async (isOrdered) => {
    const studio = openStudio();
    await studio.run(POXI);
    studio.prompter = (asked) => {
      // An answer with a reply is the one that ends the model's turn. The status is set at that
      // moment, when the new prompts are written but the closing words to the user are not yet put
      // together.
      const answer = dramaAnswer(asked) as { reply?: string } | undefined;
      // The clips are ordered by the message that had them written anew.
      if (isOrdered && answer?.reply) studio.canvas.of("video")[0]!.status = "generating";
      return answer;
    };
    const { reply } = await studio.run({
      ...POXI,
      message: "第一句改成「今天谁也别想走出这门」，改好就出片",
    });
    // The closing message comes in both cases. Only its part on the next step depends on whether a
    // clip is already being made.
    expect([reply.includes("全流程已落地"), reply.includes("下一步")]).toEqual([true, !isOrdered]);
  },
);

test("a film is found by its storyboard's title, whatever the model has called its clips", async () => {
  const studio = openStudio();
  const skillId = "xiju-daihuo";
  for (const [title, product] of [
    ["母亲离家", "旋转拖把"],
    ["客厅风波", "保温杯"],
  ]) {
    // The answer is changed as JSON text, which replaces the title wherever it occurs, in calls as
    // well as in prose. The second replacement gives the clips the product as their group, so
    // storyboard and clips end up with different names. For a request that has no answer,
    // `JSON.stringify` gives undefined and `?.` passes it on.
    studio.prompter = (asked) =>
      JSON.stringify(dramaAnswer(asked))
        ?.replaceAll("这个家谁说了算", title!)
        .replace(/("segment_group":)"[^"]+"/g, `$1"${product}"`);
    await studio.run({ skillId, message: `目标时长：30秒。产品：${product}` });
  }
  // From here on the practice model answers unchanged. The rewriting above would otherwise put the
  // second film's names into this change.
  studio.prompter = () => undefined;
  const line = "今天谁也别想走出这门";
  await studio.run({ skillId, message: `《母亲离家》的第一句改成「${line}」` });
  const told = studio.canvas.of("video").filter(({ prompt }) => prompt.includes(line));
  // The groups are compared as a list, so exactly one clip may say the line, and it has to be one
  // of the first film's, whose group is its product and not 《母亲离家》.
  expect(told.map(({ segment_group }) => segment_group)).toEqual(["旋转拖把"]);
});

// The picture is the same in both cases, and the message alone decides: one more portrait for
// another use leaves the lead in the clip, while asking for the lead in profile replaces it.
test.each([
  ["再画一张林晚的侧面照，朋友圈用", false],
  ["林晚换成侧脸的", true],
])(
  "a picture with a longer title takes the lead's place only when it is to: %s",
  async (message, isOther) => {
    const studio = openStudio();
    await studio.run(POXI);
    const lead = studio.canvas.of("image").find(({ title }) => title === "角色_1_主角林晚")!;
    // The new title begins with the whole title of the lead, so a comparison by the beginning of
    // the title would take the two for the same picture.
    const args = { title: `${lead.title}_侧面照`, prompt: `${lead.prompt}侧脸。`, ratio: "9:16" };
    const steps = [{ tool: "generate_image", args }, { reply: "画好了。" }];
    studio.prompter = () => steps.shift();
    await studio.run({ ...POXI, message });
    const [clip] = studio.canvas.of("video");
    expect(clip!.reference_node_ids.includes(lead.id)).toBe(!isOther);
    // Where the picture was exchanged, the last request has to tell the model what was still drawn
    // after the old one. Where it was not, that notice would be wrong.
    expect(studio.requests.at(-1)!.text.includes("还是照旧图画的")).toBe(isOther);
  },
);

test("a film that has got a new picture takes other lines, too", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  await studio.run({ ...POXI, message: "给女主换件红裙子" });
  // Refusals are taken from this run alone. The picture that was exchanged before must not cause
  // the new line to be turned away.
  const { refusals } = await studio.run({ ...POXI, message: "第一句改成「今天谁也别想走出这门」" });
  const [clip] = studio.canvas.of("video");
  expect([refusals, clip!.prompt.includes("今天谁也别想走出这门")]).toEqual([[], true]);
});

test("a short line that the user has typed into the storyboard stays when another line is changed", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  // The typed cell has a short line and no length behind it, unlike the cells that a model writes.
  // It has to be carried into the clip while the message speaks of another line.
  studio.canvas.of("table").at(-1)!.rows[0][3] = "周桂芬【冷笑压迫】「你给我站住」";
  await studio.run({ ...POXI, message: "第二句改成「三年的钱都是我一个人出的」" });
  const [clip] = studio.canvas.of("video");
  for (const line of ["你给我站住", "三年的钱都是我一个人出的"]) expect(clip!.prompt).toContain(line);
});

test("who has deleted a keyframe and does not pay for another has a line changed all the same", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const { canvas } = studio;
  // The contents are replaced in place, so the canvas keeps the same array and whoever holds it
  // sees the keyframes gone.
  canvas.nodes.splice(0, Infinity, ...canvas.nodes.filter(({ title }) => !title.startsWith("Clip02_KF")));
  const message = "第一句改成「今天谁也别想走出这门」";
  // `confirm` answers no to whatever the program asks. The line must be in the clip nonetheless,
  // and the empty record shows that nothing is noted as left over.
  const { record } = await studio.run({ ...POXI, message, confirm: async () => false });
  expect([canvas.of("video")[0]!.prompt.includes("今天谁也别想走出这门"), record]).toEqual([true, ""]);
});

test("a new line whose clip says the old one in other words is not taken for passed on", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const [clip] = studio.canvas.of("video");
  clip!.status = "ready";
  // The old line is split into two quotes, so it no longer stands in the prompt as a whole. There
  // is nothing to exchange for the new line, and the record has to say that the clips are behind.
  clip!.prompt = clip!.prompt.replace('"三年的开销都是我出的"', '"三年开销" and "都是我出的"');
  const { record } = await studio.run({ ...POXI, message: "第二句改成「这个家的账今天算清楚」" });
  expect(record).toBe("片子的视频节点还没有照新分镜更新");
});

// All cases change the first cell of a finished film. Another tone or another speaker leaves the
// clip behind, whereas a longer time for the same words does not, and neither do new words without
// a tone.
test.each([
  ["louder", "周桂芬【拍桌怒吼】「这里的钱往后都不归你管」2.2s（11字）", true],
  ["by somebody else", "林晚【冷笑压迫】「这里的钱往后都不归你管」2.2s（11字）", true],
  ["more slowly", "周桂芬【冷笑压迫】「这里的钱往后都不归你管」2.6秒（约11字）+0.5s静默", false],
  ["in other words, typed by hand", "周桂芬：今天谁也别想走出这门", false],
])("a clip that is paid for is behind when its line is said %s: %s", async (_, cell, isBehind) => {
  const studio = openStudio();
  await studio.run(POXI);
  for (const clip of studio.canvas.of("video")) clip.status = "ready";
  // The rows are cloned, since editing them directly would change the storyboard on the canvas
  // before the model has written anything.
  const [{ title, columns, rows }] = structuredClone(studio.canvas.of("table")) as [
    Record<string, string[][]>,
  ];
  rows![0]![3] = cell;
  // The write carries a title and `audited` but no rows, so the audit has to come first: it is the
  // step that brings in the changed rows.
  const steps = [
    { tool: "audit_dialogue", args: { columns, rows } },
    { tool: "canvas_write_table", args: { title, audited: true } },
  ];
  studio.prompter = () => steps.shift() ?? { reply: "改好了。" };
  const { record, refusals } = await studio.run({ ...POXI, message: "改一下第一句" });
  expect([refusals, record.includes("片子的视频节点还没有照新分镜更新")]).toEqual([[], isBehind]);
  const told = "其他改动还没有写进视频节点";
  expect(studio.requests.some(({ text }) => text.includes(told))).toBe(isBehind);
});

// `named` is what is laid over the first clip, and at the same time picks the model's second step:
// an object has it rewrite that clip, undefined has it make a new clip that is no part of the
// storyboard.
test.each([
  ["the clip", {}, false],
  ["the clip, which has no number", { title: "短剧", segment_index: undefined }, false],
  ["more than an opening", undefined, true],
])(
  "where the clips do not have the film's name the model hears of a new line, and the film is behind until it writes %s",
  async (_, named, isBehind) => {
    const studio = openStudio();
    const skillId = "xiju-daihuo";
    await studio.run({ skillId, message: POXI.message });
    const [clip] = studio.canvas.of("video");
    // Without a group the clips say nothing of the film they belong to. The second case then takes
    // away the number as well, so that only the canvas itself can tell whose clip it is.
    for (const one of studio.canvas.of("video")) delete one.segment_group;
    Object.assign(clip!, named);
    const [{ title, columns, rows }] = structuredClone(studio.canvas.of("table")) as [
      Record<string, string[][]>,
    ];
    const line = "今天谁也别想走出这门";
    const prompt = clip!.prompt.replace("这里的钱往后都不归你管", line);
    rows![0]![3] = `周桂芬【冷笑压迫】「${line}」2.0s（10字）`;
    // The storyboard is written first and the clip second. Writing the opening instead leaves the
    // film's own clips as they were, which is why the film counts as behind.
    const steps = [
      { tool: "canvas_write_table", args: { title, columns, rows } },
      named
        ? { tool: "canvas_update_node", args: { id: clip!.id, prompt } }
        : { tool: "generate_video", args: { title: "片头", prompt: "门头亮起灯牌", seconds: 4 } },
    ];
    studio.prompter = () => steps.shift() ?? { reply: "改好了。" };
    const { record, refusals } = await studio.run({ skillId, message: `第一句改成「${line}」` });
    expect([refusals, record.includes("还没有照新分镜更新")]).toEqual([[], isBehind]);
    // The model is told in each case, also where it then writes the clip, because the notice
    // follows the storyboard and comes before the second step.
    expect(studio.requests.some(({ text }) => text.includes("其他改动还没有写进视频节点"))).toBe(true);
  },
);

test.each(["xiju-daihuo", "duanju-poxi"])(
  "whoever changes the storyboard of %s as they are told to is not refused",
  async (skillId) => {
    const studio = openStudio();
    await studio.run({ ...POXI, skillId });
    const [{ title, columns, rows }] = structuredClone(studio.canvas.of("table")) as [
      Record<string, string[][]>,
    ];
    rows![0]![3] = "周桂芬【冷笑压迫】「今天谁也别想走出这门」2.0s（10字）";
    const audited = [
      { tool: "audit_dialogue", args: { columns, rows } },
      { tool: "canvas_write_table", args: { title, audited: true } },
    ];
    // Left open until the model is first asked, since the steps depend on what it is told then.
    let steps: unknown[] | undefined;
    studio.prompter = ({ system, turns }) => {
      if (!system.includes("<skill ")) return undefined;
      // The model does as its instructions say: it audits first where they ask for that, and
      // writes the table directly where they do not. `??=` makes the choice once, so later calls
      // go on with the same list.
      steps ??= turns.some(({ text }) => text.includes("改分镜：audit_dialogue"))
        ? audited
        : [{ tool: "canvas_write_table", args: { title, columns, rows } }];
      return steps.shift() ?? { reply: "改好了。" };
    };
    const { refusals } = await studio.run({ ...POXI, skillId, message: "改一下第一句" });
    expect([refusals, studio.canvas.of("table")[0]!.rows]).toEqual([[], rows]);
  },
);

test("where a film's clips were deleted nobody is told to look for them", async () => {
  const studio = openStudio();
  const order = { ...POXI, skillId: "xiju-daihuo" };
  await studio.run(order);
  // Everything but the videos stays, so the storyboard is still there to be changed while it has
  // no clips to follow it.
  studio.canvas.nodes.splice(0, Infinity, ...studio.canvas.nodes.filter(({ type }) => type !== "video"));
  await studio.run({ ...order, message: "第一句改成「今天谁也别想走出这门」" });
  expect(studio.canvas.of("table")[0]!.rows[0][3]).toContain("今天谁也别想走出这门");
  expect(studio.requests.at(-1)!.text).not.toContain("已经生成的成片");
});

test("a trailer that says a film's lines brings none of its clips up to date", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const [clip] = studio.canvas.of("video");
  clip!.status = "ready";
  // The trailer takes over the first clip's prompt, length and pictures, and so says the film's
  // lines word for word. It has a title but neither a group nor a number.
  const { prompt, seconds, reference_node_ids } = clip!;
  const { id, rows } = studio.canvas.of("table")[0]!;
  // `with` returns a copy of the row, so the picture column gets its rain without touching the
  // canvas.
  const rainy = rows.map((row: string[]) => row.with(2, `${row[2]}，窗外下着雨`));
  const steps = [
    { tool: "canvas_update_node", args: { id, rows: rainy } },
    { tool: "generate_video", args: { title: "预告", prompt, seconds, reference_node_ids } },
  ];
  studio.prompter = () => steps.shift() ?? { reply: "好了。" };
  const { record, refusals } = await studio.run({ ...POXI, message: "全片改成下雨天，再剪个预告" });
  expect([refusals, record]).toEqual([[], expect.stringContaining("还没有照新分镜更新")]);
});

test("where a paid film loses a shot, the lines behind it do not slip into other clips", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, message: "目标时长：60秒。产品：旋转拖把" });
  const clips = studio.canvas.of("video");
  const before = clips.map(({ prompt }) => prompt);
  for (const clip of clips) clip.status = "ready";
  const { columns, rows } = studio.canvas.of("table")[0]!;
  // The gap in the pattern leaves out the second shot. What remains is the first, the third and
  // the rest, without a copy of the lost one.
  const [first, , third, ...others] = rows;
  // The first shot now ends at 7.5 seconds and the third begins there, so the film has no hole
  // where the second shot was.
  const longer = [first![0].replace(/–.*/, "–7.5s"), third![0].replace(/\d+–/, "7.5–").replace("3｜", "2｜")];
  // All rows are numbered anew from 1 by their place: the former shot 4 stands at index 2 and
  // becomes 3.
  const left = [first!.with(0, longer[0]), third!.with(0, longer[1]), ...others].map((row, index) =>
    row.with(0, row[0].replace(/\d+(?=｜)/, `${index + 1}`)),
  );
  const steps = [
    { tool: "audit_dialogue", args: { columns, rows: left } },
    { tool: "canvas_write_table", args: { title: "分镜剧本 · 《母亲离家》", audited: true } },
  ];
  studio.prompter = () => steps.shift() ?? { reply: "第二镜去掉了。" };
  const { record, refusals } = await studio.run({ ...POXI, message: "去掉第二镜" });
  expect(refusals).toEqual([]);
  // Every line behind the gap has moved up by one shot. Paid clips must keep the prompts they were
  // made from, and the record says instead that they are behind.
  expect(clips.map(({ prompt }) => prompt)).toEqual(before);
  expect(record).toBe("片子的视频节点还没有照新分镜更新");
});

test("of two paid clips that are changed, the one that the model has not rewritten yet is known as old", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const clips = studio.canvas.of("video");
  for (const clip of clips) clip.status = "ready";
  const [table] = studio.canvas.of("table");
  const rows = structuredClone(table!.rows).map((row: string[]) => row.with(2, `${row[2]}，窗外下着雨`));
  // Reads the prompt when it is called, so a later rewrite starts from what the clip says by then.
  const rewrite = (clip: number) => {
    const { id, prompt } = clips[clip]!;
    return { tool: "canvas_update_node", args: { id, prompt: `${prompt} Rain.` } };
  };
  // Rain is added to every shot, but of the two clips only the second is rewritten before the
  // model says that it is done.
  const steps: object[] = [
    { tool: "audit_dialogue", args: { columns: table!.columns, rows } },
    { tool: "canvas_write_table", args: { title: table!.title, audited: true } },
    rewrite(1),
    { reply: "改好了。" },
  ];
  studio.prompter = () => steps.shift() ?? { reply: "好的。" };
  const { record } = await studio.run({ ...POXI, message: "全片改成下雨天" });
  expect(record).toContain("片子的视频节点还没有照新分镜更新");
  // Looks into the last request of a further run. It starts at the last turn that introduces the
  // film, so a notice left over from an earlier message is not found again.
  const told = async (message: string) => {
    await studio.run({ ...POXI, message });
    const { turns } = studio.requests.at(-1)!;
    const begun = turns.findLastIndex(({ text }) => text.startsWith("[system] 这部片子已经在画布上"));
    return turns.slice(begun).find(({ text }) => text.startsWith("[system] 分镜已改"))?.text;
  };
  // `\S*` allows no blank, so no further shot name can stand between Shot 4 and the closing words.
  // The shots of the clip that was rewritten are thus not listed as old.
  expect(await told("谢谢")).toMatch(/Shot 1｜.*Shot 4｜\S* 的其他改动/);
  steps.push(rewrite(0));
  await told("第一段也改一下");
  // Once the first clip is rewritten too, the notice is gone and the rows kept as filmed are the
  // rainy ones.
  expect([await told("谢谢"), table!.filmed.rows]).toEqual([undefined, rows]);
});

test("a film has one storyboard, whatever was changed by message, and what is typed there is filmed", async () => {
  const studio = openStudio();
  const order = { ...POXI, stepByStep: true };
  await studio.run(order);
  const message = "第二句改成「三年的钱都是我一个人出的」";
  let last = await studio.run({ ...order, message });
  const [table, ...others] = studio.canvas.of("table");
  expect(others).toEqual([]);
  // Typed while the film waits between two steps, after the message has changed another line. Both
  // have to be in the clip that is made later.
  table!.rows[0][3] = "周桂芬【冷笑压迫】「这本账往后都归我来管」";
  // The two resumptions carry the film on through its pictures and its clips; the names in the
  // list merely tell which is which.
  for (const _ of ["pictures", "clips"]) last = await studio.resume(last);
  const [clip] = studio.canvas.of("video");
  for (const line of ["这本账往后都归我来管", "三年的钱都是我一个人出的"])
    expect(clip!.prompt).toContain(line);
  await studio.run({ ...POXI, message: "目标时长：30秒。产品：保温杯" });
  // A second order does get a storyboard of its own, so the rule holds for each film and not for
  // the canvas.
  expect(studio.canvas.of("table")).toHaveLength(2);
});

test("what was typed into the storyboard of a finished film and what is asked for beside it are both filmed", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const [row] = studio.canvas.of("table")[0]!.rows;
  row[3] = row[3].replace(/「.*」/, "「你先把话给我说清楚」");
  await studio.run({ ...POXI, message: "第二句改成「三年的钱都是我一个人出的」" });
  const [clip] = studio.canvas.of("video");
  for (const line of ["你先把话给我说清楚", "三年的钱都是我一个人出的"]) expect(clip!.prompt).toContain(line);
  // What the model is told to copy is the storyboard with it.
  const parts = studio.requests
    .at(-1)!
    .turns.find(({ text }) => text.startsWith("[system] 这部片子现在用的"));
  expect(parts!.text).toContain("你先把话给我说清楚");
});

test("at a pause the user's message is the last word, whatever has changed on the canvas meanwhile", async () => {
  const studio = openStudio();
  const order = { ...POXI, stepByStep: true };
  // One step has already been resumed, so there are pictures on the canvas and one of them can be
  // deleted before the message comes.
  await studio.resume(await studio.run(order));
  const { canvas } = studio;
  canvas.of("table")[0]!.rows[0][3] = "周桂芬【冷笑压迫】「这本账往后都归我来管」";
  canvas.nodes.splice(canvas.nodes.indexOf(canvas.of("image").at(-1)!), 1);
  // The number of requests so far is also the index of the first one that the next run sends.
  const begun = studio.requests.length;
  const message = "第二句改成「三年的钱都是我一个人出的」";
  await studio.run({ ...order, message });
  const told = studio.requests[begun]!.turns.map(({ text }) => text);
  for (const fact of ["画布上已经没有", "这本账往后都归我来管"]) expect(told.join()).toContain(fact);
  // The facts about the canvas have to stand before the message: in the last place they would be
  // what the model answers.
  expect(told.at(-1)).toBe(message);
});

test("what the user types into the storyboard while the model rewrites it is not written over", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const [table] = studio.canvas.of("table");
  const { columns, rows } = structuredClone(table!);
  const line = "周桂芬【冷笑压迫】「这本账往后都归我来管」";
  const write = { tool: "canvas_write_table", args: { title: table!.title, audited: true } };
  const steps = [{ tool: "audit_dialogue", args: { columns, rows } }, write];
  studio.prompter = () => {
    // Two steps are left when the model is asked for the first time. The user's line arrives after
    // the rows were cloned, so what the model audits and writes is already out of date in this
    // cell.
    if (steps.length === 2) table!.rows[0][3] = line;
    return steps.shift() ?? { reply: "好的。" };
  };
  await studio.run({ ...POXI, message: "第二句改一下" });
  expect(table!.rows[0][3]).toBe(line);
});

/** Has the model change a film's first clip alone, as models do for a single line. */
async function changeClip(studio: Studio, ...changes: [string, string][]) {
  const [clip] = studio.canvas.of("video");
  // The pairs are applied in turn, each to the result of the one before, and each replaces the
  // first place where its old text stands.
  const prompt = changes.reduce((text, [old, fresh]) => text.replace(old, fresh), clip!.prompt);
  const steps = [{ tool: "canvas_update_node", args: { id: clip!.id, prompt } }];
  studio.prompter = () => steps.shift() ?? { reply: "改好了。" };
  await studio.run({ ...POXI, message: "第一段改一改" });
  // Sets the prompter back, so a test that needs a script of its own has to set it after this
  // call.
  studio.prompter = () => undefined;
  // Makes sure that the clip took the text exactly as written before a test builds on it.
  expect(clip!.prompt).toBe(prompt);
}

const [SECOND, CHANGED] = ["三年的开销都是我出的", "水电煤气都是我交的"];
/**
 * Keeps the shot's mark at its beginning, so the replaced prompt still shows where the first shot
 * starts.
 */
const RAIN = "[Shot 1] Rain on the window. ";
// A new length has the clips written anew, 15 seconds as 8 and 7, and there the change made in the
// clip is lost. The other cases keep the clips at 15 seconds and keep the rain.
test.each([
  ["another line", "第三句改成「钥匙我也带走了」", [CHANGED, "钥匙我也带走了"], [15, 15]],
  ["the same line", "第二句改成「账单都在我这儿」", ["账单都在我这儿"], [15, 15]],
  ["the film's length, and with it its clips", "整片改成15秒", [], [8, 7]],
])(
  "what a message has changed in a clip alone stays until the next one changes %s",
  async (_, message, lines, seconds) => {
    const studio = openStudio();
    await studio.run(POXI);
    await changeClip(studio, [SECOND, CHANGED], ["[Shot 1] ", RAIN]);
    const { record, refusals } = await studio.run({ ...POXI, message });
    const clips = studio.canvas.of("video");
    expect([refusals, clips.map((clip) => clip.seconds)]).toEqual([[], seconds]);
    expect(record).not.toContain("还没有照新分镜更新");
    for (const part of lines) expect(clips[0]!.prompt).toContain(part);
    if (lines.length > 0) expect(clips[0]!.prompt).toContain(RAIN);
    expect(clips[0]!.prompt.includes(SECOND)).toBe(lines.length === 0);
    // Who loses it hears of it.
    const isTold = studio.requests.some(({ text }) => text.includes("现在又是分镜里的写法"));
    expect(isTold).toBe(lines.length === 0);
  },
);

type Rows = string[][];
/**
 * Replaces everything from the first 「 to the end of the cell. From 周桂芬【冷笑压迫】「…」2.2s（11字） the
 * speaker and tone stay, while the length and the count of characters, which belonged to the old
 * words, go.
 */
const spokenAs = (line: string, cell: string) => cell.replace(/「.*/, `「${line}」`);
test.each<[string, (rows: Rows) => Rows, string[]]>([
  [
    "its model makes the film a second shorter with another line",
    (rows) => {
      // With the time taken off, the other cells move down by one: the dialogue in column 3 is
      // `last[2]`.
      const [time, ...last] = rows.at(-1)!;
      return rows.with(-1, [
        time!.replace("30s", "29s"),
        ...last.with(2, spokenAs("想要就早点下单", last[2]!)),
      ]);
    },
    [CHANGED, "客人马上到，你看着办"],
  ],
  [
    "its shot goes to another place",
    (rows) => {
      // The times stay where they are and the rest of the two rows changes places, so the shots
      // are exchanged without disturbing the order of time.
      const [[second, ...one], [third, ...other]] = rows.slice(1, 3) as [string[], string[]];
      return rows.with(1, [second!, ...other]).with(2, [third!, ...one]);
    },
    ["客人马上到，你看着办", CHANGED],
  ],
  ["the storyboard is only saved once more", (rows) => rows, [CHANGED, "客人马上到，你看着办"]],
])("a line that was changed in its clip alone, when %s", async (_, edit, said) => {
  const studio = openStudio();
  await studio.run(POXI);
  await changeClip(studio, [SECOND, CHANGED]);
  // A copy goes on in the film's place.
  for (const clip of studio.canvas.of("video")) clip.id = `copy-${clip.id}`;
  const [table] = studio.canvas.of("table");
  const steps = [
    { tool: "canvas_update_node", args: { id: table!.id, rows: edit(structuredClone(table!.rows)) } },
  ];
  // The practice model writes the clips.
  studio.prompter = ({ system }) =>
    system === COMPILER_SYSTEM ? undefined : (steps.shift() ?? { reply: "改好了。" });
  const { refusals } = await studio.run({ ...POXI, message: "照我说的改" });
  // The quoted parts are the spoken lines in the order of the shots; the second and third show
  // both the words and their places.
  const quotes = studio.canvas.of("video")[0]!.prompt.match(/"[^"\n]+"/g);
  expect([refusals, quotes.slice(1, 3)]).toEqual([[], said.map((line) => `"${line}"`)]);
});

const LAST = "您使多大的劲都随您";
// The values are the clip that is taken out, the line that was changed, whether the change
// survives, and whether its loss is told. A change that goes with its own clip is no surprise and
// is not told.
test.each<[string, string, string, boolean, boolean]>([
  ["stays when the film's last clip goes and comes back", "Clip4", SECOND, true, false],
  ["goes along when its clip takes the place of another", "Clip3", LAST, true, false],
  ["is not told as lost when its own clip goes", "Clip4", LAST, false, false],
])("a line that was changed in its clip alone %s", async (_, gone, line, isKept, isLost) => {
  const studio = openStudio();
  await studio.run({ ...POXI, message: "目标时长：60秒。产品：旋转拖把" });
  // A function, because clips are deleted and made again during the test.
  const clips = () => studio.canvas.of("video");
  const { id, prompt, reference_node_ids: shown } = clips().find((clip) => clip.prompt.includes(line))!;
  // Its new words may tell of another picture.
  const { id: picture } = studio.canvas.of("image").find(({ title }) => title === "Clip02_KF1")!;
  // The words alone do not count: the picture that was added along with them has to come along
  // too.
  const isChanged = (clip: { prompt: string; reference_node_ids: string[] }) =>
    clip.prompt.includes(CHANGED) && clip.reference_node_ids.includes(picture);
  const { id: table, rows } = structuredClone(studio.canvas.of("table")[0]!);
  // Drops the rows of one clip and gives the remaining ones the times from the start, so the
  // shorter film has no gap. Without Clip3, the rows of Clip4 take its number; without Clip4, the
  // renaming finds nothing.
  const left = (rows as Rows)
    .filter(([, clip]) => !clip!.startsWith(gone))
    .map((row, index) => row.with(0, rows[index][0]).with(1, row[1]!.replace("Clip4", "Clip3")));
  const write = (to: Rows) => ({ tool: "canvas_update_node", args: { id: table, rows: to } });
  const args = { id, prompt: prompt.replace(line, CHANGED), reference_node_ids: [...shown, picture] };
  const steps: object[] = [{ tool: "canvas_update_node", args }];
  studio.prompter = acts(() => steps.shift());
  await studio.run({ ...POXI, message: "这句改一改" });
  for (const [to, count] of [
    [left, 3],
    [rows, 4],
  ]) {
    steps.push(write(to));
    await studio.run({ ...POXI, message: "照我说的改" });
    // Checked after both writes: three clips once the rows are gone, four when they are back, with
    // the change kept or lost the same way each time.
    expect([clips().length, clips().some(isChanged as never)]).toEqual([count, isKept]);
  }
  const isTold = studio.requests.some(({ text }) => text.includes("现在又是分镜里的写法"));
  expect(isTold).toBe(isLost);
});

/**
 * The first two cells, time and clip, stay in place and the rest comes from the other segment: row
 * 0 takes it from row 3 and row 3 from row 0. Rows from index 6 on are not in the list and take
 * their own.
 */
const exchanged = (rows: Rows) =>
  rows.map((row, at) => [...row.slice(0, 2), ...rows[[3, 4, 5, 0, 1, 2][at] ?? at]!.slice(2)]);
/**
 * Gives the changed line's shot new words and types its former words into row 4, in the second
 * segment. A change remembered by words alone would wrongly turn up there.
 */
const quoted = (rows: Rows) =>
  rows
    .with(1, rows[1]!.with(3, spokenAs("电费单子还在我手里呢", rows[1]![3]!)))
    .with(4, rows[4]!.with(3, spokenAs(SECOND, rows[4]![3]!)));
test.each<[string, (rows: Rows) => Rows, string]>([
  ["goes along when its segment changes places with the next", exchanged, CHANGED],
  ["does not take the place of its former words where these are typed", quoted, SECOND],
])("a line that was changed in its clip alone %s", async (_, edit, line) => {
  const studio = openStudio();
  await studio.run({ ...POXI, message: "目标时长：60秒。产品：旋转拖把" });
  await changeClip(studio, [SECOND, CHANGED]);
  const [{ id, rows }] = structuredClone(studio.canvas.of("table")) as [{ id: string; rows: Rows }];
  // Models like to write it once more.
  const steps = Array(2).fill({ tool: "canvas_update_node", args: { id, rows: edit(rows) } });
  studio.prompter = acts(() => steps.shift());
  await studio.run({ ...POXI, message: "照我说的改" });
  // Sorted by number, because the order on the canvas need not be that of the film.
  const clips = studio.canvas.of("video").toSorted((one, other) => one.segment_index - other.segment_index);
  const says = clips.map(({ prompt }) => prompt.match(/"[^"\n]+"/g)[1]);
  // The second line of the first clip must no longer be the changed one in either case; the second
  // clip says it only where its shot has moved there.
  expect([says[0] === `"${CHANGED}"`, says[1]]).toEqual([false, `"${line}"`]);
});

/**
 * The notice that the model gets when it saves a storyboard without a change. One test below
 * answers it by rewriting the clip, another requires that it is not sent.
 */
const SAME = "分镜表和原来一样";
/** Its model writes the clips when the program asks for them. */
const acts =
  (step: (told: string) => unknown) =>
  ({ system, turns }: { system: string; turns: { text: string }[] }) =>
    system === COMPILER_SYSTEM ? undefined : (step(turns.at(-1)!.text) ?? { reply: "改好了。" });

test("a line that was changed in its clip alone stays when the storyboard is written twice with another one", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  await changeClip(studio, [SECOND, CHANGED]);
  const [{ id, rows }] = structuredClone(studio.canvas.of("table")) as [{ id: string; rows: Rows }];
  rows[2]![3] = spokenAs("钥匙我也带走了", rows[2]![3]!);
  // After the first write the storyboard already has the new third line, so the second write
  // changes nothing. It must not undo what was changed in the clip.
  const steps = Array(2).fill({ tool: "canvas_update_node", args: { id, rows } });
  studio.prompter = acts(() => steps.shift());
  await studio.run({ ...POXI, message: "第三句改成「钥匙我也带走了」" });
  const { prompt } = studio.canvas.of("video")[0]!;
  for (const line of [CHANGED, "钥匙我也带走了"]) expect(prompt).toContain(line);
});

const OTHER: [string, string] = ["客人马上到，你看着办", "客人来了您自己招呼"];
// The outer list holds messages, the inner one the changes of each, so the rain comes in a message
// of its own while two lines can change in one.
test.each<[string, object, [string, string][][]]>([
  ["once", {}, [[[SECOND, CHANGED]]]],
  ["with another line", {}, [[[SECOND, CHANGED], OTHER]]],
  ["after the rain", {}, [[["[Shot 1] ", RAIN]], [[SECOND, CHANGED]]]],
  ["and paid for", { status: "ready" }, [[[SECOND, CHANGED]]]],
  ["and then typed in", { isReworded: true }, [[[SECOND, CHANGED]]]],
])("a line comes back alone that was changed in its clip %s", async (_, state, messages) => {
  const studio = openStudio();
  await studio.run(POXI);
  for (const changes of messages) await changeClip(studio, ...changes);
  const [[table], [clip]] = [studio.canvas.of("table"), studio.canvas.of("video")];
  // Turns back this one line and leaves the rest, so rain or another line that was changed in the
  // clip has to survive.
  const prompt = clip!.prompt.replace(CHANGED, SECOND);
  Object.assign(clip!, state);
  // The storyboard still has the old words, because the change was made in the clip alone. Saving
  // it therefore brings no difference, although the user asked for one.
  const steps = [{ tool: "canvas_update_node", args: { id: table!.id, rows: structuredClone(table!.rows) } }];
  const rewrite = { tool: "canvas_update_node", args: { id: clip!.id, prompt } };
  studio.prompter = acts((told) => (told.includes(SAME) ? rewrite : steps.shift()));
  await studio.run({ ...POXI, message: "第二句改回原来的" });
  expect(clip!.prompt).toBe(prompt);
});

test.each([
  ["", false],
  [", also beside one that was typed into the storyboard", true],
])("a line that its model only calls changed back is changed back%s", async (_, isTyped) => {
  const studio = openStudio();
  await studio.run(POXI);
  await changeClip(studio, [SECOND, CHANGED]);
  const [[table], [clip]] = [studio.canvas.of("table"), studio.canvas.of("video")];
  const row = table!.rows[5];
  if (isTyped) row[3] = row[3].replace(/「.*」/, "「好不好用，您自己看着」");
  const prompt = clip!.prompt.replace(CHANGED, SECOND);
  // The storyboard is saved unchanged, then the model claims to be done. The third step is reached
  // only if it is asked once more, and that step really changes the clip.
  const steps = [
    { tool: "canvas_update_node", args: { id: table!.id, rows: structuredClone(table!.rows) } },
    { reply: "第二句已经改成原来的啦！" },
    { tool: "canvas_update_node", args: { id: clip!.id, prompt } },
  ];
  studio.prompter = acts(() => steps.shift());
  await studio.run({ ...POXI, message: "第二句改回原来的" });
  expect(clip!.prompt).toBe(prompt);
});

test("whoever changes a clip and saves its storyboard as it was keeps the change, and hears of none that is missing", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const [[table], [clip]] = [studio.canvas.of("table"), studio.canvas.of("video")];
  const prompt = clip!.prompt.replace("[Shot 1] ", RAIN);
  // The clip is changed first, so the unchanged storyboard that follows is no sign of a change
  // that was forgotten.
  const steps = [
    { tool: "canvas_update_node", args: { id: clip!.id, prompt } },
    { tool: "canvas_update_node", args: { id: table!.id, rows: structuredClone(table!.rows) } },
  ];
  studio.prompter = acts(() => steps.shift());
  await studio.run({ ...POXI, message: "开头下着雨" });
  expect([clip!.prompt, studio.requests.some(({ text }) => text.includes(SAME))]).toEqual([prompt, false]);
});

test("what one step writes into the storyboard and into a clip is all in the clip", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const [[table], [clip]] = [studio.canvas.of("table"), studio.canvas.of("video")];
  const rows = table!.rows.with(1, table!.rows[1].with(3, spokenAs(CHANGED, table!.rows[1][3])));
  const tools = [
    { tool: "canvas_update_node", args: { id: table!.id, rows } },
    { tool: "canvas_update_node", args: { id: clip!.id, prompt: clip!.prompt.replace("[Shot 1] ", RAIN) } },
  ];
  const steps: object[] = [{ tools }];
  studio.prompter = () => steps.shift() ?? { reply: "改好了。" };
  await studio.run({ ...POXI, message: `第二句改成「${CHANGED}」，开头下着雨` });
  for (const part of [CHANGED, RAIN]) expect(clip!.prompt).toContain(part);
});

test("of two shots that say the same only the one is changed that is meant", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const [[table], [clip]] = [studio.canvas.of("table"), studio.canvas.of("video")];
  // The first and third shots now say the same. The run that follows brings the clip in line with
  // this before the actual change is made.
  table!.rows[2][3] = table!.rows[0][3];
  await studio.run({ ...POXI, message: "《母亲离家》的分镜表改过了，请照它更新视频节点" });
  clip!.status = "ready";
  const rows = structuredClone(table!.rows);
  rows[2][3] = spokenAs("您先把大门钥匙放下来", rows[2][3]);
  const steps = [{ tool: "canvas_update_node", args: { id: table!.id, rows } }];
  studio.prompter = acts(() => steps.shift());
  await studio.run({ ...POXI, message: "第三句改成「您先把大门钥匙放下来」" });
  const quotes = clip!.prompt.match(/"[^"\n]+"/g);
  // The third quote changes and the first stays, so the shot has to be found by its place and not
  // by its words.
  expect([quotes[0], quotes[2]]).toEqual(['"这里的钱往后都不归你管"', '"您先把大门钥匙放下来"']);
});

test("of two lines in one shot the one that was changed in its clip alone stays when the other is changed", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const [table] = studio.canvas.of("table");
  // Two speakers share one cell. Only the answer varies, so the storyboard sees a change in the
  // second line while the first differs in the clip alone.
  const cell = (answer: string) => `周桂芬【冷笑】「钱归我管」林晚【回怼】「${answer}」2.4s`;
  table!.rows[0][3] = cell("凭什么归您");
  await studio.run({ ...POXI, message: "《母亲离家》的分镜表改过了，请照它更新视频节点" });
  await changeClip(studio, ["钱归我管", "钥匙归我管"]);
  const rows = structuredClone(table!.rows).with(0, table!.rows[0].with(3, cell("您管过几天")));
  const steps = [{ tool: "canvas_update_node", args: { id: table!.id, rows } }];
  studio.prompter = () => steps.shift() ?? { reply: "改好了。" };
  const { record } = await studio.run({ ...POXI, message: "林晚那句改成「您管过几天」" });
  const { prompt } = studio.canvas.of("video")[0]!;
  expect([prompt.match(/"[^"]+"/g).slice(0, 2), record]).toEqual([['"钥匙归我管"', '"您管过几天"'], ""]);
});

test.each([
  ["is drawn upright when it is refused", "9:16", true],
  ["is no picture of the film when its model insists", "3:4", false],
])("a lead who is drawn anew in another frame %s", async (_, ratio, isInFilm) => {
  const studio = openStudio();
  await studio.run(POXI);
  const lead = studio.canvas.of("image").find(({ title }) => title === "角色_1_主角林晚")!;
  const draw = (frame: string) => ({
    tool: "generate_image",
    args: { title: lead.title, prompt: `${lead.prompt}墨绿色风衣`, ratio: frame },
  });
  // The first attempt has the wrong frame and is refused in both cases. The second is either
  // corrected or the same again.
  const steps = [draw("3:4"), draw(ratio)];
  studio.prompter = () => steps.shift() ?? { reply: "换好了。" };
  const { refusals } = await studio.run({ ...POXI, message: "女主换成墨绿色风衣" });
  // One refusal in all: a model that insists is not refused twice, but its picture stays out of
  // the clip.
  expect(refusals).toEqual([expect.stringContaining("和片子里的图同名")]);
  const fresh = studio.canvas.of("image").at(-1)!;
  const [clip] = studio.canvas.of("video");
  expect(clip!.reference_node_ids.includes(fresh.id)).toBe(isInFilm);
  // The clip shows either the new lead or the old one, so a picture that is not taken into the
  // film must not push the old one out.
  expect(clip!.reference_node_ids.includes(lead.id)).toBe(!isInFilm);
});
