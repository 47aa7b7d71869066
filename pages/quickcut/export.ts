/*
 * Starts an export and shows its course in a mask over the editor. `doExport` posts the timeline
 * to the host, and progress and end come back as messages to the two handlers below.
 * `state.exporting` ties them together: it blocks a second start and decides what the close button
 * says and does.
 */
import type { ToEditor } from "../../common/quickcut/messages";
import { asNumber, clamp } from "../../common/values";
import { pause } from "./stage/playback";
import { allClips, element, post, serialize, state, toast } from "./state";

const SUCCESS_MS = 1600;
let hideTimer: number | undefined;

/** What it covers takes no keys either. */
function setMask(isShown: boolean) {
  element("exportMask").hidden = !isShown;
  element("editor").inert = isShown;
}
const hideExportMask = () => setMask(false);
/** The export needs no editor. */
export const leaveExport = () => (state.exporting ? post("close", {}) : hideExportMask());

function show(note: string, percent?: number) {
  element("exportNote").textContent = note;
  if (percent !== undefined) element("exportBar").style.width = `${percent.toFixed(1)}%`;
  element("exportClose").textContent = state.exporting ? "返回画布，导出会继续" : "关闭";
}

export function doExport() {
  if (allClips().length === 0) return toast("时间线还是空的");
  if (state.exporting) return toast("已经有一个导出在跑了");
  // A post that fails ends here, before any state has changed.
  if (!post("export", { timeline: serialize() })) return toast("导出需要在桌面端使用");
  pause();
  // Set before `show`, which reads it for the button's caption.
  state.exporting = true;
  // A timer left from the last success would otherwise hide the new mask.
  clearTimeout(hideTimer);
  setMask(true);
  show("正在准备时间线…", 0);
}

export function showExportProgress({ percent, note }: Partial<ToEditor["quickcut:export-progress"]>): void {
  const share = clamp(asNumber(percent), 0, 100);
  show(note || `正在编码 ${share.toFixed(0)}%`, share);
}

export function showExportEnd({ ok, note }: Partial<ToEditor["quickcut:export-done"]>): void {
  state.exporting = false;
  // On failure the bar stays where it stopped, and the mask remains until it is closed.
  show(note || (ok ? "成片已加入画布" : "导出失败"), ok ? 100 : undefined);
  if (ok) hideTimer = window.setTimeout(hideExportMask, SUCCESS_MS);
}
