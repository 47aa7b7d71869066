/*
 * Films of a known red are written with ffmpeg and sent through the still, preview, resize, join
 * and export paths, and one pixel of each result is compared with that red. The tests share one
 * media folder, removed after the last of them, so each film has its own name and must be written
 * before a tool is given its address. Results that are films pass through `played`, which turns
 * them into a picture first, while stills go straight to `colourOf`. `otherThanRed` keeps only the
 * entries that are off, so a failure names the path that changed the colour.
 */
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, expect, test } from "vitest";
import { createPictures } from "../../host/pictures";
import { removeFolder } from "../../tests/support/folders";
import { watch } from "../analysis/engine/watch";
import { createMediaFolder } from "../gateway/media-folder";
import { createFfmpeg } from "../media/ffmpeg";
import { createMaterials } from "../media/material";
import { createPreviews } from "../media/previews";
import { createSight } from "../media/sight";
import { createTimelineExporter } from "../quickcut/exporter";
import { filmTools } from "./video.fixture";

const { root, mediaDir, tools, at } = filmTools();
afterAll(() => removeFolder(root));
const paths = { ffmpegPath: () => "ffmpeg", ffprobePath: () => "ffprobe" };
const ffmpeg = createFfmpeg(paths);
const materials = createMaterials({ mediaDir: () => mediaDir, galleryFile: async () => "" });
const pictures = createPictures();
const folder = createMediaFolder(mediaDir);
const sight = createSight({ materials, ...paths });
const previews = createPreviews({
  ...folder,
  cacheDir: join(root, "cache"),
  cacheBytes: 1e6,
  pictures,
  ffmpeg,
});
const { exportTimeline } = createTimelineExporter({ folder, materials, ffmpeg, pictures, log() {} });

/**
 * The film source is given 0xC73B29, which is 199, 59, 41. The levels expected here lie 3 to 4
 * below that, within the difference of 6 that `otherThanRed` lets pass.
 */
const RED = [196, 56, 37];

/** A film of one colour as cameras and encoders write it: by one standard, whose name it bears or not. */
async function film(name: string, size: string, standard: string, told = "unknown", colour = "0xC73B29") {
  // At 5 frames a second, 0.4 seconds make two frames. The scale step turns RGB into YUV with the
  // matrix of `standard`, whatever the film says about itself afterwards.
  const look = `color=${colour}:s=${size}:r=5:d=0.4,scale=out_color_matrix=${standard},format=yuv420p`;
  // `setparams` changes only the labels of the frames and leaves their pixels alone, so a film can
  // be written by one standard and still call its colours unknown.
  const names = `setparams=colorspace=${told}:color_primaries=${told}:color_trc=${told}`;
  await ffmpeg.convert(["-f", "lavfi", "-i", look, "-vf", names, join(mediaDir, name)], { quick: true });
}

async function colourOf(picture: string | Buffer) {
  const { width, height } = await sharp(picture).metadata();
  // Beside the middle, where a sheet of two has its line.
  const spot = { left: width >> 2, top: height >> 1, width: 1, height: 1 };
  // Alpha is removed so that there are three levels, matched by index with those of `RED`. In a
  // picture of 1280x720 the pixel is the one at 320, 360.
  return [...(await sharp(picture).removeAlpha().extract(spot).raw().toBuffer())];
}
const bytesOf = (address: string) => Buffer.from(address.split(",")[1], "base64");

/** As a player shows a film. */
async function played({ filePath }: { filePath: string }) {
  // The filter comes from inspecting the result itself, so a film that a tool has relabelled or
  // resized is judged by what it now says and is.
  const { colours } = await ffmpeg.inspect(filePath);
  const how = ["-i", filePath, "-vf", colours.filter, "-frames:v", "1", `${filePath}.png`];
  await ffmpeg.convert(how, { quick: true });
  return colourOf(`${filePath}.png`);
}

/** What differs by more than rounding. */
const otherThanRed = (seen: Record<string, number[]>) =>
  Object.entries(seen).filter(([, colour]) => colour.some((level, at) => Math.abs(level - RED[at]) > 6));

// Both runs hold the same pixels and differ only in their labels, so a path that reads the matrix
// from the label alone would fail one of them.
test.each(["unknown", "bt709"])("a still looks like its film, whose colours are named %s", async (told) => {
  const name = `${told}.mp4`;
  await film(name, "1280x720", "bt709", told);
  const file = join(mediaDir, name);
  const preview = await previews(new Request(`kelvo-media://preview/${name}?width=1024`));
  const stills = join(root, told);
  // `watch` leaves its pictures in `stills`, and the first, `0.jpg`, is read below, so it must
  // have finished before the colours are gathered.
  await watch(ffmpeg, { ...(await ffmpeg.inspect(file)), file }, { seconds: 1, stills, onSecond() {} });
  const seen = {
    frame: await colourOf((await tools.extractFrame({ url: at(name) })).filePath),
    sheet: await colourOf((await tools.extractSecondFrames({ url: at(name) })).filePath),
    preview: await colourOf(Buffer.from(await preview.arrayBuffer())),
    "for a model": await colourOf(bytesOf((await sight.videoFrameDataUrls(file))[0])),
    study: await colourOf(join(stills, "0.jpg")),
  };
  expect(otherThanRed(seen)).toEqual([]);
});

test("a film keeps its look at another size, and beside others", async () => {
  // The large film is BT.709 and the small one BT.601, and neither says so. Cropping the first to
  // a short side of 240, or enlarging the second from 320x180 to 960x540, therefore gives a size
  // at which a reader that guesses by size could choose the wrong matrix.
  await film("large.mp4", "1280x720", "bt709");
  await film("small.mp4", "320x180", "bt601");
  // Here the label says BT.709 on a picture as small as the BT.601 one, so the label has to win
  // over the size.
  await film("named.mp4", "320x180", "bt709", "bt709");
  const [large, small] = [at("large.mp4"), at("small.mp4")];
  // The small film comes first and the large one last. The first frame of the joined film then
  // tests one, and its last frame the other.
  const joined = await tools.stitchClips({ clips: [{ url: small }, { url: large }] });
  const clip = { id: "a", kind: "video", src: at("named.mp4"), start: 0, in: 0, out: 0.4 };
  const seen = {
    smaller: await played(await tools.cropRatio({ url: large, ratioW: 1, ratioH: 1, shortSide: 240 })),
    larger: await played(await tools.upscale({ url: small, factor: 3 })),
    first: await played(joined),
    last: await colourOf((await tools.extractFrame({ url: joined.mediaUrl, lastFrame: true })).filePath),
    exported: await played(await exportTimeline({ tracks: [{ id: "v1", clips: [clip] }] })),
  };
  expect(otherThanRed(seen)).toEqual([]);
});

test("what a phone films in HDR is not pale in a film or still made of it", async () => {
  // `lutyuv` sets the 10-bit levels directly, so no RGB conversion by ffmpeg stands between these
  // numbers and the film.
  const look = "color=s=320x180:r=5:d=0.4,format=yuv420p10le,lutyuv=y=374:u=454:v=584";
  const names = "setparams=colorspace=bt2020nc:color_primaries=bt2020:color_trc=smpte2084";
  await ffmpeg.convert(["-f", "lavfi", "-i", look, "-vf", names, join(mediaDir, "phone.mp4")], {
    quick: true,
  });
  const url = at("phone.mp4");
  const clip = { id: "a", kind: "video", src: url, start: 0, in: 0, out: 0.4 };
  const seen = {
    frame: await colourOf((await tools.extractFrame({ url })).filePath),
    exported: await played(await exportTimeline({ tracks: [{ id: "v1", clips: [clip] }] })),
  };
  expect(otherThanRed(seen)).toEqual([]);
});

test("a photo, and a phone's film of full range, is no brighter in a film made of it", async () => {
  await film("usual.mp4", "1280x720", "bt709");
  const [usual, full] = [at("usual.mp4"), at("full.mp4")];
  // The scale step stretches the levels from 16–235 to 0–255, and `-color_range` records it. A
  // reader that took them for the narrow range would stretch them a second time.
  const wide = ["-vf", "scale=out_range=pc,format=yuvj420p", "-color_range", "pc"];
  await ffmpeg.convert(["-i", join(mediaDir, "usual.mp4"), ...wide, join(mediaDir, "full.mp4")], {
    quick: true,
  });
  const background = { r: RED[0], g: RED[1], b: RED[2] };
  const photo = sharp({ create: { width: 1280, height: 720, channels: 3, background } });
  await photo.jpeg({ quality: 100 }).toFile(join(mediaDir, "photo.jpg"));
  const exported = async (src: string, kind: string) => {
    const clip = { id: "a", kind, src, start: 0, in: 0, out: 0.4 };
    return played(await exportTimeline({ tracks: [{ id: "v1", clips: [clip] }] }));
  };
  const joined = await tools.stitchClips({ clips: [{ url: usual }, { url: full }] });
  const seen = {
    photo: await exported(at("photo.jpg"), "image"),
    film: await exported(full, "video"),
    redrawn: await played(await tools.colorAdjust({ url: full })),
    joined: await colourOf((await tools.extractFrame({ url: joined.mediaUrl, lastFrame: true })).filePath),
  };
  expect(otherThanRed(seen)).toEqual([]);
});

test("grey stays grey in stronger colours", async () => {
  await film("grey.mp4", "64x64", "bt601", "unknown", "gray");
  // Grey has no colour for saturation to strengthen, so the three channels must stay exactly
  // equal. No tolerance is given, because even one level of difference would be a tint.
  const [red, green, blue] = await played(await tools.colorAdjust({ url: at("grey.mp4"), saturation: 0.6 }));
  expect([green - red, green - blue]).toEqual([0, 0]);
});
