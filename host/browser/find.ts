import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { findProgram } from "../system/run";

const LINUX = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];
const MAC = [
  "Google Chrome.app/Contents/MacOS/Google Chrome",
  "Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  "Chromium.app/Contents/MacOS/Chromium",
];
const WINDOWS = ["Google\\Chrome\\Application\\chrome.exe", "Microsoft\\Edge\\Application\\msedge.exe"];

/** The Chromium-family browser of this computer; a named one is never replaced by another. */
export function findBrowser(named = ""): string | undefined {
  if (named) return existsSync(named) ? named : findProgram(named);
  if (process.platform === "linux") return findProgram(...LINUX);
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
