// @vitest-environment happy-dom

import { expect, test, vi } from "vitest";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { promptMarker } from "../../../common/prompts/prompt-tokens";
import { installContextMenu } from "../commands/context-menu";
import { installNodeText } from "../commands/node-text";
import { installSelectionCommands } from "../commands/selection";
import { overlaps } from "../core/boxes";
import { GROUP_PADDING } from "../core/constants";
import type { CanvasNode } from "../core/types";
import { job, picture, startCanvas } from "./canvas.fixture";
import { inner } from "./inner";
import { orderOf } from "./video-request";

/**
 * A promise that the test settles by hand, which holds a run at a chosen await while something
 * else happens. The executor runs synchronously, so `resolve` is already the real one when it is
 * returned. Resolving with a rejected promise makes it fail, which is how a late refusal is played
 * further down.
 */
const later = <T>() => {
  let resolve: (value: T) => void = () => undefined;
  const promise = new Promise<T>((done) => (resolve = done));
  return { promise, resolve };
};

// Each row gives the words of the refusal, the type of node and its fields. The two length rows
// stand one character over their limits: 3001 against 3000, and 7501 against 7500, where the
// message also names the surplus of 1.
test.each<[string, string, Partial<CanvasNode>]>([
  ["请输入生成内容，或先连一个参考节点", "image", {}],
  ["连一个文本或表格节点，或直接写下要念的内容", "audio", {}],
  ["口播稿 3001 字，超过当前模型上限 3000 字", "audio", { prompt: "长".repeat(3001) }],
  ["提示词 7501 字，超过服务器上限 7500 字：删掉 1 字", "image", { prompt: "长".repeat(7501), src: "x" }],
  ["ref_image_0 是必填", "video", { modelId: "video-frames", prompt: "风" }],
  [
    "z-image 只在点了 logo 里那个 s 之后可用",
    "image",
    { modelId: "z-image", model: "z-image", prompt: "风" },
  ],
  ["这个节点类型还不支持直接生成", "text", { prompt: "风" }],
  ["先添加音色参考音频，再克隆音色", "audio", { modelId: "indextts2-v1", prompt: "风" }],
])("refuses with %s", async (message, type, fields) => {
  const { canvas, toasts, sent } = await startCanvas();
  // Offered by the gateway, but not to everybody.
  if (fields.modelId === "z-image") inner(canvas).catalog.image.push({ id: "z-image", displayName: "Z" });
  // The state is noted before the submission, because a refusal must leave the card as it was: the
  // row with `src: "x"` has to keep its picture, not merely avoid an error status.
  const node = canvas.addNode(type, fields)!;
  const { status, src } = node;
  await canvas.submitGeneration(node);
  expect(toasts.at(-1)).toContain(message);
  expect(sent).toEqual([]);
  expect([node.status, node.src]).toEqual([status, src]);
});

test("a photo without a word is not sent from its card, which asks for one; a film that needs none is made", async () => {
  // The film handler answers nothing, which is enough here: for films this test looks only at what
  // reaches `sent`, not at what comes back.
  const { canvas, toasts, sent } = await startCanvas({
    image: async () => picture(),
    video: () => undefined,
  });
  const photo = canvas.addNode("image", { src: "kelvo-media://media/harbor.png" })!;
  const film = canvas.addNode("video", { src: "kelvo-media://media/dance.mp4", durationSec: 6 })!;
  // Both types get a reference but no prompt. The refusal must come before any order, leave the
  // node empty, open its card and put the cursor into the prompt field. `pop` takes the toast
  // away, so that the second round cannot pass on the message of the first.
  for (const type of ["image", "video"]) {
    const node = canvas.addNode(type)!;
    canvas.connectNodes(photo.id, node.id);
    await canvas.submitGeneration(node);
    expect([sent, node.status, canvas.overlayNodeId]).toEqual([[], "empty", node.id]);
    expect(document.activeElement?.id).toBe("generationPrompt");
    expect(toasts.pop()).toContain("提示词不能为空");
  }
  // Nobody sits before the card of a planner's order: what is wrong with it must stand on its node.
  const shot = canvas.state.nodes.at(-1)!;
  // This is the film node left over from the loop, still without a prompt. With `isPrepared` the
  // same order goes out instead of opening a card, so the count rises from 0 to 1.
  await canvas.submitGeneration(shot, { isPrepared: true });
  expect(sent).toHaveLength(1);

  // This model takes its photo and its film as the whole wish, so it is sent with neither a prompt
  // nor `isPrepared`, as the second order.
  const transfer = canvas.addNode("video", { modelId: CHARACTER_TRANSFER_VIDEO_MODEL })!;
  for (const { id } of [photo, film]) canvas.connectNodes(id, transfer.id);
  await canvas.submitGeneration(transfer);
  expect(sent).toHaveLength(2);

  // A film knows what its cards leave open, and is asked first.
  canvas.hooks.beforeOrder.add((node) => (goOn) => {
    // The hook writes the prompt before it calls `goOn`. The order must therefore read the node
    // after the hooks have run; a prompt read earlier would still be empty, and the submission
    // would be refused like those in the loop.
    node.prompt = "人物自然走动";
    return goOn();
  });
  const segment = canvas.addNode("video")!;
  canvas.connectNodes(photo.id, segment.id);
  await canvas.submitGeneration(segment);
  expect(sent[2]?.prompt).toContain("人物自然走动");
});

// Each row pairs an answer of the failing save with what the user is told. The first error is
// translated by its code, the second keeps the disk's own message in brackets.
test.each([
  [{ code: "PROJECT_OWNER_DENIED", message: "当前账号没有该画布的访问权限" }, "这张画布属于另一个账号"],
  [
    { code: "WRITE_FAILED", message: "保存失败：ENOSPC" },
    "没有提交：画布没能保存，结果会丢（保存失败：ENOSPC）",
  ],
])("nothing is bought for a canvas that could not keep the result: %o", async (error, told) => {
  const { canvas, toasts, sent, disk } = await startCanvas();
  const node = canvas.addNode("image", { prompt: "山" })!;
  // The save owed for adding the card is finished first, so that the failing answer set below
  // meets the save that belongs to the submission.
  await canvas.flushProjectSave();
  disk.next.save = () => ({ ok: false, error });
  await canvas.submitGeneration(node);
  // The save comes before the purchase. Were the order sent first, `sent` would hold one entry
  // although its result had no place to be kept.
  expect([sent, node.status]).toEqual([[], "empty"]);
  expect(toasts.at(-1)).toContain(told);
});

test("a picture keeps what it was drawn from, whatever its photo shows later", async () => {
  const { canvas } = await startCanvas({ image: () => picture("new.png") });
  const photo = canvas.addNode("image", { src: "face.png", status: "ready" })!;
  const drawn = canvas.addNode("image", { prompt: "照她画" })!;
  canvas.connectNodes(photo.id, drawn.id);
  await canvas.submitGeneration(drawn);
  // `madeFrom` must hold the address that was used, not look it up through the photo's id: after
  // this line a lookup would give other.png, while the picture was drawn from face.png.
  photo.src = "other.png";
  expect([drawn.status, drawn.madeFrom]).toEqual(["ready", [photo.id, "face.png"]]);
});

test("a film is ordered as long as the one that it follows, also when nobody has noted how long that is", async () => {
  // The rejection only ends the run soon after the order has been recorded; the test is about what
  // was asked for, not about a result.
  const { canvas, sent } = await startCanvas({ video: () => Promise.reject(new Error("够了")) });
  canvas.probeMediaDuration = async () => 3;
  const source = canvas.addNode("video", { src: "old.mp4" })!;
  const film = canvas.addNode("video", { modelId: "video-value", prompt: "照着跳", videoSeconds: 14 })!;
  canvas.connectNodes(source.id, film.id);
  await canvas.submitGeneration(film);
  // The source had no `durationSec`, so its file is measured, and the 3 seconds are noted on the
  // node. The order then goes out with 4 seconds, not with the 14 set on the card.
  expect([source.durationSec, sent.map(({ seconds }) => seconds)]).toEqual([3, [4]]);
});

test("a film that may still come is not bought again because the length of its reference is known by now", async () => {
  // A new purchase would hang on a promise that never settles, and would show up in `sent`. The
  // recorded task keeps answering that it is running, so the run that takes it up does not finish
  // either and cannot be awaited.
  const { canvas, sent, toasts } = await startCanvas({
    video: () => new Promise(() => undefined),
    task: async () => ({ state: "running" }),
  });
  canvas.probeMediaDuration = async () => 6;
  const source = canvas.addNode("video", { src: "old.mp4" })!;
  const film = canvas.addNode("video", { modelId: "video-value", prompt: "照着跳", videoSeconds: 5 })!;
  canvas.connectNodes(source.id, film.id);
  // `orderedAs` is computed while the length of the source is still unknown. The submission then
  // measures 6 seconds. If that alone made the order count as a different wish, task t would be
  // dropped and a second film paid for.
  Object.assign(film, { status: "error", remoteTaskId: "t", orderedAs: orderOf(film, canvas) });
  void canvas.submitGeneration(film);
  await vi.waitFor(() => expect(film.status).toBe("queued"));
  expect([source.durationSec, sent, toasts.at(-1)]).toEqual([6, [], expect.stringContaining("不会重新生成")]);
});

test("a card that another window may be making is bought only when its user presses again", async () => {
  const { canvas, toasts, sent, disk } = await startCanvas({ image: async () => picture() });
  const node = canvas.addNode("image", { prompt: "山" })!;
  await canvas.flushProjectSave();
  // The save succeeds, but says that the canvas went into a copy under another name. The handler
  // removes itself on its first call, so this happens once and the second press meets ordinary
  // saves.
  disk.next.save = () => {
    disk.next.save = undefined;
    return { ok: true, projectId: "copy", copiedTo: "甲 副本" };
  };
  await canvas.submitGeneration(node);
  // A save that was diverted into a copy stops the submission just as a failed one does: nothing
  // is sent and the card stays empty, ready for a deliberate second press.
  expect([sent, node.status]).toEqual([[], "empty"]);
  expect(toasts.at(-1)).toContain("另一个窗口里可能已经在生成");
  // The handler above only named the copy. This puts a file of that name and the same `projectId`
  // on the disk, so that the second press has a project to save into.
  disk.files.set("甲 副本", { projectId: "copy", doc: {} });
  await canvas.submitGeneration(node);
  expect([sent.length, node.status]).toEqual([1, "ready"]);
});

test("who generates right after signing in is not sent for a key that is on its way", async () => {
  const { canvas, sent } = await startCanvas({ image: async () => picture() });
  // `config` reads the variable at each call, so it says that there is no key until `ensureKey`
  // has run. The submission passes only if it waits for `ensureKey` before it judges by the answer
  // of `config`.
  let hasKey = false;
  Object.assign(window.kelvoDesktop!.mirabo, { config: async () => ({ hasKey }) });
  Object.assign(window.kelvoDesktop!, { points: { ensureKey: async () => void (hasKey = true) } });
  const node = canvas.addNode("image", { prompt: "山" })!;
  await canvas.submitGeneration(node);
  expect([sent.length, node.status]).toEqual([1, "ready"]);
});

test("a result finds its node and its references, whatever the user does meanwhile", async () => {
  // All image orders share this one reply, so nothing finishes before the test allows it, and the
  // first two keep their places until then.
  const reply = later<unknown>();
  const { canvas, sent, disk } = await startCanvas({ image: () => reply.promise });
  const slots = [canvas.addNode("image", { prompt: "一" })!, canvas.addNode("image", { prompt: "二" })!];
  const source = canvas.addNode("image", { src: "kelvo-media://media/ref.png" })!;
  const node = canvas.addNode("image", { prompt: "照着画" })!;
  canvas.connectNodes(source.id, node.id);

  const runs = [...slots, node].map((one) => canvas.submitGeneration(one));
  // Two orders are out and the third has to wait, with `queuedFor: 1`. Its request is not yet
  // built, which makes the change of project below a real test of where it looks up its
  // references.
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(canvas.nodeById(node.id)).toMatchObject({ status: "queued", queuedFor: 1 });

  // The project changes while two orders are out and one is queued. When the reply frees a place,
  // the third is put together from 甲 although 乙 is on screen, so prompt and references must be
  // read in the node's own project.
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  reply.resolve(picture());
  await Promise.all(runs);
  expect(sent[2]).toMatchObject({ prompt: "照着画", refImages: ["kelvo-media://media/ref.png"] });
  // The shown project must stay empty: a result that landed in whatever is on screen would appear
  // here. The finished node is therefore looked for in the saved document of 甲.
  expect(canvas.state.nodes).toEqual([]);
  const saved = disk.files.get("甲")!.doc.nodes.find((one: CanvasNode) => one.id === node.id);
  expect(saved).toMatchObject({ status: "ready", src: "kelvo-media://media/a.png", progress: 100 });
});

test("a film waits for the person whom it names while she is drawn anew, and has her when that failed", async () => {
  const redraw = later<unknown>();
  const { canvas, toasts, sent } = await startCanvas({ image: () => redraw.promise });
  // She already has a picture and is being drawn again. Her old `src` stays on the node, and it is
  // what the film falls back on once the new attempt has failed.
  const her = canvas.addNode("image", { title: "女主角", prompt: "她", src: "kelvo-media://media/her.png" })!;
  const film = canvas.addNode("video", { prompt: `${promptMarker(her.id)} 走到门口` })!;
  canvas.connectNodes(her.id, film.id);
  const drawn = canvas.submitGeneration(her);
  await vi.waitFor(() => expect(sent).toHaveLength(1));

  // The film is turned down and not queued: the count stays at the one order for her picture, and
  // the user has to submit again. The chip in the prompt gives the same reason as the toast.
  await canvas.submitGeneration(film);
  expect([sent.length, toasts.at(-1)]).toEqual([1, "「女主角」还在生成，等它完成再提交"]);
  expect([...canvas.tokenChips(film).values()]).toMatchObject([{ name: "女主角", idle: "图片还没生成完成" }]);

  // Resolving with a rejected promise makes the pending order fail. `drawn` is awaited before the
  // second try, because until that run has ended she still counts as being made.
  redraw.resolve(Promise.reject({ message: "上游出错", status: 400 }));
  await drawn;
  await canvas.submitGeneration(film);
  // The marker in the prompt becomes the position of her picture among the references, 图1 for the
  // first, so the text and `refImages` have to agree in their order.
  expect(sent[1].prompt).toContain("@图1 走到门口");
  expect(sent[1].refImages).toEqual(["kelvo-media://media/her.png"]);
});

test("a film that names a picture which nobody draws says so, and waits for nothing", async () => {
  const { canvas, toasts, sent } = await startCanvas({});
  // She has neither a picture nor a run. The message must differ from the one for a picture in
  // progress, since telling the user to wait would leave the film stuck for good.
  const her = canvas.addNode("image", { title: "女主角" })!;
  const film = canvas.addNode("video", { prompt: `${promptMarker(her.id)} 走到门口` })!;
  canvas.connectNodes(her.id, film.id);
  await canvas.submitGeneration(film);
  expect([sent, toasts.at(-1)]).toEqual([[], "提示词里的「女主角」还没有图片，先生成它，或从提示词里去掉"]);
});

test("a copy of a film that is being made has nothing of its run", async () => {
  const taken = later<unknown>();
  const { canvas, sent } = await startCanvas({ video: () => taken.promise });
  for (const install of [installContextMenu, installSelectionCommands]) install(canvas);
  const { id } = canvas.addNode("video", { prompt: "走到门口" })!;
  void canvas.submitGeneration(canvas.nodeById(id)!);
  // As if it had been interrupted and taken up again.
  const marks = { autoResumeCount: 1, autoResumedAt: "2026-01-01T00:00:00.000Z", resumePending: true };
  // The marks are laid over the node as it is at that moment, so each call copies the current
  // stage of the run together with the traces of an earlier resumption.
  const copied = () => canvas.copyNode({ ...canvas.nodeById(id)!, ...marks });

  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // One copy is taken while the order is out and its answer still missing, the other once the task
  // is known. The two stages leave different fields behind, `awaitingTask` in the first and
  // `remoteTaskId` in the second.
  const whileSent = copied();
  taken.resolve({ taskId: "t" });
  await vi.waitFor(() => expect(canvas.nodeById(id)).toMatchObject({ remoteTaskId: "t" }));
  const ofRun = ["awaitingTask", "taskId", "remoteTaskId", "sentWith", ...Object.keys(marks)];
  for (const copy of [whileSent, copied()]) {
    expect(copy.status).toBe("empty");
    // The test uses `in`, so a field that is present but undefined fails as well. A copy that kept
    // `remoteTaskId` could take up the film of the original, and one that kept `autoResumeCount`
    // would lose its single automatic resubmission.
    expect(ofRun.filter((mark) => mark in copy)).toEqual([]);
  }
});

test("a copy of a card that failed does not wait for what may still come to the card itself", async () => {
  const { canvas } = await startCanvas();
  for (const install of [installContextMenu, installSelectionCommands]) install(canvas);
  const failed: Partial<CanvasNode> = { status: "error", error: "出片超时，别重复提交" };
  // Each entry carries one sign that a result may still arrive: a task, an address to poll, a
  // ticket or a late task. Each alone must be enough for the copy to start empty, without the
  // error that warns against submitting again.
  const owed: Partial<CanvasNode>[] = [
    { ...failed, remoteTaskId: "t" },
    { ...failed, remotePollUrl: "/s" },
    { ...failed, recoveryId: "ticket" },
    { status: "empty", lateTaskId: "t" },
  ];
  const node = canvas.addNode("video", { prompt: "走到门口" })!;
  for (const marks of owed) {
    const copy = canvas.copyNode({ ...node, ...marks });
    expect(copy.status).toBe("empty");
    expect(
      ["error", "recoveryId", "remoteTaskId", "remotePollUrl", "lateTaskId"].filter((mark) => mark in copy),
    ).toEqual([]);
  }
  // Nothing may come any more.
  expect(canvas.copyNode({ ...node, ...failed })).toMatchObject(failed);
});

test("who presses again the moment a node says that it failed need not press twice", async () => {
  const held = later<undefined>();
  const { canvas, sent, disk } = await startCanvas({
    image() {
      // The order is already in `sent` when this runs, so the first call sees a length of 1 and
      // fails, the second sees 2 and gets a picture. The first also blocks the next save, which
      // stretches the moment in which the node shows its error but its run has not ended.
      if (sent.length > 1) return picture();
      disk.next.save = () => held.promise;
      return Promise.reject({ message: "上游出错", status: 400 });
    },
  });
  const node = canvas.addNode("image", { prompt: "山" })!;
  const first = canvas.submitGeneration(node);
  await vi.waitFor(() => expect(canvas.nodeById(node.id)).toMatchObject({ status: "error" }));
  // Both presses fall into that gap. One of them has to wait for the old run to end and then buy,
  // the other must not buy too: the total is 2, the failed order and a single new one.
  const again = [canvas.submitGeneration(node), canvas.submitGeneration(node)];
  held.resolve(undefined);
  await Promise.all([first, ...again]);
  expect(canvas.nodeById(node.id)).toMatchObject({ status: "ready", src: "kelvo-media://media/a.png" });
  expect(sent).toHaveLength(2);
});

test("a film that waits for a busy gateway can be sent by the next start, for the disk knows that it was refused", async () => {
  const busy = () => Promise.reject({ status: 429, message: "请 3 s 后重试" });
  const { canvas, disk, toasts } = await startCanvas({ video: busy });
  void canvas.submitGeneration(canvas.addNode("video", { prompt: "山" })!);
  await vi.waitFor(() => expect(String(toasts)).toContain("正在自动排队"));
  // `awaitingTask` decides what a restart may do. If it were still true on disk, the resumption
  // would have to assume that the gateway took the order, and would stop with a message. With
  // false and no earlier automatic attempt, it may submit again by itself.
  expect(disk.files.get("甲")!.doc.nodes[0]).toMatchObject({ status: "queued", awaitingTask: false });
});

test("nothing is bought for a project that is deleted while the gateway is busy", async () => {
  const busy = () => Promise.reject({ status: 429, message: "请 3 s 后重试" });
  const { canvas, sent } = await startCanvas({ video: busy });
  const run = canvas.submitGeneration(canvas.addNode("video", { prompt: "山" })!);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  canvas.setProject("乙");
  canvas.forgetProject("甲");
  // The run must end by itself once its project is forgotten. If it went on waiting for the
  // gateway, this line would hang; if it retried after the 3 seconds, the count below would be 2.
  await run;
  expect(sent).toHaveLength(1);
});

test("a node that was deleted gets its result when an undo brings it back", async () => {
  const reply = later<unknown>();
  const { canvas, sent } = await startCanvas({ image: () => reply.promise });
  const node = canvas.addNode("image", { prompt: "山" })!;
  const run = canvas.submitGeneration(node);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // The snapshot is taken before the nodes are emptied, so `undo` has something to bring back.
  // What comes back is a different object with the same id, and a run that kept a reference to the
  // first would write its result where nobody sees it.
  canvas.pushHistory();
  canvas.state.nodes = [];
  canvas.undo();
  expect(canvas.nodeById(node.id)).not.toBe(node);
  reply.resolve(picture());
  await run;
  expect(canvas.nodeById(node.id)).toMatchObject({ status: "ready", src: "kelvo-media://media/a.png" });
});

test("a result that came while its node was deleted is there after the undo, and is not paid for again", async () => {
  const reply = later<unknown>();
  const film = { mediaUrl: "kelvo-media://media/a.mp4", name: "a.mp4", kind: "video" };
  const { canvas, sent } = await startCanvas({
    image: () => reply.promise,
    video: () => ({ taskId: "t", seconds: 4 }),
    task: () => ({ state: "succeeded", files: [film], durationSec: 4 }),
  });
  // Two pictures take the places first, so the film is still queued when it is deleted. It is sent
  // afterwards nevertheless, from what was last read of the node, which makes the total of 3
  // orders.
  const add = (type: string) => canvas.addNode(type, { prompt: "山", silent: true })!;
  const before = [add("image"), add("image")].map((one) => canvas.submitGeneration(one));
  const node = add("video");
  // The fake clock also moves along with real time, so that `waitFor` keeps polling while the long
  // waits are skipped by hand.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const run = canvas.submitGeneration(node);
  await vi.waitFor(() => expect(canvas.nodeById(node.id)?.queuedFor).toBe(1));
  canvas.pushHistory();
  // The film is gone from the canvas before its turn comes, and its result arrives while there is
  // no node. The change to the node is kept under its id and applied when the node is back and
  // still marked as running.
  canvas.state.nodes = canvas.state.nodes.filter(({ id }) => id !== node.id);
  reply.resolve(picture());
  await vi.advanceTimersByTimeAsync(5000);
  await Promise.all([...before, run]);

  canvas.undo();
  expect(canvas.nodeById(node.id)).toMatchObject({ status: "ready", src: film.mediaUrl, remoteTaskId: "t" });
  // Showing a project again sets off the search for interrupted generations. The restored film
  // must count as finished by then: a node still running without a follower would be taken up once
  // more, and might be bought a fourth time.
  canvas.setProject("乙");
  await vi.advanceTimersByTimeAsync(1000);
  canvas.setProject("甲");
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  expect(sent).toHaveLength(3);
});

test("a film that was deleted while the program was out of reach is taken up after the undo, and not bought again", async () => {
  const broken = later<void>();
  // `isCutOff` says that the connection to the program broke, not that the gateway refused. The
  // run may therefore not end in an error, but has to find out later what became of the order.
  const cutOff = { message: "连接已断开", isCutOff: true };
  const { canvas, sent, jobs } = await startCanvas({
    video: () => broken.promise.then(() => Promise.reject(cutOff)),
  });
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const { id } = canvas.addNode("video", { prompt: "山" })!;
  void canvas.submitGeneration(canvas.nodeById(id)!);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  canvas.pushHistory();
  canvas.state.nodes = [];
  broken.resolve();
  // The job is listed while the card is missing. During the first 5 seconds the loop finds no node
  // and goes on waiting; after the undo it asks for the jobs of this node and settles the film
  // from the one listed here.
  jobs.push(job({ nodeId: id }));
  await vi.advanceTimersByTimeAsync(5000);
  canvas.undo();
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  expect(canvas.nodeById(id)).toMatchObject({ status: "ready", src: "kelvo-media://media/late.mp4" });
  expect(sent).toHaveLength(1);
});

test("what the user changes while the account is asked is looked at before it is paid for", async () => {
  const answer = later<boolean>();
  const { canvas, sent } = await startCanvas();
  canvas.openLongfilmSetup = vi.fn();
  // The question about the quota is held open, so that the card can change between the first look
  // at it and the purchase.
  const requireQuota = vi.fn(() => answer.promise);
  Object.assign(canvas.ui, { requireQuota });
  const node = canvas.addNode("video", { prompt: "风", modelId: "video-fast", videoSeconds: 5 })!;
  const run = canvas.submitGeneration(node);
  await vi.waitFor(() => expect(requireQuota).toHaveBeenCalled());
  // The order began with 5 seconds and is answered when the card says 60. Checks made before the
  // wait no longer hold, so the length is looked at again, and the long film setup opens with 60
  // instead of a film being bought.
  canvas.nodeById(node.id)!.videoSeconds = 60;
  answer.resolve(true);
  await run;
  expect(canvas.openLongfilmSetup).toHaveBeenCalledExactlyOnceWith(node, { target: 60 });
  expect(sent).toEqual([]);
});

test("who goes on in spite of a warning gets the film, also in a project that is not shown", async () => {
  const { canvas, sent } = await startCanvas({ video: () => ({ taskId: "t" }) });
  const dialog = document.createElement("div");
  // Assigning `innerHTML` to a detached element parses the dialog's markup, so its buttons can be
  // found and clicked without a page. `Object.assign` returns that same element, as the caller
  // expects of a modal.
  const openModal = (markup: string) => Object.assign(dialog, { innerHTML: markup });
  Object.assign(canvas.ui, { openModal, modalTitle: String, closeModal: () => undefined });
  const prompt = `detailed_description: ${"长".repeat(1800)}`;
  const long = { modelId: "video-value", videoTier: "768p", videoSeconds: 20 };
  const node = canvas.addNode("video", { prompt, ...long })!;
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  await canvas.submitGeneration(node, { originProject: "甲" });
  expect(sent).toEqual([]);
  // The submission has already returned without an order, so this click is what carries it on. It
  // must remember the project it came from: 乙 is on screen, but the order has to name 甲.
  dialog.querySelector<HTMLElement>("[data-direct-choice='submit']")!.click();
  await vi.waitFor(() => expect(sent).toMatchObject([{ seconds: 20, client: { projectName: "甲" } }]));
});

test("who is not signed in or has no quota left gets the node back as it was", async () => {
  const { canvas, toasts } = await startCanvas({
    image: () => Promise.reject({ message: "登录已过期", code: "LOGIN_REQUIRED" }),
  });
  // The stub answers true for this code, meaning that the error has been dealt with elsewhere. The
  // run then puts the node back instead of marking it as failed, and adds no toast of its own.
  Object.assign(canvas.ui, { handleModelAuthError: async (error: any) => error.code === "LOGIN_REQUIRED" });
  // Counted before the cards are added, which is why these are `silent`: even a message about a
  // new card would upset the comparison at the end.
  const before = toasts.length;
  const empty = canvas.addNode("image", { prompt: "山", silent: true })!;
  const filled = canvas.addNode("image", { prompt: "山", src: "kelvo-media://media/old.png", silent: true })!;
  await Promise.all([canvas.submitGeneration(empty), canvas.submitGeneration(filled)]);
  expect(canvas.nodeById(empty.id)).toMatchObject({ status: "empty", progress: 0, error: "" });
  expect(canvas.nodeById(filled.id)).toMatchObject({ status: "ready", src: "kelvo-media://media/old.png" });
  expect(toasts).toHaveLength(before);
});

// The rows differ in whether the film may still come. Only the 422, a verdict on the content in
// the gateway's own words, stands alone. The others add that the task is submitted and will be
// picked up again, and a hint, where there is one, follows inside the same brackets.
test.each([
  [
    { message: "视频额度已用完", status: 402, isGatewaysWord: true },
    "视频额度已用完（任务已经提交，恢复后会自动接回，不用重新生成）",
  ],
  [
    {
      message: "API Key 无效或已吊销",
      hint: "到 a.example/keys 重新创建",
      status: 401,
      isGatewaysWord: true,
    },
    "API Key 无效或已吊销（任务已经提交，恢复后会自动接回，不用重新生成；到 a.example/keys 重新创建）",
  ],
  [{ message: "内容审核未通过", status: 422, isGatewaysWord: true }, "内容审核未通过"],
  [
    { message: "请求失败（HTTP 404）", status: 404 },
    "请求失败（HTTP 404）（任务已经提交，恢复后会自动接回，不用重新生成）",
  ],
  [{ message: "无法连接", code: "NETWORK" }, "无法连接（任务已经提交，恢复后会自动接回，不用重新生成）"],
  [
    { message: "下载失败", code: "DOWNLOAD_FAILED", status: 404 },
    "下载失败（任务已经提交，恢复后会自动接回，不用重新生成）",
  ],
])("a paid film that cannot be asked about any more leaves no empty node: %o", async (failure, told) => {
  const { canvas } = await startCanvas({
    video: () => ({ taskId: "t" }),
    task: () => Promise.reject(failure),
  });
  // The shortfall is reported as dealt with, which for an order not yet placed could give the node
  // back as it was. Here the task exists already, so the 402 must still leave an error on the
  // node.
  Object.assign(canvas.ui, { handleQuotaShortfall: async (error: any) => error.status === 402 });
  const node = canvas.addNode("video", { prompt: "风" })!;
  vi.useFakeTimers();
  const run = canvas.submitGeneration(node);
  // A failed question is not final at once. The 35 seconds of fake time have to cover the repeated
  // attempts, or `await run` would hang with nobody moving the clock.
  await vi.advanceTimersByTimeAsync(35_000);
  await run;
  vi.useRealTimers();
  expect(canvas.nodeById(node.id)).toMatchObject({ status: "error", error: told });
});

// The jumps are 14,400,000 ms forward and 28,800,000 ms back. A wait measured by the wall clock
// would run out at once in the first case, and in the second would take 8 hours too long.
test.each([4, -8])("a film and a speech arrive although the clock is set by %i hours", async (hours) => {
  let state = "running";
  const files = [{ mediaUrl: "kelvo-media://media/a.bin", name: "a.bin" }];
  const answer = () => ({ state, files: state === "running" ? [] : files });
  const { canvas } = await startCanvas({
    video: () => ({ taskId: "t" }),
    audio: () => ({ taskId: "s", pollUrl: "/s" }),
    task: answer,
    audioTask: answer,
  });
  const nodes = ["video", "audio"].map((type) => canvas.addNode(type, { prompt: "风", silent: true })!);
  vi.useFakeTimers();
  const runs = nodes.map((node) => canvas.submitGeneration(node));
  await vi.advanceTimersByTimeAsync(10_000);
  // Only the time of day is moved; no timer fires because of it. The tasks go on running for 16
  // seconds after the jump, so a run that gave up too early shows itself before the success comes.
  vi.setSystemTime(Date.now() + hours * 3_600_000);
  await vi.advanceTimersByTimeAsync(16_000);
  state = "succeeded";
  await vi.advanceTimersByTimeAsync(16_000);
  // The states are read before the runs are awaited. A run stuck in its wait then fails with a
  // readable status, instead of holding the test until its time limit.
  const shown = nodes.map(({ id }) => canvas.nodeById(id)!.status);
  vi.useRealTimers();
  expect(shown).toEqual(["ready", "ready"]);
  await Promise.all(runs);
});

test("a film whose link comes later than the word of its success is waited for", async () => {
  let asked = 0;
  const files = [{ mediaUrl: "kelvo-media://media/late.mp4", name: "late.mp4" }];
  const { canvas } = await startCanvas({
    video: () => ({ taskId: "t" }),
    // The counter rises with each question: the first two answers say succeeded with no file, the
    // third brings one. Success without a file must therefore not be taken for the end straight
    // away.
    task: () => ({ state: "succeeded", files: ++asked > 2 ? files : [] }),
  });
  const node = canvas.addNode("video", { prompt: "风" })!;
  vi.useFakeTimers();
  const run = canvas.submitGeneration(node);
  await vi.advanceTimersByTimeAsync(12_000);
  await run;
  vi.useRealTimers();
  expect(canvas.nodeById(node.id)).toMatchObject({ status: "ready", src: files[0].mediaUrl });
});

const unreached = { message: "下载失败", status: 502 };
// The columns are the type, the rest of the test's name, what the user edits before the second
// try, how many orders that makes, whose file is shown, and an error that stays with the first
// task for good.
test.each<[string, string, Partial<CanvasNode>, number, string, object?]>([
  ["video", "the same is not bought twice", {}, 1, "late"],
  ["video", "another wish is", { prompt: "雨" }, 2, "new"],
  ["audio", "the same is not bought twice", {}, 1, "late"],
  ["audio", "another wish is", { prompt: "雨" }, 2, "new"],
  ["audio", "what was finished without a file is", {}, 2, "new", { message: "空", code: "EMPTY_RESULT" }],
])("after a result (%s) that still comes was given up, %s", async (type, _, edit, bought, shown, lasting) => {
  const result = (name: string) => ({
    state: "succeeded",
    files: [{ mediaUrl: `kelvo-media://media/${name}.mp4`, name }],
  });
  let isLost = true;
  // The first order gets the key late, any further one new. Key and poll address are the same
  // string, so one `task` function can serve both the film and the speech.
  const submitted = () => {
    const taskId = sent.length > 1 ? "new" : "late";
    return { taskId, pollUrl: taskId };
  };
  // While `isLost` holds, every question fails. Later only a `lasting` error keeps the first task
  // from answering, which is the row where even an unchanged wish has to be bought anew.
  const task = (key: string) =>
    isLost || (lasting && key === "late") ? Promise.reject(lasting ?? unreached) : result(key);
  const { canvas, sent, toasts } = await startCanvas({
    video: submitted,
    audio: submitted,
    task,
    audioTask: task,
  });
  installNodeText(canvas);
  const { id } = canvas.addNode(type, { prompt: "风" })!;
  // The node is looked up at each call, since its object may have been replaced. The 60 seconds
  // let the run either finish or give up on its task.
  const submit = async () => {
    vi.useFakeTimers();
    const run = canvas.submitGeneration(canvas.nodeById(id)!);
    await vi.advanceTimersByTimeAsync(60_000);
    await run;
    vi.useRealTimers();
  };
  await submit();
  expect(canvas.nodeById(id)).toMatchObject({
    status: "error",
    error: expect.stringContaining("不用重新生成"),
  });

  canvas.nodeElement(id)!.addEventListener("click", canvas.controls.serve);
  // The button only clears the error and leaves the card empty. Nothing is ordered yet, so the
  // edit below is made before the next submission compares the wish with the earlier one.
  canvas.nodeElement(id)!.querySelector<HTMLElement>("[data-retry-node]")!.click();
  expect(canvas.nodeById(id)).toMatchObject({ status: "empty" });
  Object.assign(canvas.nodeById(id)!, edit);
  isLost = false;
  // The first film may have been the last that there was quota for.
  const { requireQuota } = canvas.ui;
  // Picking up a film that is already paid for must not depend on the quota. With the answer no,
  // the rows that expect one order pass only if the quota does not stand in the way.
  if (bought === 1) canvas.ui.requireQuota = async () => false;
  await submit();
  canvas.ui.requireQuota = requireQuota;
  expect(canvas.nodeById(id)).toMatchObject({ status: "ready", src: `kelvo-media://media/${shown}.mp4` });
  expect(sent).toHaveLength(bought);
  expect(toasts.some((toast) => toast.includes("不会重新生成"))).toBe(bought === 1);

  // Another take of the same is another film.
  await submit();
  // The late result has been delivered, so the same prompt now counts as a fresh order. Without
  // this the card could never make a second version.
  expect(sent).toHaveLength(bought + 1);
});

test("layers stand beside the picture, the lowest first", async () => {
  const [file] = picture("whole.png").files;
  const layer = (layerName: string, zIndex: number) => ({ ...file, layerName, zIndex });
  const { canvas, toasts } = await startCanvas({
    image: () => ({ ...picture(), files: [layer("底", 0), layer("人", 2), layer("树", 1)] }),
  });
  const node = canvas.addNode("image", { prompt: "拆开" })!;
  await canvas.submitGeneration(node);
  const titles = canvas.state.nodes.map(({ title, layerIndex }) => [title, layerIndex]);
  // The layers come with `zIndex` 0, 2, 1 and are laid out as 0, 1, 2. The lowest takes the card
  // that was submitted and has no `layerIndex`; the other two become nodes of their own.
  expect(titles).toEqual([
    ["底", undefined],
    ["树", 1],
    ["人", 2],
  ]);
  expect(toasts.at(-1)).toBe("已生成 GPT-Image 2.6 · Sunburst · 拆出 3 个图层");
});

test("a cover keeps its name when two are drawn of it", async () => {
  const files = ["a.png", "b.png"].flatMap((name) => picture(name).files);
  const { canvas } = await startCanvas({ image: () => ({ ...picture(), files }) });
  await canvas.submitGeneration(canvas.addNode("image", { title: "封面海报", prompt: "山", count: 2 })!);
  // The first picture fills the card and leaves its given title alone. The second needs a new
  // node, which is named after its file, so that the title does not appear twice.
  expect(canvas.state.nodes.map(({ title }) => title)).toEqual(["封面海报", "b.png"]);
});

test.each([
  [1024, 1024],
  [1080, 1920],
])("pictures of %i × %i from one order do not cover each other", async (width, height) => {
  const files = ["1", "2", "3", "4"].flatMap((name) => picture(name).files);
  const { canvas } = await startCanvas({ image: () => ({ ...picture(), files }) });
  canvas.probeMediaSize = async () => ({ width, height });
  await canvas.submitGeneration(canvas.addNode("image", { prompt: "山", count: 4 })!);
  const { nodes } = canvas.state;
  for (const node of nodes) {
    // The size is reported once more before the comparison, as happens when a picture is shown,
    // and must answer false. Boxes that grew only then could overlap although they were placed
    // with room between them.
    expect(canvas.setMediaNodeDisplaySize(node, width, height)).toBe(false);
    // A node overlaps itself, so a list with just that node means that no other one touches it.
    expect(nodes.filter((other) => overlaps(node, other))).toEqual([node]);
  }
  expect(nodes).toHaveLength(4);
});

test("undoing something else keeps every picture of a result that has arrived since", async () => {
  const reply = later<unknown>();
  const { canvas, sent } = await startCanvas({ image: () => reply.promise });
  const node = canvas.addNode("image", { prompt: "四张", count: 3 })!;
  const run = canvas.submitGeneration(node);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // The text card is added while the order is out, so its undo step was recorded before the
  // pictures existed. Undoing it must remove the text without going back to a canvas that lacks
  // them.
  canvas.addNode("text");
  const [first] = picture().files;
  reply.resolve({ ...picture(), files: ["1", "2", "3"].map((name) => ({ ...first, name })) });
  await run;
  // Positions and order are left out of the comparison: anything with a `src` counts as a picture,
  // the rest by its type.
  const shown = () => canvas.state.nodes.map(({ type, src }) => (src ? "picture" : type)).sort();
  const pictures = ["picture", "picture", "picture"];
  expect(shown()).toEqual([...pictures, "text"]);
  canvas.undo();
  expect(shown()).toEqual(pictures);
  canvas.redo();
  expect(shown()).toEqual([...pictures, "text"]);
  // They are paid for: neither the generation's own step nor that of its card takes them along.
  while (canvas.page.history.length > 0) canvas.undo();
  expect(shown()).toEqual(pictures);
  // Whoever deletes them means it.
  canvas.pushHistory();
  // The deletion is a step of its own, recorded with the pictures in place. Undo brings them back,
  // and redo may take them away again, because here the user did remove them.
  canvas.state.nodes = [];
  canvas.undo();
  expect(shown()).toEqual(pictures);
  canvas.redo();
  expect(shown()).toEqual([]);
});

test("an undo leaves a paid picture on its card as it came, and leads back from a second one to the first", async () => {
  let made = 0;
  const image = () => {
    made += 1;
    return picture(`${made}.png`);
  };
  const { canvas } = await startCanvas({ image });
  const { id } = canvas.addNode("image", { prompt: "山", x: 0, y: 0 })!;
  const card = () => canvas.nodeById(id)!;
  const generate = async () => {
    await canvas.submitGeneration(card());
    // Stands in for the moment when the loaded picture reports its size, which comes after the
    // result has landed and so is not part of any undo step.
    canvas.setMediaNodeDisplaySize(card(), 1080, 1920);
  };
  // The numbers belong together: 1080 / 1920 of a height of 350 is 196.875, rounded to 197, and
  // the node is 23 higher than that, as is the square one of 350 by 373 in a later test.
  const portrait = { width: 197, height: 373, mediaWidth: 1080 };
  await generate();
  // Before this generation the card was empty, so going back would lose a paid picture; it stays.
  // After the second one there is an earlier picture to return to, and the undo below does lead
  // back to it.
  canvas.undo();
  expect(card()).toMatchObject({
    status: "ready",
    src: "kelvo-media://media/1.png",
    title: "1.png",
    ...portrait,
  });
  await generate();
  expect(card().src).toBe("kelvo-media://media/2.png");
  canvas.undo();
  expect(card()).toMatchObject({ src: "kelvo-media://media/1.png", ...portrait });
});

// The first title is a plain word for the type and the second looks like the name of a file, so
// both give way to the new file's name. The third was chosen for this card and stays.
test.each([
  ["图片", "a.png"],
  ["昨天的.png", "a.png"],
  ["Clip01｜当面对账", "Clip01｜当面对账"],
])("a node called %s is called %s when its picture has come", async (title, expected) => {
  const { canvas } = await startCanvas({ image: () => picture() });
  const node = canvas.addNode("image", { prompt: "山", title })!;
  await canvas.submitGeneration(node);
  expect(canvas.nodeById(node.id)).toMatchObject({ status: "ready", title: expected });
});

test("an undo of something else leaves a picture that came meanwhile its shape, and its group's frame around it", async () => {
  const reply = later<unknown>();
  const { canvas, sent } = await startCanvas({ image: () => reply.promise });
  const [made, other] = [0, 400].map((x) => canvas.addNode("image", { prompt: "山", x, y: 0 })!);
  const group = canvas.addNode("group")!;
  made.parentId = group.id;
  // The frame is fitted before the picture has its size. Afterwards it has to be 350 plus the
  // padding on both sides, also after an undo to a step that still knew the old frame.
  canvas.syncGroupBounds(group);
  const run = canvas.submitGeneration(made);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // The step holds the other card at 400 and the first one without its picture. The undo must take
  // back the move to 900 and nothing of what arrived in between.
  canvas.pushHistory();
  other.x = 900;
  reply.resolve(picture());
  await run;
  canvas.setMediaNodeDisplaySize(canvas.nodeById(made.id)!, 1024, 1024);
  canvas.undo();
  expect(canvas.nodeById(other.id)!.x).toBe(400);
  expect(canvas.nodeById(made.id)).toMatchObject({ width: 350, height: 373, title: "a.png" });
  expect(canvas.nodeById(group.id)).toMatchObject({ width: 350 + 2 * GROUP_PADDING });
});

test("a node that works for another hands its picture over and steps back", async () => {
  const { canvas } = await startCanvas({ image: () => picture() });
  const target = canvas.addNode("image")!;
  // `derivedFor` sends the result to the target. The resumption follows the same link the other
  // way round, when an interrupted target looks for the node that works for it.
  const worker = canvas.addNode("image", { prompt: "全景", derivedFor: target.id })!;
  await canvas.submitGeneration(worker);
  expect(canvas.nodeById(target.id)).toMatchObject({ status: "ready", src: "kelvo-media://media/a.png" });
  expect(canvas.visibleNodes()).toEqual([canvas.nodeById(target.id)]);
});

test.each([true, false])(
  "a panorama that arrives is selected, unless the user is at work: %s",
  async (handsOn) => {
    const { canvas } = await startCanvas({ image: () => picture() });
    Object.assign(canvas, { handsOn: () => handsOn });
    const target = canvas.addNode("panorama")!;
    const worker = canvas.addNode("image", { prompt: "全景", derivedFor: target.id })!;
    // Added last, so that the selection rests on a card that has no part in the order. It tells a
    // selection that was left alone from one that was moved to the target.
    const other = canvas.addNode("image")!;
    await canvas.submitGeneration(worker);
    expect([...canvas.state.selected]).toEqual([handsOn ? other.id : target.id]);
  },
);

test("the reference's own sound goes to the film it was made for, in the project where that is", async () => {
  const merged = later<unknown>();
  const { canvas, disk, toasts } = await startCanvas();
  Object.assign(canvas.bridge!, { media: { muxRefAudio: () => merged.promise } });
  const reference = canvas.addNode("video", { src: "kelvo-media://media/ref.mp4" })!;
  const film = (src: string) => {
    const node = canvas.addNode("video", { src, modelId: "video-fast" })!;
    canvas.connectNodes(reference.id, node.id);
    return node;
  };
  const [kept, renewed] = [film("kelvo-media://media/a.mp4"), film("kelvo-media://media/b.mp4")];
  // Both merges start from the films as they are now. The second film is replaced while they run,
  // so its sound belongs to a file the card no longer shows and has to be dropped.
  const restoring = [inner(canvas).restoreReferenceAudio(kept), inner(canvas).restoreReferenceAudio(renewed)];
  renewed.src = "kelvo-media://media/newer.mp4";
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  merged.resolve({ ok: true, data: { mediaUrl: "kelvo-media://media/sound.mp4", seconds: 3 } });
  await Promise.all(restoring);
  // The project is no longer on screen, so the outcome is read from its saved document. The first
  // node is the reference and is left out; `renewed` keeps its newer file and gets no length from
  // the merge.
  const saved = disk.files.get("甲")!.doc.nodes.map(({ src, durationSec }: CanvasNode) => [src, durationSec]);
  expect(saved.slice(1)).toEqual([
    ["kelvo-media://media/sound.mp4", 3],
    ["kelvo-media://media/newer.mp4", undefined],
  ]);
  expect(toasts.filter((toast) => toast.startsWith("已贴回"))).toHaveLength(1);
});
