// The ffmpeg that ships with the program on Windows, where nothing else brings one.
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { unzipSync } from "fflate";

const BUILD = {
  url: "https://github.com/GyanD/codexffmpeg/releases/download/8.1.1/ffmpeg-8.1.1-essentials_build.zip",
  sha256: "6f58ce889f59c311410f7d2b18895b33c03456463486f3b1ebc93d97a0f54541",
};
const WANTED = /(?:^|\/)(?:bin\/ff(?:mpeg|probe)\.exe|LICENSE)$/;

/** Virus scanners open every new program, and Windows moves nothing that is open. */
async function move(from, to) {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return renameSync(from, to);
    } catch (refusal) {
      if (process.platform !== "win32" || attempt === 30) throw refusal;
      await sleep(attempt * 20);
    }
  }
}

/** A start must not hang on a network that answers no more. */
async function download(url, silence) {
  const given = new AbortController();
  const patience = setTimeout(() => given.abort(new Error("no answer")), silence);
  try {
    const response = await fetch(url, { signal: given.signal });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const chunks = [];
    for await (const chunk of response.body) {
      patience.refresh();
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  } finally {
    clearTimeout(patience);
  }
}

/** Fills the folder unless both programs lie there; fails with the reason. */
export async function fetchFfmpeg(folder, { url, sha256, silence = 10_000 } = BUILD) {
  if (["ffmpeg.exe", "ffprobe.exe"].every((name) => existsSync(join(folder, name)))) return;
  console.log("[kelvo] fetching ffmpeg");
  const archive = await download(url, silence);
  if (createHash("sha256").update(archive).digest("hex") !== sha256) throw new Error("a wrong digest");
  mkdirSync(folder, { recursive: true });
  for (const [name, bytes] of Object.entries(
    unzipSync(archive, { filter: ({ name }) => WANTED.test(name) }),
  )) {
    const file = join(folder, basename(name));
    writeFileSync(`${file}.part`, bytes);
    await move(`${file}.part`, file);
  }
}
