/*
 * Checks what becomes of the words that a user types into the storyboard's dialogue cells: which
 * of them are spoken in a clip, which are mere notes, and how a line that is too long is kept. The
 * tests edit the table on the canvas directly at a pause or in a finished film, let the production
 * go on, and read the prompts of the clips. In a step-by-step film the first resume brings the
 * pictures and the second the clips, so the place of the edit among them decides what already
 * exists when it is found.
 */
import { expect, test } from "vitest";
import { dramaAnswer } from "../../../practice/chat/drama";
import { openStudio } from "../../../tests/support/studio";

const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };
const LINE = "这三年的账都是我付的";

test.each([
  ["厨房去油喷雾", 6, "油渍一喷一抹就擦净"],
  ["滚筒洗衣机", 6, "8kg一桶洗完，您看着"],
  ["真丝围巾", 6, "这才叫高级感，您说呢"],
  ["旋转拖把", 1, "都是一家人你跟我算什么账"],
  ["旋转拖把", 2, "这是我们公司的底层逻辑"],
  ["饼干", 6, "你看，一点都不掉渣"],
])("in a film that sells %s its user has somebody say in shot %d: %s", async (product, shot, line) => {
  const studio = openStudio();
  const first = await studio.run({ ...POXI, message: `目标时长：30秒。产品：${product}`, stepByStep: true });
  studio.canvas.of("table")[0]!.rows[shot - 1][3] = `林晚【回怼】「${line}」2.4s`;
  await studio.resume(await studio.resume(first));
  // In this film of 30 seconds shots 1 to 4 belong to the first clip and the later ones to the
  // second. Shot 6 thus gives false, true: the line is in its own clip and in no other.
  expect(studio.canvas.of("video").map(({ prompt }) => prompt.includes(`"${line}"`))).toEqual([
    shot < 5,
    shot > 4,
  ]);
});

test.each<[string, number, number, (rows: string[][]) => void]>([
  ["without its second clip", 60, 3, (rows) => void rows.splice(3, 3)],
  [
    "with all lines of a clip spoken by whom no frame shows",
    30,
    2,
    (rows) => {
      // The first four rows are the first clip. Their lines go to another speaker, while the
      // keyframes below are made to show 林晚 alone.
      for (const row of rows.slice(0, 4)) row[3] = row[3]!.replace("林晚", "周桂芬");
    },
  ],
])(
  "the pictures are paid for, and bring a film from the storyboard as its user left it: %s",
  async (_, seconds, clips, edit) => {
    const studio = openStudio();
    // Cloned because the arguments are changed in place, which must not reach the practice model's
    // own objects.
    studio.prompter = (asked) => {
      const answer = structuredClone(dramaAnswer(asked)) as
        | { tools?: { args: Record<string, unknown> }[] }
        | undefined;
      for (const { args } of answer?.tools ?? [])
        if (String(args.title).includes("KF"))
          Object.assign(args, {
            prompt: "@图1 的林晚站在 @图2 的木桌边，神情紧绷",
            reference_node_ids: (args.reference_node_ids as string[]).toSpliced(1, 1),
          });
      return answer;
    };
    const message = `目标时长：${seconds}秒。产品：旋转拖把`;
    const first = await studio.run({ ...POXI, message, stepByStep: true });
    edit(studio.canvas.of("table")[0]!.rows);
    const last = await studio.resume(await studio.resume(first));
    expect([last.refusals, studio.canvas.of("video").length]).toEqual([[], clips]);
  },
);

test.each([
  ["duanju-poxi", 1],
  ["duanju-poxi", 2],
  ["duanju-daihuo", 1],
])(
  "a line that would be cut off at the end of its clip keeps its words and loses its pauses: %s, pause %d",
  async (skillId, pause) => {
    const studio = openStudio();
    let last = await studio.run({ ...POXI, skillId, stepByStep: true });
    if (pause > 1) last = await studio.resume(last);
    // The fourth shot ends the first clip, so the line has no room to run on. The comma and the
    // dots may go, the words may not.
    studio.canvas.of("table")[0]!.rows[3][3] = "林晚【回怼】「妈，你……给我等着瞧！」2.4s";
    while (last.isStagePause) last = await studio.resume(last);
    expect(studio.canvas.of("video")[0]!.prompt).toContain('"妈你给我等着瞧！"');
  },
);

test.each(["at the pause after it", "in the finished film"])(
  "a line that its user writes into the storyboard without quotes is spoken: %s",
  async (place) => {
    const studio = openStudio();
    const isPaused = place.startsWith("at");
    const first = await studio.run({ ...POXI, stepByStep: isPaused });
    const [table] = studio.canvas.of("table");
    // Kept so that the test can also prove that the replaced line is no longer spoken.
    const old = table!.rows[1][3].match(/「(.*)」/)[1];
    table!.rows[1][3] = `林晚：${LINE}`;
    if (isPaused) await studio.resume(await studio.resume(first));
    else await studio.run({ ...POXI, message: "《母亲离家》的分镜表改过了，请照它更新视频节点" });
    const [clip] = studio.canvas.of("video");
    expect(clip!.prompt).toContain(`"${LINE}"`);
    expect(clip!.prompt).not.toContain(old);
  },
);

test.each([
  ["门铃响", false],
  ["林晚沉默", false],
  ["今天谁也别想走", true],
  ["林晚（小声）：门铃响", true],
  ["无声，门牌上写着「保持安静」", false],
  ["招牌上写着「保持安静」", false],
  ["门外传来敲门声「咚咚响」", false],
  ["「你们都给我安静」2s（7字）", true],
  ["两人【异口同声】「怎么又是你在管账」2.2s", true],
])("whoever writes the clip tells whether words are said that may be a note: %s", async (cell, isSaid) => {
  // The same words can be either: 门铃响 alone is a note about a sound, but after a speaker and a
  // colon it is said.
  const studio = openStudio();
  const first = await studio.run({ ...POXI, stepByStep: true });
  studio.canvas.of("table")[0]!.rows[1][3] = cell;
  const last = await studio.resume(await studio.resume(first));
  const [clip] = studio.canvas.of("video");
  expect(last.refusals).toEqual([]);
  // Takes the quoted part, or else what follows the last colon, or the whole cell. Length notes
  // such as 2s（7字） are thereby left out.
  const words = cell.match(/「(.*)」/)?.[1] ?? cell.split("：").at(-1);
  // The prompt and the clip's dialogue field have to agree, for words that are said as for those
  // that are not.
  expect([clip!.prompt, clip!.dialogue].map((text) => text.includes(words))).toEqual([isSaid, isSaid]);
});
