// Makes a fresh machine ready: packages, a browser, ffmpeg and fonts. Uses Node.js alone.
import { execFileSync, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const say = (line) => console.log(`[kelvo] ${line}`);

/**
 * Empty entries of PATH are skipped, and on Windows only an `.exe` counts.
 */
const onPath = (name) =>
  (process.env.PATH ?? "")
    .split(process.platform === "win32" ? ";" : ":")
    .some(
      (folder) => folder && existsSync(join(folder, process.platform === "win32" ? `${name}.exe` : name)),
    );

function installPackages() {
  const lock = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  // Lies in node_modules so that it vanishes together with the packages. It is written last: when
  // npm fails, execFileSync throws and the next run installs again.
  const stamp = join(root, "node_modules", ".kelvo-lock");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === lock) return;
  say("installing packages");
  const npm = process.platform === "win32" ? "npm.cmd" : "npm";
  // Windows runs a `.cmd` file only through a shell.
  execFileSync(npm, ["ci", "--no-audit", "--no-fund"], {
    cwd: root,
    stdio: ["ignore", "inherit", "inherit"],
    shell: process.platform === "win32",
  });
  mkdirSync(dirname(stamp), { recursive: true });
  writeFileSync(stamp, lock);
}

/**
 * Bare names are looked up on PATH, full paths on the disk.
 */
const BROWSERS = {
  linux: ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"],
  darwin: [
    "/Applications/Google Chrome.app",
    "/Applications/Microsoft Edge.app",
    "/Applications/Chromium.app",
  ],
  win32: [
    `${process.env.PROGRAMFILES}\\Google\\Chrome\\Application\\chrome.exe`,
    `${process.env["PROGRAMFILES(X86)"]}\\Google\\Chrome\\Application\\chrome.exe`,
    `${process.env["PROGRAMFILES(X86)"]}\\Microsoft\\Edge\\Application\\msedge.exe`,
  ],
};

function hasBrowser() {
  // When set, this alone decides: a path that does not exist means no browser, whatever else is
  // installed.
  if (process.env.KELVO_BROWSER) return existsSync(process.env.KELVO_BROWSER);
  return (BROWSERS[process.platform] ?? []).some((name) =>
    /[\\/]/.test(name) ? existsSync(name) : onPath(name),
  );
}

/** Its package of Chromium only installs the snap, which cannot show our windows. */
const isUbuntu = () =>
  existsSync("/etc/os-release") && /^ID="?ubuntu"?$/m.test(readFileSync("/etc/os-release", "utf8"));

function hasFonts(language) {
  if (process.platform !== "linux") return true;
  // The output is checked as well, since fc-list may succeed and list nothing. Where fc-list
  // itself is missing, the status is null and the fonts count as missing.
  const found = spawnSync("fc-list", [`:lang=${language}`, "family"], { encoding: "utf8" });
  return found.status === 0 && found.stdout.trim() !== "";
}

/** Undefined when there is one. */
async function missingFfmpeg() {
  if (onPath("ffmpeg") && onPath("ffprobe")) return undefined;
  if (process.platform !== "win32") return "ffmpeg";
  // It needs the packages.
  const { fetchFfmpeg } = await import("./ffmpeg.mjs");
  // Gives undefined on success, and otherwise a text for the final message, such as `ffmpeg (HTTP
  // 404)`.
  return fetchFfmpeg(join(root, "vendor/ffmpeg")).catch(({ message }) => `ffmpeg (${message})`);
}

async function installTools() {
  // `what` is the name for people, `deb` the package for apt-get.
  const missing = [];
  if (!hasBrowser()) {
    // Only told, not added to the list, so apt-get is never asked for Chromium on Ubuntu.
    if (isUbuntu()) say("please install a browser (Chrome or Edge)");
    else missing.push({ what: "a browser (Chrome, Edge or Chromium)", deb: "chromium" });
  }
  const ffmpeg = await missingFfmpeg();
  if (ffmpeg) missing.push({ what: ffmpeg, deb: "ffmpeg" });
  if (!hasFonts("zh")) missing.push({ what: "a Chinese font", deb: "fonts-noto-cjk" });
  if (!hasFonts("und-zsye")) missing.push({ what: "an emoji font", deb: "fonts-noto-color-emoji" });
  // Windows has no getuid, hence the optional call. Without root nothing is installed and the user
  // gets a hint instead.
  const mayInstall = process.platform === "linux" && process.getuid?.() === 0 && onPath("apt-get");
  // The tests of real windows need a screen; where nobody may install one, they skip themselves.
  if (mayInstall && process.argv.includes("--tests") && !onPath("Xvfb")) {
    missing.push({ what: "a screen for tests", deb: "xvfb" });
  }
  if (missing.length === 0) return;

  if (mayInstall) {
    say(`installing ${missing.map((one) => one.deb).join(", ")}`);
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
    const packages = missing.map((one) => one.deb);
    const apt = (...args) =>
      spawnSync("apt-get", args, { env, stdio: ["ignore", "ignore", "inherit"] }).status === 0;
    // Returns only if both steps succeed; otherwise the message below still names what is missing.
    if (apt("update", "-qq") && apt("install", "-y", "-qq", "--no-install-recommends", ...packages)) return;
  }
  const names = missing.map((one) => one.what).join(", ");
  // On Linux without a Chinese font the line reads `please install a Chinese font: apt-get install
  // fonts-noto-cjk`.
  const hint =
    process.platform === "linux" ? `: apt-get install ${missing.map((one) => one.deb).join(" ")}` : "";
  say(`please install ${names}${hint}`);
}

// The packages come first, because ffmpeg.mjs imports one of them to unpack its archive.
installPackages();
await installTools();
