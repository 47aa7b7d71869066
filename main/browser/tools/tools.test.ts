/*
 * These tests drive the agent's browser tools against a mocked browser and check what happens
 * between showing a call to the user and running it. Each test builds its own browser with
 * `start`, changes its state or its methods, then calls `confirmDetails` or `run` on a tool looked
 * up by name. The mocks count what reached the browser, so a refusal is proved both by `ok: false`
 * and by a call that never came.
 */
import { expect, test, vi } from "vitest";
import { noteSecret } from "../../base/redact";
import { createBrowserAgentTools } from ".";

/** The tools over a browser that shows one page of one account space; both can be changed. */
function start() {
  const state = { activeUrl: "https://a.example/post?id=1", activeProfileId: "p-1" };
  const uploadFilesToInput = vi.fn(async () => ({ ok: true }));
  const publishSocialPost = vi.fn(async () => ({ ok: true }));
  const downloadMediaToLibrary = vi.fn();
  const profiles = [
    { id: "p-1", name: "主号" },
    { id: "p-2", name: "小号" },
  ];
  const act = vi.fn(async (..._: any[]) => ({ url: "", title: "", fastDom: true, output: "", tips: [] }));
  const browser: any = {
    uploadFilesToInput,
    publishSocialPost,
    downloadMediaToLibrary,
    vision: { act, snapshot: async () => ({ ok: false }) },
  };
  // `open` hands out the live `state` object, and `snapshotState` spreads it anew on every call,
  // so a test moves the browser to another page or account just by assigning to `state`.
  browser.open = async () => state;
  browser.isWorkedIn = () => false;
  browser.workIn = () => undefined;
  browser.spaceOf = () => "p-1";
  browser.tabsOf = () => ["tab-1"];
  browser.snapshotState = () => ({ ...state, profiles });
  const { tools } = createBrowserAgentTools(
    browser,
    { isLive: () => false, ended: () => new Promise(() => undefined) },
    () => undefined,
  );
  // A name that no tool bears gives undefined despite the `!`, and the test then fails where it
  // first uses the tool.
  const toolOf = (name: string) => tools.find((tool) => tool.name === name)!;
  return { state, browser, uploadFilesToInput, publishSocialPost, downloadMediaToLibrary, act, toolOf };
}

test("files go to the site and account that the user was shown, or nowhere", async () => {
  const { state, uploadFilesToInput, toolOf } = start();
  const upload = toolOf("browser_upload_files");
  const args = { files: ["/a.png"] };
  expect(upload.confirmDetails?.(args)).toEqual({ 网页: "https://a.example/post?id=1" });
  // Another path on the same host still counts as the site that was shown, so this run goes
  // through.
  state.activeUrl = "https://a.example/post/next";
  expect(await upload.run(args, {} as any)).toMatchObject({ ok: true });
  // The changes add up: the second round is shown b.example with p-1 and then only the account
  // moves to p-2. So each round differs from what was shown in one respect, first the site, then
  // the account.
  for (const change of [{ activeUrl: "https://b.example/" }, { activeProfileId: "p-2" }]) {
    // A fresh copy per round, because `confirmDetails` and `run` must get the same object for the
    // run to be held to what was shown.
    const other = { ...args };
    upload.confirmDetails?.(other);
    Object.assign(state, change);
    expect(await upload.run(other, {} as any)).toMatchObject({ ok: false });
  }
  // The one call is the first run; neither refused run got as far as the browser.
  expect(uploadFilesToInput).toHaveBeenCalledTimes(1);
});

test("a post without a named account goes out from the one that the user was shown", async () => {
  const { state, publishSocialPost, toolOf } = start();
  const publish = toolOf("browser_publish_post");
  const args = { platform: "douyin", title: "雨", content: "雨", files: ["/a.mp4"] };
  // The values come in the order in which the details are shown: first what will happen, then the
  // account's name.
  const told = (post: Record<string, unknown>) => Object.values(publish.confirmDetails!(post));
  expect(told(args)).toEqual(["在抖音填好，停在发布前一步", "主号"]);
  expect(told({ ...args, submit_mode: "draft", profile: "p-2" })).toEqual([
    "在抖音填好，存入草稿箱，不公开",
    "小号",
  ]);
  expect(told({ ...args, submit_mode: "direct" })).toEqual(["填好后直接公开发布到抖音", "主号"]);
  // Only the first `told` was given `args` itself, while p-1 was active; the later ones got
  // copies. The run below must therefore still post from p-1 although p-2 is active by now.
  state.activeProfileId = "p-2";
  await publish.run(args, {} as any);
  expect(publishSocialPost.mock.lastCall).toMatchObject([{ profileId: "p-1" }, undefined]);
});

test("a stopped run fetches no more for the canvas, and uploads nothing", async () => {
  const { uploadFilesToInput, downloadMediaToLibrary, toolOf } = start();
  const stop = new AbortController();
  const call = vi.fn(async () => ({ ok: true, node_id: "n", error: "" }));
  const context: any = { canvas: { call }, emit: () => undefined, signal: stop.signal };
  // The stop arrives in the middle of the first download, which still returns normally. The tool
  // has to look at the signal itself before it fetches the second address, since no error tells it
  // to end.
  downloadMediaToLibrary.mockImplementation(async () => {
    stop.abort();
    return { kind: "image" };
  });
  const urls = ["https://a.example/1.png", "https://a.example/2.png"];
  await toolOf("browser_import_to_canvas").run({ urls }, context);
  expect(downloadMediaToLibrary).toHaveBeenCalledTimes(1);
  expect(await toolOf("browser_upload_files").run({ files: ["/a.png"] }, context)).toMatchObject({
    ok: false,
  });
  expect(uploadFilesToInput).not.toHaveBeenCalled();
});

test("a key of ours that a page shows does not reach the model that reads the page", async () => {
  const { browser, toolOf } = start();
  // The key has to be noted before the tool answers, as it is redacted by its noted value. The
  // text around it must come through unchanged.
  const key = noteSecret("sk-own_0123456789abcdef");
  browser.vision.query = async () => ({
    url: "",
    title: "",
    data: { textPreview: `我的密钥 ${key}，余额 3 元` },
  });
  const answer = await toolOf("browser_query").run({ demand: "余额" }, { emit: () => undefined } as any);
  expect(answer).toMatchObject({
    ok: true,
    data: { extracted: { textPreview: "我的密钥 [REDACTED]，余额 3 元" } },
  });
  // A failure's message can quote the page too, so the error path is held to the same rule as the
  // data.
  browser.vision.query = () => Promise.reject(new Error(`网页上只有 ${key}`));
  const refused = await toolOf("browser_query").run({ demand: "余额" }, { emit: () => undefined } as any);
  expect(refused).toMatchObject({ ok: false, error: "网页上只有 [REDACTED]" });
});

test("a page with a post that waits for its user is left only when they say so", async () => {
  const { browser, toolOf } = start();
  // With no sent form, the waiting post is the one reason left to ask before the tab closes.
  Object.assign(browser, { holdsPost: () => true, sentForm: () => "" });
  browser.snapshotState = () => ({ tabs: [{ id: "tab-1", title: "发布笔记" }], activeTabId: "tab-1" });
  browser.performAction = vi.fn(() => ({ ok: true, state: {} }));
  const askUser = vi.fn(async () => true);
  const close = async (context: object) =>
    (
      await toolOf("browser_control").run({ action: "close_tab" }, {
        emit: () => undefined,
        ...context,
      } as any)
    ).ok;
  // In turn: no way to ask, a way to ask but nobody there, and a user who agrees. Only the last
  // may close the tab.
  expect([await close({}), await close({ unattended: true, askUser }), await close({ askUser })]).toEqual([
    false,
    false,
    true,
  ]);
  // A single question for three attempts shows that the unattended run was refused without asking,
  // even though it had `askUser`.
  expect(askUser.mock.calls).toEqual([[expect.any(String), { 标签页: "发布笔记" }]]);
  expect(browser.performAction).toHaveBeenCalledTimes(1);
});

test("a press that pays, and a reload that sends a form again, ask each time, and never happen with nobody there", async () => {
  const { browser, act, toolOf } = start();
  browser.sentForm = () => "order-1";
  browser.holdsPost = () => false;
  browser.performAction = vi.fn(() => ({ ok: true, state: {} }));
  // The mock awaits `agree` as a real press would, so a refusal rejects `act` and must come back
  // as `ok: false`.
  act.mockImplementation(async (_: string, { agree }: any) => {
    await agree({ button: "立即支付", site: "a.example" });
    return { url: "", title: "", fastDom: true, output: "", tips: [] };
  });
  const askUser = vi.fn(async () => true);
  const press = async (context: object) => {
    const given: any = { emit: () => undefined, ...context };
    const pressed = await toolOf("browser_act").run({ instruction: "点击「立即支付」" }, given);
    const reloaded = await toolOf("browser_control").run({ action: "reload" }, given);
    return [pressed.ok, reloaded.ok];
  };
  expect(await press({ unattended: true, askUser })).toEqual([false, false]);
  expect(askUser).not.toHaveBeenCalled();
  expect(await press({})).toEqual([false, false]);
  expect(browser.performAction).not.toHaveBeenCalled();
  expect([await press({ askUser }), await press({ askUser })]).toEqual([
    [true, true],
    [true, true],
  ]);
  // Two rounds of one press and one reload make 2 × 2 = 4 questions: a yes given once does not
  // cover the same action the next time.
  expect(askUser).toHaveBeenCalledTimes(4);
  // The form that the user was asked about goes along with the reload.
  expect(browser.performAction.mock.lastCall).toEqual(["reload", expect.anything(), "order-1"]);
});
