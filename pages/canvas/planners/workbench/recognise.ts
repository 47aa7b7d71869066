import { evenlyChosen, type Recognition } from "../../../../common/planning/replicate/recognition";
import { dataOf } from "../../../answer";
import type { Canvas } from "../../core/canvas";
import { videoToolsOf } from "../plan/source";

export interface Recognised extends Recognition {
  note: string;
  /** False when no model answered, and the cast is only numbered. */
  isReal: boolean;
}

/** Has a model say who and what is in a film; it sees an even choice of the shots. Paid. */
export async function recogniseCast(
  canvas: Canvas,
  all: (Recognition["shots"][number] & { text: string })[],
  transcript: string,
  once?: string,
): Promise<Recognised> {
  const shots = evenlyChosen(all);
  const request = {
    frames: shots.map(({ frameSrc }) => ({ mediaUrl: frameSrc })),
    shots: shots.map(({ start, end, text }, at) => ({ shot: at + 1, start, end, text })),
    transcript,
    once,
  };
  const { cast, note, model } = await dataOf(videoToolsOf(canvas).describe(request), "识别没有返回有效结果");
  return { cast, shots, note, isReal: Boolean(model) };
}
