/*
 * Makes a new film from a whole old one: with a text laid over it, other colours, more pixels or
 * another shape. Each edit checks its request, opens the film and boils down to a string of ffmpeg
 * filters, which one shared function puts between the colour conversion and the trimming to even
 * sides before it encodes. The sound is copied where its codec allows that.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { cropSizes, type FilmCrop } from "../../common/film-crop";
import { linesWithin } from "../../common/quickcut/caption-lines";
import { trimmedText } from "../../common/values";
import { removeWork, temporaryFolder } from "../base/work-files";
import { from, type Work } from "../media/ffmpeg";
import { standardOf } from "../media/film-colours";
import { pickFont } from "../media/font";
import { textPicture } from "../media/text-picture";
import { type Bench, EVEN, FAST_START, FILM_STREAMS, H264, need, type Source, soundOf } from "./bench";

/** Of a watermark with its margin. */
const MARGIN = 24;
/**
 * Positions for ffmpeg's `overlay`, where W and H are the film's sides and w and h the mark's.
 * They need no offsets, as the margin is part of the mark's own picture.
 */
const PLACES: Record<string, string> = {
  "top-left": "0:0",
  "top-right": "W-w:0",
  "bottom-left": "0:H-h",
  "bottom-right": "W-w:H-h",
  center: "(W-w)/2:(H-h)/2",
};

/**
 * Zero and what is no number count as not given: an opacity of 0 becomes 0.85, not the lowest
 * 0.05. Other values are pulled into the range.
 */
export const numberWithin = (value: unknown, low: number, high: number, usual: number) =>
  Math.min(high, Math.max(low, Number(value) || usual));
export type CropRequest = FilmCrop & { url: string };
const USUAL_CROP = { ratioW: 9, ratioH: 16, shortSide: 1080 };

/** How a picture is brought to another shape. */
export function cropPlan(source: Pick<Source, "width" | "height">, request: CropRequest) {
  const { width, height } = source;
  const { mode, anchor = "" } = request;
  // The anchor is searched for words, so "top-left" settles both axes, and one that names neither
  // side means the middle. A room of 1313 pixels then gives an offset of 656.
  const place = (low: string, high: string, room: number) =>
    anchor.includes(low) ? 0 : anchor.includes(high) ? room : Math.floor(room / 2);
  const { cut, size } = cropSizes(source, request);
  const scale = `scale=${size.width}:${size.height}:flags=lanczos`;
  if (mode === "pad") {
    // Left as expressions for ffmpeg, because the size of the fitted picture is known only once
    // its own `scale` has run.
    const side = (low: string, high: string, whole: string) =>
      anchor.includes(low) ? "0" : anchor.includes(high) ? whole : `(${whole})/2`;
    const pad = `${side("left", "right", "ow-iw")}:${side("top", "bottom", "oh-ih")}`;
    const fit = `${scale}:force_original_aspect_ratio=decrease`;
    return {
      ...size,
      cropW: 0,
      cropH: 0,
      filter: `${fit},pad=${size.width}:${size.height}:${pad}:color=black,setsar=1`,
    };
  }
  // What the cut leaves over on each axis is the room in which the anchor moves it.
  const x = place("left", "right", width - cut.width);
  const y = place("top", "bottom", height - cut.height);
  return {
    ...size,
    cropW: cut.width,
    cropH: cut.height,
    filter: `crop=${cut.width}:${cut.height}:${x}:${y},${scale},setsar=1`,
  };
}

/** A whole film drawn anew, with its sound as it was. */
export function createEdits({ ffmpeg, openFilm, saveTimed }: Bench) {
  // The filter sits in the middle for a reason: it works on converted colours, and whatever odd
  // sides it yields are trimmed after it. A picture 854 wide, enlarged 1.5 times, is 1281 and ends
  // up 1280.
  const redraw = (source: Source, prefix: string, filter: string, work: Work & { cwd?: string } = {}) =>
    saveTimed(prefix, ".mp4", (file) => {
      const how = [
        "-vf",
        `${source.colours.filter},${filter},${EVEN}`,
        ...H264,
        ...soundOf(source),
        ...FAST_START,
      ];
      return ffmpeg.convert([...from(source.file), ...FILM_STREAMS, ...how, file], {
        seconds: source.seconds,
        ...work,
      });
    });

  async function watermark(
    request: { url: string; text: string; position?: string; size?: number; opacity?: number },
    work?: Work,
  ) {
    const text = trimmedText(request.text);
    need(text, "先输入水印文字", "EMPTY_TEXT");
    const font = pickFont();
    need(font, "系统里没找到可用中文字体", "NO_FONT", "装一个微软雅黑或思源黑体再试");
    const source = await openFilm(request.url);
    // Made only after the film could be opened, so that an earlier failure leaves no folder
    // behind.
    const folder = await temporaryFolder("wm");
    try {
      const size = Math.round(numberWithin(request.size, 8, 160, 28));
      const opacity = numberWithin(request.opacity, 0.05, 1, 0.85);
      const place = PLACES[request.position ?? ""] ?? PLACES["bottom-right"];
      // The width between both margins, counted in font sizes: a film 1920 wide with size 28 has
      // room for (1920 - 48) / 28, about 66.9.
      const lines = linesWithin(text, (source.width - 2 * MARGIN) / size);
      const look = { size, align: "left", opacity, border: MARGIN, shadow: 0.55 } as const;
      await writeFile(join(folder, "wm.png"), await textPicture({ text: lines.join("\n"), ...look }));
      // The picture goes by its bare name, which ffmpeg finds because it runs in that folder; a
      // full path would need escaping inside a filter.
      const mark = `movie=wm.png,scale=out_color_matrix=${standardOf(source.height)}:out_range=tv,format=yuva420p`;
      // `null` passes the film on unchanged and only gives it a name for `overlay`. The `await`
      // must stay: without it the folder would be removed while ffmpeg still needs the picture.
      return await redraw(source, "watermark", `null[film];${mark}[mark];[film][mark]overlay=${place}`, {
        ...work,
        cwd: folder,
      });
    } finally {
      await removeWork(folder);
    }
  }

  async function colorAdjust(
    request: { url: string; brightness?: number; contrast?: number; saturation?: number },
    work?: Work,
  ) {
    // The page sends a difference from the unchanged picture: 0 becomes a factor of 1.000, -1
    // becomes 0.000, and 1.5 for contrast stops at 2.000.
    const level = (value: unknown, most: number) =>
      Math.min(most, Math.max(0, 1 + (Number(value) || 0))).toFixed(3);
    const brightness = numberWithin(request.brightness, -1, 1, 0).toFixed(3);
    // The saturation of `eq` would tint what is grey.
    const filter = `eq=brightness=${brightness}:contrast=${level(request.contrast, 2)},hue=s=${level(request.saturation, 3)}`;
    return redraw(await openFilm(request.url), "color", filter, work);
  }

  async function upscale({ url, factor }: { url: string; factor?: number }, work?: Work) {
    const times = numberWithin(factor, 1.2, 3, 2);
    const filter = `scale=iw*${times}:ih*${times}:flags=lanczos`;
    return redraw(await openFilm(url), "upscale", filter, work);
  }

  async function cropRatio(given: Partial<FilmCrop> & { url: string }, work?: Work) {
    // A key that is there but undefined still replaces the usual value, and then fails the check
    // of the ratio below.
    const request = { ...USUAL_CROP, ...given };
    const sides = [request.ratioW, request.ratioH].map(Number);
    // The comparison with zero also turns away NaN, so text that is no number ends here, before
    // any film is opened.
    need(
      sides.every((side) => side > 0 && Number.isFinite(side)),
      "比例要填两个正数",
      "BAD_RATIO",
      "例如 9 / 16、3 / 4、7 / 3",
    );
    const tooLarge = sides.some((side) => side > 100);
    need(!tooLarge, "比例数值太大了", "BAD_RATIO", "分子分母都填 100 以内，比如 9 / 16");
    const source = await openFilm(request.url);
    const { filter, cropW, cropH } = cropPlan(source, request);
    return {
      ...(await redraw(source, "crop", filter, work)),
      cropW,
      cropH,
      sourceWidth: source.width,
      sourceHeight: source.height,
      mode: request.mode === "pad" ? ("pad" as const) : ("crop" as const),
    };
  }

  return { watermark, colorAdjust, upscale, cropRatio };
}
