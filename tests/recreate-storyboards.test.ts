/*
 * Drives a running program through its page and checks two routes for remaking a film: splitting
 * it into shots with recast roles, and laying out a storyboard to replicate. Results are judged by
 * the media files behind the canvas nodes and by the tally of paid calls. Both tests use one
 * program and one page started once, so the tally carries over from the first to the second.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { mediaFile } from "./support/hands";
import { factsOf, handsOn, referenceColours, startRecreating } from "./support/recreation";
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
 * One boolean stands for each film, so a missing or surplus film fails here just as one that is
 * wider than tall does.
 */
async function expectUprightFilms(mark: "split" | "replicate") {
  const films = (await hands.nodes()).filter((node) => node.type === "video" && node[mark]);
  expect(films.map(({ src }) => factsOf(file(src)).height > factsOf(file(src)).width)).toEqual([
    true,
    true,
    true,
  ]);
}

test("a film is split and recast, each face in its own shots; a storyboard of it is laid clear of that", async () => {
  const { press, says, agree, toast, nodes } = hands;
  await hands.openSource("换角");
  await hands.useTool("split");
  await agree("拆成 3 镜素材");
  await toast("已拆成 3 镜 · 2 个角色");
  const [lead, partner] = (await nodes()).filter((node) => node.splitSlot?.kind === "role");
  await hands.fill(lead.id, "yellow");
  await hands.fill(partner.id, "cyan");
  await press("[data-split-recap]");
  await agree("开始重绘");
  await toast("已出 3 张重绘帧；");
  // Shots one and three carry the lead's yellow and shot two the partner's cyan, which shows that
  // each fill reached only its own role's shots.
  const repaints = (await nodes()).filter((node) => node.splitRepaint).map(({ src }) => file(src));
  expect(repaints.map((picture) => referenceColours(picture, 2).join())).toEqual([
    "red,yellow",
    "lime,cyan",
    "blue,yellow",
  ]);
  expect(factsOf(repaints[0])).toMatchObject({ width: 1024, height: 1536 });
  await press("[data-split-run]");
  await agree("开始生成");
  await toast("已提交 3 个镜头");
  await expectUprightFilms("split");
  // With all films ready, this press may only answer with a toast. The tally at the end would
  // exceed six videos if it submitted anything.
  await press("[data-split-run]");
  await toast("这些镜头都已经出片了");

  await hands.useTool("replicate");
  await says(".plan-head", "切点取自台词气口");
  // A shot without a line is not submitted.
  await page.type("[data-plan-line='2']", "再见啦");
  await agree("铺到画布 · 3 镜");
  await toast("已展开 3 个镜头");
  const [upper, lower] = (await nodes()).filter((node) => node.type === "group");
  // Canvas y grows downwards, so the second group has to start below the bottom edge of the first.
  expect(lower.y).toBeGreaterThan(upper.y + upper.height);
  await press("[data-replicate-run]");
  await agree("开始生成");
  await says("[data-replicate-run]:disabled", "已出片");
  await expectUprightFilms("replicate");
  // Six videos are three split shots plus three replicated ones; the three images are the
  // repaints.
  expect(await paid()).toMatchObject({ transcription: 1, chat: 1, image: 3, video: 6 });
});

test("a film that cannot be read lays nothing and costs nothing", async () => {
  // Earlier payments are still in the tally, so the comparison is with this reading and not with
  // zero.
  const before = await paid();
  await hands.openSource("丢了", "kelvo-media://media/gone.mp4");
  await hands.useTool("ref-recreate", "bar");
  await hands.toast("读不出原片时长");
  expect([(await hands.nodes()).length, await paid()]).toEqual([1, before]);
});
