import { previewAddress } from "../../../common/previews";
import { servedPreview } from "../../previews";

const WIDTH = 128;
/** Asked for all at once, the browser would still load those that the view has left. */
const AT_ONCE = 24;

/** The smallest previews as the far view draws them, each decoded once. */
export function createStills({ arrived, allArrived }: { arrived(source: string): void; allArrived(): void }) {
  const stills = new Map<string, ImageBitmap | undefined>();
  let waiting: string[] = [];
  let loading = 0;

  async function load(source: string) {
    stills.set(source, undefined);
    const picture = Object.assign(new Image(), { src: servedPreview(source, WIDTH) });
    await new Promise((onload, onerror) => Object.assign(picture, { onload, onerror }));
    const small = picture.naturalWidth > WIDTH ? { resizeWidth: WIDTH } : {};
    stills.set(source, await createImageBitmap(picture, small));
    arrived(source);
  }

  function next() {
    while (loading < AT_ONCE && waiting.length > 0) {
      const source = waiting.shift()!;
      if (stills.has(source)) continue;
      loading += 1;
      // What cannot be loaded stays a plain block.
      void load(source)
        .catch(() => undefined)
        .finally(() => {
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
      waiting = sources;
      next();
    },
    forget() {
      waiting = [];
      stills.clear();
    },
  };
}

/** The address of the picture that stands for a medium; a film from elsewhere has none. */
export const stillSource = ({ src = "", poster = "" }, isFilm: boolean) =>
  !isFilm || previewAddress(src, WIDTH) ? src : poster;
