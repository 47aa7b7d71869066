import { channels as table } from "../../common/channels";
import { platformTable } from "../../common/platforms";
import {
  type BrowserState,
  DEFAULT_PROFILE_ID,
  type ListedTab,
  type ProfileListing,
} from "../../common/records/browser";
import { cutTo } from "../../common/values";
import type { Host } from "../../host";
import type { MainChannels } from "../channels";
import type { PreferencesStore } from "../shell/preferences";
import type { OutboundPlaces } from "../workspace/outbound-paths";
import { normalizeUrl, type StartPages } from "./addresses";
import { createAttendance } from "./attendance";
import { refused } from "./outcomes";
import { runIn } from "./page/kit";
import { holdsWriting as writesIn } from "./page/writing";
import { createProfiles } from "./profiles";
import { createSheet } from "./sheet";
import { createTabs, hasPost, noSuchTab, type Tab } from "./tabs";
import { createView } from "./view";

export interface CoreOptions {
  host: Pick<Host, "sessions" | "dialogs">;
  channels: MainChannels;
  preferences: PreferencesStore;
  settings: StartPages & { creatorSites: number };
  places: Required<OutboundPlaces>;
  log(line: string): void;
}

export interface OpenRequest {
  url?: string;
  newTab?: boolean;
  /** Shows this tab in place of the current one. When it has been closed, only an address can be opened. */
  tabId?: string;
  waitLoad?: boolean;
  /** False leaves the pane as it is; the page works unseen then. */
  notifyRenderer?: boolean;
  /** Nobody watches: pane, current tab and account space stay the user's. */
  behind?: Behind;
}

/** A run that works in tabs of its own, and the account space in which it does. */
export interface Behind {
  run: string;
  profileId: string;
}

const CLOSED = "这次打开的网页已经关闭，没有动别的网页；请重新打开";
const UNCONFIRMED =
  "这条作品已经点过一次发布，页面没有确认，可能已经发出。请先到创作者中心核对，再决定要不要在这里重新发布";
const IS_OUT = "这条作品的素材已经从另一个标签页发布出去了。在这里再点发布，会再发一条";

const listed = (tab: Tab): ListedTab => {
  const { id, url, title, isLoading, canGoBack, canGoForward, lastError, unconfirmed, isOut, filledAt } = tab;
  const warning = isOut ? IS_OUT : unconfirmed ? UNCONFIRMED : "";
  return {
    id,
    url,
    isLoading,
    canGoBack,
    canGoForward,
    lastError,
    title: title || url || "新标签页",
    warning: filledAt === url ? warning : "",
  };
};

export type BrowserCore = ReturnType<typeof createBrowserCore>;

/** Spaces, tabs and the view, and the one record in which the pane is told of them. */
export function createBrowserCore({ host, channels, preferences, settings, places, log }: CoreOptions) {
  const { sessions, dialogs } = host;
  const profiles = createProfiles(preferences);
  const view = createView(channels, (): Tab | undefined => tabs.getActiveTab());
  const sheet = createSheet(channels);
  const tell = (message: string) => channels.send(table.browser.onRefusal, { message });
  const attendance = createAttendance({ dialogs, places, tell });
  const tabs = createTabs({
    sessions,
    profiles,
    changed,
    log,
    startPages: settings,
    size: view.bounds,
    attendance: (tab) => attendance(() => view.isViewAttached(tab)),
    closed: (tab) => void closeTab(tab.id),
  });
  let aiStatus = { busy: false, tip: "" };

  function listProfiles(active = profiles.active()): ProfileListing {
    return {
      activeProfileId: active.id,
      activeProfileName: active.name,
      profiles: profiles.list().map(({ createdAt: _, ...profile }) => ({
        ...profile,
        isDefault: profile.id === DEFAULT_PROFILE_ID,
        active: profile.id === active.id,
        tabCount: tabs.tabsForProfile(profile.id).length,
      })),
    };
  }

  /** For whoever works in another space or tab than the user, with these in place of the active ones. */
  function snapshotState(profileId?: string, tabId?: string): BrowserState {
    const profile = profiles.getProfile(profileId);
    const tab = tabs.byId(tabId) ?? tabs.getActiveTab(profile.id);
    return {
      open: view.isOpen(),
      visible: view.isVisible(),
      ...listProfiles(profile),
      activeTabId: tab?.id ?? "",
      activeUrl: tab?.url ?? "",
      activeTitle: tab?.title || tab?.url || "",
      isLoading: tab?.isLoading ?? false,
      canGoBack: tab?.canGoBack ?? false,
      canGoForward: tab?.canGoForward ?? false,
      tabs: tabs.tabsForProfile(profile.id).map(listed),
      ai: { ...aiStatus },
      ...(settings.creatorSites > 0 && { practiceSites: settings.creatorSites }),
    };
  }

  /** After every change; answers the state that the pane was sent. */
  function changed(): BrowserState {
    view.syncViewAttachment();
    const state = snapshotState();
    channels.send(table.browser.onState, state);
    return state;
  }

  function navigate(typed: string, tabId = "") {
    const url = normalizeUrl(typed, settings);
    const target = tabs.find(tabId);
    if (target) tabs.load(target, url);
    const tab = target ?? tabs.createTab(url);
    changed();
    return { ok: true as const, tabId: tab.id, url };
  }

  function switchTab(tabId: string) {
    const tab = tabs.byId(tabId);
    if (!tab) return refused(noSuchTab(tabId));
    profiles.activate(profiles.getProfile(tab.profileId));
    tabs.makeCurrent(tab);
    tabs.wake(tab);
    return { ok: true as const, state: changed() };
  }

  /** What a run has not opened itself it only reads. */
  function goBehind({ url = "", newTab = false, tabId = "" }: OpenRequest, { run, profileId }: Behind): Tab {
    const known = tabId ? tabs.byId(tabId) : tabs.getActiveTab(profileId);
    if (tabId && !known && !url) throw new Error(CLOSED);
    const isOwn = known?.run === run && known.profileId === profileId;
    const stays = known && !newTab && (!url || isOwn);
    const tab = stays ? known : tabs.createTab(url, { profileId, run });
    if (stays && url) tabs.load(tab, normalizeUrl(url, settings));
    tabs.wake(tab);
    changed();
    return tab;
  }

  /** The first half of `open`, which waits for nothing. */
  function bringUp(request: OpenRequest): Tab {
    const { url = "", newTab = false, tabId = "", notifyRenderer = true, behind } = request;
    if (behind) return goBehind(request, behind);
    const isGone = tabId !== "" && !switchTab(tabId).ok;
    if (isGone && !url) throw new Error(CLOSED);
    view.open(notifyRenderer);
    if (notifyRenderer) channels.send(table.browser.onOpenRequest, { url });
    const active = tabs.getActiveTab();
    const isTaken = active && (hasPost(active) || (!tabId && active.isWorkedIn?.()));
    const current = newTab || isGone || (url && isTaken) ? undefined : active;
    if (current && url) navigate(url);
    const tab = current ?? tabs.createTab(url);
    tabs.wake(tab);
    changed();
    return tab;
  }

  /** Answers the opened tab, too: by then the user may be in another. */
  async function open(request: OpenRequest = {}): Promise<BrowserState & { tab: ListedTab }> {
    const tab = bringUp(request);
    if (!request.behind && request.notifyRenderer !== false) await view.waitForRendererBounds(900);
    if (request.waitLoad) {
      await tabs.waitForTabReady(tab);
      await tab.page?.refresh();
    }
    const state = changed();
    return { ...(request.behind ? snapshotState(tab.profileId, tab.id) : state), tab: listed(tab) };
  }

  /** Whether a page, else the active one, holds what its user is writing. */
  async function holdsWriting(tabId?: string) {
    const page = tabs.find(tabId)?.page;
    return page !== undefined && (await runIn(page, writesIn).catch(() => false));
  }

  /** Nothing that somebody else opens takes the page away from a run of the agent that goes on there. */
  function workIn(tabId: string, goesOn: () => boolean) {
    const tab = tabs.byId(tabId);
    if (tab) tab.isWorkedIn = goesOn;
  }

  /** An open browser always has a tab to show. */
  function showActiveSpace() {
    if (!view.isOpen()) return;
    const tab = tabs.getActiveTab();
    if (tab) tabs.wake(tab);
    else tabs.createTab();
  }

  /**
   * What a run had to itself goes with it, but for what it has written in one that it has `handled`: its user is to look
   * at that and send it.
   */
  async function closeTabsOf(run: string, handled: ReadonlySet<string>) {
    const look = async (tab: Tab) =>
      void (tab.isWritten = handled.has(tab.id) && (await holdsWriting(tab.id)));
    await Promise.all(tabs.ofRun(run).map(look));
    for (const tab of tabs.ofRun(run)) if (!tab.isWritten) tabs.remove(tab);
    changed();
  }

  function closeTab(tabId: string) {
    const tab = tabs.byId(tabId);
    if (!tab) return refused(noSuchTab(tabId));
    const wasActive = tab === tabs.getActiveTab();
    tabs.remove(tab);
    if (wasActive) showActiveSpace();
    return { ok: true as const, state: changed() };
  }

  return {
    sessions,
    profiles,
    tabs,
    view,
    sheet,
    attendance,
    places,
    tell,
    log,
    listProfiles,
    snapshotState,
    changed,
    navigate,
    bringUp,
    open,
    holdsWriting,
    workIn,
    isWorkedIn: () => tabs.getActiveTab()?.isWorkedIn?.() === true,
    showActiveSpace,
    closeTab,
    closeTabsOf,
    tabsOf: (run: string) => tabs.ofRun(run).map(({ id }) => id),
    spaceOf: (query?: string) => profiles.getProfile(query).id,
    platforms: platformTable(settings.creatorSites),
    close() {
      view.close();
      return changed();
    },
    switchTab,
    setAiStatus({ busy, tip = "" }: { busy: boolean; tip?: string }) {
      aiStatus = { busy, tip: cutTo(tip, 140) };
      changed();
    },
  };
}
