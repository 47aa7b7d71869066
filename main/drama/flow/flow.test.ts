/*
 * Runs film-making skills end to end in a studio from the test support and checks what lands on
 * its canvas (tables, pictures, clips) and what each run reports (refusals, cards shown, stop
 * reason). Within a test case, successive runs share the studio's canvas nodes, stored runs and
 * log of model requests, so later assertions depend on the order of the calls. Setting
 * studio.prompter replaces the model's answer, and returning undefined from it leaves the answer
 * to the practice model. Failures are injected through canvas.refuses, canvas.delays or a wrapped
 * canvas.call. A paused or broken run goes on either through resume with its result or through a
 * further message to run.
 */
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import type { Asked } from "../../../practice/chat/asked";
import { dramaAnswer } from "../../../practice/chat/drama";
import { storyboardOf } from "../../../practice/chat/drama/story";
import { openStudio, type Studio } from "../../../tests/support/studio";
import { FILMS_FOLLOW, wishesLine } from "../../agent/unattended";

/**
 * The length reaches the skill only as text in the message. Left out, it is 30 seconds, which is
 * why most films here are expected to have two clips of 15.
 */
const wish = (seconds = 30) => `目标时长：${seconds}秒。产品：旋转拖把`;
const ONE_SHOT = `一键直出，${wish()}`;

// The third column lists the clip lengths in order, and they add up to the wished length: 45
// becomes 12 + 11 + 11 + 11. The last row wishes for no length and still expects one clip of 15.
test.each([
  ["duanju-poxi", wish(15), [8, 7]],
  ["duanju-xianxia", wish(), [15, 15]],
  ["duanju-gongdou", wish(45), [12, 11, 11, 11]],
  ["duanju-gudaimaihuo", wish(60), [15, 15, 15, 15]],
  ["duanju-xiaoyuan", wish(90), [15, 15, 15, 15, 15, 15]],
  ["duanju-chouxiang", wish(), [15, 15]],
  ["duanju-dushi", ONE_SHOT, [15, 15]],
  ["daihuo-shipin", wish(), [15, 15]],
  ["duanju-daihuo", wish(), [15, 15]],
  ["duanju-daihuo", ONE_SHOT, [15, 15]],
  ["xiju-daihuo", wish(), [15, 15]],
  ["riju-guanggao", wish(), [15, 15]],
  ["shitidian-yinliu", wish(), [15, 15]],
  ["jinbu-xiaoqu", wish(), [15, 15]],
  ["baokuan-zhuanfen", "做一条涨粉视频", [15]],
])("%s reaches its video nodes, at once and from pause to pause: %s", async (skillId, message, seconds) => {
  // Both ways of running must give the same clips. The studio is opened inside the loop, so the
  // nodes of the first pass cannot be counted in the second.
  for (const stepByStep of [false, true]) {
    const studio = openStudio();
    const runs = [await studio.run({ skillId, message, stepByStep })];
    // Resumes from pause to pause. The limit of four runs, the first one and three resumes, ends
    // the loop even if each resume paused again.
    while (runs.at(-1)!.isStagePause && runs.length < 4) runs.push(await studio.resume(runs.at(-1)!));
    const { stopReason, error, reply } = runs.at(-1)!;
    // Refusals are gathered from all the runs, since one in an early stage would not show in the
    // last result. The second argument of expect is the text printed on failure.
    expect(
      runs.flatMap(({ refusals }) => refusals),
      error,
    ).toEqual([]);
    expect(stopReason, error).toBe("reply");
    expect(
      studio.canvas.of("video").map((node) => node.seconds),
      reply,
    ).toEqual(seconds);
    // A Set drops repeated titles, so the two lists are equal only if no picture was drawn twice.
    const titles = studio.canvas.of("image").map(({ title }) => title);
    expect(titles).toEqual([...new Set(titles)]);
  }
});

test.each([
  ["duanju-dushi", ONE_SHOT],
  ["xiju-daihuo", wish()],
  ["riju-guanggao", wish()],
  ["shitidian-yinliu", wish()],
  ["jinbu-xiaoqu", wish()],
])(
  "a storyboard of %s that lacks its ending is written again before anything is drawn",
  async (skillId, message) => {
    // The first table with rows loses its last row, and the whole one is kept aside for the next
    // request. Exactly one refusal and one table on the canvas then show that the short version
    // was never placed.
    const studio = openStudio();
    // The practice model does not write a refused table again by itself.
    const again: unknown[] = [];
    // Only one answer is cut. Without this flag the repeated table would lose its ending too.
    let isCut = false;
    studio.prompter = (asked) => {
      const answer = dramaAnswer(asked) as { args?: { rows?: unknown[] } } | undefined;
      // After the cut, the first request gets the stored whole table, whatever the practice model
      // would say. From then on pop yields undefined and the practice model answers again.
      if (isCut || !answer?.args?.rows) return again.pop() ?? answer;
      isCut = true;
      again.push(answer);
      // The answer and its args are copied and slice makes a new array, so the stored answer keeps
      // all its rows.
      return { ...answer, args: { ...answer.args, rows: answer.args.rows.slice(0, -1) } };
    };
    const { refusals } = await studio.run({ skillId, message });
    expect(refusals).toEqual([expect.stringContaining("约定的成片是 30s")]);
    // The last row must name 30 as its end. A character that is no digit has to stand before it,
    // so 27–30s passes and 130s does not.
    expect(studio.canvas.of("table").map(({ rows }) => rows.at(-1).join())).toEqual([
      expect.stringMatching(/[^\d]30(?:\.0)?\s*s?/),
    ]);
  },
);

// The third column holds what the model says after its whole answer has been repeated. For
// duanju-daihuo the cut falls on the audit, so the call that makes the audited clips must still
// follow.
test.each([
  ["duanju-daihuo", "audit_video_prompt", [{ tool: "generate_video", args: { audited: true } }]],
  ["xiju-daihuo", "generate_video", []],
])("a film of %s that lacks its last clip is no film yet", async (skillId, tool, rest) => {
  const studio = openStudio();
  // A copy, because shift and unshift below change the queue and the table of cases should stay as
  // it is.
  const again: unknown[] = [...rest];
  let isCut = false;
  studio.prompter = (asked) => {
    // Once the run complains that the video nodes are incomplete, the queued answers come in
    // order: first the whole one, then those of the case.
    if (asked.text.includes("视频节点还没有建全")) return again.shift();
    const answer = dramaAnswer(asked) as any;
    // The practice model answers with a single tool or with a list of them, so the name is read
    // from whichever is there. Other answers, and all answers after the cut, pass unchanged.
    if (isCut || (answer?.tool ?? answer?.tools?.[0].tool) !== tool) return answer;
    isCut = true;
    again.unshift(answer);
    // Of a list of calls only the first is left, and of a single call only its first clip. The
    // whole answer went to the front of the queue just before, ahead of what the case adds.
    return answer.tools ? answer.tools[0] : { tool, args: { ...answer.args, clips: [answer.args.clips[0]] } };
  };
  await studio.run({ skillId, message: ONE_SHOT });
  expect(studio.canvas.of("video").map(({ seconds }) => seconds)).toEqual([15, 15]);
});

test.each(["duanju-daihuo", "xiju-daihuo"])(
  "a clip of %s whose length the model leaves out lasts as long as its storyboard has it",
  async (skillId) => {
    const studio = openStudio();
    let again: unknown;
    studio.prompter = (asked) => {
      // Only the last two turns are searched. An older request for seconds further up the
      // conversation would otherwise trigger the stored answer again.
      if (
        /请给 generate_video 写上 seconds/.test(
          asked.turns
            .slice(-2)
            .map(({ text }) => text)
            .join(),
        )
      )
        return again;
      const answer = dramaAnswer(asked) as any;
      // The last clip is either the last entry of clips in one call or the arguments of the last
      // call in a list. It is a reference into the answer, so the delete below changes what is
      // returned.
      const last = answer?.args?.clips?.at(-1) ?? answer?.tools?.at(-1)?.args;
      if (!last?.seconds) return answer;
      // The copy has to be taken before the delete, or it would lack the seconds as well. For a
      // single call with clips there is no list, so nothing is stored and the length must be found
      // without asking the model.
      again = structuredClone(answer.tools?.at(-1));
      delete last.seconds;
      return answer;
    };
    await studio.run({ skillId, message: ONE_SHOT });
    expect(studio.canvas.of("video").map(({ seconds }) => seconds)).toEqual([15, 15]);
  },
);

test.each(["duanju-dushi", "duanju-daihuo"])(
  "the practice model films the outline of %s that was chosen",
  async (skillId) => {
    const studio = openStudio();
    await studio.run({
      skillId,
      message: wish(),
      // Picks the outline by its label where one of the two words occurs, and otherwise the first
      // option, so that the remaining cards do not hold up the run.
      askQuestion: async ({ options }) =>
        (options.find(({ label }) => /实习背锅|职场逆袭/.test(label)) ?? options[0]).label,
    });
    const [{ title, rows }] = studio.canvas.of("table");
    // The third cell of the first and last rows shows that the shots themselves follow the chosen
    // outline, not just the title: its place at the start, the product at the end.
    expect([title, rows[0][2], rows.at(-1)[2]]).toEqual([
      "分镜剧本 · 《实习背锅》",
      expect.stringContaining("会议室"),
      expect.stringContaining("旋转拖把"),
    ]);
    // The choice must reach the pictures too, so the scene's prompt has to name the same place as
    // the first shot.
    expect(studio.canvas.of("image").find((node) => node.title === "场景_2A")!.prompt).toContain("会议室");
  },
);

// The last column is text that was offered but not taken, an outline in one case and a name in the
// other. It must not appear in the request that plans the storyboard.
test.each([
  ["duanju-poxi", "育儿嫂试工", "母亲离家"],
  ["daihuo-shipin", "婆媳同护", "林小满"],
])(
  "so is one of %s that is chosen in the user's own words, and nothing else that was offered",
  async (skillId, film, refused) => {
    const studio = openStudio();
    const name = {
      kind: "question",
      header: "女主",
      question: "女主叫什么？",
      options: [{ label: "林小满" }],
    };
    // Both queues are shared with askQuestion and are compared with empty lists at the end. That
    // proves the model's question was put once and that all three replies were used.
    const steps = [name];
    const answers = ["换一批，要搞笑的", "顾盼", "B吧，掌门换成男的"];
    await studio.run({
      skillId,
      message: wish(),
      // Cards about other stages get their first option. The outline card and the name question
      // get free text instead: first a wish for other outlines, then a name that was not on offer,
      // then the choice with a change to it.
      async askQuestion({ header, options }) {
        if (!/Stage 2|女主/.test(header)) return options[0]!.label;
        // Set at the first outline card, so that the model's own question falls between the two
        // offers. Setting it again later does no harm, since steps is then empty and the practice
        // model answers.
        studio.prompter = () => steps.shift();
        return answers.shift()!;
      },
    });
    expect([steps, answers, studio.canvas.of("table")[0]!.title]).toEqual([[], [], `分镜剧本 · 《${film}》`]);
    const plan = studio.requests.find(({ text }) => text.includes('"phase":"plan"'))!.text;
    expect(plan).toContain("B吧，掌门换成男的");
    // Comparing with a condition makes this check two-sided: the label must be in the plan of
    // daihuo-shipin and must be missing from that of duanju-poxi.
    expect(plan.includes('"label":"家庭伦理"')).toBe(skillId === "daihuo-shipin");
    expect(plan).not.toContain(refused);
  },
);

test("whoever leaves both to the model has it choose among the outlines, not once more among the topics", async () => {
  const studio = openStudio();
  // Hands the choice to the model on the cards of Stage 1 and Stage 2, and leaves any other card
  // unanswered by returning null.
  const askQuestion = async ({ header }: { header: string }) => (/Stage [12]/.test(header) ? "你定" : null);
  await studio.run({ skillId: "daihuo-shipin", message: wish(), askQuestion });
  const drafts = studio.requests.filter(isDraft).map(({ text }) => text);
  // An outline's label in the draft requests shows that the model was given the outlines to choose
  // from. The label checked next is a topic, and would mean that the topics were offered to it
  // again.
  expect(drafts.join()).toContain('"label":"E《');
  expect(drafts.join()).not.toContain('"label":"职场逆袭"');
});

/**
 * The usual film of the tests below: 30 seconds, hence two clips. Where it is spread, a message
 * must come after it to replace this one.
 */
const POXI = { skillId: "duanju-poxi", message: wish() };
const isCompile = ({ system }: Asked) => system.startsWith("You are a prompt compiler");
/**
 * Recognises a drafting request by the tool named in its system prompt, so it covers the plan as
 * well as the batches of shots.
 */
const isDraft = ({ system }: Asked) => system.includes("draft_storyboard");
/**
 * An error that carries an HTTP status as a property, since the message alone would give the code
 * only text to go by.
 */
const failure = (status: number) => Object.assign(new Error(`HTTP ${status} 额度不足`), { status });
const prompts = ({ canvas }: Studio) => canvas.of("video").map(({ prompt }) => prompt as string);

// The second argument of run answers the cards in turn. The complaint meets the first Stage 3 card
// and the redraw the first Stage 5 card, so each of these two stages shows its card twice.
test("the host's cards confirm only by their confirming options, and what was changed reaches the clips", async () => {
  const studio = openStudio();
  const run = await studio.run(POXI, ["", "不满意，第一句改成「你今天休想走出这道门」", "", "重绘指定资产"]);
  expect(run.headers.map((header) => header.slice(0, 7))).toEqual(
    [2, 3, 3, 5, 5].map((stage) => `Stage ${stage}`),
  );
  // A single table means that the complaint changed the storyboard in place. The new line opens
  // the film, so it belongs to the first clip's prompt and not to the second's.
  expect(studio.canvas.of("table")).toHaveLength(1);
  expect(prompts(studio).map((prompt) => prompt.includes("你今天休想走出这道门"))).toEqual([true, false]);
  // New nodes are added at the end, so the last picture is the redrawn one. The clips were made
  // after it and must refer to it instead of the picture it replaces.
  const redrawn = studio.canvas.of("image").at(-1)!;
  expect(studio.canvas.of("video")[1].reference_node_ids).toContain(redrawn.id);
});

test("a change that is asked for in a pause buys one picture, not all of them again", async () => {
  const studio = openStudio();
  // The first run stops at its first pause and the resume takes it to the pause before the clips.
  // Several tests below use this pair of calls to reach a film that is drawn but not yet laid out.
  await studio.resume(await studio.run({ ...POXI, stepByStep: true }));
  const { length } = studio.canvas.of("image");
  // No skillId is given: the message alone must find the paused film. The single entry in the run
  // store shows that it was joined to that run and did not start another.
  const revised = await studio.run({ message: "请重绘 Clip01_KF2", stepByStep: true });
  expect(revised).toMatchObject({ isStagePause: true, nextStage: 6, refusals: [] });
  expect(studio.runStore.list()).toHaveLength(1);
  await studio.resume(revised);
  // Cutting the list at the earlier length leaves only what was bought since. An empty rest means
  // that the other pictures were kept.
  const [redrawn, ...more] = studio.canvas.of("image").slice(length);
  expect([redrawn.title, more]).toEqual(["Clip01_KF2", []]);
  expect(studio.canvas.of("video")[0].reference_node_ids).toContain(redrawn.id);
});

test("the practice model redraws the picture that the words mean", async () => {
  const studio = openStudio();
  await studio.resume(await studio.run({ ...POXI, stepByStep: true }));
  // Returns the titles drawn for one message. The three messages work on the same film one after
  // the other, so the count is taken anew before each.
  const drawn = async (message: string) => {
    const { length } = studio.canvas.of("image");
    await studio.run({ ...POXI, message, stepByStep: true });
    return studio.canvas
      .of("image")
      .slice(length)
      .map(({ title }) => title);
  };
  expect(await drawn("重画第一张关键帧")).toEqual(["Clip01_KF1"]);
  expect(await drawn("第二段的第一张图重画一下")).toEqual(["Clip02_KF1"]);
  // And with it the keyframes that show it, before the clips are made.
  expect((await drawn("换掉场景图")).sort()).toEqual([
    "Clip01_KF1",
    "Clip01_KF2",
    "Clip02_KF1",
    "Clip02_KF2",
    "场景_2A",
  ]);
});

const OUTLINES = "Stage 2 大纲 5选1";

test.each(["duanju-dushi", "duanju-daihuo", "xiju-daihuo", "jinbu-xiaoqu"])(
  "a word about a finished film of %s changes that film, and buys no other",
  async (skillId) => {
    const studio = openStudio();
    await studio.run({ ...POXI, skillId });
    const titles = () => studio.canvas.of("image").map(({ title }) => title);
    const before = titles();
    const say = (message: string) => studio.run({ skillId, message });
    // Thanks must cost nothing and raise no card. A card here would mean that the message had been
    // taken for the start of a new film.
    expect(await say("谢谢，很好")).toMatchObject({ headers: [], refusals: [], credits: 0 });
    expect(await say("请重绘 Clip01_KF1")).toMatchObject({ headers: [], refusals: [], resumable: false });
    expect(titles()).toEqual([...before, "Clip01_KF1"]);
    const [first, second] = studio.canvas.of("video").map((node) => node.reference_node_ids);
    // The picture belongs to the first clip, so only that clip may change its references. The
    // second staying as it was shows that the redraw was not spread over the whole film.
    expect([first, second].map((ids) => ids.includes(studio.canvas.of("image").at(-1)!.id))).toEqual([
      true,
      false,
    ]);
    // A vague remark names no picture. It may be answered in any way, but it must not bring up the
    // cards of a new film.
    expect((await say("开头再抓人一点")).headers).toEqual([]);
  },
);

test("a picture that was drawn anew and arrives late is the film's, and its clips use it", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  // Holds back the picture with this title, so the run ends before it is there and the reply has
  // to warn against generating it again.
  studio.canvas.delays = "Clip01_KF1";
  expect((await studio.run({ ...POXI, message: "请重绘 Clip01_KF1" })).reply).toContain("不要重新生成");
  // Counted after the redraw was ordered, so the late picture is already included. An equal length
  // at the end means that it was used and not bought a second time.
  const { length } = studio.canvas.of("image");
  studio.canvas.delays = "";
  await studio.run({ ...POXI, message: "好的" });
  const redrawn = studio.canvas.of("image").at(-1)!.id;
  expect(studio.canvas.of("image")).toHaveLength(length);
  expect(studio.canvas.of("video")[0].reference_node_ids).toContain(redrawn);
});

// The second column is laid over the first clip's node to bring it into the state that the title
// names.
test.each([
  ["made", { src: "film.mp4", status: "ready" }],
  ["under way", { status: "generating" }],
  ["refused", { status: "error" }],
  ["in the user's own words", { isReworded: true }],
])(
  "a line that is changed in a finished film reaches its clip; of one that is %s nothing else changes",
  async (_, ordered) => {
    const studio = openStudio();
    // Both changes speak of the first line, so the second one replaces what the first one wrote.
    const change = (line: string) => studio.run({ ...POXI, message: `第一句改成「${line}」` });
    await studio.run(POXI);
    await change("今天谁也别想走出这门");
    const [first, ...others] = studio.canvas.of("video");
    expect([first.prompt, others.length]).toEqual([expect.stringContaining("今天谁也别想走出这门"), 1]);
    // Changes the node on the canvas itself, after the first change has reached it. The second
    // change therefore meets a clip in the given state.
    Object.assign(first, ordered);
    const before = prompts(studio);
    const { reply } = await change("这门今天谁也别想出去");
    expect(reply).toContain("重新生成");
    // The expected prompt is the old one with just the sentence exchanged. In all four states the
    // rest of the text, and the other clip, must stay letter for letter.
    expect(prompts(studio)).toEqual([
      before[0].replace("今天谁也别想走出这门", "这门今天谁也别想出去"),
      before[1],
    ]);
  },
);

// The wish for a new film also names its product with 产品, so that word alone must not decide.
// These messages ask for a change to the paused film, and an outline card would show that they
// were misread.
test.each([
  "请先根据我下面的修改意见调整刚才的产出：Clip02_KF1 换个产品角度重绘",
  "Clip02_KF1 换产品正面图",
  "产品：放大一点，重绘",
])("at a pause a change may name the product: %s", async (message) => {
  const studio = openStudio();
  await studio.resume(await studio.run({ ...POXI, stepByStep: true }));
  const { length } = studio.canvas.of("image");
  const revised = await studio.run({ ...POXI, message, stepByStep: true });
  expect(revised).toMatchObject({ nextStage: 6, refusals: [], headers: [] });
  expect(studio.canvas.of("image")).toHaveLength(length + 1);
});

// Three runs on one canvas: a film paused before its clips, another that is stopped at its first
// question, and a redraw that must go to the first of them although the second is newer and
// resumable too.
test("a film that was begun by mistake hides the paused one from nobody", async () => {
  const studio = openStudio();
  await studio.resume(await studio.run({ ...POXI, stepByStep: true }));
  const { length } = studio.canvas.of("image");
  const stop = new AbortController();
  const begun = await studio.run({
    ...POXI,
    message: "做一条保温杯的短剧",
    signal: stop.signal,
    // Stopping from inside the question ends the new film before it has drawn anything, so the
    // picture count taken earlier still holds for the last check.
    async askQuestion() {
      stop.abort();
      return null;
    },
  });
  expect(begun).toMatchObject({ stopReason: "cancelled", resumable: true });
  const revised = await studio.run({ ...POXI, message: "请重绘 Clip02_KF2", stepByStep: true });
  expect(revised).toMatchObject({ nextStage: 6, refusals: [], headers: [] });
  expect(studio.canvas.of("image")).toHaveLength(length + 1);
});

test.each(["再做一条，卖保温杯", "帮我拍个保温杯的带货短剧，30秒"])(
  "a new film may be asked for in plain words at a pause: %s",
  async (message) => {
    const studio = openStudio();
    await studio.run({ ...POXI, stepByStep: true });
    const { headers, nextStage } = await studio.run({ ...POXI, message, stepByStep: true });
    // The outline card and the next stage 4 mark a film that starts from the beginning. Had the
    // message gone to the paused film, neither would appear.
    expect([headers, nextStage]).toEqual([[OUTLINES], 4]);
    expect(JSON.stringify(studio.canvas.of("table")[1].rows)).toContain("保温杯");
  },
);

test.each(["", "继续"])(
  "a keyframe that failed while the user stopped the run is drawn before the clips are made: %s",
  async (message) => {
    const studio = openStudio();
    const stop = new AbortController();
    // Taken out so that the wrapper can pass on the other calls and the test can put it back. It
    // is called on its own here, so it must not depend on this.
    const { call } = studio.canvas;
    studio.canvas.call = async (tool, args = {}) => {
      if (args.title !== "Clip01_KF2") return call(tool, args);
      // The stop comes before the failure is returned, so both fall on the same picture. The run
      // ends with a keyframe missing that the film still needs.
      stop.abort();
      return { ok: false, error: "磁盘已满", node_id: undefined };
    };
    const stopped = await studio.run({ ...POXI, signal: stop.signal });
    studio.canvas.call = call;
    // An empty message stands for the button, which resumes the stopped run, and the word goes in
    // as a new message. Both must draw the missing keyframe before the two clips are laid.
    const whole = await (message ? studio.run({ ...POXI, message }) : studio.resume(stopped));
    expect(whole).toMatchObject({ stopReason: "reply", refusals: [] });
    expect(studio.canvas.of("image").map(({ title }) => title)).toContain("Clip01_KF2");
    expect(prompts(studio)).toHaveLength(2);
  },
);

test.each([false, true])(
  "after a refused picture the next message buys that one alone, with pauses: %s",
  async (stepByStep) => {
    const studio = openStudio();
    const titles = () => studio.canvas.of("image").map(({ title }) => title);
    studio.canvas.refuses = "Clip01_KF2";
    let broke = await studio.run({ ...POXI, stepByStep });
    // With pauses the first run ends before the keyframes, so the refused picture is met only
    // after one resume.
    if (broke.isStagePause) broke = await studio.resume(broke);
    expect(broke).toMatchObject({
      stopReason: "reply",
      resumable: true,
      reply: expect.stringContaining("磁盘已满"),
    });
    const paid = titles();

    studio.canvas.refuses = "";
    const { isStagePause, refusals } = await studio.run({ ...POXI, message: "换个说法再画一次", stepByStep });
    // The list must be what was there before plus the one refused title, so nothing already paid
    // for is drawn again.
    expect([isStagePause, refusals, titles()]).toEqual([stepByStep, [], [...paid, "Clip01_KF2"]]);
    // With pauses the run stops once more before the clips, so none exist yet. Without them it
    // goes straight on to both.
    expect(studio.canvas.of("video")).toHaveLength(stepByStep ? 0 : 2);
  },
);

test("a film whose product could not be drawn is not made without it", async () => {
  const studio = openStudio();
  studio.canvas.refuses = "产品_1";
  const frames = ["Clip01_KF1", "Clip01_KF2", "Clip02_KF1", "Clip02_KF2"].map((title) => ({
    tool: "generate_image",
    args: { title, prompt: "两人在桌边对峙", ratio: "9:16" },
  }));
  const steps = [{ tools: frames }];
  // When the model reads of the full disk it draws all four keyframes without the product. pop
  // hands them out once, and after that the practice model answers.
  studio.prompter = ({ text }) => (text.includes("磁盘已满") ? steps.pop() : undefined);
  await studio.run(POXI);
  // The last title proves that the keyframes were drawn. The missing clips are therefore due to
  // the missing product and not to missing frames.
  expect([studio.canvas.of("image").at(-1)!.title, prompts(studio)]).toEqual(["Clip02_KF2", []]);
});

test.each(["", "继续"])(
  "pictures that arrive after a stop belong to the film, and are not bought again: %s",
  async (message) => {
    const studio = openStudio();
    // The setting matches part of a title, so KF holds back the keyframes of both clips at once.
    studio.canvas.delays = "KF";
    const stopped = await studio.run(POXI);
    expect(stopped).toMatchObject({ resumable: true, reply: expect.stringContaining("不要重新生成") });
    const { length } = studio.canvas.of("image");
    studio.canvas.delays = "";
    const { refusals } = message ? await studio.run({ message }) : await studio.resume(stopped);
    // The count was taken while the pictures were still on their way. Staying the same, it shows
    // that the clips use those very nodes.
    expect([refusals, studio.canvas.of("image").length, prompts(studio).length]).toEqual([[], length, 2]);
  },
);

test("who wants a wide drama learns at the storyboard that it stands upright", async () => {
  const { asked, reply } = await openStudio().run({ ...POXI, message: `${wish()}，16:9` });
  // The second question of the run and the closing reply must both name the upright ratio, so the
  // user learns of it before the pictures are drawn and again at the end.
  for (const told of [asked[1].question, reply]) expect(told).toContain("9:16");
});

test("what a drama asks and answers names its cards as the canvas does, not by their ids", async () => {
  const { asked, reply } = await openStudio().run(POXI);
  const told = [...asked.map(({ question }) => question), reply].join("\n");
  expect(told).toContain("｜Clip01_KF2");
  // Looks for the field name and for bare ids such as n12. The word boundaries keep an n and
  // digits inside a longer word from counting.
  expect(told).not.toMatch(/node_id|\bn\d+\b/);
});

test("at a pause the word 继续 does what the button does", async () => {
  const studio = openStudio();
  const { reply } = await studio.run({ ...POXI, stepByStep: true });
  expect(reply).toContain("竖屏。\n\n---\n**阶段 1 完成");
  // The same message is sent twice: from the first pause it leads to the one before the clips, and
  // from there to the two clips.
  const goOn = { skillId: POXI.skillId, message: "好的，继续吧", stepByStep: true };
  expect(await studio.run(goOn)).toMatchObject({ nextStage: 6, refusals: [] });
  await studio.run(goOn);
  expect(prompts(studio)).toHaveLength(2);
});

test("another dress reaches the keyframes that show it, and what the clips say of their pictures", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const { length } = studio.canvas.of("image");
  expect(prompts(studio)[0]).toContain("(female lead, ivory/cream)");
  await studio.run({ ...POXI, message: "女主换成藏青色西装" });
  const [lead, ...keyframes] = studio.canvas.of("image").slice(length);
  // The order matters: the person is drawn first, because the four keyframes have to refer to the
  // id of the new picture.
  expect([lead.title, keyframes.length]).toEqual(["角色_1_主角林晚", 4]);
  expect(keyframes.every(({ reference_node_ids: ids }) => ids.includes(lead.id))).toBe(true);
  for (const { prompt, reference_node_ids: ids } of studio.canvas.of("video")) {
    expect(prompt).toContain("(female lead, deep navy)");
    // Each clip must refer to two of the four new keyframes, which also means that no clip is left
    // with the old dress.
    expect(keyframes.filter(({ id }) => ids.includes(id))).toHaveLength(2);
  }
});

test.each(["结尾换一个，让婆婆认输", "节奏改成快一点的", "婆婆的声音换成沙哑一点的"])(
  "a wish that names nothing to draw buys no picture for a finished film: %s",
  async (message) => {
    const studio = openStudio();
    await studio.run(POXI);
    const { length } = studio.canvas.of("image");
    // The reply only has to end as a finished sentence. What it says is left open, since the point
    // is that no picture is bought.
    expect((await studio.run({ ...POXI, message })).reply).toMatch(/[？。]$/);
    expect(studio.canvas.of("image")).toHaveLength(length);
  },
);

test("a voice is recorded for a film that is there, and not before", async () => {
  const studio = openStudio();
  const record = { tool: "generate_audio", args: { prompt: "你好", voiceDesc: "沙哑" } };
  // Each call builds its own queue: the recording, then a closing reply. The same tool call is
  // thus tried once without a film and once with a finished one.
  const say = async (message: string) => {
    const steps: object[] = [record, { reply: "好了。" }];
    studio.prompter = () => steps.shift();
    return (await studio.run({ ...POXI, message })).refusals.join();
  };
  expect(await say(POXI.message)).toContain("拦截");
  // Gives the answers back to the practice model, so that the film can be made between the two
  // attempts.
  studio.prompter = () => undefined;
  await studio.run(POXI);
  expect(await say("女主的嗓子换成沙哑一点的")).not.toContain("拦截");
});

test.each([
  ["under its own title after it was deleted", "Clip01_KF1", "Clip01_KF1", true],
  ["under a longer title", "Clip01_KF1", "Clip01_KF1_特写", false],
  ["under a longer title, of a person", "角色_2_周桂芬", "角色_2_周桂芬_短发", false],
])("a finished film takes a picture that is drawn anew %s", async (_, old, title, isDeleted) => {
  const studio = openStudio();
  await studio.run(POXI);
  const { nodes } = studio.canvas;
  const before = studio.canvas.of("image").find((node) => node.title === old)!;
  // Taken before the picture is replaced, by its id in the prompt. The nodes stay the same
  // objects, so the loop at the end sees their new contents.
  const clips = studio.canvas.of("video").filter(({ prompt }) => prompt.includes(before.id));
  // Without this check an empty list would let the loop at the end pass without testing anything.
  expect(clips.length).toBeGreaterThan(0);
  if (isDeleted) {
    nodes.splice(nodes.indexOf(before), 1);
    // Removes the deleted picture from the references but leaves its id in the prompt text. The
    // film must still connect the new picture with the old one from that state.
    for (const clip of clips)
      clip.reference_node_ids = clip.reference_node_ids.filter((id: string) => id !== before.id);
    // The film remembers it, whatever is said meanwhile.
    await studio.run({ ...POXI, message: "谢谢" });
  }
  const reference_node_ids = before.reference_node_ids?.filter((id: string) => id !== before.id);
  const prompt = `${before.prompt}短发，神情和气。`;
  const drawing = { tool: "generate_image", args: { title, prompt, ratio: "9:16", reference_node_ids } };
  const said: object[] = [drawing, { reply: "画好了。" }];
  studio.prompter = () => said.shift();
  expect((await studio.run({ ...POXI, message: `${old} 换一张` })).refusals).toEqual([]);
  // Only the first case uses the old title again, and there the old node is gone, so the search
  // cannot return it by mistake.
  const fresh = studio.canvas.of("image").find((node) => node.title === title)!;
  for (const clip of clips) {
    expect(clip.reference_node_ids).toContain(fresh.id);
    expect(clip.reference_node_ids).not.toContain(before.id);
    // The prompt names its pictures by id as well. Exchanging only the list of references would
    // leave the text pointing at the old picture.
    expect([clip.prompt.includes(`@<ref:${fresh.id}>`), clip.prompt.includes(`@<ref:${before.id}>`)]).toEqual(
      [true, false],
    );
  }
});

test("the model hears of a new picture that no clip of its finished film uses", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const before = studio.canvas.of("image").find(({ title }) => title === "Clip01_KF1")!;
  const [clip] = studio.canvas.of("video");
  // The user has put a photo of their own in its place.
  clip.prompt = clip.prompt.replaceAll(before.id, "photo");
  // The id is exchanged in the references as it was in the prompt, so no clip of the film knows
  // the old keyframe any more and a redraw has no place to go by itself.
  clip.reference_node_ids = clip.reference_node_ids.map((id: string) => (id === before.id ? "photo" : id));
  await studio.run({ ...POXI, message: "请重绘 Clip01_KF1" });
  const { id } = studio.canvas.of("image").at(-1)!;
  // The last request must tell the model that the new picture is in no clip, because nothing else
  // in the run would put it there.
  expect(studio.requests.at(-1)!.text).toContain(`还没有分段用上 Clip01_KF1(${id})`);
});

test("a model that loads the skill again finds the film that was left", async () => {
  const studio = openStudio();
  studio.canvas.refuses = "Clip01_KF2";
  await studio.run(POXI);
  const { length } = studio.canvas.of("image");
  studio.canvas.refuses = "";
  const loading = [{ tool: "load_skill", args: { id: POXI.skillId } }];
  // The model loads the skill once, then the practice model goes on. The message carries no
  // skillId, so the unfinished film has to be found through this call.
  studio.prompter = () => loading.pop();
  const { refusals } = await studio.run({ message: "接着做那条短剧" });
  // Exactly one more picture, the refused one. A film started over would have bought them all
  // again.
  expect([refusals, studio.canvas.of("image").length, prompts(studio).length]).toEqual([[], length + 1, 2]);
});

test("a card that nobody answers comes again when the run goes on, and no picture is bought for it", async () => {
  const studio = openStudio();
  const left = await studio.run({
    ...POXI,
    // Leaves the Stage 5 card unanswered by returning null, which ends the run with
    // question_timeout. Other cards get their first option.
    askQuestion: async ({ header, options }) => (header.startsWith("Stage 5") ? null : options[0].label),
  });
  expect(left).toMatchObject({ stopReason: "question_timeout", resumable: true });
  const { length } = studio.canvas.of("image");
  // Only the open card comes back. Those answered before must not be asked again.
  expect(await studio.resume(left)).toMatchObject({ headers: ["Stage 5 视觉资产确认"], refusals: [] });
  expect([studio.canvas.of("image").length, prompts(studio).length]).toEqual([length, 2]);
});

test("a new film on the same canvas begins with its own outline and storyboard", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, stepByStep: true });
  // The message has the form of a new wish and names another product. It must start a second film
  // even though the first is still paused.
  const second = await studio.run({ ...POXI, message: "目标时长：30秒。产品：保温杯", stepByStep: true });
  expect(second).toMatchObject({ nextStage: 4, headers: [OUTLINES] });
  expect(JSON.stringify(studio.canvas.of("table")[1].rows)).toContain("保温杯");
});

// The number is how many pictures the film may draw in place of the deleted one. A lost keyframe
// is not replaced, while a lost scene or product photo is drawn once.
test.each([
  ["Clip01_KF1", 0],
  ["场景_2A", 1],
  ["产品_1_原图", 1],
])("a film goes on when %s was deleted from the canvas at its pause", async (title, drawn) => {
  const studio = openStudio();
  const { nodes } = studio.canvas;
  const attachments = [{ kind: "image", src: "kelvo-media://media/photo.png" }];
  const paused = await studio.resume(await studio.run({ ...POXI, attachments, stepByStep: true }));
  // The title must exist on the canvas: with an index of -1, splice would remove the last node
  // instead.
  nodes.splice(
    nodes.findIndex((node) => node.title === title),
    1,
  );
  const { length } = studio.canvas.of("image");
  let last = await studio.resume(paused);
  // Drawing a replacement may bring one more pause before the clips, so a second resume is made
  // only if it is needed.
  if (last.isStagePause) last = await studio.resume(last);
  expect(last).toMatchObject({ stopReason: "reply", refusals: [] });
  // The reply names the missing picture just in the case where nothing was drawn for it.
  expect(last.reply.includes(`「${title}」已不在画布上`)).toBe(drawn === 0);
  expect([studio.canvas.of("image").length - length, prompts(studio).length]).toEqual([drawn, 2]);
});

test("a picture that was deleted at a pause is not replaced by that of the film before", async () => {
  const studio = openStudio();
  const { nodes } = studio.canvas;
  await studio.run(POXI);
  const older = studio.canvas.of("image").map(({ id }) => id);
  const message = "目标时长：30秒。产品：保温杯";
  const paused = await studio.resume(await studio.run({ ...POXI, message, stepByStep: true }));
  // Both films have a keyframe with this title, so the search runs from the end to hit the one of
  // the second film.
  nodes.splice(
    nodes.findLastIndex(({ title }) => title === "Clip01_KF1"),
    1,
  );
  await studio.resume(paused);
  // The first two clips belong to the first film and are skipped. The remaining ones must refer to
  // none of its pictures, although one there bears the deleted title.
  const clips = studio.canvas.of("video").slice(2);
  expect(clips).toHaveLength(2);
  expect(clips.flatMap((clip) => clip.reference_node_ids).filter((id) => older.includes(id))).toEqual([]);
});

test.each(["《母亲离家》的分镜表改过了，请照它更新视频节点", "请重绘 Clip01_KF1"])(
  "a line that the user has changed after the clips were laid reaches them with the next message: %s",
  async (message) => {
    const studio = openStudio();
    await studio.run(POXI);
    const [table] = studio.canvas.of("table");
    const ids = studio.canvas.of("video").map(({ id }) => id);
    // Edits the table node directly, as a user would on the canvas, without a message. The speech
    // between the quotation marks is exchanged and the rest of the cell stays.
    table.rows[0][3] = table.rows[0][3].replace(/「.*」/, "「这里的账往后都归我来管」");
    table.rows[0][1] = "Clip1｜翻旧账｜无产品";
    expect(await studio.run({ ...POXI, message })).toMatchObject({ stopReason: "reply", refusals: [] });
    // Equal ids mean that the clips were rewritten in place, not laid a second time.
    expect(studio.canvas.of("video").map(({ id }) => id)).toEqual(ids);
    expect(prompts(studio)[0]).toContain('"这里的账往后都归我来管"');
    // The table keeps a copy of the rows that its clips were made from. Once the edit has reached
    // them, the copy must match the table again.
    expect(table.filmed.rows).toEqual(table.rows);
  },
);

test("an edit that waits for its clip is not forgotten because another node is rewritten", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const [clip] = studio.canvas.of("video");
  Object.assign(clip, { src: "film.mp4", status: "ready" });
  const [table] = studio.canvas.of("table");
  const old = table.rows[0][2];
  table.rows[0][2] = old.replace("咬肌绷起", "瞳孔一缩");
  // Lets the model rewrite the prompt of one node and returns the filmed copy of the edited cell,
  // which tells whether the edit still counts as waiting.
  const rewrite = async (id: string) => {
    const steps = [{ tool: "canvas_update_node", args: { id, prompt: "改过的词" } }, { reply: "改好了。" }];
    studio.prompter = () => steps.shift();
    await studio.run({ ...POXI, message: "照我说的改一下词" });
    return table.filmed.rows[0][2];
  };
  // Rewriting a picture leaves the copy at the old text, so the edit is still waiting. Rewriting
  // the clip itself settles it.
  expect(await rewrite(studio.canvas.of("image")[0].id)).toBe(old);
  expect(await rewrite(clip.id)).toBe(table.rows[0][2]);
});

test("an edit that fails the audit is not made into clips", async () => {
  const studio = openStudio();
  const paused = await studio.resume(await studio.run({ ...POXI, stepByStep: true }));
  // One spoken character in 0.4 seconds breaks the timing rules of the audit. It is written
  // straight into the table, after the draft was accepted.
  studio.canvas.of("table")[0].rows[1][3] = "林晚【咬牙回怼】「好」0.4s（1字）";
  // The number of requests so far is also the index of the next one, which is the first after the
  // resume.
  const asked = studio.requests.length;
  studio.prompter = () => ({ reply: "第 2 镜太短了。" });
  await studio.resume(paused);
  expect(studio.requests.some(isCompile)).toBe(false);
  expect(JSON.stringify(studio.requests[asked].turns)).toContain("台词过短偏拖");
  expect(prompts(studio)).toEqual([]);
});

// The number is the length proposed on a slider, or 0 if no slider may appear. 120 seconds are
// brought down to 90 and 10 up to 15, while times that describe the product, such as 加热10秒, are
// not taken for the film's length.
test.each([
  ["目标时长：120秒。产品：旋转拖把", "duanju-poxi", 90],
  ["一键直出，产品：旋转拖把，做一条两分钟的", "duanju-poxi", 90],
  ["产品：10秒出冰的制冰机，拍10秒", "duanju-poxi", 15],
  ["产品：10秒出冰的制冰机", "duanju-poxi", 0],
  ["产品：空气炸锅，180度，12分钟，外酥里嫩", "duanju-poxi", 0],
  ["产品：暖手宝，加热10秒，保温8小时", "duanju-poxi", 0],
])(
  "who wants a length that a drama cannot have is told before anything is bought: %s",
  async (message, skillId, seconds) => {
    const studio = openStudio();
    const told: string[] = [];
    const run = await studio.run({
      skillId,
      message,
      async askQuestion({ header, options, slider }) {
        // Notes how many pictures exist when the slider is shown. The expected 0 proves that the
        // question comes before anything is bought.
        if (slider) told.push(header, `${slider.value}`, `${studio.canvas.of("image").length}`);
        return slider ? `${slider.value}秒` : options[0].label;
      },
    });
    expect(told).toEqual(seconds ? ["成片时长", `${seconds}`, "0"] : []);
    expect(run).toMatchObject({ stopReason: "reply", refusals: [] });
    const lengths = studio.canvas.of("video").map((node) => node.seconds);
    // Where no slider is expected the 0 falls back to 30, the length of a film without a wish.
    // reduce has no start value, so it throws if there are no clips.
    expect(lengths.reduce((one, other) => one + other)).toBe(seconds || 30);
  },
);

test.each([
  ["duanju-dushi", 15],
  ["duanju-daihuo", 60],
])("a scheduled %s has the length of its task", async (skillId, seconds) => {
  const studio = openStudio();
  // The length stands only in the rules of the task and not in the message, so it can reach the
  // film from nowhere else.
  const extraSystemRules = `定时任务。\n${wishesLine([`成片 ${seconds} 秒`, "只用音乐"])}\n${FILMS_FOLLOW}`;
  const run = await studio.run({ skillId, message: "产品：旋转拖把", unattended: true, extraSystemRules });
  expect(run.reply).not.toContain("下一步");
  const lengths = studio.canvas.of("video").map((node) => node.seconds);
  expect(lengths.reduce((one, other) => one + other)).toBe(seconds);
  expect(studio.requests.find(isDraft)!.text).toContain("只用音乐");
});

// The first column completes the title and also serves as the switch for the second case. In both
// cases the limit lies below the price, 15 against 24 and 24 against 25, so the reply has to
// mention it.
test.each([
  ["", 15, 24],
  [", with the listening that its second clip waits for", 24, 25],
])(
  "from the phone a drama ends with how its film is ordered there, for how much, and where the limit is set%s",
  async (isSpoken, maxCredits, price) => {
    const studio = openStudio();
    const { call } = studio.canvas;
    studio.canvas.call = async (tool, args = {}) => {
      const answer = await call(tool, args);
      // Picks out the price query for the second clip that does not yet count on a voice to
      // follow. The clip may not exist at an earlier call, hence the optional access.
      const isWaiting =
        args.with_video_input && !args.voices_follow && args.id === studio.canvas.of("video")[1]?.id;
      // Adds the reason for waiting to a copy of the answer. Only an answer that has data can be
      // extended, so a failed one passes through unchanged.
      return isSpoken && isWaiting && "data" in answer
        ? { ...answer, data: { ...answer.data, whyHeld: "先剪出音色" } }
        : answer;
    };
    const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
    const chat = { ...POXI, unattended: true, channelContext };
    const { reply } = await studio.run({ ...chat, maxCredits });
    expect(reply).toContain(`回复「出片」就开始生成，约 ${price} 积分。一条消息最多用 ${maxCredits} 积分`);
    expect(reply).not.toContain("并发生成」");
    // No asterisks or bars: the marks of bold text and tables must not reach a chat message.
    expect(reply).not.toMatch(/[*|]/);
  },
);

test.each([
  ["broken JSON", '{"tool":"draft_storyboard","args":{"phase":', "没有收到可读的"],
  [
    "a ragged table",
    { tool: "draft_storyboard", args: { phase: "batch", rows: [[1], [2], [3], [4], [5]] } },
    "五个非空文本列",
  ],
])(
  "a model that answers with %s stalls the run, and the draft goes on from where it was",
  async (_, said, reason) => {
    const studio = openStudio();
    // Spoils each request that begins with shot 5, so repeating does not help. The first four
    // shots pass, and the run gives up after nine refusals.
    studio.prompter = ({ text }) => (text.startsWith("只写第 5") ? said : undefined);
    const stalled = await studio.run(POXI);
    expect(stalled).toMatchObject({
      stopReason: "error",
      resumable: true,
      error: expect.stringContaining(reason),
    });
    expect(stalled.refusals).toHaveLength(9);

    studio.prompter = () => undefined;
    // Empties the log, so that the check below sees only what the resume asks for. A single
    // request for shots 5–9 shows that the first four were kept.
    studio.requests.length = 0;
    expect(await studio.resume(stalled)).toMatchObject({ stopReason: "reply", refusals: [] });
    expect(studio.requests.filter(isDraft).map(({ text }) => text.slice(0, 9))).toEqual(["只写第 5–9 镜"]);
  },
);

test("a shot that fails the review is written anew, and no other", async () => {
  const studio = openStudio();
  const rows = storyboardOf(30, "旋转拖把");
  // slice and with return new arrays, so rows stays the correct storyboard for the comparison at
  // the end. Only the second shot gets a line that urges to buy too early.
  const early = rows
    .slice(0, 4)
    .with(1, rows[1].with(3, "林晚【咬牙回怼】「想要的话就赶紧下单吧」2.0s（10字）"));
  studio.prompter = ({ text }) =>
    text.startsWith("只写第 1")
      ? { tool: "draft_storyboard", args: { phase: "batch", rows: early } }
      : undefined;
  expect(await studio.run(POXI)).toMatchObject({ stopReason: "reply", refusals: [] });
  // The last drafting request has to carry the reason, so the model knows what to change in that
  // shot.
  expect(studio.requests.filter(isDraft).at(-1)!.text).toContain("提前催单");
  expect(studio.canvas.of("table").map((table) => table.rows)).toEqual([rows]);
});

test("when the quota ends during the compile, the clip that had passed is kept and counted", async () => {
  const studio = openStudio();
  const paused = await studio.resume(await studio.run({ ...POXI, stepByStep: true }));
  studio.prompter = async (asked) => {
    // Only the request that contains this closing line fails. The other clip is compiled by the
    // practice model.
    if (!asked.text.includes("想要就自己去下单")) return;
    // Waits one turn of the event loop before failing, so that the other clip's answer can come in
    // first.
    await setImmediate();
    throw failure(402);
  };
  const broke = await studio.resume(paused);
  expect(broke).toMatchObject({
    stopReason: "error",
    resumable: true,
    error: expect.stringContaining("额度不足"),
  });
  expect(broke.modelCredits).toBeGreaterThan(0);
  studio.prompter = () => undefined;
  studio.requests.length = 0;
  expect(await studio.resume(broke)).toMatchObject({ stopReason: "reply" });
  // One request after the resume: only the failed clip is compiled, and the other one is taken
  // from what was kept.
  expect([studio.requests.length, prompts(studio).length]).toEqual([1, 2]);
});

test("an unreadable clip is asked for again", async () => {
  const studio = openStudio();
  // A single answer with an empty prompt. Two clips and one repetition make the three compile
  // requests that are expected.
  const answers = ['{"prompt": ""}'];
  studio.prompter = (asked) => (isCompile(asked) ? answers.pop() : undefined);
  expect(await studio.run(POXI)).toMatchObject({ stopReason: "reply", refusals: [] });
  expect([studio.requests.filter(isCompile).length, prompts(studio).length]).toEqual([3, 2]);
});

test.each(["", "把缺的那段补上"])(
  "a clip that could not be placed is named, and added alone: %s",
  async (message) => {
    const studio = openStudio();
    // The bar after the number makes this match the clip but not its keyframes, whose titles go on
    // with an underscore. The pictures are thus complete and only the clip fails.
    studio.canvas.refuses = "Clip02｜";
    const half = await studio.run(POXI);
    expect(half).toMatchObject({
      ok: false,
      resumable: true,
      error: expect.stringMatching(/Clip02.*磁盘已满/),
    });
    expect(half.reply).not.toContain("全流程已落地");
    studio.canvas.refuses = "";
    const { length } = studio.canvas.of("image");
    const whole = await (message ? studio.run({ ...POXI, message }) : studio.resume(half));
    expect(studio.canvas.of("image")).toHaveLength(length);
    // The last tool call must list both clips, although only the second was added now, so that the
    // whole film can be found from it.
    expect(whole.toolCalls.at(-1)!.node_ids).toEqual(studio.canvas.of("video").map(({ id }) => id));
    expect(studio.canvas.of("video").map((node) => node.segment_index)).toEqual([1, 2]);
  },
);

test("whoever has a half-built film on the phone is told the word that completes it", async () => {
  const studio = openStudio();
  const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
  const chat = { unattended: true, channelContext };
  studio.canvas.refuses = "Clip02｜";
  expect((await studio.run({ ...POXI, ...chat })).reply).toContain("回复「继续」");
  studio.canvas.refuses = "";
  // The word is sent without a skillId, as it would come from a chat, and has to find the
  // half-built film by itself.
  await studio.run({ ...chat, message: "继续" });
  expect(studio.canvas.of("video").map((node) => node.segment_index)).toEqual([1, 2]);
});

test.each(["xiju-daihuo", "duanju-daihuo"])(
  "a film of %s is half done when its model gave up on a clip",
  async (skillId) => {
    const studio = openStudio();
    const { call } = studio.canvas;
    // Refuses the second clip at each attempt, so the model cannot repair it and ends with an
    // ordinary reply. The run must still count as resumable, since one clip is missing.
    studio.canvas.call = async (tool, args = {}) =>
      args.kind === "video" && args.segment_index === 2
        ? { ok: false, error: "磁盘已满", node_id: undefined }
        : call(tool, args);
    const half = await studio.run({ ...POXI, skillId });
    expect(half).toMatchObject({ stopReason: "reply", resumable: true });
    expect(studio.canvas.of("video")).toHaveLength(1);
  },
);

test("a skill whose file is missing ends the run with the reason", async () => {
  const studio = openStudio();
  const { readFile } = studio.skills;
  // Changes the path of one file so that reading it fails, while the others are read as usual. The
  // run must stop with the reason instead of going on without that stage's text.
  studio.skills.readFile = (id, path, ...rest) =>
    readFile(id, String(path).replace("stage3-script", "lost"), ...rest);
  expect(await studio.run(POXI)).toMatchObject({
    stopReason: "error",
    resumable: true,
    error: expect.stringContaining("文件不完整"),
  });
});
