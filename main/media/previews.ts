import { createHash } from "node:crypto";
import type { Stats } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { PREVIEW_HOST, PREVIEW_WIDTHS, type PreviewWidth, packPreview } from "../../common/previews";
import { sum } from "../../common/values";
import type { Host } from "../../host";
import { classifyFileKind } from "../base/file-kinds";
import { removeWork, temporaryFolder } from "../base/work-files";
import { createLanes, type Ffmpeg, from } from "./ffmpeg";

interface Options {
  mediaDir(): string;
  /** Serves the files themselves. */
  serveMedia(request: Request): Promise<Response>;
  /** Deleting it loses nothing. */
  cacheDir: string;
  cacheBytes: number;
  pictures: Pick<Host["pictures"], "convert">;
  ffmpeg: Pick<Ffmpeg, "convert">;
}

/**
 * A large film's colours as JPEG knows them. Nearly all are of BT.709, whether they say so or not, and to ask each
 * would take longer than to draw its still.
 */
const COLOURS = "colormatrix=bt709:bt601:enable='gte(h,720)'";
/** For pictures, and as many for films, so that neither wait for the others. */
const LANES = 4;
const FRAME_MS = 30_000;
/** For reading as for writing: starting more takes longer than one needs for a still. */
const ONE_THREAD = ["-threads", "1"];
/** Starting ffmpeg takes longer than drawing a still: films that are asked for together share a start. */
const FILMS_TOGETHER = 16;
const GATHER_MS = 10;
const DAY = 86_400_000;
/** A page that asks for many has just opened. Making them takes every core, and the page needs one to draw itself. */
const HEAD_START_MS = 300;
const PAUSE_MS = 3000;

interface Film {
  file: string;
  width: number;
}

/** Answers the media scheme: previews on their own origin, and everywhere else the files. */
export function createPreviews({ mediaDir, serveMedia, cacheDir, cacheBytes, pictures, ffmpeg }: Options) {
  const inLane = createLanes(LANES);
  const inFilmLane = createLanes(LANES);
  const making = new Map<string, Promise<Buffer>>();
  /** Since the cache was last held to its size; the first new preview of a session looks. */
  let written = Number.POSITIVE_INFINITY;

  const asked: (Film & { resolve(still: Buffer): void; reject(error: unknown): void })[] = [];
  const readOf = ({ file }: Film) => [...ONE_THREAD, ...from(file)];
  const drawOf = ({ width }: Film) => [
    "-vf",
    `${COLOURS},scale='min(${width},iw)':'ow/dar':in_color_matrix=bt601:out_color_matrix=bt601`,
    "-frames:v",
    "1",
    "-q:v",
    "4",
    ...ONE_THREAD,
  ];
  // A page full of films asks for hundreds.
  const limits = () => ({ quick: true, background: true, signal: AbortSignal.timeout(FRAME_MS) });

  async function drawAlone(film: Film): Promise<Buffer> {
    const chunks: Uint8Array[] = [];
    await ffmpeg.convert([...readOf(film), ...drawOf(film), "-f", "mjpeg", "pipe:1"], {
      ...limits(),
      onBytes: (bytes) => void chunks.push(bytes),
    });
    if (chunks.length === 0) throw new Error("no frame");
    return Buffer.concat(chunks);
  }

  /** A film that cannot be read takes the stills of all others along; then each is drawn alone. */
  async function drawTogether(films: Film[]): Promise<Buffer[]> {
    const folder = await temporaryFolder("stills");
    const fileOf = (at: number) => join(folder, `${at}.jpg`);
    const draw = (film: Film, at: number) => [
      ...["-map", `${at}:V:0`, ...drawOf(film)],
      ...["-f", "image2", "-update", "1", fileOf(at)],
    ];
    try {
      await ffmpeg.convert([...films.flatMap(readOf), ...films.flatMap(draw)], limits());
      return await Promise.all(films.map((_, at) => readFile(fileOf(at))));
    } finally {
      await removeWork(folder);
    }
  }

  async function drawSome() {
    if (asked.length === 0) return;
    await sleep(GATHER_MS);
    const films = asked.splice(0, FILMS_TOGETHER);
    const stills = films.length > 1 ? await drawTogether(films).catch(() => []) : [];
    for (const [at, film] of films.entries())
      await (stills[at] ? Promise.resolve(stills[at]) : drawAlone(film)).then(film.resolve, film.reject);
  }

  const firstFrame = (file: string, width: number) =>
    new Promise<Buffer>((resolve, reject) => {
      asked.push({ file, width, resolve, reject });
      void inFilmLane(drawSome);
    });

  /** What was looked at longest ago goes first. */
  async function trim() {
    const files = (await readdir(cacheDir)).map((name) => join(cacheDir, name));
    const found: (Stats | undefined)[] = [];
    // All at once would keep the program from anything else for a second.
    for (let at = 0; at < files.length; at += 100) {
      const some = files.slice(at, at + 100).map((file) => stat(file).catch(() => undefined));
      found.push(...(await Promise.all(some)));
    }
    const kept = found.flatMap((one, at) =>
      one ? { file: files[at], size: one.size, used: one.mtimeMs } : [],
    );
    let total = sum(kept.map(({ size }) => size));
    for (const { file, size } of kept.sort((a, b) => a.used - b.used)) {
      if (total <= cacheBytes) break;
      await rm(file, { force: true });
      total -= size;
    }
  }

  async function keep(cached: string, bytes: Buffer) {
    await mkdir(cacheDir, { recursive: true });
    await writeFile(`${cached}.part`, bytes);
    await rename(`${cached}.part`, cached);
    written += bytes.length;
    if (written < cacheBytes / 10) return;
    written = 0;
    await trim();
  }

  async function stored(cached: string): Promise<Buffer> {
    const [bytes, { mtimeMs }] = await Promise.all([readFile(cached), stat(cached)]);
    if (bytes.length === 0) throw new Error("empty");
    if (Date.now() - mtimeMs > DAY) await utimes(cached, new Date(), new Date());
    return bytes;
  }

  const isFilm = (name: string) => classifyFileKind(name) === "video";

  async function placesOf(path: string, width: PreviewWidth) {
    const name = basename(decodeURIComponent(path));
    const file = join(mediaDir(), name);
    const { size, mtimeMs } = await stat(file);
    // Earlier versions drew stills of films in other colours.
    const drawing = isFilm(name) ? "|2" : "";
    const mark = createHash("sha1").update(`${name}|${size}|${mtimeMs}|${width}${drawing}`).digest("hex");
    return { name, file, cached: join(cacheDir, mark) };
  }

  async function previewOf(path: string, width: PreviewWidth, turn?: Promise<unknown>): Promise<Buffer> {
    const { name, file, cached } = await placesOf(path, width);

    async function make() {
      await turn;
      const bytes = isFilm(name)
        ? await firstFrame(file, width)
        : await inLane(() => pictures.convert(file, { width, enlarge: false, format: "webp" }));
      // On a full disk it is made anew each time.
      await keep(cached, bytes).catch(() => undefined);
      return bytes;
    }
    const pending =
      making.get(cached) ??
      stored(cached)
        .catch(make)
        .finally(() => making.delete(cached));
    making.set(cached, pending);
    return pending;
  }

  async function one(path: string, width: PreviewWidth): Promise<Response> {
    return new Response(new Uint8Array(await previewOf(path, width)), {
      // A file of the media folder is written once, so its preview may stay with the browser.
      headers: {
        "Content-Type": isFilm(path) ? "image/jpeg" : "image/webp",
        "Cache-Control": "private, max-age=3600",
      },
    });
  }

  let turn: Promise<unknown> = Promise.resolve();
  let lastAsked = Number.NEGATIVE_INFINITY;
  /** Each as soon as it is there. */
  function many(paths: string[], width: PreviewWidth, ready: boolean): Response {
    const now = performance.now();
    if (now - lastAsked > PAUSE_MS) turn = new Promise((resolve) => setTimeout(resolve, HEAD_START_MS));
    lastAsked = now;
    const bring = async (path: string) =>
      ready ? stored((await placesOf(path, width)).cached) : previewOf(path, width, turn);
    let isWanted = true;
    const body = new ReadableStream<Uint8Array>({
      async start(answer) {
        const send = async (path: string, place: number) => {
          const bytes = await bring(path).catch(() => new Uint8Array());
          if (isWanted) answer.enqueue(packPreview(place, bytes));
        };
        if (ready) await Promise.all(paths.map(send));
        else {
          // Films share a start. Pictures made all at once would keep one waiting to which somebody has come near.
          const films = paths.map((path, place) => isFilm(path) && send(path, place));
          for (const [place, path] of paths.entries()) if (isWanted && !isFilm(path)) await send(path, place);
          await Promise.all(films);
        }
        if (isWanted) answer.close();
      },
      cancel: () => void (isWanted = false),
    });
    return new Response(body, {
      headers: { "Access-Control-Allow-Origin": "*", "Cache-Control": "no-store" },
    });
  }

  return async function serve(request: Request): Promise<Response> {
    const { host, pathname, searchParams } = new URL(request.url);
    const width = PREVIEW_WIDTHS.find((one) => String(one) === searchParams.get("width"));
    if (host !== PREVIEW_HOST || !width) return serveMedia(request);
    const names = searchParams.getAll("name");
    if (names.length > 0) return many(names, width, searchParams.has("ready"));
    try {
      return await one(pathname, width);
    } catch {
      // The browser may know a picture that we cannot read; a film is no picture to it either.
      return isFilm(pathname) ? new Response(null, { status: 404 }) : serveMedia(request);
    }
  };
}
