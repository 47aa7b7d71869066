/*
 * Opens a dialog with two switches and a number for the background behaviour of the schedules. The
 * current settings are read first; when that fails, a toast appears and no dialog opens. There is
 * no confirming button: each control sends its own change at once, as a patch with a single key,
 * through the shared save.
 */
import type { ScheduleSettings } from "../../common/records/schedules";
import { modalTitle } from "../shell/markup";
import type { ScheduleDialog } from "./editor";
import { CREDITS } from "./tasks";

/**
 * The name goes into data-setting and later becomes the key of the patch, so it has to be a real
 * settings key. Title and note enter the markup unescaped and must be fixed texts.
 */
const row = (name: keyof ScheduleSettings, title: string, note: string, on: boolean) =>
  `<div class="schedule-setting"><div><strong>${title}</strong><p>${note}</p></div>` +
  `<button class="switch" type="button" role="switch" data-setting="${name}" aria-checked="${on}" aria-label="${title}"></button></div>`;

/** How the program behaves while it only waits for the next task. */
export async function openScheduleSettings({ shell, schedules }: ScheduleDialog) {
  const answer = await schedules.getSettings().catch(() => undefined);
  if (!answer?.ok) return shell.showToast("后台设置没有读到，请重试", "alert");
  const { trayKeepAlive, autoStart, defaultMaxCredits } = answer.data;
  const dialog = shell.openModal(
    `${modalTitle("后台设置", "settings")}
    ${row("trayKeepAlive", "关闭窗口后继续运行", "有启用的任务或消息通道时，程序留在系统托盘里。", trayKeepAlive)}
    ${row("autoStart", "登录系统时自动启动", "电脑重启后，任务也能按时执行。", autoStart)}
    <label class="field"><span>新任务每次执行的积分上限</span>
      <input class="input" type="number" min="0" max="10000" data-credits value="${defaultMaxCredits}" /><small>${CREDITS}</small></label>`,
  );
  if (!dialog) return;

  // A rejected call and a refusal look the same to the caller: a toast, then false.
  async function save(patch: Partial<ScheduleSettings>): Promise<boolean> {
    const saved = await schedules.updateSettings(patch).catch(() => undefined);
    if (!saved?.ok) shell.showToast("设置没有保存，请重试", "alert");
    return saved?.ok === true;
  }

  for (const toggle of dialog.querySelectorAll<HTMLButtonElement>("[data-setting]")) {
    toggle.addEventListener("click", async () => {
      // aria-checked is the switch's only state, and it flips only after a successful save. From
      // "true", on becomes false, and a failure leaves "true" standing.
      const on = toggle.getAttribute("aria-checked") !== "true";
      if (await save({ [toggle.dataset.setting!]: on })) toggle.setAttribute("aria-checked", String(on));
    });
  }
  dialog.querySelector<HTMLInputElement>("[data-credits]")!.addEventListener("change", (event) => {
    // Number turns an emptied field into 0, so clearing it saves a limit of 0.
    void save({ defaultMaxCredits: Number((event.target as HTMLInputElement).value) });
  });
}
