/*
 * Drives the chat bot manager from outside: messages come in from Weixin and QQ through the
 * fixture's control object, a mocked runTask stands for the agent, and the assertions look at what
 * the bots sent back. A test usually binds or connects a channel, scripts the next run with a
 * one-time mock, lets somebody write, and then awaits sent(n). That count runs over the whole
 * test, so sent(2) includes the message that an earlier sent(1) waited for. The whileBusy mock
 * marks the moments at which the manager waits; tests use it to let a file appear, to count
 * attempts, or to hold the manager with a promise that does not settle. Runs that are cut short
 * are staged with restart, whose callback changes the world while the program is off.
 */
import { once } from "node:events";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ConfirmRequest, GeneratedMedia, ToolCallRecord } from "../../common/records/agent";
import { startBots, summary } from "./bots.fixture";

/** Until the test ends, or lets all of them through again, these requests find nobody to connect to. */
function cutOff(isMeant: (url: string) => boolean, code = "ENOTFOUND") {
  // The real fetch is taken before the stub replaces it. If the stub looked up fetch by its global
  // name, every request let through would call the stub again without end.
  const send = fetch;
  // The rejection has the shape of a connection failure in Node's fetch: a TypeError whose cause
  // carries the code. The code is a parameter so that a test can stage other kinds of failure.
  vi.stubGlobal("fetch", (url: string, init: RequestInit) =>
    isMeant(url) ? Promise.reject(new TypeError("fetch failed", { cause: { code } })) : send(url, init),
  );
  // Stubbed globals outlive a test unless they are undone, so a later test would find its requests
  // cut off as well. Tests that restore the network earlier do so with the same call, and running
  // it twice does no harm.
  onTestFinished(() => void vi.unstubAllGlobals());
}

const PNG = Buffer.from("89504e470d0a1a0a0000000d49484452000000010000000108060000001f15c489", "hex");

test("no secret stands in the clear on the disk or reaches a page", async () => {
  const { manager, userData, bindWeixin, connectQq, approve, control, sent } = await startBots();
  await Promise.all([bindWeixin(), connectQq()]);
  await approve("weixin", "bert");
  control.botSay({ channel: "weixin", from: "stranger", text: "在吗" });
  control.botSay({ channel: "weixin", text: "你好" });
  await sent(1);
  const stored = readFileSync(join(userData, "channels.json"), "utf8");
  // The exact count also fails when one more secret is stored without encryption or one
  // disappears; match returns null when there is none, which fails too.
  expect(stored.match(/enc:v1:/g)).toHaveLength(5);
  // The last alternative has its quotes so that only a whole JSON string counts. Without them the
  // harmless recipient key practice-user would match.
  const secrets = /practice-weixin-token|practice-context|"practice"/;
  expect(stored).not.toMatch(secrets);
  // A page may not even see the encrypted form, so the pattern for the plain secrets is extended
  // by the prefix that the file is allowed to contain.
  expect(JSON.stringify(manager.snapshot())).not.toMatch(new RegExp(`${secrets.source}|enc:v1`));
  await manager.stop();
  expect(manager.hasActiveChannels()).toBe(false);
});

test("messages run one after the other, told apart by every digit, with their pictures and history", async () => {
  const { control, runTask, bindWeixin, sent, mediaDir } = await startBots();
  await bindWeixin();
  runTask.mockResolvedValueOnce(summary({ reply: "第一个", workspace: "海报" }));
  const image = PNG.toString("base64");
  // The first two ids are equal and the third differs only in its last digit. As JavaScript
  // numbers all three would be rounded to one value, so the ids have to stay strings. Three
  // messages must thus give two runs: the repeated one is dropped, the near neighbour is not.
  for (const id of ["9007199254740992001", "9007199254740992001", "9007199254740992002"]) {
    control.botSay({
      channel: "weixin",
      id,
      text: "改成 ```{}``` 的样子",
      ...(id.endsWith("1") && { image }),
    });
  }
  // Only the first run has a scripted summary; the second falls back to the mock's standing
  // answer, 好了.
  expect((await sent(2)).map(({ text }) => text)).toEqual(["第一个", "好了"]);
  // Each recorded call is a pair of the request and the options. The options hold the confirm
  // callback, which is called further down although the run is over.
  const [[first, { confirm, extraSystemRules }], [second]] = runTask.mock.calls;
  expect(runTask).toHaveBeenCalledTimes(2);
  const attachments = [{ kind: "image", id: expect.stringMatching(/^file-/) }];
  expect(first).toMatchObject({ workspace: "微信对话", maxCredits: 10, attachments });
  // Else a film would be found too dear when a part of it is paid.
  expect(extraSystemRules).toContain("最多花 10 点");
  expect(readFileSync(join(mediaDir, readdirSync(mediaDir)[0]))).toEqual(PNG);
  // The second message names no project. It goes to 海报 because the first run ended there, and it
  // already has the first exchange as history, which would be missing if the two ran side by side.
  expect(second).toMatchObject({ workspace: "海报", history: [{ role: "user" }, { content: "第一个" }] });
  // With a limit of 10 credits only the first request passes. An unknown price (null) is refused,
  // publishing is refused even at 0 credits, and the price of 3 is refused although it is below
  // the limit, here with each set.
  const asked = [
    ["generate_image", 1],
    ["generate_image", null],
    ["browser_publish_post", 0],
    ["submit_video_node", 3, { each: true }],
  ] as const;
  const answers = asked.map(([tool, credits, more]) =>
    confirm!({ id: "call-1-1", tool, credits, ...more } as ConfirmRequest),
  );
  // A refusal need not be the value false; it may be an object with a reason. Comparing with true
  // reduces both forms to a boolean.
  expect((await Promise.all(answers)).map((answer) => answer === true)).toEqual([true, false, false, false]);
});

test("photos that come one by one are numbered on, and known after a day of talk", async () => {
  const { control, runTask, bindWeixin, sent } = await startBots();
  await bindWeixin();
  const image = PNG.toString("base64");
  // Two pictures, fourteen thanks and one order make 17 messages, hence sent(17) below. By the
  // last one, 16 exchanges lie behind it, and 用第二张 can only be understood if both pictures are
  // still in the history under their numbers.
  for (const more of [{ image }, { image }, ...Array(14).fill({ text: "谢谢" }), { text: "用第二张做海报" }])
    control.botSay({ channel: "weixin", ...more });
  await sent(17);
  const { history } = runTask.mock.calls.at(-1)![0];
  // Most entries have no attachments; the empty array makes flatMap drop them, so that only the
  // titles remain, in order.
  const titles = history!.flatMap(({ attachments }) => attachments?.map(({ title }) => title) ?? []);
  expect(titles).toEqual(["图片1", "图片2"]);
});

test("what is written while a run works is heard before anything else is bought, by all of that step, and once", async () => {
  const { control, runTask, bindWeixin, sent } = await startBots();
  await bindWeixin();
  const answers: unknown[] = [];
  // The scripted run acts as the agent would: it asks for leave before each purchase, while new
  // messages come in from outside.
  runTask.mockImplementationOnce(async (_, { confirm, hearNews }) => {
    // push returns the new length, which is never 0 here. The polling below relies on that: the
    // part after && is always reached and reads the answer just added.
    const ask = async (id: string) =>
      answers.push(await confirm!({ id, tool: "generate_image", credits: 1 } as ConfirmRequest));
    await ask("call-1-1");
    // A voice message, which the program cannot hear, calls nothing off.
    for (const text of ["", "等一下先别做了"]) control.botSay({ channel: "weixin", text });
    // The message takes a moment to arrive, so the same call id is asked again until it is
    // refused. Each attempt adds an answer, and their number is not fixed; this is why the
    // assertion looks only at the last five.
    await expect.poll(async () => (await ask("call-2-1")) && answers.at(-1)).not.toBe(true);
    // The number in the middle of the id is the step. The news that stopped call-2-1 must also
    // stop call-2-2, since the agent chose both before it could read the message.
    await ask("call-2-2");
    // One that was ordered in the same step still waits for a free place.
    answers.push(hearNews!("call-2-3"), hearNews!("call-3-1"));
    // By the third step the news has been handed over, so hearNews gives an empty string for it
    // and confirm gives true. News that was reported again would block the run for good.
    await ask("call-3-1");
    return summary();
  });
  control.botSay({ channel: "weixin", text: "拍一条视频" });
  await sent(3);
  // The refusal quotes what was written, and quotes only the message with text; the empty one
  // leaves no trace in the reason.
  const no = { approve: false, reason: "你刚才又发来「等一下先别做了」" };
  expect(answers.slice(-5)).toMatchObject([no, no, no.reason, "", true]);
});

test("what a run has really done stands behind its reply; that it did nothing, only where work was asked for", async () => {
  const { bindWeixin, approve, runTask, control, sent } = await startBots();
  await bindWeixin();
  await approve("weixin", "anna");
  const nothing = "没有新增或修改内容";
  // Each row holds the message, the agent's reply, the record of what was done, and what must be
  // appended to the reply. In the first row the record says that nothing changed, yet nothing is
  // appended, because thanks asked for no work.
  const turns = [
    ["谢谢", "不客气！", nothing, ""],
    ["帮我画一只猫", "好的，马上画。", nothing, `\n（${nothing}）`],
    ["再画一只", "画好了。", "「生成图片」没有成功", "\n（「生成图片」没有成功）"],
  ];
  for (const [text, reply, record, behind] of turns) {
    // inVain decides whether the record is shown to the person. The record itself is given in all
    // three cases.
    runTask.mockResolvedValueOnce(summary({ reply, record, inVain: behind !== "" }));
    control.botSay({ channel: "weixin", from: "anna", text });
  }
  const answers = await sent(turns.length);
  expect(answers.map(({ text }) => text)).toEqual(turns.map(([, reply, , behind]) => reply + behind));
  // The history keeps the reply and its record apart: the third run sees the second reply without
  // the bracketed addition that the person read.
  expect(runTask.mock.calls[2][0].history?.at(-1)).toMatchObject({
    content: "好的，马上画。",
    record: nothing,
  });
});

test("what a run has made follows its reply: six files, none twice, a lost one not again, then how many wait", async () => {
  const { control, runTask, bindWeixin, sent, mediaDir } = await startBots();
  await bindWeixin();
  const paths = Array.from({ length: 9 }, (_, index) => join(mediaDir, `${index}.png`));
  // Every file gets its own size, 15 bytes for index 0 up to 23 for index 8, so the byte counts
  // below tell which file was sent and in what order.
  for (const [index, path] of paths.entries()) writeFileSync(path, "x".repeat(index + 15));
  // Index 0 counts as sent already, and index 1 is listed twice. Of ten entries eight files
  // remain, indexes 1 to 8. Six go out with 16 to 21 bytes, and two are left over, indexes 7 and
  // 8.
  runTask.mockImplementationOnce(async (_, { markMediaSent }) => {
    markMediaSent!(paths[0]);
    const generatedMedia = [paths[1], ...paths].map(
      (path) => ({ path, title: "小猫", nodeId: `cat-${basename(path, ".png")}` }) as GeneratedMedia,
    );
    return summary({ reply: "长".repeat(4000), generatedMedia });
  });
  // The picture reaches the platform but the answer to it is lost. Sending it again could deliver
  // it twice, so the person gets a note that it may have arrived, and the next file follows.
  control.fail({ path: "/ilink/bot/sendmessage", containing: "image_item", lose: "reply" });
  control.botSay({ channel: "weixin", text: "画" });
  control.botSay({ channel: "weixin", text: "/知识库 不存在的词" });
  // The 4000 characters are split into 3800 and 200. With the file of 16 bytes, the note, five
  // more files, the remark about the rest and the answer to /知识库, that makes eleven messages. Long
  // texts are replaced by their length to keep the comparison readable.
  const seen = (await sent(11)).map(
    ({ text, file }) => file?.bytes ?? (text!.length > 150 ? `${text!.length} 字` : text),
  );
  expect(seen).toEqual([
    ...["3800 字", "200 字", 16, expect.stringContaining("可能已经送达")],
    ...[17, 18, 19, 20, 21, "一次最多发 6 个文件，另外 2 个在项目「微信对话」里。"],
    expect.stringContaining("没有和「不存在的词」有关"),
  ]);
  expect(runTask).toHaveBeenCalledTimes(1);
  control.botSay({ channel: "weixin", text: "没发的也发给我" });
  await sent(12);
  // The files held back are named with their canvas nodes in the history. Without that the next
  // run could not know what 没发的 refers to.
  expect(runTask.mock.calls[1][0].history?.at(-1)?.content).toMatch(
    /长\n（还没有发给对方：「小猫」（画布节点 cat-7）、「小猫」（画布节点 cat-8））$/,
  );
});

test("a speech that a run has ordered follows when it is done", async () => {
  const { control, runTask, bindWeixin, sent, make, mediaDir, whileBusy } = await startBots();
  await bindWeixin();
  runTask.mockImplementationOnce(async ({ runId }, { markMediaSent }) => {
    // Those of an earlier run, and what the agent has sent itself, do not come again.
    for (const name of ["old", "told"]) make(runId!, name);
    markMediaSent!(join(mediaDir, "told.png"));
    // The speech comes into being only when the manager first waits after the run, so it cannot
    // have been picked up together with the reply.
    whileBusy.mockImplementationOnce(() => make(runId!, "speech"));
    const toolCalls = ["old", "told", "speech"].map((node_id) => ({
      ok: true,
      tool: "generate_audio",
      node_id,
      isEarlier: node_id === "old",
    })) as ToolCallRecord[];
    return summary({ reply: "正在配音", workspace: "海报", toolCalls });
  });
  control.botSay({ channel: "weixin", text: "给这句话配音：早上好" });
  // The size tells which file came: 54 bytes are nine for each letter of speech. The file old
  // would have 27 and told 36.
  expect(await sent(2)).toMatchObject([{ text: "正在配音" }, { file: { bytes: 54 } }]);
  // By this a task that was set on the desktop can tell them, too.
  const [[, { extraSystemRules, channelContext }]] = runTask.mock.calls;
  expect(extraSystemRules).toContain(`["weixin:${channelContext!.targetKey}"]`);
});

/**
 * Each film names itself in from, whereas a record for joining or editing names the films it was
 * made of there. The tests below depend on that link to tell clips from finished work.
 */
const filmed = (...ids: string[]) =>
  ids.map((node_id) => ({ ok: true, tool: "submit_video_node", node_id, from: [node_id] }) as ToolCallRecord);

test("each film of a run follows, also when it is done later; of joined ones only what came of them", async () => {
  const { control, runTask, bindWeixin, sent, settled, make, land, whileBusy, mediaDir } = await startBots();
  await bindWeixin();
  // Five results are in play: one and two go into joined, first only lends a frame to cover, and
  // film is still being generated. No file is written for cover, so it cannot be sent.
  runTask.mockImplementationOnce(async ({ runId }) => {
    for (const name of ["one", "two", "first"]) make(runId!, name);
    make(runId!, "film", true, "海报", "generating");
    writeFileSync(join(mediaDir, "joined.mp4"), "joined");
    // Longer than a speech may take.
    for (let look = 0; look < 200; look += 1) whileBusy.mockImplementationOnce(() => undefined);
    // One-time mocks are used up in order, so the film lands only at the 201st wait. A manager
    // that gave up as early as it may for a speech would never send it.
    whileBusy.mockImplementationOnce(() => land("film"));
    const joining = { ok: true, tool: "video_stitch_clips", node_id: "joined", from: ["one", "two"] };
    const cover = { ok: true, tool: "video_extract_frame", node_id: "cover", from: ["first"] };
    return summary({
      reply: "还在生成",
      workspace: "海报",
      toolCalls: [
        ...filmed("one", "two", "first", "film"),
        joining as ToolCallRecord,
        cover as ToolCallRecord,
      ],
      generatedMedia: [
        { nodeId: "joined", path: join(mediaDir, "joined.mp4") },
        { nodeId: "cover", path: join(mediaDir, "cover.png") },
      ] as GeneratedMedia[],
    });
  });
  control.botSay({ channel: "weixin", text: "拍两条视频" });
  const bytes = (await sent(4)).map(({ text, file }) => text ?? file?.bytes);
  // After the reply come joined (6 bytes), first (9 × 5 = 45) and film (9 × 4 = 36). The clips one
  // and two are missing because joined contains them; first is sent because a frame taken from a
  // film does not replace it.
  expect(bytes).toEqual(["还在生成", 6, 45, 36]);
  await settled();
  control.botSay({ channel: "weixin", text: "再亮一点" });
  await sent(5);
  // The film that was sent late is entered in the history with its node and its project, so that
  // 再亮一点 has something to refer to.
  expect(runTask.mock.calls[1][0].history?.at(-1)).toMatchObject({
    nodes: [{ id: "film" }],
    workspace: "海报",
  });
});

// The columns are the title, the pictures written to disk, the names on the canvas, and the sizes
// expected after the reply. The deletion of draft is recorded in every row; what differs is
// whether it is on the canvas again and whether anything else came in its place.
test.each([
  ["was deleted for a better one does not come along", ["draft", "cut"], "cut", [27]],
  ["was deleted and then brought back does", ["draft", "cut"], "draft cut", [45, 27]],
  ["was only not to stay on the canvas does", ["draft"], "", [45]],
  ["was deleted for a film does not, and no film that was deleted is awaited", ["draft"], "film", [36]],
])("a picture that %s", async (_, drawn, onCanvas, bytes) => {
  const { control, runTask, bindWeixin, sent, settled, make, mediaDir } = await startBots();
  await bindWeixin();
  runTask.mockImplementationOnce(async ({ runId }) => {
    // Splitting an empty string gives one empty name, which the filter removes; otherwise the row
    // with an empty canvas would make a nameless file.
    for (const name of onCanvas.split(" ").filter(Boolean)) make(runId!, name);
    for (const name of drawn) writeFileSync(join(mediaDir, `${name}.png`), name.repeat(9));
    const deletedIds = ["draft", "blurred"];
    return summary({
      reply: "画好了",
      workspace: "海报",
      toolCalls: [
        ...(onCanvas === "film" ? filmed("blurred", "film") : []),
        { ok: true, tool: "canvas_graph_op", node_id: null, deletedIds } as ToolCallRecord,
      ],
      generatedMedia: drawn.map(
        (nodeId) => ({ nodeId, path: join(mediaDir, `${nodeId}.png`) }) as GeneratedMedia,
      ),
    });
  });
  control.botSay({ channel: "weixin", text: "画一张易拉宝" });
  await sent(1 + bytes.length);
  await settled();
  // The whole list is compared only after everything has settled, so that a file sent too much, or
  // too late, fails the test as well.
  expect(control.botSent().map(({ text, file }) => text ?? file?.bytes)).toEqual(["画好了", ...bytes]);
});

// The joined film of 12 bytes must appear in neither row. In the first, the cover (9) and both
// clips (27 each) are sent; in the second, the 18 bytes of marked stand for the clips, since
// marked was edited from the film that held them.
test.each([
  ["its clips come in its place", [], [9, 27, 27]],
  ["only what was edited from it comes", ["marked"], [9, 18]],
])("of a film that was joined and deleted again %s", async (_, edited, bytes) => {
  const { control, runTask, bindWeixin, sent, settled, make, mediaDir } = await startBots();
  await bindWeixin();
  runTask.mockImplementationOnce(async ({ runId }) => {
    for (const name of ["one", "two", ...edited]) make(runId!, name);
    const files = {
      cover: "cover.png",
      joined: "joined.mp4",
      ...(edited.length > 0 && { marked: "marked.mp4" }),
    };
    const sizes: Record<string, number> = { cover: 9, joined: 12, marked: 18 };
    for (const [name, file] of Object.entries(files))
      writeFileSync(join(mediaDir, file), "x".repeat(sizes[name]!));
    // The edit is in the tool calls of both rows, but in the first neither a file nor a canvas
    // entry exists for marked. A record alone must therefore not push the clips aside.
    return summary({
      reply: "好了",
      workspace: "海报",
      toolCalls: [
        ...filmed("one", "two"),
        { ok: true, tool: "video_stitch_clips", node_id: "joined", from: ["one", "two"] } as ToolCallRecord,
        { ok: true, tool: "video_edit_local", node_id: "marked", from: ["joined"] } as ToolCallRecord,
        { ok: true, tool: "canvas_graph_op", node_id: null, deletedIds: ["joined"] } as ToolCallRecord,
      ],
      generatedMedia: Object.entries(files).map(
        ([nodeId, file]) => ({ nodeId, path: join(mediaDir, file) }) as GeneratedMedia,
      ),
    });
  });
  control.botSay({ channel: "weixin", text: "拍两段，再做张封面" });
  await sent(1 + bytes.length);
  await settled();
  expect(control.botSent().map(({ text, file }) => text ?? file?.bytes)).toEqual(["好了", ...bytes]);
});

test("the next message is answered while a speech is still being made", async () => {
  const { control, runTask, bindWeixin, sent, settled, make, whileBusy } = await startBots();
  await bindWeixin();
  // A do-nothing function at first, because the real one is set only inside the run. The test may
  // call it once the reply has arrived, since the run has ended by then.
  let finish = () => {};
  runTask.mockImplementationOnce(async ({ runId }) => {
    const made = new Promise<void>((resolve) => (finish = resolve));
    // The first wait lasts until finish is called, and the speech is made only then. If the queue
    // waited for the speech, 你好 would never be answered and sent(2) would time out.
    whileBusy.mockImplementationOnce(() => made.then(() => make(runId!, "speech")));
    const toolCalls = [{ ok: true, tool: "generate_audio", node_id: "speech" }] as ToolCallRecord[];
    return summary({ reply: "正在配音", workspace: "海报", toolCalls });
  });
  for (const text of ["给这句话配音：早上好", "你好"]) control.botSay({ channel: "weixin", text });
  expect(await sent(2)).toMatchObject([{ text: "正在配音" }, { text: "好了" }]);
  finish();
  expect((await sent(3))[2]).toMatchObject({ file: { bytes: 54 } });
  await settled();
});

test("whoever waits when the program ends is told so once, and gets what the order has made and nothing else", async () => {
  const { control, runTask, bindWeixin, sent, make, restart } = await startBots();
  await bindWeixin();
  runTask.mockImplementationOnce(async ({ runId }, { signal }) => {
    make(runId!, "cat");
    // The user works on the same canvas.
    make("run-own", "private");
    make(runId!, "replaced", false);
    // The run ends only when the manager aborts it, as it must when the program stops. What was
    // made before that belongs to an order that is cut off.
    await once(signal!, "abort");
    return summary({ stopReason: "cancelled" });
  });
  for (const text of ["画一只猫", "再画一只狗"]) control.botSay({ channel: "weixin", text });
  // The stop has to hit the first order while it runs and the second while it waits; stopping
  // earlier would leave both unbegun.
  await expect.poll(() => runTask.mock.calls.length).toBe(1);
  const runId = runTask.mock.calls[0][0].runId!;
  // The callback adds another picture under the same run id while the program is off. It must be
  // found by that id at the next start and sent along with cat.
  await restart(() => make(runId, "kitten"));
  await sent(4);
  // A second restart without any change: the greeting has to be the fifth message, so neither
  // notices nor files may be repeated in between.
  await restart();
  control.botSay({ channel: "weixin", text: "你好" });
  // 27 bytes are cat and 54 are kitten. Neither private, made under another run id, nor replaced,
  // made with false as third argument, may appear.
  expect(await sent(5)).toMatchObject([
    { text: expect.stringMatching(/「画一只猫」没有做完。已经做好的随后发给你/) },
    { file: { bytes: 27 } },
    { file: { bytes: 54 } },
    { text: expect.stringMatching(/「再画一只狗」没有做完。还没有开始/) },
    { text: "好了" },
  ]);
  // One run for the cat and one for the greeting. An interrupted order is reported but not started
  // again, as that could be paid for twice.
  expect(runTask).toHaveBeenCalledTimes(2);
});

test("a film that is still being made when the program ends, and ends again, is sent once it is there", async () => {
  const { control, runTask, bindWeixin, sent, settled, make, land, restart, whileBusy } = await startBots();
  await bindWeixin();
  runTask.mockImplementationOnce(async ({ runId }, { signal }) => {
    make(runId!, "cat");
    make(runId!, "film", true, "海报", "generating");
    await once(signal!, "abort");
    return summary({ stopReason: "cancelled" });
  });
  control.botSay({ channel: "weixin", text: "拍一条视频" });
  await expect.poll(() => runTask.mock.calls.length).toBe(1);
  // Resolves when the restarted manager begins to wait for the film. The promise given back never
  // settles, so that wait is still open when the program ends a second time.
  const looked = new Promise<void>((resolve) => {
    whileBusy.mockImplementationOnce(() => {
      resolve();
      return new Promise(() => {});
    });
  });
  await restart();
  await looked;
  whileBusy.mockImplementationOnce(() => land("film"));
  await restart();
  const [first, cat, again, film] = await sent(4);
  // The first notice speaks of finished and of unfinished work. The second mentions only the film,
  // because cat has been delivered in the meantime.
  expect(first.text).toMatch(/已经做好的随后发给你；还在生成的做好后发给你，不要重复下单/);
  expect(again.text).toMatch(/没有做完。还在生成的做好后发给你/);
  expect([cat.file?.bytes, film.file?.bytes]).toEqual([27, 36]);
  await settled();
});

test.each([false, true])(
  "a film comes from the project in which it lies, wherever the conversation has gone; over a restart: %s",
  async (restarts) => {
    const { manager, control, runTask, bindWeixin, sent, settled, make, land, restart, whileBusy } =
      await startBots();
    await bindWeixin();
    const promised: unknown[] = [];
    runTask
      .mockImplementationOnce(async ({ runId }) => {
        make(runId!, "film", true, "海报", "generating");
        return summary({ reply: "还在生成", workspace: "早安", toolCalls: filmed("film") });
      })
      .mockImplementationOnce(async (_, { sendsLater }) => {
        // The run can ask whether a node will be sent later. That holds for film, promised by the
        // run before it, and not for an unknown id.
        promised.push(...["film", "other"].map((id) => sendsLater!(id)));
        return summary({ workspace: "早安" });
      });
    let landed = () => {};
    // Every wait stays open until landed is called, and landed belongs to the latest one. This
    // keeps the film from being sent before the project has moved.
    whileBusy.mockImplementation(() => new Promise<void>((resolve) => (landed = resolve)));
    for (const text of ["拍一条视频，再写一段早安", "做好了发给我"])
      control.botSay({ channel: "weixin", text });
    await sent(2);
    expect(promised).toEqual([true, false]);
    // An answer that is not noted as sent is sent again after a restart.
    await settled(1);
    manager.projectMoved("海报", "海报 2");
    if (restarts) await restart(() => land("film", "海报 2"));
    else land("film");
    landed();
    // The restart adds one message of its own ahead of the film, hence four instead of three.
    expect((await sent(restarts ? 4 : 3)).at(-1)).toMatchObject({ file: { bytes: 36 } });
    await settled();
  },
);

test("what was sent before the program ended does not come again with the film that follows it", async () => {
  const { control, runTask, bindWeixin, sent, settled, make, land, restart, whileBusy, mediaDir } =
    await startBots();
  await bindWeixin();
  runTask.mockImplementationOnce(async ({ runId }) => {
    for (const name of ["cat", "first"]) make(runId!, name);
    make(runId!, "film", true, "海报", "generating");
    const cat = { path: join(mediaDir, "cat.png") } as GeneratedMedia;
    const toolCalls = filmed("first", "film");
    return summary({ reply: "还在生成", workspace: "海报", generatedMedia: [cat], toolCalls });
  });
  whileBusy.mockReturnValueOnce(new Promise(() => undefined));
  control.botSay({ channel: "weixin", text: "画一只猫，再让它动起来" });
  // At the first wait the reply, cat and first are out and only the film is missing. Exactly here
  // the program is stopped.
  await expect.poll(() => whileBusy.mock.calls.length).toBe(1);
  await restart(() => land("film"));
  await settled();
  // Five messages are two texts and three files. Had the restart lost track of what was delivered,
  // 27 or 45 would appear twice.
  expect((await sent(5)).flatMap(({ file }) => file?.bytes ?? [])).toEqual([27, 45, 36]);
});

test("what was said and what was written while the program was off outlast its end, in private and in a group", async () => {
  const { control, runTask, connectQq, approve, sent, settled, restart } = await startBots();
  await connectQq();
  await approve("qqbot", "anna");
  await approve("qqbot", "bert", "club");
  control.botSay({ channel: "qqbot", from: "anna", text: "我叫小李" });
  await sent(1);
  await settled();
  await restart(() => {
    control.botDrop();
    control.botSay({ channel: "qqbot", from: "anna", text: "我叫什么？" });
    control.botSay({ channel: "qqbot", from: "bert", group: "club", text: "在吗" });
  });
  await sent(3);
  await settled();
  await restart();
  control.botSay({ channel: "qqbot", from: "bert", group: "club", text: "又来了" });
  // The two conversations run independently of each other, so the order between them is not fixed;
  // sorting leaves only the number of answers to each address to be checked.
  expect((await sent(4)).map(({ to }) => to).sort()).toEqual([
    "c2c:anna",
    "c2c:anna",
    "group:club",
    "group:club",
  ]);
  // The call is looked up by its message for the same reason. toMatchObject also compares the
  // length of an array, so nothing from the group may have slipped into the private history.
  const { history } = runTask.mock.calls.find(([{ message }]) => message === "我叫什么？")![0];
  expect(history).toMatchObject([{ content: "我叫小李" }, { content: "好了" }]);
});

test("after its project was renamed, a conversation looks for nothing under the old name", async () => {
  const { manager, control, runTask, bindWeixin, sent, settled } = await startBots();
  await bindWeixin();
  control.botSay({ channel: "weixin", text: "画一只猫" });
  await sent(1);
  await settled();
  manager.projectMoved("微信对话", "猫");
  control.botSay({ channel: "weixin", text: "再亮一点" });
  await sent(2);
  const { workspace, history } = runTask.mock.calls[1][0];
  // The rename has to reach two places: the project of the next run and the one noted in the
  // earlier history entry.
  expect([workspace, history?.at(-1)?.workspace]).toEqual(["猫", "猫"]);
});

test("a message waits while somebody else works on its project, and nothing of it counts as begun", async () => {
  const { control, runTask, bindWeixin, sent, whileBusy, userData } = await startBots();
  await bindWeixin();
  const busy = { ok: false, stopReason: "busy", error: "上一条指令还在执行" } as const;
  // An order counts as begun once it has a runId in the file. At a restart that decides whether it
  // is reported as interrupted or as not started.
  const begun = () => "runId" in JSON.parse(readFileSync(join(userData, "channel-orders.json"), "utf8"))[0];
  const noted: boolean[] = [];
  whileBusy.mockImplementation(() => noted.push(begun()));
  runTask.mockResolvedValueOnce(busy).mockImplementationOnce(async () => {
    noted.push(begun());
    return summary({ reply: "画好了" });
  });
  control.botSay({ channel: "weixin", text: "画一个梨" });
  expect(await sent(1)).toMatchObject([{ text: "画好了" }]);
  // The first value is noted during the wait after the busy answer, the second inside the run that
  // succeeds. A runId left over from the refused attempt would make the first one true.
  expect(noted).toEqual([false, true]);
});

test.each([
  ["weixin", /message/, "ENOTFOUND"],
  ["qqbot", /message/, "ENOTFOUND"],
  ["qqbot", /AccessToken/, "UND_ERR_SOCKET"],
] as const)("a reply waits until %s can be reached again: %s %s", async (channel, address, code) => {
  const { control, runTask, bindWeixin, connectQq, approve, sent, settled, whileBusy } = await startBots();
  await (channel === "weixin" ? bindWeixin() : connectQq());
  await approve(channel, "anna");
  let tries = 0;
  // Requests fail while 0 to 5 waits have passed and get through after exactly 6. One attempt per
  // wait gives six failures and then the delivery; attempts without waiting in between would raise
  // the count.
  cutOff((url) => {
    const isCutOff = address.test(url) && whileBusy.mock.calls.length !== 6;
    if (isCutOff) tries += 1;
    return isCutOff;
  }, code);
  // The token that the bot has by now is over.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3 * 3_600_000 });
  // Only Date is replaced, so timers go on running and the polling still works. It has to be
  // undone, or later tests would live three hours ahead.
  onTestFinished(() => void vi.useRealTimers());
  control.botSay({ channel, from: "anna", text: "画一只猫", id: "7" });
  // The reply must still refer to what it answers: on Weixin by the sender's context, on QQ by the
  // id of the message.
  const context = channel === "weixin" ? "practice-context-anna" : "7";
  expect(await sent(1)).toMatchObject([{ text: "好了", context }]);
  await settled();
  // Six failed deliveries, yet one run: it is the sending that is repeated, not the work.
  expect([tries, runTask.mock.calls.length]).toEqual([6, 1]);
});

test("a reply that still waits for its platform when the program ends is sent at the next start", async () => {
  const { control, runTask, bindWeixin, sent, whileBusy, restart } = await startBots();
  await bindWeixin();
  cutOff((url) => /sendmessage/.test(url));
  // The wait before the next attempt never ends, so the reply can only arrive through the restart,
  // whose callback restores the network.
  whileBusy.mockReturnValueOnce(new Promise(() => undefined));
  control.botSay({ channel: "weixin", text: "画一只猫" });
  await expect.poll(() => whileBusy.mock.calls.length).toBe(1);
  await restart(() => void vi.unstubAllGlobals());
  expect(await sent(1)).toMatchObject([{ text: "好了" }]);
  expect(runTask).toHaveBeenCalledTimes(1);
});

test.each([false, true])(
  "a notice that found its platform offline comes once; over a restart: %s",
  async (restarts) => {
    const { manager, bindWeixin, sent, settled, whileBusy, restart } = await startBots();
    await bindWeixin();
    cutOff((url) => /sendmessage/.test(url));
    // Without a restart the network returns at the first wait. With one, that wait is held for
    // good, so the notice must have been stored to be sent later.
    whileBusy.mockImplementationOnce(() => (restarts ? new Promise(() => undefined) : vi.unstubAllGlobals()));
    const wish = { channels: [], autoNotifyConnected: true };
    // notify returns one line for each thing that went wrong. A notice put off until later is
    // listed too, so whoever reads the result does not take it for delivered.
    expect(await manager.outbox.notify(wish, "早报失败")).toEqual([expect.stringContaining("连上后补发")]);
    await expect.poll(() => whileBusy.mock.calls.length).toBe(1);
    if (restarts) await restart(() => void vi.unstubAllGlobals());
    expect(await sent(1)).toMatchObject([{ text: expect.stringMatching(/补发.*早报失败/s) }]);
    await settled();
  },
);

test("a long reply goes on where its connection was lost", async () => {
  const { control, runTask, bindWeixin, sent, settled } = await startBots();
  await bindWeixin();
  runTask.mockResolvedValueOnce(summary({ reply: `${"一".repeat(3800)}二` }));
  let tries = 0;
  // The counter rises only for sendmessage, as && stops at other addresses. The reply has two
  // parts, 3800 characters and one; the second request fails, and the third must carry only the
  // second part.
  cutOff((url) => /sendmessage/.test(url) && ++tries === 2);
  control.botSay({ channel: "weixin", text: "写一篇" });
  await settled();
  expect((await sent(2)).map(({ text }) => text?.[0])).toEqual(["一", "二"]);
});

test("/知识库 tells people what is there, and nothing of the agent's tools", async () => {
  const { control, runTask, bindWeixin, sent } = await startBots();
  await bindWeixin();
  // The second form begins with the full-width slash that Chinese keyboards produce, and must be
  // understood as the same command.
  for (const text of ["/知识库", "／知识库"]) control.botSay({ channel: "weixin", text });
  const answers = (await sent(2)).map(({ text }) => text);
  expect(answers).toEqual(Array(2).fill(expect.stringMatching(/^创作知识库共 5 条：\S+\n1\. /)));
  expect(answers.join()).not.toContain("kb_");
  expect(runTask).not.toHaveBeenCalled();
});

test("while remote control is off a message starts nothing, and a notice reaches each recipient once", async () => {
  const { manager, control, runTask, bindWeixin, sent } = await startBots();
  await bindWeixin();
  manager.updateRemote({ enabled: false });
  control.botSay({ channel: "weixin", from: "stranger", text: "画" });
  control.botSay({ channel: "weixin", text: "画" });
  // The stranger wrote first, but the first message sent goes to practice-user: somebody who was
  // not approved gets no answer at all.
  expect(await sent(1)).toMatchObject([
    { to: "practice-user", text: expect.stringContaining("远程控制没有开启") },
  ]);
  // practice-user is meant three times over: by name, by the empty key, and by
  // autoNotifyConnected. The notice must still arrive once, and only the stranger is reported as
  // not reached.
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

test("nobody pays for the messages of another account until they switch remote control on themselves", async () => {
  const { manager, control, runTask, bindWeixin, sent, account, prepareProject } = await startBots();
  await bindWeixin();
  control.botSay({ channel: "weixin", text: "画一只猫" });
  await sent(1);
  account.name = "bert";
  control.botSay({ channel: "weixin", text: "画一只狗" });
  expect((await sent(2))[1]).toMatchObject({ text: expect.stringContaining("不是开启远程控制的账号") });
  expect(runTask).toHaveBeenCalledTimes(1);
  // Remote control is tied to the account that switched it on. Turning it off and on while bert is
  // signed in makes him the one who pays.
  for (const enabled of [false, true]) manager.updateRemote({ enabled });
  // The conversation's project is the other account's.
  prepareProject.mockImplementation(async (name) => name !== "微信对话");
  control.botSay({ channel: "weixin", text: "画一只狗" });
  expect((await sent(3))[2]).toMatchObject({ text: "好了" });
  // The old name is refused for this account, so the conversation moves on to the next free one,
  // with a 2 behind it.
  expect(runTask.mock.calls.at(-1)![0].workspace).toBe("微信对话 2");
});

test("in a QQ group the member is approved, and replies beyond the platform's count go as the bot's own", async () => {
  const { manager, control, runTask, connectQq, approve, sent } = await startBots();
  await connectQq();
  await approve("qqbot", "anna", "club");
  // At 3800 characters a message this makes six, the last with a single character. Five may refer
  // to m1; the sixth goes out without a context.
  runTask.mockResolvedValueOnce(summary({ reply: "长".repeat(3800 * 5 + 1) }));
  control.botSay({ channel: "qqbot", from: "bert", group: "club", text: "画" });
  control.botSay({ channel: "qqbot", from: "anna", group: "club", text: "写 ```{}```", id: "m1" });
  const replies = (await sent(6)).map(({ to, context }) => `${to} ${context}`);
  expect(replies).toEqual([...Array(5).fill("group:club m1"), "group:club "]);
  // bert writes in the same group but only anna was approved there, so his message starts no run.
  expect(runTask).toHaveBeenCalledTimes(1);
  manager.remove("qqbot", "anna");
  expect(await manager.outbox.sendText({ channel: "qqbot" }, "完成")).toMatchObject({ code: "NO_TARGET" });
});

test("a notice is sent, or its record says that it was not, also while its bot is connecting anew", async () => {
  const { manager, control, bindWeixin, sent } = await startBots();
  await bindWeixin();
  control.botSay({ channel: "weixin", text: "/知识库" });
  await sent(1);
  for (const path of ["/ilink/bot/getupdates", "/ilink/bot/msg"])
    control.fail({ path, status: 503, times: 0 });
  // Ends the poll that may be under way.
  control.botSay({ channel: "weixin", text: "/知识库" });
  await expect.poll(() => manager.snapshot().weixin.runtime.state).toBe("reconnecting");
  const wish = { channels: [], autoNotifyConnected: true };
  // Only the paths for receiving fail. The state reconnecting must not keep a notice back while
  // sending itself still works.
  expect(await manager.outbox.notify(wish, "早报画好了")).toEqual([]);
  expect(control.botSent()).toContainEqual(expect.objectContaining({ text: "早报画好了" }));
  control.fail({ path: "/ilink/bot/sendmessage", status: 503, times: 0 });
  expect(await manager.outbox.notify(wish, "早报画好了")).toEqual([expect.stringContaining("没有送达")]);
});

test("a notice without a named recipient never goes to a group", async () => {
  const { manager, control, connectQq, approve, sent } = await startBots();
  const { outbox } = manager;
  await connectQq();
  await approve("qqbot", "anna", "customers");
  // An empty targetKey leaves the choice of recipient to the manager. At this point only a group
  // member is approved, so there is nobody it may choose, and the notice is reported instead of
  // being posted to the group.
  const anywhere = { channels: [{ channel: "qqbot" as const, targetKey: "" }], autoNotifyConnected: true };
  expect(await outbox.notify(anywhere, "利润周报")).toEqual([expect.stringContaining("没有私聊的接收人")]);
  // By writing privately anna becomes a private recipient, and from then on the same wish finds
  // her.
  control.botSay({ channel: "qqbot", from: "anna", text: "你好" });
  await sent(1);
  expect(await outbox.notify(anywhere, "利润周报")).toEqual([]);
  // A group gets such a notice only after it was explicitly made the default target.
  manager.setDefaultTarget("qqbot", "group:customers");
  await outbox.notify(anywhere, "明天开会");
  expect(control.botSent().slice(1)).toMatchObject([
    { to: "c2c:anna", text: "利润周报" },
    { to: "group:customers", text: "明天开会" },
  ]);
});

test("wrong credentials, an expired code and an expired session each say so", async () => {
  const { manager, control, bindWeixin } = await startBots();
  await expect(manager.verifyQq({ appId: "1", secret: "wrong" })).rejects.toThrow(
    "没有接受这个 AppID 和密钥",
  );
  // Saving does not check the credentials as verifyQq does. Wrong ones show only when the channel
  // is switched on, as the state error.
  await manager.saveQq({ appId: "1", secret: "wrong" });
  await manager.toggle("qqbot", true);
  await expect.poll(() => manager.snapshot().qqbot.runtime.state).toBe("error");

  control.fail({ path: "/ilink/bot/get_qrcode_status", status: 200, body: { status: "expired" }, times: 3 });
  await manager.login.start();
  // The function is handed over without its object, so state must work without relying on this.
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
  // The prepared answers are used in the order in which they are set: the status is first asked
  // for and demands a code, then confirms the sign-in with an address that has no https.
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
  // The confirmation did contain a token. It must not be kept once the address that came with it
  // was refused.
  expect(manager.snapshot().weixin.token).toBe("");
});

test("a damaged file is told of, and kept", async () => {
  const { manager, userData } = await startBots('{"qqbot":');
  expect(manager.snapshot().problem).toContain("channels.json 已损坏");
  // Any change writes the file anew. The broken text has to be in channels.damaged.json by then,
  // or it would be lost with this write.
  manager.updateRemote({ maxCredits: 3 });
  expect(manager.snapshot().problem).toBe("");
  expect(readFileSync(join(userData, "channels.damaged.json"), "utf8")).toBe('{"qqbot":');
});
