import { SITE_HOME_URLS } from "../../common/platforms";
import { type BrowserState, DEFAULT_PROFILE_NAME, type ListedTab } from "../../common/records/browser";
import { onPress } from "../shell/dialog-parts";
import { escapeHtml, icon, repaint } from "../shell/markup";
import { element, ignore, type Pane, succeeded } from "./context";

function tabMarkup({ id, title, url, isLoading }: ListedTab, selected: boolean): string {
  const name = escapeHtml(title || url || "新标签页");
  return (
    `<div class="browser-tab"><button type="button" role="tab" data-tab="${escapeHtml(id)}" aria-selected="${selected}" title="${name}">` +
    `${isLoading ? icon("loader", "spinner") : icon("globe")}<span>${name}</span></button>` +
    `<button class="icon-button small" type="button" data-close-tab="${escapeHtml(id)}" aria-label="关闭标签页">${icon("x")}</button></div>`
  );
}

/** The tabs and the address bar. An action's answer is not read: the next state shows what came of it. */
export function installToolbar(pane: Pane, focusPage: () => void) {
  const { browser } = pane;
  const root = element("browserPane");
  const address = element<HTMLInputElement>("browserAddress");
  const act = (action: string, tabId?: string) => browser.action({ action, tabId }).catch(ignore);

  onPress(root, "data-browser-action", (action) =>
    act(action === "reload" && pane.state?.isLoading ? "stop" : action),
  );
  onPress(root, "data-tab", (id) => act("switch-tab", id));
  onPress(root, "data-close-tab", (id) => act("close-tab", id));
  onPress(root, "data-browser-site", (site) =>
    browser.navigate({ url: SITE_HOME_URLS[site as keyof typeof SITE_HOME_URLS] }).catch(ignore),
  );
  address.addEventListener("focus", () => address.select());
  element("browserAddressForm").addEventListener("submit", async (event) => {
    event.preventDefault();
    const url = address.value.trim();
    if (!url) return;
    await succeeded(pane, browser.navigate({ url }), "地址无效");
    focusPage();
  });

  return function renderState(state: BrowserState) {
    const { tabs, activeTabId, activeProfileName: account, ai } = state;
    element<HTMLButtonElement>("browserBack").disabled = !state.canGoBack;
    element<HTMLButtonElement>("browserForward").disabled = !state.canGoForward;
    const reload = element("browserReload");
    reload.title = reload.ariaLabel = state.isLoading ? "停止加载" : "刷新";
    repaint(reload, icon(state.isLoading ? "x" : "refresh"));
    if (document.activeElement !== address) address.value = state.activeUrl;
    element("browserPlaceholder").hidden = tabs.length > 0;
    const failure = tabs.find(({ id }) => id === activeTabId)?.lastError;
    Object.assign(element("browserFailure"), { hidden: !failure, textContent: failure ?? "" });
    element("browserAccountLabel").textContent = account || DEFAULT_PROFILE_NAME;
    if (account) element("browserAccount").title = `当前账号空间：${account}（点击切换或清除 Cookie）`;
    const textContent = ai.tip || "AI 正在识别网页…";
    Object.assign(element("browserAiStatus"), { hidden: !ai.busy, textContent, title: ai.tip });
    repaint(element("browserTabs"), tabs.map((tab) => tabMarkup(tab, tab.id === activeTabId)).join(""));
  };
}
