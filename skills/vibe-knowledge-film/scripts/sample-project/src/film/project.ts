// ---- The page's query and the project's files ----
import type { FilmData } from "../../data/simulation";

interface Storyboard {
  title: string;
  title_latin: string;
  subtitle: string;
  sources: string[];
  meta: { t0: number; t1: number; tl: string; tl2?: string; tr: string; tr2?: string }[];
  captions: { t0: number; t1: number; text: string }[];
  scenes: { id: string }[];
}

const query = new URLSearchParams(location.search);
export const PW = Number(query.get("w") ?? 1920);
export const PH = Number(query.get("h") ?? 1080);
export const DRAFT = query.get("draft") === "1";

/**
 * A reply that isn't JSON, such as an HTML error page, fails while it is parsed. The path is put
 * in front of the message because the parser's own error wouldn't name the file.
 */
const load = <Content>(path: string): Promise<Content> =>
  fetch(path)
    .then((reply) => reply.json())
    .catch((error) => Promise.reject(new Error(`${path}: ${error.message}`)));

/**
 * A top-level await: modules that import this one run only once all three files are in, so they
 * can read `data` while they load.
 */
export const [data, storyboard, music] = await Promise.all([
  load<FilmData>("../data/data.json"),
  load<Storyboard>("./storyboard.json"),
  load<{ beat_period: number; downbeat_anchor: number }>("../music/music_map.json"),
]);
if (!storyboard.captions || !storyboard.scenes) throw new Error("storyboard.json needs captions and scenes");

export const beatAt = (k: number) => music.downbeat_anchor + k * music.beat_period;

// The 3-D layer and the charts keep time by these.
export const tossLands = (k: number) => beatAt(k + 1) - 0.03;
/**
 * Starts on the first beat at or after 101.6 s, then on every second beat. With a period of 0.5
 * and an anchor of 0.2, roll 0 starts at 101.7 and roll 1 at 102.7.
 */
export const rollStarts = (k: number) =>
  beatAt(Math.ceil((101.6 - music.downbeat_anchor) / music.beat_period) + 2 * k);
/**
 * Leaves 0.76 of a beat between a landing and the next start.
 */
export const rollLands = (k: number) => rollStarts(k) + 1.24 * music.beat_period;
