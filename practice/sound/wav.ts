/** Mono samples from -1 to 1 as 16-bit little-endian PCM. */
export function toPcm(samples: Float32Array): Buffer {
  const pcm = Buffer.alloc(samples.length * 2);
  for (let at = 0; at < samples.length; at += 1)
    pcm.writeInt16LE(Math.round(Math.max(-1, Math.min(1, samples[at])) * 32767), at * 2);
  return pcm;
}

export function toWav(samples: Float32Array, rate: number): Buffer {
  const pcm = toPcm(samples);
  const head = Buffer.alloc(44);
  head.write("RIFF", 0);
  // The size leaves out the first 8 bytes, so the 44-byte header counts as 36.
  head.writeUInt32LE(36 + pcm.length, 4);
  head.write("WAVEfmt ", 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(rate, 24);
  // Bytes per second: one channel of 2-byte samples, so a rate of 8000 gives 16000. The 2 below is
  // the size of one such frame.
  head.writeUInt32LE(rate * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write("data", 36);
  head.writeUInt32LE(pcm.length, 40);
  return Buffer.concat([head, pcm]);
}
