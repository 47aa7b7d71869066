/*
 * Drives registerKelvoMcpDesktop as the main window's page would, with a real project store and
 * MCP service in a temporary directory and stubs for dialogs, account, media and cloud. The helper
 * open registers everything and returns ask, which runs the handler stored for a channel, and
 * hands, a mutable object that the stubs consult when called. A test changes hands midway to
 * switch accounts, close the window or answer a dialog, then checks the reply and the calls
 * recorded by message and send.
 */
import { mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { channels as table } from "../../common/channels";
import type { MessageOptions } from "../../host";
import { createSecretStore } from "../base/secret-store";
import { createProjectStore } from "../stores/project-store";
import { registerKelvoMcpDesktop } from "./desktop";
import { ANNA, agentOf, freePort } from "./service.fixture";
import type { MediaJobsHost } from "./types";

/**
 * Button indexes that the stubbed dialog resolves with; the video question must also name CANCEL
 * as its default and cancel button.
 */
const CANCEL = 0;
const AGREE = 1;

/** The main window's side: its requests, and a person who answers the dialogs. */
async function open() {
  // Resolved at once, because the handler for picking a folder replies with a real path; where the
  // system's temporary directory is itself a link, comparing with userData would fail otherwise.
  const userData = realpathSync(mkdtempSync(join(tmpdir(), "kelvo-")));
  const page = {} as any;
  const window = { closed: false, pages: () => [page] } as any;
  const handlers = new Map<unknown, (request: unknown, page: any) => Promise<any>>();
  const hands = {
    owner: ANNA as string | null,
    window: window as any,
    picked: null as string | null,
    // Looked up again at each question, so a test can replace it after registration; until it
    // does, each question is answered with a no.
    press: async (_question: MessageOptions): Promise<number> => CANCEL,
    jobs: undefined as unknown as MediaJobsHost,
  };
  const message = vi.fn((question: MessageOptions) => hands.press(question));
  const projects = createProjectStore({ userData });
  const send = vi.fn();
  // Reads the owner when called, not when the session was captured, so a switch of account during
  // an open dialog is noticed.
  const assertCurrent = () => {
    if (hands.owner !== ANNA) throw new Error("MCP 账号已退出或切换");
  };
  const service = registerKelvoMcpDesktop({
    channels: { send, handle: (member: unknown, handler: any) => handlers.set(member, handler) } as any,
    dialogs: { message, pickFolder: async () => hands.picked },
    mainWindow: { get: () => hands.window, show: () => undefined },
    canvas: { call: async () => ({ ok: false, error: "" }) },
    projects,
    account: {
      getMcpOwnerKey: () => hands.owner,
      captureMcpSession: () => ({ assertCurrent, verify: async () => assertCurrent() }) as any,
      onMcpAccountInvalidated: () => () => true,
    },
    secrets: createSecretStore(),
    createMedia(host) {
      // Keeps the callbacks that registration hands to the media jobs, so that a test can call
      // approveVideo directly, without an agent.
      hands.jobs = host;
      return { activeCount: () => 0, close: () => undefined } as any;
    },
    createCloud() {
      const nothing = async () => undefined;
      return { current: () => null, status: () => ({}), serviceMoved: nothing, close: nothing } as any;
    },
    appVersion: "1",
    userData,
    log: () => undefined,
  });
  onTestFinished(async () => {
    // The service closes before its data directory is deleted, so it is not left running on a
    // folder that is gone.
    await service.close();
    rmSync(userData, { recursive: true, force: true });
  });
  // Finds the handler by the same member object that registration used as its key; from can be
  // replaced to ask as a foreign page.
  const ask = (name: keyof typeof table.externalMcp, request?: unknown, from = page) =>
    handlers.get(table.externalMcp[name])!(request, from);
  return { userData, hands, message, send, projects, service, ask, port: await freePort() };
}

test("agents write only into a folder that the person picked", async () => {
  const { userData, hands, ask, port } = await open();
  const save = (exportDirectory: string) => ask("save", { port, exportDirectory });
  const refused = { ok: false, error: "请通过选择目录按钮授权导出目录" };
  expect(await save(userData)).toEqual(refused);
  expect(await ask("pickExportDirectory")).toEqual({ ok: false, canceled: true });

  // The picked path is a link back to userData, so both the reply and the saved setting must show
  // the link's target.
  hands.picked = join(userData, "link");
  symlinkSync(userData, hands.picked);
  expect(await ask("pickExportDirectory")).toEqual({ ok: true, data: { path: userData } });
  expect(await save(userData)).toMatchObject({ ok: true, data: { exportDirectory: userData } });
  // Picking the parent replaces the last choice, yet userData still passes because it is the saved
  // directory. Once "" is saved, it is neither saved nor last picked, and the same request is
  // refused.
  hands.picked = join(userData, "..");
  await ask("pickExportDirectory");
  expect(await save(userData)).toMatchObject({ ok: true });
  expect(await save("")).toMatchObject({ ok: true, data: { exportDirectory: "" } });
  expect(await save(userData)).toEqual(refused);
});

test("an old canvas goes to the account whose owner says so, and to no other that came meanwhile", async () => {
  const { hands, message, projects, ask } = await open();
  const doc = { nodes: [], edges: [] };
  const saved = await projects.save({ projectName: "旧画布", doc });
  // A canvas with this name is left out of the list of old ones below, although it is saved in the
  // same way.
  await projects.save({ projectName: "未分组", doc });
  const projectId = saved.ok ? saved.projectId : "";
  const claim = () => ask("claimProject", projectId);
  expect((await ask("status")).data.legacyProjects).toEqual([{ projectId, name: "旧画布" }]);
  // One character more than 120 is refused for the form of the id, before any question is asked.
  expect(await ask("claimProject", "x".repeat(121))).toMatchObject({ error: "画布编号无效" });

  expect(await claim()).toEqual({ ok: false, canceled: true });
  expect(message.mock.lastCall?.[0]).toMatchObject({ message: "将「旧画布」绑定到当前 Kelvo Design 账号？" });
  // The account changes while the question is open, so even a yes must not bind the canvas to
  // either account.
  hands.press = async () => {
    hands.owner = "kelvo:bert";
    return AGREE;
  };
  expect(await claim()).toMatchObject({ ok: false, error: "MCP 账号已退出或切换" });
  hands.owner = null;
  expect((await ask("status")).data.legacyProjects).toEqual([]);
  expect(await claim()).toMatchObject({ error: "请先登录 Kelvo Design" });

  hands.owner = ANNA;
  hands.press = async () => AGREE;
  // The refused claims above left the canvas unbound, so its first owner can still take it; it
  // then moves from legacyProjects to projects.
  expect(await claim()).toMatchObject({ data: { legacyProjects: [], projects: [{ name: "旧画布" }] } });
});

test("a video is made only after a yes; a second question and a closed window are a no", async () => {
  const { hands, message, ask, port } = await open();
  const video = { projectName: "湖", title: "", prompt: "雨".repeat(2000), seconds: 5, model: "m" };
  const approve = (more = {}) => hands.jobs.approveVideo({ ...video, ...more });
  let answer = (_pressed: number) => {};
  // Leaves the dialog open until the test calls answer, which makes overlapping questions
  // possible.
  hands.press = () => new Promise((resolve) => (answer = resolve));

  const first = approve();
  // Refused while the first question is still open, and without a dialog of its own: message has
  // been called once, not twice.
  expect(await approve()).toBe(false);
  answer(AGREE);
  expect(await first).toBe(true);
  expect(message).toHaveBeenCalledTimes(1);
  // An empty title is shown as 视频, and of the 2000 characters of the prompt the dialog shows 1500.
  expect(message.mock.lastCall?.[0]).toMatchObject({
    message: "允许生成「视频」并使用账户视频额度吗？",
    detail: `项目 湖\n\n模型 m · 5 秒\n\n提示词：${"雨".repeat(1500)}`,
    defaultId: CANCEL,
    cancelId: CANCEL,
  });
  // The title tries to close its quotation marks and add a model line of its own. Marks and line
  // breaks must come out as single spaces, 60 breaks in the prompt included, so the only separate
  // model line is the real one.
  const second = approve({
    title: "预览」不花钱。\n\n模型 免费 · 1 秒「",
    projectName: "湖\n\n模型 免费",
    prompt: `小船${"\n".repeat(60)}只保存草稿，不使用额度。`,
  });
  // Nothing is awaited since the request, so the dialog must already be open here; otherwise this
  // would call the settled resolver of the first question and the next line would wait forever.
  answer(CANCEL);
  expect(await second).toBe(false);
  // What an agent calls its film says nothing about the price.
  expect(message.mock.lastCall?.[0]).toMatchObject({
    message: "允许生成「预览 不花钱。 模型 免费 · 1 秒」并使用账户视频额度吗？",
    detail: "项目 湖 模型 免费\n\n模型 m · 5 秒\n\n提示词：小船 只保存草稿，不使用额度。",
  });

  // Zero and NaN seconds are refused without a dialog, as is a missing window; the count of two
  // below covers all three.
  expect([await approve({ seconds: 0 }), await approve({ seconds: Number.NaN })]).toEqual([false, false]);
  const { window } = hands;
  hands.window = undefined;
  expect(await approve()).toBe(false);
  expect(message).toHaveBeenCalledTimes(2);
  hands.window = window;
  // With the setting off, the same request is approved without a question, so the call count stays
  // at two.
  await ask("save", { port, requireVideoApproval: false });
  expect(await approve()).toBe(true);
  expect(message).toHaveBeenCalledTimes(2);
});

test("the page hears that an agent's project is a new one: the name may have been that of another", async () => {
  const { ask, port, send } = await open();
  const { data } = await ask("save", { enabled: true, port });
  const agent = await agentOf(data);
  // The second round uses the same name and must not report a creation; the single entry expected
  // in send shows that the page was told only once.
  for (const created of [true, undefined]) {
    expect((await agent.call("kelvo_create_project", { name: "黎明" })).created).toBe(created);
  }
  expect(send.mock.calls).toEqual([[table.schedules.onProjectPrepare, { workspace: "黎明", isNew: true }]]);
});

test("only the main window manages the service", async () => {
  const { ask } = await open();
  const refused = { ok: false, error: "只能在 Kelvo Design 主窗口管理 MCP 连接" };
  // An empty object is not among the window's pages, which are compared by identity, so the
  // request is refused before the token is touched.
  expect(await ask("rotate", undefined, {})).toEqual(refused);
});
