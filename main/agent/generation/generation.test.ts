/*
 * Runs picture and film generation against a fake gateway and a fake canvas, so that what is sent,
 * charged and written can be counted. The picture tests go through createImages, which joins the
 * image tool, the one-request job and the paid pictures around one gateway and records requests in
 * their order. Answers are scripted by attempt number and pauses are cut short, so retries need no
 * real waiting. A restart of the program is played by building the same set again over the same
 * folder. The film tests hand a canvas to the submission code and look at the request, or at the
 * refusal in its place.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { DEFAULT_IMAGE_MODEL } from "../../../common/models/catalogue";
import type { ToolArgs } from "../../base/tools/record";
import { MiraboError } from "../../gateway/errors";
import { createProjectMoves } from "../../stores/project-moves";
import { createToolRegistry } from "../tools";
import type { AgentContext } from "../types";
import { createCanvas } from "./canvas.fixture";
import { createImageTool } from "./image";
import { createImageJob } from "./image-job";
import { createPaidPictures } from "./paid-pictures";
import type { PictureOrder } from "./picture-nodes";
import { createVideoSubmission } from "./submit-video";
import { writeVideoNode } from "./video-node";
import { prepareSubmission } from "./video-request";

/**
 * The canvas for tests that bring none of their own. `late` has a src while it is still
 * generating, so an address alone does not make a reference ready. `board` has a blank column, a
 * row that is empty without it, and a cell with a pipe and a line break, which all matter once it
 * becomes a Markdown table.
 */
const nodes: Record<string, any>[] = [
  { id: "story", type: "text", title: "剧本", text: " 雨夜 " },
  {
    id: "board",
    type: "table",
    columns: ["镜头", " ", "画面"],
    rows: [
      ["1", "x", "街|灯\n亮"],
      ["", "y", " "],
    ],
  },
  { id: "lamp", type: "image", status: "ready", src: "kelvo-media://media/lamp.png" },
  { id: "late", type: "image", status: "generating", src: "kelvo-media://media/late.png" },
  { id: "film", type: "video", title: "旧片", src: "kelvo-media://media/film.mp4" },
  { id: "voice", type: "audio", src: "kelvo-media://media/voice.mp3" },
];

const file = (name: string) => ({ mediaUrl: `kelvo-media://media/${name}`, filePath: `/media/${name}` });

/**
 * What a test may replace around the tools. Two calls with the same `folder` share one paid.json,
 * which is how a later start of the program finds what an earlier one noted.
 */
interface Surroundings {
  canvas?: ReturnType<typeof createCanvas>;
  pricing?: object;
  /** Where purchases are noted down. */
  folder?: string;
  projectMoves?: ReturnType<typeof createProjectMoves>;
}

/**
 * `answer` stands for the gateway: it gets the number of the request, counted from 1, and returns
 * the pictures or throws.
 */
function createImages(answer: (attempt: number) => unknown, surroundings: Surroundings = {}) {
  const { canvas = createCanvas(nodes), pricing = { credits_per_image: 1 } } = surroundings;
  // A new folder for each call keeps purchases noted by one test out of the next.
  const { folder = mkdtempSync(join(tmpdir(), "kelvo-images-")) } = surroundings;
  const sent: any[] = [];
  const told: string[] = [];
  // 3000 ms is the first pause between deliveries in the paid pictures, and it ends at once. The
  // next would be 4500 ms and never settles, so a delivery gets exactly two tries and then hangs
  // instead of looping.
  const wait = async (ms: number) => (ms === 3000 ? undefined : new Promise(() => undefined));
  const gateway = {
    listModels: async () => ({ image: [{ id: DEFAULT_IMAGE_MODEL, pricing }] }) as any,
    quoteVideo: vi.fn(),
    // The request is recorded before the answer is awaited, so refused attempts count in `sent`
    // too.
    async generateImage(request: unknown) {
      sent.push(request);
      return (await answer(sent.length)) as any;
    },
    // The file is named after the id and costs 5, which tells a recovered picture from one that
    // `answer` has supplied.
    recoverImageDownload: async (id: string) => ({ files: [file(`${id}.png`)], credits: 5 }) as any,
    // With nothing held for a ticket, a noted purchase that has neither pictures nor a recovery id
    // is dropped when the paid pictures are built.
    holdsImages: () => false,
    imagesLanded() {},
  };
  // The listed name equals the default workspace below, so a purchase also gets the project id p1.
  const projects = { list: async () => ({ projects: [{ name: "新名", projectId: "p1" }] }) as any };
  const log = (line: string) => told.push(line);
  const paidPictures = createPaidPictures({
    gateway,
    canvas,
    projects,
    log,
    wait,
    projectMoves: surroundings.projectMoves,
    file: join(folder, "paid.json"),
  });
  const image = createImageTool({
    gateway,
    paidPictures,
    // Pauses of up to 5000 ms end at once. A longer one is passed to `wait` above, which settles
    // for 3000 only, so it never ends.
    wait: async (ms) => (ms > 5000 ? wait(ms) : undefined),
  });
  // `context` is spread last, so a test can add a signal or a planned price, or replace the
  // workspace.
  const run = (args: ToolArgs, context: object = {}) =>
    image(args, { canvas, workspace: "新名", emit: () => undefined, ...context } as unknown as AgentContext);
  return { image: run, job: createImageJob({ gateway }), canvas, sent, told, paidPictures };
}

test("a picture is asked for with what its references say and show", async () => {
  const { image, sent, canvas } = createImages(() => ({ files: [file("a.png")], credits: 2 }));
  const prompt = "路灯特写，画面干净无任何文字";
  // `lamp` is named twice but must be sent once, and `film` cannot be shown to an image model, so
  // the answer lists it as skipped.
  const reference_node_ids = ["story", "board", "lamp", "film", "lamp"];
  // A count of 0 still asks for one picture, as `n: 1` below shows.
  const answer = await image({ prompt, ratio: "5:4", count: 0, reference_node_ids });
  expect(sent).toMatchObject([
    { refImages: ["kelvo-media://media/lamp.png"], size: "1024x1024", n: 1, ticket: expect.any(String) },
  ]);
  // The text is trimmed. In the table the blank column goes together with its cells x and y, which
  // leaves the second row empty, so that goes too. The pipe is escaped and the line break becomes
  // a space, since either would break the Markdown row.
  expect(sent[0].prompt).toContain(
    "【剧本】\n雨夜\n\n【表格】\n| 镜头 | 画面 |\n| --- | --- |\n| 1 | 街\\|灯 亮 |\n</",
  );
  expect(sent[0].prompt).toContain("保留参考图主体原有的品牌标识");
  expect(canvas.writes()).toMatchObject([{ title: "AI 图片", prompt, status: "ready", credits: 2 }]);
  const skipped = [{ id: "film", type: "video", title: "旧片" }];
  expect(answer).toMatchObject({ ok: true, credits: 2, data: { references: { images: 1, skipped } } });

  expect((await image({ prompt, reference_node_ids: ["lamp", "gone"] })).error).toContain(
    "读不到参考节点 gone",
  );
  // It would be paid for without the picture that it is to follow.
  expect((await image({ prompt, reference_node_ids: ["late", "lamp"] })).error).toContain(
    "参考图「late」还没有完成",
  );
  const follows = { prompt: "@图2 的人站在 @图1 里", reference_node_ids: ["story", "lamp"] };
  expect((await image(follows)).error).toContain("只连了 1 张参考图");
  // Drawn without the only thing that it is to follow, it would be of something else.
  expect((await image({ prompt: "视频的封面", reference_node_ids: ["film"] })).error).toContain(
    "「旧片」不是图片，图片模型看不到它，没有提交，也没有扣费。先用 video_extract_frame",
  );
  // Still the one request from the start of the test: each refusal came before the gateway was
  // reached.
  expect(sent).toHaveLength(1);
});

test("a group is no reference: whoever names one hears what lies in it", async () => {
  const canvas = createCanvas([
    { id: "set", type: "group", title: "三张海报" },
    { id: "one", type: "image", title: "海报一", parentId: "set" },
    { id: "other", type: "image", title: "别的" },
  ]);
  const { image, sent } = createImages(() => ({ files: [file("a.png")], credits: 2 }), { canvas });
  const wish = { prompt: "把这组做成一条视频", reference_node_ids: ["set"] };
  // Pictures and video nodes must give the same refusal. The pattern ends with `$`, so the picture
  // outside the group cannot be listed after the one inside it.
  for (const { error } of [await image(wish), await writeVideoNode(wish, { canvas })])
    expect(error).toMatch(/「三张海报」是编组.*改为引用里面要用的：「海报一」（one）$/);
  // Neither tool may leave a trace: no request and no node.
  expect([sent.length, canvas.writes().length]).toEqual([0, 0]);
});

test("a subject's pictures are followed in their order, and one whose redraw has failed", async () => {
  // A subject takes one picture number for each member, in this order, so the image named after it
  // starts at 3.
  const members = ["face", "back"].map((name) => ({ name, src: `kelvo-media://media/${name}.png` }));
  const canvas = createCanvas([
    { id: "mother", type: "subject", title: "妈妈", members },
    { id: "cat", type: "image", status: "error", src: "kelvo-media://media/cat.png" },
    { id: "none", type: "image", status: "error" },
    { id: "nobody", type: "subject", title: "爸爸", members: [] },
  ]);
  // `cat` and `none` both failed their last generation. `cat` still has an earlier picture to
  // follow, while `none` has no src and is refused.
  const { image, sent } = createImages(() => ({ files: [file("a.png")], credits: 2 }), { canvas });
  const prompt = "@图1 抱着 @图3";
  expect(await image({ prompt, reference_node_ids: ["mother", "cat"] })).toMatchObject({ ok: true });
  expect(sent[0].refImages).toEqual(["face", "back", "cat"].map((name) => `kelvo-media://media/${name}.png`));
  expect((await image({ prompt, reference_node_ids: ["none"] })).error).toContain("上一次生成失败了");
  const alone = await image({ prompt: "爸爸做饭", reference_node_ids: ["nobody"] });
  expect([alone.error, sent.length]).toEqual([expect.stringContaining("主体「爸爸」里还没有图片"), 1]);
});

test("a photo that two cards show is sent once, and each picture keeps its number in the prompt", async () => {
  const show = (id: string, name: string) =>
    ({ id, type: "image", status: "ready", src: `kelvo-media://media/${name}.png` }) as const;
  const canvas = createCanvas([show("her", "her"), show("copy", "her"), show("cup", "cup")]);
  const { image, sent } = createImages(() => ({ files: [file("a.png")], credits: 2 }), { canvas });
  await image({
    prompt: "@图1 端着 @图3，镜子里是 @图2",
    reference_node_ids: ["her", "copy", "cup"],
  });
  expect(sent[0]).toMatchObject({
    prompt: "@图1 端着 @图2，镜子里是 @图1",
    refImages: ["her", "cup"].map((name) => `kelvo-media://media/${name}.png`),
  });
});

// Each row gives the gateway's error, how many requests may go out, and whether the answer must
// carry noRetrySameRequest. Where a charge is possible the numbers are 1 and true, because a
// second request could be paid for twice.
test.each([
  ["a busy gateway", { status: 429, code: "RATE_LIMITED" }, 3, false],
  ["a gateway that is down", { status: 503, code: "UPSTREAM" }, 3, false],
  ["a refusal", { status: 400, code: "UPSTREAM" }, 1, false],
  ["an answer that was lost", { code: "NETWORK", noRetrySameRequest: true }, 1, true],
  ["an answer that never came", { code: "TIMEOUT", hint: "先核对结果" }, 1, true],
  ["an answer without pictures", { code: "EMPTY_RESULT" }, 1, true],
])("%s is asked again only when nothing can have been charged", async (_, fields, attempts, unclear) => {
  // Thrown inside the async generateImage, so the tool meets it as a rejected promise.
  const fail = () => {
    throw new MiraboError("不行", fields);
  };
  const { image, sent } = createImages(fail);
  const answer = await image({ prompt: "灯" });
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining("不行") });
  // Whoever reads this asks the user before the same call runs again.
  expect([sent.length, answer.noRetrySameRequest ?? false]).toEqual([attempts, unclear]);
  // The job sends one request whatever the error, even for the 429 that the tool tries three
  // times. Its caller keeps the account, so it gets the failure itself and not an answer with `ok:
  // false`.
  const once = createImages(fail);
  await expect(once.job({ prompt: "灯" }, { canvas: createCanvas() })).rejects.toThrow("不行");
  expect(once.sent).toHaveLength(1);
});

test("the user pays the price that was agreed to, or is asked again", async () => {
  const pricing = { credits_per_image: 2, included_ref_images: 0, extra_ref_credits: 0.5 };
  // The gateway reports no price here, so the 5 credits at the end can only come from the
  // estimate.
  const { image, sent } = createImages(() => ({ files: [file("a.png")], credits: null }), { pricing });
  // Two pictures at 2 credits make the 4 that were planned. No reference is included in that
  // price, so `lamp` raises it to 5.
  const args = { prompt: "灯", count: 2, reference_node_ids: ["lamp"] };
  const dearer = await image(args, { plannedCredits: 4 });
  expect(dearer).toMatchObject({
    ok: false,
    noRetrySameRequest: true,
    error: expect.stringContaining("从 4 点变为 5 点"),
  });
  // The comparison comes before the purchase, so the refusal has cost nothing.
  expect(sent).toHaveLength(0);
  expect(await image(args, { plannedCredits: 5 })).toMatchObject({ ok: true, credits: 5 });
});

test("with nobody at the window a busy gateway is waited for, until the sender calls the picture off", async () => {
  // Refuses the first `tries` requests with a 429 and answers the one after them.
  const busyFor = (tries: number) =>
    createImages((attempt) => {
      if (attempt <= tries) throw new MiraboError("请 1 s 后重试", { status: 429 });
      return { files: [file("a.png")], credits: 2 };
    });
  // With somebody at the window the tool gives up after its three attempts, well before the ninth
  // request that would succeed.
  const atWindow = busyFor(8);
  expect(await atWindow.image({ prompt: "猫" })).toMatchObject({ ok: false });
  expect(atWindow.sent).toHaveLength(3);

  // Unattended, the limit of three does not hold for a busy gateway: eight refusals and one
  // success make nine requests.
  const alone = busyFor(8);
  expect(await alone.image({ prompt: "猫" }, { unattended: true })).toMatchObject({ ok: true, credits: 2 });
  expect(alone.sent).toHaveLength(9);

  const calledOff = busyFor(8);
  // The news arrives once two requests have gone out, so the count must stay at 2 although the
  // gateway would give in at the ninth.
  const hearNews = () => (calledOff.sent.length > 1 ? "你刚才又发来「别做了」" : "");
  const answer = await calledOff.image({ prompt: "猫" }, { unattended: true, hearNews });
  expect(answer).toMatchObject({
    ok: false,
    error: expect.stringMatching(/没有扣费.*「别做了」.*用 reply 收尾/),
  });
  // Nothing was charged, so the same call may run again without asking.
  expect(answer.noRetrySameRequest).toBeUndefined();
  expect(calledOff.sent).toHaveLength(2);
});

test("every picture lands, each with its share of the price to the last cent", async () => {
  const { image, canvas } = createImages(() => ({
    files: ["a.png", "b.png", "c.png"].map(file),
    credits: 1,
  }));
  // The second write is refused and the third goes through, so picture 2/3 appears twice among the
  // writes below.
  canvas.refusals = [false, true];
  // Taken from the registry, so the path from the tool's definition to `context.generation.image`
  // is covered as well.
  const tool = createToolRegistry().get("generate_image")!;
  const context = { generation: { image } } as unknown as AgentContext;
  const answer = await tool.run({ prompt: "灯", count: 3 }, context);
  // One credit over three pictures leaves a cent, which goes to the first: 0.34 + 0.33 + 0.33 = 1.
  // The repeated write keeps the share of its picture.
  expect(canvas.writes().map(({ title, credits }) => [title, credits])).toEqual([
    ["AI 图片（1/3）", 0.34],
    ["AI 图片（2/3）", 0.33],
    ["AI 图片（2/3）", 0.33],
    ["AI 图片（3/3）", 0.33],
  ]);
  expect(answer).toMatchObject({ ok: true, data: { count: 3, written_count: 3 } });
  // By these a later message knows what an earlier one has made.
  expect(answer.node_ids).toHaveLength(3);
});

test("what could not be fetched or written when the program ended lands at its next start, once", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-images-"));
  const away = createCanvas();
  // This canvas refuses every call, so the picture is fetched but cannot land in this start.
  away.call = async () => ({ ok: false, error: "画布窗口不可用" });
  // The recovery id says that the picture exists and is paid for, although the gateway call itself
  // failed.
  const lost = new MiraboError("没能保存", { recoveryId: "r1", noRetrySameRequest: true });
  const first = createImages(() => Promise.reject(lost), { folder, canvas: away });
  // Delivery would hang after its second try; the signal ends the wait after 50 ms, while the
  // purchase stays noted on disk.
  const waiting = await first.image({ prompt: "灯" }, { runId: "run-1", signal: AbortSignal.timeout(50) });
  expect(waiting).toMatchObject({ ok: false, noRetrySameRequest: true });
  // The program stayed closed for long, or the computer had another date then.
  const noted = join(folder, "paid.json");
  // A time of 1 lies far beyond the seven days that a purchase is kept. Loading must replace it
  // with the present time, or the first failed delivery would also be the last.
  writeFileSync(noted, readFileSync(noted, "utf8").replace(/"createdAt":[\d.]+/, '"createdAt":1'));

  const second = createImages(() => expect.fail("nothing is bought"), { folder });
  second.paidPictures.resume();
  // `resume` returns nothing to await, so the canvas is polled until the write shows up.
  await expect
    .poll(() => second.canvas.writes())
    .toMatchObject([{ src: file("r1.png").mediaUrl, credits: 5 }]);
  // Whoever has ordered it then hears that it is there.
  expect(second.canvas.calls.at(-1)).toMatchObject({ runId: "run-1" });
  // Landing took the purchase out of the shared file, so a third start has nothing left to
  // deliver.
  const third = createImages(() => expect.fail("nothing is bought"), { folder });
  third.paidPictures.resume();
  // Gives a wrongly resumed purchase the time to write before its absence is checked.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(third.canvas.writes()).toEqual([]);
});

test("a picture that a full disk would lose at the program's end is not bought", async () => {
  const blocked = join(mkdtempSync(join(tmpdir(), "kelvo-images-")), "data");
  // An ordinary file stands where the folder should be, so noting the purchase fails just as it
  // would on a full disk.
  writeFileSync(blocked, "");
  const { image, sent } = createImages(() => expect.fail("nothing is bought"), { folder: blocked });
  const refused = { ok: false, credits: 0, error: expect.stringContaining("没有提交：磁盘写不进去") };
  expect(await image({ prompt: "灯" })).toMatchObject(refused);
  expect(sent).toEqual([]);
});

test("whoever goes on in a project waits for its pictures, also when it has another name since", async () => {
  const projectMoves = createProjectMoves();
  const { paidPictures } = createImages(() => undefined, { projectMoves });
  // Notes a purchase without buying anything; it stays open until `cancel`.
  const { cancel } = paidPictures.expect({ title: "灯" } as PictureOrder, "旧名");
  // The listener in the paid pictures moves the open purchase to the new name.
  projectMoves.moved("旧名", "改了名");
  let isThere = false;
  const arrival = paidPictures.arrived("改了名").then(() => (isThere = true));
  // Nothing is open under the old name any more, so this returns without waiting and gives
  // `arrival` a chance to end too early.
  await paidPictures.arrived("旧名");
  expect(isThere).toBe(false);
  // Dropping the purchase emits the event that `arrived` waits for.
  cancel();
  await arrival;
});

test("a video node is sent with what its own card would send, within the model's limits", async () => {
  const node = { id: "clip", type: "video", seconds: 30, ratio: "16:9" };
  // `fields` override the node, `videoInput` is what its card holds, and `args` are what the call
  // names. `sent` stays empty when the submission is refused first.
  const submit = async (videoInput: object, fields: object = {}, args: ToolArgs = {}) => {
    const sent: any[] = [];
    const canvas = createCanvas([{ ...node, ...fields, videoInput }]);
    const submitVideo = async (request: any) => {
      sent.push(request);
      return { taskId: "t1", reserved: 3 } as any;
    };
    const answer = await createVideoSubmission({ gateway: { submitVideo } })(
      { node_id: "clip", ...args },
      { canvas },
    );
    return { answer, sent };
  };
  const media = {
    refImages: ["kelvo-media://media/lamp.png"],
    refVideos: [{ src: "kelvo-media://media/film.mp4" }],
    refAudios: ["kelvo-media://media/voice.mp3"],
  };
  const { sent, answer } = await submit(media);
  // The node's own 30 seconds are cut to the 15 that this model makes, and a default prompt is
  // filled in because there are pictures to go by.
  expect(sent).toMatchObject([{ ...media, seconds: 15, prompt: expect.stringContaining("根据参考画面") }]);
  expect(answer).toMatchObject({ ok: true, task_id: "t1", credits: 3 });
  expect(answer.data).toMatchObject({ notice: expect.stringContaining("成片只有 15 秒") });
  // video-value makes all 30 seconds, so there is no cut to give notice of.
  const whole = await submit(media, { modelId: "video-value" });
  expect([whole.sent[0].seconds, whole.answer.data]).toEqual([
    30,
    expect.not.objectContaining({ notice: expect.anything() }),
  ]);
  const turbo = { variant: "video-turbo", resolution: "768p横", resolutionTier: "768p" };
  // The call names 720P, but the request carries the 768P of the card's tier.
  const named = await submit({ ...media, ...turbo }, { modelId: "video-turbo" }, { resolution: "720P" });
  expect(named.sent).toMatchObject([{ resolution: "768P", resolutionTier: "768p" }]);
  const transfer = { modelId: "minimax_h3_zm_titim" };
  // The card's 20 seconds win over the node's 30 and pass the 15 that bound the default model.
  const card = { variant: transfer.modelId, ratio: "16:9", seconds: 20 };
  const wide = await submit({ ...media, ...card }, transfer);
  expect(wide.sent).toMatchObject([{ ratio: "16:9", seconds: 20, videoSubjectToReplace: "person" }]);
  // A length that the call names is refused when it is too long, while the node's own was merely
  // cut above. The limit also depends on the resolution: video-value takes 30 seconds, but not 20
  // at 1080P. Sound alone gives no default prompt, and a transfer without a card length falls back
  // on the node's 30 and is refused.
  for (const [videoInput, fields, args, error] of [
    [{ refAudios: ["kelvo-media://media/voice.mp3"] }, {}, {}, "视频节点缺少 prompt"],
    [{ prompt: "走" }, {}, { seconds: 20 }, "seconds 不能大于 15"],
    [{ prompt: "走" }, { modelId: "video-value", resolution: "1080P" }, { seconds: 20 }, "不能大于 15"],
    [{ prompt: "走" }, { type: "image" }, {}, "只能提交 video 类型节点"],
    [media, transfer, {}, "角色迁移时长"],
  ] as const) {
    const refused = await submit(videoInput, fields, args);
    expect(refused).toMatchObject({ sent: [], answer: { ok: false, error: expect.stringContaining(error) } });
  }
});

test("what a call names for a film stands on its card once the gateway has taken the task", async () => {
  const videoInput = { prompt: "跑", variant: "video-fast", seconds: 8 };
  const canvas = createCanvas([{ id: "clip", type: "video", modelId: "video-value", videoInput }]);
  const submit = (submitVideo: () => Promise<any>) =>
    createVideoSubmission({ gateway: { submitVideo } })(
      { node_id: "clip", prompt: "跑", model: "video-fast", seconds: 5, resolution: "1080P" },
      { canvas },
    );
  const patched = () =>
    canvas.calls.filter(({ tool }) => tool === "canvas_patch_node").map(({ args }) => args);
  // A failed submission marks the card with its error only; the model, length and resolution that
  // the call named must not appear there.
  await submit(() => Promise.reject(new Error("忙")));
  expect(patched()).toEqual([{ id: "clip", status: "error", error: "忙" }]);
  await submit(async () => ({ taskId: "t1" }));
  // `model` from the call is stored as `modelId`, and 5 seconds replace the card's 8.
  expect(patched()[1]).toMatchObject({
    task_id: "t1",
    prompt: "跑",
    modelId: "video-fast",
    seconds: 5,
    resolution: "1080P",
  });
});

const at = (name: string) => `kelvo-media://media/${name}`;
// Each row gives the model, the films on the card or on the node itself, and the pictures and
// films expected in the request. With b.mp4 on the card link.mp4 stays out, and a clip in the
// node's own refVideos displaces both.
test.each([
  ["a panorama and a link go along", "video-value", {}, ["a.png", "room.png"], ["link.mp4"]],
  ["as far as the model takes films", "video-turbo", {}, ["a.png", "room.png"], []],
  ["after the films of its card", "video-value", { films: ["b.mp4"] }, ["a.png", "room.png"], ["b.mp4"]],
  [
    "a clip of its own goes alone",
    "video-prism",
    { films: ["b.mp4"], own: ["white.mp4"] },
    ["a.png", "room.png"],
    ["white.mp4"],
  ],
])(
  "of what is connected, %s",
  async (_, modelId, { films = [], own = [] }: { films?: string[]; own?: string[] }, images, videos) => {
    // The connections carry only ids and types, so the addresses have to be read from the nodes
    // themselves.
    const upstream = ["room", "link", "later"].map((id) => ({
      id,
      type: id === "room" ? "panorama" : "link",
    }));
    const videoInput = {
      prompt: "走",
      refImages: [at("a.png")],
      refVideos: films.map((name) => ({ src: at(name) })),
    };
    // `later` has a page address but no resolved media, so it adds nothing to any row.
    const canvas = createCanvas([
      { id: "clip", type: "video", modelId, videoInput, upstream, refVideos: own.map(at) },
      { id: "room", type: "panorama", src: at("room.png") },
      { id: "link", type: "link", resolvedMediaUrl: at("link.mp4") },
      { id: "later", type: "link", url: "https://v.example/1" },
    ]);
    const prepared = await prepareSubmission({ node_id: "clip" }, { canvas });
    // A refusal has no `request`; the lists then stay empty and the comparison of pictures fails.
    const { refImages = [], refVideos = [] } = "request" in prepared ? prepared.request : {};
    expect(refImages).toEqual(images.map(at));
    expect(refVideos.map((film) => (typeof film === "string" ? film : film.src))).toEqual(videos.map(at));
  },
);

test("a part of a film is made in another length only where its film can follow", async () => {
  // `span` is the length that the clip has in its film, and `newLength` appears when the request
  // departs from it.
  const clip = { id: "clip", type: "video", status: "ready", modelId: "video-fast", span: 15 };
  const videoInput = { prompt: "走", variant: "video-fast", seconds: 15 };
  const order = (args: object, own: object = {}) => {
    const canvas = createCanvas([{ ...clip, videoInput, ...own }]);
    return prepareSubmission({ node_id: "clip", ...args }, { canvas });
  };
  expect(await order({ seconds: 10 })).toMatchObject({ request: { seconds: 10 }, newLength: 10 });
  expect(await order({ seconds: 15 })).not.toHaveProperty("newLength");
  // A clip of 14.3 seconds ordered at 15 does not count as a new length.
  expect(await order({}, { span: 14.3 })).not.toHaveProperty("newLength");
  // What the model cannot make in full would be stretched.
  expect(await order({}, { span: 20 })).toMatchObject({ newLength: 15 });
  const lengthLock = "时长由原片决定";
  // The lock refuses only a length that differs; the same card passes below when the call names
  // none.
  expect(await order({ seconds: 10 }, { lengthLock })).toEqual({
    error: expect.stringContaining(lengthLock),
  });
  expect(await order({}, { lengthLock })).toMatchObject({ request: { seconds: 15 } });
  const whyHeld = "提示词还是照旧的写的";
  // `whyHeld` stops the order even though the call changes nothing.
  expect(await order({}, { whyHeld })).toEqual({ error: expect.stringContaining(whyHeld) });
  // The second shot starts at 9.5 seconds, so a film of 9 would end before it, while one of 12
  // still contains it.
  const shots = { videoInput: { ...videoInput, prompt: "[Shot 1] 走\n[Shot 2] At 00:09.500, 停" } };
  expect(await order({ seconds: 9 }, shots)).toEqual({ error: expect.stringContaining("从第 9.5 秒才开始") });
  expect(await order({ seconds: 12 }, shots)).toMatchObject({ request: { seconds: 12 } });
});
