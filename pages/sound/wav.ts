import { readAsDataUrl } from "../store-media";

/** Decoded sound, as much of it as is read here. */
export type Samples = Pick<AudioBuffer, "sampleRate" | "getChannelData">;

/** The first channel as a WAV file: mono, 16 bits; `whole` makes whole numbers of its samples. */
export function encodeWav(sound: Samples, whole = Math.trunc): Uint8Array {
  const samples = sound.getChannelData(0);
  const bytes = new Uint8Array(44 + 2 * samples.length);
  const view = new DataView(bytes.buffer);
  const text = (at: number, letters: string) => bytes.set(new TextEncoder().encode(letters), at);
  text(0, "RIFF");
  view.setUint32(4, 36 + 2 * samples.length, true);
  text(8, "WAVEfmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, sound.sampleRate, true);
  view.setUint32(28, sound.sampleRate * 2, true);
  view.setUint16(32, 2, true);
  view.setUint16(34, 16, true);
  text(36, "data");
  view.setUint32(40, 2 * samples.length, true);
  samples.forEach((sample, index) => {
    const level = Math.max(-1, Math.min(1, sample));
    view.setInt16(44 + 2 * index, whole(level * (level < 0 ? 32768 : 32767)), true);
  });
  return bytes;
}

/** How loud each part of the sound gets, from 0 to 1. */
export function audioPeaks(sound: Samples, count = 96): number[] {
  const samples = sound.getChannelData(0);
  const block = Math.max(1, Math.floor(samples.length / count));
  return Array.from({ length: count }, (_, index) =>
    samples
      .subarray(index * block, (index + 1) * block)
      .reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0),
  );
}

export async function decodeTake(take: Blob): Promise<AudioBuffer> {
  if (typeof AudioContext === "undefined" || typeof OfflineAudioContext === "undefined") {
    throw new Error("当前环境不支持音频解码");
  }
  const decoder = new AudioContext();
  try {
    return await decoder.decodeAudioData(await take.arrayBuffer());
  } finally {
    void decoder.close();
  }
}

/** One channel at another rate, cut off after so many samples. */
export function mixDown(
  sound: AudioBuffer,
  rate: number,
  samples = Math.round(sound.duration * rate),
): Promise<AudioBuffer> {
  const mixer = new OfflineAudioContext(1, Math.max(1, samples), rate);
  const source = mixer.createBufferSource();
  source.buffer = sound;
  source.connect(mixer.destination);
  source.start();
  return mixer.startRendering();
}

const HIGHEST_RATE = 24_000;

/**
 * A compressed take as a WAV file that every speech service takes: mono, at most 24 kHz, so that half a minute stays
 * below two megabytes.
 */
export async function recordingToWav(take: Blob): Promise<{ file: Blob; dataUrl: string; peaks: number[] }> {
  const sound = await decodeTake(take);
  const mono = await mixDown(sound, Math.min(HIGHEST_RATE, sound.sampleRate || HIGHEST_RATE));
  const file = new Blob([encodeWav(mono) as BlobPart], { type: "audio/wav" });
  return { file, dataUrl: await readAsDataUrl(file), peaks: audioPeaks(mono) };
}
