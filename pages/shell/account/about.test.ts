// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { UpdateInfo } from "../../../common/channels/shell";
import { key, openPage, press, type } from "../../../tests/support/page";
import { data, desktop, refusal, signedIn, text, title, toast } from "./account.fixture";

/**
 * Nothing has been agreed to yet; tests that need consent spread this and set accepted to true.
 */
const status = {
  version: "2026-11-26",
  updatedAt: "",
  accepted: false,
  acceptedVersion: "",
  acceptedAt: "",
  stale: true,
};
/**
 * The tags are deliberate: the expected texts contain "<b>" and "<i>" literally, which holds only
 * if the page shows them as text and not as markup.
 */
const doc = (id: string) => ({ id, title: id, sections: [{ heading: "<b>一", paragraphs: [`<i>${id}`] }] });
/**
 * Has no accept on purpose; the test that presses the button adds its own.
 */
const legal = {
  docs: async () => data({ docs: [doc("terms"), doc("privacy")] }),
  status: async () => data(status),
};
/**
 * Stands for a service that rejects every call.
 */
const missing = async () => Promise.reject(new Error("没有这项服务"));
const modal = () => document.querySelector<HTMLElement>("#modalRoot")!;

// Covers the whole life of the gate: attempts to get past it, a press without the tick, then an
// acceptance that the desktop refuses to store.
test("the consent gate stays until it is answered, and an acceptance that was not stored still lets in", async () => {
  const accept = vi.fn(async () => refusal("磁盘已满"));
  const replica = await openPage({ desktop: desktop({ legal: { ...legal, accept } }) });
  await vi.waitFor(() => expect(title()).toBe("隐私政策与服务条款"));
  expect(text("#legalBody")).toBe("<b>一<i>terms");
  // Escape, the login and the account dialog are three ways that could replace the gate. That the
  // document tab still works afterwards shows that none of them did.
  key("Escape");
  replica.openLoginModal();
  await replica.openAccount();
  press("[data-doc='privacy']");
  expect(text("#legalBody")).toBe("<b>一<i>privacy");
  press("#legalAccept");
  // Without the tick in the box, the button must not reach the service.
  expect(accept).not.toHaveBeenCalled();
  press("#legalAgree");
  press("#legalAccept");
  // accept answers with a refusal, yet the dialog closes.
  await vi.waitFor(() => expect(modal().hidden).toBe(true));
  // The same call had no effect while the gate stood; now it opens the login.
  replica.openLoginModal();
  expect(title()).toBe("登录");
});

test("whoever is not signed in reads the terms through the help menu, and comes back to it", async () => {
  const accepted = async () => data({ ...status, accepted: true });
  // A session that answers, but with no user.
  const account = { session: async () => signedIn(null) };
  const replica = await openPage({ desktop: desktop({ account, legal: { ...legal, status: accepted } }) });
  await replica.refreshAccountSession();
  press("[data-native-menu='帮助']");
  press("#nativeMenu button:last-child");
  await vi.waitFor(() => expect(text("#legalStatusText")).toBe("已同意"));
  press("#legalTermsBtn");
  await vi.waitFor(() => expect(title()).toBe("terms"));
  press("#legalDocClose");
  // Closing the document must lead back to the about pane and not just close the dialog.
  await vi.waitFor(() => expect(document.querySelector<HTMLElement>("#acctPane-about")!.hidden).toBe(false));
});

test("a browser tab says what only the desktop can do, and services that fail block nobody", async () => {
  const lines = () => [text("#updStateText"), text("#legalStatusText")];
  // Opened without a desktop, so there is no bridge and the page acts as in a plain browser tab.
  await (await openPage()).openAccount("about");
  expect(lines()).toEqual(["桌面版才能检查更新", "桌面版才能查看"]);
  press("#updCheckBtn");
  expect(toast()).toBe("桌面版才能检查更新");
  press("#updAutoToggle");
  expect(toast()).toBe("桌面版才能设置自动更新");

  // onEvent has to exist even here, because the updater's setup subscribes before it asks for
  // info.
  const none = { status: missing, docs: missing, info: missing, onEvent: () => undefined };
  const replica = await openPage({ desktop: desktop({ legal: none, updater: none }) });
  await replica.refreshAccountSession();
  await replica.openAccount("about");
  // Failed reads leave the state unknown, so both lines keep their waiting texts.
  expect(lines()).toEqual(["正在读取更新状态…", "读取中…"]);
});

/**
 * A complete state with an update on offer. Since change is spread last, a row names only what
 * differs, and latest: null takes the offer away.
 */
const info = (change: object): UpdateInfo => ({
  currentVersion: "2.2.0",
  platform: "win32-x64",
  feedUrl: "https://a.example/latest.json",
  auto: true,
  status: "idle",
  latest: { version: "2.3.0", notes: "<b>新" } as UpdateInfo["latest"],
  progress: null,
  error: "",
  lastCheckedAt: "",
  readyToInstall: false,
  kind: "installer",
  supported: true,
  ...change,
});

// Each row holds the change, the expected status line and the ids that should be visible, in the
// order of the filter below. The last row shows that an unsupported installation outranks the
// status it reports.
test.each([
  [{ status: "downloading", progress: { percent: 34 } }, "正在下载 34%", ["updProgress", "updNotes"]],
  [{ status: "downloading", progress: { percent: null } }, "正在下载…", ["updProgress", "updNotes"]],
  [
    { status: "downloaded" },
    "新版本 2.3.0 已下载，重启后完成更新",
    ["updNotes", "updActions", "updInstallBtn"],
  ],
  [{ status: "error", error: "断开" }, "断开", ["updActions", "updRetryBtn"]],
  // There is nothing that could be fetched again.
  [{ status: "error", latest: null }, "检查更新失败", ["updActions"]],
  [{ status: "uptodate", supported: false }, "当前是开发模式，安装版才能自动更新（仍可检查服务器版本）", []],
] as [object, string, string[]][])("an update in the state %j", async (state, line, parts) => {
  const updater = { info: async () => info(state), onEvent: () => undefined };
  const replica = await openPage({ desktop: desktop({ updater }) });
  await replica.refreshAccountSession();
  await replica.openAccount("about");
  expect(text("#updStateText")).toBe(line);
  // Looks at the ancestors too: a button whose own hidden is off still counts as hidden inside a
  // hidden updActions.
  const shown = ["updProgress", "updNotes", "updActions", "updInstallBtn", "updRetryBtn"].filter(
    (id) => !document.getElementById(id)!.closest("[hidden]"),
  );
  expect(shown).toEqual(parts);
});

// Goes through a refused save, news in between, and a save that succeeds.
test("a typed address survives the updater's news until it is saved", async () => {
  const setFeed = vi.fn(
    async ({ feedUrl }: { feedUrl: string }): Promise<unknown> => data(info({ feedUrl })),
  );
  const updater = { info: async () => info({}), onEvent: () => undefined, setFeed };
  const replica = await openPage({ desktop: desktop({ updater }) });
  await replica.refreshAccountSession();
  await replica.openAccount("about");
  const field = document.querySelector<HTMLInputElement>("#updFeedInput")!;
  type("#updFeedInput", "ftp://b");
  // Replaces only the next answer; the second save gets the accepting one from above.
  setFeed.mockResolvedValueOnce({ ok: false, error: "更新地址必须以 http(s):// 开头" });
  press("#updFeedSave");
  await vi.waitFor(() => expect(toast()).toBe("更新地址必须以 http(s):// 开头"));
  replica.applyUpdateState(info({ status: "checking" }));
  // The refusal left the address unsaved, so the news must not overwrite it.
  expect(field.value).toBe("ftp://b");
  type("#updFeedInput", " ");
  press("#updFeedSave");
  await vi.waitFor(() => expect(toast()).toBe("更新地址已保存"));
  // The single space is trimmed, and an empty address is sent.
  expect(setFeed).toHaveBeenLastCalledWith({ feedUrl: "" });
  replica.applyUpdateState(info({}));
  // After the successful save the field follows the updater's state again.
  expect(field.value).toBe("https://a.example/latest.json");
});
