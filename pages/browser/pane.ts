/*
 * Joins the embedded browser's page elements to the main process that runs the browser. States
 * from there arrive in `renderState`, which compares each with the last one, then updates the
 * toolbar, the publishing account and the account listing. Opening shows the pane first and asks
 * the main process afterwards, while closing hides it and then tells the main process, unless the
 * news came from there. All screens share one `pane` object, whose `state` is unset until the
 * first state arrives. Whatever changes the layout is followed by a sync of the bounds.
 */
import type { KelvoDesktop } from "../../common/channels";
import type { BrowserState, ProfileListing } from "../../common/records/browser";
import { onPress } from "../shell/dialog-parts";
import { PLACEHOLDER_PROJECT } from "../shell/library/projects";
import type { Replica } from "../shell/replica";
import { paintAccountDot } from "./accounts";
import { openProfilesModal } from "./accounts-dialog";
import { renderProfilesSubnav } from "./accounts-subnav";
import { createBounds } from "./bounds";
import {
  complain,
  element,
  ignore,
  loadProfilesData,
  type Pane,
  SUBNAV_TITLES,
  type Subnav,
  succeeded,
} from "./context";
import { installMediaDrawer } from "./media-drawer";
import {
  type DouyinPost,
  handToPublish,
  openDouyinPreview,
  openPublishModal,
  publishFrom,
  renderPublishSubnav,
} from "./publish";
import type { DraftSeed } from "./publish/draft";
import { paintAll } from "./publish/workbench";
import { createRoom } from "./room";
import { installSheet } from "./sheet";
import { renderPlatformsSubnav } from "./shortcuts";
import { createSurface, keepInput } from "./surface";
import { installToolbar } from "./toolbar";
import { openUploadModal, renderUploadSubnav } from "./uploads";
import { openVisionSettingsModal } from "./vision-settings";

export type BrowserPane = ReturnType<typeof createBrowserPane>;

/** The embedded browser's face, over the canvas. */
export function createBrowserPane(shell: Replica, desktop: KelvoDesktop) {
  const { browser } = desktop;
  const root = element("browserPane");
  const opener = element("chatBrowserButton");
  const pane: Pane = { shell, desktop, browser, open, setSubnav };
  // `surface` is created two lines below and itself needs `bounds`, so it is reached through a
  // callback; calling that before `surface` exists would throw.
  const bounds = createBounds(pane, () => surface.isSmall());
  const room = createRoom(shell);
  const surface = createSurface(element("browserBody"), "pane", desktop, bounds.scheduleSyncBounds);
  const paintToolbar = installToolbar(pane, surface.focus);
  const refreshMediaDrawer = installMediaDrawer(pane);
  let activeSubnav: Subnav | "" = "";
  /** Requests to open that are under way; a state from before them closes nothing. */
  let opening = 0;
  // Set only while the profiles screen is shown; it passes each new listing on to that screen.
  let showListing: ((listing: ProfileListing) => void) | undefined;
  // "asked" means a request is under way, "outdated" that another refresh was wanted meanwhile.
  let listing: "idle" | "asked" | "outdated" = "idle";

  const isOpen = () => !root.hidden;

  /** States come in bursts while a page loads; one request at a time serves them all. */
  async function refreshAccounts() {
    // Three calls during one request lead to a single further request. Such a caller returns at
    // once, before the newer listing is painted.
    if (listing !== "idle") return void (listing = "outdated");
    do {
      // Reset before every round, so that only calls arriving during this request cause another.
      listing = "asked";
      const spaces = await loadProfilesData(pane);
      paintAccountDot(spaces);
      paintAll(spaces);
      showListing?.(spaces);
    } while (listing !== "asked");
    listing = "idle";
  }

  function renderState(state: BrowserState) {
    // This and the next two comparisons need the previous state, so they must stay above the
    // assignment to `pane.state`.
    if (state.activeTabId !== pane.state?.activeTabId) surface.clear();
    const wasClosedThere = pane.state?.open && !state.open && opening === 0;
    const isSwitched = state.activeProfileId !== pane.state?.activeProfileId;
    pane.state = state;
    // Only on a real switch, since any other state would overwrite the account chosen for the
    // post. The first state counts as a switch.
    if (isSwitched) publishFrom(state.activeProfileId);
    // The agent has put it away; a pane that stayed would show a page that takes no input.
    if (wasClosedThere && isOpen()) close({ syncMain: false });
    paintToolbar(state);
    // Checked afresh, because the pane may just have been closed above.
    if (isOpen()) void refreshAccounts();
  }

  function setSubnav(name = "") {
    // An own-property check turns unknown names, and inherited ones such as "toString", into no
    // subnav.
    activeSubnav = Object.hasOwn(SUBNAV_TITLES, name) ? (name as Subnav) : "";
    for (const button of root.querySelectorAll<HTMLElement>(".browser-rail [data-subnav]")) {
      button.setAttribute("aria-pressed", String(button.dataset.subnav === activeSubnav));
    }
    // A screen that has been replaced is no longer connected, by which its late answers know.
    const screen = Object.assign(document.createElement("div"), { className: "browser-stack" });
    element("browserSubnavContent").replaceChildren(screen);
    element("browserSubnavContent").hidden = !activeSubnav || activeSubnav === "grab";
    element("browserMediaPopover").hidden = activeSubnav !== "grab";
    element("browserSubnav").hidden = !activeSubnav;
    showListing = undefined;
    // Comes after the elements are shown or hidden, and also when no subnav is left, because both
    // change the room for the page.
    bounds.syncBoundsNow();
    if (!activeSubnav) return;
    element("browserSubnavTitle").textContent = SUBNAV_TITLES[activeSubnav];
    const renders: Record<Subnav, () => unknown> = {
      grab: refreshMediaDrawer,
      publish: () => renderPublishSubnav(pane, screen),
      upload: () => renderUploadSubnav(pane, screen),
      platforms: () => renderPlatformsSubnav(pane, screen),
      profiles() {
        // Assigned before the refresh, so the new screen also gets the answer to a request already
        // under way.
        showListing = renderProfilesSubnav(pane, screen, refreshAccounts);
        return refreshAccounts();
      },
    };
    renders[activeSubnav]();
  }

  // Ends by clearing the subnav in both directions, so a caller that wants one must set it after
  // opening.
  function setShown(shown: boolean) {
    root.hidden = !shown;
    root.parentElement?.classList.toggle("is-browsing", shown);
    opener.setAttribute("aria-pressed", String(shown));
    room.showChat();
    setSubnav();
  }

  /** An unnamed canvas would become one more empty project; looking at a web page makes none beside others. */
  function showCanvas() {
    // The first project in the list is taken for the latest.
    const [latest] = shell.state.projects;
    const isUnnamed = window.canvasDemo?.getProjectName() === PLACEHOLDER_PROJECT;
    if (latest && isUnnamed) shell.openWorkspace(latest.name);
    else shell.navigate("canvas");
  }

  function makeRoom() {
    window.kelvoClosePluginWorkbench?.();
    if (shell.state.route !== "canvas") showCanvas();
    room.collapseSidebar();
    bounds.forget();
  }

  // Answers true even if the main process refuses, since the pane itself is shown by then.
  async function open({ url = "", newTab = false, waitLoad = false } = {}): Promise<boolean> {
    makeRoom();
    setShown(true);
    surface.focus();
    // A count and not a flag, as openings can overlap: when the first of two is answered, 1
    // remains and the guard still holds.
    opening += 1;
    const answer = await succeeded(pane, browser.open({ url, newTab, waitLoad }), "打开内置浏览器失败");
    opening -= 1;
    if (answer) renderState(answer.data);
    bounds.scheduleSyncBounds();
    return true;
  }

  /** The tabs live on. Answers whether it was open. */
  function close({ syncMain = true } = {}): boolean {
    // Read before `setShown` hides the root, which is what `isOpen` looks at.
    const was = isOpen();
    setShown(false);
    room.restoreSidebar();
    if (syncMain) browser.close().catch(ignore);
    return was;
  }

  function toggle(): boolean {
    // Answers whether the pane is open now: `close` gives true for a pane that was open, hence the
    // negation.
    if (isOpen()) return !close();
    void open();
    return true;
  }

  keepInput(root);
  opener.addEventListener("click", toggle);
  element("browserBackToCanvas").addEventListener("click", () => close());
  element("browserSettings").addEventListener("click", () => openVisionSettingsModal(pane));
  // Pressing the button of the subnav that is showing closes it.
  onPress(root, "data-subnav", (name) => setSubnav(name === activeSubnav ? "" : name));
  installSheet(desktop);
  browser.onState(renderState);
  browser.onRefusal(({ message }) => complain(pane, message));
  // The request comes from the main process, so `browser.open` is not called back. A pane already
  // open only reports its bounds, because `setShown` would drop its subnav.
  browser.onOpenRequest(() => {
    makeRoom();
    if (isOpen()) bounds.syncBoundsNow();
    else setShown(true);
  });

  return {
    open,
    close,
    toggle,
    isOpen,
    setSubnav,
    syncBounds: bounds.syncBoundsNow,
    openProfilesModal: () => openProfilesModal(pane),
    openUploadModal: () => openUploadModal(pane),
    handToPublish: (post: DraftSeed) => handToPublish(pane, post),
    openPublishModal: (initial?: DraftSeed) => openPublishModal(pane, initial),
    openDouyinPreview: (post?: DouyinPost) => openDouyinPreview(pane, post),
  };
}
