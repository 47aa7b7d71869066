// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { frame, openPage, press, type } from "../../../tests/support/page";
import { formatDate } from "./format";

const time = (day: number) => `2026-03-0${day}T00:00:00.000Z`;
/**
 * createdAt runs against updatedAt: day 1 is updated on the 1st and created on the 8th, day 4 on
 * the 4th and the 5th. The two sort modes therefore give opposite orders. Days from 1 to 8 keep
 * both dates valid.
 */
const project = (name: string, day = 1, fields = {}) => ({
  id: `project-${name}`,
  name,
  createdAt: time(9 - day),
  updatedAt: time(day),
  ...fields,
});
const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map((element) => element.textContent!.trim());
/**
 * Starts the page with stored projects and folders, then goes to the library, because the grid is
 * drawn on that route.
 */
async function open(projects: any[], folders: any[] = []) {
  const replica = await openPage({ stored: { "kelvo-projects-v1": projects, "kelvo-folders-v1": folders } });
  replica.navigate("projects");
  return replica;
}

test("hostile names are text everywhere", async () => {
  const evil = `"><img src=x onerror=alert(1)><b>'&amp;`;
  // The folder has the hostile text as name and path too, and does not exist, which brings up the
  // warning markup. The second project has no folder, so the f tab leaves one card.
  const replica = await open(
    [project(evil, 1, { folderId: "f", id: evil }), project(`${evil}2`, 1, { id: `${evil}2` })],
    [{ id: "f", name: evil, rootPath: evil, exists: false, hasKelvoMd: true }],
  );
  press("[data-folder-tab='f']");
  replica.openModal(replica.modalTitle(evil, "folder"));
  // If such a text had been parsed as HTML, a b element or an onerror attribute would be found.
  expect(document.querySelector("b, [onerror]")).toBe(null);
  expect(texts(".card-name")).toEqual([evil]);
  expect(document.querySelector<HTMLElement>("[data-project-id]")!.dataset.projectId).toBe(evil);
  expect(texts(".modal-title")).toEqual([evil]);
});

test("searching, sorting and folder tabs choose what the grid shows", async () => {
  await open(
    [project("abc 海报", 1), project("重庆", 2), project("安徽", 3), project("夹内", 4, { folderId: "f" })],
    [{ id: "f", name: "夹", rootPath: "/f" }],
  );
  // The order on opening is by update, newest first, so day 4 leads.
  expect(texts(".card-name")).toEqual(["夹内", "安徽", "重庆", "abc 海报"]);
  expect(texts("#folderTabs button")).toEqual(["全部 (4)", "夹 (1)", "未分组 (3)"]);

  press("[data-sort='created']");
  expect(texts(".card-name")).toEqual(["abc 海报", "重庆", "安徽", "夹内"]);
  press("[data-folder-tab='ungrouped']");
  type("#projectSearch", "  ");
  expect(texts(".card-name")).toHaveLength(3);
  // Full-width letters must find the half-width name, which rests on the NFKC step in searchable.
  type("#projectSearch", "ＡＢＣ");
  expect(texts(".card-name")).toEqual(["abc 海报"]);
  type("#projectSearch", "没有");
  expect(texts("#emptyTitle")).toEqual(["没有匹配的画布"]);
  press("#projectSearchClear");
  expect(texts(".card-name")).toHaveLength(3);
});

test("by name the second episode stands before the tenth", async () => {
  await open(["开店 第10集", "开店 第2集"].map((name) => project(name, 1)));
  press("[data-sort='name']");
  expect(texts(".card-name")).toEqual(["开店 第2集", "开店 第10集"]);
});

test("the sidebar folds long lists and tells which project waits for the user", async () => {
  const replica = await open(Array.from({ length: 10 }, (_, index) => project(`画布 ${index}`)));
  expect(texts(".recent-item")).toHaveLength(8);
  press("#recentExpandToggle");
  expect(texts(".recent-item")).toHaveLength(10);
  expect(texts("#recentExpandToggle")).toEqual(["隐藏其余 2 个"]);

  const { state } = replica;
  // The ragged header checks that runs of blanks collapse: it appears as 选 画幅 in the title.
  state.pendingQuestions["画布 1"] = { header: " 选  画幅\n", question: "?" } as never;
  // This chat is neither busy nor paused, so it must add no mark.
  state.chatSessions["画布 2"] = [{}] as any;
  state.chatSessions["画布 3"] = [
    { kind: "question", question: "旧" },
    { kind: "question", question: "新" },
  ] as any;
  // Only 画布 3 counts as busy, which makes its open questions eligible; the later one, 新, is
  // expected.
  Object.assign(replica, { isChatBusy: (name: string) => name === "画布 3" });
  // Eight projects remain, which fit without folding, so the toggle hides and the expanded state
  // resets.
  state.projects.splice(8);
  replica.render();
  const waiting = [...document.querySelectorAll(".row-pending")].map((mark) => mark.getAttribute("title"));
  expect(waiting).toEqual(["画布 1 · 选 画幅（点击切换并处理）", "画布 3 · 新（点击切换并处理）"]);
  expect(document.querySelector<HTMLElement>("#recentExpandToggle")!.hidden).toBe(true);
  expect(state.recentExpanded).toBe(false);
});

test("news that change nothing in the lists leave a press alone that has begun there", async () => {
  const replica = await open(
    [project("一"), project("二", 2, { folderId: "f" })],
    [{ id: "f", rootPath: "/f" }],
  );
  // Two sidebar rows, one folder toggle and two cards make the five. The nodes themselves are
  // held, since isConnected turns false once a redraw replaces them.
  const held = [
    ...document.querySelectorAll("[data-open-workspace], [data-toggle-folder], [data-action='open']"),
  ];
  expect(held).toHaveLength(5);
  replica.syncChatBusyUi();
  replica.render();
  expect(held.every((control) => control.isConnected)).toBe(true);
});

test("batch deletion keeps to what is shown", async () => {
  const replica = await open([project("一"), project("二")]);
  replica.state.projectsBatchMode = true;
  replica.render();
  press("[data-project-id='project-一'] [data-action]");
  press("[data-project-id='project-二'] [data-action]");
  expect(texts("#projectsBatchDelete")).toEqual(["删除所选 (2)"]);
  type("#projectSearch", "二");
  expect([...replica.state.projectsBatchSelected]).toEqual(["project-二"]);
  type("#projectSearch", "没有");
  expect(replica.state.projectsBatchMode).toBe(false);
});

test("the keyboard stays where the work is when its control disappears or moves", async () => {
  await open([project("一", 1, { folderId: "f" }), project("二")], [{ id: "f", rootPath: "/f" }]);
  // Pairs of the control pressed and the selector where focus must be afterwards.
  const steps = [
    ["#recentBatchButton", "#recentBatchAll"],
    ["#recentBatchCancel", "#recentBatchButton"],
    ["[data-move-project='project-一']", "#modalRoot .pick"],
    ["[data-move-target='']", "#recentProjects [data-move-project='project-一']"],
    [".nav-item[data-route='projects']", ".nav-item[data-route='projects']"],
    ["#projectsBatchButton", "#projectsBatchButton"],
    ["#projectsBatchCancel", "#projectsBatchButton"],
  ];
  for (const [pressed, next] of steps) {
    const control = document.querySelector<HTMLElement>(pressed)!;
    control.focus();
    control.click();
    await frame();
    // The target is looked up after the redraw, as the same selector may then match a new element.
    expect(document.activeElement, pressed).toBe(document.querySelector(next));
  }
});

test("times are as short as they can be", () => {
  // Months count from zero, so this is noon on 2 January 2026. 23:59 the day before is about
  // twelve hours earlier yet reads 昨天, since calendar days decide.
  const now = new Date(2026, 0, 2, 12, 0);
  const cases: [Date, string][] = [
    [new Date(2026, 0, 2, 0, 5), "今天 00:05"],
    [new Date(2026, 0, 1, 23, 59), "昨天 23:59"],
    [new Date(2025, 11, 30, 9, 0), "2025年12月30日"],
  ];
  for (const [at, text] of cases) expect(formatDate(at.toISOString(), now)).toBe(text);
  expect(formatDate("", now)).toBe("");
});
