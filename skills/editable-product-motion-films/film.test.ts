/*
 * Tests the film tools from end to end, mostly by running the built scripts in temporary folders
 * and checking exit codes, output and files. The first test follows one small film from preview
 * through archive to rendered video and compares pixels and sound levels. Others cover the sample
 * film, the life of a studio process, the packing of single pages, the reading of size and title,
 * and the search for tools. The steps within a test build on each other, so their order matters.
 */
import { copyFileSync, cpSync, existsSync, readFileSync, readlinkSync, renameSync } from "node:fs";
import { get } from "node:http";
import { delimiter } from "node:path";
import { pathToFileURL } from "node:url";
import { unzipSync } from "fflate";
import { expect, onTestFinished, test } from "vitest";
import { runBuilt, testFolder } from "../_shared/folder.fixture";
import { colourAt, factsOf, levelOf, makeMedia, testPage } from "../_shared/media.fixture";
import { thisMachine } from "../_shared/programs";
import { inlineFilm } from "./preview/inline";
import { findTool, pathWithTools } from "./tools/search";
import { findChrome } from "./vendor/palvex-motion/cli/lib/chrome";
import { headingOf } from "./vendor/palvex-motion/cli/lib/composition";

const run = (script: string, args: string[], cwd: string, env = {}) =>
  runBuilt(`editable-product-motion-films/scripts/${script}.mjs`, args, { cwd, env });

/** A red box crosses in 2 s, a blue one follows by script; footage (green, then white) and a tone begin at 1 s. */
async function movingFilm() {
  const folder = testFolder();
  // The comment holds a false "<head>" before the real one, and the title an entity that has to
  // come out as "A & B".
  folder.write(
    "film/index.html",
    `<!doctype html><!-- <head> --><html><head><title>A &amp; B</title><link rel="stylesheet" href="assets/a.css">
    <script defer src="film.js"></script></head><body><main data-width="200" data-height="120" data-duration="2">
    <i id="red"></i><i id="blue"></i><video data-start="1" src="assets/clip.webm"></video>
    <audio data-start="1" data-volume="0.5" src="assets/tone.wav"></audio></main></body></html>`,
  );
  // The sheet gives main 90 by 300 pixels, against the 200 by 120 of its attributes, so the test
  // can tell which one wins. Red moves 160px in 2 s, that is 80px each second.
  folder.write(
    "film/assets/a.css",
    `body { margin: 0; background: #000 } main { width: 90px; height: 300px } i, video { position: absolute; width: 40px; height: 40px } video { top: 80px }
    #red { background: red; animation: cross 2s linear } #blue { top: 40px; background: blue } @keyframes cross { to { translate: 160px } }`,
  );
  // The text holds "$&", which String.replace would expand, and "</script>", which would end an
  // inlined script early. The address of words.json is put together at run time and stands whole
  // only in the comment.
  folder.write(
    "film/film.js",
    `const blue = document.getElementById("blue"); blue.animate({ translate: ["160px", "0px"] }, 2000);
    window.text = "$& </script> <!--"; window.omDraw = (t) => { blue.dataset.t = t };
    fetch(["assets", "words", "json"].join("/").replace("/json", ".json") /* assets/words.json */).then((reply) => reply.json()).then((words) => { window.words = words });`,
  );
  folder.write("film/assets/words.json", ["你好"]);
  await makeMedia(folder.at("film/assets/tone.wav"), "sine=d=0.5");
  // Four frames of one second: lime for the first half, white from 0.5 on. As the film starts it
  // at 1 s, white appears at 1.5 s.
  await makeMedia(
    folder.at("film/assets/clip.webm"),
    "color=lime:40x40:r=4:d=1,drawbox=c=white:t=fill:enable='gte(t,0.5)'",
  );
  return folder;
}

test("the preview plays alone and requests nothing, and its archive renders with everything in its place", async () => {
  const { root, at, write } = await movingFilm();
  // None of these may reach the archive. Its six files are the page, the script, the sheet, the
  // words, the tone and the clip.
  for (const name of ["hero-2.5s.png", "tmp/a.txt", "old.zip", ".kelvo-backup/index.html", "out/a.txt"])
    write(`film/${name}`);
  const packed = await run("bundle-preview", ["--no-autoplay", "film", "--zip", "source.zip"], root);
  expect(JSON.parse(packed.stdout)).toMatchObject({
    width: 200,
    height: 120,
    missing: [],
    runtimeFiles: 1,
    zip: { files: 6 },
  });

  // The preview is opened in a folder without its assets, so whatever was not packed into it shows
  // up as a request or an error.
  const alone = testFolder();
  copyFileSync(at("film/out/preview.html"), alone.at("preview.html"));
  const { page, errors } = await testPage();
  const requests: string[] = [];
  page.on("request", (request) => !request.url().startsWith("data:") && requests.push(request.url()));
  await page.goto(pathToFileURL(alone.at("preview.html")).href);
  // The words arrive by a fetch, so the film being ready is not enough.
  await page.waitForFunction("window.__previewReady && film.contentWindow.words");
  await page.evaluate("__preview.seek(1.5)");
  const seen =
    "[document.title, time.textContent, frames[0].red.getBoundingClientRect().x, frames[0].eval('[blue.dataset.t, text, ...words]')]";
  // Red stands at 1.5 × 80 = 120px. The text and the words show that script and data came through
  // packing unchanged.
  expect(await page.evaluate(seen)).toEqual([
    "A & B",
    "0:01.5 / 0:02.0",
    120,
    ["1.5", "$& </script> <!--", "你好"],
  ]);
  // As large as it says, whatever its style sheet says.
  const main = (await page.frames()[1].$("main"))!;
  expect(await main.boundingBox()).toMatchObject({ width: 200, height: 120 });
  await page.keyboard.press("Space");
  // The clock stood at 1.5, so a smaller time above zero shows that playing began again from the
  // start.
  await page.waitForFunction("__preview.time > 0 && __preview.time < 1.5");
  // The one request is the preview page itself.
  expect([errors, requests.length]).toEqual([[], 1]);

  for (const [name, data] of Object.entries(unzipSync(readFileSync(at("source.zip")))))
    alone.write(name, Buffer.from(data));
  expect(await run("om", ["render", "film", "--fps", "4"], alone.root)).toMatchObject({ code: 0 });
  const film = alone.at("film/out/film.mp4");
  expect(await factsOf(film)).toEqual({ size: "200x120", seconds: 2, hasSound: true });
  // Each entry is a time, an x and a y. At 0.5 s red covers x 40 to 80 and blue 120 to 160; at 1.5
  // s red covers 120 to 160. The last three points watch the clip's place before its start, at its
  // start and halfway through.
  const pixels = [
    [0.5, 60, 20],
    [0.5, 20, 20],
    [1.5, 140, 20],
    [0.5, 140, 60],
    [0.5, 20, 100],
    [1, 20, 100],
    [1.5, 20, 100],
  ];
  expect(await Promise.all(pixels.map(([t, x, y]) => colourAt(film, t, x, y)))).toEqual([
    "100",
    "000",
    "100",
    "001",
    "000",
    "010",
    "111",
  ]);
  // The tone sounds from 1 to 1.5 s, so the first window must be silent and the second lies well
  // inside it.
  expect(await levelOf(film, 0, 0.9)).toBeLessThan(-70);
  expect(await levelOf(film, 1.1, 1.4)).toBeGreaterThan(-32);
  expect((await run("om", ["qa", "film"], alone.root)).code).toBe(0);

  const source = readFileSync(alone.at("film/index.html"), "utf8");
  // The page now claims 3 s while the rendered video still has 2, which the check must report.
  alone.write("film/index.html", source.replace('data-duration="2"', 'data-duration="3"'));
  expect((await run("om", ["qa", "film"], alone.root)).code).toBe(1);
  // Starts from the unchanged source again, so the missing script is the only fault.
  alone.write("film/index.html", source.replace("film.js", "gone.js"));
  expect(await run("om", ["render", "film"], alone.root)).toMatchObject({
    code: 1,
    stderr: "the film did not start: cannot load gone.js\n",
  });
  // The failed render left the earlier video in place.
  expect(await factsOf(film)).toMatchObject({ seconds: 2 });
});

test("the sample is drawn also when the scene with its counter was replaced", async () => {
  const { root, at, write } = testFolder();
  await run("new-film", ["film"], root);
  const page = readFileSync(at("film/index.html"), "utf8");
  const own = page.replace(/(<section class="split".*?>).*?(?=<\/section>)/s, "$1<h2>新品豆浆</h2>");
  // Proves that the pattern matched; otherwise the untouched sample would be drawn and the test
  // would show nothing.
  expect(own).not.toContain("minutes");
  write("film/index.html", own);
  expect(await run("om", ["still", "film", "--at", "5"], root)).toMatchObject({ code: 0 });
});

test("a studio is started once, serves its film alone, and is stopped only by its own film", async () => {
  const { root, at, write } = testFolder();
  expect((await run("new-film", ["film"], root)).code).toBe(0);
  expect((await run("new-film", ["film"], root)).stderr).toContain("holds a project already");
  // Lies beside the film's folder, as the target for the path that tries to climb out of it.
  write("secret.json", "{}");
  const open = async (...args: string[]) => JSON.parse((await run("open-project", args, root)).stdout);
  const first = await open("film");
  const isUp = () =>
    fetch(first.url).then(
      (reply) => reply.ok,
      () => false,
    );
  // Ends the process if an expectation fails midway, but only while it still answers, since its
  // pid may no longer be its own afterwards.
  onTestFinished(async () => void ((await isUp()) && process.kill(first.pid)));
  expect(first).toMatchObject({ root: at("film"), reused: false, verified: true });
  // The same url and pid come back, so no second process was started.
  expect(await open("film")).toEqual({ ...first, reused: true });

  const status = (path: string, headers = {}) =>
    new Promise((resolve) =>
      get(first.url + path, { headers }, (reply) => resolve(reply.resume().statusCode)),
    );
  const answers = [
    status("film/assets/film.js"),
    status("film/.om/studio.json"),
    status("film/..%2fsecret.json"),
    status("", { host: "example.com" }),
  ];
  expect(await Promise.all(answers)).toEqual([200, 404, 404, 403]);

  // Stopping the copy must succeed without touching the original's studio, which is checked
  // further down.
  cpSync(at("film"), at("copy"), { recursive: true });
  expect(await open("copy", "--stop")).toEqual({ stopped: true, root: at("copy") });
  // The pid is that of the test run itself. A stop that trusted the pid alone would kill the
  // tests.
  const leftover = { url: "http://127.0.0.1:1/", pid: process.pid };
  write("copy/.om/studio.json", JSON.stringify(leftover));
  expect([await open("copy", "--stop"), existsSync(at("copy/.om/studio.json"))]).toEqual([
    { stopped: true, root: at("copy") },
    false,
  ]);
  // A record that cannot be parsed gives no grounds for saying that the studio was stopped.
  write("copy/.om/studio.json", "{");
  expect(await open("copy", "--stop")).toMatchObject({ stopped: false });
  expect(await isUp()).toBe(true);

  // A suspended process still exists but cannot answer, so the stop must not claim success.
  process.kill(first.pid, "SIGSTOP");
  expect(await open("film", "--stop")).toMatchObject({ stopped: false });
  process.kill(first.pid, "SIGCONT");
  // Unlike the copy, the renamed folder is still the studio's own film, so stopping it from there
  // must work.
  renameSync(at("film"), at("renamed"));
  expect(await open("renamed", "--stop")).toMatchObject({ stopped: true });
  // Polled because the process may take a moment to go down.
  await expect.poll(isUp).toBe(false);
  expect(existsSync(at("renamed/.om/studio.json"))).toBe(false);
  expect(await run("open-project", [], root)).toMatchObject({
    code: 1,
    stderr: `no index.html in ${root}\n`,
  });
});

// Each row holds a name, the page, a text the packed page must contain and the files reported
// missing. Of the guessed names, "font.woff2" stays as it was without a report, while the path
// with a folder is reported.
test.each<[string, string, string, string[]]>([
  ["a missing script", '<script src="film.js"></script>', 'src="film.js"', ["film.js"]],
  ["a remote script", '<script src="https://a.example/a.js"></script>', "https://a.example/a.js", []],
  ["guessed names", `<script>["font.woff2", "img/gone.png"]</script>`, '"font.woff2"', ["img/gone.png"]],
  [
    "a sheet's own folder",
    "<link href='css/a.css?v=2' rel='stylesheet'>",
    'url("data:image/png;base64,QQ==")',
    ["css/gone.png"],
  ],
  [
    "a style attribute",
    '<p style="background: url(css/%E5%9B%BE.png)">',
    "url(&quot;data:image/png;base64,QQ==&quot;)",
    [],
  ],
  ["sound left out", "<audio src='a.MP3'>", "'data:audio/mpeg;base64,'", []],
])("packing: %s", (_, page, held, missing) => {
  const { root, write } = testFolder();
  // Addresses in a sheet count from the sheet's folder, so "gone.png" is reported as
  // "css/gone.png". The picture holds "A", which is "QQ==" in base64.
  write("css/a.css", "a { background: url(图.png), url(gone.png) }");
  write("css/图.png", "A");
  write("a.MP3", "B");
  // With audio left out, the address becomes a data URL without content.
  expect(inlineFilm(root, page, { withAudio: false })).toMatchObject({
    html: expect.stringContaining(held),
    missing,
  });
});

test("size and title never come from a script", () => {
  // The title and width inside the script must be ignored, so the width falls back to 1920 and the
  // title to the folder's name. The real height is read despite its single quotes and "px".
  const page = `<script>'<title>x</title> data-width="7"'</script><main data-height='720px'>`;
  expect(headingOf("/films/one", page)).toEqual({ width: 1920, height: 720, title: "one" });
});

test("tools are found where they run, linked when off the search path, and put first on it", async () => {
  const { root, at, write } = testFolder();
  // Found on the search path but ends with 1, so it must be passed over for one that runs.
  write("bin/ffmpeg", "#!/bin/sh\nexit 1");
  write(".hub/runtimes/node_modules/ffmpeg", "#!/bin/sh");
  const path = write(".hub/runtimes/python/lib/ffmpeg-linux64-v4.2", "#!/bin/sh");
  const machine = {
    ...thisMachine(),
    home: root,
    env: { PATH: at("bin") },
    // Hides the tools installed on the testing machine, which could otherwise be found first.
    isFile: (file: string) => file === at("bin/ffmpeg"),
  };
  expect(await findTool("ffmpeg", machine)).toEqual({ path, source: "host-runtime" });
  expect(await findTool("ffprobe", machine)).toBeNull();
  const edge = "C:\\P\\Microsoft\\Edge\\Application\\msedge.exe";
  expect(
    findChrome({
      platform: "win32",
      home: "",
      env: { PROGRAMFILES: "C:\\P" },
      isFile: (file) => file === edge,
    }),
  ).toBe(edge);

  write("bin/ffprobe", "#!/bin/sh");
  // Blanks the variables that could name a browser on the testing machine.
  const unset = { OM_CHROME: "", CHROME_PATH: "", BROWSER_BIN: "", KELVO_BROWSER: "" };
  const { code, stdout } = await run("setup-tools", ["--link", "film"], root, { ...unset, PATH: at("bin") });
  const report = JSON.parse(stdout);
  // Only ffmpeg is linked, since ffprobe is on the search path already. The missing browser makes
  // the exit code 2.
  expect([code, report]).toMatchObject([
    2,
    { ffmpeg: { source: "common" }, linked: { tools: ["ffmpeg"] }, missing: ["chrome"] },
  ]);
  expect(readlinkSync(at("film/.tools/bin/ffmpeg"))).toBe(report.ffmpeg.path);
  // The start is two folders below the film, so its tools must be found by going upwards. They
  // come after the folder named in the environment and before the old path.
  expect(pathWithTools({ OM_TOOLS_DIR: "/own", PATH: "/old" }, at("film/a/b")).split(delimiter)).toEqual([
    "/own",
    at("film/.tools/bin"),
    "/old",
  ]);
});
