import { ignore, type Listeners, type Send } from "./commands";
import type { PageFrame, Size } from "./types";

/** So long without a frame means that the page stands still. */
const STILL = 300;

interface Cast {
  data: string;
  sessionId: number;
  metadata: { deviceWidth: number; deviceHeight: number };
}

/**
 * A page's looks as they change. The browser drops frames while we are busy, also the last of a motion, and sends
 * none at a dense screen's density: a page that has come to rest is therefore photographed once.
 */
export function createFrames(send: Send, innerSize: () => Promise<Size>) {
  let listener: ((frame: PageFrame) => void) | undefined;
  let last = "";
  let stillTimer: ReturnType<typeof setTimeout> | undefined;

  async function photograph() {
    const shown = last;
    const taken = send<{ data: string }>("Page.captureScreenshot", { format: "jpeg", quality: 85 });
    // It may have been resized since its last frame.
    const [{ data }, size] = await Promise.all([taken, innerSize()]);
    if (last === shown) listener?.({ ...size, bytes: Buffer.from(data, "base64") });
  }

  const listeners: Listeners = {
    "Page.screencastFrame"({ data, sessionId, metadata }: Cast) {
      send("Page.screencastFrameAck", { sessionId }).catch(ignore);
      // Taking a picture makes the browser draw the same frame again.
      if (!listener || data === last) return;
      last = data;
      const size = { width: Math.round(metadata.deviceWidth), height: Math.round(metadata.deviceHeight) };
      listener({ ...size, bytes: Buffer.from(data, "base64") });
      clearTimeout(stillTimer);
      stillTimer = setTimeout(() => photograph().catch(ignore), STILL);
    },
  };

  function watch({ width, height }: Size, next: (frame: PageFrame) => void, sized: Promise<unknown>) {
    listener = next;
    last = "";
    const cast = { format: "jpeg", quality: 80, maxWidth: width, maxHeight: height };
    sized.then(() => listener === next && send("Page.startScreencast", cast)).catch(ignore);
    return () => {
      if (listener !== next) return;
      listener = undefined;
      clearTimeout(stillTimer);
      send("Page.stopScreencast").catch(ignore);
    };
  }

  return { listeners, watch };
}
