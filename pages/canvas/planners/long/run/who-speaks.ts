import { WHO_SPEAKS, whoSpeaksIn } from "../../../../../common/planning/long/speaker-question";
import { steadyNow } from "../../../../../common/steady-time";
import type { Canvas } from "../../../core/canvas";
import { type LongNode, type LongWork, longformShots } from "../group";
import { answerTo } from "./asking";
import { talkIn } from "./speakers";
import { speaksWithVoices } from "./voice-wiring";

/** An agent's order reads its card several times: what nobody has answered rests so long. */
const REST_MS = 60_000;
const unanswered = new Map<string, number>();

/** Asks which names in a film that is made clip by clip mean the same person; nothing where nobody need be asked. */
export function whoSpeaks(canvas: Canvas, film: LongNode, work: LongWork, due: (shot: LongNode) => boolean) {
  const isDue = longformShots(canvas, film).some((shot) => due(shot) && speaksWithVoices(canvas, film, shot));
  const talk = isDue ? talkIn(canvas, film) : undefined;
  const question = talk && whoSpeaksIn(talk);
  if (!question || steadyNow() - (unanswered.get(question.message) ?? -REST_MS) < REST_MS) return undefined;
  return async () => {
    const called = question.read(await answerTo(canvas, WHO_SPEAKS, question.message));
    if (!called) unanswered.set(question.message, steadyNow());
    else await work.land((group) => void (group.longform.called = { ...group.longform.called, ...called }));
  };
}
