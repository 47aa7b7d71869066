/*
 * Builds the about pane of the account dialog and keeps it in step with the updater and the state
 * of the consent. aboutPaneMarkup gives the static HTML; installAbout puts the functions that bind
 * and paint it onto the shell. Replies and events of the updater go through applyUpdateState,
 * which stores the latest state and repaints. That state outlives the pane, so news arriving while
 * it is closed shows at the next painting. bindAboutActions has to run after the markup is in the
 * document, and again for each new copy of it, since the listeners sit on its elements.
 */
import type { UpdateInfo } from "../../../common/channels/shell";
import { whileBusy } from "../dialog-parts";
import { icon } from "../markup";
import { askFirst } from "../question";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { messageOf } from "./replies";
import { SITE_NAME } from "./site-name";

/**
 * Looked up at each use and undefined in a browser tab, so every caller has to allow for its
 * absence.
 */
const updaterBridge = () => window.kelvoDesktop?.updater;

/**
 * The order matters: a missing state comes first, then an unsupported installation, and only then
 * the status. An unsupported one therefore keeps its line even when its status is "error".
 */
function updateStatusText(info: UpdateInfo | null | undefined): string {
  if (!info) return updaterBridge() ? "正在读取更新状态…" : "桌面版才能检查更新";
  if (!info.supported) return "当前是开发模式，安装版才能自动更新（仍可检查服务器版本）";
  const version = info.latest?.version ?? "";
  switch (info.status) {
    case "checking":
      return "正在检查更新…";
    case "available":
      return `发现新版本 ${version}，正在准备下载`;
    case "downloading":
      // Asks for the type and not for truth, so that 0 still reads "正在下载 0%"; null drops the
      // number.
      return typeof info.progress?.percent === "number" ? `正在下载 ${info.progress.percent}%` : "正在下载…";
    case "downloaded":
      return `新版本 ${version} 已下载，重启后完成更新`;
    case "uptodate":
      return "已是最新版本";
    case "error":
      return info.error || "检查更新失败";
    default:
      return "启动时会自动检查更新";
  }
}

/** An acceptance in the user's own time; empty when the time is not known. */
function formatLegalTime(iso: string): string {
  // An empty or unreadable text makes an invalid date, which would otherwise be printed as
  // "Invalid Date".
  const time = new Date(iso);
  if (!iso || Number.isNaN(time.getTime())) return "";
  return time.toLocaleString("zh-CN", { dateStyle: "long", timeStyle: "short" });
}

/**
 * The ids are what the painting and binding functions below look up, mostly without a check, so a
 * renamed one must change there too. Progress, notes and actions start hidden until the first
 * painting decides.
 */
export const aboutPaneMarkup = (): string => `<div class="about-product">
    <img src="/assets/kelvo-icon.svg" alt="" width="44" height="44" />
    <div><strong>Kelvo Design</strong><span>版本 <span id="aboutVersion">—</span><span id="aboutPlatform"></span></span></div>
  </div>
  <section class="card account-card" aria-labelledby="updTitle">
    <header><h3 id="updTitle">版本更新</h3><button class="button small" type="button" id="updCheckBtn">检查更新${icon("chevron-right")}</button></header>
    <p id="updStateText" role="status">正在读取更新状态…</p>
    <div class="progress" id="updProgress" role="progressbar" aria-label="下载进度" hidden><i id="updProgressBar"></i></div>
    <p class="update-notes" id="updNotes" tabindex="0" aria-label="更新说明" hidden></p>
    <div class="modal-actions" id="updActions" hidden>
      <button class="button primary small" type="button" id="updInstallBtn">立即重启安装</button>
      <button class="button small" type="button" id="updRetryBtn">重新下载</button>
    </div>
    <div class="setting-row">
      <div><strong id="updAutoLabel">启动时检查并下载更新</strong><small>更新在后台下载。安装前会请你确认，确认后再关闭窗口并安装。</small></div>
      <button class="switch" type="button" role="switch" id="updAutoToggle" aria-checked="true" aria-labelledby="updAutoLabel"></button>
    </div>
    <details class="more"><summary>更新服务器地址</summary>
      <form class="input-row" id="updFeedForm" novalidate>
        <input class="input" id="updFeedInput" type="url" placeholder="https://…/latest.json" aria-label="更新服务器地址" autocomplete="off" spellcheck="false" />
        <button class="button" type="submit" id="updFeedSave">保存</button>
      </form>
      <p class="field-hint">默认使用 ${SITE_NAME}。若改用其他 CDN 或自建分发，请填写对应的 latest.json 地址。</p>
    </details>
  </section>
  <section class="card account-card" aria-labelledby="legalTitle">
    <header><h3 id="legalTitle">协议与隐私</h3><span class="badge" id="legalVersionTag"></span></header>
    <dl class="facts"><div><dt>协议状态</dt><dd id="legalStatusText">读取中…</dd></div></dl>
    <div class="link-row">
      <button class="text-button" type="button" id="legalTermsBtn">服务条款</button>
      <button class="text-button" type="button" id="legalPrivacyBtn">隐私政策</button>
    </div>
    <p class="field-hint">你对自己生成的内容负责。不得将其用于违法或侵权用途。</p>
  </section>`;

/** The about pane of the account dialog: version, updates, and what was agreed to. */
export function installAbout(shell: Shell): void {
  // The last known state; null until the updater has answered or sent an event.
  let updateState: UpdateInfo | null = null;
  let updaterInited = false;
  /** The typed address is not saved yet; news of the updater must not take it away. */
  let feedEdited = false;

  // A failed read arrives as null and leaves the last known state in place.
  function applyUpdateState(info: UpdateInfo | null | undefined): void {
    if (!info) return;
    updateState = info;
    paintAbout();
  }

  function paintAbout(): void {
    const line = element("updStateText");
    // This one element stands for the whole pane: if it is missing, the pane is not in the
    // document, and the lookups after it would fail.
    if (!line) return;
    // With no state yet, the defaults apply: idle, a dash for the version and the switch on.
    paintUpdates(updateState ?? {});
    line.textContent = updateStatusText(updateState);
    paintLegal();
  }

  function paintUpdates({
    status = "idle",
    progress,
    latest,
    kind,
    auto,
    ...info
  }: Partial<UpdateInfo>): void {
    element("aboutVersion")!.textContent = info.currentVersion || "—";
    element("aboutPlatform")!.textContent = info.platform ? ` · ${info.platform}` : "";
    // An unknown progress draws an empty bar, while the status line leaves out the number.
    const percent = progress?.percent ?? 0;
    element("updProgress")!.hidden = status !== "downloading";
    element("updProgress")!.setAttribute("aria-valuenow", String(percent));
    element("updProgressBar")!.style.width = `${percent}%`;
    // Notes belong to a version that is on its way or waiting; in the other states they are
    // hidden, even if latest still holds some.
    const notes = ["available", "downloading", "downloaded"].includes(status) ? latest?.notes : "";
    element("updNotes")!.hidden = !notes;
    // Set as text, so notes such as "<b>新" show their tag instead of applying it.
    element("updNotes")!.textContent = notes ?? "";
    // Hides both buttons at once; the two below then choose between installing after a download
    // and retrying after an error.
    element("updActions")!.hidden = status !== "downloaded" && status !== "error";
    element("updInstallBtn")!.hidden = status !== "downloaded";
    element("updInstallBtn")!.textContent = kind === "asar" ? "立即重启更新" : "立即重启安装";
    // Only what was found can be fetched again.
    element("updRetryBtn")!.hidden = status !== "error" || !latest;
    // Only an explicit false turns the switch off; a state that does not say counts as on.
    element("updAutoToggle")!.setAttribute("aria-checked", String(auto !== false));
    if (!feedEdited) element<HTMLInputElement>("updFeedInput")!.value = info.feedUrl ?? "";
  }

  function paintLegal(): void {
    const state = shell.legalState;
    const time = formatLegalTime(state?.acceptedAt ?? "");
    // Without a state, the line tells a desktop that is still reading from a browser tab that has
    // no such service. With one, accepted outranks stale, and an unknown time leaves just "已同意".
    element("legalStatusText")!.textContent = !state
      ? window.kelvoDesktop?.legal
        ? "读取中…"
        : "桌面版才能查看"
      : state.accepted
        ? `已同意${time && ` · ${time}`}`
        : state.stale
          ? "协议已更新，需要重新同意"
          : "尚未同意";
    element("legalVersionTag")!.textContent = state ? `${state.version} 版` : "";
    element("legalVersionTag")!.hidden = !state;
  }

  async function check(): Promise<void> {
    if (!updaterBridge()) return shell.showToast("桌面版才能检查更新", "info");
    // Held for the whole check, so resetting the label at the end needs no lookup and works even
    // if the pane has gone meanwhile.
    const button = element<HTMLButtonElement>("updCheckBtn")!;
    button.textContent = "检查中…";
    try {
      const info = await whileBusy(button, () => updaterBridge()!.check());
      applyUpdateState(info);
      if (info.status === "uptodate") shell.showToast("已是最新版本");
      else if (info.status === "error") shell.showToast(info.error || "检查更新失败", "alert");
    } catch (error) {
      shell.showToast(messageOf(error, "检查更新失败"), "alert");
    }
    // Reached after success and failure alike. Setting textContent above removed the icon, so the
    // label is written again as markup.
    button.innerHTML = `检查更新${icon("chevron-right")}`;
  }

  async function install(): Promise<void> {
    // The same fallback serves an unknown state and a state without a found version.
    const version = updateState?.latest?.version || "新版本";
    const [question, yes] =
      updateState?.kind === "asar"
        ? [`更新到 ${version} 会关闭当前窗口、替换程序文件后自动重启（画布已自动保存）。现在更新？`, "更新"]
        : [`安装 ${version} 会关闭当前窗口（画布已自动保存）。现在开始安装？`, "安装"];
    // Nothing is sent to the updater unless the question is answered with yes.
    if (await askFirst(question, yes)) await apply((bridge) => bridge.install());
  }

  /** Runs one request of the updater; its failures come back as its state, a lost request is told here. */
  async function apply(run: (bridge: NonNullable<ReturnType<typeof updaterBridge>>) => Promise<UpdateInfo>) {
    const bridge = updaterBridge();
    // Returns false without a word; toggleAuto tells the user about the missing desktop before it
    // gets here.
    if (!bridge) return false;
    try {
      applyUpdateState(await run(bridge));
      // True means that the reply is already stored and painted, so toggleAuto can report a switch
      // that shows its new position.
      return true;
    } catch (error) {
      shell.showToast(messageOf(error, "更新服务暂不可用"), "alert");
      return false;
    }
  }

  async function toggleAuto(): Promise<void> {
    if (!updaterBridge()) return shell.showToast("桌面版才能设置自动更新", "info");
    // Mirrors the painting, where anything but false is on: with auto true or unknown, a press
    // asks for false, and only from false does it ask for true.
    const auto = updateState?.auto === false;
    if (await apply((bridge) => bridge.setAuto({ auto })))
      shell.showToast(auto ? "已开启自动更新" : "已关闭自动更新，之后只能手动检查");
  }

  async function saveFeed(): Promise<void> {
    const bridge = updaterBridge();
    if (!bridge) return;
    const feedUrl = element<HTMLInputElement>("updFeedInput")!.value.trim();
    try {
      const reply = await bridge.setFeed({ feedUrl });
      // Unlike the other requests, this one answers with ok and data or error. Throwing the
      // refusal lets it share the message below, and the flag stays set, so the typed address
      // remains.
      if (!reply.ok) throw new Error(reply.error);
      // Has to come before the painting, which would otherwise skip the field and leave the typed
      // text instead of the stored address.
      feedEdited = false;
      applyUpdateState(reply.data);
      shell.showToast("更新地址已保存");
    } catch (error) {
      shell.showToast(messageOf(error, "更新地址不合法"), "alert");
    }
  }

  function bindAboutActions(): void {
    if (!element("updCheckBtn")) return;
    // A freshly built field holds nothing typed, so an unsaved edit from an earlier opening must
    // not block its filling.
    feedEdited = false;
    const press = (id: string, run: () => unknown) =>
      element(id)!.addEventListener("click", () => void run());
    press("updCheckBtn", check);
    press("updInstallBtn", install);
    press("updRetryBtn", () => apply((bridge) => bridge.download()));
    press("updAutoToggle", toggleAuto);
    // returnTo is handed along so that closing the document leads back to the account dialog.
    press("legalTermsBtn", () => shell.openLegalDoc("terms", { returnTo: "account" }));
    press("legalPrivacyBtn", () => shell.openLegalDoc("privacy", { returnTo: "account" }));
    // Fires when the user edits, not when the painting assigns the value, so the flag marks real
    // typing only.
    element("updFeedInput")!.addEventListener("input", () => {
      feedEdited = true;
    });
    element("updFeedForm")!.addEventListener("submit", (event) => {
      // Keeps the browser from submitting the form and loading a page. Both Enter and the save
      // button arrive here.
      event.preventDefault();
      void saveFeed();
    });
  }

  async function initUpdater(): Promise<void> {
    const bridge = updaterBridge();
    if (!bridge || updaterInited) return;
    // Set before anything is awaited, so a second call in the meantime cannot subscribe twice.
    updaterInited = true;
    // Subscribed before the first read, so events that come during it are not missed.
    bridge.onEvent(applyUpdateState);
    // After a failure the pane goes on saying that the state is being read, until an event brings
    // one.
    applyUpdateState(await bridge.info().catch(() => null));
  }

  Object.assign(shell, { bindAboutActions });
  Object.assign(shell.replica, { initUpdater, applyUpdateState, paintAbout, updateStatusText });
}
