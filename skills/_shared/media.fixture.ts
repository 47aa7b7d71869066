import { launch, type Page } from "puppeteer-core";
import { onTestFinished } from "vitest";
import { outputOf, runProcess } from "./process";
import { findBrowser, startFlags } from "./programs";

/** A tiny file from one of ffmpeg's own sources. */
export const makeMedia = (file: string, source: string, ...args: string[]) =>
  outputOf("ffmpeg", ["-y", "-v", "error", "-f", "lavfi", "-i", source, ...args, file]);

export async function factsOf(file: string) {
  const { streams, format } = JSON.parse(
    await outputOf("ffprobe", ["-v", "error", "-show_streams", "-show_format", "-of", "json", file]),
  );
  const hasSound = streams.some((stream: any) => stream.codec_type === "audio");
  return {
    size: `${streams[0].width}x${streams[0].height}`,
    seconds: Math.round(format.duration * 10) / 10,
    hasSound,
  };
}

/** The mean level of a stretch, in dB. */
export async function levelOf(file: string, from: number, to: number): Promise<number> {
  const { stderr } = await runProcess("ffmpeg", [
    "-i",
    file,
    "-af",
    `atrim=${from}:${to},volumedetect`,
    "-f",
    "null",
    "-",
  ]);
  return Number(stderr.match(/mean_volume: (\S+)/)?.[1]);
}

/** One pixel of a film, each of red, green and blue as 0 or 1. */
export async function colourAt(file: string, t: number, x: number, y: number): Promise<string> {
  const crop = `format=rgb24,crop=1:1:${x}:${y}`;
  const { bytes } = await runProcess("ffmpeg", [
    "-ss",
    String(t),
    "-i",
    file,
    "-vf",
    crop,
    "-frames:v",
    "1",
    "-f",
    "rawvideo",
    "-",
  ]);
  return [...bytes].map((value) => Math.round(value / 255)).join("");
}

/** A page in a browser of its own, with the errors that it raises. */
export async function testPage(...flags: string[]): Promise<{ page: Page; errors: string[] }> {
  const browser = await launch({
    executablePath: findBrowser(),
    args: [...startFlags(), ...flags],
    pipe: true,
  });
  onTestFinished(() => browser.close());
  const [page] = await browser.pages();
  const errors: string[] = [];
  page.on("pageerror", (error) => errors.push(String(error)));
  return { page, errors };
}
