/*
 * Connects the tab strip, address bar and navigation buttons to the browser, and redraws them from
 * its state. Presses send actions or addresses out; `renderState`, which the installer returns,
 * has to be called with each new state for the result to show. The address field is shared by both
 * directions, so its focus decides whether a state may overwrite it.
 */
import { SITE_HOME_URLS } from "../../common/platforms";
import { type BrowserState, DEFAULT_PROFILE_NAME, type ListedTab } from "../../common/records/browser";
import { onPress } from "../shell/dialog-parts";
import { escapeHtml, icon, repaint } from "../shell/markup";
import { element, ignore, type Pane, succeeded } from "./context";

function tabMarkup({ id, title, url, isLoading }: ListedTab, selected: boolean): string {
  // Titles and addresses come from web pages, so they are escaped before they enter the markup. A
  // tab with neither gets the fixed label.
  const name = escapeHtml(title || url || "新标签页");
  return (
    `<div class="browser-tab"><button type="button" role="tab" data-tab="${escapeHtml(id)}" aria-selected="${selected}" title="${name}">` +
    `${isLoading ? icon("loader", "spinner") : icon("globe")}<span>${name}</span></button>` +
    `<button class="icon-button small" type="button" data-close-tab="${escapeHtml(id)}" aria-label="关闭标签页">${icon("x")}</button></div>`
  );
}

/** Why a page did not come, by the beginnings of the browser's own names; the first that fits holds. */
const FAILURES: [RegExp, string][] = [
  [/^ERR_NAME_/, "找不到这个网站，请检查网址或网络"],
  [/^ERR_(?:INTERNET_DISCONNECTED|NETWORK_CHANGED)/, "电脑没有连上网络"],
  [/^ERR_(?:PROXY|TUNNEL)_/, "连不上代理服务器，请检查系统的代理设置"],
  [/^ERR_(?:CERT|SSL)_/, "这个网站的安全证书有问题，没有打开"],
  [/^ERR_(?:CONNECTION_)?TIMED_OUT/, "网站太久没有回应"],
  [/^ERR_(?:CONNECTION|ADDRESS)_/, "连不上这个网站"],
  [/^ERR_TOO_MANY_REDIRECTS/, "网站一直在来回跳转，没有打开"],
  [/^ERR_EMPTY_RESPONSE/, "网站没有返回内容"],
  [/^ERR_/, "网页没有打开"],
];

/** With the browser's name for it, by which others can help. */
function failureText(failure: string): string {
  // Order matters: ERR_CONNECTION_TIMED_OUT meets the timeout row before the general connection
  // row, while ERR_CONNECTION_REFUSED falls through to the latter. Text that fits no row, the
  // empty one included, comes back unchanged.
  const [, words] = FAILURES.find(([name]) => name.test(failure)) ?? [];
  return words ? `${words} · ${failure}` : failure;
}

/** The tabs and the address bar. An action's answer is not read: the next state shows what came of it. */
export function installToolbar(pane: Pane, focusPage: () => void) {
  const { browser } = pane;
  const root = element("browserPane");
  const address = element<HTMLInputElement>("browserAddress");
  const act = (action: string, tabId?: string) => browser.action({ action, tabId }).catch(ignore);

  // One button reloads and stops. Which of them is meant is decided by the state at the moment of
  // the press.
  onPress(root, "data-browser-action", (action) =>
    act(action === "reload" && pane.state?.isLoading ? "stop" : action),
  );
  onPress(root, "data-tab", (id) => act("switch-tab", id));
  onPress(root, "data-close-tab", (id) => act("close-tab", id));
  // The attribute's value has to be a key of `SITE_HOME_URLS`; the cast does not check it.
  onPress(root, "data-browser-site", (site) =>
    browser.navigate({ url: SITE_HOME_URLS[site as keyof typeof SITE_HOME_URLS] }).catch(ignore),
  );
  address.addEventListener("focus", () => address.select());
  element("browserAddressForm").addEventListener("submit", async (event) => {
    event.preventDefault();
    const url = address.value.trim();
    // Blank input is dropped, and the focus stays in the field.
    if (!url) return;
    const isAccepted = await succeeded(pane, browser.navigate({ url }), "地址无效");
    // Moves the focus out of the address field, so that `renderState` may write to it again.
    focusPage();
    // No new state follows.
    if (!isAccepted) address.value = pane.state?.activeUrl ?? "";
  });

  return function renderState(state: BrowserState) {
    const { tabs, activeTabId, activeProfileName: account, ai } = state;
    element<HTMLButtonElement>("browserBack").disabled = !state.canGoBack;
    element<HTMLButtonElement>("browserForward").disabled = !state.canGoForward;
    const reload = element("browserReload");
    reload.title = reload.ariaLabel = state.isLoading ? "停止加载" : "刷新";
    repaint(reload, icon(state.isLoading ? "x" : "refresh"));
    // A state that arrives while the user is typing must not replace the half-written address.
    if (document.activeElement !== address) address.value = state.activeUrl;
    element("browserPlaceholder").hidden = tabs.length > 0;
    // With no active tab both texts are empty, which hides the notice.
    const { lastError = "", warning = "" } = tabs.find(({ id }) => id === activeTabId) ?? {};
    // A failure takes precedence over a warning; the two are not shown together.
    const notice = failureText(lastError) || warning;
    Object.assign(element("browserFailure"), { hidden: !notice, textContent: notice });
    element("browserAccountLabel").textContent = account || DEFAULT_PROFILE_NAME;
    if (account) element("browserAccount").title = `当前账号空间：${account}（点击切换或清除 Cookie）`;
    const textContent = ai.tip || "AI 正在识别网页…";
    Object.assign(element("browserAiStatus"), { hidden: !ai.busy, textContent, title: ai.tip });
    repaint(element("browserTabs"), tabs.map((tab) => tabMarkup(tab, tab.id === activeTabId)).join(""));
  };
}
