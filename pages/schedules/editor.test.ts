// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { key, openPage, press, type } from "../../tests/support/page";
import { openTaskEditor } from "./editor";

// Three editors are opened one after another on the same task id, so they share one draft. The
// test follows what that draft keeps, what it gives up to newer values of the task, and which
// fields a save finally sends.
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
  // Each call adds a new dialog and leaves the earlier ones in the document, so fields are looked
  // up inside their own dialog. `now` holds what has changed in the task since it was first
  // opened.
  function open(now = {}) {
    const dialog = document.body.appendChild(document.createElement("div"));
    const openModal = (markup: string) => Object.assign(dialog, { innerHTML: markup });
    openTaskEditor({ shell: { ...shell, openModal }, schedules, preset: { ...task, ...now } } as any);
    const field = (name: string) => dialog.querySelector<HTMLInputElement>(`[name='${name}']`)!;
    return {
      field,
      // The event has to bubble, because the editor listens on the form and on the block of time
      // fields, not on the single inputs.
      type(name: string, value: string) {
        field(name).value = value;
        field(name).dispatchEvent(new Event("input", { bubbles: true }));
      },
      async save() {
        // Without this, the toast of an earlier save would satisfy the wait below at once.
        shell.showToast.mockClear();
        dialog.querySelector("form")!.dispatchEvent(new Event("submit"));
        await vi.waitFor(() => expect(shell.showToast).toHaveBeenCalledWith("已保存"));
        return update.mock.lastCall![0];
      },
    };
  }

  const first = open();
  first.type("prompt", "画早报。");
  first.type("words", "每周五下午四点");
  first.type("retryCount", "2");
  const second = open();
  expect(second.field("words").value).toBe("每周五下午四点");
  expect(second.field("retryCount").closest("details")!.open).toBe(true);
  // This is the value the task began with, while the kind of schedule and the sentence stay behind
  // unsaved.
  second.type("retryCount", "0");
  second.type("mode", "monthly");
  second.type("words", "每周五下午四点");
  // The stored schedule is now another one than the draft was written against. So "monthly" and
  // the sentence are dropped and 18:30 is shown, while the draft of the prompt survives.
  const evening = { maxCredits: 3, schedule: { mode: "daily", time: "18:30" } };
  const again = open(evening);
  const shown = ["prompt", "mode", "time", "words"].map((name) => again.field(name).value);
  expect(shown).toEqual(["画早报。", "daily", "18:30", ""]);
  again.type("name", "晚报");
  // The prompt itself has changed here, so the newer text wins over the draft "画早报。".
  expect(open({ ...evening, prompt: "画竖版的早报" }).field("prompt").value).toBe("画竖版的早报");
  // A change that comes while the editor is open is not taken back by what it shows.
  expect(await again.save()).toEqual({ id: "task", name: "晚报", prompt: "画早报。" });

  // The save above has dropped the draft, so this editor starts from the plain task. Only the time
  // differs, and the mode beside it is not sent.
  const timed = open();
  timed.type("time", "07:00");
  expect(await timed.save()).toEqual({ id: "task", schedule: { time: "07:00" } });
});

const FRIDAYS = { mode: "weekly", weekdays: [5], time: "16:00" };
const CANCEL = ".modal-actions [data-close-modal]";

/** A new task whose time is said; `read` answers the sentence. */
async function sayTime() {
  const shell = await openPage();
  // Does nothing until `nlToCron` is called, which puts the resolver of its promise here. The test
  // thereby decides when the sentence is answered.
  let read = (_: object) => {};
  const create = vi.fn(async (_: object) => ({ ok: true, data: {} }));
  const nlToCron = () => new Promise((resolve) => (read = resolve));
  const schedules = { create, nlToCron, previewCron: async () => ({ ok: true, data: { times: [] } }) };
  const open = () => openTaskEditor({ shell, schedules, preset: {}, created() {} } as any);
  open();
  type("[name='words']", "每周五下午四点");
  // Submits while the sentence is still unread, so the save hangs in `readWords` until the test
  // calls `read`.
  press(".schedule-editor [type='submit']");
  // The wrapper looks `read` up when it is called; returning the variable itself would hand out
  // whatever it held at this moment.
  return { open, create, read: (answer: object) => read(answer) };
}
const fieldOf = (name: string) => document.querySelector<HTMLInputElement>(`[name='${name}']`)!;

it("a time that is only said counts when the task is saved", async () => {
  const { create, read } = await sayTime();
  read({ ok: true, data: { schedule: FRIDAYS } });
  // The outer array must match in length too, so a second call of `create` would fail here.
  await vi.waitFor(() => expect(create.mock.calls).toMatchObject([[{ schedule: FRIDAYS }]]));
});

it("with a time that nobody understands nothing is saved, until one is set by hand", async () => {
  const { create, read } = await sayTime();
  read({ ok: false, error: "没看懂" });
  const problem = document.querySelector("[data-problem]")!;
  await vi.waitFor(() => expect(problem.textContent).toBe("没看懂"));
  expect(create).not.toHaveBeenCalled();
  // Setting a time by hand empties the sentence, so the second submit has nothing left to read and
  // goes straight to saving.
  type("[name='time']", "07:10");
  press(".schedule-editor [type='submit']");
  await vi.waitFor(() => expect(create.mock.calls).toMatchObject([[{ schedule: { time: "07:10" } }]]));
});

it("what is set by hand while a sentence is read is the last word", async () => {
  const { create, read } = await sayTime();
  // This empties the sentence while its answer is pending. The answer is then ignored, and the
  // save goes on with "daily" and 07:10 instead of Friday at 16:00.
  type("[name='time']", "07:10");
  read({ ok: true, data: { schedule: FRIDAYS } });
  await vi.waitFor(() =>
    expect(create.mock.calls).toMatchObject([[{ schedule: { mode: "daily", time: "07:10" } }]]),
  );
});

it("whoever cancels while a sentence is read gets no task, and no draft of it", async () => {
  const { open, create, read } = await sayTime();
  press(CANCEL);
  read({ ok: true, data: { schedule: FRIDAYS } });
  // Lets the promise callbacks that `read` set off run first; otherwise the checks below would
  // pass before anything could have gone wrong.
  await new Promise((resolve) => setTimeout(resolve));
  open();
  expect([fieldOf("mode").value, fieldOf("words").value]).toEqual(["daily", ""]);
  expect(create).not.toHaveBeenCalled();
});

it("an unfinished task has its account before the accounts are listed, but no project that is gone", async () => {
  const construct = (_: object, [text, value]: string[]) =>
    Object.assign(document.createElement("option"), { text, value });
  // `new Option(text, value)` now yields a real option element, since a construct trap may return
  // any object. The empty class is there because a proxy needs a target that can be constructed.
  vi.stubGlobal("Option", new Proxy(class {}, { construct }));
  const shell = await openPage();
  const schedules = { previewCron: async () => ({ ok: true, data: { times: [] } }) };
  const open = () => openTaskEditor({ shell, schedules, preset: {} } as any);
  shell.registerProject("茶山行");
  open();
  // No browser is passed, so the account is put into the list by hand. The second editor does not
  // get this option from the test and still has to show "work".
  fieldOf("profileId").append(new Option("工作号", "work"));
  type("[name='profileId']", "work");
  type("[name='targetProject']", "茶山行");
  // Escape closes the editor but keeps the draft, unlike the cancel button in the test before.
  key("Escape");
  shell.state.projects = [];
  open();
  expect([fieldOf("profileId").value, fieldOf("targetProject").value]).toEqual(["work", ""]);
});
