// @vitest-environment happy-dom

import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { wholeBridge } from "../../../tests/support/bridge";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import { overlaps } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import { modules } from "../modules";
import { inner } from "./inner";
import type { LinkNode } from "./link-node";
import { moveTrimEnd, trimRange } from "./trim-panel";

let canvas: Canvas;
let toasts: string[];
let disk: ReturnType<typeof fakeProjects>;
/**
 * What `probe` answers: either the data of a link, which is wrapped on the way out, or a whole
 * refusal, which is passed on as it is. `ok` tells the two apart.
 */
let info: any;
let download: any;
/** Runs while the film is downloaded. */
let meanwhile: () => unknown;

const done = (data: unknown) => ({ ok: true, data });
const refused = (code: string, message: string) => ({ ok: false, error: { code, message, hint: "" } });

beforeEach(async () => {
  disk = fakeProjects();
  meanwhile = () => undefined;
  info = { ok: true, platform: "douyin", via: "page", title: "雨".repeat(60) };
  download = { mediaUrl: "kelvo-media://media/film.mp4", bytes: 9, title: "山里的雨", durationSec: 65 };
  const media = {
    // Reads `info` at the call, so a test may replace it after the setup.
    probe: async () => (info.ok ? done(info) : info),
    async download() {
      await meanwhile();
      return done(download);
    },
    save: async () => done({ mediaUrl: "kelvo-media://media/poster.jpg" }),
    tikhubStatus: async () => done({ hasKey: true }),
  };
  const videoTools = {
    audio: async () => done({ mediaUrl: "kelvo-media://media/s.m4a", durationSec: 64.6 }),
  };
  window.kelvoDesktop = wholeBridge({ projects: disk.projects, media, videoTools });
  ({ canvas, toasts } = testCanvas(...modules));
  // Fixed answers stand in for reading real media: each film gets a poster and a size of 200 by
  // 300.
  Object.assign(canvas, {
    grabPoster: async () => "data:image/jpeg;base64,",
    probeMediaSize: async () => ({ width: 200, height: 300 }),
  });
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
});

const link = (fields = {}) => canvas.addNode("link", { x: 0, y: 0, url: "分享 https://x", ...fields })!;
const card = (node: { id: string }) => canvas.nodeElement(node.id)!;

test("a link's film lands beside the card, the next one below, and an undo leaves no card at work", async () => {
  // The card is at 0,0 and 340 wide, so what is made from it starts at x 400, 60 to its right.
  const node = link();
  const running = inner(canvas).resolveLinkNode(node);
  // No await comes before the first stage is set, so the button is already disabled when the call
  // hands back its promise.
  expect(card(node).querySelector<HTMLButtonElement>("[data-link-resolve]")?.disabled).toBe(true);
  // Whatever others record now remembers the card.
  canvas.addNode("text", { x: 900, y: 0 });
  await running;
  await inner(canvas).resolveLinkNode(node);
  const films = canvas.state.nodes.filter((one) => one.type === "video");
  // The first film sits 40 below the top of the card. The second goes down by one film's height
  // and a gap of 40, because one was made before it.
  expect(films).toMatchObject([
    { title: "山里的雨", durationSec: 65, poster: "kelvo-media://media/poster.jpg", x: 400, y: 40 },
    { x: 400, y: 40 + films[0].height + 40 },
  ]);
  expect(canvas.state.edges.map(({ from, to }) => [from, to])).toEqual(films.map(({ id }) => [node.id, id]));
  // The card's title is the probed one, cut from 60 characters to 40. `linkTitle` held all 60
  // until the download's own title replaced it, and the trim spans the whole 65 seconds.
  expect(node).toMatchObject({ title: "雨".repeat(40), linkTitle: "山里的雨", trim: { end: 65 } });
  expect(toasts).toContain("已下载 1:05，视频节点放到右侧了");
  await inner(canvas).extractLinkAudio(node);
  // A sound is lower than the films, and still covers neither.
  expect(canvas.state.nodes.at(-1)).toMatchObject({
    type: "audio",
    x: 400,
    y: films[1].y + films[1].height + 40,
  });

  // Each resolve records one step before it lands, so three steps back reach past both films.
  for (let step = 0; step < 3; step += 1) canvas.undo();
  // Looked up by id again, since an undo may put another object in the node's place.
  const before = canvas.nodeById(node.id)!;
  expect(canvas.state.nodes.some((one) => one.type === "video")).toBe(false);
  // The text node was recorded while the card was at work. The button is free all the same,
  // because that work was in `linkWork` and not in the recorded node.
  expect(card(before).querySelector<HTMLButtonElement>("[data-link-resolve]")?.disabled).toBe(false);
});

test("what is downloaded, separated or fails after a switch lands in the card's own project", async () => {
  const node = link();
  // The project changes while the download is pending, after the link has been probed and before
  // anything lands.
  meanwhile = () => canvas.setProject("乙");
  info = { ...info, isImage: true, images: ["1", "2"] };
  download = { ...download, title: "周末", images: [{ mediaUrl: "a.png" }, { mediaUrl: "b.png" }] };
  await inner(canvas).resolveLinkNode(node);
  expect(canvas.state).toMatchObject({ projectName: "乙", nodes: [] });
  const stored = () => disk.files.get("甲")!.doc.nodes.map((one: any) => [one.type, one.title]);
  // The first stored node is the link itself, so the comparison starts after it.
  expect(stored().slice(1)).toEqual([
    ["image", "周末 1"],
    ["image", "周末 2"],
  ]);

  canvas.setProject("甲");
  const card = canvas.nodeById(node.id)!;
  // Started but not awaited, so that the switch on the next line happens while the sound is being
  // separated.
  const sound = inner(canvas).extractLinkAudio(card);
  canvas.setProject("乙");
  await sound;
  expect(canvas.state.nodes).toEqual([]);
  // "周末 · 2 张" is the `linkTitle` that the landing of the pictures gave the card; the sound adds
  // its own ending to it.
  expect(stored().at(-1)).toEqual(["audio", "周末 · 2 张 · 音轨"]);
});

test("pictures that are fetched again cover none of those from before", async () => {
  const node = link();
  info = { ...info, isImage: true, images: ["1", "2"] };
  download = { ...download, images: [{ mediaUrl: "a.png" }, { mediaUrl: "b.png" }] };
  for (const _ of [1, 2]) await inner(canvas).resolveLinkNode(node);
  // Skips the link and takes the first picture as the origin for the other three.
  const [, first, ...others] = canvas.state.nodes.map(({ x, y }) => [x, y]);
  const step = canvas.state.nodes[1].height + 30;
  // The second round starts at the top again and is pushed down past each older picture: its first
  // ends at two steps, its second at three.
  expect(others).toEqual([1, 2, 3].map((place) => [first[0], first[1] + place * step]));
});

// The counts include the two links: 2 and 2 films make 4, 2 and 12 pictures make 14.
test.each([
  ["films", {}, 4],
  ["notes of six pictures", { images: [..."abcdef"].map((name) => ({ mediaUrl: `${name}.png` })) }, 14],
])("%s from two links, one below the other, cover nothing", async (_, more, count) => {
  // One probed picture is enough to make it a note; how many land depends on the download.
  if ("images" in more) info = { ...info, isImage: true, images: ["1"] };
  download = { ...download, ...more };
  // The second card is 196 lower, less than a film or six pictures take up, so its results have to
  // give way to those of the first.
  for (const y of [0, 196]) await inner(canvas).resolveLinkNode(link({ y }));
  const { nodes } = canvas.state;
  expect(nodes).toHaveLength(count);
  // A node overlaps itself, so a list with just that node means it covers no other.
  for (const one of nodes) expect(nodes.filter((other) => overlaps(one, other))).toEqual([one]);
});

test("a trim panel that opens and closes leaves everything else where it is", () => {
  // The test DOM does no layout, so the measured heights are made up: 200 with the trim panel in
  // the card, 70 without.
  const tall = vi.spyOn(HTMLElement.prototype, "offsetHeight", "get");
  tall.mockImplementation(function (this: HTMLElement) {
    return this.querySelector(".link-trim") ? 200 : 70;
  });
  // The spy sits on the prototype of all elements and would otherwise reach into later tests.
  onTestFinished(() => tall.mockRestore());
  const node = link({ src: "a.mp4", linkStatus: "ready", durationSec: 9 });
  const below = canvas.addNode("text", { x: 0, y: node.height + 30 })!;
  const [height, { y }] = [node.height, below];
  inner(canvas).openLinkTrim(node);
  expect(node.height).toBeGreaterThan(height);
  // The card grows, but the node 30 below it must not be pushed away.
  expect(below.y).toBe(y);
  inner(canvas).closeLinkTrim(node);
  expect([node.height, below.y]).toEqual([height, y]);
});

// Titles exist for the first two codes, and the rest share the general one. GATEWAY_FAILED is in
// both help lists and gets two buttons; the last code is in neither and gets none.
test.each([
  ["NEED_YTDLP", "需要额外的解析通道", ["安装 yt-dlp"]],
  ["RISK_CONTROL", "平台限流", ["安装 yt-dlp"]],
  ["GATEWAY_FAILED", "解析失败", ["检查解析配置", "安装 yt-dlp"]],
  ["GATEWAY_AUTH", "解析失败", ["检查解析配置"]],
  ["ACCOUNT_QUOTA_REQUIRED", "解析失败", []],
])("a link that fails with %s says so and offers what helps", async (code, title, mends) => {
  info = refused(code, "<b>不行</b>");
  const node = link();
  await inner(canvas).resolveLinkNode(node);
  const notice = card(node).querySelector(".link-error")!;
  expect(notice.querySelector("strong")?.textContent).toBe(title);
  // The message arrives as text: its tags are shown and not turned into elements.
  expect(notice.querySelector("p")?.textContent).toBe("<b>不行</b>");
  expect([...notice.querySelectorAll("button")].map((button) => button.textContent)).toEqual(mends);
});

test("a card follows the agent that resolves it, and no work outlives its page", async () => {
  const look = (fields: object) => card(link(fields)).querySelector(".link-card")!.textContent;
  expect(look({ status: "parsing" })).toContain("解析中…");
  expect(look({ status: "error", error: "链接失效" })).toContain("链接失效");
  expect(look({ status: "ready", resolvedMediaUrl: "a" })).toContain("已下载");
  // A node as an older document may hold it: `linkStatus` has a value no longer known, and
  // `linkBusy` is the mark of work that has ended.
  const old = [{ type: "link", status: "parsing", linkStatus: "loading", linkBusy: "audio" }] as any[];
  canvas.hooks.opening.run(old);
  expect(old).toEqual([
    { type: "link", url: "", linkStatus: "idle", trim: { open: false, start: 0, end: 0 } },
  ]);
  // The same cleaning must happen for a project that is merely worked in and not shown.
  disk.files.set("别处", { projectId: "b", doc: { nodes: [{ id: "l", type: "link", status: "parsing" }] } });
  expect(await canvas.workIn("别处", () => canvas.nodeById("l")!.status)).toBeUndefined();
});

// A part keeps at least half a second and stays within the film: with the end at 3 the start stops
// at 2.5, with the start at 4 the end stops at 4.5, and an end of 99 becomes the film's 10.
test.each([
  [{ start: 0, end: 3 }, "start", 2.8, { start: 2.5, end: 3 }],
  [{ start: 4, end: 0 }, "end", 3, { start: 4, end: 4.5 }],
  [{ start: 0, end: 0 }, "end", 99, { start: 0, end: 10 }],
])("of the part %o, moving the %s to %d gives %o", (trim, which, value, expected) => {
  const node = { durationSec: 10, trim: { open: true, ...trim } } as LinkNode;
  moveTrimEnd(node, which, value);
  expect(node.trim).toMatchObject(expected);
  expect(trimRange(node).length).toBeCloseTo(expected.end - expected.start);
});
