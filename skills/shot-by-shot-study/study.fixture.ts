/*
 * Makes a ten-second study of three shots for tests. Cuts at 4 s and 7 s go through buildSeed,
 * which takes each shot's motion from TRACK; NOTES are laid over the result by position, and the
 * caller's changes come last, so they win over both.
 */
import { buildSeed } from "./study/cuts";
import type { MotionTrack, ShotRecord, ShotsDoc } from "./study/document";

/** Still, moving from 4 s, still from 7 s; a spike at the first cut. */
export const TRACK: MotionTrack = {
  hz: 5,
  values: Array.from({ length: 50 }, (_, at) =>
    at === 20 || at === 21 ? 200 : at > 20 && at < 35 ? 20 : 0.5,
  ),
};

/**
 * Merged by index, not by id, so their order must be that of the shots. S03 names no subjects
 * because its category is "empty".
 */
export const NOTES: Partial<ShotRecord>[] = [
  {
    id: "S01",
    size: "wide",
    category: "establishing",
    camera: "static",
    subjects: ["P1"],
    frame: "一排竖直的彩色条纹铺满画面，下方是黑白色块",
  },
  {
    id: "S02",
    size: "close",
    category: "dialogue",
    camera: "pan-right",
    subjects: ["P1"],
    frame: "格子向左滑过 <script>window.ran=1</script> $& __LAYOUT__",
    audio: "往右看|快",
  },
  {
    id: "S03",
    size: "medium",
    category: "empty",
    camera: "static",
    frame: "深蓝色的空画面，没有任何东西在动",
  },
];
export const CAST = [{ id: "P1", name: "老周" }];

/** Three annotated shots that pass every gate, with changes by shot. */
export function threeShots(...changes: object[]): ShotsDoc {
  const meta = {
    durationSeconds: 10,
    fps: 25,
    width: 1920,
    height: 1080,
    aspect: "16:9",
    codec: "h264",
    hasAudio: true,
  };
  const doc = buildSeed(meta, [4, 7], TRACK, { source: "t.mp4" });
  return {
    ...doc,
    cast: CAST,
    shots: doc.shots.map((shot, at) => ({ ...shot, ...NOTES[at], ...changes[at] })),
  };
}
