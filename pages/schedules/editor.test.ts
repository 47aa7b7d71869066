// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { openTaskEditor } from "./editor";

it("what was changed in a conversation meanwhile stays, and an unfinished text too", async () => {
  const task = {
    id: "task",
    name: "早报",
    prompt: "画早报",
    maxCredits: 10,
    schedule: { mode: "daily", time: "09:00" },
  };
  const update = vi.fn(async (_: object) => ({ ok: true, data: {} }));
  const schedules = { update, previewCron: async () => ({ ok: true, data: { times: [] } }) };
  const shell = { state: { projects: [] }, closeModal() {}, showToast: vi.fn() };
  function open(now = {}) {
    const dialog = document.body.appendChild(document.createElement("div"));
    const openModal = (markup: string) => Object.assign(dialog, { innerHTML: markup });
    openTaskEditor({ shell: { ...shell, openModal }, schedules, preset: { ...task, ...now } } as any);
    const field = (name: string) => dialog.querySelector<HTMLInputElement>(`[name='${name}']`)!;
    return {
      field,
      type(name: string, value: string) {
        field(name).value = value;
        field(name).dispatchEvent(new Event("input", { bubbles: true }));
      },
      async save() {
        shell.showToast.mockClear();
        dialog.querySelector("form")!.dispatchEvent(new Event("submit"));
        await vi.waitFor(() => expect(shell.showToast).toHaveBeenCalledWith("已保存"));
        return update.mock.lastCall![0];
      },
    };
  }

  open().type("prompt", "画早报。");
  const evening = { maxCredits: 3, schedule: { mode: "daily", time: "18:30" } };
  const again = open(evening);
  expect([again.field("prompt").value, again.field("time").value]).toEqual(["画早报。", "18:30"]);
  again.type("name", "晚报");
  expect(open({ ...evening, prompt: "画竖版的早报" }).field("prompt").value).toBe("画竖版的早报");
  // A change that comes while the editor is open is not taken back by what it shows.
  expect(await again.save()).toEqual({ id: "task", name: "晚报", prompt: "画早报。" });

  const timed = open();
  timed.type("time", "07:00");
  expect(await timed.save()).toEqual({ id: "task", schedule: { time: "07:00" } });
});
