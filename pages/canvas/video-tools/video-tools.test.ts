// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { startTools } from "../image-tools/tools.fixture";
import { holdGroup } from "../planners/group-work";
import { shortTitle } from "./jobs";
import { colorMatrix } from "./looks";

const SRC = "kelvo-media://media/sea.mp4";

/** A main process that takes films in and answers when the test says so. */
async function start() {
  const started = await startTools();
  // Each request is kept with the resolver of its own promise, so a test can look at the work
  // while it is still running and choose when and how it ends.
  const asked: { name: string; request: any; answer(reply: unknown): void }[] = [];
  let hear: (news: { jobId: string; share: number }) => void = () => undefined;
  const ask = (name: string) => (request: any) =>
    new Promise((answer) => void asked.push({ name, request, answer }));
  const names = ["frame", "crop", "color", "extractVoices", "whiteModelRef", "reversePrompt"];
  const videoTools = {
    ...Object.fromEntries(names.map((name) => [name, ask(name)])),
    cancel: vi.fn(async ({ jobId }) => {
      // Stopping has to answer the waiting request as well, or the code that awaits it would hang
      // for good.
      const job = asked.find(({ request }) => request.jobId === jobId);
      job?.answer({ ok: false, error: { code: "CANCELLED", message: "已停止" } });
    }),
    // Keeps the listener that the code under test registers. `tell` then plays progress to it
    // under the job id of the latest request.
    onProgress: (listener: typeof hear) => void (hear = listener),
    onReversePromptProgress: vi.fn(),
  };
  Object.assign(window.kelvoDesktop as object, { videoTools });
  const size = { mediaWidth: 1920, mediaHeight: 1080, width: 350, height: 220 };
  const film = started.canvas.addNode("video", { title: "海", src: SRC, x: 0, y: 0, ...size })!;
  const made = { mediaUrl: "kelvo-media://media/new.mp4", width: 1080, height: 1920, durationSec: 8 };
  // Answers the latest request only. A test with several requests must finish each one before it
  // starts the next.
  const done = (data: object = made) => asked.at(-1)!.answer({ ok: true, data });
  const tell = (share: number) => hear({ jobId: asked.at(-1)!.request.jobId, share });
  return { ...started, film, asked, done, tell, videoTools };
}

beforeEach(() => localStorage.clear());

test("a tool that needs no panel closes the menu in which it was pressed", async () => {
  const { canvas, press } = await start();
  press("[data-toolbar-more]");
  press('.image-tool-more [data-image-tool="upscale"]');
  expect(canvas.element("imageNodeToolbar").querySelector(".image-tool-more")).toBeNull();
});

test("a film is busy until its work has landed beside it; what is pressed meanwhile is refused", async () => {
  const { canvas, film, press, asked, done, tell, toasts } = await start();
  // `isNew` and the drafts are left out, as using a tool may change them. Everything else on the
  // film must be the same at the end.
  const before = structuredClone({ ...film, isNew: false, videoDraft: undefined });
  press('[data-image-tool="ratio"]');
  press('[data-ratio-preset="1:1"]');
  press('[data-ratio-anchor="top-left"]');
  press("[data-tool-send]");
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  expect(asked[0].request).toMatchObject({
    url: SRC,
    ratioW: 1,
    ratioH: 1,
    anchor: "top-left",
    shortSide: 1080,
  });
  tell(0.42);
  expect(canvas.nodeElement(film.id)?.textContent).toContain("比例裁剪中… 42%");

  canvas.openImageTool("frame", film);
  canvas.openImageTool("color", film);
  expect(toasts.slice(-2)).toEqual(Array(2).fill("这条视频还有任务在跑，等它结束再点"));
  // It has the same address as the busy film, yet "frame" is not refused for it below: work holds
  // a node, not every node that shows the same file.
  const other = canvas.addNode("video", { src: SRC, x: 900, y: 0 })!;
  expect(canvas.element("imageNodeToolbar").textContent).toContain("别处 · 比例裁剪中…");
  expect(canvas.toolRefusal(other, "frame")).toBe("");

  done();
  await vi.waitFor(() => expect(canvas.state.nodes).toHaveLength(3));
  const cut = canvas.state.nodes[2];
  // The height is the 1920 of the answer, not something worked out from the 1:1 that was asked
  // for.
  expect(cut).toMatchObject({ title: "海 · 1x1", status: "ready", derivedFrom: film.id, mediaHeight: 1920 });
  // Whoever has gone on to another film stays there.
  expect([...canvas.state.selected]).toEqual([other.id]);
  // The two tools pressed meanwhile were refused outright and not queued, so the count stays at
  // one after the film is free.
  expect(asked).toHaveLength(1);
  expect(canvas.toolRefusal(film, "frame")).toBe("");
  expect({ ...canvas.nodeById(film.id), isNew: false, videoDraft: undefined }).toEqual(before);
  // One undo takes away the piece that landed and leaves the two films.
  canvas.undo();
  expect(canvas.state.nodes).toHaveLength(2);
});

test("work that is stopped leaves nothing, and its film is free at once", async () => {
  const { canvas, film, press, asked, videoTools, toasts } = await start();
  press('[data-image-tool="frame"]');
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  press("[data-toolbar-stop]");
  await vi.waitFor(() => expect(toasts).toContain("已停止截帧"));
  expect(videoTools.cancel).toHaveBeenCalledWith({ jobId: asked[0].request.jobId });
  // One node means that no half-made result was left behind, and undefined means that the film is
  // no longer held.
  expect([canvas.state.nodes.length, canvas.videoBusyEntryOf(film)]).toEqual([1, undefined]);
});

test("a film is freed from work that cannot be stopped; its group stays held, and its result comes", async () => {
  const { canvas, film, press, toasts } = await start();
  const group = canvas.addNode("group", { x: 900, y: 0 })!;
  canvas.selectNode(film.id);
  const holding = { kind: "run", label: "生成分段…", sourceId: film.id };
  // Both are filled in once the group's work starts: `tell` reports a new label, `finish` resolves
  // the promise that keeps the work open.
  let finish = () => {};
  let tell = (_: string) => {};
  const ended = holdGroup(canvas, group, holding, (work) => {
    ({ tell } = work);
    return new Promise<string>((resolve) => (finish = () => resolve("成片")));
  });
  expect(canvas.toolRefusal(film, "frame")).not.toBe("");
  press("[data-toolbar-stop]");
  // News that comes after the release must not hold the film again.
  tell("拼接…");
  expect([canvas.toolRefusal(film, "frame"), toasts.at(-1)]).toEqual(["", "已解除等待"]);
  // The group is still held by the first work, so this second one is turned away. Had its callback
  // run, the answer would be its text and not undefined.
  expect(await holdGroup(canvas, group, holding, async () => "再来一次")).toBeUndefined();
  finish();
  expect(await ended).toBe("成片");
});

test("a result lands in the project where it was asked for, and holds no film of another", async () => {
  const { canvas, film, press, asked, done, disk } = await start();
  press('[data-image-tool="frame"]');
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  // The project is changed while the request is open, so the answer arrives when another project
  // is on the screen.
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  // Given the very id and address of the busy film, so holding by node id alone would wrongly mark
  // it as busy.
  const twin = canvas.addNode("video", { id: film.id, src: SRC })!;
  expect(canvas.videoBusyEntryOf(twin)).toBeUndefined();
  done({ mediaUrl: "kelvo-media://media/frame.png", time: 1.25 });
  // Read from the disk fixture, because the first project is no longer the one in `canvas.state`.
  // The time 1.25 appears in the title as 1.3s.
  await vi.waitFor(() => expect(disk.files.get("甲")?.doc.nodes).toHaveLength(2));
  expect(disk.files.get("甲")?.doc.nodes[1]).toMatchObject({ type: "image", title: "海 · 1.3s" });
  // The open project must not receive the frame as well.
  expect(canvas.state.nodes).toEqual([twin]);
});

test("a ratio that was typed is kept, and one that cannot be is not sent", async () => {
  const { canvas, film, press } = await start();
  canvas.openImageTool("ratio", film);
  const pressed = () => document.querySelector('[data-ratio-preset][aria-pressed="true"]')?.textContent;
  const type = (side: string, value: string) => {
    const field = document.querySelector<HTMLInputElement>(`[data-ratio-side="${side}"]`)!;
    field.value = value;
    // It has to bubble to reach a listener placed further up than the field itself.
    field.dispatchEvent(new Event("input", { bubbles: true }));
  };
  const send = () => document.querySelector<HTMLButtonElement>("[data-tool-send]")!;
  // Nothing has been chosen yet: this 1920 by 1080 film is offered the upright shape first.
  expect(pressed()).toBe("9:16 竖屏");
  press('[data-ratio-preset="custom"]');
  expect(film.videoDraft?.ratio).toMatchObject({ w: 7, h: 3 });
  type("w", "2.5");
  // Pressing "custom" a second time must not put its starting 7:3 back over the 2.5 that was
  // typed.
  press('[data-ratio-preset="custom"]');
  expect([canvas.toolDraft<{ w: number }>(film, "ratio").w, pressed()]).toEqual([2.5, "自定义"]);
  // A side of 101 is enough to block sending, although the other side is still valid.
  type("h", "101");
  expect(send().disabled).toBe(true);
  type("w", "4");
  type("h", "3");
  // Typing 4 and 3 by hand marks the ready-made 4:3 button, so the pressed button follows the
  // numbers and not the way they were entered.
  expect([send().disabled, pressed()]).toEqual([false, "4:3"]);
});

test("the colours of the preview are those of the encoder", () => {
  const apply = (draft: Parameters<typeof colorMatrix>[0], colour: number[]) => {
    // The matrix is a list of numbers in rows of five: red, green, blue, alpha and an offset.
    // Alpha is skipped, and the result is rounded to two places so that floating-point noise does
    // not matter.
    const numbers = colorMatrix(draft).split(" ").map(Number);
    return colour.map((_, row) => {
      const [r, g, b, , offset] = numbers.slice(row * 5, row * 5 + 5);
      return Math.round((r * colour[0] + g * colour[1] + b * colour[2] + offset) * 100) / 100;
    });
  };
  const plain = { brightness: 0, contrast: 0, saturation: 0 };
  expect(apply(plain, [0.2, 0.5, 0.9])).toEqual([0.2, 0.5, 0.9]);
  expect(apply({ ...plain, brightness: 20 }, [0.2, 0.2, 0.2])).toEqual([0.43, 0.43, 0.43]);
  // Half the contrast halves the distance from the middle: 0.5 + (1 - 0.5) × 0.5 = 0.75.
  expect(apply({ ...plain, contrast: -50 }, [1, 1, 1])).toEqual([0.75, 0.75, 0.75]);
  // Without saturation the three channels of pure red become equal, so the set holds one value.
  // Which grey that is stays open.
  expect(new Set(apply({ ...plain, saturation: -100 }, [1, 0, 0])).size).toBe(1);
});

test("a white model is bought once, from the piece that was cut, and says when the film was too short", async () => {
  const { canvas, film, press, asked, done, sent, toasts } = await start();
  canvas.openImageTool("whitemodel", film);
  press('[data-white-seconds="8"]');
  expect(canvas.element("imageToolPanel").textContent).toMatch(/8 秒视频额度/);
  press("[data-tool-send]");
  // The second press comes before the first has been answered, and must not lead to a second
  // request.
  press("[data-tool-send]");
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  expect(asked[0].request).toMatchObject({ url: SRC, seconds: 8 });
  const clip = { mediaUrl: "kelvo-media://media/ref.mp4", name: "ref.mp4", width: 1920, height: 1080 };
  // Eight seconds were asked for and 5.2 came. The new film is ordered at 5 whole seconds and says
  // so in its title, while its reference keeps the true 5.2.
  done({ ...clip, durationSec: 5.2, sourceDurationSec: 5.2 });
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(canvas.state.nodes[1]).toMatchObject({
    title: "素白人偶 · 海（5 秒）",
    modelId: "video-value",
    videoSeconds: 5,
    videoRatio: "16:9",
    derivedFrom: film.id,
    references: [{ kind: "video", src: clip.mediaUrl, durationSec: 5.2 }],
  });
  expect(canvas.state.edges).toEqual([]);
  await expect.poll(() => toasts).toContain("原片只剩 5.2 秒，参考段按 5 秒截取");
  expect(asked).toHaveLength(1);
});

test("a film is read once: what came of it stays on the film, and makes a film of the same kind", async () => {
  const { canvas, film, press, asked, done, videoTools, toasts } = await start();
  // Sets up an ordinary edit, a move by 100, whose undo comes after the reading has landed.
  canvas.pushHistory();
  const { x } = film;
  film.x += 100;
  const steps = canvas.page.history.length;
  canvas.openImageTool("prompt", film);
  press("[data-prompt-whole]");
  press("[data-tool-send]");
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  expect(asked[0].request).toMatchObject({ url: SRC, withAudio: true, withForensics: false });
  // Takes the listener out of the first call to the mock, so the test can send progress itself.
  const [[hear]] = videoTools.onReversePromptProgress.mock.calls;
  hear({ jobId: asked[0].request.jobId, stage: "抽取逐镜代表帧", percent: 0.92 });
  // News of a job that is not this film's must be ignored: the panel still has to show 92%, not
  // 10%.
  hear({ jobId: "another", stage: "别的视频", percent: 0.1 });
  expect(document.body.textContent).toMatch(/抽取逐镜代表帧\D*92%/);
  done({
    createdAt: 1,
    credits: 3,
    firstFrameUrl: "kelvo-media://media/first.png",
    contactSheets: [],
    forensics: null,
    summary: {},
    shots: [{ index: 1, clock: "0–5s" }],
    meta: { durationSec: 5, width: 1080, height: 1920, ratio: "9:16" },
    prompts: { h3Ref2va: "像 @图1，不是 @图12", h3T2va: "", seedance: "", firstFrame: "", i2v: "" },
  });
  await vi.waitFor(() => expect(document.querySelector("[data-reverse-tab]")).not.toBeNull());
  expect(toasts).toContain("已看懂视频并反推 1 个镜头提示词");
  // It was paid for: the undo of an earlier edit leaves it.
  expect(canvas.page.history).toHaveLength(steps);
  // The move is undone and `x` is back, but the result that arrived after it stays on the film.
  canvas.undo();
  expect(canvas.nodeById(film.id)).toMatchObject({ x, videoReverseData: { credits: 3 } });

  // The result is on show now, so the same button builds new nodes from it instead of reading the
  // film again.
  press("[data-tool-send]");
  await vi.waitFor(() => expect(canvas.state.nodes).toHaveLength(3));
  const [, frame, same] = canvas.state.nodes;
  expect(same).toMatchObject({
    prompt: `像 @<ref:${frame.id}>，不是 @图12`,
    status: "empty",
    videoRatio: "9:16",
    videoSeconds: 5,
    derivedFrom: film.id,
    references: [{ id: frame.id, src: "kelvo-media://media/first.png" }],
  });
  expect(asked).toHaveLength(1);
  // The frame and the new film go together in one undo, which leaves the film that was read.
  canvas.undo();
  expect(canvas.state.nodes).toHaveLength(1);
});

test("why a film could not be read stands in the panel until the next start, beneath an earlier result", async () => {
  const { canvas, film, panel, press, asked, done } = await start();
  // The request goes out only after asynchronous checks, so the helper waits until the count has
  // grown by one.
  const read = async () => {
    const earlier = asked.length;
    press("[data-tool-send]");
    await vi.waitFor(() => expect(asked).toHaveLength(earlier + 1));
  };
  // Waits until the film is free before opening the panel, since a busy film refuses its tools.
  const end = async (reply: () => void) => {
    reply();
    await vi.waitFor(() => expect(canvas.videoBusyEntryOf(film)).toBeUndefined());
    canvas.openImageTool("reverse-prompt", film);
  };
  const fail = () => asked.at(-1)!.answer({ ok: false, error: { code: "BAD", message: "请换个模型或重试" } });
  canvas.openImageTool("reverse-prompt", film);
  await read();
  await end(fail);
  expect(panel.querySelector('[role="alert"]')?.textContent).toBe("请换个模型或重试");
  await read();
  await end(() => done({ createdAt: 1, credits: 3, shots: [], prompts: {}, summary: {}, meta: {} }));
  // Opens the settings, the only place where a failure is shown. The first message is gone because
  // the second start removed it.
  press("[data-reverse-again]");
  expect(panel.querySelector('[role="alert"]')).toBeNull();
  await read();
  await end(fail);
  // The second failure leaves the earlier result in place, and the panel opens on that and not on
  // the settings.
  expect(panel.querySelector("[data-reverse-tab]")).not.toBeNull();
});

test("a reading that arrived while its film was deleted is there when the film comes back", async () => {
  const { canvas, film, press, asked, done, toasts } = await start();
  canvas.openImageTool("reverse-prompt", film);
  press("[data-tool-send]");
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  // History is taken while the film is still there, so the later undo has something to bring back.
  // The answer arrives in between, when no node is left on the canvas.
  canvas.pushHistory();
  canvas.state.nodes = [];
  done({ createdAt: 1, credits: 3, shots: [] });
  await vi.waitFor(() => expect(toasts.at(-1)).toContain("已看懂视频"));
  canvas.undo();
  expect(canvas.nodeById(film.id)?.videoReverseData).toMatchObject({ credits: 3 });
});

test.each([
  [true, "已将「海」放入对话并启用「参考视频复刻」技能"],
  [false, "已将「海」放入对话"],
])("a film goes to the conversation, with the skill where that is there (%s)", async (hasSkill, told) => {
  const { canvas, film, toasts } = await start();
  const addChatMention = vi.fn(() => true);
  // Both chat calls are replaced, so the only difference between the two rows is whether the skill
  // could be switched on.
  Object.assign(canvas.ui, { addChatMention, trySkillInChat: () => hasSkill });
  canvas.openImageTool("recreate-chat", film);
  await expect.poll(() => toasts.at(-1)).toBe(told);
  expect(addChatMention).toHaveBeenCalledWith(expect.objectContaining({ kind: "video", src: SRC }), "chat");
});

test("a shape that no encoder makes is refused, and an older project's watermark is still there", async () => {
  const { canvas, film, panel } = await start();
  film.videoDraft = { ratio: { w: 100, h: 1 }, "film-watermark": { text: "旧的" } };
  canvas.openImageTool("ratio", film);
  expect(panel.textContent).toContain("输出太大");
  expect(panel.querySelector<HTMLButtonElement>("[data-tool-send]")?.disabled).toBe(true);
  canvas.openImageTool("film-watermark", film);
  // Opening the watermark tool has moved the text from the old key "film-watermark" to
  // "watermark". The exact comparison also fails if the old key is left behind.
  expect(film.videoDraft).toEqual({
    ratio: expect.anything(),
    watermark: expect.objectContaining({ text: "旧的" }),
  });
});

// The first title has 19 characters and loses the ending of a made film, while the second, with 7,
// keeps it. The third was not made from another film, so its second half is part of the name and
// it is simply cut at 18. The fourth stops at 17, since its emoji takes two UTF-16 units and must
// not be split.
test.each([
  ["新品发布会现场完整版第一集 · 1x1", "film", "新品发布会现场完整版第一集"],
  ["海 · 1x1", "film", "海 · 1x1"],
  ["第一集 · 老街糖水铺的夏天和秋天和冬天", undefined, "第一集 · 老街糖水铺的夏天和秋天和"],
  ["今天带全家人去海边放风筝超级开心的🪁一天", undefined, "今天带全家人去海边放风筝超级开心的"],
])("what is made from %j (%s) is called %j and more", (title, derivedFrom, short) => {
  expect(shortTitle({ title, derivedFrom })).toBe(short);
});
