/*
 * Measures a long film at both ends: stitching its clips into one file, beside a plain ffmpeg
 * join, and dragging its first node on the canvas, beside the same nodes without their long-film
 * data. Both parts share one program and page and run in turn, so neither disturbs the other's
 * timing.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { mediaFile, openProject } from "../support/hands";
import { ffmpeg } from "../support/recreation";
import { type Program, startProgram } from "../support/rig";
import { drag, frameTime } from "./canvas";
import { type Row, timed } from "./rows";

async function stitching(program: Program, page: Page): Promise<Row> {
  const file = (name: string) => mediaFile(program, name);
  mkdirSync(join(program.userData, "media"), { recursive: true });
  // Eight seconds, the same as `span` in the request below; the two have to change together.
  // Twelve clips make 96 seconds, far more than the 20 of music.
  const picture = ["-f", "lavfi", "-i", "testsrc2=size=854x480:rate=24:duration=8"];
  ffmpeg(
    ...picture,
    "-f",
    "lavfi",
    "-i",
    "sine=duration=8",
    "-preset",
    "ultrafast",
    "-pix_fmt",
    "yuv420p",
    file("clip.mp4"),
  );
  ffmpeg("-f", "lavfi", "-i", "sine=frequency=900:duration=20", file("music.wav"));
  // ffmpeg looks for a relative name beside the list itself, so list and clip have to share a
  // folder.
  writeFileSync(file("list.txt"), "file clip.mp4\n".repeat(12));
  const request = {
    clips: Array(12).fill({ url: "kelvo-media://media/clip.mp4", span: 8 }),
    keepClipAudio: true,
    normalizeAudio: true,
    audioCrossfadeMs: 25,
    avoidFreezePad: true,
    bgmUrl: "kelvo-media://media/music.wav",
  };
  const value = await timed(async () => {
    const answer = await page.evaluate((request) => window.kelvoDesktop!.videoTools.stitch(request), request);
    if (!answer.ok) throw new Error(answer.error.message);
  });
  // Joins and encodes the same twelve clips, without the music or the evening of the sound.
  const beside = await timed(() =>
    ffmpeg("-f", "concat", "-i", file("list.txt"), "-preset", "veryfast", "-crf", "20", file("bare.mp4")),
  );
  return { name: "long film: 12 clips stitched, sound evened, with music", value, beside, unit: "ms" };
}

/** The same nodes twice: as a long film, and as a project whose group is a plain one. */
async function dragging(page: Page): Promise<Row> {
  await openProject(page, "长片");
  const source = await page.evaluate(async () => {
    const canvas = window.canvasDemo!;
    const { id } = canvas.addNode("video", { prompt: "风" })!;
    await canvas.longfilm.build(id, 400, "anchor", Array(40).fill({ prompt: "风" }));
    const { nodes, edges } = canvas.getState();
    // Drops `longform` from each node and keeps the rest, ids included, so the edges still fit and
    // the returned id finds the same node in both projects.
    const doc = { nodes: nodes.map(({ longform, ...plain }) => plain), edges, counter: nodes.length };
    await window.kelvoDesktop!.projects.save({ projectName: "编组", doc });
    return id;
  });
  async function dragIn(project: string) {
    await openProject(page, project);
    // A project can be open before its nodes are there, and a drag among a few would look fast.
    // `fit` then brings the node into view, so that it has a box to take hold of.
    await page.waitForFunction(() => window.canvasDemo!.getState().nodes.length > 80);
    await page.evaluate(() => window.canvasDemo!.fit());
    const { x, y, width, height } = (await (await page.waitForSelector(
      `[data-node-id="${source}"]`,
    ))!.boundingBox())!;
    return frameTime(page, () => drag(page, { x: x + width / 2, y: y + height / 2 }));
  }
  // The first drag also pays for what the page has yet to compile and save.
  await dragIn("长片");
  // The plain project goes first, so each of the two drags follows the opening of a project other
  // than the one before.
  const [beside, value] = [await dragIn("编组"), await dragIn("长片")];
  return { name: "long film: frame while dragging beside 40 segments (95th)", value, beside, unit: "ms" };
}

export async function measureLongFilm(): Promise<Row[]> {
  const program = await startProgram();
  try {
    const page = await program.page();
    return [await stitching(program, page), await dragging(page)];
  } finally {
    await program.dispose();
  }
}
