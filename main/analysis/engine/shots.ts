/*
 * Divides a watched film into shots that follow each other without gaps and measures each one.
 * Every boundary opens a shot that lasts until the next, or until the end of what was watched. The
 * steps inside it give the tracks first and then the camera, which needs to know whether there are
 * any.
 */
import type { CameraTelemetry } from "../../../common/records/decomposition";
import type { Film } from "../../media/ffmpeg";
import { rounded } from "../words";
import { cameraOf, mean } from "./camera";
import { boundariesOf } from "./cuts";
import { type Track, tracksOf } from "./tracks";
import type { Step, Watched } from "./watch";

export interface Shot {
  index: number;
  id: string;
  start: number;
  end: number;
  duration: number;
  enters: string;
  camera: CameraTelemetry;
  tracks: Track[];
  steps: Step[];
  brightness: number;
}

/** The times of cuts are rounded. */
const MARGIN = 0.011;

export function shotsOf(watched: Watched, film: Film): Shot[] {
  // The film's start is put in front, so a film without cuts is still one shot.
  const bounds = [{ time: 0, kind: "start" }, ...boundariesOf(watched)];
  const side = Math.max(watched.size.width, watched.size.height);
  const sourceSide = Math.max(film.width, film.height);
  return bounds.map(({ time, kind }, at) => {
    const [start, end] = [rounded(time, 2), rounded(bounds[at + 1]?.time ?? watched.seconds, 2)];
    // A step across a cut has measured nothing.
    const steps = watched.steps.filter((step) => step.start >= start - MARGIN && step.end < end - MARGIN);
    // A frame exactly at a cut belongs to the later shot.
    const frames = watched.frames.filter((frame) => frame.time >= start && frame.time < end);
    const tracks = tracksOf(steps);
    return {
      index: at + 1,
      id: `shot_${String(at + 1).padStart(3, "0")}`,
      start,
      end,
      duration: rounded(end - start, 2),
      enters: kind,
      tracks,
      steps,
      camera: cameraOf(steps, { side, sourceSide, hasTracks: tracks.length > 0 }),
      brightness: mean(frames.map(({ brightness }) => brightness)),
    };
  });
}
