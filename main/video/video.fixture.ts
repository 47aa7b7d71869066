/*
 * Sets up the film tools for tests in a new temporary directory, with the real ffmpeg and ffprobe
 * found by name, and hands back what a test needs to reach them. Functions in faults replace those
 * of ffmpeg, as they are spread last.
 */
import { mkdirSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { vi } from "vitest";
import { createMediaFolder } from "../gateway/media-folder";
import { createFfmpeg, type Ffmpeg } from "../media/ffmpeg";
import { createMaterials } from "../media/material";
import { createVideoTools } from ".";

/** The film tools over a media folder of their own; nothing is transcribed but what a test says. */
export function filmTools(faults: Partial<Ffmpeg> = {}) {
  // Lies wherever tmpdir points at the moment of the call, and is left for the caller to remove.
  const root = mkdtempSync(join(tmpdir(), "kelvo-video-"));
  const mediaDir = join(root, "media");
  mkdirSync(mediaDir);
  const transcribeAudio = vi.fn();
  const tools = createVideoTools({
    folder: createMediaFolder(mediaDir),
    materials: createMaterials({ mediaDir: () => mediaDir, galleryFile: async () => "" }),
    ffmpeg: { ...createFfmpeg({ ffmpegPath: () => "ffmpeg", ffprobePath: () => "ffprobe" }), ...faults },
    transcribeAudio,
  });
  return { root, mediaDir, tools, transcribeAudio, at: (name: string) => `kelvo-media://media/${name}` };
}
