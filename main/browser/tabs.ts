import { setTimeout as sleep } from "node:timers/promises";
import type { ListedTab } from "../../common/records/browser";
import { cutTo, reasonOf } from "../../common/values";
import type { PageEvents, Sessions, Size, WebPage } from "../../host";
import { isAllowedNavUrl, normalizeUrl, type StartPages } from "./addresses";
import { ignore, until } from "./outcomes";
import { runIn } from "./page/kit";
import { holdsWriting } from "./page/writing";
import type { Profiles } from "./profiles";

const MAX_TABS = 10;
const MAX_TOTAL_TABS = 20;
export const NO_PAGE = "内置浏览器尚未打开网页";
export const noSuchTab = (id: string) => new Error(`找不到标签页 ${id}`);

export interface Tab extends Omit<ListedTab, "warning"> {
  readonly profileId: string;
  /** Absent while its space's browser starts, and after that has died. */
  page?: WebPage;
  opening?: Promise<WebPage>;
  /** The tab whose page opened it. */
  openerId?: string;
  /** Somebody is publishing in it: no limit closes it. */
  held?: boolean;
  /** Where a post was filled in for its user. */
  filledAt?: string;
  /** Its platform and files. */
  post?: string;
  /** That post was sent off, and its page has not said what became of it. */
  unconfirmed?: boolean;
  /** It went out from another tab. */
  isOut?: boolean;
  /** Its user went elsewhere with a text unfinished. */
  isWritten?: boolean;
  /** Whether a run of the agent is at work there. */
  isWorkedIn?(): boolean;
  /** The run that has it to itself, with nobody watching; once its user has been there, it is theirs. */
  run?: string;
}

/** A post that is being filled in, or that waits for its user to send it or leave it. */
export const hasPost = (tab: Tab) => tab.held || tab.filledAt === tab.url;

export interface TabsOptions {
  sessions: Pick<Sessions, "check" | "space">;
  profiles: Profiles;
  startPages: StartPages;
  size(): Size;
  /** How the user is asked on behalf of a tab's page. */
  attendance(tab: Tab): PageEvents;
  /** A tab's page has closed itself. */
  closed(tab: Tab): void;
  changed(): void;
  log(line: string): void;
}

export type Tabs = ReturnType<typeof createTabs>;

/** The tabs of all spaces, oldest first. A tab outlives its page, and gets a new one when it is next used. */
export function createTabs(options: TabsOptions) {
  const { sessions, profiles, startPages, changed } = options;
  const tabs = new Map<string, Tab>();
  const activeTabByProfile = new Map<string, string>();
  let tabSeq = 0;

  const tabsForProfile = (profileId: string) =>
    [...tabs.values()].filter((tab) => tab.profileId === profileId);
  /** Tabs of runs and those of the user take no room from each other. */
  const ofKind = (run?: string) => [...tabs.values()].filter((tab) => !tab.run === !run);
  const besides = (profileId: string, run?: string) =>
    ofKind(run).filter((tab) => tab.profileId === profileId);
  const isCurrent = (tab: Tab) => activeTabByProfile.get(tab.profileId) === tab.id;
  const getActiveTab = (profileId = profiles.active().id): Tab | undefined =>
    tabs.get(activeTabByProfile.get(profileId) ?? "");
  function makeCurrent(tab: Tab) {
    const left = getActiveTab(tab.profileId);
    activeTabByProfile.set(tab.profileId, tab.id);
    tab.run = undefined;
    if (!left?.page || left === tab) return;
    runIn(left.page, holdsWriting).then((isWritten) => Object.assign(left, { isWritten }), ignore);
  }

  function follow(tab: Tab) {
    if (!tab.page) return;
    const { url, title, loading, canGoBack, canGoForward, failure } = tab.page.state;
    Object.assign(tab, {
      isLoading: loading,
      canGoBack,
      canGoForward,
      lastError: failure,
      url: url || tab.url,
    });
    if (title || !loading) tab.title = cutTo(title, 120) || tab.url;
    changed();
  }

  function lose(tab: Tab, lastError: string) {
    Object.assign(tab, { page: undefined, opening: undefined, isLoading: false, lastError });
    changed();
  }

  const eventsOf = (tab: Tab): PageEvents => ({
    ...options.attendance(tab),
    changed: () => follow(tab),
    blocked: (url) => options.log(`[browser] 拦截不安全导航：${url}`),
    died: (reason) => lose(tab, `网页进程异常退出：${reason}`),
    closed: () => options.closed(tab),
    popup(url, page) {
      if (url && !isAllowedNavUrl(url)) return undefined;
      if (besides(tab.profileId, tab.run).length >= MAX_TABS) {
        if (url && !hasPost(tab)) load(tab, url);
        return undefined;
      }
      // What an unseen tab opens must not take the user's page away.
      const behind = !isCurrent(tab) || tab.held;
      const opened = add(tab.profileId, url || "about:blank", behind, tab.run);
      Object.assign(opened, { page, openerId: tab.id, opening: Promise.resolve(page) });
      queueMicrotask(changed);
      return eventsOf(opened);
    },
  });

  function pageOf(tab: Tab): Promise<WebPage> {
    if (!tabs.has(tab.id)) return Promise.reject(noSuchTab(tab.id));
    if (tab.opening) return tab.opening;
    Object.assign(tab, { isLoading: true, lastError: "" });
    const opened = sessions.space(tab.profileId).open(options.size(), eventsOf(tab));
    tab.opening = opened.then((page) => {
      if (!tabs.has(tab.id)) {
        page.close();
        throw noSuchTab(tab.id);
      }
      tab.page = page;
      void page.load(tab.url);
      return page;
    });
    tab.opening.catch((error) => lose(tab, reasonOf(error) || "加载失败"));
    return tab.opening;
  }
  const wake = (tab?: Tab) => void (tab && pageOf(tab).catch(ignore));

  function load(tab: Tab, url: string) {
    tab.url = url;
    if (tab.page) void tab.page.load(url);
    else wake(tab);
  }

  /** Without a replacement; the newest of its space takes its place. */
  function remove(tab: Tab) {
    tabs.delete(tab.id);
    tab.page?.close();
    if (!isCurrent(tab)) return;
    activeTabByProfile.set(tab.profileId, besides(tab.profileId).at(-1)?.id ?? "");
  }

  function makeRoom(profileId: string, run?: string) {
    const closeOldest = (...choices: ((tab: Tab) => boolean)[]) => {
      const free = ofKind(run).filter((tab) => !tab.held);
      const isNeeded = (tab: Tab) => Number(hasPost(tab) || tab.isWritten || tab.isWorkedIn?.() || false);
      free.sort((one, other) => isNeeded(one) - isNeeded(other));
      const [oldest] = choices.flatMap((fits) => free.filter(fits));
      if (oldest) remove(oldest);
    };
    if (besides(profileId, run).length >= MAX_TABS) {
      closeOldest((tab) => tab.profileId === profileId && !isCurrent(tab));
    }
    if (ofKind(run).length >= MAX_TOTAL_TABS) {
      closeOldest(
        (tab) => tab.profileId !== profiles.active().id && !isCurrent(tab),
        (tab) => tab !== getActiveTab(),
      );
    }
  }

  function add(profileId: string, url: string, behind = false, run?: string): Tab {
    makeRoom(profileId, run);
    tabSeq += 1;
    const tab: Tab = {
      id: `tab-${tabSeq}`,
      profileId,
      url,
      title: "加载中…",
      lastError: "",
      isLoading: true,
      canGoBack: false,
      canGoForward: false,
      run,
    };
    tabs.set(tab.id, tab);
    if (!run && (!behind || !getActiveTab(profileId))) makeCurrent(tab);
    return tab;
  }

  return {
    tabsForProfile,
    ofRun: (run: string) => [...tabs.values()].filter((tab) => tab.run === run),
    /** The one that this tab's page has opened last, told once. */
    takeOpened(by: Tab): Tab | undefined {
      const opened = [...tabs.values()].findLast(({ openerId }) => openerId === by.id);
      if (opened) opened.openerId = undefined;
      return opened;
    },
    getActiveTab,
    makeCurrent,
    pageOf,
    wake,
    load,
    remove,
    byId: (id = "") => tabs.get(id),
    /** The named tab; when there is none of that name, the active one. */
    find: (id = "") => tabs.get(id) ?? getActiveTab(),
    /** `behind`: the space's current tab stays what it is, also for a `run` that has the new one to itself. */
    createTab(
      url = "",
      {
        profileId = profiles.active().id,
        behind = false,
        run,
      }: { profileId?: string; behind?: boolean; run?: string } = {},
    ): Tab {
      sessions.check();
      const tab = add(profileId, normalizeUrl(url, startPages), behind, run);
      wake(tab);
      changed();
      return tab;
    },
    /** Never fails. The start of the space's browser does not count as the page's time. */
    async waitForTabReady(tab: Tab, timeoutMs = 12_000) {
      await tab.opening?.catch(ignore);
      if (!tab.isLoading) return;
      const stopped = await until(timeoutMs, () => !tab.isLoading || !tabs.has(tab.id), 25);
      // A page's scripts go on for a moment.
      if (stopped && !tab.lastError) await sleep(300);
    },
    removeAll() {
      for (const tab of [...tabs.values()]) remove(tab);
    },
  };
}
