import { once } from "node:events";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ConfirmRequest, GeneratedMedia } from "../../common/records/agent";
import { startBots, summary } from "./bots.fixture";

const PNG = Buffer.from("89504e470d0a1a0a0000000d49484452000000010000000108060000001f15c489", "hex");

test("no secret stands in the clear on the disk or reaches a page", async () => {
  const { manager, userData, bindWeixin, connectQq, approve, control, sent } = await startBots();
  await Promise.all([bindWeixin(), connectQq()]);
  await approve("weixin", "bert");
  control.botSay({ channel: "weixin", from: "stranger", text: "在吗" });
  control.botSay({ channel: "weixin", text: "你好" });
  await sent(1);
  const stored = readFileSync(join(userData, "channels.json"), "utf8");
  expect(stored.match(/enc:v1:/g)).toHaveLength(5);
  const secrets = /practice-weixin-token|practice-context|"practice"/;
  expect(stored).not.toMatch(secrets);
  expect(JSON.stringify(manager.snapshot())).not.toMatch(new RegExp(`${secrets.source}|enc:v1`));
  await manager.stop();
  expect(manager.hasActiveChannels()).toBe(false);
});

test("messages run one after the other, told apart by every digit, with their pictures and history", async () => {
  const { control, runTask, bindWeixin, sent, mediaDir } = await startBots();
  await bindWeixin();
  runTask.mockResolvedValueOnce(summary({ reply: "第一个", workspace: "海报" }));
  const image = PNG.toString("base64");
  for (const id of ["9007199254740992001", "9007199254740992001", "9007199254740992002"]) {
    control.botSay({
      channel: "weixin",
      id,
      text: "改成 ```{}``` 的样子",
      ...(id.endsWith("1") && { image }),
    });
  }
  expect((await sent(2)).map(({ text }) => text)).toEqual(["第一个", "好了"]);
  const [[first, { confirm }], [second]] = runTask.mock.calls;
  expect(runTask).toHaveBeenCalledTimes(2);
  expect(first).toMatchObject({ workspace: "微信对话", maxCredits: 10, attachments: [{ kind: "image" }] });
  expect(readFileSync(join(mediaDir, readdirSync(mediaDir)[0]))).toEqual(PNG);
  expect(second).toMatchObject({ workspace: "海报", history: [{ role: "user" }, { content: "第一个" }] });
  const asked = [
    ["generate_image", 1],
    ["generate_image", null],
    ["browser_publish_post", 0],
    ["submit_video_node", 3, { each: true }],
  ] as const;
  const answers = asked.map(([tool, credits, more]) =>
    confirm!({ tool, credits, ...more } as ConfirmRequest),
  );
  expect(await Promise.all(answers)).toEqual([true, false, false, false]);
});

test("what a run has made follows its reply: at most six files, none twice, a lost one not again", async () => {
  const { control, runTask, bindWeixin, sent, mediaDir } = await startBots();
  await bindWeixin();
  const paths = Array.from({ length: 9 }, (_, index) => join(mediaDir, `${index}.png`));
  for (const [index, path] of paths.entries()) writeFileSync(path, "x".repeat(index + 15));
  runTask.mockImplementationOnce(async (_, { markMediaSent }) => {
    markMediaSent!(paths[0]);
    const generatedMedia = [paths[1], ...paths].map((path) => ({ path }) as GeneratedMedia);
    return summary({ reply: "长".repeat(4000), generatedMedia });
  });
  control.fail({ path: "/ilink/bot/sendmessage", containing: "image_item", lose: "reply" });
  control.botSay({ channel: "weixin", text: "画" });
  control.botSay({ channel: "weixin", text: "/知识库 不存在的词" });
  const seen = (await sent(10)).map(
    ({ text, file }) => file?.bytes ?? (text!.length > 150 ? `${text!.length} 字` : text),
  );
  expect(seen).toEqual([
    ...["3800 字", "200 字", 16, expect.stringContaining("可能已经送达")],
    ...[17, 18, 19, 20, 21, expect.stringContaining("没有和「不存在的词」有关")],
  ]);
  expect(runTask).toHaveBeenCalledTimes(1);
});

test("whoever waits when the program ends is told so at its next start, once, and gets what has landed", async () => {
  const { control, runTask, bindWeixin, sent, mediaDir, nodes, restart } = await startBots();
  await bindWeixin();
  nodes.push({ id: "old", path: join(mediaDir, "old.png") });
  runTask.mockImplementationOnce(async (_, { signal }) => {
    for (const name of ["old", "new"]) writeFileSync(join(mediaDir, `${name}.png`), name.repeat(9));
    await once(signal!, "abort");
    return summary({ stopReason: "cancelled" });
  });
  for (const text of ["画一只猫", "再画一只狗"]) control.botSay({ channel: "weixin", text });
  await expect.poll(() => runTask.mock.calls.length).toBe(1);
  nodes.push({ id: "new", path: join(mediaDir, "new.png") });
  await restart();
  await sent(3);
  await restart();
  control.botSay({ channel: "weixin", text: "你好" });
  expect(await sent(4)).toMatchObject([
    { text: expect.stringMatching(/「画一只猫」没有做完。已经做好的随后发给你/) },
    { file: { bytes: 27 } },
    { text: expect.stringMatching(/「再画一只狗」没有做完。还没有开始/) },
    { text: "好了" },
  ]);
  expect(runTask).toHaveBeenCalledTimes(2);
});

test("while remote control is off a message starts nothing, and a notice reaches each recipient once", async () => {
  const { manager, control, runTask, bindWeixin, sent } = await startBots();
  await bindWeixin();
  manager.updateRemote({ enabled: false });
  control.botSay({ channel: "weixin", from: "stranger", text: "画" });
  control.botSay({ channel: "weixin", text: "画" });
  expect(await sent(1)).toMatchObject([
    { to: "practice-user", text: expect.stringContaining("远程控制没有开启") },
  ]);
  const channels = ["practice-user", "", "stranger"].map((targetKey) => ({
    channel: "weixin" as const,
    targetKey,
  }));
  const undelivered = await manager.outbox.notify({ channels, autoNotifyConnected: true }, "完成");
  expect(undelivered).toEqual([expect.stringContaining("「stranger」不是已批准的接收人")]);
  expect(control.botSent().slice(1)).toMatchObject([
    { text: "完成", context: "practice-context-practice-user" },
  ]);
  expect(runTask).not.toHaveBeenCalled();
});

test("in a QQ group the member is approved, and replies beyond the platform's count go as the bot's own", async () => {
  const { manager, control, runTask, connectQq, approve, sent } = await startBots();
  await connectQq();
  await approve("qqbot", "anna", "club");
  runTask.mockResolvedValueOnce(summary({ reply: "长".repeat(3800 * 5 + 1) }));
  control.botSay({ channel: "qqbot", from: "bert", group: "club", text: "画" });
  control.botSay({ channel: "qqbot", from: "anna", group: "club", text: "写 ```{}```", id: "m1" });
  const replies = (await sent(6)).map(({ to, context }) => `${to} ${context}`);
  expect(replies).toEqual([...Array(5).fill("group:club m1"), "group:club "]);
  expect(runTask).toHaveBeenCalledTimes(1);
  manager.remove("qqbot", "anna");
  expect(await manager.outbox.sendText({ channel: "qqbot" }, "完成")).toMatchObject({ code: "NO_TARGET" });
});

test("wrong credentials, an expired code and an expired session each say so", async () => {
  const { manager, control, bindWeixin } = await startBots();
  await expect(manager.verifyQq({ appId: "1", secret: "wrong" })).rejects.toThrow(
    "没有接受这个 AppID 和密钥",
  );
  await manager.saveQq({ appId: "1", secret: "wrong" });
  await manager.toggle("qqbot", true);
  await expect.poll(() => manager.snapshot().qqbot.runtime.state).toBe("error");

  control.fail({ path: "/ilink/bot/get_qrcode_status", status: 200, body: { status: "expired" }, times: 3 });
  await manager.login.start();
  await expect
    .poll(manager.login.state)
    .toMatchObject({ status: "failed", error: "二维码已过期，请重新获取" });

  await bindWeixin();
  control.fail({ path: "/ilink/bot/getupdates", status: 200, body: { errcode: -14 } });
  control.botSay({ channel: "weixin", text: "你好" });
  await expect
    .poll(() => manager.snapshot().weixin.runtime)
    .toMatchObject({
      state: "error",
      lastError: expect.stringContaining("过期"),
      pausedUntil: expect.stringMatching(/^20/),
    });
});

test("a sign-in asks for the phone's digits, and follows no address without https", async () => {
  const { manager, control } = await startBots();
  const path = "/ilink/bot/get_qrcode_status";
  control.fail({ path, status: 200, body: { status: "need_verifycode" } });
  const confirmed = {
    status: "confirmed",
    bot_token: "t",
    ilink_bot_id: "b",
    baseurl: "http://elsewhere.example",
  };
  control.fail({ path, status: 200, body: confirmed });
  await manager.login.start();
  await expect.poll(() => manager.login.state().status).toBe("need-code");
  manager.login.verify("1234");
  await expect.poll(() => manager.login.state().error).toBe("微信返回的服务地址无效");
  expect(manager.snapshot().weixin.token).toBe("");
});

test("a damaged file is told of, and kept", async () => {
  const { manager, userData } = await startBots('{"qqbot":');
  expect(manager.snapshot().problem).toContain("channels.json 已损坏");
  manager.updateRemote({ maxCredits: 3 });
  expect(manager.snapshot().problem).toBe("");
  expect(readFileSync(join(userData, "channels.damaged.json"), "utf8")).toBe('{"qqbot":');
});
