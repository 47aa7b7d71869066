/*
 * Makes two short films with ffmpeg, puts them on a canvas and asks in the chat for one joined
 * film and its first frame. The nodes and the new file are then examined, and the two sources must
 * still have the same bytes as before.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { mediaFile, openProject } from "./support/hands";
import { page, program } from "./support/signed-in";

/**
 * Runs a command line tool and gives back its output, or throws with the tool's own message. A
 * process ended by a signal has the status null and counts as failed too.
 */
const run = (name: string, ...args: string[]) => {
  const { status, stdout, stderr } = spawnSync(name, ["-v", "error", ...args], { encoding: "utf8" });
  if (status !== 0) throw new Error(stderr);
  return stdout.trim();
};

test("two films become one, and its first picture lies beside it", async () => {
  mkdirSync(join(program.userData, "media"), { recursive: true });
  const clips = ["red", "blue"].map((colour) => `kelvo-media://media/${colour}.mp4`);
  for (const src of clips) {
    // The colour is read from the address: red.mp4 gives red.
    const colour = src.match(/(\w+)\.mp4/)![1];
    const picture = ["-f", "lavfi", "-i", `color=${colour}:size=640x360:rate=24:duration=2`];
    // The pixel format follows the last input, so ffmpeg applies it to the film that is written
    // and not to the sound.
    const sound = ["-f", "lavfi", "-i", "sine=duration=2", "-pix_fmt", "yuv420p"];
    run("ffmpeg", ...picture, ...sound, mediaFile(program, src));
  }
  const before = clips.map((src) => readFileSync(mediaFile(program, src)));
  await openProject(page, "片子");
  await page.evaluate((clips) => {
    for (const [index, src] of clips.entries()) {
      window.canvasDemo!.addNode("video", { title: `第 ${index + 1} 段`, src, status: "ready" });
    }
  }, clips);

  await page.type("#chatInput", "把这两段视频拼成一段，并截出第一帧");
  await page.keyboard.press("Enter");
  await page.waitForSelector("#chatMessages .chat-result");

  const nodes = await page.evaluate(() =>
    window.canvasDemo!.getState().nodes.map(({ type, src, status }) => ({ type, src, status })),
  );
  // The order counts: the sources stay first, then come the film and its frame.
  expect(nodes).toEqual([
    ...clips.map((src) => ({ type: "video", src, status: "ready" })),
    { type: "video", src: expect.stringMatching(/^kelvo-media:.*\.mp4$/), status: "ready" },
    { type: "image", src: expect.stringMatching(/^kelvo-media:.*frame.*\.png$/), status: "ready" },
  ]);
  const film = mediaFile(program, nodes[2].src);
  const streams = ["-show_entries", "format=duration:stream=codec_type", "-of", "csv=p=0"];
  // One line for each stream and then the length: 2 and 2 seconds make exactly 4.
  expect(run("ffprobe", ...streams, film).split(/\s+/)).toEqual(["video", "audio", "4.000000"]);
  expect(clips.map((src) => readFileSync(mediaFile(program, src)))).toEqual(before);
});
