/*
 * Turns an action's name and payload into an operation on tabs, profiles or a page, and answers
 * with a result. Names of tab and profile actions are settled in the switch; what is left goes to
 * the page handler, which refuses names it does not know. Actions on a page are started but not
 * awaited, so their answer says that the request was taken, not that it has finished.
 */
import type { ActionRequest, ActionResult } from "../../../common/records/browser";
import { reasonOf, trimmedText } from "../../../common/values";
import type { BrowserCore } from "../core";
import { ignore, refused } from "../outcomes";
import type { Spaces } from "../spaces";
import type { Tab } from "../tabs";

/** The named actions on tabs and on the active tab's page. */
export function createActions(core: BrowserCore, spaces: Pick<Spaces, "switchProfile">) {
  const { tabs, sheet } = core;
  const done = (): ActionResult => ({ ok: true, state: core.snapshotState() });

  // The sheet is shared with the login window, which this must not close. Anything else shown
  // there is closed, so a second call puts the tools away.
  function toggleTools(tab: Tab): ActionResult {
    const shown = sheet.content()?.kind;
    if (shown === "login") return refused("请先关闭当前登录窗口");
    if (shown) sheet.close();
    else {
      // The answer is given before the tools are open; a failure to open them reaches only the
      // log.
      sheet
        .show({
          kind: "tools",
          title: `开发者工具 · ${tab.title}`,
          profileId: tab.profileId,
          open: async (events) => (await tabs.pageOf(tab)).openTools(events),
        })
        .catch((error) => core.log(`[browser] 开发者工具无法打开：${reasonOf(error)}`));
    }
    return { ok: true };
  }

  // The default applies to an undefined tab too, so an id that `byId` does not find falls back to
  // the active tab.
  function onPage(action: string, tab = tabs.getActiveTab(), agreedForm?: string): ActionResult {
    if (!tab) return refused("内置浏览器尚未打开任何标签页");
    const { page } = tab;
    if (action === "devtools") return toggleTools(tab);
    // A tab may have no page: back, forward and stop then do nothing and still answer ok, while
    // reload wakes the tab.
    if (action === "back" || action === "forward") page?.go(action === "back" ? -1 : 1).catch(ignore);
    else if (action === "stop") void page?.stop();
    else if (action !== "reload") return refused(`未知浏览器操作：${action}`);
    else if (page) void page.reload(agreedForm);
    else tabs.wake(tab);
    return { ok: true, state: core.changed() };
  }

  /** `agreedForm`: the user knows that a reload sends this page's form again. */
  return function performAction(
    name: string,
    payload: ActionRequest = {},
    agreedForm?: string,
  ): ActionResult {
    const action = trimmedText(name);
    const tabId = trimmedText(payload.tabId || payload.tab_id);
    // Replaces the first underscore only, which is enough for these names: "new_tab" meets
    // "new-tab". The page handler gets the name as it came.
    switch (action.replace("_", "-")) {
      case "new-tab":
        return { ok: true, tabId: tabs.createTab(payload.url).id, state: core.snapshotState() };
      case "switch-tab":
        return core.switchTab(tabId);
      case "close-tab":
        return core.closeTab(tabId || (tabs.getActiveTab()?.id ?? ""));
      case "list-tabs":
        return done();
      case "list-profiles":
        return { ok: true, ...core.listProfiles() };
      case "switch-profile":
        return spaces.switchProfile(payload.profile || payload.profileId || payload.profile_id, payload);
      case "close-browser":
        return { ok: true, state: core.close() };
      default:
        return onPage(action, tabs.byId(tabId), agreedForm);
    }
  };
}
