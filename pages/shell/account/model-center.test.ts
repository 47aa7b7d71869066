// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { frame, openPage, press, type } from "../../../tests/support/page";
import { desktop, text, title, toast } from "./account.fixture";
import { offeredImages, offeredVideos } from "./model-center";

const ids = (list: { id: string }[]) => list.map((model) => model.id);
const model = (id: string, more = {}) => ({ id, displayName: id, ...more });

test("models are those that both sides know", () => {
  // "x" is not in the local catalogue and drops out; the second id was never in the input and is
  // added by withPendingImageModels.
  expect(ids(offeredImages([model("x"), model("nano-banana-2.1")]))).toEqual([
    "nano-banana-2.1",
    // Shipped before the gateway lists it.
    "doubao-seedream-5-5-261028",
  ]);
  // The gateway sells this model under its upstream id, and it comes out under the local one,
  // "video-fast". Of the prices, credits_min 0 gives way to the local 2, while seconds stays 1.
  const sold = offeredVideos([
    model("h3-value-flex", { pricing: { credits_min: 0, seconds: 1 } }),
    model("x"),
  ]);
  expect(ids(sold)).toEqual(["video-fast"]);
  expect(sold[0].pricing).toMatchObject({ seconds: 1, credits_min: 2 });
  // An empty list from the gateway means that nothing is known, not that nothing is sold, so the
  // local catalogue is offered whole.
  expect(offeredVideos([]).length).toBeGreaterThan(5);
});

/** A pool of keys as the main process keeps one. */
function withKeys(keys: string[]) {
  // Changes the caller's array in place, and config below reads the same array, so each new
  // reading shows what was saved. Tests may also change it themselves to play a change from
  // elsewhere.
  const saveKey = vi.fn(async ({ removeIndex, addKeys }: { removeIndex?: number; addKeys?: string }) => {
    if (removeIndex !== undefined) keys.splice(removeIndex, 1);
    if (addKeys) keys.push(addKeys);
  });
  const config = async () => ({
    hasKey: keys.length > 0,
    keyCount: keys.length,
    keyConcurrency: 2,
    keyList: keys.map((hint, at) => ({ hint, dead: at === 1 })),
    baseUrl: "https://gateway.example/v1",
    configPath: "<i>mirabo.json",
    mediaDir: "media",
  });
  // The dialog has to open even though the list of models cannot be read.
  const models = async () => Promise.reject(new Error("离线"));
  const videoProviders = async () => ({ gateway: { baseUrl: "", hasKey: false, keyHint: "" } });
  return { saveKey, bridge: desktop({ mirabo: { config, models, videoProviders, saveKey } }) };
}
/**
 * Reads the small line of each key, which tells main from spare keys; the hint itself stands in
 * the strong element.
 */
const rows = () =>
  [...document.querySelectorAll("#centerKeys li")].map((row) => row.querySelector("small")!.textContent);
const answer = (value: string) => press(`dialog.question [value='${value}']`);

test("a second click never removes the next key as well", async () => {
  const { saveKey, bridge } = withKeys(["sk-a", "sk-b", "sk-c"]);
  const replica = await openPage({ desktop: bridge });
  await replica.openModelCenter();
  // Three keys with two calls each make the six in the second text.
  expect([title(), text(".facts dd")]).toEqual([
    "AI 模型与额度",
    "已配置 3 把密钥 · 每把 2 路并发（共 6 路）",
  ]);
  expect(rows()).toEqual(["主密钥", "备用密钥 · 最近校验失败", "备用密钥"]);
  // Films go over the account's keys, so a key is all they need.
  expect(text("#centerScroll")).not.toContain("视频提交会失败");

  // Declining comes first: the single call expected at the end proves that "no" sent nothing.
  press("[data-remove-key='1']");
  answer("no");
  await frame();
  let go = () => {};
  const held = new Promise<void>((resolve) => (go = resolve));
  const remove = saveKey.getMockImplementation()!;
  // Holds the first save open until go() is called, then removes for real. That keeps the test
  // between the answer and the result, where a second click would hit the next key.
  saveKey.mockImplementationOnce((edit) => held.then(() => remove(edit)));
  press("[data-remove-key='1']");
  answer("yes");
  await vi.waitFor(() => expect(saveKey).toHaveBeenCalled());
  press("[data-remove-key='1']");
  // No question appears, because the buttons are disabled for as long as the removal runs.
  expect(document.querySelector("dialog.question")).toBeNull();
  go();
  await vi.waitFor(() => expect(rows()).toHaveLength(2));
  // Place 1 was sent once. A second call with the same number would have taken "sk-c", which had
  // moved up into it.
  expect(saveKey.mock.calls).toEqual([[{ removeIndex: 1 }]]);
});

test("a list that has changed behind the dialog removes nothing", async () => {
  const keys = ["sk-a", "sk-b"];
  const { saveKey, bridge } = withKeys(keys);
  const replica = await openPage({ desktop: bridge });
  await replica.openModelCenter();
  // The dialog still shows "sk-a" in place 0, where the list now has "sk-new". The hints differ,
  // so nothing is sent and the dialog is drawn again with three rows.
  keys.unshift("sk-new");
  press("[data-remove-key='0']");
  answer("yes");
  await vi.waitFor(() => expect(rows()).toHaveLength(3));
  expect([saveKey.mock.calls.length, toast()]).toEqual([0, "密钥列表已变化，请重新选择"]);
});

test("what is no key is not sent; a refused one stays in the field", async () => {
  const { saveKey, bridge } = withKeys([]);
  const refreshGatewayLists = vi.fn();
  const replica = await openPage({ desktop: bridge, canvas: { refreshGatewayLists } });
  await replica.openModelCenter(true);
  await frame();
  // The argument true asks for the field; otherwise the focus would go to the close button.
  expect(document.activeElement!.tagName).toBe("TEXTAREA");
  type("#miraboForm textarea", "abc");
  press("#miraboForm [type='submit']");
  expect([toast(), saveKey.mock.calls.length]).toEqual(["Key 应该是 sk- 开头", 0]);
  type("#miraboForm textarea", "sk-1");
  // Fails one time only, so the second press below sends the same text and succeeds.
  saveKey.mockRejectedValueOnce(new Error("磁盘已满"));
  press("#miraboForm [type='submit']");
  await vi.waitFor(() => expect(toast()).toBe("磁盘已满"));
  expect(document.querySelector<HTMLTextAreaElement>("#miraboForm textarea")!.value).toBe("sk-1");
  press("#miraboForm [type='submit']");
  // Cleared after the press and still in time: the handler gets to the refresh only after waiting
  // for saveKey. What counts is then the one call that follows a saved key.
  refreshGatewayLists.mockClear();
  await vi.waitFor(() => expect(rows()).toEqual(["主密钥"]));
  expect(refreshGatewayLists).toHaveBeenCalledOnce();
});

test("a model that the user hides leaves the lists, also after a restart", async () => {
  const { bridge } = withKeys(["sk-a"]);
  let replica = await openPage({ desktop: bridge });
  const listed = () => replica.openModelCenter().then(() => text("#centerScroll").includes("短视频专用"));
  expect(await listed()).toBe(true);
  replica.openModelPrefsModal();
  press(".model-choices [value='video-short']");
  // A new page with a copy of the storage stands for the restart; listed reads the variable anew
  // and so asks the new page.
  replica = await openPage({ desktop: bridge, stored: { ...localStorage } });
  expect(await listed()).toBe(false);
  replica.openModelPrefsModal();
  press("#showAllModels");
  expect(await listed()).toBe(true);
});
