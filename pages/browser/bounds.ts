import { element, ignore, type Pane } from "./context";

const LEAST = 40;

/** While one of these is shown the user is busy with it: the page gets no input then, and sends no frames. */
const OVERLAY_IDS = [
  ...["pluginPane", "modalRoot", "nativeMenu", "composerPicker", "zoomMenu", "addNodeMenu"],
  ...["canvasContextMenu", "canvasPopover", "videoModelMenu", "optimizeModelMenu"],
];
const WATCHED_IDS = [
  "browserPane",
  "browserSubnav",
  "canvasPage",
  "browserMediaPopover",
  "canvasChat",
  ...OVERLAY_IDS,
];

const isShown = (id: string) => document.getElementById(id)?.hidden === false;

/** Tells the main process where the web page is shown, and whether at all. */
export function createBounds({ browser }: Pane, isSmall: () => boolean) {
  const body = element("browserBody");
  let lastSentBounds = "";
  let boundsRaf = 0;

  function syncBoundsNow() {
    // What is still to be seen beside an overlay gets one more frame first, when its place has grown.
    const isFree = !OVERLAY_IDS.some(isShown) || isSmall();
    const mayShow = isShown("browserPane") && isShown("canvasPage") && isFree;
    const box = mayShow ? body.getBoundingClientRect() : { left: 0, top: 0, width: 0, height: 0 };
    const sides = [box.left, box.top, box.width, box.height].map((side) => Math.max(0, Math.round(side)));
    const [x, y, width, height] = sides;
    const visible = width >= LEAST && height >= LEAST;
    const signature = visible ? [1, ...sides].join(":") : "0";
    if (signature === lastSentBounds) return;
    lastSentBounds = signature;
    browser.setBounds({ visible, x, y, width, height, scale: devicePixelRatio }).catch(ignore);
  }

  function scheduleSyncBounds() {
    if (boundsRaf) return;
    boundsRaf = requestAnimationFrame(() => {
      boundsRaf = 0;
      syncBoundsNow();
    });
  }

  // A closed pane has nothing to tell, and the program's start must not ask for the layout.
  const ifInUse = (report: () => void) => () =>
    (isShown("browserPane") || lastSentBounds.length > 1) && report();
  const sizes = new ResizeObserver(ifInUse(scheduleSyncBounds));
  for (const one of [body, element("canvasArea")]) sizes.observe(one);
  window.addEventListener("resize", ifInUse(scheduleSyncBounds));
  const marks = new MutationObserver(ifInUse(syncBoundsNow));
  for (const one of WATCHED_IDS.map(element).filter(Boolean)) {
    marks.observe(one, { attributeFilter: ["hidden", "class"] });
  }

  return {
    syncBoundsNow,
    scheduleSyncBounds,
    /** The next report is sent also when nothing has changed. */
    forget() {
      lastSentBounds = "";
    },
  };
}
