/*
 * Checks the WAV bytes and the peaks on short arrays that stand in for decoded sound, so no audio
 * decoder is needed.
 */
import { expect, test } from "vitest";
import { audioPeaks, encodeWav } from "./wav";

const sound = (samples: number[], sampleRate = 16_000) => ({
  sampleRate,
  getChannelData: () => Float32Array.from(samples),
});

test("a WAV file of one channel, its samples cut towards zero", () => {
  const file = Buffer.from(encodeWav(sound([-1, 1, 0.001, -0.001, 3])));
  expect(file.toString("hex", 0, 44)).toBe(
    `${Buffer.from("RIFF").toString("hex")}2e000000${Buffer.from("WAVEfmt ").toString("hex")}10000000` +
      `01000100803e0000007d000002001000${Buffer.from("data").toString("hex")}0a000000`,
  );
  // 0.001 * 32767 is 32.767 and becomes 32; 3 is clamped to 1 first.
  expect([44, 46, 48, 50, 52].map((at) => file.readInt16LE(at))).toEqual([-32768, 32767, 32, -32, 32767]);
});

test("peaks of each part; what lies past the end is silent", () => {
  // Five samples in two parts make blocks of two, so the fifth is left out.
  expect(audioPeaks(sound([0.25, -0.5, 0, 0.125, 1]), 2)).toEqual([0.5, 0.125]);
  expect(audioPeaks(sound([0.5]), 3)).toEqual([0.5, 0, 0]);
});
