import { channels as table } from "../../common/channels";
import type { Surface, SurfaceInput } from "../../common/records/browser";
import type { PageFrame, Size, WebPage } from "../../host";
import type { MainChannels, Page } from "../channels";
import { ignore } from "./outcomes";
import { inPage, type Kit, type Point } from "./page/kit";

/** More would only wait in a line, and be old when they are drawn. */
const UNDER_WAY = 2;

function selectedText(kit: Kit): string {
  const field = kit.focused() as HTMLInputElement | null;
  if (field?.type === "password") return "";
  if (typeof field?.selectionStart === "number") {
    return field.value.slice(field.selectionStart, field.selectionEnd ?? undefined);
  }
  return (field?.ownerDocument ?? document).getSelection()?.toString() ?? "";
}

export type Stream = ReturnType<typeof createStream>;

/** One web page on one surface: its frames go to the page that looks at it, and that page's input comes back. */
export function createStream(channels: Pick<MainChannels, "sendTo">, surface: Surface, onLeft: () => void) {
  const known = new WeakSet<Page>();
  let viewer: Page | undefined;
  let shown: { page: WebPage; size: Size; stop(): void } | undefined;
  let newest: PageFrame | undefined;
  let underWay = 0;
  let lastInput: Promise<void> | undefined;

  function flush() {
    if (!viewer || !newest || underWay >= UNDER_WAY) return;
    channels.sendTo(viewer, table.browser.onFrame, { surface, ...newest });
    newest = undefined;
    underWay += 1;
  }

  function hide() {
    shown?.stop();
    shown = newest = undefined;
  }

  return {
    /** Without a page, or with nobody looking, no frames are made. */
    show(page: WebPage | undefined, { width, height }: Size) {
      if (page && shown?.page === page && shown.size.width === width && shown.size.height === height) return;
      hide();
      if (!page || !viewer) return;
      const size = { width, height };
      const draw = (frame: PageFrame) => {
        newest = frame;
        flush();
      };
      const stop = page.watch(size, draw, (news) => {
        if (!viewer) return;
        // A large picture is ready when its user has long gone to where it shall be pasted.
        if (!("cursor" in news)) channels.sendTo(viewer, table.browser.onCopied, { surface, ...news });
        else if (shown?.page === page) channels.sendTo(viewer, table.browser.onPointer, { surface, ...news });
      });
      shown = { page, size, stop };
    },
    lookFrom(page: Page) {
      if (viewer === page) return;
      hide();
      viewer = page;
      underWay = 0;
      if (known.has(page)) return;
      known.add(page);
      page.onGone(() => {
        if (viewer !== page) return;
        viewer = undefined;
        onLeft();
      });
    },
    input(event: SurfaceInput, from: Page) {
      if (from !== viewer || event.type === "resized" || event.type === "close") return;
      if (event.type !== "drawn") return void (lastInput = shown?.page.input(event, true).catch(ignore));
      underWay = Math.max(0, underWay - 1);
      flush();
    },
    drop: async (files: string[], at: Point, from: Page) =>
      from === viewer && (await shown?.page.drop(files, at)) === true,
    async selection() {
      // The keys that made it may still be on their way.
      await lastInput;
      return (await shown?.page.evaluate<string>(inPage(selectedText))) ?? "";
    },
  };
}
