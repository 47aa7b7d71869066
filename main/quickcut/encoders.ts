/*
 * Finds an H.264 encoder that works on this machine. Hardware encoders are tried in the table's
 * order, each on six black frames whose output is discarded. An error or a timeout moves on to the
 * next, and libx264 is returned untested when none is left.
 */
import type { Ffmpeg } from "../media/ffmpeg";

const HARDWARE = {
  h264_nvenc: "-preset p5 -rc vbr -cq 21 -b:v 0",
  h264_qsv: "-global_quality 22",
  h264_amf: "-quality balanced -rc cqp -qp_i 22 -qp_p 22",
};
const PROBE_MS = 15_000;

const encoder = (name: string, options: string) => ({
  name,
  args: ["-c:v", name, ...options.split(" "), "-pix_fmt", "yuv420p"],
});

/** The first that can encode a few frames on this machine. */
export async function pickEncoder({ convert }: Pick<Ffmpeg, "convert">) {
  for (const [name, options] of Object.entries(HARDWARE)) {
    const candidate = encoder(name, options);
    const args = [
      "-f",
      "lavfi",
      "-i",
      "color=c=black:s=256x144:d=0.2:r=30",
      ...candidate.args,
      "-f",
      "null",
      "-",
    ];
    try {
      await convert(args, { quick: true, signal: AbortSignal.timeout(PROBE_MS) });
      return candidate;
    } catch {
      // Not here.
    }
  }
  return encoder("libx264", "-preset medium -crf 20");
}
