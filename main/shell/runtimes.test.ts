/*
 * Runs the runtimes with small shell scripts posing as ffmpeg, Python and the installer, all below
 * a fresh temporary root. The platform is an option, so the Windows paths and the install can be
 * tried on a system with /bin/sh. Downloads are answered by a fake fetch that records each
 * address, which lets the tests count requests as well as results.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRuntimes, type RuntimesOptions } from "./runtimes";

const HUB = "home/.hub/runtimes/python/python.exe";
const OWN = "home/AppData/Local/KelvoDesign/runtimes/python/python.exe";
const INSTALLER = "KelvoDesign-python-3.12.7-amd64.exe";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "kelvo-runtimes-"));
  mkdirSync(join(root, "bin"));
  // With only this folder on the search path, the machine's own Python and ffmpeg are out of
  // sight. Scripts must therefore name outside tools in full, as /bin/chmod does.
  vi.stubEnv("PATH", join(root, "bin"));
});
afterEach(() => {
  vi.unstubAllEnvs();
});

function program(path: string, script: string) {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}
const runtimes = (options: Partial<RuntimesOptions> = {}) =>
  createRuntimes({
    appRoot: join(root, "app"),
    resourcesDir: join(root, "resources"),
    installer: { urls: [], sha256: "" },
    pipIndexUrl: "https://pip.test/simple",
    home: join(root, "home"),
    temporary: root,
    platform: "win32",
    ...options,
  });

test("ffmpeg: the packaged copy, the vendor copy, then the system's own", () => {
  // A fresh instance each time, because one instance remembers its first ffmpeg lookup, even an
  // empty one.
  const onMac = () => runtimes({ platform: "darwin" });
  expect([onMac().ffmpegPath(), onMac().ffprobePath(), onMac().pathPrefixEntries()]).toEqual(["", "", []]);
  program("bin/ffmpeg", "");
  // The path is derived from the folder of ffmpeg; no ffprobe exists here.
  expect(onMac().ffprobePath()).toBe(join(root, "bin/ffprobe"));
  expect(onMac().pathPrefixEntries()).toEqual([]);
  program("app/vendor/ffmpeg/ffmpeg", "");
  const found = onMac();
  expect(found.ffmpegPath()).toBe(join(root, "app/vendor/ffmpeg/ffmpeg"));
  program("resources/ffmpeg/ffmpeg", "");
  // Without the reset the vendor copy found before would still be answered.
  found.resetCaches();
  expect(found.pathPrefixEntries()).toEqual([join(root, "resources/ffmpeg")]);
  // Windows looks for ffmpeg.exe, which none of these files is called.
  expect(runtimes().ffmpegPath()).toBe("");
});

test("an interpreter file counts by its version, one on the search path also by its exit code", async () => {
  program("bin/python", "echo Python 3.11.2; exit 1");
  expect(await runtimes().detectPython()).toBeNull();
  program("bin/python", "echo Python 3.11.2");
  program(OWN, "echo Python 3.13.0rc1; exit 1");
  // The own file wins over the search path although it exits with 1, and the version pattern drops
  // the "rc1".
  expect(await runtimes().detectPython()).toMatchObject({ source: "kelvodesign", version: "3.13.0" });
  // The hub file comes first but "3.12" lacks a third number, so it gives no version. The own file
  // is not asked after it; the search goes straight on to the path.
  program(HUB, "echo Python 3.12");
  const target = runtimes();
  expect(await target.detectPython()).toEqual({ pythonPath: "python", source: "path", version: "3.11.2" });
  // Both files exist, yet neither folder may stand before the Python that answered.
  expect(target.pathPrefixEntries()).toEqual([]);
});

/**
 * The loop leaves the last argument in "last", which is TargetDir. The script then writes an
 * interpreter there that answers 3.12.7.
 */
const INSTALLER_SCRIPT = `#!/bin/sh
for last; do :; done
dir="\${last#TargetDir=}"
printf '#!/bin/sh\\necho Python 3.12.7\\n' > "$dir/python.exe"
/bin/chmod +x "$dir/python.exe"
exit 0
`;

/** Serves the installer behind as many redirects as its address says. */
function shop(content = INSTALLER_SCRIPT) {
  const asked: string[] = [];
  const get = async (address: string | URL | Request) => {
    const url = new URL(String(address));
    asked.push(url.href);
    // The path is a countdown: "/2" redirects to "/1", then "/0", which serves the content. A word
    // such as "/none" is not a number and gets a 404.
    const redirects = Number(url.pathname.slice(1));
    if (Number.isNaN(redirects)) return new Response("gone", { status: 404 });
    if (redirects === 0) return new Response(content);
    return new Response(null, { status: 302, headers: { location: `/${redirects - 1}` } });
  };
  // The download keeps the mode of the file that it overwrites.
  writeFileSync(join(root, INSTALLER), "", { mode: 0o755 });
  return {
    asked,
    fetch: get as typeof fetch,
    sha256: createHash("sha256").update(INSTALLER_SCRIPT).digest("hex"),
  };
}

test("one install serves all who wait, from the first source that proves itself", async () => {
  const { asked, ...served } = shop();
  const installer = { urls: ["https://a.test/none", "https://b.test/6", "https://c.test/5"], ...served };
  const target = runtimes({ installer });
  const stages: string[] = [];
  const onProgress = (progress: { stage: string }) => stages.push(progress.stage);
  const answers = await Promise.all([1, 2, 3].map(() => target.ensurePython(onProgress)));
  expect(new Set(answers).size).toBe(1);
  expect(answers[0]).toEqual({ pythonPath: join(root, OWN), source: "kelvodesign", version: "3.12.7" });
  // The first source is asked once. The second is asked six times and gives up on its sixth
  // redirect. The third needs five redirects and the final answer.
  expect(asked).toHaveLength(1 + 6 + 6);
  expect(stages.filter((stage) => stage === "install")).toHaveLength(1);
  expect(existsSync(join(root, INSTALLER))).toBe(false);
});

test.each([
  ["another file than announced", { content: "#!/bin/sh\necho ran > ran\n" }, /校验不一致/],
  ["no digest configured", { sha256: "" }, /没有配置/],
  ["a redirect away from HTTPS", { urls: ["http://a.test/0"] }, /HTTPS/],
])("never runs an unproven installer: %s", async (_, { content, ...changes }: any, message) => {
  const { asked, ...served } = shop(content);
  // The changes come last so that they override the served digest or the addresses.
  const installer = { urls: ["https://a.test/0"], ...served, ...changes };
  const target = runtimes({ installer });
  await expect(target.ensurePython()).rejects.toThrow(message);
  // A direct call tries again after a failure; only ensureForCommand pauses.
  await expect(target.ensurePython()).rejects.toThrow(message);
  expect(existsSync(join(root, dirname(OWN)))).toBe(false);
});

test("after a failed install the next commands do not wait for another, and find a Python that came meanwhile", async () => {
  const { asked, ...served } = shop();
  const target = runtimes({ installer: { urls: ["https://a.test/none"], ...served } });
  for (const command of ["python", "pip", "python3"])
    await expect(target.ensureForCommand(command)).rejects.toThrow("HTTP 404");
  // The first command's failure is remembered and thrown again for the other two, so a single
  // request was made.
  expect(asked).toHaveLength(1);
  // The remembered failure gives way because detection runs before it is thrown.
  program("bin/python", "echo Python 3.11.2");
  expect(await target.ensureForCommand("python")).toMatchObject({ source: "path" });
});

test("a failed install keeps the runtime that was there", async () => {
  // The file exists but tells no version, so an install is attempted over it.
  program(OWN, "exit 1");
  await expect(
    runtimes({ installer: { urls: ["https://a.test/x"], ...shop() } }).ensurePython(),
  ).rejects.toThrow("HTTP 404");
  expect(existsSync(join(root, OWN))).toBe(true);
});

test("a new runtime whose first answer comes too late stays, and the next command finds it", async () => {
  // On its first run the interpreter leaves a marker file beside itself and exits silently; from
  // the second run on it tells its version.
  const late = INSTALLER_SCRIPT.replace("echo", '[ -e "$0.late" ] || { : > "$0.late"; exit; }; echo');
  const { asked, ...served } = shop(late);
  const sha256 = createHash("sha256").update(late).digest("hex");
  const target = runtimes({ installer: { urls: ["https://a.test/0"], ...served, sha256 } });
  await expect(target.ensurePython()).rejects.toThrow("安装后版本校验失败");
  expect(await target.ensurePython()).toMatchObject({ source: "kelvodesign", version: "3.12.7" });
  // The second call found the kept file by detection, without a download.
  expect(asked).toHaveLength(1);
});

test("pip runs once a package list and tells the end of what it complained about", async () => {
  // Records its arguments, complains on stderr and succeeds only for "-V", so detection works
  // while every pip run fails.
  program("bin/python", `echo "$@" >> "${root}/calls"; echo Python 3.11.2; echo boom >&2; [ "$1" = -V ]`);
  const target = runtimes();
  const install = (...packages: string[]) => target.pipInstall("python", packages);
  const runs = await Promise.allSettled([install("a", "b"), install("a", "b"), install("b", "a")]);
  expect(runs.map((run: any) => run.reason?.message)).toEqual(Array(3).fill("pip 退出码 1：boom"));
  const calls = () => readFileSync(join(root, "calls"), "utf8").trim().split("\n");
  // The two equal lists share one run. The order of names counts, so "b,a" is a run of its own.
  expect(calls()).toHaveLength(2);
  expect(calls()[0]).toMatch(/^-m pip install --disable-pip-version-check -i https:\/\/pip\.test\/simple /);

  expect(await target.ensureForCommand("git")).toBeNull();
  expect(calls()).toHaveLength(2);
  // The first-use packages fail to install here too, but that failure is swallowed and the
  // interpreter is still answered.
  expect(await target.ensureForCommand("pip")).toMatchObject({ version: "3.11.2" });
  expect(calls().at(-1)).toMatch(/numpy Pillow$/);
});
