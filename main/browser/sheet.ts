/*
 * Keeps at most one web page on show as a sheet, painting it through a stream and announcing its
 * title to the window. The current sheet is a single variable, and whatever finishes late compares
 * itself with that variable before it touches anything. Showing a sheet replaces the one before
 * it, whose promise then resolves.
 */
import { channels as table } from "../../common/channels";
import type { SurfaceInput } from "../../common/records/browser";
import type { PageEvents, Size, WebPage } from "../../host";
import type { MainChannels, Page } from "../channels";
import { ignore } from "./outcomes";
import { createStream } from "./stream";

export const SHEET_SIZE: Size = { width: 1040, height: 740 };

export interface SheetContent {
  kind: "login" | "tools";
  title: string;
  /** The space whose page it shows. */
  profileId: string;
  open(events: PageEvents): Promise<WebPage>;
  /** What is done between the user's wish to close and the close. */
  closing?(page: WebPage): Promise<void>;
}

interface Shown {
  content: SheetContent;
  page?: WebPage;
  /**
   * Set at the first wish to close, so that repeated wishes do not run `closing` again.
   */
  leaving?: boolean;
  ended(): void;
}

export type Sheet = ReturnType<typeof createSheet>;

/** The one web page that may lie above everything else in the main window. */
export function createSheet(channels: MainChannels) {
  const stream = createStream(channels, "sheet", close);
  let shown: Shown | undefined;
  let size = SHEET_SIZE;

  const paint = () => stream.show(shown?.page, size);
  const raise = () => channels.send(table.browser.onSheet, shown ? { title: shown.content.title } : null);

  function close() {
    const was = shown;
    if (!was) return;
    // Cleared before the page is closed: should that report `closed`, `end` no longer finds its
    // sheet here and does nothing.
    shown = undefined;
    paint();
    raise();
    was.page?.close();
    was.ended();
  }

  async function askToClose(mine: Shown) {
    if (mine.leaving) return;
    mine.leaving = true;
    // A failing `closing` does not keep the sheet open. Another sheet may have taken its place
    // during the wait, hence the comparison below.
    if (mine.page) await mine.content.closing?.(mine.page).catch(ignore);
    if (shown === mine) close();
  }

  return {
    close,
    raise,
    selection: stream.selection,
    drop: stream.drop,
    content: () => shown?.content,
    /** Settles when the sheet has closed, and fails when its page cannot be opened. */
    show: (content: SheetContent) =>
      new Promise<void>((ended, failed) => {
        close();
        const mine: Shown = { content, ended };
        const end = () => shown === mine && close();
        shown = mine;
        raise();
        content.open({ died: end, closed: end }).then(
          (page) => {
            mine.page = page;
            // The sheet may have been closed while its page was opening; such a page is closed at
            // once instead of painted.
            if (shown === mine) paint();
            else page.close();
          },
          (error) => {
            // Must come before `end`, which resolves the same promise through `ended`; only the
            // first settlement counts.
            failed(error);
            end();
          },
        );
      }),
    input(event: SurfaceInput, from: Page) {
      // Without a sheet only `drawn` passes, so the branch for `close` can rely on `shown`.
      if (!shown && event.type !== "drawn") return;
      if (event.type === "close") void askToClose(shown!);
      else if (event.type === "resized") {
        size = { width: Math.round(event.width), height: Math.round(event.height) };
        stream.lookFrom(from);
        paint();
      } else stream.input(event, from);
    },
  };
}
