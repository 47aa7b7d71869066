// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { key, openPage, press, type } from "../../tests/support/page";

/**
 * The asset buttons are found by the end of `src`, and the ids tie an asset to a canvas node: the
 * joined film test gives its film node the id "3" to match the video here.
 */
const ASSETS = [
  { id: "1", kind: "image", title: "一", src: "kelvo-media://media/1.png" },
  { id: "2", kind: "image", title: "二", src: "kelvo-media://media/2.png" },
  { id: "3", kind: "video", title: "片", src: "kelvo-media://media/3.mp4" },
];
const profile = (id: string) => ({
  id,
  name: id,
  platform: "all",
  active: id === "default",
  isDefault: id === "default",
});
/**
 * Serves both as browser state and as profile listing, since every mocked call answers with it by
 * default. It has no `open` field, so telling it to the pane never counts as the browser having
 * been open before. The tab title is markup, to show that it ends up as text.
 */
const STATE = {
  activeProfileId: "default",
  activeProfileName: "default",
  profiles: [profile("default"), profile("second")],
  activeTabId: "tab-1",
  activeUrl: "https://a.example/x",
  ai: { busy: false, tip: "" },
  tabs: [{ id: "tab-1", title: "<img src=x>", url: "https://a.example/x" }],
};

/**
 * The `!` only quiets the type checker: a selector that matches nothing still gives null, which is
 * why `toast` reads through `?.`.
 */
const find = <Kind extends HTMLElement = HTMLInputElement>(selector: string) =>
  document.querySelector<Kind>(selector)!;
const toast = () => find(".toast")?.textContent;
/**
 * The mocks answer in microtasks, and those run out before a timer callback starts, so one turn of
 * the timer lets a whole chain of awaited answers finish.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

/** The pane over a main process that agrees to everything. */
async function openPane() {
  const shell = await openPage({
    canvas: { projectAssets: () => ASSETS, getState: () => ({ nodes: [] }) } as any,
  });
  const made: Record<string, any> = {};
  // Reading any name creates a spy and keeps it under that name, so the pane and the test get the
  // same one. A single object plays `browser`, `mirabo` and `connectors`, so calls to equally
  // named methods of two groups would land in one spy.
  const group = new Proxy(made, {
    get: (_, name: string) => (made[name] ??= vi.fn(async () => ({ ok: true, data: STATE }))),
  });
  shell.navigate = () => void (find("#canvasPage").hidden = false);
  // happy-dom computes no layout, so the body needs a size by hand. The fraction is there for
  // rounding: a width of 600.4 must be reported as 600.
  find("#browserBody").getBoundingClientRect = () => new DOMRect(10, 20, 600.4, 500);
  const { createBrowserPane } = await import("./pane");
  const pane = createBrowserPane(shell, { browser: group, mirabo: group, connectors: group } as any);
  await pane.open();
  // The proxy is wrapped in an object on purpose. Returned bare from an async function it would be
  // asked for `then`, hand out a spy that never calls its callbacks, and leave the awaiting test
  // hanging.
  return { shell, pane, asked: group };
}

test("the page is reported hidden under a dialog, and the sidebar is given back", async () => {
  const { shell, pane, asked } = await openPane();
  expect(find("#browserTabs").textContent).toBe("<img src=x>");
  expect(find("#appBody").className).toContain("sidebar-collapsed");
  // Gives the width for a report that shows the page and false for one that hides it.
  const shown = () => asked.setBounds.mock.calls.map(([{ visible, width }]: any) => visible && width);
  for (const change of [() => shell.openModal(""), shell.closeModal, pane.syncBounds, pane.close]) {
    change();
    await settled();
  }
  // Opening and the four changes leave only four reports: 600 on opening, false under the dialog,
  // 600 once it is gone, nothing for `syncBounds` because nothing has moved, and false on closing.
  expect(shown()).toEqual([600, false, 600, false]);
  expect(find("#appBody").className).not.toContain("sidebar-collapsed");
});

test("beside a dialog the page is shown until its picture has the new size", async () => {
  const { shell, asked } = await openPane();
  const context = vi.spyOn(HTMLCanvasElement.prototype, "getContext");
  context.mockReturnValue({ transferFromImageBitmap: () => undefined } as any);
  const draw = async (width: number) => {
    // The frame always claims 600 by 500; only the decoded bitmap varies, so the test turns on the
    // real size of the picture.
    vi.stubGlobal("createImageBitmap", async () => ({ width, height: 500 }));
    asked.onFrame.mock.calls[0][0]({ surface: "pane", width: 600, height: 500, bytes: new Uint8Array() });
    await settled();
    return asked.setBounds.mock.lastCall[0].visible;
  };
  await draw(300);
  shell.openModal("");
  // The awaits run from left to right. With the dialog open, a bitmap 300 wide does not fit the
  // 600 wide page, so the page stays visible; the one 600 wide can take its place and the page is
  // hidden.
  expect([await draw(300), await draw(600)]).toEqual([true, false]);
  // The spy sits on a shared prototype and the stub on the global object, so both would reach into
  // later tests if left in place.
  context.mockRestore();
  vi.unstubAllGlobals();
});

test("over a canvas without a name it shows the latest project, and makes none", async () => {
  const { shell, pane } = await openPane();
  pane.close();
  shell.registerProject("旧的");
  // Mocked without a result, so the workspace is not really opened and only the choice made by
  // `showCanvas` is checked.
  const openWorkspace = vi.spyOn(shell, "openWorkspace").mockReturnValue();
  window.canvasDemo!.getProjectName = () => "未分组";
  await pane.open();
  expect(openWorkspace).toHaveBeenCalledWith("旧的");
  expect(shell.state.projects).toHaveLength(1);
  // An open pane keeps the keys of the page, and the next test has another one.
  pane.close();
});

test("a post is one film or some pictures, and the dialog keeps the account that was chosen", async () => {
  const { pane, asked } = await openPane();
  pane.setSubnav("publish");
  await settled();
  press("[data-submit]");
  // With nothing chosen the press must end in a message.
  expect(toast()).toContain("请先点击上方素材");
  // Traced through `choose`: 1.png gives {1}, the film clears that and gives {3}, 2.png removes
  // the film and gives {2}, and 1.png joins it as {2, 1}. Hence the files below start with the
  // second asset.
  for (const name of ["1.png", "3.mp4", "2.png", "1.png"]) press(`[data-asset$='${name}']`);
  type("[data-part='account']", "second");
  type("[data-part='title']", "标题");
  // Spaces and both kinds of comma separate the topics, and the repeated 美食 counts once. Enter
  // leaves four, and Backspace in the emptied field then removes the last, 多余.
  type("[data-part='tag']", "#美食 #探店,日常，美食 多余");
  key("Enter", find("[data-part='tag']"));
  key("Backspace", find("[data-part='tag']"));
  // Moving to the dialog must not seed the draft again, or the account "second" would fall back to
  // the active "default".
  press("[data-pop-out]");
  await settled();
  press(".modal [data-submit]");
  expect(find("#modalRoot").hidden).toBe(true);
  expect(asked.publishPost.mock.calls).toMatchObject([
    [
      {
        profileId: "second",
        postType: "image",
        files: [ASSETS[1].src, ASSETS[0].src],
        tags: ["美食", "探店", "日常"],
        submitMode: "preview",
      },
    ],
  ]);
});

test("a post goes out from the account that the browser went to last, or was chosen since", async () => {
  const { pane, asked } = await openPane();
  // The first argument of the first `onState` call is the pane's own `renderState`, so calling
  // `told` acts as a state sent by the main process.
  const [[told]] = asked.onState.mock.calls;
  pane.setSubnav("publish");
  await settled();
  press("[data-asset$='3.mp4']");
  // One character more than the 20 this platform allows: the field keeps the long title and the
  // counter turns into an error.
  type("[data-part='title']", "长".repeat(21));
  expect(find("[data-part='counter']").className).toBe("field-error");
  const publish = async () => {
    press("[data-submit]");
    await settled();
    return asked.publishPost.mock.lastCall[0].profileId;
  };
  const signedIn = { xiaohongshu: { loggedIn: true } };
  const profiles = STATE.profiles.map((one) => ({ ...one, cookieStatus: signedIn }));
  asked.profilesCookieStatus.mockResolvedValue({ ok: true, data: { ...STATE, profiles } });
  // The active space changes from "default" to "second", so the draft follows at once, before the
  // listing with the sign-in marks has arrived.
  told({ ...STATE, activeProfileId: "second" });
  expect(find("[data-part='account']").value).toBe("second");
  await settled();
  expect(find("[data-part='account']").textContent).toBe("🟢 default🟢 second");
  expect(await publish()).toBe("second");
  // The state that follows names the same active space again. That is no switch, so the choice
  // made by hand stands.
  type("[data-part='account']", "default");
  told({ ...STATE, activeProfileId: "second" });
  // Holds the post open until `done` is called, so that the account can be changed while the post
  // is still waiting.
  let done = (_: object) => {};
  asked.publishPost.mockReturnValueOnce(new Promise((resolve) => (done = resolve)));
  expect(await publish()).toBe("default");
  // The post waits for its turn, and then takes the browser to its own account.
  type("[data-part='account']", "second");
  // This switch to "default" is the one the waiting post causes. `publishFrom` uses it up through
  // `takesTo` and leaves the later choice of "second" alone.
  told(STATE);
  done({ ok: true });
  await settled();
  expect(await publish()).toBe("second");
});

test("a film that is handed over brings its own words, and none of an earlier post", async () => {
  const { pane, asked } = await openPane();
  await pane.openPublishModal({ title: "旧的", content: "旧的文案", tags: ["旧"] });
  pane.handToPublish({ title: "新片", selectedNodes: [{ src: ASSETS[2].src, kind: "video" }] });
  await settled();
  // The dialog opened above still has a submit button of its own, so the selector names the
  // subnav.
  press("#browserSubnav [data-submit]");
  await settled();
  const post = { title: "新片", content: "", tags: [], files: [ASSETS[2].src], postType: "video" };
  expect(asked.publishPost.mock.calls).toMatchObject([[post]]);
});

test("copy that comes late changes the draft and opens no dialog; what is no JSON changes nothing", async () => {
  const { shell, pane, asked } = await openPane();
  let reply = (_: object) => {};
  // Each request gets a fresh promise that stays open, and `reply` answers the latest one.
  asked.chat.mockImplementation(() => new Promise((resolve) => (reply = resolve)));
  await pane.openPublishModal({ title: "旧的" });
  press("[data-write]");
  // The object is cut off in the middle, so no field can be used: `writeCopy` throws before
  // touching the draft, and the button must become usable again.
  reply({ content: '好的：{"title":"新的' });
  await settled();
  expect([find("[data-part='title']").value, find("[data-write]").disabled]).toEqual(["旧的", false]);
  press("[data-write]");
  // Closed before the answer arrives, so the copy has only the draft left to go to.
  shell.closeModal();
  // The fence is written in capitals and the title has 40 characters; the draft must receive the
  // first 20, which the counter shows as 20/20.
  reply({ content: `\`\`\`JSON\n{"title":"${"长".repeat(40)}"}\n\`\`\`` });
  await settled();
  expect(find("#modalRoot").hidden).toBe(true);
  pane.setSubnav("publish");
  expect(find("[data-part='counter']").textContent).toBe("20/20");
});

test("whoever writes for a joined film is told what its shots show", async () => {
  const { pane, asked } = await openPane();
  const shots = [
    { id: "a", prompt: "黑猫走过积水" },
    { id: "b", plevikShot: { dialogue: "雨停了" } },
  ];
  // Shot "a" is joined twice but must be described once. It has a prompt, while "b" has only
  // dialogue, so both sources of `shotsText` are used.
  const nodes = [{ id: "3", joinedFrom: ["a", "b", "a"] }, ...shots];
  Object.assign(window.canvasDemo!, { getState: () => ({ nodes }) });
  pane.handToPublish({ selectedNodes: [{ src: ASSETS[2].src, kind: "video" }] });
  press("#browserSubnav [data-write]");
  await settled();
  expect(asked.chat.mock.lastCall[0].message).toContain("视频《片》（画面描述：黑猫走过积水；雨停了）");
});

test("why a page did not come is told in words, and so is a post that may be out", async () => {
  const { pane, asked } = await openPane();
  const [[told]] = asked.onState.mock.calls;
  const [tab] = STATE.tabs;
  // Sends a state whose only tab has these fields and reads back the message, with an empty text
  // standing for a hidden one.
  const shown = (fields: object) => {
    told({ ...STATE, open: true, tabs: [{ ...tab, ...fields }] });
    return find("#browserFailure").hidden ? "" : find("#browserFailure").textContent;
  };
  // The cases run on one pane in this order: an error outranks a warning, an unknown code gets
  // general words, a message without a code is shown as it is, a warning appears once the error is
  // gone, and the last case clears what was shown before.
  expect([
    shown({ lastError: "ERR_NAME_NOT_RESOLVED (-105)", warning: "已经点过" }),
    shown({ lastError: "ERR_NEW_KIND" }),
    shown({ lastError: "网页进程异常退出：crashed" }),
    shown({ lastError: "", warning: "已经点过" }),
    shown({ lastError: "", warning: "" }),
  ]).toEqual([
    "找不到这个网站，请检查网址或网络 · ERR_NAME_NOT_RESOLVED (-105)",
    "网页没有打开 · ERR_NEW_KIND",
    "网页进程异常退出：crashed",
    "已经点过",
    "",
  ]);
  pane.close();
});

test("a prepared Douyin post has a draft of its own, and always stops before publishing", async () => {
  const { pane, asked } = await openPane();
  expect(await pane.openDouyinPreview({ title: "没有素材" })).toBe(false);
  // The asset names no kind, and `openDouyinPreview` takes anything but an image for a video,
  // which gives the `postType` expected below.
  expect(
    await pane.openDouyinPreview({ title: "片", aiGenerated: true, asset: { src: "/films/a.mp4" } }),
  ).toBe(true);
  // Two matches are the one film and the one platform: the canvas assets are not offered. The
  // preview box is disabled, so the stop before publishing cannot be switched off.
  expect([
    document.querySelectorAll(".modal [data-asset], .modal [data-platform]").length,
    find("[data-part='preview']").disabled,
  ]).toEqual([2, true]);
  press("[data-submit]");
  await settled();
  expect(asked.publishPost.mock.calls).toMatchObject([
    [
      {
        platform: "douyin",
        postType: "video",
        files: ["/films/a.mp4"],
        submitMode: "preview",
        aiGenerated: true,
      },
    ],
  ]);
});

test("clearing all takes two presses, and a switch between them takes the first back", async () => {
  const { pane, asked } = await openPane();
  await pane.openProfilesModal();
  const pressed = async (selector: string) => {
    press(selector);
    await settled();
  };
  // The first press, made while "default" is active, only arms the button.
  await pressed("[data-clear-all]");
  asked.switchProfile.mockResolvedValue({ ok: true, profile: { name: "second" } });
  // The listing has to name the new active space as well, because the next clearing goes by it.
  asked.profilesCookieStatus.mockResolvedValue({ ok: true, data: { ...STATE, activeProfileId: "second" } });
  await pressed("[data-switch]");
  // Counts as a first press again. Had the earlier one survived the switch, this would clear a
  // space that nobody confirmed.
  await pressed("[data-clear-all]");
  expect(asked.clearProfile).not.toHaveBeenCalled();
  await pressed("[data-clear-all]");
  expect(asked.clearProfile.mock.calls).toEqual([[{ profileId: "second", clearCache: true, reload: true }]]);
});

test("a capture that fails outright is told", async () => {
  const { asked } = await openPane();
  // A rejected promise, not an answer with `ok: false`: the button must be released on this path
  // too.
  asked.captureToCanvas.mockRejectedValue(new Error("gone"));
  press("#browserCapture");
  await settled();
  expect([toast(), find("#browserCapture").disabled]).toEqual(["截屏失败", false]);
});

test("the vision settings send both sections, and the connector's switch follows its state", async () => {
  const { asked } = await openPane();
  const config = {
    mode: "custom",
    gatewayModel: "gemini-4-hydrogen",
    customModel: "eye",
    hasApiKey: true,
    apiKeyMasked: "sk-1••••6789",
  };
  asked.getConfig.mockResolvedValue({ ok: true, data: config });
  asked.list.mockResolvedValue({ ok: true, data: [{ id: "playwright", state: "connected", toolCount: 12 }] });
  press("#browserSettings");
  await settled();
  // In custom mode the gateway section is hidden, and the status line joins the connector's state
  // with its number of tools.
  expect([find("[data-part='gateway']").hidden, find("[data-part='status']").textContent]).toEqual([
    true,
    "已连接 · 12 个工具",
  ]);
  // The connector is listed as connected, so the same switch must now disconnect it.
  press("[data-part='switch']");
  expect(asked.disconnect).toHaveBeenCalledWith({ id: "playwright" });
  find(".modal form").dispatchEvent(new Event("submit"));
  // `gatewayModel` is sent although its section is hidden, so saving one mode keeps the setting of
  // the other.
  expect(asked.saveConfig.mock.calls).toMatchObject([
    [{ mode: "custom", customModel: "eye", gatewayModel: expect.stringContaining("gemini"), apiKey: "" }],
  ]);
});
