// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { frame, key, openPage, press, type } from "../../../tests/support/page";

// Only the toast test swaps in a fake clock. Putting the real one back after each test keeps it
// from stalling later tests, which wait for frames and timeouts.
afterEach(() => void vi.useRealTimers());

const shown = () => document.querySelector("#toastRegion")!.textContent;
const modal = () => document.querySelector<HTMLElement>("#modalRoot")!;

test("a toast stays its whole time, whatever came before it", async () => {
  const replica = await openPage();
  vi.useFakeTimers();
  replica.showToast("一");
  // The second toast comes 2900 ms after the first. It must still stand 2799 ms later and be gone
  // 200 ms after that, at 2999 ms of its own time, so nothing left from the first toast may cut it
  // short.
  vi.advanceTimersByTime(2900);
  replica.showToast("二 <b>", "alert");
  vi.advanceTimersByTime(2799);
  // Reading the literal "<b>" back as text shows that the message was not parsed as markup.
  expect(shown()).toBe("二 <b>");
  expect(document.querySelector(".toast")!.className).toContain("notice");
  vi.advanceTimersByTime(200);
  expect(shown()).toBe("");
});

test("a locked dialog lets nothing else in, and only its own flow ends it", async () => {
  const replica = await openPage();
  const opener = document.querySelector<HTMLElement>("#themeToggle")!;
  opener.focus();
  replica.openModal(`${replica.modalTitle("条款", "book")}<button id="accept">同意</button>`, {
    locked: true,
    hideClose: true,
  });
  await frame();
  // With the close button hidden, the accept button is the one control left, so the focus lands
  // there one frame after opening.
  expect(document.activeElement!.id).toBe("accept");
  // Three ways past the lock are tried in turn: an ordinary dialog on top, the Escape key and a
  // direct close. The old title and button must still be the whole text afterwards.
  replica.openModal("<p>额度不足</p>");
  key("Escape");
  replica.closeModal();
  expect(modal().textContent).toBe("条款同意");

  // Another locked dialog is the exception and does take the place of the one that stands.
  replica.openModal("<p>新条款</p>", { locked: true });
  expect(modal().textContent).toBe("新条款");
});

test("Escape closes the dialog and gives the focus back to where it was first taken", async () => {
  const replica = await openPage();
  const opener = document.querySelector<HTMLElement>("#themeToggle")!;
  opener.focus();
  replica.openModal("<button>一</button>");
  await frame();
  // The second dialog replaces the first while the focus sits on a button inside it. That button
  // goes away with its dialog, so the place to return to must stay the opener outside.
  replica.openModal("<button>二</button>");
  await frame();
  // Gives up a half-written word.
  key("Escape", document.body, { isComposing: true });
  expect(modal().hidden).toBe(false);
  // Nothing behind the dialog hears of it.
  expect(key("Escape")).toBe(false);
  expect(modal().hidden).toBe(true);
  // With the dialog already hidden, the page no longer prevents the default of Escape, and the key
  // passes through.
  expect(key("Escape")).toBe(true);
  expect(document.activeElement).toBe(opener);
});

test("whoever writes in a dialog before it is first drawn keeps the keyboard", async () => {
  const replica = await openPage();
  // The autofocus mark would win on the next frame. Focus that is already inside the dialog by
  // then has to be left alone.
  replica.openModal('<input data-autofocus /><input id="second" />');
  document.querySelector<HTMLElement>("#second")!.focus();
  await frame();
  expect(document.activeElement!.id).toBe("second");
});

test("a double click opens a dialog and touches nothing in it", async () => {
  const replica = await openPage();
  replica.openModal("<button>付款</button>");
  const paid = vi.fn();
  modal().querySelector("button:not([data-close-modal])")!.addEventListener("click", paid);
  const click = (selector: string, detail: number) =>
    modal()
      .querySelector(selector)!
      .dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, detail }));
  // A detail of 2 marks the second click of a double click, whose first click opened the dialog.
  // Neither the backdrop nor the button may act on it.
  click(".modal-backdrop", 2);
  click("button:not([data-close-modal])", 2);
  expect([modal().hidden, paid.mock.calls.length]).toEqual([false, 0]);
  // The button goes first because the click on the backdrop closes the dialog. Both now carry a
  // detail of 1 and count as fresh clicks.
  click("button:not([data-close-modal])", 1);
  click(".modal-backdrop", 1);
  expect([modal().hidden, paid.mock.calls.length]).toEqual([true, 1]);
});

test.each(["Escape", "Tab"])("%s leaves a menu closed and the keyboard on its button", async (name) => {
  const replica = await openPage();
  replica.navigate("projects");
  for (const opener of ["#sortButton", "#createButton", "[data-native-menu='帮助']"]) {
    const button = document.querySelector<HTMLElement>(opener)!;
    button.focus();
    button.click();
    // Opening moves the focus into the menu, so the menu is found from the focused element. If the
    // focus had stayed on the button, there would be no menu to find here.
    const menu = document.activeElement!.closest<HTMLElement>("[role='menu']")!;
    key(name, document.activeElement!);
    expect(menu.hidden).toBe(true);
    // A dispatched Tab does not move the focus by itself, so the test sees the button. In a
    // browser the key would go on from there to the next control.
    expect(document.activeElement).toBe(button);
  }
});

test("an unknown page changes nothing; a known one is the only one shown", async () => {
  const replica = await openPage();
  const visible = () => [...document.querySelectorAll<HTMLElement>(".page")].filter((page) => !page.hidden);
  replica.navigate("settings");
  // No page belongs to "settings", so the home page stays as it was instead of everything being
  // hidden.
  expect(visible().map((page) => page.id)).toEqual(["homePage"]);
  press("[data-route='projects']");
  expect(visible().map((page) => page.id)).toEqual(["projectsPage"]);
  expect(document.querySelector("[aria-current='page']")!.textContent!.trim()).toBe("项目库");
});

test("the theme is kept, follows the system at first, and every picture follows it", async () => {
  const replica = await openPage({ stored: { "kelvo-ui-theme": "dark" } });
  const root = document.documentElement;
  const wordmark = document.querySelector<HTMLImageElement>(".home-wordmark")!;
  expect(root.dataset.theme).toBe("dark");
  expect(wordmark.src).toContain("wordmark-dark");
  press("#themeToggle");
  expect(root.dataset.theme).toBe("light");
  expect(wordmark.src).toContain("wordmark-light");
  // The label names the theme that the next press brings, not the one in force: light now, so it
  // offers dark.
  expect(document.querySelector("#themeToggle")!.getAttribute("aria-label")).toBe("切换深色模式");
  expect(localStorage.getItem("kelvo-ui-theme")).toBe("light");
  expect(replica.state.theme).toBe("light");
});

test("in a browser tab the window buttons explain themselves; a refused action is told", async () => {
  await openPage();
  press("[data-window-action='最小化']");
  expect(shown()).toBe("最小化属于原生窗口能力，网页预览中不会操作真实窗口");
  press("[data-window-action='关闭']");
  expect(modal().textContent).toContain("继续预览");

  // An empty message in the refusal forces the fallback text of the toast.
  const windowAction = vi.fn().mockRejectedValue({ message: "" });
  await openPage({ desktop: { isDesktop: true, windowAction } });
  press("[data-window-action='最大化']");
  expect(windowAction).toHaveBeenCalledWith("toggle-maximize");
  // The refusal arrives through a promise, later than the press itself, hence the wait.
  await vi.waitFor(() => expect(shown()).toBe("窗口操作未完成，请重试"));
});

test("the hidden door unlocks the next visit to the canvas, and only that", async () => {
  const replica = await openPage({ canvas: { getProjectName: () => "画布" } });
  const { state } = replica;
  // Seven presses set the lasting flag alone. The models stay locked until the canvas is next
  // entered.
  for (let click = 0; click < 7; click += 1) press(".home-brand-door");
  expect([state.nsfwUnlocked, state.unlockedModels]).toEqual([true, false]);
  replica.navigate("canvas");
  state.imageModelId = "z-image";
  // Going to the canvas while already there is no new visit: the unlocked models and the chosen
  // one both stay.
  replica.navigate("canvas");
  expect([state.unlockedModels, state.imageModelId]).toEqual([true, "z-image"]);
  // Leaving ends the visit, so the models lock again and the image model falls back to its
  // default.
  replica.navigate("home");
  expect([state.unlockedModels, state.imageModelId]).toEqual([false, "gpt-image-2.6-sunburst"]);
  replica.navigate("canvas");
  // A second visit does not unlock the models again, though the lasting flag is still set.
  expect([state.unlockedModels, replica.isNsfwUnlocked()]).toEqual([false, true]);
});

/** A conversation pane as far as the home prompt needs one. */
async function withConversation(members: Record<string, any>) {
  // The name is read at each call, so a project set by the page shows up in later answers and in
  // the expectations below.
  const canvas = {
    name: "上一张",
    getProjectName: () => canvas.name,
    setProject: (name: string) => {
      canvas.name = name;
    },
    flushSave: vi.fn(),
    setDraft: vi.fn(),
  };
  const replica = await openPage({ canvas });
  document
    .querySelector("#canvasChat, #canvasArea")!
    .insertAdjacentHTML("beforeend", "<textarea id='chatInput'>");
  // The members are laid over the replica once the page is up. The home prompt meets them because
  // it looks them up when something is sent.
  Object.assign(replica, members);
  return { replica, canvas };
}

test("Enter pressed twice while a picture is prepared starts one canvas and one run", async () => {
  let ready = (_: any[]) => {};
  const sendChatMessage = vi.fn(async () => true);
  // The promise stays open until the test calls ready, which leaves time for the second Enter and
  // the press on the button while the first send is still preparing.
  const prepareChatAttachments = vi.fn(() => new Promise<any[]>((resolve) => (ready = resolve)));
  const { replica, canvas } = await withConversation({ sendChatMessage, prepareChatAttachments });
  replica.addChatMention({ id: "a", kind: "image", src: "kelvo-media://media/a.png" }, "home");
  // Copied now, because sending takes these mentions out of the state that the last lines look at.
  const attached = [...replica.state.homeMentions];
  const prompt = document.querySelector<HTMLTextAreaElement>("#homePrompt")!;
  type("#homePrompt", " 一座雨夜的城市 ");
  // Enter with Shift is for a new line and must not send.
  key("Enter", prompt, { shiftKey: true });
  expect(prepareChatAttachments).not.toHaveBeenCalled();
  key("Enter", prompt);
  key("Enter", prompt);
  press("#homeSend");
  await vi.waitFor(() => expect(prepareChatAttachments).toHaveBeenCalled());
  // Added after the send began, this mention is no part of the message. It has to remain on the
  // home page rather than be cleared with the others.
  replica.addChatMention({ id: "late", kind: "text", text: "字" }, "home");
  ready([]);
  await vi.waitFor(() => expect(sendChatMessage).toHaveBeenCalled());
  await frame();

  expect(prepareChatAttachments).toHaveBeenCalledTimes(1);
  // The canvas has been renamed by now, so this is the name of the newly started project and not
  // the one it began with.
  const options = { mentions: attached, skillId: "", projectName: canvas.name };
  // Comparing the whole list of calls proves a single run, and the text arrives without the spaces
  // typed around it.
  expect(sendChatMessage.mock.calls).toEqual([["一座雨夜的城市", options]]);
  expect(replica.state.projects.map((entry) => entry.name)).toEqual([canvas.name]);
  const left = replica.state.homeMentions.map(({ id }) => id);
  expect([replica.state.route, prompt.value, left]).toEqual(["canvas", "", ["late"]]);
});

test("nothing typed on the home page is lost when it cannot be sent", async () => {
  // Only the first preparation fails. The second send gets past it and ends at the message that
  // cannot go out.
  const prepareChatAttachments = vi.fn().mockRejectedValueOnce({ message: "无法读取图片「a」：超时" });
  // Nobody is signed in.
  const { replica, canvas } = await withConversation({ prepareChatAttachments });
  const prompt = document.querySelector<HTMLTextAreaElement>("#homePrompt")!;
  press("#homeSend");
  expect(shown()).toBe("先写下想生成的内容，再按 Enter 发送");

  type("#homePrompt", "一段话");
  replica.addChatMention({ id: "a", kind: "text", text: "字" }, "home");
  press("#homeSend");
  await vi.waitFor(() => expect(shown()).toBe("无法读取图片「a」：超时"));
  // A failure this early leaves no trace: the text stands, no project was made and the page is
  // still home.
  expect([prompt.value, replica.state.projects.length, replica.state.route]).toEqual(["一段话", 0, "home"]);

  press("#homeSend");
  await vi.waitFor(() => expect(shown()).toBe("消息未发送，输入已保留"));
  expect(canvas.setDraft).toHaveBeenCalledWith("一段话");
  // By the second failure the canvas was already open, so the text has become its draft and the
  // mention has moved from the home list to the chat list.
  expect([replica.state.chatMentions.length, replica.state.homeMentions.length]).toEqual([1, 0]);
});
