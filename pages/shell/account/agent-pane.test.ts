// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { McpPreferences, McpStatus } from "../../../common/channels/external-mcp";
import { frame, key, openPage, press, type } from "../../../tests/support/page";
import { data, desktop, signedIn, text } from "./account.fixture";

/** The service as the pane knows it; `busyPort` cannot be listened on. */
function service(busyPort = 0) {
  // One object for the whole life of the fake: saves are merged into it and replies are copies of
  // it. Without `cloudSignedIn`, the required account makes the cloud badge ask for a login.
  const status = {
    enabled: false,
    port: 17_680,
    allowAllProjects: false,
    grants: {},
    maxImageCredits: 5,
    requireVideoApproval: true,
    exportDirectory: "",
    projects: [{ project_id: "p", name: "<b>雨夜" }],
    cloudAccountRequired: true,
  } as unknown as McpStatus;
  // Recomputes what follows from `enabled` and `port` for each reply. With `busyPort` 17681, an
  // enabled service on that port gets `running` false, an error text and no prompt. The clone
  // keeps a status the pane already holds from changing under it at the next save.
  const now = () => {
    status.running = status.enabled && status.port !== busyPort;
    status.error = status.enabled && !status.running ? `端口 ${status.port} 已被占用，请更换端口。` : "";
    status.agentPrompt = status.running ? "连接 Kelvo Design" : "";
    status.workBuddyConfig = status.running ? { mcpServers: {} } : null;
    return data(structuredClone(status));
  };
  // Merges what it gets, so a test can also pass a single setting to play another page.
  const save = vi.fn(async (next: McpPreferences): Promise<unknown> => {
    Object.assign(status, next);
    return now();
  });
  return {
    status: vi.fn(async () => now()),
    save,
    pickExportDirectory: async () => ({ ok: false, canceled: true }),
  };
}

const written = vi.fn(async () => ({ ok: true }));
async function openPane(externalMcp: ReturnType<typeof service>) {
  // The mock is shared by the tests; clearing drops its calls but keeps its answer.
  written.mockClear();
  const account = { session: async () => signedIn(null) };
  const replica = await openPage({
    desktop: desktop({ account, externalMcp, clipboard: { write: written } }),
  });
  void replica.openAccount("agent");
  // Until the first status is painted the settings are disabled and the permission boxes do not
  // exist, so earlier clicks would be lost.
  await vi.waitFor(() => expect(text("#externalMcpStatus")).not.toBe("读取中…"));
}
const report = () => text("#externalMcpReport");
const isOn = (id: string) => document.getElementById(id)!.getAttribute("aria-checked");

test("quick clicks are saved in their order, each on top of the one before", async () => {
  const mcp = service();
  await openPane(mcp);
  expect([text("#acctName"), text("#externalMcpCloudStatus")]).toEqual(["Kelvo 用户", "请先登录"]);
  // Both boxes are clicked before the first save is answered. The second save reads the status
  // when its turn comes and so carries `read` along with `write`.
  press("[data-permission='read']");
  press("[data-permission='write']");
  await vi.waitFor(() => expect(mcp.save).toHaveBeenCalledTimes(2));
  await vi.waitFor(() => expect(report()).toBe("项目权限已保存。"));
  // All seven preferences are sent, though each click changed just one permission.
  expect(mcp.save).toHaveBeenLastCalledWith({
    enabled: false,
    port: 17_680,
    allowAllProjects: false,
    grants: { p: { read: true, write: true } },
    maxImageCredits: 5,
    requireVideoApproval: true,
    exportDirectory: "",
  });
  // What is set in another page meanwhile stays as well.
  await mcp.save({ maxImageCredits: 1 } as McpPreferences);
  // The switch flips in the page at once, so the second click sees it on and asks for off,
  // although nothing has been saved yet.
  press("#externalMcpLocal");
  press("#externalMcpLocal");
  await vi.waitFor(() => expect(mcp.save).toHaveBeenCalledTimes(5));
  // Skips the two ticks and the direct save above, which leaves the two switch clicks.
  const saved = mcp.save.mock.calls
    .slice(3)
    .map(([{ enabled, maxImageCredits }]) => [enabled, maxImageCredits]);
  // The 1 proves that settings are read anew for a save: the pane last painted 5.
  expect(saved).toEqual([
    [true, 1],
    [false, 1],
  ]);
});

test("a refused change puts its switch back", async () => {
  const mcp = service();
  await openPane(mcp);
  // Replaces only the next save, so the fake's own status stays unchanged.
  mcp.save.mockResolvedValueOnce({ ok: false, error: "磁盘已满" });
  press("#externalMcpApproval");
  // Checked without waiting: the new position must show before the service answers.
  expect(isOn("externalMcpApproval")).toBe("false");
  await vi.waitFor(() => expect(report()).toBe("磁盘已满"));
  // The failure path repaints before it reports, so once the message is visible the switch is
  // back.
  expect(isOn("externalMcpApproval")).toBe("true");
});

test("one click turns the service on and copies how to connect, or says why not", async () => {
  const mcp = service(17_681);
  await openPane(mcp);
  press("#externalMcpCopyPrompt");
  await vi.waitFor(() => expect(report()).toBe("已复制一句话接入指令，可直接发送给其他 Agent。"));
  expect(written).toHaveBeenCalledWith({ text: "连接 Kelvo Design" });

  // Below the range, not an integer, above the range. The refusal comes before anything is queued
  // and can be checked at once.
  for (const port of ["80", "1024.5", "70000"]) {
    type("#externalMcpPort", port);
    key("Enter", document.querySelector("#externalMcpPort")!);
    expect(report()).toBe("端口必须是 1024 到 65535 之间的整数。");
  }
  // The one call is from switching the service on; refused ports never reach it.
  expect(mcp.save).toHaveBeenCalledTimes(1);
  type("#externalMcpPort", "17681");
  press("#externalMcpPortApply");
  // The save itself succeeds here, but the service cannot listen on the new port.
  await vi.waitFor(() => expect(text("#externalMcpStatus")).toBe("服务未启动"));
  press("#externalMcpCopyPrompt");
  // The port change already left the same message in the report, so a frame passes before it is
  // looked for again.
  await frame();
  await vi.waitFor(() => expect(report()).toBe("端口 17681 已被占用，请更换端口。"));
  // Still the copy from the first click: a service that is not running gives nothing to copy.
  expect(written).toHaveBeenCalledTimes(1);
});

test("the way in from the cloud is made, copied with its token, and given up with a reason", async () => {
  const mcp = service();
  const relay = { cloudAutomatic: true, cloudUrl: "https://r.example/mcp/cloud", cloudAgentPrompt: "连接" };
  // Built on a status whose local service is off and which has no `cloudSignedIn`; the badge is
  // still ready because `cloudMark` checks readiness first.
  const ready = { ...((await mcp.status()).data as object), ...relay, cloudAgentCopyPrompt: "连接 token" };
  const startCloud = vi.fn(async (): Promise<unknown> => data(ready));
  await openPane({ ...mcp, startCloud } as typeof mcp);
  const told = () => text("#externalMcpCloudReport");
  const start = document.querySelector<HTMLButtonElement>("#externalMcpCloudStart")!;

  startCloud.mockResolvedValueOnce({ ok: false, error: "请先登录 Kelvo Design" });
  start.click();
  expect([start.textContent, start.disabled]).toEqual(["正在生成…", true]);
  // A disabled button passes on no click, so this one must not add to the two calls counted at the
  // end.
  start.click();
  await vi.waitFor(() => expect([told(), start.disabled]).toEqual(["请先登录 Kelvo Design", false]));
  start.click();
  await vi.waitFor(() => expect(told()).toBe("已复制接入指令和云端令牌。"));
  expect(written).toHaveBeenCalledWith({ text: "连接 token" });
  expect([startCloud.mock.calls.length, text("#externalMcpCloudStatus")]).toEqual([2, "云端中转已就绪"]);
});

test("a service that cannot be read offers to try again", async () => {
  const mcp = service();
  await openPane(mcp);
  // Removes the first pane, so that the next opening builds one that has no status yet.
  document.querySelector("#modalRoot")!.replaceChildren();
  mcp.status.mockResolvedValueOnce({ ok: false, error: "连接令牌不可用" } as never);
  void window.replica!.openAccount("agent");
  await vi.waitFor(() => expect(text("#externalMcpStatus")).toBe("读取失败"));
  // With no status ever painted, the settings stay locked and reloading is the way on.
  expect(document.querySelector<HTMLButtonElement>("#externalMcpLocal")!.disabled).toBe(true);
  press("#externalMcpReload");
  await vi.waitFor(() => expect(text("#externalMcpStatus")).toBe("已关闭"));
});
