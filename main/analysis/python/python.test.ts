/*
 * Runs the engine set-up with a real Python against a small package index on this machine. The
 * long test goes through its states in order: no pinned list, a wrong digest, the right digest,
 * and everything already installed. Each state builds on the files that the one before left in the
 * temporary home, so the steps cannot be reordered.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import { createEngines } from "../engines";

/**
 * Venv needs ensurepip to put pip into a new environment, and some systems ship Python without it.
 */
const hasPython = spawnSync("python3", ["-c", "import venv, ensurepip"]).status === 0;
const root = mkdtempSync(join(tmpdir(), "kelvo-python-"));
const source = join(root, "source");
const WHEEL = "fixture_parts-1.0-py3-none-any.whl";
/**
 * The wheel holds an empty module for each name that ensureDeps tries to import, so one tiny
 * package satisfies them all.
 */
const MAKE_WHEEL = `import sys, zipfile
with zipfile.ZipFile(sys.argv[1], "w") as wheel:
    for name in ["numpy", "cv2", "yaml", "PIL", "rapidocr"]: wheel.writestr(name + ".py", "")
    info = "fixture_parts-1.0.dist-info/"
    wheel.writestr(info + "METADATA", "Metadata-Version: 2.1\\nName: fixture-parts\\nVersion: 1.0\\n")
    wheel.writestr(info + "WHEEL", "Wheel-Version: 1.0\\nRoot-Is-Purelib: true\\nTag: py3-none-any\\n")
    wheel.writestr(info + "RECORD", "")`;

/** A package index whose mirror has nothing. */
const asked: string[] = [];
/**
 * The 404 makes pip report that it found no matching version, which sends the installer on to the
 * second index.
 */
const index = createServer(({ url = "" }, response) => {
  asked.push(url);
  if (url.startsWith("/mirror")) response.writeHead(404).end();
  else if (url.endsWith(".whl")) response.end(readFileSync(join(root, WHEEL)));
  else response.writeHead(200, { "content-type": "text/html" }).end(`<a href="/${WHEEL}">${WHEEL}</a>`);
});
afterAll(() => void index.close());

const engines = (more: object = {}) =>
  createEngines({
    script: join(root, "none.js"),
    pythonSources: [source],
    home: root,
    enginePython: "/gone",
    pipIndexUrl: "",
    runtimes: {
      ensurePython: async () => ({ pythonPath: "python3", source: "path", version: "3" }),
      ffmpegPath: () => "",
      ffprobePath: () => "",
      ffmpegDirEntries: () => [],
    },
    ...more,
  });

it("says so when there is no engine at all", async () => {
  await expect(engines({ pythonSources: [] })(() => {})).rejects.toMatchObject({ code: "NO_ENGINE" });
});

it("installs only pinned files, once, into a Python of its own", async ({ skip }) => {
  skip(!hasPython, "no Python with venv on this machine");
  mkdirSync(join(source, "ozodo_video"), { recursive: true });
  writeFileSync(join(source, "ozodo_video/__init__.py"), "");
  // Prints its argument, where rapidocr was loaded from and whether the key reached the engine's
  // environment.
  writeFileSync(
    join(source, "ozodo_video/__main__.py"),
    "import os, sys, rapidocr\nprint(sys.argv[1], rapidocr.__file__, os.environ.get('KELVO_MIRABO_KEY'))",
  );
  execFileSync("python3", ["-c", MAKE_WHEEL, join(root, WHEEL)]);
  await new Promise<void>((listening) => index.listen(0, "127.0.0.1", listening));
  const origin = `http://127.0.0.1:${(index.address() as AddressInfo).port}`;
  // Keeps the machine's own pip settings and cache out, so the requests counted below depend on
  // this test alone.
  const env = {
    PIP_INDEX_URL: `${origin}/simple`,
    PIP_EXTRA_INDEX_URL: "",
    PIP_CONFIG_FILE: "/dev/null",
    PIP_NO_CACHE_DIR: "1",
  };
  for (const [name, value] of Object.entries({ ...env, no_proxy: "127.0.0.1", KELVO_MIRABO_KEY: "secret" }))
    vi.stubEnv(name, value);
  const ready = engines({ pipIndexUrl: `${origin}/mirror` });
  // Writes into the engine's copy and not its source, so the copy must already exist. The first
  // failing run makes it, and later runs keep it.
  const pin = (digest: string) =>
    writeFileSync(
      join(root, ".kelvo-design/diz-ozodo-engine/1-kelvo2/requirements.txt"),
      `fixture-parts==1.0 --hash=sha256:${digest}\n`,
    );

  await expect(ready(() => {})).rejects.toMatchObject({
    code: "PIP_FAILED",
    message: expect.stringContaining("requirements.txt"),
  });
  // Without a pinned list the set-up fails before pip asks for anything.
  expect(asked).toEqual([]);
  pin("0".repeat(64));
  await expect(ready(() => {})).rejects.toMatchObject({
    code: "PIP_FAILED",
    message: expect.stringContaining("0000"),
  });

  pin(
    createHash("sha256")
      .update(readFileSync(join(root, WHEEL)))
      .digest("hex"),
  );
  asked.length = 0;
  const [engine] = await Promise.all([ready(() => {}), ready(() => {})]);
  // Two starts at once share one installation: the mirror's page, the second index's page and the
  // wheel are each fetched once.
  expect(asked).toEqual(["/mirror/fixture-parts/", "/simple/fixture-parts/", `/${WHEEL}`]);
  expect((await engine(["review"], {})).stdout).toMatch(/^review .*diz-ozodo-venv.*rapidocr\.py None/);

  const told: string[] = [];
  await ready(({ stage }) => told.push(stage));
  // A later start tells of no pip stage and sends no further request.
  expect([told, asked.length]).toEqual([["python"], 3]);
});
