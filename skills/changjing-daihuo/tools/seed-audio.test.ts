/*
 * Runs the built seed-audio program against a local test server and checks its output, exit code,
 * voice file and the requests the server saw. The table covers the service's answers and the
 * refusals that come before a request is sent. The last test covers a target that becomes unusable
 * while the request is under way.
 */
import { readFileSync } from "node:fs";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { runBuilt, testFolder, testServer } from "../../_shared/folder.fixture";

/**
 * The audio decodes to the three bytes "new", which is why the success row expects a rounded size
 * of 0 KB.
 */
const SOUND = JSON.stringify({ audio: btoa("new"), duration: 2.5 });

test.each<[string, number, string, RegExp, number, object?]>([
  [
    "--prompt 你好 --pitch -2 --out a.mp3",
    200,
    SOUND,
    /^OK {2}[\d.]+s {2}0 KB\n文件: a.mp3\n时长: 2.5\n其他字段: duration=2.5\n$/,
    1,
  ],
  ["--prompt 你好 --pitch -2 --out a.mp3", 401, "bad key-123", /^\[HTTP 401] bad \[key]/, 1],
  ["--prompt 你好 --pitch -2 --out a.mp3", 307, "", /^\[HTTP 307]/, 1],
  ["--prompt 你好 --pitch -2 --out a.mp3", 200, "<html>", /^非 JSON： <html>/, 1],
  ["--prompt 你好 --pitch -2 --out a.mp3", 200, '{ "audio": "" }', /^没有 audio 字段： {"audio":""}/, 1],
  ["--prompt 你好 --out gone/a.mp3", 200, SOUND, /^失败: /, 0],
  ["--out a.mp3 --prompt", 200, SOUND, /^缺少 --prompt/, 0],
  ["--prompt 你好", 200, SOUND, /SEED_AUDIO_KEY/, 0, { SEED_AUDIO_KEY: "" }],
  ["--prompt 你好", 200, SOUND, /https/, 0, { SEED_AUDIO_URL: "http://speech.example" }],
])("%s, answered %i %s", async (line, status, body, told, requests, change) => {
  const { root, write } = testFolder();
  const file = write("a.mp3", "old");
  const seen: unknown[] = [];
  const SEED_AUDIO_URL = await testServer(async (request, response) => {
    seen.push([request.url, request.headers["x-api-key"], JSON.parse(await text(request))]);
    // Following this location in the 307 row would add a second entry to seen, and the single
    // expected request would no longer match.
    response.writeHead(status, { location: "/elsewhere" }).end(body);
  });
  const env = { SEED_AUDIO_URL, SEED_AUDIO_KEY: "key-123", ...change };
  const { code, stdout, stderr } = await runBuilt("changjing-daihuo/tools/seed-audio.mjs", line.split(" "), {
    env,
    cwd: root,
  });
  expect(stdout + stderr).toMatch(told);
  // Output that starts with OK must come with exit code 0 and the new bytes; any other output
  // needs code 1 and the old file untouched.
  expect([code, readFileSync(file, "utf8")]).toEqual(stdout.startsWith("OK") ? [0, "new"] : [1, "old"]);
  // With zero requests the expected array is empty, and as array lengths must agree, the row also
  // proves that nothing was sent.
  expect(seen).toMatchObject(
    Array(requests).fill([
      "/api/v3/tts/create",
      "key-123",
      { text_prompt: "你好", audio_config: { pitch_rate: -2 } },
    ]),
  );
});

test("a voice that is paid for is kept when its file cannot be replaced any more", async () => {
  const { root, at, write } = testFolder();
  const SEED_AUDIO_URL = await testServer((_, response) => {
    // This puts a folder at the target path only after the program has checked it, so the
    // replacement itself fails.
    write("a.mp3/taken");
    response.end(SOUND);
  });
  const env = { SEED_AUDIO_URL, SEED_AUDIO_KEY: "key-123" };
  const args = ["--prompt", "你好", "--out", "a.mp3"];
  const { stdout } = await runBuilt("changjing-daihuo/tools/seed-audio.mjs", args, { env, cwd: root });
  expect(readFileSync(at(stdout.match(/文件: (.*)/)![1]), "utf8")).toBe("new");
});
