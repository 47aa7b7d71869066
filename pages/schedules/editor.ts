/*
 * Opens the dialog in which a scheduled task is made or changed, and sends the result to the
 * program. The preset is written into the form and read back at once as the baseline; only then is
 * an unfinished draft laid over it, so that the draft counts as a change. Edits show and hide
 * fields and ask for a new preview of the coming times. On submit a sentence about the time is
 * first turned into schedule fields, then the form is read again: a new task is sent whole, an
 * existing one only where it differs from the baseline.
 */
import type { KelvoDesktop } from "../../common/channels";
import type { ChatBotsSnapshot } from "../../common/records/chat-bots";
import type { ScheduledTask, ScheduleSpec, TaskInput } from "../../common/records/schedules";
import { isRecord } from "../../common/values";
import { escapeHtml, icon } from "../markup";
import { closeDialog, keepWriting, onPress, whileBusy } from "../shell/dialog-parts";
import type { Replica } from "../shell/replica";
import { deliveryFields, recipientsFor } from "./editor-delivery";
import { bindPlatformLoginControls } from "./editor-logins";
import { editorMarkup } from "./editor-markup";
import type { TaskPreset } from "./index";
import { timeText, zoneNote } from "./tasks";

export interface ScheduleDialog {
  shell: Replica;
  schedules: KelvoDesktop["schedules"];
}

interface EditorOptions extends ScheduleDialog {
  browser: KelvoDesktop["browser"];
  bots?: ChatBotsSnapshot;
  preset: TaskPreset;
  /** Shows where the new task is. */
  created(): void;
}

/** The fields that are not as before; the task may have got others meanwhile, in a conversation. */
function changesSince<Value extends object>(before: Value, after: Value): Partial<Value> {
  // Values are compared as JSON text, because `read` builds new objects each time and identity
  // would always differ. That relies on both sides having their keys in the same order, which
  // holds as both come from `read`. A name found only in `before` is not reported.
  const changes = Object.entries(after).flatMap(([name, value]) => {
    const old: unknown = Reflect.get(before, name);
    if (JSON.stringify(old) === JSON.stringify(value)) return [];
    // Goes down into nested records, so a time moved from 09:00 to 07:00 gives { schedule: { time:
    // "07:00" } } and makes no claim about the mode.
    return [[name, isRecord(old) && isRecord(value) ? changesSince(old, value) : value]];
  });
  return Object.fromEntries(changes);
}

/**
 * Turns an ISO moment into local "YYYY-MM-DDTHH:mm" text. `toISOString` writes UTC, so the moment
 * is shifted first: at UTC+2 the offset is -120, and 07:00Z becomes the text 09:00. Seconds are
 * cut off. Empty or unreadable input gives "", as `toISOString` would throw on an invalid date.
 */
const localTime = (iso: string) => {
  const at = new Date(iso);
  if (!iso || Number.isNaN(at.getTime())) return "";
  return new Date(at.getTime() - at.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
};

/** Makes a new task, or changes the one whose id the preset carries. */
export function openTaskEditor({ shell, schedules, browser, bots, preset, created }: EditorOptions) {
  // A template counts as new even if it carries an id. From here on an empty `id` means create and
  // any other means update.
  const id = preset.isTemplate ? "" : (preset.id ?? "");
  const task = preset as Partial<ScheduledTask>;
  const projects = shell.state.projects.map(({ name }) => name);
  const dialog = shell.openModal(editorMarkup(id !== "", projects, recipientsFor(task, bots)), {
    wide: true,
  });
  if (!dialog) return;
  const form = dialog.querySelector("form")!;
  const fields = form.elements;
  const field = (name: string) => fields.namedItem(name) as HTMLInputElement;
  // The weekday boxes share one name, for which `namedItem` would answer a list instead of a
  // single control, so they are collected separately.
  const days = () => [...form.querySelectorAll<HTMLInputElement>("[name='weekday']")];
  const preview = dialog.querySelector<HTMLElement>("[data-preview]")!;
  const delivery = deliveryFields(form);
  const { readBrowserProfiles } = bindPlatformLoginControls(shell, browser, form);
  // What a template brings beyond the form's fields is part of the new task too.
  const { isTemplate: _, ...brought }: TaskPreset = id ? {} : preset;

  // Sets each schedule field, with a default for whatever is missing, so nothing of an earlier
  // schedule lingers. After a weekly schedule without `cron`, for example, the cron field is back
  // at "0 9 * * *".
  function fillSchedule(schedule: Partial<ScheduleSpec>) {
    field("mode").value = schedule.mode ?? "daily";
    field("time").value = schedule.time ?? "09:00";
    field("dayOfMonth").value = String(schedule.dayOfMonth ?? 1);
    field("intervalMinutes").value = String(schedule.intervalMinutes ?? 60);
    field("runAt").value = localTime(schedule.runAt ?? "");
    field("cron").value = schedule.cron ?? "0 9 * * *";
    for (const day of days())
      day.checked = (schedule.weekdays ?? [1, 2, 3, 4, 5]).includes(Number(day.value));
  }

  // Reads the fields of all kinds, hidden ones included; `mode` tells which kind was chosen. An
  // empty number field gives 0. An empty `runAt` is passed on as "", because converting it to a
  // date would throw. A filled one is taken as local time, the reverse of `localTime`.
  const readSchedule = (): Partial<ScheduleSpec> => ({
    mode: field("mode").value as ScheduleSpec["mode"],
    time: field("time").value,
    dayOfMonth: Number(field("dayOfMonth").value),
    intervalMinutes: Number(field("intervalMinutes").value),
    runAt: field("runAt").value && new Date(field("runAt").value).toISOString(),
    cron: field("cron").value,
    weekdays: days().flatMap((day) => (day.checked ? [Number(day.value)] : [])),
    // The program may have been running since before a journey, and does not hear of it.
    timezone: task.schedule?.timezone || Intl.DateTimeFormat().resolvedOptions().timeZone,
  });

  // Numbers the preview requests. Answers can arrive out of order while someone types, and only
  // the one to the latest request may be shown.
  let asked = 0;
  async function showTimes() {
    const mine = ++asked;
    const answer = await schedules.previewCron(readSchedule()).catch(() => undefined);
    // A call that failed outright leaves the preview as it was; a refusal with a reason is shown
    // below.
    if (mine !== asked || !answer) return;
    preview.classList.toggle("field-error", !answer.ok);
    const times = answer.ok ? answer.data.times.slice(0, 3).map((time) => timeText(time)) : [];
    const place = zoneNote(task.schedule);
    preview.textContent = answer.ok
      ? `接下来：${times.join("、")}${place && `。上面填的是${place}`}`
      : answer.error;
  }

  /** Only the fields of the chosen kind are there. */
  function showFields() {
    for (const part of form.querySelectorAll<HTMLElement>("[data-when]")) {
      // The first word names a control and the rest are the values for which the part is visible:
      // "mode weekly monthly" would show it for these two kinds. A checkbox is compared as "true"
      // or "false".
      const [name, ...values] = part.dataset.when!.split(" ");
      const control = field(name!);
      part.hidden = !values.includes(control.type === "checkbox" ? String(control.checked) : control.value);
    }
  }

  // The whole form as a task. What a template brought comes first, so the form's own fields win
  // over it, and its pipeline is merged so that settings without a control survive. For an
  // existing task `brought` is empty.
  const read = (): TaskInput => ({
    ...brought,
    name: field("name").value,
    prompt: field("prompt").value,
    schedule: readSchedule(),
    canvasMode: field("canvasMode").value as ScheduledTask["canvasMode"],
    targetProject: field("targetProject").value,
    maxCredits: Number(field("maxCredits").value),
    confirmPolicy: field("confirmPolicy").value as ScheduledTask["confirmPolicy"],
    misfirePolicy: field("misfirePolicy").checked ? "run-once" : "skip",
    retryCount: Number(field("retryCount").value),
    pipeline: {
      ...brought.pipeline,
      autoRenderVideo: field("autoRenderVideo").checked,
      autoExtractVoices: field("autoExtractVoices").checked,
    },
    autoPublish: delivery.readPublishing(),
    notify: {
      ...delivery.readChats(),
      desktop: field("desktop").value as ScheduledTask["notify"]["desktop"],
      webhookEnabled: field("webhookEnabled").checked,
      webhookType: field("webhookType").value as ScheduledTask["notify"]["webhookType"],
      webhookUrl: field("webhookUrl").value,
      webhookSecret: field("webhookSecret").value,
    },
  });

  // Writes the task into the form, with defaults for what it lacks. It sets values by script,
  // which fires no input events, so the visible fields and the preview have to be brought up to
  // date separately afterwards.
  function fill() {
    const { notify } = task;
    field("name").value = task.name ?? "";
    field("prompt").value = task.prompt ?? "";
    fillSchedule(task.schedule ?? {});
    field("canvasMode").value = task.canvasMode ?? "new-project";
    field("targetProject").value = task.targetProject ?? "";
    field("maxCredits").value = String(task.maxCredits ?? 10);
    field("confirmPolicy").value = task.confirmPolicy ?? "auto-budget";
    field("misfirePolicy").checked = task.misfirePolicy === "run-once";
    field("retryCount").value = String(task.retryCount ?? 0);
    field("autoRenderVideo").checked = task.pipeline?.autoRenderVideo === true;
    // A missing value means on here, but off for the video switch above.
    field("autoExtractVoices").checked = task.pipeline?.autoExtractVoices !== false;
    delivery.fill(task);
    field("desktop").value = notify?.desktop ?? "all";
    field("webhookEnabled").checked = notify?.webhookEnabled === true;
    field("webhookType").value = notify?.webhookType ?? "auto";
    field("webhookUrl").value = notify?.webhookUrl ?? "";
    field("webhookSecret").value = notify?.webhookSecret ?? "";
  }

  fill();
  // The baseline is read from the form and not taken from the task, since the form adds defaults
  // and cuts `runAt` to the minute; compared with the raw task, untouched fields would look
  // changed. It has to be read before `keepWriting`, or restored text would not be sent.
  const filled = read();
  const words = field("words");
  const times = form.querySelector<HTMLElement>("[data-times]")!;
  // A time that was left unsaved must not take the place of a schedule that has come since, nor of a part of it.
  times.dataset.about = JSON.stringify(filled.schedule);
  form.addEventListener("input", showFields);
  times.addEventListener("input", ({ target }) => {
    // What is set by hand is the last word.
    if (target !== words) words.value = "";
    void showTimes();
  });
  // A template is told apart by its prompt, an existing task by its id, so each has its own draft.
  // These two calls follow so that the form and the preview match a restored draft.
  const forget = keepWriting(dialog, `task ${preset.isTemplate ? preset.prompt : id}`);
  showFields();
  void showTimes();
  if (field("publishEnabled").checked) void readBrowserProfiles();
  field("publishEnabled").addEventListener("change", () => void readBrowserProfiles());

  /** "每周一早上九点" fills in the fields below. Answers why it does not. */
  async function readWords(): Promise<string> {
    const text = words.value.trim();
    if (!text) return "";
    // The sentence cannot be retyped while it is being read, so the answer belongs to the text on
    // show. Setting another time field can still empty it, which is checked after the wait.
    words.readOnly = true;
    const answer = await schedules.nlToCron({ text }).catch(() => undefined);
    words.readOnly = false;
    // Cancelled, read already, or replaced by hand.
    if (!form.isConnected || !words.value) return "";
    if (!answer?.ok) return answer?.error || "没看懂这个时间";
    fillSchedule(answer.data.schedule);
    words.value = "";
    // Setting values by script fires nothing, so this event makes the form show the right fields
    // and fetch a new preview. Its target is `words`, so the listener does not take it for a
    // change by hand.
    words.dispatchEvent(new Event("input", { bubbles: true }));
    return "";
  }
  const readWordsNow = async () => {
    const problem = await readWords();
    if (problem) shell.showToast(problem, "alert");
  };
  onPress(dialog, "data-read-words", readWordsNow);
  words.addEventListener("keydown", (event) => {
    // While a Chinese input method is composing, Enter only picks a candidate and must not send
    // half a sentence.
    if (event.key !== "Enter" || event.isComposing) return;
    // Enter in this field would otherwise submit the form and save the task.
    event.preventDefault();
    void readWordsNow();
  });

  onPress(dialog, "data-test-webhook", async (_, button) => {
    // Takes the address and secret from the form, so a webhook can be tried before the task is
    // saved.
    const { webhookUrl: url = "", webhookType: type, webhookSecret: secret } = read().notify!;
    const send = () => schedules.testWebhook({ url, type, secret, id });
    const answer = await whileBusy(button, send).catch(() => undefined);
    if (answer?.ok) shell.showToast("测试消息已送达");
    else shell.showToast(`测试消息没有送达：${answer?.error ?? "没有收到回应"}`, "alert");
  });

  const submit = form.querySelector<HTMLButtonElement>("[type='submit']")!;
  const problem = dialog.querySelector<HTMLElement>("[data-problem]")!;
  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    // A submit that arrives while the button is disabled is dropped, so one task is not created
    // twice.
    if (submit.disabled) return;
    async function save() {
      // The sentence goes first, because it fills the very fields that `read` collects below. If
      // it is not understood, nothing is sent.
      const error = await readWords();
      // The dialog was closed during the wait, so nothing may be saved any more.
      if (!form.isConnected) return undefined;
      if (error) return { ok: false as const, error };
      const input = read();
      // The id comes after the changes and is sent even if nothing else differs.
      return id ? schedules.update({ ...changesSince(filled, input), id }) : schedules.create(input);
    }
    const answer = await whileBusy(submit, save).catch(() => undefined);
    if (answer?.ok) {
      // The draft is given up only once the program has accepted the task. After a failure both
      // dialog and draft stay, so nothing typed is lost.
      forget();
      closeDialog(shell, dialog);
      if (!id) created();
      shell.showToast(
        id
          ? "已保存"
          : `已创建，${answer.data.nextRunAt ? `下次 ${timeText(answer.data.nextRunAt)} 执行` : "尚未启用"}`,
      );
      return;
    }
    problem.hidden = false;
    // The reason is inserted as markup, so it has to be escaped.
    problem.innerHTML = `${icon("alert")}<span>${escapeHtml(answer?.error || "任务没有保存，请重试")}</span>`;
    problem.scrollIntoView({ block: "nearest" });
  });
}
