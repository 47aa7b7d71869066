import { expect, test, vi } from "vitest";
import { createBrowserAgentTools } from ".";

/** The tools over a browser that shows one page of one account space; both can be changed. */
function start() {
  const state = { activeUrl: "https://a.example/post?id=1", activeProfileId: "p-1", activeTabId: "tab-1" };
  const uploadFilesToInput = vi.fn(async () => ({ ok: true }));
  const publishSocialPost = vi.fn(async () => ({ ok: true }));
  const downloadMediaToLibrary = vi.fn();
  const profiles = [
    { id: "p-1", name: "主号" },
    { id: "p-2", name: "小号" },
  ];
  const act = vi.fn(async () => ({ url: "", title: "", fastDom: true, output: "", tips: [] }));
  const browser: any = {
    uploadFilesToInput,
    publishSocialPost,
    downloadMediaToLibrary,
    vision: { act, snapshot: async () => ({ ok: false }) },
  };
  browser.open = async () => state;
  browser.snapshotState = () => state;
  browser.listProfiles = () => ({ ...state, profiles });
  const { tools } = createBrowserAgentTools(browser, () => undefined);
  const toolOf = (name: string) => tools.find((tool) => tool.name === name)!;
  return { state, browser, uploadFilesToInput, publishSocialPost, downloadMediaToLibrary, act, toolOf };
}

test("files go to the site and account that the user was shown, or nowhere", async () => {
  const { state, uploadFilesToInput, toolOf } = start();
  const upload = toolOf("browser_upload_files");
  const args = { files: ["/a.png"] };
  expect(upload.confirmDetails?.(args)).toEqual({ 网页: "https://a.example/post?id=1" });
  state.activeUrl = "https://a.example/post/next";
  expect(await upload.run(args, {} as any)).toMatchObject({ ok: true });
  for (const change of [{ activeUrl: "https://b.example/" }, { activeProfileId: "p-2" }]) {
    const other = { ...args };
    upload.confirmDetails?.(other);
    Object.assign(state, change);
    expect(await upload.run(other, {} as any)).toMatchObject({ ok: false });
  }
  expect(uploadFilesToInput).toHaveBeenCalledTimes(1);
});

test("a post without a named account goes out from the one that the user was shown", async () => {
  const { state, publishSocialPost, toolOf } = start();
  const publish = toolOf("browser_publish_post");
  const args = { platform: "douyin", title: "雨", content: "雨", files: ["/a.mp4"] };
  expect(publish.confirmDetails?.(args)).toEqual({ 账号空间: "主号" });
  expect(publish.confirmDetails?.({ ...args, profile: "p-2" })).toEqual({ 账号空间: "小号" });
  expect(publish.confirmDetails?.({ ...args, submit_mode: "direct" })).toEqual({
    发布: "填好后直接公开发布到抖音",
    账号空间: "主号",
  });
  state.activeProfileId = "p-2";
  await publish.run(args, {} as any);
  expect(publishSocialPost.mock.lastCall).toMatchObject([{ profileId: "p-1" }, undefined]);
});

test("an unattended run leaves the user's page alone, and keeps to the tab that it opened", async () => {
  const { state, browser, toolOf } = start();
  const tabs: string[] = [];
  browser.open = async ({ newTab }: { newTab?: boolean }) => {
    if (newTab) state.activeTabId = `tab-${tabs.length + 2}`;
    tabs.push(state.activeTabId);
    return { ...state, tabs: [] };
  };
  const open = (unattended: boolean) =>
    toolOf("browser_open").run({ url: "https://b.example/" }, { unattended } as any);
  for (const unattended of [false, true, true]) await open(unattended);
  expect(tabs).toEqual(["tab-1", "tab-3", "tab-3"]);
  state.activeTabId = "tab-1";
  await open(true);
  expect(tabs.at(-1)).toBe("tab-5");
});

test("a stopped run fetches no more for the canvas, and uploads nothing", async () => {
  const { uploadFilesToInput, downloadMediaToLibrary, toolOf } = start();
  const stop = new AbortController();
  const call = vi.fn(async () => ({ ok: true, node_id: "n", error: "" }));
  const context: any = { canvas: { call }, emit: () => undefined, signal: stop.signal };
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

test.each([
  ["点击「发布」", true],
  ["填好以后点右下角的“立即发布”", true],
  ["点击确认支付", true],
  ["点击「最新发布」排序", false],
  ["输入「新品发布会」并按回车搜索", false],
])("with nobody at the window, %s is refused: %s", async (instruction, isRefused) => {
  const { act, toolOf } = start();
  const press = async (unattended: boolean) =>
    (await toolOf("browser_act").run({ instruction }, { unattended } as any)).ok;
  expect([await press(true), await press(false)]).toEqual([!isRefused, true]);
  expect(act).toHaveBeenCalledTimes(isRefused ? 1 : 2);
});
