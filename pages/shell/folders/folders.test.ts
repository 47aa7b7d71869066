// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { key, openPage, press, type } from "../../../tests/support/page";

const folder = (id: string, fields = {}) => ({
  id,
  name: `文件夹 ${id}`,
  rootPath: `/work/${id}`,
  collapsed: false,
  defaultOutputSubdir: "outputs",
  exists: true,
  ...fields,
});
const project = (name: string, folderId = "") => ({ id: `id-${name}`, name, folderId });

const shown = () => document.querySelector("#toastRegion")!.textContent;
const modal = () => document.querySelector<HTMLElement>("#modalRoot")!;
/**
 * Submits the form without pressing its button, so the page's own handler runs just as it does for
 * the Enter key.
 */
const submit = () => modal().querySelector("form")!.requestSubmit();

/** A folder store that agrees to everything, unless told otherwise. */
function fakeDesktop(answers: Record<string, any> = {}) {
  const folders = [folder("a"), folder("b", { collapsed: true })];
  // Answers with folder a whatever was asked. As one spy it lets a test check that the settings
  // were sent.
  const agree = vi.fn(async () => ({ ok: true, data: { folder: folders[0], folders } }));
  // Overrides for projects are split off and merged into that half of the bridge; all the others
  // land in workspace. Both are spread last, so they win over the agreeable defaults.
  const { projects, ...own } = answers;
  return {
    projects: {
      list: async () => ({ ok: true, projects: [] }),
      setFolder: vi.fn(async () => ({ ok: true })),
      save: vi.fn(async () => ({ ok: true })),
      ...projects,
    },
    workspace: {
      folders: async () => ({ ok: true, data: folders }),
      updateFolder: agree,
      removeFolder: vi.fn(async () => ({ ok: true, data: { folders: folders.slice(1) } })),
      saveContext: vi.fn(async (_request: any) => ({ ok: true, data: { folders } })),
      ...own,
    },
  };
}

async function open(desktop: any, projects: any[] = [], canvas?: any) {
  const stored = {
    "kelvo-projects-v1": projects,
    "kelvo-folders-v1": [folder("a"), folder("b", { collapsed: true })],
  };
  return openPage({ desktop, canvas, stored });
}

/**
 * An empty content stands for a file that does not exist, so exists follows from it and need not
 * be given.
 */
const context = (content: string, truncated = false) => ({
  ok: true,
  data: { content, truncated, exists: content !== "" },
});
/**
 * For typed, undefined leaves the editor alone and "" clears it. For written, undefined means that
 * saveContext must not be called at all, while "" is a real write of an empty file. The line-end
 * case types "一\n三" over a file that uses \r\n and expects "一\r\n三".
 */
const cases: [what: string, read: any, typed: string | undefined, written: string | undefined][] = [
  ["unchanged text with Windows line ends", context("一\r\n二\r\n"), undefined, undefined],
  ["no file, nothing typed", context(""), undefined, undefined],
  ["a read that failed", { ok: false, error: "磁盘忙" }, "新", undefined],
  ["a file that was read in part", context("开头", true), "新", undefined],
  ["a change keeps the file's line ends", context("一\r\n"), "一\n三", "一\r\n三"],
  ["deliberate clearing", context("一"), "", ""],
];
test.each(cases)("folder settings and the context file: %s", async (_, read, typed, written) => {
  const desktop = fakeDesktop({ readContext: vi.fn(async () => read) });
  const replica = await open(desktop);
  await replica.openFolderSettingsModal!(replica.state.folders[0]);
  // The button may name KELVO.md only if the file was read whole, since in the other cases saving
  // leaves it alone.
  const promised = modal().querySelector("[type='submit']")!.textContent!.includes("KELVO.md");
  expect(promised).toBe(read.ok && !read.data.truncated);
  if (typed !== undefined) type("#folderContext", typed);
  submit();
  // The dialog closes in every case, also after a failed read: the folder's own settings are saved
  // regardless of the context file.
  await vi.waitFor(() => expect(modal().hidden).toBe(true));
  expect(desktop.workspace.updateFolder).toHaveBeenCalled();
  // Comparing the full list of calls also catches a write too many, not just a wrong one.
  expect(desktop.workspace.saveContext.mock.calls.map(([request]) => request.content)).toEqual(
    written === undefined ? [] : [written],
  );
});

test("settings saved before the context file was read leave it alone; a refusal keeps what was typed", async () => {
  // Holds the resolver of the latest read, so the test decides when that read ends. It starts as a
  // function that does nothing.
  let answer = (_: any) => {};
  const desktop = fakeDesktop({ readContext: () => new Promise((resolve) => (answer = resolve)) });
  const replica = await open(desktop);
  // Not awaited, because the read stays pending until answer() is called. The form can be
  // submitted before that.
  void replica.openFolderSettingsModal!(replica.state.folders[0]);
  submit();
  await vi.waitFor(() => expect(shown()).toBe("已保存项目设定"));
  expect(desktop.workspace.saveContext).not.toHaveBeenCalled();

  void replica.openFolderSettingsModal!(replica.state.folders[0]);
  answer(context("旧"));
  await vi.waitFor(() => expect(modal().querySelector("textarea")!.value).toBe("旧"));
  type("#folderContext", "新写的");
  // Refuses one write; the save further down meets the agreeable default again.
  desktop.workspace.saveContext.mockRejectedValueOnce(new Error());
  submit();
  // Saving reads the file once more, and the resolver for that read exists only after the save has
  // begun. Answering inside the wait therefore hits it on some try; resolving a settled promise
  // again does nothing.
  await vi.waitFor(() => {
    answer(context("旧"));
    expect(shown()).toBe("保存 KELVO.md 失败");
  });
  // Escape keeps the text, where the cancel button would throw it away. The file still reads "旧"
  // at the next opening, so the draft is put back over it.
  key("Escape");
  void replica.openFolderSettingsModal!(replica.state.folders[0]);
  answer(context("旧"));
  await vi.waitFor(() => expect(modal().querySelector("textarea")!.value).toBe("新写的"));
  submit();
  await vi.waitFor(() => {
    answer(context("旧"));
    expect(shown()).toBe("已保存项目设定与 KELVO.md");
  });
});

test("what another program wrote into the context file meanwhile is never replaced", async () => {
  // Plays the file on disk: each read takes its present value and each save replaces it. Assigning
  // to it in the test is the other program's write.
  let file = "一";
  const saveContext = vi.fn(async ({ content }: any) => {
    file = content;
    return { ok: true, data: {} };
  });
  const replica = await open(fakeDesktop({ readContext: async () => context(file), saveContext }));
  const editor = () => modal().querySelector("textarea")!;
  await replica.openFolderSettingsModal!(replica.state.folders[0]);
  type("#folderContext", "我写的");
  // Changed after the dialog read "一" and before the save, which is the moment the save has to
  // notice.
  file = "别人写的";
  submit();
  await vi.waitFor(() => expect(shown()).toMatch("刚在别处改过"));
  // Nothing was written, and the editor now holds both texts with a blank line between them, the
  // foreign one first. The user can settle it and save again.
  expect([file, editor().value]).toEqual(["别人写的", "别人写的\n\n我写的"]);

  key("Escape");
  // The file has changed yet again, so the draft no longer fits what the field begins with. The
  // new content is shown and the draft waits behind a button.
  file = "又改了";
  await replica.openFolderSettingsModal!(replica.state.folders[0]);
  expect(editor().value).toBe("又改了");
  type("#folderContext", "又改了。");
  press("[data-append-draft]");
  submit();
  // The draft is the joined text from before, "别人写的\n\n我写的". It is added after the typed "又改了。"
  // with a blank line, so no one's words are lost.
  await vi.waitFor(() => expect(file).toBe("又改了。\n\n别人写的\n\n我写的"));
});

test("a project moves once the store agrees; one that was never written gets its entry first", async () => {
  // The first move meets a full disk, the second a project the store does not know, and whatever
  // follows is agreed to. The two refusals must lead to different behaviour.
  const setFolder = vi
    .fn(async (): Promise<any> => ({ ok: true }))
    .mockResolvedValueOnce({ ok: false, error: { code: "WRITE_FAILED", message: "磁盘已满" } })
    .mockResolvedValueOnce({ ok: false, error: { code: "NO_PROJECT", message: "" } });
  const desktop = fakeDesktop({ projects: { setFolder } });
  const replica = await open(desktop, [project("甲", "a")]);
  const moveToB = () => {
    replica.openMoveProjectModal!(replica.state.projects[0]);
    press("[data-move-target='b']");
  };
  moveToB();
  await vi.waitFor(() => expect(shown()).toBe("磁盘已满"));
  // The project stays in folder a after the refusal: the page does not run ahead of the store.
  expect(replica.projectFolderId("甲")).toBe("a");

  moveToB();
  await vi.waitFor(() => expect(shown()).toBe("已将「甲」移入「文件夹 b」"));
  // One save in all: the full disk caused none, and the unknown project caused one that already
  // carries the new folder. createOnly must be part of it.
  expect(desktop.projects.save.mock.calls).toEqual([
    [expect.objectContaining({ projectName: "甲", folderId: "b", createOnly: true })],
  ]);
  expect(replica.projectFolderId("甲")).toBe("b");
});

test("removing a folder frees its projects and whatever pointed at it", async () => {
  const desktop = fakeDesktop();
  const replica = await open(desktop, [project("甲", "a"), project("乙", "b")]);
  // Awaited before the state is set, so that the sync is over when the filter and the selection
  // point at folder a.
  await replica.syncFoldersFromDisk();
  Object.assign(replica.state, { activeFolderFilter: "a", selectedFolderId: "a" });
  press("[data-folder-menu='a']");
  press("[data-folder-ctx='remove']");
  expect(modal().textContent).toContain("该文件夹下的 1 个画布将自动移回「未分组」");
  press("[data-confirm]");
  await vi.waitFor(() => expect(shown()).toBe("已从列表移除「文件夹 a」（硬盘文件未变动）"));
  expect(replica.state).toMatchObject({ activeFolderFilter: "all", selectedFolderId: "" });
  // Only 甲 loses its folder; 乙 keeps b. This matches the count of 1 in the question above.
  expect(replica.state.projects.map((entry) => entry.folderId)).toEqual(["", "b"]);
});

test("the folder menu opens at its button, closes at the second press, and stays inside the window", async () => {
  await open(fakeDesktop());
  const menu = document.querySelector<HTMLElement>("#folderContextMenu")!;
  // Pressing another folder's button while the menu is open moves it there; the same button again
  // closes it.
  press("[data-folder-menu='a']");
  press("[data-folder-menu='b']");
  expect([menu.hidden, menu.dataset.folderId]).toEqual([false, "b"]);
  press("[data-folder-menu='b']");
  expect(menu.hidden).toBe(true);

  const header = document.querySelector("[data-folder-id='a'] > .folder-header")!;
  // A point far beyond the right edge and 10 pixels above the lower one, so both directions must
  // be corrected. In a window 1000 high the press lies at 990 and the menu's top is expected at
  // 772.
  const point = { clientX: 5000, clientY: window.innerHeight - 10, bubbles: true };
  header.dispatchEvent(new MouseEvent("contextmenu", point));
  expect(menu.style.top).toBe(`${window.innerHeight - 228}px`);
  expect(menu.style.left).toBe(`${window.innerWidth - 192}px`);
});

test("a folder's files are found by kind and by any part of their path", async () => {
  // The name is the last part of the path: "Shots/Cover.png" gives "Cover.png". A search for the
  // directory can therefore match by rel alone.
  const file = (rel: string, kind: string) => ({
    rel,
    kind,
    name: rel.split("/").at(-1),
    absPath: `/${rel}`,
  });
  const items = [file("Shots/Cover.png", "image"), file("脚本.docx", "doc"), file("说明.txt", "text")];
  const listAssets = vi.fn(async (): Promise<any> => ({ ok: true, data: { items } }));
  const replica = await open(fakeDesktop({ listAssets }));
  await replica.openFolderAssetsModal!(replica.state.folders[0]);
  const names = () => [...modal().querySelectorAll(".asset > strong")].map((name) => name.textContent);
  press("[data-asset-kind='doc']");
  expect(names()).toEqual(["脚本.docx", "说明.txt"]);
  // The document filter is still on, so the picture in Shots stays hidden although its path
  // matches. Switching to all kinds then shows it without typing again.
  type(".asset-tools input", "shots");
  expect(modal().textContent).toContain("没有匹配的素材文件。");
  press("[data-asset-kind='all']");
  expect(names()).toEqual(["Cover.png"]);

  // Holds for the refresh alone; the listing at opening had already used the default answer.
  listAssets.mockResolvedValueOnce({ ok: false, error: "本地目录不存在" });
  press("[data-refresh]");
  await vi.waitFor(() => expect(modal().textContent).toContain("本地目录不存在"));
});

test("a file goes to a new canvas of its folder, the next to the same one, and a document into the message", async () => {
  const file = { rel: "a.md", name: "a.md", absPath: "/work/a/a.md", kind: "text" };
  // One character more than the 120,000 that are expected in the attachment below, so the cut is
  // tested right at its edge.
  const read = { ok: true, kind: "document", name: "a.md", bytes: 9, text: "字".repeat(120_001) };
  const importFiles = vi.fn(async (): Promise<any> => ({ ok: true, data: { items: [read] } }));
  const listAssets = async () => ({ ok: true, data: { items: [file] } });
  let shownProject = "别的";
  const canvas = {
    getProjectName: () => shownProject,
    setProject: (name: string) => void (shownProject = name),
    importLocalPaths: vi.fn(async () => 1),
  };
  const replica = await open({ ...fakeDesktop({ listAssets }), media: { importFiles } }, [], canvas);
  await replica.openFolderAssetsModal!(replica.state.folders[0]);

  for (const presses of [1, 2]) {
    press("[data-asset-to-canvas]");
    await vi.waitFor(() => expect(canvas.importLocalPaths).toHaveBeenCalledTimes(presses));
    await vi.waitFor(() => expect(modal().textContent).toContain("已放 ✓"));
  }
  // Two presses left a single project in folder a: the first made the canvas, the second found it
  // open and used it.
  expect(replica.state.projects.map((entry) => [entry.name, entry.folderId])).toEqual([[shownProject, "a"]]);

  press("[data-asset-to-chat]");
  await vi.waitFor(() => expect(shown()).toBe("已将「a.md」加入对话附件"));
  const [{ kind, text, size }] = replica.state.chatMentions;
  expect([kind, text.length, size]).toEqual(["text", 120_000, 9]);
  const gone = { ok: false, name: "a.md", error: "文件不存在或已被移动" };
  // The whole request is refused although it carries an item. The items of a refused answer are
  // not read, so the toast's text comes from the request's error.
  importFiles.mockResolvedValueOnce({ ok: false, error: { message: gone.error }, data: { items: [gone] } });
  press("[data-asset-to-chat]");
  await vi.waitFor(() => expect(shown()).toBe(gone.error));
});

// Each row gives the route, the project shown afterwards, and the attachments in the home and the
// chat message. From home no canvas is made; from projects a new one is, and the file waits there;
// on a canvas the open one stays.
test.each<["home" | "projects" | "canvas", string, number[]]>([
  ["home", "别的", [1, 0]],
  ["projects", "new", [0, 1]],
  ["canvas", "别的", [0, 1]],
])("a file that is taken along from %s waits in the message of %s", async (route, project, counts) => {
  const file = { rel: "杯子.png", name: "杯子.png", absPath: "/work/a/杯子.png", kind: "image" };
  const read = { ok: true, kind: "document", name: file.name, bytes: 9, text: "字" };
  const media = { importFiles: async () => ({ ok: true, data: { items: [read] } }) };
  const listAssets = async () => ({ ok: true, data: { items: [file] } });
  let shownProject = "别的";
  const canvas = {
    getProjectName: () => shownProject,
    // The name changes only when a project is set, so "new" proves that a canvas was made and "别的"
    // that none was.
    setProject: () => void (shownProject = "new"),
  };
  const { state, ...replica } = await open({ ...fakeDesktop({ listAssets }), media }, [], canvas);
  state.route = route;
  await replica.openFolderAssetsModal!(state.folders[0]);
  press("[data-asset-to-chat]");
  await vi.waitFor(() => expect(shown()).toBe("已将「杯子.png」加入对话附件"));
  expect(shownProject).toBe(project);
  expect([state.homeMentions.length, state.chatMentions.length]).toEqual(counts);
});

test("a delivery takes what is ticked and tells what it could not write", async () => {
  // The title holds a tag on purpose. It can be found in textContent at the end only if it was
  // escaped on its way into the markup.
  const skipped = [{ title: "成片 <b>", reason: "文件不可读" }];
  const data = { dir: "/work/a/甲", files: [{}, {}], skipped };
  const archiveCanvas = vi.fn(async (_request: any): Promise<any> => ({ ok: true, data }));
  archiveCanvas.mockResolvedValueOnce({ ok: false, error: "本地目录不存在" });
  const items = ["图", "成片 <b>", "表"].map((title) => ({ kind: "image", title }));
  const canvas = { getProjectName: () => "甲", getExportableNodes: () => items };
  const replica = await open(fakeDesktop({ archiveCanvas }), [], canvas);
  replica.openArchiveCanvasModal!(replica.state.folders[0]);
  // Unticks the third item, so two of three remain for the count and the request.
  press(".delivery-list li:last-child input");
  type("[name='name']", "  ");
  type("[name='subdir']", "");
  submit();
  await vi.waitFor(() => expect(shown()).toBe("本地目录不存在"));
  // The refusal brought the count back in place of the busy label, and the same dialog can be
  // submitted again.
  expect(modal().querySelector("[type='submit']")!.textContent).toBe("一键归档 (2)");
  submit();
  await vi.waitFor(() => expect(shown()).toBe("已归档 2 个文件到「文件夹 a」"));
  // The name of two blanks fell back to the canvas's name, while the emptied subdirectory stayed
  // empty. The items are the original records, in list order.
  const request = { folderId: "a", canvasName: "甲", subdir: "", items: items.slice(0, 2) };
  expect(archiveCanvas).toHaveBeenLastCalledWith(request);
  expect(modal().textContent).toContain("成片 <b>：文件不可读");
});
