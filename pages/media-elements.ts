const OWN = /^(?:kelvo-[a-z]+:|http:\/\/[^/]+\.kelvo\.localhost)/i;

/** How an element must load what is to be drawn and read back. Our own addresses need the page's cookie. */
export const readableOrigin = (src: string): HTMLImageElement["crossOrigin"] =>
  OWN.test(src) ? "use-credentials" : /^https?:/i.test(src) ? "anonymous" : null;

/** Lets go of the file: an element that is only dropped keeps it open. */
export function releaseMedia(media: HTMLMediaElement) {
  media.pause();
  media.removeAttribute("src");
  media.load();
}

/** Settles with the first event of either kind, or with nothing when the time is up. */
export function mediaEvent(media: HTMLMediaElement, type: string, limit: number): Promise<boolean> {
  return new Promise((resolve) => {
    const settle = (arrived: boolean) => {
      clearTimeout(timer);
      media.removeEventListener(type, arrive);
      media.removeEventListener("error", fail);
      resolve(arrived);
    };
    const arrive = () => settle(true);
    const fail = () => settle(false);
    const timer = setTimeout(fail, limit);
    media.addEventListener(type, arrive);
    media.addEventListener("error", fail);
  });
}
