// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { frame, openPage, press } from "../../../tests/support/page";

/**
 * The fixed times lie before the faked clock of 7 March, so a test can tell a touched project from
 * an untouched one.
 */
const project = (name: string, fields = {}) => ({
  id: `project-${name}`,
  name,
  kind: "local",
  folderId: "",
  covers: [],
  createdAt: "2026-03-01T00:00:00.000Z",
  updatedAt: "2026-03-01T00:00:00.000Z",
  ...fields,
});
/**
 * Has no exists or collapsed field; tests that depend on these pass them in.
 */
const folder = (id: string, fields = {}) => ({
  id,
  name: `文件夹 ${id}`,
  rootPath: `/work/${id}`,
  ...fields,
});

/** A canvas that keeps its project's name, as the real one does. */
function fakeCanvas(name = "未分组", assets: any[] = []) {
  // The name parameter is the canvas's only state: setProject and renameCurrentProject reassign
  // it, and getProjectName reads the current value.
  return {
    getProjectName: () => name,
    setProject: vi.fn((next: string) => {
      name = next;
    }),
    renameCurrentProject: vi.fn(async (next: string, renamed: (from: string, to: string) => void) => {
      // The callback runs before the name changes and without an await in between, so
      // conversations have moved by the time the call returns its promise.
      renamed(name, next);
      name = next;
      return name;
    }),
    flushSave: vi.fn(async () => {}),
    projectAssets: () => assets,
  };
}

/** A project store that lists these rows and accepts every save. */
function fakeStores({
  rows = [] as any[],
  folders = undefined as any[] | undefined,
  doc = null as any,
} = {}) {
  // Without folders the folder call is refused, which leaves the page in the state where its
  // folder list is not confirmed by disk. Without a doc, load is refused too.
  return {
    isDesktop: true,
    projects: {
      list: vi.fn(async () => ({ ok: true, projects: rows })),
      load: vi.fn(async () => (doc ? { ok: true, doc } : { ok: false })),
      save: vi.fn(async (_request: any) => ({ ok: true })),
      forget: vi.fn(async () => ({ ok: true })),
      setFolder: vi.fn(async (_request: any) => ({ ok: true })),
    },
    workspace: {
      folders: vi.fn(async () => (folders ? { ok: true, data: folders } : { ok: false })),
      updateFolder: vi.fn(async () => ({ ok: true })),
    },
  };
}

// Only Date is faked, and it stands still; real timers keep running for waitFor and the frames.
// Month 2 is March, hence "03-07 09:05" in the names below.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 2, 7, 9, 5) }));

test("canvases made in the same minute get names and ids of their own, and the store never overwrites", async () => {
  const desktop = fakeStores();
  const replica = await openPage({ desktop, canvas: fakeCanvas("旧画布"), stored: {} });
  // Not awaited: each call registers its name before its first await, so the next one already
  // finds it taken. With the clock standing still, the ids would also collide if newId did not
  // step on.
  for (let made = 0; made < 3; made += 1) replica.startNewCreation("");
  const { projects } = replica.state;
  // New projects go to the front, so the last one made, with number 3, comes first.
  expect(projects.slice(0, 3).map((entry) => entry.name)).toEqual([
    "未命名创作 03-07 09:05 3",
    "未命名创作 03-07 09:05 2",
    "未命名创作 03-07 09:05",
  ]);
  expect(new Set(projects.map((entry) => entry.id)).size).toBe(projects.length);
  expect(desktop.projects.save.mock.calls.every(([request]) => request.createOnly)).toBe(true);
});

test("entering the canvas names the unnamed one and takes its conversation and run along", async () => {
  const canvas = fakeCanvas();
  const replica = await openPage({ canvas });
  const { state } = replica;
  state.chatSessions["未分组"] = [{ role: "user", content: "你好" }];
  state.runs["未分组"] = { runId: "r" } as any;
  state.pendingQuestions["未分组"] = { projectName: "未分组", question: "?" } as never;
  // A false value shows that the move tests for the key and not for a truthy value; otherwise this
  // entry would be left behind.
  state.choiceCollapsedByProject["未分组"] = false;

  replica.navigate("canvas");
  const name = "未命名创作 03-07 09:05";
  expect(canvas.renameCurrentProject).toHaveBeenCalledWith(name, expect.any(Function));
  // No wait is needed, because the project is registered and the fake's rename callback runs
  // within the navigate call.
  expect(state.projects.map((entry) => entry.name)).toEqual([name]);
  expect(state.chatSessions).toEqual({ [name]: [{ role: "user", content: "你好" }] });
  expect(state.runs).toEqual({ [name]: { runId: "r" } });
  expect(state.pendingQuestions[name].projectName).toBe(name);
  expect(state.choiceCollapsedByProject).toEqual({ [name]: false });
});

test("what is said before the canvas could take its name stays in its conversation", async () => {
  const canvas = fakeCanvas();
  const rename = canvas.renameCurrentProject.getMockImplementation()!;
  let read = () => {};
  const reading = new Promise<void>((resolve) => (read = resolve));
  // Holds the rename back until read() is called, as if the canvas were still opening something.
  canvas.renameCurrentProject.mockImplementation((...given) => reading.then(() => rename(...given)));
  const { state, navigate, openWorkspace } = await openPage({ canvas });
  navigate("canvas");
  const [{ name }] = state.projects;
  openWorkspace(name);
  // The project is registered but the canvas has yet to take its name. Setting it as a project now
  // would cut across the pending rename.
  expect(canvas.setProject).not.toHaveBeenCalled();
  // Stored under the name the canvas still has, so only the rename callback can bring it to the
  // new project.
  state.chatSessions[canvas.getProjectName()] = [{ role: "user", content: "你好" }];
  read();
  await vi.waitFor(() => expect(state.chatSessions).toEqual({ [name]: [{ role: "user", content: "你好" }] }));
});

test("a canvas that turns out to hold another project leaves no empty card behind", async () => {
  const canvas = fakeCanvas();
  let settle = (_: string) => {};
  canvas.renameCurrentProject.mockReturnValue(new Promise((resolve) => (settle = resolve)));
  const replica = await openPage({ canvas });
  const { state } = replica;
  state.chatSessions["未分组"] = [{ role: "user", content: "你好" }];
  replica.navigate("canvas");
  // The second entry meets a rename still pending and gets the same coming name back, so there is
  // still one card.
  replica.navigate("canvas");
  expect(state.projects).toHaveLength(1);

  replica.onProjectRestored("上次的画布");
  // The canvas answers with a name other than the requested one, so takeName drops the card it had
  // registered.
  settle("上次的画布");
  await vi.waitFor(() => expect(state.projects.map((entry) => entry.name)).toEqual(["上次的画布"]));
  // The mocked rename never calls its callback, so the conversation must stay where it was.
  expect(Object.keys(state.chatSessions)).toEqual(["未分组"]);
});

test("looking at a project changes nothing; leaving it keeps its first pictures as covers", async () => {
  const image = (src: string) => ({ src, kind: "image" });
  // The video and the inline image are not usable as covers. Of the four stored images left, the
  // limit of three keeps a, b and c.
  const assets = [
    { src: "kelvo-media://media/clip.mp4", kind: "video" },
    image("data:image/png;base64,AAAA"),
    ...["a", "b", "c", "d"].map((name) => image(`kelvo-media://media/${name}.png`)),
  ];
  const replica = await openPage({
    canvas: fakeCanvas("", assets),
    stored: {
      "kelvo-projects-v1": [project("新", { updatedAt: "2026-03-02T00:00:00.000Z" }), project("旧")],
    },
  });
  replica.openWorkspace("旧");
  // Opening the older project must neither renew its time nor move it ahead of the newer one.
  expect(replica.state.projects.map((entry) => entry.updatedAt.slice(0, 10))).toEqual([
    "2026-03-02",
    "2026-03-01",
  ]);
  replica.navigate("home");
  const left = replica.state.projects.find((entry) => entry.name === "旧")!;
  expect(left.updatedAt.slice(0, 10)).toBe("2026-03-07");
  expect(left.covers).toEqual(["a", "b", "c"].map((name) => `kelvo-media://media/${name}.png`));
});

test("the disk's list is merged: it adds and files, and never removes or brings back", async () => {
  const savedAt = "2026-03-05T00:00:00.000Z";
  // Each row takes another path: new to the page, another folder, no folder, a folder that is
  // gone, deleted meanwhile, and an empty placeholder.
  const rows = [
    { name: "只在磁盘", savedAt, folderId: "a" },
    { name: "磁盘换了文件夹", savedAt, folderId: "b" },
    { name: "磁盘没有文件夹", savedAt: "2026-01-01T00:00:00.000Z" },
    { name: "磁盘的文件夹不在了", folderId: "gone" },
    { name: "刚删除", savedAt },
    { name: "未分组", savedAt, nodes: 0 },
  ];
  const desktop = fakeStores({ rows, folders: [folder("a"), folder("b")] });
  let answer = (_: any) => {};
  // Keeps the list call open, so that a project can be deleted after the sync noted the names but
  // before the rows arrive.
  desktop.projects.list = vi.fn(() => new Promise((resolve) => (answer = resolve)));
  const names = ["磁盘换了文件夹", "磁盘没有文件夹", "磁盘的文件夹不在了", "刚删除", "只在页面"];
  const replica = await openPage({
    desktop,
    stored: {
      "kelvo-folders-v1": [folder("a")],
      "kelvo-projects-v1": names.map((name) => project(name, { folderId: "a" })),
    },
  });
  await vi.waitFor(() => expect(desktop.projects.list).toHaveBeenCalled());
  replica.state.projects = replica.state.projects.filter((entry) => entry.name !== "刚删除");
  answer({ ok: true, projects: rows });
  await vi.waitFor(() => expect(desktop.projects.setFolder).toHaveBeenCalled());
  await frame();

  const found = Object.fromEntries(replica.state.projects.map((entry) => [entry.name, entry]));
  // The deleted project stays away although its row is in the answer, the page's own project
  // survives, and the placeholder with no nodes is not adopted.
  expect(Object.keys(found).sort()).toEqual(
    ["只在磁盘", "磁盘换了文件夹", "磁盘没有文件夹", "磁盘的文件夹不在了", "只在页面"].sort(),
  );
  expect(found["只在磁盘"]).toMatchObject({ folderId: "a", createdAt: savedAt, updatedAt: savedAt });
  expect(found["磁盘换了文件夹"]).toMatchObject({ folderId: "b", updatedAt: savedAt });
  // The row's January stamp is older than the page's March one, so the page's time stands.
  expect(found["磁盘没有文件夹"]).toMatchObject({ folderId: "a", updatedAt: "2026-03-01T00:00:00.000Z" });
  expect(found["磁盘的文件夹不在了"].folderId).toBe("a");
  // Exactly one write to the store: the row with the folder "gone" must not be overwritten, since
  // it does name a folder.
  expect(desktop.projects.setFolder.mock.calls).toEqual([[{ projectName: "磁盘没有文件夹", folderId: "a" }]]);
});

test("nothing unbinds a project while the folder list is unknown", async () => {
  // The default store refuses the folder call, so "fld_1" cannot be checked and has to be kept.
  const replica = await openPage({ desktop: fakeStores() });
  replica.onProjectRestored("恢复的画布", "fld_1");
  expect(replica.projectFolderId("恢复的画布")).toBe("fld_1");
  // Its folder cannot be shown yet, so the project must be found elsewhere.
  expect(document.querySelector("#recentProjects")!.textContent).toContain("恢复的画布");
});

test("work saved without a name becomes a project; what is there already is not adopted twice", async () => {
  // Month 1 is February; the local time 3 February 8:00 gives the project name expected below, not
  // the faked present.
  const savedAt = new Date(2026, 1, 3, 8, 0).toISOString();
  const doc = { savedAt, doc: { nodes: [{ id: "n" }], edges: [] } };
  const rows = [{ name: "未分组", nodes: 1, savedAt }];
  const desktop = fakeStores({ rows, doc });
  const replica = await openPage({ desktop });
  // Forgetting comes after the successful save, so this call shows that the adoption got that far.
  await vi.waitFor(() => expect(desktop.projects.forget).toHaveBeenCalledWith({ projectName: "未分组" }));
  await frame();
  expect(replica.state.projects.map((entry) => entry.name)).toEqual(["未命名创作 02-03 08:00"]);
  expect(desktop.projects.save.mock.calls[0][0]).toMatchObject({ createOnly: true, doc: doc.doc });

  // The store still lists the placeholder. The same save time gives the same name, which is now
  // taken, so adoption stops before a second save.
  await replica.syncProjectsFromDisk();
  expect(desktop.projects.save).toHaveBeenCalledTimes(1);
});

test("a folder that is gone frees its projects, the library's tab and the home target", async () => {
  const desktop = fakeStores({ folders: [folder("b", { exists: true })] });
  // Opened without a desktop, so folder "a" comes from storage alone. The desktop is added
  // afterwards, and the sync then replaces "a" with "b".
  const replica = await openPage({
    stored: { "kelvo-folders-v1": [folder("a")], "kelvo-projects-v1": [project("画布", { folderId: "a" })] },
  });
  Object.assign(replica.state, { activeFolderFilter: "a", selectedFolderId: "a" });
  Object.assign(window, { kelvoDesktop: desktop });
  expect(await replica.syncFoldersFromDisk()).toBe(1);
  expect(replica.state).toMatchObject({ activeFolderFilter: "all", selectedFolderId: "" });
  expect(replica.projectFolderId("画布")).toBe("");
});

test("unusable records of the storage are dropped, the rest is kept", async () => {
  const inline = "data:image/png;base64,AAAA";
  const replica = await openPage({
    stored: {
      "kelvo-projects-v1": [
        { id: "x" },
        null,
        project("好", { covers: [inline, "kelvo-media://media/a.png"] }),
      ],
      "kelvo-folders-v1": [
        { id: "f", rootPath: " " },
        { id: "g", rootPath: "/g" },
      ],
      "kelvo-hidden-models": [3, "m"],
      "kelvo-thinking-level": "medium",
    },
  });
  const { state } = replica;
  // The record with only an id and the null are gone; the good project loses just its inline
  // cover.
  expect(state.projects.map((entry) => entry.covers)).toEqual([["kelvo-media://media/a.png"]]);
  expect(localStorage.getItem("kelvo-projects-v1")).not.toContain("data:");
  // The folder with a blank path is dropped, and the other has its missing fields filled in, with
  // the path as its name.
  expect(state.folders).toMatchObject([
    { id: "g", name: "/g", defaultOutputSubdir: "outputs", exists: true },
  ]);
  expect([...state.hiddenModelIds]).toEqual(["m"]);
  expect(state.thinkingLevel).toBe("auto");
});

test("a new canvas goes into the folder that the user looks at, and opens it", async () => {
  // Collapsed on purpose: creating a canvas in it has to expand it and tell the store.
  const desktop = fakeStores({ folders: [{ ...folder("a"), exists: true, collapsed: true }] });
  const replica = await openPage({ desktop, canvas: fakeCanvas("别的") });
  await replica.syncFoldersFromDisk();
  replica.navigate("projects");
  press("[data-folder-tab='a']");
  press("#createButton");
  press("#createMenu [data-create]");
  // The folder comes from the tab selected above; the new project is first because registering
  // puts it at the front.
  expect(replica.state.projects[0].folderId).toBe("a");
  expect(desktop.workspace.updateFolder).toHaveBeenCalledWith({ id: "a", collapsed: false });
  expect(replica.state.route).toBe("canvas");
});

test("a new canvas that the store is still writing takes no words from where the user has begun to type", async () => {
  const desktop = fakeStores();
  let written = (_: { ok: true }) => {};
  // The save stays pending until written() is called, which leaves time to move the focus in
  // between.
  desktop.projects.save.mockReturnValue(new Promise((resolve) => (written = resolve)));
  const replica = await openPage({ desktop, canvas: fakeCanvas("别的") });
  document.body.insertAdjacentHTML("beforeend", "<textarea id='chatInput'></textarea><input id='wish'>");
  replica.startNewCreation();
  // The focus is set in an animation frame, so one has to pass before it can be seen.
  await frame();
  expect(document.activeElement!.id).toBe("chatInput");
  document.getElementById("wish")!.focus();
  written({ ok: true });
  // The toast comes after the awaited save, so once it shows, a late change of focus would have
  // had its chance.
  await vi.waitFor(() => expect(document.querySelector("#toastRegion")!.textContent).toContain("已新建画布"));
  await frame();
  expect(document.activeElement!.id).toBe("wish");
});
