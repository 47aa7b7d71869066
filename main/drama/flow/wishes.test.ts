/*
 * Plays a film through a studio whose model is scripted, then changes something midway and checks
 * what reaches the clips. A first run fills the canvas; the steps are then built from what lies
 * there and handed to `studio.prompter`, which gives out one step per call. So the order matters:
 * the canvas must hold its pictures and storyboard before the script is made. Afterwards the tests
 * look at refusals, at steps left over, and at the prompts or references of the videos.
 */
import { expect, test } from "vitest";
import { openStudio, type Studio } from "../../../tests/support/studio";

const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };
const LINE = "今天谁也别想走出这门";
const WISH = `女主换成穿红色风衣，第一句台词改成「${LINE}」`;

/** A model that does one thing after the other, as real ones do: the line comes first or last. */
function stepsFor({ canvas }: Studio, isLineFirst: boolean) {
  // Repeats the newest picture of that title with its own references. Without a `look` the old
  // prompt comes back with one more 「。」, so the text is not quite the earlier one though it asks
  // for the same. A title that is not on the canvas makes this throw.
  const drawn = (title: string, look = "") => {
    const { prompt, reference_node_ids } = canvas.of("image").findLast((image) => image.title === title)!;
    return {
      tool: "generate_image",
      args: { title, prompt: look || `${prompt}。`, ratio: "9:16", reference_node_ids },
    };
  };
  const lead = () => drawn("角色_1_主角林晚", "28 岁女性林晚，穿红色风衣。纯白无缝背景（#FFFFFF）。");
  // Looked up when the step runs, not when the script is built: after `lead` has run, the last
  // 角色_1 is the one in the red coat. Its id takes the first place among the references of each
  // keyframe, and the others keep theirs.
  const frames = () => {
    const { id } = canvas.of("image").findLast(({ title }) => title.startsWith("角色_1"))!;
    const titles = ["Clip01_KF1", "Clip01_KF2", "Clip02_KF1", "Clip02_KF2"];
    return {
      tools: titles.map((title) => {
        const { tool, args } = drawn(title);
        return { tool, args: { ...args, reference_node_ids: [id, ...args.reference_node_ids.slice(1)] } };
      }),
    };
  };
  // A copy, since the next line writes into `rows` and would otherwise change the table on the
  // canvas before the model has asked for it.
  const { title, columns, rows } = structuredClone(canvas.of("table").at(-1)!);
  // Swaps everything from the first 「 to the end of that line, so a speaker named before it stays.
  // A cell without 「 would pass through unchanged.
  rows[0][3] = rows[0][3].replace(/「.*/, `「${LINE}」`);
  const pictures = [lead, frames];
  const table = [
    () => ({ tool: "audit_dialogue", args: { columns, rows } }),
    () => ({ tool: "canvas_write_table", args: { title, audited: true } }),
  ];
  // Within each half the order is fixed: the audit goes before the write that claims `audited`,
  // and the lead before the frames that refer to her. Only the halves change places.
  const steps = isLineFirst ? [...table, ...pictures] : [...pictures, ...table];
  return [...steps, () => ({ reply: "两处都改好了。" })];
}

/**
 * One pair per video: whether its prompt has the new line, and whether the female lead is
 * described in red.
 */
const told = ({ canvas }: Studio) =>
  canvas.of("video").map(({ prompt }) => [prompt.includes(LINE), /female lead, (?:deep )?red/.test(prompt)]);
/**
 * The line belongs to the first row and so is expected in the first clip alone; the coat is
 * expected in both.
 */
const BOTH = [
  [true, true],
  [false, true],
];

test.each([true, false])(
  "of two wishes at the pause before the clips both are carried out, and the pause follows: line first %s",
  async (isLineFirst) => {
    const studio = openStudio();
    // The first run stops at a stage, and resuming it leads to the pause at which the wish is
    // made.
    await studio.resume(await studio.run({ ...POXI, stepByStep: true }));
    const steps = stepsFor(studio, isLineFirst);
    studio.prompter = () => steps.shift()?.();
    const last = await studio.run({ ...POXI, message: WISH, stepByStep: true });
    // No steps left means that the model was called often enough to do both halves and reply; a
    // run that stopped after the first wish would leave some.
    expect([last.refusals, last.isStagePause, steps.length]).toEqual([[], true, 0]);
    await studio.resume(last);
    expect(told(studio)).toEqual(BOTH);
  },
);

test.each([true, false])(
  "without pauses the card follows when both are carried out: line first %s",
  async (isLineFirst) => {
    const studio = openStudio();
    // Stays undefined until the wish is made, which is how `askQuestion` tells the first Stage 5
    // card from the next.
    let steps: (() => object)[] | undefined;
    const questions: string[] = [];
    const { refusals } = await studio.run({
      ...POXI,
      async askQuestion({ header, question, options }) {
        if (!header.startsWith("Stage 5")) return options[0]!.label;
        questions.push(question);
        // The second Stage 5 card is accepted as it stands; answering with the wish again would
        // start the script anew.
        if (steps) return options[0]!.label;
        steps = stepsFor(studio, isLineFirst);
        studio.prompter = () => steps!.shift()?.();
        return WISH;
      },
    });
    // An empty list, not undefined, shows that the card did come up and that the script was used
    // to its end.
    expect([refusals, steps]).toEqual([[], []]);
    // Two Stage 5 cards are expected, and only the second opens with the model's reply to the
    // wish.
    expect(questions.map((question) => question.startsWith("两处都改好了。"))).toEqual([false, true]);
    expect(told(studio)).toEqual(BOTH);
  },
);

test.each([true, false])("so they are in a film whose clips wait: line first %s", async (isLineFirst) => {
  const studio = openStudio();
  await studio.run(POXI);
  const steps = stepsFor(studio, isLineFirst);
  // The clips are written by calls of their own.
  studio.prompter = ({ system }) => (system.includes("<skill ") ? steps.shift()?.() : undefined);
  const { refusals, reply } = await studio.run({ ...POXI, message: WISH });
  expect([refusals, steps.length, told(studio)]).toEqual([[], 0, BOTH]);
  expect(reply).toMatch(/^两处都改好了。\s+《母亲离家》全流程已落地/);
});

test("who has another product drawn hears which keyframes still show the old one", async () => {
  const studio = openStudio();
  const order = { ...POXI, stepByStep: true };
  await studio.resume(await studio.run(order));
  const args = { title: "产品_1", prompt: "保温杯。纯白无缝背景（#FFFFFF）。", ratio: "9:16" };
  const steps = [{ tool: "generate_image", args }];
  // Once the single picture is drawn, further skill calls get the closing reply.
  studio.prompter = ({ system }) =>
    system.includes("<skill ") ? (steps.shift() ?? { reply: "产品换好了。" }) : undefined;
  const last = await studio.run({ ...order, message: "产品换成保温杯，没有照片，你画一个" });
  const { reply } = await studio.resume(last);
  expect(reply).toContain("关键帧「Clip02_KF1」「Clip02_KF2」还是照旧图画的");
});

/** The pictures of a film of four clips, the last together with its corrected storyboard, and one clip's drawn anew. */
function drawing({ canvas }: Studio, columns: string[], rows: string[][], redrawn: number[]) {
  // Keyframes refer to all images on the canvas at that moment, which is why they come in a later
  // step than the base pictures: drawn in the same step they would find none of the new ids.
  const draw = (title: string, prompt: string) => {
    const reference_node_ids = title.startsWith("Clip") ? canvas.of("image").map(({ id }) => id) : [];
    return { tool: "generate_image", args: { title, prompt, ratio: "9:16", reference_node_ids } };
  };
  const frames = (...clips: number[]) =>
    clips.flatMap((clip) => [1, 2].map((frame) => draw(`Clip0${clip}_KF${frame}`, "两人在桌边对峙")));
  const steps = [
    () => [
      { tool: "audit_dialogue", args: { columns, rows } },
      draw("角色_1_主角林晚", "28 岁女性林晚。纯白无缝背景（#FFFFFF）。"),
      draw("场景_2A", "饭厅空镜，画面中空无一人。"),
      draw("产品_1", "旋转拖把。纯白无缝背景（#FFFFFF）。"),
    ],
    () => frames(1, 2, 3),
    () => [
      { tool: "canvas_write_table", args: { title: "分镜剧本 · 《账本》", audited: true } },
      ...frames(4),
    ],
  ];
  return redrawn.length > 0 ? [...steps, () => frames(...redrawn)] : steps;
}

test.each<[string, string, string | RegExp, string, number[]]>([
  ["a line", "Shot 1｜", /「.*」/, `「${LINE}」`, []],
  ["another place, for which a clip is drawn anew", "Clip3｜", "饭厅", "厨房", [3]],
  ["a clip without the product, too", "Clip3｜", "含产品", "无产品", [3]],
])("a film goes on whose storyboard is corrected beside its last pictures: %s", async (...given) => {
  // The first entry only names the case in the test's title.
  const [, place, before, after, redrawn] = given;
  const studio = openStudio();
  const { canvas } = studio;
  const { refusals } = await studio.run({
    ...POXI,
    message: "目标时长：60秒。产品：旋转拖把",
    async askQuestion({ header, options }) {
      if (!header.startsWith("Stage 3")) return options[0]!.label;
      const { columns, rows } = canvas.of("table")[0] as { columns: string[]; rows: string[][] };
      // The ｜ in `place` matters: "Shot 1｜" does not match a cell that begins with "Shot 10｜".
      const isMeant = (row: string[]) => row.some((cell) => cell.startsWith(place));
      const corrected = rows.map((row) =>
        isMeant(row) ? row.map((cell) => cell.replace(before, after)) : row,
      );
      const steps = drawing(studio, columns, corrected, redrawn);
      studio.prompter = ({ system }) => {
        if (!system.includes("<skill ")) return undefined;
        const tools = steps.shift()?.();
        return tools ? { tools } : { reply: "改好了。" };
      };
      return "改一下分镜 然后继续";
    },
  });
  expect([refusals, canvas.of("video").length]).toEqual([[], 4]);
  const frames = canvas.of("image").filter(({ title }) => title === "Clip03_KF1");
  // One picture from the first drawing and one more if clip 3 is redrawn: 1 for the corrected
  // line, 2 for the other cases.
  expect(frames).toHaveLength(1 + redrawn.length);
  // The third video must use the newest of them, not the one drawn before the correction.
  expect(canvas.of("video")[2]!.reference_node_ids).toContain(frames.at(-1)!.id);
});
