// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { openPage } from "../../tests/support/page";

test("what the scheduler reports reaches the library, the conversation and the screen", async () => {
  const tell: Record<string, (payload: any) => void> = {};
  // Each subscription stores its listener under a short name, so the test can play the scheduler
  // by calling tell.
  const hear = (name: string) => (listener: any) => void (tell[name] = listener);
  const schedules = {
    list: async () => ({ ok: true, data: { enabledCount: 2 } }),
    onChanged: hear("changed"),
    onProjectPrepare: hear("prepare"),
    onProjectDropped: hear("drop"),
    onProjectSync: hear("sync"),
    onOpenTarget: hear("open"),
  };
  const setProject = vi.fn();
  const replica = await openPage({ desktop: { isDesktop: true, schedules }, canvas: { setProject } });
  const { state } = replica;
  const badge = document.querySelector<HTMLElement>("#schedulesBadge")!;
  await vi.waitFor(() => expect(badge.textContent).toBe("2"));
  tell.changed({ enabledCount: 0 });
  expect(badge.hidden).toBe(true);

  // The padded name is trimmed to the one already there and the empty one is ignored, leaving a
  // single project.
  for (const workspace of ["晨报", " 晨报 ", ""]) tell.prepare({ workspace });
  expect(state.projects.map((project) => project.name)).toEqual(["晨报"]);

  // Only the scheduler has written to this project, so dropping it removes it even though a
  // failure was reported.
  tell.prepare({ workspace: "空的" });
  tell.sync({ workspace: "空的", prompt: "画", error: "模型没有回答", status: "failed" });
  tell.drop({ workspace: "空的" });
  expect(state.projects.map((project) => project.name)).toEqual(["晨报"]);
  // A press on its row would make it anew.
  expect(document.querySelector("[data-open-workspace='空的']")).toBeNull();

  const report = {
    workspace: "晨报",
    taskName: "早八点",
    trigger: "retry",
    prompt: "写晨报",
    elapsedMs: 1600,
  };
  tell.sync({ ...report, status: "failed", error: "额度不足" });
  // The trigger retry shows up in the task's heading, and 1600 ms is rounded to 2s.
  expect(state.chatSessions["晨报"]).toEqual([
    { role: "user", content: "[定时任务「早八点」· 失败重试]\n写晨报" },
    { role: "assistant", content: "执行失败：额度不足", failed: true, meta: "定时任务 · 耗时 2s" },
  ]);

  tell.sync({ ...report, status: "cancelled" });
  expect(state.chatSessions["晨报"]!.at(-1)).toMatchObject({ content: "任务已取消。" });

  // This message comes from no report. With it in the conversation, the drop that follows must
  // leave the project alone.
  state.chatSessions["晨报"]!.push({ role: "user", content: "再写一次" });
  tell.drop({ workspace: "晨报" });
  expect(state.projects).toHaveLength(1);

  tell.open({ workspace: "晨报", route: "canvas" });
  // A target with a workspace shows that canvas exactly once before the route is checked.
  expect([setProject.mock.calls, state.route]).toEqual([[["晨报"]], "canvas"]);
  // Without a workspace only the route changes.
  tell.open({ route: "projects" });
  expect(state.route).toBe("projects");
});
