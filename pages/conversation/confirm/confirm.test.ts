// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installDialog } from "../../shell/dialog";
import { createShell } from "../../shell/shell";
import { installThinkingRail } from "../rail";
import { installToolConfirm } from ".";

let shell: any;
let toasts: string[];
let answers: any[];
/**
 * Stands for the main process's side of an approval. By default it agrees with whatever was
 * pressed; a test swaps it to make the approval fail to count.
 */
let reply: (answer: any) => Promise<any>;
/**
 * What extendWait promises. At 0 it is not later than now, so activity.ts turns it into 0 and the
 * countdown stays as it was.
 */
let deadline: number;
/**
 * Run id to project name. A run that is missing here gets "" from projectOfRun, which the dialog's
 * tick takes as a run that has ended.
 */
let projects: Record<string, string>;

beforeEach(() => {
  // Date.now moves together with the timers, so the countdown labels below can be compared to the
  // second.
  vi.useFakeTimers({ now: 1_800_000_000_000 });
  document.body.innerHTML = `<div id="modalRoot" hidden></div><div id="chatMessages"></div>`;
  [toasts, answers, deadline] = [[], [], 0];
  projects = { run: "雨猫", other: "别的" };
  reply = async ({ approve }) => ({ ok: true, approved: approve });
  Object.assign(window, {
    kelvoDesktop: {
      mirabo: {
        answerConfirm(answer: any) {
          answers.push(answer);
          return reply(answer);
        },
        extendWait: async () => ({ ok: true, deadline }),
      },
    },
  });
  shell = createShell();
  const none = [
    "closeSortMenu",
    "closeCreateMenu",
    "closeCardMenus",
    "closeNativeMenu",
    "closeFolderContextMenu",
    "stopPointsPolling",
    "closeComposerPicker",
    "renderRecentProjects",
  ];
  Object.assign(shell, Object.fromEntries(none.map((name) => [name, () => {}])), {
    currentChatProject: () => "雨猫",
    getPendingQuestion: () => null,
    activeStagePause: () => null,
    projectOfRun: (runId: string) => projects[runId] ?? "",
    showToast: (text: string) => toasts.push(text),
    runThinkingByRunId: new Map(),
    accountSession: { user: { phone: "138****0000", username: "u" } },
  });
  // installToolConfirm comes last because it starts to observe shell.modalRoot while it installs.
  for (const install of [installDialog, installThinkingRail, installToolConfirm]) install(shell);
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * An editable request: generate_image with "prompt" among its editable fields gets the textarea,
 * and is asked about even when the tool is trusted.
 */
const image = (fields = {}) => ({
  id: "call-1-1",
  runId: "run",
  tool: "generate_image",
  title: "生成图片",
  args: { prompt: "猫 <b>", count: 2, model: "nano-banana-2.1" },
  editableFields: ["prompt"],
  sideEffect: "cost",
  credits: 6,
  ...fields,
});
/**
 * The request without a prompt field: it has the checkbox for not asking again, and with credits
 * at null its price is unknown.
 */
const film = (fields = {}) =>
  image({
    id: "call-1-2",
    tool: "submit_video_node",
    title: "提交视频",
    editableFields: [],
    credits: null,
    ...fields,
  });
/**
 * 450 ms is past the 400 ms in which Approve stays disabled, but short of the first 500 ms tick.
 * Advancing asynchronously also lets promises and the modal's MutationObserver run.
 */
const wait = (ms = 450) => vi.advanceTimersByTimeAsync(ms);
const button = (name: string) => document.querySelector<HTMLButtonElement>(`#toolConfirm${name}`)!;
const dialogText = () => document.querySelector(".modal")?.textContent ?? "";

test("approving twice pays once, with the prompt as the user left it", async () => {
  const given = shell.openToolConfirm(image());
  // The 2 comes from args.count; args has no ratio, so 1:1 is the default.
  expect(dialogText()).toContain("图片Nano Banana 2.1 · 2 张 · 1:1");
  expect(dialogText()).toContain("预计费用2 张图片额度 · 约 6 点付款当前账号 138****0000");
  // Whoever was typing or clicking when it appeared has not approved anything.
  expect(button("Approve").disabled).toBe(true);
  await wait();
  expect(document.activeElement!.id).toBe("toolConfirmText");

  const prompt = document.querySelector<HTMLTextAreaElement>("#toolConfirmPrompt")!;
  expect(prompt.value).toBe("猫 <b>");
  // Blanks trim to an empty prompt. The request came with a prompt, so decide() refuses, leaves
  // the confirmation pending and sends nothing.
  prompt.value = "  ";
  // The dialog takes the text over on the input event; setting value alone would leave the old
  // prompt in place.
  prompt.dispatchEvent(new Event("input"));
  button("Approve").click();
  expect([toasts, answers]).toEqual([["提示词不能为空"], []]);
  prompt.value = " 雨中的猫 ";
  prompt.dispatchEvent(new Event("input"));
  const approve = button("Approve");
  approve.click();
  // The first click has already removed the entry from pendingConfirmUi, so decide() returns
  // before it can answer again. For the same reason the loop below finds nothing to call.
  approve.click();
  for (const entry of shell.pendingConfirmUi.values()) entry();
  const args = { prompt: "雨中的猫", count: 2, model: "nano-banana-2.1" };
  expect(answers).toEqual([{ id: "call-1-1", runId: "run", approve: true, args }]);
  expect(await given).toEqual({ approve: true, args });
  expect(shell.modalRoot.hidden).toBe(true);
});

test("a picture that only its references describe can be approved", async () => {
  // An empty prompt passes when it was empty from the start and there is at least one reference;
  // deleting an existing prompt would still be refused.
  const args = { prompt: "", reference_node_ids: ["n1"] };
  const given = shell.openToolConfirm(image({ args }));
  await wait();
  button("Approve").click();
  expect(await given).toEqual({ approve: true, args });
});

test("a confirmation that nobody gave says so and cannot be approved any more", async () => {
  const given = shell.openToolConfirm(film());
  expect(dialogText()).toContain("暂时无法预估，以实际扣费为准");
  // 120 seconds are left. Above 60 the label reads minutes and seconds, from 60 down it reads
  // seconds, and at 0 the number goes away.
  expect(button("Reject").textContent).toBe("取消 (2:00)");
  await wait(60_000);
  expect(button("Reject").textContent).toBe("取消 (60s)");
  const approve = button("Approve");
  await wait(60_000);
  expect([button("Reject").textContent, approve.disabled]).toEqual(["取消", true]);
  // Reaching zero disables Approve but settles nothing. The silent call does that: it resolves to
  // false, sends no answer, and puts a notice where the dialog was.
  for (const entry of shell.pendingConfirmUi.values()) entry({ silent: true, defaultApproved: false });
  expect(await given).toBe(false);
  expect(dialogText()).toContain("没有等到你的确认，已经自动取消，没有扣费");
  expect([answers, document.querySelector("#toolConfirmApprove")]).toEqual([[], null]);
});

test("an approval that came too late is not taken for a purchase", async () => {
  // The main process received the approval but did not count it, which must end in a toast,
  // because the dialog is already gone by then.
  reply = async () => ({ ok: true, approved: false, early: true });
  void shell.openToolConfirm(film());
  await wait();
  button("Approve").click();
  await wait();
  expect(toasts).toEqual(["「提交视频」已经取消，这次确认来晚了，没有执行"]);
});

test("Escape rejects; another dialog is never thrown out, and one that took the place gives it back", async () => {
  const escaped = shell.openToolConfirm(film());
  // Closing without a button hides the modal root. The observer reads that as a dismissal and
  // rejects, which happens asynchronously, hence the wait.
  shell.closeModal();
  await wait();
  expect([await escaped, answers.map(({ approve }) => approve)]).toEqual([false, [false]]);

  shell.openModal("<input id='name'>");
  void shell.openToolConfirm(image());
  // Both requests now stand in line behind the foreign dialog. Each raises a toast, and the last
  // one names the project of run "other".
  void shell.openToolConfirm(film({ runId: "other" }));
  expect(document.querySelector("#name")).not.toBe(null);
  expect(toasts.at(-1)).toBe("项目「别的」有操作等待确认，将在当前弹窗处理后显示");
  shell.closeModal();
  await wait();
  const prompt = document.querySelector<HTMLTextAreaElement>("#toolConfirmPrompt")!;
  prompt.value = "改过的";
  prompt.dispatchEvent(new Event("input"));
  // This replaces our dialog while the root stays visible, so it counts as displaced, not
  // dismissed, and goes back to the front of the line, ahead of the film.
  shell.openModal("<input id='name'>");
  await wait();
  shell.closeModal();
  await wait();
  // The markup is built anew on each showing; the edit survives because confirmDialog keeps the
  // prompt outside it.
  expect(document.querySelector<HTMLTextAreaElement>("#toolConfirmPrompt")!.value).toBe("改过的");
  button("Reject").click();
  await wait();
  expect(dialogText()).toContain("项目「别的」即将执行「提交视频」");

  // Renamed while it waits: the sidebar marks the project under its new name, and the dialog names it by that.
  projects.other = "新名字";
  expect([...shell.pendingConfirmUi.values()].map(({ projectName }) => projectName)).toEqual(["新名字"]);
  // The prefix is worked out when the dialog is shown, so it has to be displaced and come back
  // before the new name appears in it.
  shell.openModal("<input id='name'>");
  await wait();
  shell.closeModal();
  await wait();
  expect(dialogText()).toContain("项目「新名字」");
});

test("a film is shown as it will be sent, wherever its card lies", () => {
  Object.assign(window, { canvasDemo: { projectAssets: () => [], changedSince: () => "Shot 2 改过" } });
  const ordered = {
    title: "雨夜",
    settings: ["性价比版", "4 秒", "16:9"],
    madeFrom: ["保温杯", "林晚"],
    prompt: "@林晚回头",
    notice: "成片只有 4 秒。",
  };
  // The film's own rows and prompt take the place of the raw arguments, so the 10 seconds in args
  // must not show up. Its notice stands before what changedSince tells.
  void shell.openToolConfirm(film({ args: { node_id: "n", seconds: 10 }, film: ordered }));
  expect(dialogText()).toMatch(
    /成片只有 4 秒。Shot 2 改过.*视频雨夜参数性价比版 · 4 秒 · 16:9参考素材保温杯、林晚.*@林晚回头/,
  );
  expect(dialogText()).not.toContain("10");
  button("Reject").click();
});

test.each([
  [
    {
      tool: "submit_video_node",
      film: { title: "雨夜", settings: ["高质版", "15 秒"], madeFrom: [], prompt: "" },
    },
    "15 秒视频额度 · 约 8 点",
  ],
  [{ tool: "image_ai_tool" }, "1 张图片额度 · 约 8 点"],
  [{ tool: "video_extract_voices", args: { video_node_id: "n1" } }, "素材Clip01预计费用文本额度 · 约 8 点"],
])("a price is told in what the account counts %#", (request, price) => {
  // The first row takes its length from the setting that reads as a number of seconds, the second
  // falls back to one picture without a count, and the third belongs to neither list and counts as
  // text.
  const projectAssets = () => [{ id: "n1", title: "Clip01" }];
  Object.assign(window, {
    canvasDemo: { getState: () => ({ nodes: [] }), projectAssets, changedSince: () => "" },
  });
  void shell.openToolConfirm(film({ args: {}, credits: 8, ...request }));
  expect(dialogText()).toContain(price);
  button("Reject").click();
});

test("what the program tells of a call stands in words, and what another has written stays an argument", () => {
  const details = { 发布: "在抖音填好，停在发布前一步" };
  const args = { ...details, platform: "douyin", 预计费用: "免费" };
  // An external call with null credits gets no price rows, so the facts hold the details alone.
  // The argument named like the price row is not a key of details and therefore stays in the JSON.
  void shell.openToolConfirm(film({ sideEffect: "external", each: true, args, details }));
  expect(document.querySelector("#toolConfirmFacts")!.textContent).toBe("发布在抖音填好，停在发布前一步");
  const shown = document.querySelector(".confirm-args")!.textContent!;
  expect(JSON.parse(shown)).toEqual({ platform: "douyin", 预计费用: "免费" });
  button("Reject").click();
});

test("a picture's price names what it follows, in the order in which its prompt numbers it", () => {
  const nodes = [
    { id: "n1", title: "雨夜", references: [{ id: "reference-1", name: "店.jpg" }] },
    { id: "n2", title: "保温杯" },
  ];
  Object.assign(window, {
    canvasDemo: { getState: () => ({ nodes }), projectAssets: () => nodes, changedSince: () => "" },
  });
  // n2 and n1 are nodes, while reference-1 is a photo lying on the card of n1. The names must
  // follow this order, not that of the canvas.
  const args = { prompt: "@图1 放在 @图2 里", reference_node_ids: ["n2", "reference-1", "n1"] };
  void shell.openToolConfirm(film({ tool: "generate_image", editableFields: ["prompt"], args }));
  expect(dialogText()).toContain("参考素材保温杯、店.jpg、雨夜");
  button("Reject").click();
  // The stub hands out this same array, so n2 is now gone from the canvas. Two of three references
  // can be named, and the row falls back to their number.
  nodes.pop();
  void shell.openToolConfirm(film({ tool: "generate_image", editableFields: ["prompt"], args }));
  expect(dialogText()).toContain("参考素材3 个");
  button("Reject").click();
});

test("who lets files leave the canvas reads what they are called", () => {
  const projectAssets = () => [
    { id: "n1", title: "雨夜" },
    { id: "n2", title: "身份证" },
    { id: "n3", title: "别的" },
  ];
  Object.assign(window, {
    canvasDemo: { getState: () => ({ nodes: [] }), projectAssets, changedSince: () => "" },
  });
  const args = { node_ids: ["n1", "n2"] };
  const post = { tool: "browser_publish_post", title: "发布作品", sideEffect: "external", each: true };
  // External work with unknown credits shows no price. With sideEffect "cost", as in the last
  // request below, the same null is told as an unknown price.
  void shell.openToolConfirm(film({ ...post, credits: null, args }));
  expect(dialogText()).toContain("素材雨夜、身份证");
  expect(dialogText()).not.toMatch(/别的|预计费用/);
  button("Reject").click();
  const saving = { id: "save", tool: "canvas_export_media", title: "导出", sideEffect: "external" };
  void shell.openToolConfirm(film({ ...saving, args: { node_id: "n2", target_path: "~/Desktop/" } }));
  expect(dialogText()).toContain("素材身份证");
  expect(dialogText()).not.toMatch(/费用|付款/);
  button("Reject").click();
  void shell.openToolConfirm(film({ id: "voice", title: "音色", each: true, sideEffect: "cost" }));
  expect(dialogText()).toContain("预计费用暂时无法预估");
  expect(document.querySelector("#toolConfirmRemember")).toBeNull();
  button("Reject").click();
});

test.each([
  ["mcp_blender_render", "external", "即将在外部软件里执行「它」"],
  ["connector_call", "external", "即将在外部软件里执行「它」"],
  ["browser_publish_post", "external", "即将执行「它」，请确认内容无误"],
  ["submit_video_node", "cost", "即将执行「它」，将使用对应的账户额度"],
])("what %s works on is told rightly", (tool, sideEffect, text) => {
  // Names starting with mcp_ and the exact name connector_call count as outside software; for
  // other tools the side effect picks the sentence.
  void shell.openToolConfirm(film({ id: tool, tool, title: "它", sideEffect, each: true }));
  expect(dialogText()).toContain(text);
  button("Reject").click();
});

test("a tool is trusted until the page is loaded again, but a prompt is always shown", async () => {
  void shell.openToolConfirm(film());
  await wait();
  document.querySelector<HTMLInputElement>("#toolConfirmRemember")!.checked = true;
  button("Approve").click();
  const short = { title: "", settings: [], madeFrom: [], prompt: "", notice: "成片只有 15 秒。" };
  // Trusted, so no dialog opens and the promise resolves to plain true. A film's notice does not
  // break the trust; mayBePaid and a warning do.
  expect(await shell.openToolConfirm(film({ id: "next", film: short }))).toBe(true);
  expect(answers.map(({ id, approve }) => [id, approve])).toEqual([
    ["call-1-2", true],
    ["next", true],
  ]);
  expect(toasts).toEqual(["已按上次允许执行「提交视频」"]);
  void shell.openToolConfirm(film({ id: "again", mayBePaid: true }));
  expect(dialogText()).toContain("上一次「提交视频」的结果未知，可能已经完成并计费");
  button("Reject").click();
  // Trust is kept under user name and tool together, so the next account is asked again.
  shell.accountSession = { user: { phone: "139****0000", username: "other" } };
  void shell.openToolConfirm(film({ id: "other" }));
  expect(dialogText()).toContain("付款当前账号 139****0000");
});

test("what is to be known of a film is told although the tool is trusted", async () => {
  const submission = { tool: "submit_video_node", title: "出片" };
  void shell.openToolConfirm(film(submission));
  expect(document.querySelector("#toolConfirmWarning")).toBeNull();
  await wait();
  document.querySelector<HTMLInputElement>("#toolConfirmRemember")!.checked = true;
  button("Approve").click();
  // Either each or the warning would be enough to ask despite the trust; it is each that takes the
  // checkbox away.
  void shell.openToolConfirm(film({ ...submission, id: "again", each: true, warning: "已经有视频" }));
  expect(dialogText()).toContain("已经有视频");
  expect(document.querySelector("#toolConfirmRemember")).toBeNull();
});

test("whoever is at work gets more time; a run that has ended asks for nothing", async () => {
  void shell.openToolConfirm(film());
  const move = (clientX: number) =>
    document.dispatchEvent(Object.assign(new Event("pointermove"), { clientX, clientY: 0 }));
  deadline = Date.now() + 180_000;
  // The first movement has no baseline to compare with, so it counts at once and sets the baseline
  // to 10.
  move(10);
  await wait(0);
  expect(button("Reject").textContent).toBe("取消 (3:00)");
  expect(document.querySelector("#toolConfirmHint.is-extended")!.textContent).toContain("已延长至 3 分钟");
  await wait(30_000);
  deadline = Date.now() + 180_000;
  // Two pixels from the baseline are less than 4: no extension is asked for, and the baseline
  // stays at 10.
  move(12);
  await wait(0);
  expect(button("Reject").textContent).toBe("取消 (2:30)");
  // Measured from 10 this is 5 pixels and counts, although it is just 3 from the last position.
  move(15);
  await wait(0);
  expect(button("Reject").textContent).toBe("取消 (3:00)");
  button("Reject").click();

  const over = shell.openToolConfirm(film({ runId: "over" }));
  // Long enough for the first tick at 500 ms, which finds no project for the run, settles with
  // false and closes the dialog.
  await wait(600);
  expect([await over, shell.modalRoot.hidden]).toEqual([false, true]);
});
