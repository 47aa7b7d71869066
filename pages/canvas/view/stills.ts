import { servedAddress } from "../../../common/addresses";
import { previewAddress, previewsAddress, unpackPreviews } from "../../../common/previews";
import { servedPreview } from "../../previews";

const WIDTH = 128;
/** Asked for all at once, the browser would still load those that the view has left. */
const TOGETHER = 32;
/** What must be made takes longer. */
const MADE_TOGETHER = 16;
const AT_ONCE = 5;

/** The shortest way for the page: a blob for each, or a surface, would take it several times as long. */
function createDecoder() {
  const surface = new OffscreenCanvas(1, 1);
  const pen = surface.getContext("2d")!;
  return async (bytes: Uint8Array): Promise<ImageBitmap> => {
    const decoder = new ImageDecoder({ data: bytes, type: bytes[0] === 0xff ? "image/jpeg" : "image/webp" });
    const { image } = await decoder.decode();
    Object.assign(surface, { width: image.displayWidth, height: image.displayHeight });
    pen.drawImage(image, 0, 0);
    image.close();
    decoder.close();
    return surface.transferToImageBitmap();
  };
}

/** The smallest previews as the far view draws them, each decoded once. */
export function createStills({ arrived, allArrived }: { arrived(source: string): void; allArrived(): void }) {
  const stills = new Map<string, ImageBitmap | undefined>();
  let wished: string[] = [];
  /** Those whose previews must be made first: that takes as long as bringing a hundred that are there. */
  const unmade = new Set<string>();
  let loading = 0;
  let decode: ReturnType<typeof createDecoder> | undefined;

  async function keep(source: string, still: Promise<ImageBitmap>) {
    stills.set(source, await still);
    arrived(source);
  }

  /** From elsewhere, or a picture that only the browser can read. */
  async function loadAlone(source: string) {
    const picture = Object.assign(new Image(), { src: servedPreview(source, WIDTH) });
    await new Promise((onload, onerror) => Object.assign(picture, { onload, onerror }));
    const small = picture.naturalWidth > WIDTH ? { resizeWidth: WIDTH } : {};
    await keep(source, createImageBitmap(picture, small));
  }

  /** Answers what did not come. */
  async function loadTogether(sources: string[], ready: boolean): Promise<string[]> {
    if (sources.length === 0) return [];
    const missing = new Set(sources);
    const kept: Promise<void>[] = [];
    try {
      const address = servedAddress(previewsAddress(sources, WIDTH, ready), location.port);
      const { body } = await fetch(address, { credentials: "include" });
      await unpackPreviews(body!, (place, bytes) => {
        if (bytes.length === 0) return;
        missing.delete(sources[place]);
        decode ??= createDecoder();
        kept.push(keep(sources[place], decode(bytes)));
      });
    } catch {
      // Cut short: the rest is asked for one by one.
    }
    await Promise.allSettled(kept);
    return [...missing];
  }

  async function load(sources: string[], ready: boolean) {
    const isOurs = (source: string) => !!previewAddress(source, WIDTH);
    const missing = await loadTogether(sources.filter(isOurs), ready);
    const alone = sources.filter((source) => !isOurs(source));
    if (ready) {
      for (const source of missing) {
        unmade.add(source);
        stills.delete(source);
      }
    } else alone.push(...missing);
    // What cannot be loaded stays a plain block.
    await Promise.allSettled(alone.map(loadAlone));
  }

  function next() {
    while (loading < AT_ONCE) {
      const missing = wished.filter((source) => !stills.has(source));
      const untried = missing.filter((source) => !unmade.has(source));
      const ready = untried.length > 0;
      const sources = ready ? untried.slice(0, TOGETHER) : missing.slice(0, MADE_TOGETHER);
      if (sources.length === 0) return;
      for (const source of sources) stills.set(source, undefined);
      loading += 1;
      void load(sources, ready).finally(() => {
        loading -= 1;
        next();
        if (loading === 0) allArrived();
      });
    }
  }

  return {
    get: (source: string) => stills.get(source),
    /** In this order, and in place of all that was wished for earlier. */
    wish(sources: string[]) {
      wished = sources;
      next();
    },
    forget() {
      wished = [];
      unmade.clear();
      stills.clear();
    },
  };
}

/** The address of the picture that stands for a medium; a film from elsewhere has none. */
export const stillSource = ({ src = "", poster = "" }, isFilm: boolean) =>
  !isFilm || previewAddress(src, WIDTH) ? src : poster;
