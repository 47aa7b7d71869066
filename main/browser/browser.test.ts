/*
 * Runs the browser's tabs, account spaces, sign-in checks and agent tools together over a fake
 * host, with preferences kept in a folder that each test gets anew. `start` builds the core and
 * what works on it; `agentAt` puts the agent's tools on top and notes in which tab each
 * instruction was carried out. Tabs are numbered in the order in which they are made, so the
 * expected lists of ids show which tab was reused, added or closed. Since pages never load, a test
 * that needs an answer from a page sets `page` on the tab itself.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageEvents } from "../../host";
import { createSecretStore } from "../base/secret-store";
import { createPreferences } from "../shell/preferences";
import { createBrowserCore, type OpenRequest } from "./core";
import { createLoginChecks } from "./login-checks";
import { createLogins } from "./logins";
import { createActions } from "./page/actions";
import { createSocialPublisher } from "./publish";
import { createSpaces, type Spaces } from "./spaces";
import { hasPost } from "./tabs";
import { createBrowserAgentTools } from "./tools";
import { createVisionConfig } from "./vision/config";

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), "kelvo-browser-"));
});
afterEach(() => rmSync(dir, { recursive: true }));

const log = () => undefined;
/**
 * Reads from the test's folder each time, so a second `start()` within a test sees what the first
 * one stored, as after a restart.
 */
const preferencesOf = () => createPreferences({ dir, log });

/** The host over browsers whose pages never arrive. */
function start(stored?: object) {
  const preferences = preferencesOf();
  if (stored) preferences.patch("browserProfiles", { ...stored });
  const remove = vi.fn(async () => undefined);
  const heard: PageEvents[] = [];
  // Keeps the handlers of each opened page in order of opening: `heard[0]` belongs to the first
  // page, and a test calls them to act as that page.
  const open = (_: unknown, events: PageEvents) => new Promise(() => heard.push(events));
  const sessions = {
    check: log,
    space: (id: string) => ({ folder: join(dir, id), open, remove, onEnding: log }),
  };
  const settings = { browserHome: "about:blank", browserSearch: "", creatorSites: 0 };
  const core = createBrowserCore({
    host: { sessions },
    channels: { send: log },
    preferences,
    settings,
    places: { mediaDir: dir },
    log,
  } as any);
  // Sign-in checks take their time from here, so a test can let minutes pass by setting a number.
  const clock = { now: 0 };
  const checks = createLoginChecks(core, () => clock.now);
  const tabIds = () => core.snapshotState().tabs.map(({ id }) => Number(id.slice(4)));
  return { core, checks, clock, remove, heard, tabIds, ...createSpaces(core, checks) };
}

/** The agent's tools over a host's tabs; `at` notes where it has worked. Without a run's id the user is there. */
function agentAt(core: ReturnType<typeof createBrowserCore>, spaces: Pick<Spaces, "switchProfile">) {
  const at: string[] = [];
  const live = new Set<string>();
  const ends = new Map<string, () => void>();
  // Stands in for the vision agent: it brings up the tab that the tools have chosen and notes its
  // id, without touching a page.
  async function act(_: string, request: OpenRequest) {
    const { id } = core.bringUp(request);
    at.push(id);
    return { tabId: id };
  }
  const { tools } = createBrowserAgentTools(
    {
      ...core,
      // Waiting for the load would never end here, as no page arrives.
      open: (request: OpenRequest) => core.open({ ...request, waitLoad: false }),
      sentForm: () => "",
      holdsPost: (id?: string) => hasPost(core.tabs.find(id)!),
      // The title "草稿" marks a tab as one in which somebody is writing.
      holdsWriting: async (id?: string) => core.tabs.find(id)?.title === "草稿",
      performAction: createActions(core, spaces),
      vision: { act, snapshot: async () => ({ ok: false }) },
    } as any,
    {
      isLive: (runId) => live.has(runId),
      ended: (runId) => new Promise<void>((resolve) => ends.set(runId, resolve)),
    },
    log,
  );
  // Run ids that start with "run" count as unattended, others such as "" or "other" as runs with
  // their user present. `more` is spread last and can override either.
  const call = (tool: string, args: Record<string, string>, runId = "run-1", more = {}) =>
    tools
      .find(({ name }) => name === `browser_${tool}`)!
      .run(args, { unattended: runId.startsWith("run"), runId, emit: log, ...more } as any);
  // Works only for a run whose end the tools have already asked for, since the resolver is stored
  // at that moment.
  async function end(runId: string) {
    live.delete(runId);
    ends.get(runId)!();
    // What follows the end of a run goes on in promise callbacks; this lets them finish before the
    // test looks.
    await new Promise(setImmediate);
  }
  return { at, live, call, end };
}

test("a stored list is put right as it is read", () => {
  const broken = [
    { id: "Big" },
    { id: "a", name: "再一次" },
    { id: "blank", name: "  " },
    "x",
    { id: "../up" },
  ];
  // Of the broken entries none survives: an upper-case id, a second "a", a blank name, a bare
  // string and a path. The default space, a and n0 to n9 then make up the twelve.
  const profiles = [
    { id: "a", platform: " Douyin ", partition: "elsewhere" },
    ...broken,
    { id: "default", name: " 主号 ", partition: "persist:other" },
    ...Array.from({ length: 20 }, (_, at) => ({ id: `n${at}` })),
  ];
  const listing = start({ activeProfileId: "blank", profiles }).core.listProfiles();
  // The stored choice, "blank", was dropped with its entry, so the default space is active.
  expect(listing.activeProfileId).toBe("default");
  expect(listing.profiles).toHaveLength(12);
  // The default space comes first wherever it was stored, a missing name is filled from the id,
  // and partitions follow from the id, whatever was stored.
  expect(listing.profiles.slice(0, 3)).toMatchObject([
    { name: "主号", partition: "persist:kelvo-browser" },
    { name: "a", platform: "douyin", partition: "persist:kelvo-browser-a" },
    { id: "n0" },
  ]);
});

test("spaces have names of their own, are twelve at most, and come back at the next start", () => {
  const { createProfile, renameProfile } = start();
  // The readable part of the id is cut to twelve characters, "my-shop-numb". A name without Latin
  // letters or digits, as in the next case, gets eight hex digits instead.
  expect(createProfile({ name: "My  Shop, Number One" })).toMatchObject({
    profile: { id: expect.stringMatching(/^p-my-shop-numb-[\da-f]{4}$/) },
  });
  expect(createProfile({ name: "小号", switchTo: false })).toMatchObject({
    profile: { id: expect.stringMatching(/^p-[\da-f]{8}$/) },
  });
  expect(createProfile({ name: " 小号 " })).toEqual({ ok: false, error: "已存在名为「小号」的账号空间" });
  expect(renameProfile("default", { name: "小号" })).toEqual({
    ok: false,
    error: "已有其它账号空间使用名称「小号」",
  });
  expect(renameProfile("小号", { name: " " })).toEqual({ ok: false, error: "账号空间名称不能为空" });
  // Three spaces exist by now with the default one, so nine more reach the limit of twelve.
  for (let count = 3; count < 12; count += 1) createProfile({ name: `第${count}个`, switchTo: false });
  expect(createProfile({ name: "第十三个" })).toEqual({ ok: false, error: "最多支持创建 12 个独立账号空间" });
  expect(start().core.listProfiles()).toMatchObject({
    activeProfileName: "My  Shop, Number One",
    profiles: { length: 12 },
  });
});

test("a space whose data cannot be removed stays, and the answer says so", async () => {
  const { core, createProfile, deleteProfile, remove } = start();
  createProfile({ name: "小号" });
  const id = core.profiles.active().id;
  // Deleting goes by id; the name of an existing space is not enough.
  expect(await deleteProfile("小号")).toEqual({ ok: false, error: "找不到账号空间：小号" });
  expect(await deleteProfile("default")).toMatchObject({ ok: false });
  // Only the first removal fails. The space must still be listed and active after it, so that the
  // same call can be tried again.
  remove.mockRejectedValueOnce(new Error("EBUSY"));
  expect(await deleteProfile(id)).toEqual({ ok: false, error: expect.stringContaining("EBUSY") });
  expect(core.listProfiles().activeProfileId).toBe(id);
  expect(await deleteProfile(id)).toMatchObject({ ok: true, state: { activeProfileId: "default" } });
});

test("the limits close the oldest tab that is neither current nor being published in", () => {
  const { core, createProfile, switchProfile, tabIds, heard } = start();
  const open = (count: number) => Array.from({ length: count }, () => core.tabs.createTab());
  const [first] = open(10);
  first.held = true;
  core.switchTab("tab-2");
  open(1);
  // The eleventh tab is one too many. Tab 1 is held and tab 2 was current, so tab 3 is the oldest
  // that may go.
  expect(tabIds()).toEqual([1, 2, 4, 5, 6, 7, 8, 9, 10, 11]);
  // The popup of a page in a full row takes no number of its own: the tabs made later are 12 to 21
  // in the second space and 22 in the third.
  expect(heard[10].popup!("https://example.com/", {} as any)).toBeUndefined();
  expect(core.snapshotState().activeUrl).toBe("https://example.com/");

  createProfile({ name: "二" });
  open(10);
  createProfile({ name: "三" });
  open(1);
  switchProfile("default");
  // Besides ten for each space there is a limit over all of them: 10, 10 and 1 make 21, so one tab
  // had to go. That is tab 2, which is no longer current, while tab 1 is still held.
  expect(tabIds()).toEqual([1, 4, 5, 6, 7, 8, 9, 10, 11]);
  core.switchTab("tab-4");
  expect(core.closeTab("tab-4")).toMatchObject({ state: { activeTabId: "tab-11" } });
  // Switching to a tab of another space shows that space too.
  expect(core.switchTab("tab-22")).toMatchObject({ state: { activeProfileName: "三" } });
});

test("a text that its user has left unfinished is not closed for want of room", async () => {
  const { core, tabIds } = start();
  const written = core.tabs.createTab();
  // Set by hand as the page that never arrives; it answers that something is written in it.
  written.page = { evaluate: async () => true } as any;
  core.tabs.createTab();
  // The tab is asked when another takes its place, and the answer comes later. Without this wait
  // the next tabs could close it before it is marked.
  await vi.waitFor(() => expect(written.isWritten).toBe(true));
  for (let count = 2; count < 12; count += 1) core.tabs.createTab();
  // Twelve tabs were made for ten places: 2 and 3 went, though 1 is older.
  expect(tabIds()).toEqual([1, 4, 5, 6, 7, 8, 9, 10, 11, 12]);
});

test("a post that waits for its user keeps its page, until the user leaves it", async () => {
  const { core, tabIds, ...spaces } = start();
  const [post] = Array.from({ length: 10 }, () => core.tabs.createTab());
  // Marks the tab as holding a filled-in post at its present address.
  post.filledAt = post.url;
  core.tabs.createTab();
  expect(tabIds()).toEqual([1, 3, 4, 5, 6, 7, 8, 9, 10, 11]);
  const openedIn = async () =>
    (await core.open({ url: "https://example.com/", notifyRenderer: false })).activeTabId;
  core.switchTab("tab-1");
  // An address normally opens in the current tab; with a post in that tab it gets a new one.
  expect(await openedIn()).toBe("tab-12");
  core.switchTab("tab-1");
  const { call } = agentAt(core, spaces);
  for (const action of ["close_tab", "reload", "back"]) {
    expect(await call("control", { action }, "")).toMatchObject({ ok: false });
  }
  // Even a switch to the space that is already shown, with an address to open, must not load over
  // the post.
  await call("control", { action: "switch_profile", profile: "default", url: "https://example.com/" }, "");
  expect(post.filledAt).toBe(post.url);
  core.switchTab("tab-1");
  // Here the user navigates, not the agent. That gives up the post, so the next address opens in
  // tab 1 again.
  core.navigate("https://example.com/left");
  expect(await openedIn()).toBe("tab-1");
});

test("a run that nobody watches has tabs of its own; pane, shown tab and account space stay the user's", async () => {
  const { core, tabIds, createProfile, heard, ...spaces } = start();
  const { at, call, end } = agentAt(core, spaces);
  const url = "https://example.com/";
  createProfile({ name: "小号", switchTo: false });
  core.tabs.createTab(`${url}own`);
  // The lists of tabs and profiles are left out, because a run may add to them; whatever else the
  // user sees must stay equal.
  const seen = () => {
    const { tabs: _, profiles: __, ...state } = core.snapshotState();
    return state;
  };
  const before = seen();
  const act = () => call("act", { instruction: "输入" });

  // The run has opened nothing yet and must not fall back on the user's tab.
  expect(await act()).toMatchObject({ ok: false });
  await call("open", { url });
  await act();
  // `heard[1]` is the run's first page, tab 2; what it opens becomes tab 3 and belongs to the same
  // run.
  heard[1].popup!(`${url}opened`, {} as any);
  expect(core.tabs.takeOpened(core.tabs.byId("tab-2")!)?.url).toBe(`${url}opened`);
  await call("control", { action: "new_tab", url });
  await act();
  // The first call closes the run's current tab 4. The others aim at the user's tab or at the
  // whole browser and must change nothing.
  for (const [action, tab_id] of [
    ["close_tab"],
    ["close_tab", "tab-1"],
    ["switch_tab", "tab-1"],
    ["close_browser"],
  ]) {
    await call("control", { action, ...(tab_id && { tab_id }) });
  }
  await act();
  // With tab 4 closed the run goes on in tab 3, so the three instructions went to 2, 4 and 3.
  expect([at, tabIds()]).toEqual([
    ["tab-2", "tab-4", "tab-3"],
    [1, 2, 3],
  ]);
  const switched = await call("control", { action: "switch_profile", profile: "小号", url });
  // The run is told of the space it has moved to, while the user's own view stays on the old one.
  expect(switched.data).toMatchObject({ activeProfileName: "小号", activeUrl: url, tabs: { length: 1 } });
  expect(seen()).toEqual(before);

  // Where its user has looked in, the tab is theirs: the run works there no more, and does not take it along.
  core.switchTab("tab-3");
  await call("control", { action: "switch_profile", profile: "default" });
  await call("open", { url });
  await end("run-1");
  // By the end the run's tabs are gone from both spaces, except tab 3, which became the user's by
  // the look at it.
  expect([tabIds(), core.tabs.tabsForProfile(core.spaceOf("小号"))]).toEqual([[1, 3], []]);
});

test("what a run has filled in stays for its user, and a page opened from the phone for the next message", async () => {
  const { core, tabIds, createProfile, ...spaces } = start();
  const { at, call, end } = agentAt(core, spaces);
  const url = "https://example.com/";
  core.tabs.createTab(`${url}own`);
  await call("open", { url });
  await call("act", { instruction: "填好" });
  await call("control", { action: "new_tab", url });
  // Answers yes to whatever it is asked, so each tab of the run claims to hold writing.
  const page: any = { evaluate: async () => true, close: () => undefined };
  for (const tab of core.tabs.ofRun("run-1")) tab.page = page;
  await end("run-1");
  // Tab 3 claims writing as well, but the run has only opened it. Tab 2, where it carried out an
  // instruction, is the one that stays.
  expect(tabIds()).toEqual([1, 2]);

  const chat = { channelContext: { channel: "weixin", targetKey: "anna" } };
  await call("open", { url }, "run-2", chat);
  await end("run-2");
  // A different run, but from the same chat: it takes over tab 4, which the ended run left open.
  expect(await call("act", { instruction: "点第一个" }, "run-3", chat)).toMatchObject({ ok: true });
  expect(at).toEqual(["tab-2", "tab-4"]);
  await end("run-3");

  // The next page is opened in the account that is shown by then.
  createProfile({ name: "小号" });
  await call("open", { url }, "run-4", chat);
  // The list covers the shown space and must hold exactly one tab, so the page was not opened in
  // the chat's earlier space.
  expect(core.snapshotState().tabs).toMatchObject([{ url }]);
});

test("tabs of runs take no room from the user's", async () => {
  const { core, tabIds, ...spaces } = start();
  const { call } = agentAt(core, spaces);
  for (let count = 0; count < 10; count += 1) core.tabs.createTab();
  for (let run = 0; run < 11; run += 1) await call("open", { url: "https://example.com/" }, `run-${run}`);
  // Runs have ten places of their own. The eleven runs made tabs 11 to 21, and the oldest of
  // these, 11, was closed instead of one of the user's.
  expect(tabIds()).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21]);
});

test("the user's runs leave each other's pages alone, and a text that somebody writes in one meanwhile", async () => {
  const { core, ...spaces } = start();
  const { at, live, call } = agentAt(core, spaces);
  // Runs listed here are still going on, so others must keep off their tabs.
  live.add("").add("other").add("run-1");
  await core.open({ url: "https://example.com/own", notifyRenderer: false });
  const visit = (path: string, runId: string) => call("open", { url: `https://example.com/${path}` }, runId);
  await visit("one", "");
  // From now on the tab counts as being written in, which makes the run open "three" elsewhere,
  // though it was working here.
  core.tabs.getActiveTab()!.title = "草稿";
  await visit("two", "run-1");
  await visit("three", "");
  await visit("four", "other");
  await call("act", { instruction: "输入" }, "");
  const urls = core.snapshotState().tabs.map((tab) => tab.url.slice(20));
  // "one" has replaced the user's page in tab 1. "four" got a tab of its own, since the shown one
  // belonged to a run still going on.
  expect([urls, at]).toEqual([["one", "two", "three", "four"], ["tab-3"]]);
  // Eight more tabs go past the limit, yet those of the three live runs must remain.
  for (let count = 4; count < 12; count += 1) core.tabs.createTab();
  expect(core.snapshotState().tabs.map(({ id }) => id)).toEqual(
    expect.arrayContaining(["tab-2", "tab-3", "tab-4"]),
  );
});

test("a sign-in and a post open in the account that they are for, also when another is shown meanwhile", async () => {
  const { core, checks, createProfile } = start();
  const own = core.tabs.createTab();
  const { profile } = createProfile({ name: "小号" }) as { profile: { id: string } };
  const film = join(dir, "film.mp4");
  writeFileSync(film, "film");
  const post = { platform: "douyin", profileId: profile.id, title: "雨", files: [film] };
  const publisher = createSocialPublisher({ core } as any);
  const logins = createLogins(core, checks, () => true);
  for (const open of [() => logins.openPlatformLogin(post), () => publisher.publishPost(post)]) {
    // Puts a tab of the right space in front, so the change of space happens only once its page is
    // asked.
    const shown = core.tabs.createTab("", { profileId: profile.id });
    // A run goes on elsewhere while the page is asked what its user writes there.
    const evaluate = vi.fn(async () => false).mockImplementationOnce(async () => core.switchTab(own.id).ok);
    shown.page = { evaluate } as any;
    // Not awaited, because the page it opens never arrives; the test watches the state instead.
    void open();
    await vi.waitFor(() => expect(core.snapshotState().activeUrl).toContain("douyin"));
    expect(core.snapshotState().activeProfileId).toBe(profile.id);
  }
});

test("a run goes on in the page before when it has closed a tab of its own", async () => {
  const { core, tabIds, ...spaces } = start();
  const { at, call } = agentAt(core, spaces);
  await core.open({ url: "https://example.com/own", notifyRenderer: false });
  await call("control", { action: "new_tab", url: "https://example.com/" }, "");
  // Names no tab, so it closes the run's current one, tab 2, and the run falls back to tab 1.
  await call("control", { action: "close_tab" }, "");
  expect(await call("act", { instruction: "输入" }, "")).toMatchObject({ ok: true });
  expect([at, tabIds()]).toEqual([["tab-1"], [1]]);
});

test("only an open browser replaces its last tab, and only a large enough rectangle shows it", async () => {
  const { core, tabIds } = start();
  expect(await core.open({ notifyRenderer: false })).toMatchObject({ open: true, visible: false });
  core.view.setBounds({ width: 600, height: 500 });
  expect(core.view.isViewAttached()).toBe(true);
  // A rectangle that is too small hides the view but does not replace the last usable size.
  expect(core.view.setBounds({ width: 30, height: 500 })).toMatchObject({
    visible: false,
    bounds: { width: 600 },
  });
  // While the browser is open, a fresh tab takes the place of the last one; after `close()` the
  // row may become empty.
  core.closeTab("tab-1");
  expect(tabIds()).toEqual([2]);
  core.close();
  core.closeTab("tab-2");
  expect(tabIds()).toEqual([]);
});

test("what a page said of a sign-in counts for five minutes, and until the space is cleared", async () => {
  const { checks, clock, inspectProfilesWithCookies, clearProfileSession } = start();
  const told = async () =>
    (await inspectProfilesWithCookies()).profiles[0].cookieStatus!.douyin.creatorLoginStatus;
  checks.remember("default", "douyin", "signed-in");
  checks.remember("default", "douyin", "unknown");
  // "unknown" brings no news and must not wipe out what was learned before.
  expect(await told()).toBe("signed-in");
  // Exactly five minutes, at which the note has already expired.
  clock.now = 300_000;
  expect(await told()).toBeUndefined();
  checks.remember("default", "douyin", "signed-out");
  // A refused clearing must leave the note in place; the call without an origin, further down,
  // clears the whole space and the note with it.
  expect(await clearProfileSession({ origin: "ftp://a.example" })).toMatchObject({ ok: false });
  expect(await told()).toBe("signed-out");
  await clearProfileSession({});
  expect(await told()).toBeUndefined();
});

test("the vision key is sealed, shown masked, and survives a save while it cannot be opened", () => {
  let locked = false;
  // Reversing the bytes is enough of a cipher here: the stored text differs from the key, and the
  // same step undoes it.
  const turn = (bytes: Uint8Array) => Buffer.from(bytes).reverse();
  const decrypt = (bytes: Uint8Array) => (locked ? undefined : turn(bytes).toString());
  const box: any = { available: () => true, encrypt: (text: string) => turn(Buffer.from(text)), decrypt };
  const preferences = preferencesOf();
  const config = createVisionConfig(preferences, createSecretStore(box));
  const saved = config.save({
    mode: "custom",
    apiKey: " sk-123456789 ",
    customBaseUrl: "https://a.example/v1//",
  });
  expect(saved).toMatchObject({ apiKeyMasked: "sk-1••••6789", customBaseUrl: "https://a.example/v1" });
  expect(JSON.stringify([saved, preferences.read()])).not.toContain("123456789");
  locked = true;
  // The form sends the masked text back while the key cannot be opened. It must not be stored as a
  // new key, which the unlocked read below proves.
  expect(config.save({ apiKey: saved.apiKeyMasked })).toMatchObject({ mode: "gateway", hasApiKey: false });
  locked = false;
  expect(config.plain().apiKey).toBe("sk-123456789");
  // When a new key and the wish to clear come together, clearing wins.
  expect(config.save({ apiKey: "new", clearApiKey: true }).hasApiKey).toBe(false);
});
