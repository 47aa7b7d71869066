/*
 * Builds the account dialog and puts openAccount on shell.replica. Opening draws at once from the
 * session and the last snapshot, binds the parts, then reads session, key and figures behind the
 * open dialog and paints again. A sequence number goes up with each opening, so that a late
 * reading does not paint over a dialog opened after it. Two tabs are open to everybody and two
 * need a signed-in user; the hidden tabs and the detour to the login dialog both follow from that.
 */
import { whileBusy } from "../dialog-parts";
import { escapeHtml, icon, modalTitle } from "../markup";
import { canvas } from "../reach";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { aboutPaneMarkup } from "./about";
import { agentPaneMarkup } from "./agent-markup";
import { accountHeadMarkup } from "./avatar";
import { QUOTA_ROWS, SPEND_IDS } from "./quota";
import { accountBridge, messageOf, pointsBridge, pointsData } from "./replies";
import { SIGNED_OUT } from "./session";
import { wireTabs } from "./tabs";

/**
 * The order here is the order on the screen. Each id also names the tab and pane elements and the
 * key in the record of panes, so a new tab needs an entry in markup as well.
 */
const ACCOUNT_TABS = [
  { id: "overview", icon: "coins", label: "额度" },
  { id: "points", icon: "chart", label: "用量明细" },
  { id: "agent", icon: "plug", label: "外部 Agent" },
  { id: "about", icon: "info", label: "关于" },
] as const;

const SWITCH_KEY = "切换到当前账号密钥";
const READING = `<p class="quota-unread">${icon("loader", "spinner")}读取中…</p>`;

const overviewMarkup = (buyButton: string) => `
  <p class="notice warning" id="ptsWarn" hidden>${icon("alert")}<span>本机密钥属于其他账号。请切换到当前账号的密钥，再充值。</span>
    <button class="button small" type="button" id="ptsSwitchKey">${SWITCH_KEY}</button></p>
  <section class="card account-card" aria-labelledby="quotaTitle">
    <header><h3 id="quotaTitle">剩余额度</h3>${buyButton}</header>
    <div class="quota-list" id="quotaList">${READING}</div>
  </section>
  <section class="card account-card" aria-labelledby="spendTitle">
    <header><h3 id="spendTitle">近 30 天用量</h3><button class="text-button" type="button" data-acct-goto="points">查看消耗明细</button></header>
    <dl class="spend">${QUOTA_ROWS.map(
      (row) =>
        `<div style="--quota: ${row.color}"><dt>${escapeHtml(row.name)}</dt><dd id="${SPEND_IDS[row.key]}">—</dd></div>`,
    ).join("")}</dl>
  </section>`;

const pointsMarkup = () => `
  <section class="card account-card" aria-labelledby="trendTitle">
    <header><h3 id="trendTitle">额度消耗</h3><span class="badge" id="ptsTrendScope" hidden></span>
      <div class="tabs" id="ptsRange" role="group" aria-label="时间范围">
        <button type="button" data-range="30" aria-pressed="true">30 天</button>
        <button type="button" data-range="7" aria-pressed="false">7 天</button>
      </div></header>
    <ul class="trend" id="ptsChart"><li class="quota-unread">${icon("loader", "spinner")}读取中…</li></ul>
  </section>
  <section class="card account-card">
    <dl class="facts">
      <div><dt>失败任务退回</dt><dd id="pointsRefunded">—</dd></div>
      <div><dt>近 30 天用量</dt><dd id="pointsBreakdown">—</dd></div>
    </dl>
  </section>
  <section class="metering" aria-labelledby="meteringTitle"><h3 id="meteringTitle">计量规则</h3><ul>
    <li>图片按张扣除图片额度，视频按秒扣除视频额度。</li>
    <li>对话、转写、音频及视频分析扣除文本额度。</li>
    <li>文本额度以 DeepSeek V4.1 Flash 的单次调用为计量基准。</li>
  </ul></section>`;

/** Panes that need no account. */
const FOR_EVERYBODY = ["agent", "about"];

/** The one place for the signed-in account: quota, use, outside agents, version and consent. */
export function installAccountDialog(shell: Shell): void {
  // Tells one opening from the next. That a dialog is on the screen is not enough, since it may
  // have been closed and opened again during a wait.
  let accountOpenSeq = 0;
  // Does nothing until openAccount has wired the tabs of the dialog it has just drawn; it is
  // replaced at each opening, because the old tabs are gone.
  let markTab: (tab: HTMLElement) => void = () => undefined;
  const accountPanelOpen = () => shell.modalRoot.querySelector(".modal.account") !== null;

  const isOffered = (id: string) => FOR_EVERYBODY.includes(id) || shell.accountSession.user !== null;

  // All panes are drawn at once and hidden, so changing tabs loses nothing that was painted into
  // them. The points of the session decide which tabs start hidden; paintState decides again
  // later.
  function markup(): string {
    const panes: Record<string, string> = {
      overview: overviewMarkup(shell.pointsBuyButtonMarkup()),
      points: pointsMarkup(),
      agent: agentPaneMarkup(),
      about: aboutPaneMarkup(),
    };
    const tab = ({ id, icon: name, label }: (typeof ACCOUNT_TABS)[number]) =>
      `<button type="button" role="tab" id="acctTab-${id}" data-acct-tab="${id}" aria-controls="acctPane-${id}" aria-selected="${id === "overview"}"${isOffered(id) ? "" : " hidden"}>${icon(name)}<span>${label}</span></button>`;
    const pane = ({ id }: { id: string }) =>
      `<div class="account-pane" role="tabpanel" id="acctPane-${id}" data-acct-pane="${id}" aria-labelledby="acctTab-${id}" hidden>${panes[id]}</div>`;
    return `<div class="account-side">
        ${modalTitle("账号设置", "user")}
        ${accountHeadMarkup()}
        <div class="account-tabs" id="acctTabs" role="tablist" aria-label="账号设置" aria-orientation="vertical">${ACCOUNT_TABS.map(tab).join("")}</div>
      </div>
      <h3 class="account-pane-title" id="acctPaneTitle" aria-hidden="true"></h3>
      <div class="account-main" id="acctPanes">${ACCOUNT_TABS.map(pane).join("")}</div>
      <footer class="modal-actions">
        <button class="button quiet modal-aside" type="button" id="refreshAccountButton">${icon("refresh")}<span>刷新账号状态</span></button>
        <button class="button quiet danger-text" type="button" id="logoutButton" hidden>退出登录</button>
        <button class="button" type="button" data-close-modal>关闭</button>
      </footer>`;
  }

  // An id that is not in the list falls back to the overview. Whether the tab is offered is not
  // asked here; openAccount turns signed-out users away before it comes to that.
  function showAccountTab(id: string): void {
    const known = ACCOUNT_TABS.some((tab) => tab.id === id) ? id : "overview";
    const tab = element(`acctTab-${known}`);
    if (!tab) return;
    markTab(tab);
    // Taken from the tab, so that the heading cannot differ from the label.
    element("acctPaneTitle")!.textContent = tab.textContent;
    for (const pane of shell.modalRoot.querySelectorAll<HTMLElement>("[data-acct-pane]"))
      pane.hidden = pane.dataset.acctPane !== known;
    // The panes share one scrolling box; without this a new pane would open as far down as the
    // last one was left.
    element("acctPanes")!.scrollTop = 0;
    if (known === "points") shell.paintTrend();
  }

  // Paints what depends on the session and the key, and can run as often as needed while the
  // dialog is open. The figures are left to paintPoints.
  function paintState(): void {
    shell.paintAccountHead();
    element("logoutButton")!.hidden = !shell.accountSession.user;
    element("ptsWarn")!.hidden = !shell.keyMismatch;
    for (const { id } of ACCOUNT_TABS) element(`acctTab-${id}`)!.hidden = !isOffered(id);
  }

  function sessionExpired(): void {
    shell.showToast("登录已过期，请重新登录", "alert");
    shell.openLoginModal();
  }

  // Signed out, "overview" and "points" lead to the login dialog, while "agent" and "about" open
  // as usual. The promise settles after the readings behind the dialog, not when it appears.
  async function openAccount(initialTab = "overview"): Promise<void> {
    const needsAccount = !FOR_EVERYBODY.includes(initialTab);
    if (!shell.accountSession.user && needsAccount) return shell.openLoginModal();
    shell.stopPointsPolling();
    accountOpenSeq += 1;
    const opened = accountOpenSeq;
    // Both halves count: the number fails after a later opening, the panel test after a plain
    // close.
    const isCurrent = () => opened === accountOpenSeq && accountPanelOpen();

    shell.openModal(markup(), { variant: "account" });
    // The consent gate lets no other dialog in.
    if (!accountPanelOpen()) return;
    // Has to come before showAccountTab below, which calls markTab.
    markTab = wireTabs(element("acctTabs")!, (tab) => showAccountTab(tab.dataset.acctTab!));
    // One listener on the box serves any link between panes, such as the one from the overview to
    // the points.
    element("acctPanes")!.addEventListener("click", (event) => {
      const link = (event.target as Element).closest<HTMLElement>("[data-acct-goto]");
      if (link) showAccountTab(link.dataset.acctGoto!);
    });

    // Shows the last figures at once; without a snapshot the panes keep their "reading" text until
    // refreshBehind is through.
    if (shell.pointsSnapshot) shell.paintPoints();
    shell.bindTrendEvents();
    shell.bindAboutActions();
    shell.paintAbout();
    shell.bindAccountAvatar();
    shell.bindAccountAgentPane();
    paintState();
    showAccountTab(initialTab);
    // Looked up after showAccountTab, because the markup starts with the overview as the selected
    // tab whatever tab was asked for.
    shell.modalRoot.querySelector<HTMLElement>("[aria-selected='true']")!.dataset.autofocus = "";
    shell.bindPointsBuyButton();
    element("ptsSwitchKey")!.addEventListener("click", () => void switchKey());
    element("refreshAccountButton")!.addEventListener("click", () => void refresh());
    element("logoutButton")!.addEventListener("click", () => void logout());

    // A failed reading in the background is no reason to disturb: the dialog stays with what it
    // shows.
    await refreshBehind(isCurrent, initialTab).catch(() => undefined);
  }

  /** Fresh figures for a dialog that is already on the screen. */
  async function refreshBehind(isCurrent: () => boolean, initialTab: string): Promise<void> {
    await Promise.all([shell.refreshAccountSession(), shell.provisionKelvoKey()]);
    if (!isCurrent()) return;
    const { user } = shell.accountSession;
    // The session can turn out to be over once it is read afresh. Someone who came for "agent" or
    // "about" stays there, with the other tabs hidden by paintState.
    if (!user && !FOR_EVERYBODY.includes(initialTab)) return sessionExpired();
    paintState();
    if (!user) return;
    await readFigures();
    // Asked a second time, since the figures took another wait in which the dialog may have gone.
    if (isCurrent()) shell.paintPoints();
  }

  const readFigures = () => Promise.all([shell.loadPoints(), shell.loadUsage()]);

  /** Runs an action of a button, which says so meanwhile and cannot be pressed again. */
  async function pressed(id: string, caption: string, action: () => Promise<void>): Promise<void> {
    const button = element<HTMLButtonElement>(id)!;
    // A button with an icon keeps its words in a span; writing to the button itself would wipe out
    // the icon.
    const label = button.querySelector("span") ?? button;
    const before = label.textContent;
    label.textContent = caption;
    try {
      await whileBusy(button, action);
    } finally {
      // The old caption comes back after a failure too. If the dialog has closed meanwhile, this
      // writes to a detached element and does no harm.
      label.textContent = before;
    }
  }

  const switchKey = () =>
    pressed("ptsSwitchKey", "创建中…", async () => {
      try {
        const { ownsKey, error } = pointsData(await pointsBridge()!.ensureKey({ force: true }));
        // The service keeps the old key when the site could not be asked.
        if (!ownsKey) throw new Error(error?.message);
      } catch (error) {
        shell.showToast(messageOf(error, "切换失败"), "alert");
        return;
      }
      // Reached only with a key that belongs to this account. The flag goes first, so that a later
      // paintState does not show the warning again.
      shell.keyMismatch = false;
      canvas()?.refreshGatewayLists();
      element("ptsWarn")?.setAttribute("hidden", "");
      await readFigures();
      shell.paintPoints();
      shell.showToast("已切回本账号的桌面 Key");
    });

  const refresh = () =>
    pressed("refreshAccountButton", "刷新中…", async () => {
      // Noted before the wait, so that an answer for this dialog is not painted into one opened
      // later.
      const opened = accountOpenSeq;
      await shell.refreshAccountSession();
      const isCurrent = () => opened === accountOpenSeq && accountPanelOpen();
      if (!isCurrent()) return;
      if (!shell.accountSession.user) return sessionExpired();
      await readFigures();
      if (!isCurrent()) return;
      paintState();
      shell.paintPoints();
      // The quota has its own error inside the snapshot: the reading as a whole can succeed while
      // this part is missing.
      const { quota, error } = shell.pointsSnapshot!.keyBudget;
      // Offline is told first, because a quota may still be there from the cache and "refreshed"
      // would then mislead.
      if (shell.accountSession.offline) shell.showToast("当前离线，显示的是上次的账号状态", "alert");
      else if (quota) shell.showToast("已刷新");
      else shell.showToast(`额度没有读到：${error?.message || "请稍后重试"}`, "alert");
    });

  const logout = () =>
    pressed("logoutButton", "退出中…", async () => {
      // The main process forgets the session even when the site cannot be told.
      await accountBridge()
        ?.logout()
        .catch(() => undefined);
      shell.setAccountSession(SIGNED_OUT);
      // The user may have closed the dialog, or opened another, during the wait; closing blindly
      // would take that one away.
      if (accountPanelOpen()) shell.closeModal();
      shell.showToast("已退出登录");
    });

  Object.assign(shell.replica, { openAccount });
}
