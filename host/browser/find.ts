import { existsSync, readFileSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { findProgram } from "../system/run";

const LINUX = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];
const MAC = [
  "Google Chrome.app/Contents/MacOS/Google Chrome",
  "Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  "Chromium.app/Contents/MacOS/Chromium",
];
const WINDOWS = ["Google\\Chrome\\Application\\chrome.exe", "Microsoft\\Edge\\Application\\msedge.exe"];

/** Only scripts are this small. */
const SCRIPT = 64 * 1024;
/** A snap may not write the profiles of our windows. Ubuntu's `chromium-browser` is a script that calls one. */
const isSnap = (file: string) =>
  basename(realpathSync(file)) === "snap" ||
  (statSync(file).size < SCRIPT && readFileSync(file).includes("exec /snap/bin/"));

/** The Chromium-family browser of this computer; a named one is never replaced by another. */
export function findBrowser(named = ""): string | undefined {
  if (named) return existsSync(named) ? named : findProgram(named);
  if (process.platform === "linux") {
    return LINUX.map((name) => findProgram(name)).find((file) => file && !isSnap(file));
  }
  const { PROGRAMFILES, "PROGRAMFILES(X86)": PROGRAMFILES86, LOCALAPPDATA } = process.env;
  const places =
    process.platform === "darwin"
      ? ["/Applications", join(homedir(), "Applications")].flatMap((folder) =>
          MAC.map((app) => join(folder, app)),
        )
      : [PROGRAMFILES, PROGRAMFILES86, LOCALAPPDATA].flatMap((folder) =>
          folder ? WINDOWS.map((app) => join(folder, app)) : [],
        );
  return places.find((file) => existsSync(file));
}
