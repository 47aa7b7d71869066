/*
 * Plans long films from material the user already has: a finished film, a script, a reference
 * video or a written shot list. The setup builds its own media with ffmpeg, so that a frame's
 * colour and the loudness of one frequency tell which scene is playing and under which sound. The
 * tests share one program and page. The first reads the list of film orders from its beginning, so
 * no film may be ordered before it. The last cases check that unusable material is refused before
 * anything is spent.
 */
import { copyFileSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ElementHandle, Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { mediaFile, openProject } from "./support/hands";
import { levelAt, longHands } from "./support/long-video";
import { colourAt, factsOf, ffmpeg, SOURCE } from "./support/recreation";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
let hands: ReturnType<typeof longHands>;
const file = (src?: string) => mediaFile(program, src);

/** Each scene has a pitch of its own, and is silent after four seconds. */
const SCENES = [
  { colour: "red", seconds: 8.4, hertz: 300 },
  { colour: "lime", seconds: 7.3, hertz: 500 },
  { colour: "blue", seconds: 8.3, hertz: 700 },
];
/**
 * Far from the scenes' 300, 500 and 700, so its level can be measured while they sound.
 */
const MUSIC = 2000;
const REFERENCE = "kelvo-media://media/reference.mp4";

beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await page.setViewport({ width: 1600, height: 1100 });
  await signIn(program, page);
  hands = longHands(program, page);
  mkdirSync(join(program.userData, "media"), { recursive: true });
  // Each scene gives a picture input and then a sound input, the order in which concat takes them.
  // lt(t,4) is 1 up to the fourth second and 0 after; its comma is escaped because a bare one
  // would separate two filters.
  const inputs = SCENES.flatMap(({ colour, seconds, hertz }) => [
    `color=${colour}:size=180x320:rate=10:duration=${seconds}`,
    `aevalsrc=0.5*sin(2*PI*${hertz}*t)*lt(t\\,4):duration=${seconds}`,
  ]).flatMap((input) => ["-f", "lavfi", "-i", input]);
  // 8.4 + 7.3 + 8.3 make 24 seconds, with cuts at 8.4 and 15.7.
  ffmpeg(...inputs, "-filter_complex", "concat=n=3:a=1", "-pix_fmt", "yuv420p", file(SOURCE));
  ffmpeg("-f", "lavfi", "-i", `aevalsrc=0.5*sin(2*PI*${MUSIC}*t):duration=3`, file("music.wav"));
  ffmpeg("-f", "lavfi", "-i", "color=red:size=180x320:rate=10:duration=3", file("short.mp4"));
  copyFileSync(file(SOURCE), file(REFERENCE));
  ffmpeg("-i", file(SOURCE), "-t", "3", file("short.mp4"));
  writeFileSync(file("notes.txt"), "不是声音");
});
afterAll(() => program?.dispose());

const choose = async (picker: string, name: string) =>
  ((await page.waitForSelector(picker)) as ElementHandle<HTMLInputElement>).uploadFile(file(name));

/** What is seen and which pitch is heard, a second after each of these moments. */
const scenesAt = (film: string, starts: number[]) =>
  starts.map((start) => ({
    colour: colourAt(film, { time: start + 1 }),
    hertz: SCENES.map(({ hertz }) => hertz).find((hertz) => levelAt(film, start + 1, hertz) > 0.1),
  }));

test("an upright film is shot anew under its own sound, takes music, and loses a segment", async () => {
  const { press, agree, says, toast } = hands;
  const paid = await hands.tally();
  await hands.openSource("重拍");
  async function plan() {
    await page.evaluate(() => window.canvasDemo!.select([window.canvasDemo!.getState().nodes[0].id]));
    await page.locator("[data-image-tool='longform']").click();
    await says("#longformBody", "按次扣费");
    await agree("切分镜");
    await says("#replicatePlanBody", "排定 3 段");
  }
  await plan();
  const planning = await paid();
  await page.keyboard.press("Escape");
  await page.reload();
  await page.waitForFunction(() => window.canvasDemo);
  await openProject(page, "重拍");
  await plan();
  // Planning the same film again after a reload adds nothing to the sum.
  expect(await paid()).toEqual(planning);
  await agree("铺到画布 · 3 段");
  await press("[data-lf-run]");
  await agree("并发生成 3 段");
  await expect.poll(async () => (await hands.master()).src, { interval: 250 }).toBeTruthy();

  // Shots are ordered in whole seconds, rounded up: 8.4, 7.3 and 8.3 become 9, 8 and 9. The
  // stitched film is still 24 seconds long, not 26.
  expect((await program.practice.films()).map(({ seconds }) => seconds).sort()).toEqual([8, 9, 9]);
  const whole = file((await hands.master()).src);
  const { width, height, seconds } = factsOf(whole);
  expect([height > width, seconds]).toEqual([true, expect.closeTo(24, 1)]);
  // Looks at seconds 1, 9.4 and 16.7, each within the four seconds in which a scene sounds.
  expect(SCENES).toMatchObject(scenesAt(whole, [0, 8.4, 15.7]));

  await press("[data-lf-bgm]");
  // A toast is soon gone: the wait for it begins before what brings it.
  await Promise.all([toast("已载入配乐"), choose("[data-bgm-file]", "music.wav")]);
  // A refused file leaves the music loaded before it, which is what gets saved.
  await Promise.all([toast("请选择音频文件"), choose("[data-bgm-file]", "notes.txt")]);
  await agree("保存配乐");
  const [, middle, last] = await hands.shots();
  await page.evaluate((id) => window.canvasDemo!.select([id]), middle.id);
  await page.locator("[data-toolbar-action='regenerate']").click();
  await page.locator("[data-generation-action='params']").click();
  await Promise.all([toast("已摘出第 2 段"), page.locator("[data-duration-unlock]").click()]);
  await page.evaluate(() => window.canvasDemo!.select([]));

  // A stitch that fails leaves the earlier film.
  renameSync(file(last.src), file("away.mp4"));
  await Promise.all([toast("已被移动或删除"), press("[data-lf-stitch]")]);
  expect(file((await hands.master()).src)).toBe(whole);
  renameSync(file("away.mp4"), file(last.src));

  const shorter = file(await hands.stitch());
  // Without the second scene 8.4 + 8.3 = 16.7 remain, and blue moves up to 8.4.
  expect(factsOf(shorter).seconds).toBeCloseTo(16.7, 1);
  expect([SCENES[0], SCENES[2]]).toMatchObject(scenesAt(shorter, [0, 8.4]));
  // At 2 seconds the scene sounds and the music is held down; at 7 the scene is silent. The music
  // file lasts 3 seconds, so hearing it at 7 also shows that it repeats.
  expect(levelAt(shorter, 2, MUSIC)).toBeLessThan(levelAt(shorter, 7, MUSIC) / 2);
  await says(".long-bar", "技术项全部通过");
});

const SCRIPT = "秋天的早晨，街角的面包店总是第一个亮灯，老板把刚出炉的面包一个个摆上架子。".repeat(9);
/**
 * The third line, for example, reads "[Shot 3] At 00:16, 女孩翻开笔记。", since 2 * 8 = 16.
 */
const STRUCTURED = ["推门进来", "坐到窗边", "翻开笔记", "望向街道"]
  .map((action, at) => `[Shot ${at + 1}] At 00:${String(at * 8).padStart(2, "0")}, 女孩${action}。`)
  .join("\n");

// The sums in paid cover both versions of the plan: one speech or transcription means that the
// second version uses the first one's.
test.each([
  {
    name: "文案",
    prompt: SCRIPT,
    next: "生成旁白并拆分镜",
    paid: { speech: 1, chat: 4 },
    frames: 0,
    slices: 0,
  },
  {
    name: "参考",
    prompt: "",
    wired: true,
    next: "分析并生成分镜",
    paid: { transcription: 1, chat: 5 },
    frames: 3,
    slices: 3,
  },
  { name: "分镜", prompt: STRUCTURED, next: "生成分镜", paid: { chat: 2 }, frames: 0, slices: 0 },
])(
  "$name is planned, laid and planned again",
  async ({ name, prompt, wired, next, paid, frames, slices }) => {
    const { press, agree, says, marked } = hands;
    const id = await hands.write(name, { prompt });
    if (wired) {
      await page.evaluate(
        (src) => void window.canvasDemo!.addNode("video", { src, x: -600, y: 0, title: "原片" }),
        REFERENCE,
      );
      // Its handle moves when its size is known.
      await page.waitForFunction(() => window.canvasDemo!.getState().nodes[1].mediaWidth);
      const [, reference] = await hands.nodes();
      // Brings both nodes into view, for the mouse can only press what is on screen.
      await page.evaluate(() => window.canvasDemo!.fit());
      const handle = (await (await page.waitForSelector(
        `[data-node-id="${reference.id}"] .node-handle`,
      ))!.boundingBox())!;
      const target = (await (await page.$(`[data-node-id="${id}"]`))!.boundingBox())!;
      await page.mouse.move(handle.x + handle.width / 2, handle.y + handle.height / 2);
      await page.mouse.down();
      await page.mouse.move(target.x + target.width / 2, target.y + target.height / 2, { steps: 4 });
      await page.mouse.up();
    }
    const spent = await hands.tally();
    await page.evaluate((id) => window.canvasDemo!.longform.open(id), id);
    await agree(next);
    // The first round lays a plan and asks for another, the second lays that one in its place, so
    // the counts of cards below are those of one plan.
    for (const version of [1, 2]) {
      await page.waitForSelector("#longfilmPlanBody");
      if (await page.$("[data-long-accept]")) await page.locator("[data-long-accept]").click();
      await agree("铺到画布");
      await says(".long-bar", `计划 v${version}`);
      if (version === 1) await press("[data-lf-replan]");
    }

    expect(await spent()).toEqual(paid);
    const [group, shots] = [await hands.group(), await hands.shots()];
    expect(await marked("longfilmFrame")).toHaveLength(frames);
    expect(await marked("longformMaster")).toHaveLength(1);
    expect(shots.filter(({ references }) => references.some(({ kind }) => kind === "video"))).toHaveLength(
      slices,
    );
    expect(
      shots.every(({ videoSeconds, longform }) => videoSeconds! >= longform!.span! && videoSeconds! <= 15),
    ).toBe(true);
    // The reference is 180 by 320, which is 9:16.
    expect(new Set(shots.map(({ videoRatio }) => videoRatio))).toEqual(new Set([wired ? "9:16" : "16:9"]));
    if (prompt !== SCRIPT) return;
    const [reading] = await marked("longfilmScriptAudio");
    // Joined in order, the shots speak the script with nothing lost or said twice.
    expect(shots.map(({ longform }) => longform!.dialogue).join("")).toBe(SCRIPT);
    expect(await page.evaluate((id) => window.canvasDemo!.longfilm.narrate(id), group.id)).toMatchObject({
      nodeId: reading.id,
      audioUrl: reading.src,
    });
  },
);

// 2801 is one character over the first limit. The last prompt has 1100 * 3 = 3300 characters, over
// 3000, but only 2200 without its commas.
test.each([
  { told: "先在节点里写一句要拍什么", node: {} },
  { told: "读不出原片时长", node: { src: "kelvo-media://media/notes.txt" } },
  { told: "这个素材没有画面", node: { src: "kelvo-media://media/music.wav" } },
  { told: "原片只有 3 秒", node: { src: "kelvo-media://media/short.mp4" } },
  { told: "先删到 2800 字以内", node: { prompt: "字".repeat(2801) }, next: "生成旁白并拆分镜" },
  { told: "超过当前模型上限 3000 字", node: { prompt: "字字，".repeat(1100) }, next: "生成旁白并拆分镜" },
])("$told: nothing is paid", async ({ told, node, next }) => {
  const paid = await hands.tally();
  const id = await hands.write("坏的", node);
  async function plan() {
    await page.evaluate((id) => window.canvasDemo!.longform.open(id), id);
    // Cases without a next step are refused on opening already.
    if (next) await hands.agree(next);
  }
  await Promise.all([hands.toast(told), plan()]);
  await page.keyboard.press("Escape");
  expect(await paid()).toEqual({});
});
