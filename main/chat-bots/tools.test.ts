/*
 * Drives the real sending tool against started bots, with a faked canvas and chat context, and
 * reads what went out through `control`. `rig` builds this anew for each test: a weixin chat with
 * `practice-user` and one film in the media folder. A test then binds WeChat, approves further
 * recipients if it needs them, calls `send` with the tool's arguments and looks at the sends in
 * their order. The canvas answers from `NODES`, which the tests share and one of them changes.
 */
import { symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { Fields } from "../../common/values";
import type { ToolContext } from "../base/tools/record";
import { startBots, summary } from "./bots.fixture";
import { createChannelTools } from "./tools";

/**
 * By node id. The slash in the table's title must not reach a file name, and `%2F` in `escape`
 * would climb out of the media folder if it were decoded and joined. `redrawn` gets its real path
 * in the test that needs it, as the folder is known only after `rig`.
 */
const NODES: Record<string, Fields> = {
  table: { type: "table", title: "分镜/表", columns: ["镜号"], rows: [["1"]] },
  empty: { type: "video", title: "镜头" },
  film: { type: "video", src: "kelvo-media://media/film.mp4" },
  coming: { type: "video", title: "海边", status: "generating" },
  live: {
    type: "video",
    src: "kelvo-media://media/film.mp4",
    liveOutputs: [{ name: "湖.jpg", mediaUrl: "kelvo-media://media/photo.jpg" }],
  },
  redrawn: { type: "image", src: "kelvo-media://media/photo.jpg", path: "OLD" },
  escape: { type: "image", src: "kelvo-media://media/..%2Fchannels.json" },
};

async function rig() {
  const bots = await startBots();
  const [tool] = createChannelTools({ outbox: bots.manager.outbox, places: bots.places });
  const markMediaSent = vi.fn();
  const context = {
    canvas: { call: async (_: string, { id }: Fields) => ({ ok: true, error: "", data: NODES[String(id)] }) },
    channelContext: {
      channel: "weixin",
      targetKey: "practice-user",
      contextToken: "practice-context-practice-user",
    },
    markMediaSent,
    // Stands for a node whose result the program delivers by itself when it is done; the tool then
    // just says so.
    sendsLater: (id: string) => id === "coming",
  } as unknown as ToolContext;
  // Four bytes, the size that the result below reports.
  writeFileSync(join(bots.mediaDir, "film.mp4"), "film");
  return { ...bots, markMediaSent, send: (args: Fields) => tool.run(args, context) };
}

test("sends nodes to the chat, and to somebody else with that person's own token", async () => {
  const { send, bindWeixin, approve, control, markMediaSent, mediaDir } = await rig();
  expect(await send({ node_id: "film" })).toMatchObject({ error: "个人微信未登录，请先扫码绑定" });
  await bindWeixin();
  await approve("weixin", "bert");
  expect(await send({ node_id: "film", caption: "给你" })).toEqual({
    ok: true,
    data: { channel: "weixin", kind: "video", fileName: "film.mp4", bytes: 4 },
  });
  expect(markMediaSent).toHaveBeenCalledWith(join(mediaDir, "film.mp4"));
  await send({ node_id: "table", target_key: "bert" });
  expect(control.botSent()).toMatchObject([
    { to: "practice-user", text: "给你" },
    { context: "practice-context-practice-user", file: { kind: "video", bytes: 4 } },
    { to: "bert", context: "practice-context-bert", file: { kind: "file", name: "分镜_表.csv" } },
  ]);
  // Its sender gets it when it is done, and nobody else does.
  expect(await send({ node_id: "coming" })).toMatchObject({ ok: true });
  // The promise of a later delivery holds for the tool's own chat. For bert the node is read like
  // another, and it has no `src` to send.
  expect(await send({ node_id: "coming", target_key: "bert" })).toMatchObject({ ok: false });
  // The caption, the film and the table: neither call for `coming` has sent a thing.
  expect(control.botSent()).toHaveLength(3);
  control.fail({ path: "/ilink/bot/sendmessage", status: 200, body: { ret: -2 } });
  expect((await send({ node_id: "film" })).error).toMatch(/拒绝了请求.*超过 24 小时/);
});

test("what a task sends while a message is being answered is known to the next one", async () => {
  const { send, bindWeixin, control, runTask, sent } = await rig();
  await bindWeixin();
  // Just the first run sends a film. The second message waits meanwhile, and its run must find
  // that film in its history, before the words of the first exchange.
  runTask.mockImplementationOnce(async () => {
    await send({ node_id: "film", workspace: "早安" });
    return summary();
  });
  for (const text of ["你好", "这条字再大一点"]) control.botSay({ channel: "weixin", text });
  await sent(3);
  expect(runTask.mock.calls[1][0].history).toMatchObject([
    { nodes: [{ id: "film" }], workspace: "早安" },
    { role: "user" },
    { role: "assistant" },
  ]);
});

test("a photo that moves is sent as the file that phones take, a redrawn picture as it is now", async () => {
  const { send, bindWeixin, control, mediaDir } = await rig();
  await bindWeixin();
  // Six bytes here against three in `old.jpg`: the size tells which of the two files was sent.
  writeFileSync(join(mediaDir, "photo.jpg"), "photo!");
  writeFileSync(join(mediaDir, "old.jpg"), "old");
  // `path` is outdated while `src` names the new picture, and `src` has to win.
  NODES.redrawn.path = join(mediaDir, "old.jpg");
  await send({ node_id: "live" });
  await send({ node_id: "redrawn" });
  expect(control.botSent()).toMatchObject([
    { file: { kind: "file", name: "湖.jpg", bytes: 6 } },
    { file: { kind: "image", bytes: 6 } },
  ]);
});

test("films that are sent in one step come one after the other, each below its own words", async () => {
  const { send, bindWeixin, control, mediaDir } = await rig();
  await bindWeixin();
  writeFileSync(join(mediaDir, "photo.jpg"), "photo");
  // Both calls start before either has sent, and to the same recipient, so without a queue their
  // words and files could mix.
  await Promise.all([
    send({ node_id: "film", caption: "这条是海边" }),
    send({ node_id: "redrawn", caption: "这张是封面" }),
  ]);
  expect(control.botSent()).toMatchObject([
    { text: "这条是海边" },
    { file: { kind: "video" } },
    { text: "这张是封面" },
    { file: { kind: "image" } },
  ]);
});

test("a film that is long on its way holds up nobody else's", async () => {
  const { send, bindWeixin, approve, control } = await rig();
  await bindWeixin();
  await approve("weixin", "bert");
  control.fail({ path: "/ilink/bot/getuploadurl", delay: 60_000 });
  const long = send({ node_id: "film" });
  // Waits until the first upload is really being held, or the second send might come first by mere
  // luck.
  await vi.waitFor(() => expect(control.delayed()).toBe(1));
  expect(await send({ node_id: "film", target_key: "bert" })).toMatchObject({ ok: true });
  control.clear();
  expect(await long).toMatchObject({ ok: true });
});

test("refuses what must not or cannot be sent", async () => {
  const { send, bindWeixin, control, root, userData } = await rig();
  await bindWeixin();
  for (const name of ["empty.txt", "huge.mp4"]) writeFileSync(join(root, name), "");
  for (const name of [".env", "../outside.txt"]) writeFileSync(join(root, name), "x");
  // Stretches the empty file to 101 MB without writing any content, just above the limit.
  truncateSync(join(root, "huge.mp4"), 101 * 1024 * 1024);
  // Lies in the workspace by its name and outside it by its target; the target decides.
  symlinkSync(join(root, "../outside.txt"), join(root, "link.txt"));
  const file = (name: string) => ({ file_path: join(root, name) });
  const cases: [Fields, string][] = [
    [{}, "请传入 node_id"],
    [{ node_id: "empty" }, "节点「镜头」尚未产出"],
    [{ node_id: "escape" }, "尚未产出"],
    [{ node_id: "film", channel: "qqbot" }, "仅支持文本"],
    [{ node_id: "film", target_key: "stranger" }, "不是已批准的接收人"],
    [{ file_path: join(userData, "channels.json") }, "出于安全策略"],
    [file("../outside.txt"), "出于安全策略"],
    [file("link.txt"), "出于安全策略"],
    [file(".env"), "出于安全策略"],
    [file("missing.txt"), "找不到本地文件"],
    [file("empty.txt"), "0 字节"],
    [file("huge.mp4"), "100MB 上限（当前 101.0 MB）"],
  ];
  for (const [args, error] of cases)
    expect(await send(args)).toEqual({ ok: false, error: expect.stringContaining(error) });
  expect(control.botSent()).toEqual([]);
  // A presentation.
  writeFileSync(join(root, "发布会.key"), "slides");
  // An ending that private keys use too is no reason to refuse a file.
  expect(await send(file("发布会.key"))).toMatchObject({ ok: true });
});
