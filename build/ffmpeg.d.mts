/**
 * Without `build`, the archive named in ffmpeg.mjs is fetched.
 */
export function fetchFfmpeg(
  folder: string,
  build?: { url: string; sha256: string; silence?: number },
): Promise<void>;
