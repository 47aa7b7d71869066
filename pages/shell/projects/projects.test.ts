// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { key, openPage, press, type } from "../../../tests/support/page";

const project = (name: string, folderId = "") => ({ id: `id-${name}`, name, folderId });
const shown = () => document.querySelector("#toastRegion")!.textContent;
const modal = () => document.querySelector<HTMLElement>("#modalRoot")!;
const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map((element) => element.textContent!);

/** A canvas that renames as the real one does: the names change at once, and back when the store refuses. */
function fakeCanvas(name: string, accepts = true) {
  // Only setProject and forgetProject write here, so the log gives the order of showing and
  // forgetting; renames leave no entry.
  const calls: string[] = [];
  return {
    calls,
    getProjectName: () => name,
    setProject: (next: string) => {
      calls.push(`show ${next}`);
      // An empty name reads back as 未分组, so the fake is never without a project name once
      // setProject has run.
      name = next || "未分组";
    },
    // Two nodes are running in 画布 1 and none elsewhere, which is where the 2 in the batch
    // deletion's warning comes from.
    nodesUnderWay: (project: string) => (project === "画布 1" ? ["a", "b"] : []),
    forgetProject: (gone: string) => void calls.push(`forget ${gone}`),
    renameCurrentProject: async (next: string) => (name = next),
    // The callback runs before the answer is known. With accepts false, 甲 to 乙 is followed at once
    // by 乙 to 甲, and the caller gets false.
    renameProject: async (from: string, to: string, renamed: (from: string, to: string) => void) => {
      renamed(from, to);
      if (!accepts) renamed(to, from);
      return accepts;
    },
  };
}
const open = (names: string[], canvas: any) =>
  openPage({ canvas, stored: { "kelvo-projects-v1": names.map((name) => project(name)) } });

async function rename(name: string) {
  press("[data-rename-project='id-甲']");
  type("[name='name']", name);
  const form = modal().querySelector("form")!;
  // Browsers measure only what the user has typed, and the name that is there may be too long.
  form.noValidate = true;
  // requestSubmit fires the submit event as a press on the button does; form.submit() would skip
  // it and no listener would run.
  form.requestSubmit();
}

test("a name is taken once, short enough, and whole", async () => {
  const replica = await open(["甲", "乙"], fakeCanvas(""));
  // The first name matches another project only after trimming; the second belongs to no project
  // at all but is reserved for the ungrouped state.
  for (const taken of [" 乙 ", "未分组"]) {
    await rename(taken);
    expect(shown()).toBe(`已经有叫「${taken.trim()}」的项目了，换一个名字`);
  }
  // 39 characters plus an emoji of two UTF-16 units make 41, one over the limit of 40. A plain cut
  // at 40 would keep half of the emoji, so the expected name is the 39 characters alone.
  const long = "长".repeat(39);
  await rename(`${long}😀`);
  await vi.waitFor(() => expect(shown()).toBe(`已重命名为「${long}」`));
  expect(replica.state.projects[0].name).toBe(long);
});

test("a refused name leaves the conversation, the run and the list as they were", async () => {
  const replica = await open(["甲"], fakeCanvas("", false));
  const { state } = replica;
  state.chatSessions["甲"] = [{ role: "user", content: "你好" }];
  state.runs["甲"] = { runId: "r" } as any;
  // The copy has to be deep: a rename changes the project object in place, and a mere reference
  // would be compared with itself. It also covers updatedAt, which must return to its old value.
  const before = structuredClone([state.projects, state.chatSessions, state.runs]);
  await rename("新名字");
  // A refusal keeps the dialog open, and its button has to be usable again for another try.
  await vi.waitFor(() =>
    expect(modal().querySelector<HTMLButtonElement>("[type='submit']")!.disabled).toBe(false),
  );
  expect([state.projects, state.chatSessions, state.runs]).toEqual(before);
  expect(modal().hidden).toBe(false);
});

test("a refused name goes back to its project, and a new one that has taken it meanwhile goes on beside it", async () => {
  const canvas = fakeCanvas("");
  const replica = await open(["甲"], canvas);
  const { state } = replica;
  const said = (content: string) => [{ role: "user" as const, content }];
  state.chatSessions["甲"] = said("旧");
  // The rename is still undecided when a new 甲 is registered with a conversation of its own.
  // giveWay moves that newcomer to 甲 2, so the swapped callback finds the name 甲 free and neither
  // conversation overwrites the other.
  canvas.renameProject = async (from, to, renamed) => {
    renamed(from, to);
    replica.registerProject(from);
    state.chatSessions[from] = said("新");
    expect(replica.giveWay(from)).toBe("甲 2");
    renamed(to, from);
    return false;
  };
  await rename("乙");
  await vi.waitFor(() => expect(state.chatSessions).toEqual({ 甲: said("旧"), "甲 2": said("新") }));
  // The id tells the two apart: the project that was there first has 甲 back, and the newcomer
  // stands before it in the list.
  expect(state.projects.map(({ id, name }) => [id === "id-甲", name])).toEqual([
    [false, "甲 2"],
    [true, "甲"],
  ]);
});

test("whoever deletes the canvas at hand goes on with a fresh one, which takes no name of the old", async () => {
  // Only Date is faked, so real timers keep running for the page and for waitFor. Months count
  // from 0, so 2 is March and the clock matches the 03-07 09:05 in the name below.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 2, 7, 9, 5) });
  const name = "未命名创作 03-07 09:05";
  const canvas = fakeCanvas(name);
  const replica = await open([name, "别的"], canvas);
  vi.useRealTimers();
  replica.navigate("canvas");
  replica.state.chatSessions[name] = [{ role: "user", content: "旧对话" }];
  // The clock returns to the same minute before the deletion, so the fresh canvas would get
  // exactly the deleted one's name. That collision is what the 2 at the end of the shown name
  // answers.
  vi.setSystemTime(new Date(2026, 2, 7, 9, 5));
  press(`[data-delete-project='id-${name}']`);
  expect(modal().textContent).toContain("画布内容与对话会一并删除且无法恢复");
  press("[data-confirm]");
  await vi.waitFor(() => expect(shown()).toBe("项目已删除"));
  vi.useRealTimers();
  // Shown first and forgotten after, it would be saved once more.
  expect(canvas.calls).toEqual([`forget ${name}`, `show ${name} 2`]);
  expect(replica.state.chatSessions[name]).toBeUndefined();
  const listed = () => replica.state.projects.map((entry) => entry.name);
  // The fresh canvas is on screen but not in the library yet.
  expect(listed()).toEqual(["别的"]);

  // Neither leaving nor coming back makes it a project; something on it does.
  replica.navigate("home");
  replica.navigate("canvas");
  expect(listed()).toEqual(["别的"]);
  // The second call finds the project already listed and must not add it again.
  for (const _ of ["once", "twice"]) replica.keepProject(`${name} 2`);
  expect(listed()).toEqual([`${name} 2`, "别的"]);
});

test("the keyboard goes from a deleted project to its neighbour", async () => {
  await open(["甲", "乙"], fakeCanvas(""));
  // Focus starts on a button that disappears with its project, so it has to be handed on to the
  // entry that remains.
  document.querySelector<HTMLElement>("[data-delete-project='id-甲']")!.focus();
  press("[data-delete-project='id-甲']");
  press("[data-confirm]");
  await vi.waitFor(() => expect(modal().hidden).toBe(true));
  expect((document.activeElement as HTMLElement).dataset.openWorkspace).toBe("乙");
});

test("many projects are deleted in one go, after their names were shown", async () => {
  const names = Array.from({ length: 10 }, (_, index) => `画布 ${index}`);
  // The canvas on screen bears none of the ten names, so this deletion does not touch the one at
  // hand.
  const replica = await open(names, fakeCanvas("另一张"));
  replica.navigate("projects");
  press("#projectsBatchButton");
  press("#projectsBatchAll");
  press("#projectsBatchDelete");
  // Eight names are written out and the ninth line sums up the rest: 10 - 8 = 2.
  expect(texts(".name-list li")).toHaveLength(9);
  expect(texts(".name-list li").at(-1)).toBe("另有 2 个项目");
  await vi.waitFor(() => expect(modal().textContent).toContain("其中 2 项生成还在进行，费用照常"));
  press("[data-confirm]");
  await vi.waitFor(() => expect(shown()).toBe("已删除 10 个项目"));
  // Batch mode ends with the deletion, since nothing is left to select.
  expect([replica.state.projects, replica.state.projectsBatchMode]).toEqual([[], false]);
});

test("the search finds pages, folders by their path, and projects in any case", async () => {
  const folders = [{ id: "f", name: "素材", rootPath: "/work/Poster" }];
  const projects = [project("海报 POSTER", "f"), project("短片")];
  const replica = await openPage({
    canvas: fakeCanvas(""),
    stored: { "kelvo-folders-v1": folders, "kelvo-projects-v1": projects },
  });
  key("k", document.body, { ctrlKey: true });
  // The keyword is trimmed and lowercased. The folder 素材 is found by its path /work/Poster alone,
  // the project by its name, and no page matches.
  type(".search-input", " poster ");
  expect(texts(".pick strong")).toEqual(["素材", "海报 POSTER"]);
  expect(texts(".pick small")).toEqual(["文件夹 · /work/Poster", "画布 · 素材"]);
  // Each project's note also contains 画布, but notes are not searched, so only the page is found.
  type(".search-input", "画布");
  expect(texts(".pick strong")).toEqual(["无限画布"]);
  type(".search-input", "没有");
  expect(texts(".pick-list")).toEqual(["没有匹配结果"]);
  type(".search-input", "素材");
  // Enter in the input clicks the first result. The folder is the only match here, so the library
  // opens filtered by it.
  key("Enter", document.querySelector(".search-input")!);
  expect([replica.state.route, replica.state.activeFolderFilter]).toEqual(["projects", "f"]);
});

test("the home page's target is a folder of the list, and one added here becomes it", async () => {
  const added = { id: "n", name: "新", rootPath: "/n", exists: true };
  // Unless told otherwise the picker answers as cancelled. That must neither close the dialog nor
  // raise a toast, although an error text comes with it.
  const pick = vi.fn(async (): Promise<any> => ({ ok: false, error: "已取消", canceled: true }));
  const desktop = { workspace: { pick, folders: async () => ({ ok: false }) } };
  const replica = await openPage({ desktop });
  press("#homeProjectPicker");
  press("[data-add-folder]");
  await vi.waitFor(() => expect(pick).toHaveBeenCalled());
  expect([modal().hidden, shown()]).toEqual([false, ""]);

  // The successful answer serves one call only; after it the mock would report a cancellation
  // again.
  pick.mockResolvedValueOnce({ ok: true, data: { folder: added, folders: [added], reused: false } });
  // The press is inside the retry, so one that starts no second pick is simply repeated.
  await vi.waitFor(() => {
    press("[data-add-folder]");
    expect(pick).toHaveBeenCalledTimes(2);
  });
  await vi.waitFor(() => expect(modal().hidden).toBe(true));
  expect(replica.state.selectedFolderId).toBe("n");
  press("#homeProjectPicker");
  // The empty value is the ungrouped choice, and it clears the folder selected a moment ago.
  press("[data-select-home-folder='']");
  expect([replica.state.selectedFolderId, shown()]).toEqual(["", "已切换到未分组"]);
});
