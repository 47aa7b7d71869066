/*
 * Keeps whether the browser pane is open and visible and where it lies, and hands the active tab's
 * page to the stream when it may be shown. Size reports arrive through `setBounds`, which updates
 * this shared state and then syncs the stream. `open` and `close` only change the state, so the
 * pane follows at the next `syncViewAttachment`.
 */
import type { Bounds, BoundsReport } from "../../common/records/browser";
import type { MainChannels, Page } from "../channels";
import { until } from "./outcomes";
import { createStream } from "./stream";
import type { Tab } from "./tabs";

const LEAST = 40;
/** Where the pane lies in a window of the usual size. */
const FALLBACK: Bounds = { x: 72, y: 128, width: 808, height: 704 };

/**
 * Negative, missing or non-numeric values become 0, so a report without a width counts as too
 * small.
 */
const whole = (value: unknown) => Math.max(0, Math.round(Number(value)) || 0);

export type View = ReturnType<typeof createView>;

/** Whether the active tab is shown in the pane, and at what size. */
export function createView(channels: MainChannels, activeTab: () => Tab | undefined) {
  let isOpen = false;
  let isVisible = false;
  let hasRendererBounds = false;
  let lastBounds: Bounds = { x: 80, y: 140, width: 920, height: 640 };

  const stream = createStream(channels, "pane", () => {
    isVisible = false;
    syncViewAttachment();
  });
  const isViewAttached = (tab = activeTab()) =>
    isOpen && isVisible && tab !== undefined && tab === activeTab();
  const syncViewAttachment = () => stream.show(isViewAttached() ? activeTab()?.page : undefined, lastBounds);

  return {
    stream,
    isViewAttached,
    syncViewAttachment,
    isOpen: () => isOpen,
    isVisible: () => isVisible,
    bounds: () => lastBounds,
    // A report of 30 × 500 hides the pane but keeps the last usable bounds. One without `open`
    // leaves that as it was.
    setBounds(report: BoundsReport, from?: Page) {
      const [x, y, width, height] = [report.x, report.y, report.width, report.height].map(whole);
      const fits = width >= LEAST && height >= LEAST;
      if (fits) lastBounds = { x, y, width, height };
      hasRendererBounds ||= fits;
      isVisible = fits && report.visible !== false;
      isOpen = report.open ?? isOpen;
      if (from && isVisible) stream.lookFrom(from);
      syncViewAttachment();
      return { ok: true as const, bounds: lastBounds, visible: isVisible };
    },
    /** `asked`: the pane has been asked to show itself. */
    open(asked: boolean) {
      isOpen = true;
      if (hasRendererBounds) return;
      lastBounds = FALLBACK;
      isVisible ||= asked;
    },
    close() {
      isOpen = isVisible = false;
    },
    // Bounds set by `open` do not count here; a large enough report must have come.
    waitForRendererBounds: (limit: number) => until(limit, () => hasRendererBounds && isVisible, 15),
  };
}
