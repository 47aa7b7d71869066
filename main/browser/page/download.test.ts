/*
 * Tests the media download with answers made up in memory and files written to a real temporary
 * folder. The helper builds just as much of a core as the download touches and hands it a fetch
 * that returns one response. The cases cover how a file is named, what is refused, when time runs
 * out, and what happens while another program holds the file.
 */
import { mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { refuseMoves, refuseRemovals } from "../../base/held.fixture";
import { createDownload } from "./download";

const mediaDir = mkdtempSync(join(tmpdir(), "kelvo-download-"));
afterAll(() => rmSync(mediaDir, { recursive: true }));

function download(body: BodyInit, type: string, kind?: string) {
  // Without cookies and without a tab, the download falls back to the active profile.
  const space = { cookies: async () => [], userAgent: async () => "" };
  const core = {
    sessions: { space: () => space },
    profiles: { active: () => ({ id: "default" }) },
    tabs: { find: () => undefined },
    places: { mediaDir },
  };
  const headers = { "content-type": type, "transfer-encoding": "chunked" };
  const fetch = async () => new Response(body, { headers });
  return createDownload(core as any, fetch)({ url: "https://a.example/medium", kind });
}

// Each row holds the body, the answered type, the wanted kind, the kept kind and the file name. In
// the last one the bytes outweigh both the type and the wish: a PNG sent as text/plain and wanted
// as a video is kept as an image.
test.each([
  ["\0\0\0\x1cftypavif....", "image/avif", "image", "image", /\.avif$/],
  ["<svg/>", "image/svg+xml", "image", "image", /\.svg$/],
  ["\0\0\0\x1cftypisom....", "application/octet-stream", "auto", "video", /\.mp4$/],
  ["\x89PNG........", "text/plain", "video", "image", /\.png$/],
])("%j as %s, wanted as %s, is kept as a %s", async (body, type, wanted, kind, name) => {
  // Latin-1 keeps "\x89" as one byte; UTF-8 would make two of it and spoil the PNG signature.
  const saved = await download(Buffer.from(body, "latin1"), type, wanted);
  expect(saved).toMatchObject({ kind, fileName: expect.stringMatching(name) });
});

test("a film that a virus scanner still reads is kept once it lets go", async () => {
  refuseMoves("win32", 9);
  expect(await download("\0\0\0\x1cftypisom....", "video/mp4")).toMatchObject({ kind: "video" });
});

test.each(["application/json; charset=utf-8", "application/vnd.apple.mpegurl", "text/html"])(
  "%s is no medium, and leaves no file",
  async (type) => {
    // Earlier tests leave their files in the shared folder, so it is compared with itself and not
    // with an empty one.
    const before = readdirSync(mediaDir);
    await expect(download('{"code":-403}', type, "video")).rejects.toThrow("下载到的不是图片或视频");
    expect(readdirSync(mediaDir)).toEqual(before);
  },
);

test("a film may take its time as long as it comes, and a site that goes silent may not", async () => {
  // `setImmediate` stays real, because `written` waits with it while the faked clock stands still.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const written = async (bytes: number) => {
    const size = () => readdirSync(mediaDir).map((name) => name.endsWith(".part") && sizeOf(name));
    while (!size().includes(bytes)) await new Promise(setImmediate);
  };
  const sizeOf = (name: string) => statSync(join(mediaDir, name)).size;
  let site!: ReadableStreamDefaultController;
  const body = () => new ReadableStream({ start: (controller) => void (site = controller) });
  try {
    const saving = download(body(), "video/mp4");
    // Three waits of 40 s make 120 s in all, well past the 45 s of allowed silence, yet no single
    // gap reaches it. Each piece has 15 bytes, hence 45 at the end.
    for (let pieces = 1; pieces <= 3; pieces += 1) {
      site.enqueue(Buffer.from("a piece of film"));
      // The clock may move only after the piece is on disk, or the silence would be counted from
      // too early.
      await written(15 * pieces);
      vi.advanceTimersByTime(40_000);
    }
    site.close();
    expect(await saving).toMatchObject({ kind: "video", bytes: 45 });

    const silent = download(body(), "video/mp4");
    // An empty part file shows that the download is under way before the clock jumps.
    await written(0);
    vi.advanceTimersByTime(45_000);
    await expect(silent).rejects.toThrow("素材下载超时");
  } finally {
    vi.useRealTimers();
  }
});

test("why a download is refused is told, also while a virus scanner still reads it", async () => {
  // The part file cannot be removed here, and the error must still be the one about the empty
  // body.
  refuseRemovals();
  await expect(download("", "image/png")).rejects.toThrow("下载到的素材内容为空");
});
