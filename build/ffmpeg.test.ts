/*
 * Runs fetchFfmpeg against a small web server on this computer, which serves a homemade archive
 * and one address that falls silent.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { fetchFfmpeg } from "./ffmpeg.mjs";
import { zip } from "./zip.mjs";

test("ffmpeg is unpacked only from the very archive that is meant, and fetched once", async () => {
  // Each file holds its own name as content, so the check below can tell which entry landed where;
  // `ffplay.exe` and the page in `doc/` must stay behind.
  const names = ["bin/ffmpeg.exe", "bin/ffplay.exe", "bin/ffprobe.exe", "doc/ffmpeg.html", "LICENSE"];
  const archive = zip(names.map((name) => [`ffmpeg-essentials/${name}`, name]));
  const sha256 = createHash("sha256").update(archive).digest("hex");
  let fetched = 0;
  const site = createServer((request, response) => {
    // Sends two bytes and never ends, so only the timer for silence can finish this download. It
    // is not counted.
    if (request.url === "/silent") return void response.write("PK");
    fetched += 1;
    response.end(archive);
  });
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  const home = mkdtempSync(join(tmpdir(), "kelvo-ffmpeg-"));
  onTestFinished(() => {
    site.closeAllConnections();
    site.close();
    rmSync(home, { recursive: true });
  });
  const folder = join(home, "vendor/ffmpeg");
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;

  await expect(fetchFfmpeg(folder, { url, sha256: "0".repeat(64) })).rejects.toThrow("digest");
  const silent = { url: `${url}silent`, sha256, silence: 100 };
  await expect(fetchFfmpeg(folder, silent)).rejects.toThrow("no answer");
  // The folder is made only after the digest has matched, so neither failure leaves one.
  expect(existsSync(folder)).toBe(false);
  for (let start = 0; start < 2; start += 1) await fetchFfmpeg(folder, { url, sha256 });
  expect(readdirSync(folder).sort()).toEqual(["LICENSE", "ffmpeg.exe", "ffprobe.exe"]);
  expect(readFileSync(join(folder, "ffprobe.exe"), "utf8")).toBe("bin/ffprobe.exe");
  // One for the wrong digest and one for the first start; the second start finds both programs.
  expect(fetched).toBe(2);
});
