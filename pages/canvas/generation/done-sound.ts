import { steadyNow } from "../../../common/steady-time";

const DONE_SOUND_COOLDOWN_MS = 1500;
const VOLUME = 0.18;
const NOTE_SECONDS = 0.12;

/** The notes, in hertz, with which a finished picture or clip announces itself. */
const DONE_SOUNDS: Record<string, number[]> = {
  image: [659, 988],
  video: [523, 659, 988],
};

let lastDoneSoundAt = 0;
let audio: AudioContext | undefined;

/** Several results at once make one sound. A page that may not play stays silent. */
export function playGenerationDoneSound(kind: string) {
  const notes = DONE_SOUNDS[kind];
  if (!notes || steadyNow() - lastDoneSoundAt < DONE_SOUND_COOLDOWN_MS) return;
  lastDoneSoundAt = steadyNow();
  try {
    audio ??= new AudioContext();
    for (const [place, frequency] of notes.entries()) playNote(audio, frequency, place * NOTE_SECONDS);
  } catch {}
}

function playNote(context: AudioContext, frequency: number, delay: number) {
  const start = context.currentTime + delay;
  const end = start + NOTE_SECONDS * 4;
  const tone = new OscillatorNode(context, { frequency });
  const loudness = new GainNode(context, { gain: 0 });
  loudness.gain.setValueAtTime(0, start);
  loudness.gain.linearRampToValueAtTime(VOLUME, start + 0.01);
  loudness.gain.exponentialRampToValueAtTime(0.001, end);
  tone.connect(loudness).connect(context.destination);
  tone.start(start);
  tone.stop(end);
}
