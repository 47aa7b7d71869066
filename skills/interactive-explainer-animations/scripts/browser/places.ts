/*
 * Lists the places where a Chrome or Chromium may be and lets findBrowser choose. chromePath puts
 * two environment variables first, then the usual install paths, then the builds found in the
 * cache folders.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { findBrowser, thisMachine } from "../../../_shared/programs";

const INSTALLED = [
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Google Chrome Canary.app/Contents/MacOS/Google Chrome Canary",
  "/usr/bin/google-chrome",
  "/usr/bin/google-chrome-stable",
  "/usr/bin/chromium",
  "/usr/bin/chromium-browser",
  "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
];

/** Browsers that a test runner has downloaded below the home folder, one sub-folder a version. */
const CACHED = {
  "Library/Caches/ms-playwright": [
    "chrome-mac-arm64/Google Chrome for Testing.app/Contents/MacOS/Google Chrome for Testing",
    "chrome-mac/Chromium.app/Contents/MacOS/Chromium",
    "chrome-linux/chrome",
  ],
  ".cache/ms-playwright": ["chrome-linux64/chrome", "chrome-linux/chrome"],
};

/**
 * A folder that can't be read counts as empty, so a machine without that cache adds no candidates.
 */
function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

export function chromePath(machine = thisMachine(), list = entriesOf): string | undefined {
  // Versions go in reverse name order, so chromium-1200 is offered before chromium-1100, each with
  // all of its cache's program paths.
  const cached = Object.entries(CACHED).flatMap(([cache, programs]) =>
    list(join(machine.home, cache))
      .sort()
      .reverse()
      .flatMap((version) => programs.map((program) => join(machine.home, cache, version, program))),
  );
  return findBrowser([machine.env.CHROME_PATH, machine.env.KELVO_BROWSER, ...INSTALLED, ...cached], machine);
}
