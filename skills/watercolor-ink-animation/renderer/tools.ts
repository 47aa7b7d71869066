/*
 * Finds what rendering needs from outside, namely ffmpeg, Chrome and the browser driver, and
 * chooses the flags Chrome starts with. For the two programs a path named in the options goes
 * first, then the environment variable, then the usual places. Whatever cannot be found ends in a
 * refusal with exit code 2, which tells a missing installation from wrong usage.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { type Driver, loadDriver } from "../../_shared/film/browser";
import { findBrowser, findProgram, type Machine, SAME_PROCESS, thisMachine } from "../../_shared/programs";
import { refusal } from "./arguments";

const DRIVER = "vendor/browser-driver.mjs";
const FFMPEG_PLACES = ["/opt/homebrew/bin/ffmpeg", "/usr/local/bin/ffmpeg", "/usr/bin/ffmpeg"];
const CHROME_PLACES = [
  "C:/Program Files/Google/Chrome/Application/chrome.exe",
  "C:/Program Files (x86)/Google/Chrome/Application/chrome.exe",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/usr/bin/google-chrome",
  "/usr/bin/chromium",
  "/usr/bin/chromium-browser",
];

/**
 * The keys are the values that --gpu-angle accepts; render checks against them and lists them in
 * its error.
 */
export const GPU_ANGLES: Record<string, string[]> = {
  vulkan: ["--use-angle=vulkan", "--enable-features=Vulkan"],
  "gl-egl": ["--use-angle=gl-egl"],
};

export function ffmpegFor(named: string | undefined, machine: Machine = thisMachine()): string {
  const places = [named, machine.env.FFMPEG_PATH, "ffmpeg", ...FFMPEG_PLACES];
  // Takes the first place that yields a program, so a named path that yields none falls through to
  // the next instead of failing.
  const found = places.map((place) => findProgram(place, machine)).find(Boolean);
  if (found) return found;
  throw refusal(
    "ffmpeg not found. Install it (macOS: brew install ffmpeg · Ubuntu: sudo apt install ffmpeg · Windows: winget install ffmpeg), or pass --ffmpeg=<path> / set FFMPEG_PATH.",
    2,
  );
}

/** The browsers that a test library has downloaded, the newest first. */
function downloadedBrowsers(home: string): string[] {
  const cache = join(home, ".cache/ms-playwright");
  // Names that do not match give an empty list, which flatMap drops; a missing cache folder gives
  // no builds at all.
  const builds = (existsSync(cache) ? readdirSync(cache) : []).flatMap(
    (name) => name.match(/^chromium-(\d+)$/)?.[1] ?? [],
  );
  // Compared as numbers, so that 1000 comes before 999; as text it would come after.
  return builds
    .sort((a, b) => Number(b) - Number(a))
    .map((build) => join(cache, `chromium-${build}/chrome-linux64/chrome`));
}

export function chromeFor(named: string | undefined, machine: Machine = thisMachine()): string {
  // Downloaded browsers come last, so an installed one is preferred.
  const found = findBrowser(
    [named, machine.env.CHROME_PATH, ...CHROME_PLACES, ...downloadedBrowsers(machine.home)],
    machine,
  );
  if (found) return found;
  throw refusal(
    "Chrome/Chromium not found. Install Google Chrome, or pass --chrome=<path> / set CHROME_PATH.",
    2,
  );
}

/** The driver that lies beside the running script. */
export async function projectDriver(scriptUrl: string): Promise<Driver> {
  // Resolved against the script's address, not the working directory.
  const driver = await loadDriver(fileURLToPath(new URL(DRIVER, scriptUrl)));
  if (driver) return driver;
  throw refusal(
    `this project's packages are not installed: the browser driver ${DRIVER} is missing. Copy it from the skill's template/ into this project folder.`,
    2,
  );
}

export function launchFlags(
  { softGl, angle }: { softGl?: boolean; angle?: string },
  platform = process.platform,
): string[] {
  // Direct3D on Windows, Metal on macOS, and elsewhere ANGLE with its own choice of backend.
  const usual =
    { win32: "--use-angle=d3d11", darwin: "--use-angle=metal" }[platform as string] ?? "--use-gl=angle";
  const chosen = angle ? GPU_ANGLES[angle] : [usual];
  // softGl wins over a chosen angle. Chrome's sandbox often cannot start on Linux as root or in a
  // container, hence the first flag. The page is loaded from disk and needs file access to read
  // its neighbours, and the last two flags keep pages in the background from being slowed down.
  return [
    ...(platform === "linux" ? ["--no-sandbox"] : []),
    ...SAME_PROCESS,
    "--allow-file-access-from-files",
    "--ignore-gpu-blocklist",
    ...(softGl ? ["--use-angle=swiftshader", "--enable-unsafe-swiftshader"] : chosen),
    "--enable-gpu-rasterization",
    "--window-size=1920,1080",
    "--disable-renderer-backgrounding",
    "--disable-background-timer-throttling",
  ];
}
