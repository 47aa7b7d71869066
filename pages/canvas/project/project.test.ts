// @vitest-environment happy-dom

import { beforeEach, expect, test } from "vitest";
import { wholeBridge } from "../../../tests/support/bridge";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";

/**
 * The helpers read these variables when called, so a test that assigns a new canvas to stand for a
 * reloaded page can go on using them. The disk is kept across that, which is what makes such a
 * reload meaningful.
 */
let canvas: Canvas;
let toasts: string[];
let disk: ReturnType<typeof fakeProjects>;

/**
 * The node goes into whatever project the canvas works on at that moment. Inside a landIn callback
 * that is the target project, not the shown one.
 */
const note = (text: string) => canvas.addNode("text", { x: 0, y: 0, text, silent: true })!;
/**
 * Answers undefined when the store has no such project and [] when it has an empty one, so tests
 * can tell a deleted project from an emptied one.
 */
const texts = (name: string) => disk.files.get(name)?.doc.nodes.map((node: any) => node.text);
/**
 * Five milliseconds let pending promise chains run, yet are far fewer than the 600 ms after which
 * an edit is written by itself.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));
/** The store takes a while over the writes from now on; answers how to let the newest end. */
function holdSave() {
  let finish = () => {};
  disk.next.save = () => new Promise<void>((resolve) => (finish = resolve));
  // The variable is read at the time of the call. Returning finish itself would hand out the empty
  // function from above, as no write has begun yet.
  return () => finish();
}

beforeEach(async () => {
  disk = fakeProjects();
  // The bridge must be in place before the canvas is made, because installSaving sets up its
  // timers and page events only when it finds a store at that moment.
  window.kelvoDesktop = wholeBridge({ projects: disk.projects });
  ({ canvas, toasts } = testCanvas());
  canvas.setProject("甲");
  // Until the load has ended, autosave.loaded is false and flushProjectSave declines to write.
  await canvas.whenProjectLoaded();
});

test("every field that the user can change reaches the disk, the view alone does not", async () => {
  const node = note("一");
  await canvas.flushProjectSave();
  // The two voice descriptions are both 400 characters long and begin and end alike; only two
  // characters in the middle differ. A digest made from the length or the ends would take them for
  // the same text.
  const edits: [string, unknown][] = [
    ["prompt", "雨夜".repeat(400)],
    ["references", [{ id: "r", name: "a", src: "x", kind: "image" }]],
    ["url", "https://example.com"],
    ["parentId", "group-1"],
    ["videoSeconds", 9],
    ["audioVoiceDesc", "低沉".repeat(200)],
    ["audioVoiceDesc", `${"低沉".repeat(100)}清亮${"低沉".repeat(99)}`],
  ];
  for (const [field, value] of edits) {
    Object.assign(node, { [field]: value });
    expect(await canvas.flushProjectSave(), field).toBe(true);
  }
  canvas.state.zoom = 2;
  node.isNew = false;
  // Undefined means that the digest is unchanged and no write was begun, whereas a write under way
  // would be answered with a promise.
  expect(canvas.flushProjectSave()).toBeUndefined();
});

test("fields that nobody declares are not written by mistake, yet survive a load and a save", async () => {
  const later = { colourGrade: { lut: "暖", steps: [1, 2] } };
  const reference = { id: "r", name: "a", src: "x", kind: "image", weight: 0.5 };
  const nodes = [{ ...note("一"), ...later, references: [reference] }];
  disk.files.set("乙", { projectId: "id-乙", doc: { nodes, edges: [] } });
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  const [node] = canvas.state.nodes;
  // Undo brings back a snapshot, so the undeclared fields must survive the copying for the history
  // as well as the load and the save.
  canvas.pushHistory();
  node.x = 90;
  canvas.undo();
  canvas.state.nodes[0].text = "二";
  await canvas.flushProjectSave();
  expect(disk.files.get("乙")?.doc.nodes).toMatchObject([{ text: "二", ...later, references: [reference] }]);

  // The type check fails when one of these compiles.
  // @ts-expect-error
  node.videoSecnods = 5;
  // @ts-expect-error
  setFields(node, { videoSecnods: 5 });
  // @ts-expect-error
  canvas.addNode("video", { videoSecnods: 5 });
  // @ts-expect-error
  node.references[0].durationSecs = 5;
});

test("work begun before the stored document arrives is put on top of it", async () => {
  note("旧");
  await canvas.flushProjectSave();
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  // Without its state in memory, 甲 has to be read from the store when it is opened again, which is
  // the load held up below.
  canvas.projectStates.delete("甲");

  let answer = () => {};
  disk.next.load = () => new Promise<void>((resolve) => (answer = resolve));
  canvas.setProject("甲");
  note("新");
  // Even a manual save is declined here: the canvas holds only 新, and writing it now would replace
  // the stored 旧.
  expect(canvas.flushProjectSave("manual")).toBeUndefined();
  answer();
  disk.next.load = undefined;
  await canvas.whenProjectLoaded();
  await canvas.flushProjectSave();
  expect(texts("甲")).toEqual(["旧", "新"]);
});

test("a message that was begun waits in its project", async () => {
  const input = document.querySelector<HTMLTextAreaElement>("#chatInput")!;
  // The third visit finds 甲0, left by the first. It then writes 甲2, which is the text looked for
  // after the reload.
  const seen = ["甲", "乙", "甲"].map((name, index) => {
    canvas.setProject(name);
    const { value } = input;
    input.value = `${name}${index}`;
    return value;
  });
  expect(seen).toEqual(["", "", "甲0"]);

  // The page is loaded anew; 甲 has another name by then.
  await canvas.renameCurrentProject("丙");
  // Leaving the renamed project stores its begun message under 丙. The new canvas below must find
  // it there, and nothing under 甲.
  canvas.setProject("乙");
  ({ canvas } = testCanvas());
  const found = ["丙", "乙", "甲"].map((name) => {
    canvas.setProject(name);
    return document.querySelector<HTMLTextAreaElement>("#chatInput")!.value;
  });
  expect(found).toEqual(["甲2", "乙1", ""]);
});

test("whoever writes to the agent before an opened canvas is first drawn keeps the keyboard", async () => {
  const focused = async (write: boolean) => {
    document.querySelector<HTMLElement>("#chatInput")!.blur();
    canvas.afterNavigate();
    if (write) document.querySelector<HTMLElement>("#chatInput")!.focus();
    // The promise resolves in the next animation frame, so the focus is looked at only after the
    // frame in which the opened canvas may take it.
    await new Promise(requestAnimationFrame);
    return document.activeElement?.id;
  };
  expect([await focused(false), await focused(true)]).toEqual(["canvasViewport", "chatInput"]);
});

test("a message that could not be sent any more waits before the one that was begun", async () => {
  const input = () => document.querySelector<HTMLTextAreaElement>("#chatInput")!;
  canvas.setProject("乙");
  input().value = "乙的";
  canvas.setProject("甲");
  input().value = "甲的";
  // One of the two projects is shown and the other is not. Both must put the unsent message first
  // and keep the begun one after a line break.
  for (const name of ["甲", "乙"]) canvas.keepUnsent(name, { text: "排队", mentions: [] });
  ({ canvas } = testCanvas());
  const found = ["甲", "乙"].map((name) => {
    canvas.setProject(name);
    return input().value;
  });
  expect(found).toEqual(["排队\n甲的", "排队\n乙的"]);
});

test("a stored node without a place does not take the view with it", async () => {
  // The null x and the absent y must both become 0, while the usable width of 200 is kept.
  disk.files.set("乙", { projectId: "b", doc: { nodes: [{ id: "x", type: "text", x: null, width: 200 }] } });
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  expect(canvas.state.nodes[0]).toMatchObject({ x: 0, y: 0, width: 200, height: expect.any(Number) });
});

test("a user whose last work is damaged hears of it, wherever the project is read", async () => {
  const doc = { projectName: "乙", doc: { nodes: [{ id: "x", type: "text", text: "一" }], edges: [] } };
  // Each key is a part of the message that the user must see, and each value is the store's answer
  // to the load. The first recovers an older document; the second has nothing to offer.
  const answers = {
    再前一次的版本: { ok: true, recovered: true, projectId: "b", folderId: "", doc },
    内容读不出来: { ok: false, empty: true, damaged: true, error: { code: "NO_PROJECT", message: "找不到" } },
  };
  disk.files.set("乙", { projectId: "b", doc: doc.doc });
  for (const [told, answer] of Object.entries(answers)) {
    const reads = [() => canvas.setProject("乙"), () => canvas.landIn("乙", "generation", () => note("新"))];
    for (const read of reads) {
      disk.next.load = () => answer;
      // The array is emptied in place, because the canvas goes on adding to this very one.
      toasts.length = 0;
      await read();
      await expect.poll(() => toasts.at(0)).toContain(told);
      disk.next.load = undefined;
      canvas.setProject("甲");
      // Leaving puts 乙 in memory, so its state is removed after the switch. Otherwise the next
      // round would not ask the store and no message could come.
      canvas.projectStates.delete("乙");
    }
  }
});

test("a project that cannot be read now is neither emptied nor written by a result that lands in it", async () => {
  note("旧");
  await canvas.flushProjectSave();
  canvas.setProject("乙");
  canvas.projectStates.delete("甲");
  disk.next.load = () => ({ ok: false, error: { code: "READ_FAILED", message: "磁盘忙" } });
  await expect(canvas.landIn("甲", "generation", () => note("结果"))).rejects.toMatchObject({
    message: "磁盘忙",
  });
  expect(texts("甲")).toEqual(["旧"]);
});

test("leaving during a write, or with a failed one, loses nothing", async () => {
  note("一");
  const finish = holdSave();
  void canvas.flushProjectSave();
  await settled();
  note("二");
  canvas.setProject("乙");
  // The write asked for on leaving waits its turn behind the held one, so it meets this failure
  // although it was requested a line earlier. 二 is then kept in memory alone until 甲 is opened
  // again.
  disk.next.save = () => ({ ok: false, error: { code: "WRITE_FAILED", message: "磁盘已满" } });
  finish();
  await settled();
  expect(toasts.at(-1)).toBe("画布没能自动保存：磁盘已满");
  disk.next.save = undefined;
  canvas.setProject("甲");
  await canvas.flushProjectSave();
  expect(texts("甲")).toEqual(["一", "二"]);
});

// Each row gives the store's error, whether the page asks its user to stay, and the end of the
// message. The last row has the advice that reportSave adds for PROJECT_OWNER_DENIED.
test.each([
  [undefined, false, ""],
  [{ code: "WRITE_FAILED", message: "磁盘已满" }, true, "磁盘已满"],
  [{ code: "PROJECT_OWNER_DENIED", message: "没有权限" }, true, "没有权限。换回原账号，或把内容复制到新画布"],
])("whoever leaves after a save that ended with %o is asked: %s", async (error, asks, told) => {
  note("一");
  if (error) disk.next.save = () => ({ ok: false, error });
  await canvas.flushProjectSave();
  expect(toasts.at(-1) ?? "").toBe(told && `画布没能自动保存：${told}`);
  // This edit makes the digest differ again, even after the successful save. The document is
  // short, so only an earlier failure leads to the question.
  note("二");
  // preventDefault has no effect on an event that is not cancelable, and defaultPrevented would
  // then stay false in every row.
  const leaving = new Event("beforeunload", { cancelable: true });
  window.dispatchEvent(leaving);
  expect(leaving.defaultPrevented).toBe(asks);
});

test("work begun in a project that could not be read yet is saved after the user has left it", async () => {
  const quickcut = { title: "旧的剪辑", tracks: [{ id: "v", clips: [{ id: "c" }] }] };
  const nodes = [{ id: "x", type: "text", text: "旧" }];
  disk.files.set("乙", { projectId: "b", doc: { nodes, quickcut } });
  disk.next.load = () => ({ ok: false, error: { code: "READ_FAILED", message: "磁盘忙" } });
  canvas.setProject("乙");
  note("新");
  // The editor was opened, and there was nothing in it.
  canvas.state.quickcut = { title: "视频剪辑", tracks: [] };
  canvas.setProject("甲");
  disk.next.load = undefined;
  // The later attempt reads 乙 at last, puts the stored nodes first and adds the new one. Polling
  // is needed because nothing here hands out the promise of that write.
  await expect.poll(() => texts("乙")).toEqual(["旧", "新"]);
  // An editor state without tracks counts as nothing to keep, so the stored clips must not give
  // way to it.
  expect(disk.files.get("乙")?.doc.quickcut.title).toBe("旧的剪辑");
});

test("a page that goes while it writes still sends the last edit", async () => {
  note("一");
  const finish = holdSave();
  void canvas.flushProjectSave();
  await settled();
  note("二");
  // Only the first write stays held. The one sent on pagehide goes straight to the store instead
  // of taking a turn, so it must be on disk before finish is called.
  disk.next.save = undefined;
  window.dispatchEvent(new Event("pagehide"));
  await settled();
  expect(texts("甲")).toEqual(["一", "二"]);
  finish();
});

test("a canvas that was emptied stays empty, however soon its user or the page goes", async () => {
  for (const leave of [() => canvas.setProject("乙"), () => window.dispatchEvent(new Event("pagehide"))]) {
    canvas.setProject("甲");
    note("一");
    await canvas.flushProjectSave();
    // A non-empty history marks the project as edited. Without it, wouldErase would find 一 in the
    // store and skip the empty document, for leaving and unloading alike.
    canvas.pushHistory();
    canvas.state.nodes = [];
    leave();
    await settled();
    expect(texts("甲")).toEqual([]);
  }
});

test("a project that its user has left goes on in the copy that the store made of it", async () => {
  note("一");
  await canvas.flushProjectSave();
  note("二");
  let answer = (_: unknown) => {};
  disk.next.save = () => new Promise((resolve) => (answer = resolve));
  void canvas.flushProjectSave();
  await settled();
  note("三");
  canvas.setProject("乙");
  disk.next.save = undefined;
  // The test plays the store here: the held save gets its answer by hand, so the file that the
  // answer speaks of has to be made as well.
  disk.files.set("甲 副本", { projectId: "copy", doc: { nodes: [] } });
  answer({ ok: true, projectId: "copy", copiedTo: "甲 副本" });
  await settled();
  // The held write contained 一 and 二, but was answered without being carried out under the old
  // name. The write from leaving looks up its name when its turn comes, and so brings all three
  // notes into the copy.
  expect([texts("甲"), texts("甲 副本")]).toEqual([["一"], ["一", "二", "三"]]);
});

test("a project that is opened while the store makes a copy of it is saved into that one copy", async () => {
  disk.files.set("乙", { projectId: "b", doc: { nodes: [{ id: "x", type: "text", text: "一" }] } });
  let answer = (_: unknown) => {};
  disk.next.save = () => new Promise((resolve) => (answer = resolve));
  void canvas.landIn("乙", "generation", () => note("二"));
  await settled();
  canvas.setProject("乙");
  disk.next.save = undefined;
  disk.files.set("乙 副本", { projectId: "copy", doc: { nodes: [] } });
  const registered: string[][] = [];
  // Records the shown name along with the registered one: the canvas must already have moved to
  // the copy when the name is registered, and that must happen once.
  canvas.ui.registerProject = (name) => {
    registered.push([name, canvas.state.projectName]);
    return name;
  };
  answer({ ok: true, projectId: "copy", copiedTo: "乙 副本" });
  await settled();
  expect(registered).toEqual([["乙 副本", "乙 副本"]]);
  note("三");
  // The project was read in the background and opened afterwards, yet it must now be written under
  // the copy's name and id; with those of 乙, this save would go astray.
  expect(await canvas.flushProjectSave()).toBe(true);
  expect(texts("乙 副本")).toEqual(["一", "二", "三"]);
});

test("a refused rename keeps the old name, and the project can still be saved", async () => {
  disk.files.set("乙", { projectId: "other", doc: { nodes: [{ id: "x", text: "别人的" }] } });
  note("一");
  await canvas.flushProjectSave();
  // The answer is the name in force after the attempt, not the one asked for.
  expect(await canvas.renameCurrentProject("乙")).toBe("甲");
  expect(toasts.at(-1)).toBe("已存在项目「乙」");
  note("二");
  expect(await canvas.flushProjectSave()).toBe(true);
  expect([texts("甲"), texts("乙")]).toEqual([["一", "二"], ["别人的"]]);
});

test("a name that another project of this page has is refused, and its results stay its own", async () => {
  disk.files.set("乙", { projectId: "b", doc: { nodes: [{ id: "x", type: "text", text: "别人的" }] } });
  disk.next.save = () => ({ ok: false, error: { code: "WRITE_FAILED", message: "磁盘已满" } });
  // The failed write leaves 结果 in memory only, which makes 乙 a project that this page knows. 丙
  // exists on disk alone, so the two refusals below have different grounds.
  await canvas.landIn("乙", "generation", () => note("结果"));
  disk.next.save = undefined;
  disk.files.set("丙", { projectId: "c", doc: { nodes: [{ id: "y", type: "text", text: "丙的" }] } });
  note("一");
  await canvas.flushProjectSave();
  // The page works on the one; the other is known to the store alone.
  for (const name of ["乙", "丙"]) {
    expect(await canvas.renameCurrentProject(name)).toBe("甲");
    await canvas.landIn(name, "generation", () => note("更多"));
  }
  expect(await canvas.renameProject("乙", "甲")).toBe(false);
  expect([texts("甲"), texts("乙"), texts("丙")]).toEqual([
    ["一"],
    ["别人的", "结果", "更多"],
    ["丙的", "更多"],
  ]);
});

test("results find a renamed project, and a new one of the old name stays its own", async () => {
  note("一");
  await canvas.flushProjectSave();
  expect(await canvas.renameCurrentProject("乙")).toBe("乙");
  // The old name still leads to the renamed project, as long as no new project has taken it.
  await canvas.landIn("甲", "generation", () => note("迟到"));
  expect(texts("乙")).toEqual(["一", "迟到"]);
  canvas.setProject("甲");
  await canvas.landIn("甲", "generation", () => note("新画布"));
  expect(texts("甲")).toEqual(["新画布"]);
  await canvas.renameCurrentProject("丙");
  // Going from 甲 to 丙 and back must not leave two names that point at each other. Resolving 甲 has
  // to end at 甲.
  await canvas.renameCurrentProject("甲");
  expect(canvas.resolveProjectName("甲")).toBe("甲");
});

test("a project that is not shown is renamed whole, opened at once, and found by late results", async () => {
  const chats: Record<string, any[]> = {};
  const ui = {
    exportChatHistory: (name: string) => chats[name] ?? [],
    restoreChatSession: (name: string, entries: any[]) => void (chats[name] = entries),
  };
  Object.assign(window.replica!, ui);
  const chatHistory = [{ role: "user", content: "你好" }];
  disk.files.set("乙", {
    projectId: "b",
    doc: { nodes: [{ id: "x", type: "text", text: "一" }], chatHistory },
  });
  // Chats are kept by name outside the canvas, so the caller's callback carries them to the new
  // name. The same callback is needed to bring them back after a refusal.
  const follow = (from: string, to: string) => void (chats[to] = chats[from]);

  const waiting: ((_?: unknown) => void)[] = [];
  disk.next.save = () => new Promise((resolve) => waiting.push(resolve));
  const renamed = canvas.renameProject("乙", "丙", follow);
  await settled();
  canvas.setProject("丙");
  // There is no wait for a load here: the project must come from memory, since the store has not
  // yet taken the name 丙.
  expect(canvas.state.nodes.map((node) => node.text)).toEqual(["一"]);
  disk.next.save = undefined;
  for (const answer of waiting) answer();
  expect(await renamed).toBe(true);
  canvas.setProject("甲");
  await canvas.landIn("乙", "generation", () => note("迟到"));
  expect(texts("丙")).toEqual(["一", "迟到"]);
  expect(disk.files.get("丙")?.doc.chatHistory).toEqual(chatHistory);

  // The name is taken on disk, so this rename fails. Results for 丙 must still find their project
  // afterwards.
  disk.files.set("丁", { projectId: "d", doc: { nodes: [] } });
  expect(await canvas.renameProject("丙", "丁")).toBe(false);
  expect(toasts.at(-1)).toBe("改名没能写到磁盘，内容保留在原名下");
  await canvas.landIn("丙", "generation", () => note("再来"));
  expect(texts("丙")).toEqual(["一", "迟到", "再来"]);
});

test("a second rename, begun before the first is refused, renames the same project", async () => {
  note("一");
  await canvas.flushProjectSave();
  disk.files.set("乙", { projectId: "b", doc: { nodes: [{ id: "x", type: "text", text: "别人的" }] } });
  // Maps the name of the second rename to the answer given to the first. With undefined the store
  // decides for itself, and it refuses because 乙 belongs to another project.
  const refusals = { 丙: undefined, 丁: { ok: false, error: { code: "WRITE_FAILED", message: "磁盘已满" } } };
  let name = "甲";
  const follow = (_: string, to: string) => void (name = to);
  for (const [final, refusal] of Object.entries(refusals)) {
    // A timed save may come between, and must be answered as well.
    const waiting: ((_?: unknown) => void)[] = [];
    disk.next.save = () => new Promise((resolve) => waiting.push(resolve));
    const first = canvas.renameProject(name, "乙", follow);
    await settled();
    // By now follow has set name to 乙, although the store has not agreed. The second rename must
    // mean the project moved there by the first, not the stored one called 乙.
    const second = canvas.renameProject(name, final, follow);
    disk.next.save = undefined;
    for (const answer of waiting) answer(refusal);
    expect([await first, await second, name]).toEqual([false, true, final]);
    expect([texts("乙"), texts(final)]).toEqual([["别人的"], ["一"]]);
  }
});

test("writes that wait meet a rename in order, and a new project of the old name is empty", async () => {
  note("一");
  const writes: (() => void)[] = [];
  const finish = () => writes.forEach((end) => void end());
  disk.next.save = () => new Promise<void>((resolve) => writes.push(resolve));
  canvas.setProject("乙");
  await settled();
  // Later writes are no longer held themselves, but wait their turn behind the held one. The queue
  // then has 二 for the old name, followed by the rename.
  disk.next.save = undefined;
  void canvas.landIn("甲", "generation", () => note("二"));
  await settled();
  const renamed = canvas.renameProject("甲", "丙");
  await settled();
  canvas.setProject("甲");
  note("新");
  finish();
  expect(await renamed).toBe(true);
  await canvas.whenProjectLoaded();
  expect(await canvas.flushProjectSave()).toBe(true);
  // While the rename waits, storedName turns 丙 back into 甲, so 二 is written where the store still
  // has the project. Only then does it move, which leaves 甲 free for 新. No toasts means that
  // nothing was refused on the way.
  expect([texts("丙"), texts("甲"), toasts]).toEqual([["一", "二"], ["新"], []]);
});

/** Has the store refuse a new name for 甲; `meanwhile` runs while it has not answered yet. */
async function refuseRename(meanwhile: () => void, follow?: (from: string, to: string) => void) {
  const waiting: ((answer: unknown) => void)[] = [];
  disk.next.save = () => new Promise((resolve) => waiting.push(resolve));
  const renamed = canvas.renameProject("甲", "乙", follow);
  await settled();
  meanwhile();
  // Set before the answers go out, so that whatever is written as a result of the refusal
  // succeeds.
  disk.next.save = undefined;
  for (const answer of waiting) answer({ ok: false, error: { code: "WRITE_FAILED", message: "磁盘已满" } });
  expect(await renamed).toBe(false);
  await settled();
}

test.each(["甲 2", "丙"])(
  "a refused name and a new project of the old one lose no work; shown: %s",
  async (shown) => {
    const chats: Record<string, string> = { 甲: "旧" };
    // Unlike a copy, this move removes the source. A callback run in the wrong order would
    // therefore lose a chat or overwrite one.
    const follow = (from: string, to: string) => {
      chats[to] = chats[from];
      delete chats[from];
    };
    // When the refused project takes 甲 back, the new project of that name must move. This carries
    // its chat along and answers the name it gets.
    const giveWay = (name: string) => {
      follow(name, "甲 2");
      return "甲 2";
    };
    Object.assign(window.replica!, { giveWay });
    note("一");
    await canvas.flushProjectSave();
    let mark = "";
    await refuseRename(() => {
      canvas.setProject("甲");
      chats.甲 = "新";
      note("新");
      // The mark is taken while the new project is called 甲. It must lead to 甲 2 later, whereas
      // the plain name leads to the project that came back.
      mark = canvas.projectMark();
      if (shown === "丙") canvas.setProject(shown);
    }, follow);
    await canvas.landIn(mark, "generation", () => note("结果"));
    await canvas.landIn("甲", "generation", () => note("迟到"));
    expect([canvas.state.projectName, texts("甲"), texts("甲 2")]).toEqual([
      shown,
      ["一", "迟到"],
      ["新", "结果"],
    ]);
    expect(chats).toEqual({ 甲: "旧", "甲 2": "新" });
  },
);

// The second column is what the file 甲 holds at the end. Deleting 甲 means the new project, so the
// old one returns with 一; deleting 乙 means the renamed one, whose file must go despite the
// refusal.
test.each([
  ["甲", ["一"]],
  ["乙", undefined],
])(
  "while a new name for 甲 is being refused, the deletion of %s takes only that project",
  async (deleted, left) => {
    note("一");
    await canvas.flushProjectSave();
    canvas.setProject("丙");
    await refuseRename(() => {
      canvas.setProject("甲");
      canvas.setProject("丙");
      canvas.forgetProject(deleted);
    });
    expect(texts("甲")).toEqual(left);
  },
);

test("a deleted project does not come back", async () => {
  note("一");
  await canvas.flushProjectSave();
  canvas.forgetProject("甲");
  canvas.setProject("乙");
  // A late result has nowhere to go and must not create the file again.
  await canvas.landIn("甲", "generation", () => note("迟到"));
  await settled();
  expect(disk.files.has("甲")).toBe(false);
  // Opening the name again ends its state of being forgotten, so the new project starts empty and
  // can be saved.
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
  expect(canvas.state.nodes).toHaveLength(0);
  note("新");
  expect(await canvas.flushProjectSave()).toBe(true);

  // Its new name reaches the store only after it has been deleted under it.
  canvas.setProject("乙");
  const finish = holdSave();
  void canvas.landIn("甲", "generation", () => note("结果"));
  await settled();
  disk.next.save = undefined;
  const renamed = canvas.renameProject("甲", "丙");
  await settled();
  // The held write and the rename are still queued. A deletion done only now would be undone by
  // them, so forgetStored also queues one that runs after them.
  canvas.forgetProject("丙");
  finish();
  await renamed;
  await settled();
  expect([...disk.files.keys()]).toEqual([]);
});

test("a deletion takes only its own project, whoever has had or gets the name", async () => {
  note("一");
  await canvas.flushProjectSave();
  canvas.setProject("乙");
  // A write of an unrelated project blocks the queue, which keeps the rename below from reaching
  // the store.
  const finish = holdSave();
  void canvas.landIn("乙", "generation", () => note("结果"));
  await settled();
  disk.next.save = undefined;

  // The store still knows the renamed project as 甲, which is the name of a new one by now.
  const renamed = canvas.renameProject("甲", "丙");
  await settled();
  canvas.setProject("甲");
  // This means the new, empty 甲. The immediate deletion is left out because renaming.from is 甲, so
  // the file with 一 stays.
  canvas.forgetProject("甲");
  await settled();
  expect(texts("甲")).toEqual(["一"]);

  canvas.setProject("乙");
  // Opening 甲 once more means that the name is in use again. The queued deletion checks this when
  // its turn comes and leaves the file alone.
  canvas.setProject("甲");
  finish();
  expect(await renamed).toBe(true);
  await disk.projects.save({ projectName: "甲", doc: { nodes: [{ text: "新" }] } });
  await settled();
  expect([texts("丙"), texts("甲")]).toEqual([["一"], ["新"]]);
});

test("a result lands in its own project while another is shown", async () => {
  const node = note("一");
  const other = "乙";
  await canvas.flushProjectSave();
  canvas.setProject(other);
  await canvas.landIn("甲", "generation", () => {
    // Within the callback nodeById looks among the nodes of 甲, although 乙 is on screen and stays
    // empty.
    canvas.nodeById(node.id)!.text = "完成";
  });
  expect(canvas.state.nodes).toHaveLength(0);
  expect(texts("甲")).toEqual(["完成"]);
});

test("work under way stays with its project when the name goes to another", async () => {
  note("一");
  await canvas.flushProjectSave();
  // A mark belongs to the project and not to its name. The plain name 甲 would lead to the new
  // project after the switch below.
  const mark = canvas.projectMark();
  expect(await canvas.renameCurrentProject("乙")).toBe("乙");
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
  await canvas.landIn(mark, "import", () => note("迟到"));
  expect([texts("乙"), canvas.state.nodes.length]).toEqual([["一", "迟到"], 0]);
  canvas.forgetProject("乙");
  // Once its project has been deleted, a mark leads nowhere: landIn answers undefined instead of
  // falling back on the shown project.
  expect(await canvas.landIn(mark, "import", () => note("无处可去"))).toBeUndefined();
});

test("an old document's rows are laid in columns once, a user's own rows never", async () => {
  // An x of 7 shows that the layout has run; the stored places are 1 and 0.
  canvas.hooks.relayout.add(() => {
    for (const node of canvas.state.nodes) node.x = 7;
    return canvas.state.nodes.length;
  });
  const open = async (name: string) => {
    canvas.setProject(name);
    await canvas.whenProjectLoaded();
    const [node] = canvas.state.nodes;
    // Clearing the states makes the next opening read the document from the store again.
    canvas.projectStates.clear();
    return node;
  };
  disk.files.set("旧", { projectId: "old", doc: { nodes: [{ ...note("一"), x: 1 }], edges: [] } });
  await canvas.flushProjectSave();
  // A result that lands there before its user comes is no opening.
  await canvas.landIn("旧", "agent", () => void (canvas.state.nodes[0].text = "二"));
  canvas.projectStates.clear();
  expect(await open("旧")).toMatchObject({ text: "二", x: 7 });
  // The layout can be undone, which brings x back to 1. Once that is saved, the next opening must
  // respect it and not lay the rows out again.
  canvas.undo();
  await canvas.flushProjectSave();
  expect((await open("甲")).x).toBe(0);
  expect((await open("旧")).x).toBe(1);
  // What an agent lays in a project that it has just made is not old.
  disk.files.set("新", { projectId: "new", doc: { nodes: [], edges: [] } });
  await canvas.landIn("新", "agent", () => note("三"));
  canvas.projectStates.clear();
  expect((await open("新")).x).toBe(0);
});
