/*
 * Builds two real releases, serves the newer one from a local update site and runs the older one
 * as an installed program. The tests cover work without outside tools, the unpacking at first
 * start, and an update that is interrupted, completed and then damaged. The program started in the
 * setup is shared, and the update test comes last because it replaces and then truncates the
 * archive that the other tests start from. Everything lives under one temporary folder, whose path
 * also serves to find processes that outlive their parent.
 */
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { findProgram } from "../host/system/run";
import { signIn } from "./support/account";
import { openBoundCanvas } from "./support/bound-canvas";
import { removeFolder } from "./support/folders";
import { say } from "./support/hands";
import { TEST_LIMIT } from "./support/limits";
import { openPanel, projectWithPicture } from "./support/panels";
import { type Program, startProgram } from "./support/rig";
import { makeStudyFilm } from "./support/study-film";

const folder = mkdtempSync(join(tmpdir(), "kelvo-release-"));
/**
 * Looks up the path without its query at request time, so the table can be filled after the server
 * is listening.
 */
const site = createServer((request, response) => response.end(release[request.url!.split("?")[0]]));
const release: Record<string, string | Buffer> = {};
let resources: string;
let program: Program;

/** Builds and packs one version; answers the folder of its archive. */
function pack(version: string): string {
  const env = {
    ...process.env,
    KELVO_VERSION: version,
    KELVO_DIST: join(folder, "dist"),
    KELVO_RELEASE: folder,
    KELVO_FFMPEG: join(folder, "tools"),
  };
  execFileSync(process.execPath, [join(import.meta.dirname, "../build/package.mjs")], {
    env,
    stdio: ["ignore", "ignore", "inherit"],
  });
  // The dashes around the version keep 1.0.0 from matching a name with 11.0.0 or 1.0.01.
  return join(folder, readdirSync(folder).find((name) => name.includes(`-${version}-`))!, "resources");
}

/** The processes whose command line holds a path of this test. */
const processes = (path: string) =>
  spawnSync("pgrep", ["-f", path], { encoding: "utf8" }).stdout.split("\n").filter(Boolean).map(Number);

/** Also those that they start meanwhile; one that ends by itself is looked for once more. */
const endAll = (path: string) =>
  vi.waitFor(() => {
    // Passes only when a look finds nobody left. If a process ends between the look and the kill,
    // kill throws and waitFor simply tries again.
    const left = processes(path);
    for (const id of left) process.kill(id, "SIGKILL");
    expect(left).toEqual([]);
  });

const versionOf = async (page: Page) => (await page.evaluate(() => window.kelvoDesktop!.app.info())).version;

/**
 * Checking only sets the update going, so the status is polled until the download is complete.
 */
async function download(page: Page) {
  await page.evaluate(() => window.kelvoDesktop!.updater.check());
  const info = () => page.evaluate(() => window.kelvoDesktop!.updater.info());
  await vi.waitFor(async () => expect((await info()).status).toBe("downloaded"));
}

async function install(page: Page) {
  expect((await page.evaluate(() => window.kelvoDesktop!.updater.install())).error).toBe("");
}

beforeAll(async () => {
  // Only what a release adds is then built anew.
  cpSync(join(import.meta.dirname, "../dist"), join(folder, "dist"), { recursive: true });
  mkdirSync(join(folder, "tools"));
  for (const tool of ["ffmpeg", "ffprobe"]) symlinkSync(findProgram(tool)!, join(folder, "tools", tool));
  // Only the first release is run from its folder. Of the second, just the archive is needed, as
  // the file the update site hands out.
  resources = pack("1.0.0");
  const archive = readFileSync(join(pack("1.1.0"), "app.asar"));
  // Port 0 lets the system choose a free port, so the origin, and the feed that contains it, can
  // be written only after listening has begun.
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  // The feed states the size and hash of the very bytes that are served; both must be taken from
  // the same buffer.
  const sha256 = createHash("sha256").update(archive).digest("hex");
  release["/app.asar"] = archive;
  release["/latest.json"] = JSON.stringify({
    version: "1.1.0",
    files: { win32: { url: `${origin}/app.asar`, size: archive.length, sha256 } },
  });
  program = await startProgram(
    { KELVO_UPDATE_FEED: `${origin}/latest.json`, KELVO_UPDATE_PLATFORM: "win32" },
    { script: join(resources, "start.mjs") },
  );
  // Two releases are built here.
}, 2 * TEST_LIMIT);
afterAll(async () => {
  site.close();
  await program?.dispose();
  // An update can leave a relaunched program that is no child of this test. It is ended before its
  // folder is removed from under it.
  await endAll(folder);
  removeFolder(folder);
});

test("the packaged program studies a film and opens a panel, on a computer without Node.js and ffmpeg", async () => {
  // The explainer's pages are too slow to build for a start, so only a release has them.
  const example = join(folder, "dist/skills/interactive-explainer-animations/examples/rocket-engine");
  expect(readdirSync(example)).toEqual(
    expect.arrayContaining(["rocket-engine.html", "rocket-engine-light.html"]),
  );
  // An empty folder as the whole PATH means that no program can be found by name, so the release
  // has to bring its own.
  const PATH = join(folder, "bin");
  mkdirSync(PATH);
  const program = await startProgram({ PATH }, { script: join(resources, "start.mjs") });
  onTestFinished(() => program.dispose());

  const page = await program.page();
  await signIn(program, page);
  const bound = await openBoundCanvas(program, page, "我的 片场");
  makeStudyFilm(join(bound, "样片.mp4"));
  await say(page, "加载技能 shot-by-shot-study，给 样片.mp4 拉片");
  await page.waitForSelector(".chat-subtask");
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  const history = await page.evaluate(() => window.replica!.exportChatHistory!());
  expect(JSON.stringify(history.at(-1))).toContain("样片.mp4 共 3 镜");
  expect(existsSync(join(bound, "report-1/index.html"))).toBe(true);
  const table = await page.$eval(".canvas-node table", (table) => table.textContent);
  // The s flag lets the dots cross line breaks, so the pattern checks the three shots and their
  // times in order, whatever stands between them.
  expect(table).toMatch(/S01.*0–4.1s.*S02.*4.1–7s.*S03.*7–10s/s);
  const paid = Object.entries(await program.practice.paid()).filter(([, count]) => count > 0);
  // Kinds with a count of zero are dropped first; what remains shows that the study was paid for
  // in chat calls alone.
  expect(paid.map(([kind]) => kind)).toEqual(["chat"]);

  await projectWithPicture(page, "面板");
  await openPanel(page, "multi-shot");
});

test("a first start has few files to unpack: what stays a package runs by itself, the others' licences come along", () => {
  const app = join(program.userData, "app", readdirSync(join(program.userData, "app"))[0]);
  expect(readdirSync(app, { recursive: true }).length).toBeLessThan(1500);
  const browserServer = join(app, "node_modules/@playwright/mcp/cli.js");
  // Runs the unpacked command in a process of its own, which fails if something it loads was left
  // out. A dot in the output is enough to show that a version was printed.
  expect(execFileSync(process.execPath, [browserServer, "--version"], { encoding: "utf8" })).toContain(".");
  expect(readFileSync(join(app, "licenses.txt"), "utf8")).toMatch(/node_modules\/zod .*MIT License/s);
});

test("what the first start unpacks lies in a folder that nobody else can read", async () => {
  const userData = join(folder, "first start");
  const env = { ...process.env, KELVO_USER_DATA: userData, KELVO_HEADLESS: "1" };
  const child = spawn(process.execPath, [join(resources, "start.mjs")], { env, stdio: "ignore" });
  onTestFinished(() => void child.kill());
  // Looks as soon as the folder exists, not after the start is complete, so a folder opened to
  // others at first and closed later could be caught.
  await vi.waitFor(() => expect(existsSync(userData)).toBe(true));
  // The mask drops the file type bits. 0o700 leaves read, write and enter to the owner and nothing
  // to group or others.
  expect(statSync(userData).mode & 0o777).toBe(0o700);
});

test("an update survives a power cut, takes the old version's place, and gives way to it when it is damaged", async () => {
  const helper = join(program.userData, "updates/update-apply-helper");
  let page = await program.page();
  expect(await versionOf(page)).toBe("1.0.0");

  await download(page);
  // A program at work asks before it quits: the helper waits for that until the power is gone.
  await signIn(program, page);
  await program.practice.fail({ path: "/v1/chat", delay: 120_000 });
  // The void keeps the page from handing back the promise; otherwise evaluate would wait for the
  // delayed answer.
  await page.evaluate(() => void window.kelvoDesktop!.mirabo.runAgent({ message: "雨" }));
  // Installing has to wait until the request is really hanging, or the program might quit at once
  // and the helper finish its work.
  await expect.poll(() => program.practice.delayed()).toBe(1);
  await install(page);
  // Killing the helper stands for the power cut. The old version must still start afterwards, with
  // the archive it had.
  await endAll(helper);
  await program.restart();
  page = await program.page();
  expect(await versionOf(page)).toBe("1.0.0");

  await download(page);
  await install(page);
  // Nothing holds the program back this time, so it quits by itself and the helper can go on to
  // swap the archive and start it again.
  await program.ended();
  const log = join(program.userData, "updates/update-apply.log");
  await vi.waitFor(() => expect(readFileSync(log, "utf8")).toContain("已重新拉起应用"));
  expect(processes(resources)).not.toEqual([]);
  // The copy that the helper started is ended first, so that the restart below is the one whose
  // version is read.
  await endAll(resources);
  await program.restart();
  expect(await versionOf(await program.page())).toBe("1.1.0");

  // Cuts the new archive short in place. The next start has to notice this, return to 1.0.0 and
  // report the damage through the updater's error.
  truncateSync(join(resources, "app.asar"), 5_000_000);
  await program.restart();
  page = await program.page();
  expect(await versionOf(page)).toBe("1.0.0");
  expect((await page.evaluate(() => window.kelvoDesktop!.updater.info())).error).toContain("程序文件损坏");
});
