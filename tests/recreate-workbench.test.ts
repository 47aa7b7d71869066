/*
 * Takes one film through the whole workbench, from plan to keyframes, shots and a stitched master,
 * and checks after each stage what was made and what was paid. The tests share a program, a page
 * and a project and must run in order: the second starts from the shots and master that the first
 * leaves, and the third rewrites the lines of the same three shots. Payment counts are cumulative,
 * so later checks are relative to counts read earlier or repeat the totals already reached.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { ADVERT_LINES } from "../practice/drawing/advert";
import { mediaFile, openProject } from "./support/hands";
import { PATIENCE } from "./support/limits";
import { editorOf } from "./support/quickcut";
import { COLOURS, colourAt, factsOf, handsOn, referenceColours, startRecreating } from "./support/recreation";
import type { Program } from "./support/rig";

let program: Program;
let page: Page;
let hands: ReturnType<typeof handsOn>;
const file = (src?: string) => mediaFile(program, src);
const paid = () => program.practice.paid();

beforeAll(async () => {
  ({ program, page } = await startRecreating());
  hands = handsOn(page);
});
afterAll(() => program?.dispose());

/**
 * A reload drops the page's state, so this waits for the canvas API to exist again before opening
 * the project by name.
 */
async function reload() {
  await page.reload();
  await page.waitForFunction(() => window.canvasDemo);
  await openProject(page, "复刻");
}

/**
 * Maps a time to a place on the 24-second track: for 9 seconds the pointer goes to 9/24, or 3/8,
 * of the width. The move is made in four steps so that the page sees a drag and not a single jump.
 */
async function dragFirstCutTo(seconds: number) {
  const track = (await (await page.$(".plan-track"))!.boundingBox())!;
  await page.hover("[data-plan-cut='0']");
  await page.mouse.down();
  await page.mouse.move(track.x + (track.width * seconds) / 24, track.y + 200, { steps: 4 });
  await page.mouse.up();
}

/** How many of them are neither out of view nor covered. */
const canBePressed = (all: Element[]) =>
  all.filter((one) => {
    // Tests the centre point only. A hit on a child counts through contains, while a point outside
    // the view gives null, which no element contains.
    const { left, top, width, height } = one.getBoundingClientRect();
    return one.contains(document.elementFromPoint(left + width / 2, top + height / 2));
  }).length;

test("a film is re-created by hand, and every step is paid once", async () => {
  const { press, says, agree, toast, bench } = hands;
  await hands.openSource("复刻");
  await hands.useTool("ref-recreate", "bar");
  await says(".plan-head", "切点取自画面切换");
  // Neither a slip of the hand nor a reload throws away what was paid for.
  await page.mouse.click(10, 700);
  await reload();
  await hands.useTool("ref-recreate", "bar");
  await says("[data-plan-line='1']", ADVERT_LINES[1]);
  await dragFirstCutTo(9);
  await page.click("[data-plan-audio='ai-voice']");
  await page.type("[data-plan-line='2']", "快来，");
  // Nor what was typed.
  await page.mouse.click(10, 700);
  await hands.useTool("ref-recreate", "bar");
  await agree("铺到画布 · 3 段");

  await toast("已铺好");
  // Five is the wizard's steps and the synthesize button together, all of which must be reachable
  // without scrolling.
  expect(await page.$$eval(".wizard-steps > li, [data-plevik-synthesize]", canBePressed)).toBe(5);
  const { slots, shots } = await bench();
  // The lengths follow from the drag: the first cut now lies at 9 seconds and the second at 16,
  // which gives 9, 7 and 8 seconds, 24 in all.
  expect(shots.map(({ videoSeconds, videoRatio }) => `${videoSeconds} ${videoRatio}`)).toEqual([
    "9 9:16",
    "7 9:16",
    "8 9:16",
  ]);
  await hands.fill(slots[0].id, "yellow");
  await press("[data-plevik-synthesize]");
  await toast("已合成 3 段关键帧");
  const { keyframes } = await bench();
  expect(keyframes.map(({ src }) => referenceColours(file(src), 2))).toEqual([
    ["red", "yellow"],
    ["lime", "yellow"],
    ["blue", "yellow"],
  ]);
  expect(factsOf(file(keyframes[0].src))).toMatchObject({ width: 1024, height: 1536 });

  await press("[data-plevik-run-first]");
  await agree("优化待处理的 1 段");
  await says(".modal", "已优化");
  // Agreeing to the first dialog pays for the prompt alone. No video may be on the tally until the
  // second dialog is confirmed.
  expect((await paid()).video).toBeUndefined();
  await agree("确认生成 1 段");
  await press("[data-plevik-voice-rest]");
  await agree("优化待处理的 2 段");
  await agree("确认生成 2 段");
  await press("[data-plevik-stitch]");
  await says("[data-plevik-stitch]", "重新缝合");

  const done = await bench();
  // The words typed into the third line before the plan was closed and reopened must stand
  // directly in front of the original line.
  expect(done.shots[2].prompt).toContain(`快来，${ADVERT_LINES[2]}`);
  expect(done.shots[2].references.map(({ kind }) => kind).join()).toBe("image,image,video,audio");
  expect(await paid()).toMatchObject({ transcription: 2, image: 3, prompt: 3, video: 3 });
  const master = file(done.master!.src);
  expect(factsOf(master)).toEqual({
    width: 180,
    height: 320,
    hasSound: true,
    seconds: expect.closeTo(24, 1),
  });
  // The three times fall inside the shots 0–9, 9–16 and 16–24, away from the cuts, so each colour
  // shows that its shot is in its place.
  expect([4, 12, 20].map((time) => colourAt(master, { time }))).toEqual(COLOURS);

  // Its segments and its source are seen in it already.
  await press("[data-plevik-open-editor]");
  const editor = await editorOf(page);
  const clips = await editor.$$eval(".track .clip", (all) => all.map(({ textContent }) => textContent));
  expect(clips).toEqual([expect.stringContaining("复刻成片")]);
  await editor.locator("#close").click();
});

test("nothing is paid twice or lost to a second press, a failed download, another project or a reload", async () => {
  const { press, says, agree, toast, bench } = hands;
  const before = await bench();
  const { image, prompt } = await paid();

  await program.practice.fail({ path: "/files/", times: 0, status: 500 });
  // Both clicks happen in one call inside the page, so the second comes before any answer to the
  // first can arrive.
  await page.evaluate(() => {
    for (const _ of [1, 2]) document.querySelector<HTMLElement>("[data-plevik-repaint-one]")!.click();
  });
  await toast("还有任务在跑");
  await toast("段 1 合成失败");
  await program.practice.clear();
  await press("[data-plevik-repaint-one]");
  await toast("已合成 1 段");
  // The failed download and the retry together add one image: the picture paid for at the first
  // press is fetched, not made again.
  expect((await paid()).image).toBe(image + 1);
  expect((await bench()).keyframes[0].src).not.toBe(before.keyframes[0].src);
  await says("[data-plevik-shot]", "建议重跑");

  // The answer is held back so that the project can be changed while the prompt is still being
  // optimized.
  await program.practice.fail({ path: "/v1/chat", delay: PATIENCE });
  await press("[data-plevik-run-one]");
  await agree("优化待处理的 1 段");
  await says(".modal", "正在优化第 1 段");
  await openProject(page, "别处");
  await program.practice.clear();
  // Reads the saved project and not the page, which shows another project by now. Equal hashes
  // mean that the late prompt was stored for the shot as it currently stands.
  const stored = () =>
    page.evaluate(async (id) => {
      const answer: any = await window.kelvoDesktop!.projects.load({ projectName: "复刻" });
      const { optimizedFor, currentHash } = answer.doc.doc.nodes.find(
        (node: any) => node.id === id,
      ).plevikShot;
      return optimizedFor === currentHash;
    }, before.shots[0].id);
  await expect.poll(stored).toBe(true);
  // The late answer must not put anything on the canvas of the project that is open now.
  expect(await hands.nodes()).toEqual([]);
  expect((await paid()).prompt).toBe(prompt + 1);

  await openProject(page, "复刻");
  // The wait begins before the press, since the percentage shows only while stitching runs and
  // could be gone by the time a later wait starts.
  const stitching = says("[data-plevik-stitch]", "%");
  await press("[data-plevik-stitch]");
  await stitching;
  // Saves at once, so that the reload meets a project stored with its stitching still under way.
  await page.evaluate(() => window.canvasDemo!.flushSave("manual"));
  await reload();
  await says("[data-plevik-stitch]:not(:disabled)", "重新缝合");
  const { master } = await bench();
  expect(master).toMatchObject({ status: "ready", src: expect.stringMatching(/\.mp4$/) });
  // A film that is small in the view has a player only while it is chosen.
  await page.evaluate((id) => window.canvasDemo!.select([id]), master!.id);
  // Without a player the duration counts as 0, and before the metadata is loaded it is NaN.
  // Neither is above 23, so this passes only once the 24-second film can really be read.
  await page.waitForFunction(
    (id) => (document.querySelector<HTMLVideoElement>(`[data-node-id="${id}"] video`)?.duration ?? 0) > 23,
    {},
    master!.id,
  );
  await page.evaluate(() => window.canvasDemo!.select([]));
  expect(await page.$(".wizard-bar :disabled")).toBeNull();

  // A picture that is on its way when the page goes is fetched by the next press.
  await program.practice.fail({ path: "/files/", delay: PATIENCE });
  await press("[data-plevik-repaint-one]");
  // Waits until the second extra image is paid for before reloading; otherwise the reload might
  // come before the request and prove nothing.
  await expect.poll(paid).toMatchObject({ image: image + 2 });
  await reload();
  await press("[data-plevik-repaint-one]");
  await program.practice.clear();
  await toast("已合成 1 段");
  expect(await paid()).toMatchObject({ image: image + 2, video: 3 });
});

test("a brief that was just typed rewrites the lines at the first press", async () => {
  await page.evaluate(() => window.canvasDemo!.fit());
  await page.locator("[data-plevik-brief]").click();
  await page.keyboard.type("护手霜");
  // The button is held for 100 ms, so whatever the field does on losing focus happens between
  // press and release, and the click must still count.
  await page.click("[data-plevik-rewrite]", { delay: 100 });
  await hands.toast("已按原片节奏重写 3 段台词");
  await hands.says("[data-plevik-line]", "今天说说护手霜");
});
