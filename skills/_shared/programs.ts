import { homedir } from "node:os";
import { posix, win32 } from "node:path";
import { isFile } from "./files";

/** The computer that is searched; tests describe another one. */
export interface Machine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  home: string;
  isFile(path: string): boolean;
}

export const thisMachine = (): Machine => ({
  platform: process.platform,
  env: process.env,
  home: homedir(),
  isFile,
});

const pathsOf = ({ platform }: Machine) => (platform === "win32" ? win32 : posix);

/** A program by its path, or by its name on the search path. */
export function findProgram(name: string | undefined, machine = thisMachine()): string | undefined {
  if (!name) return undefined;
  if (/[\\/]/.test(name)) return machine.isFile(name) ? name : undefined;
  const { join, delimiter } = pathsOf(machine);
  const file = machine.platform === "win32" && !/\.exe$/i.test(name) ? `${name}.exe` : name;
  const folders = (machine.env.PATH ?? machine.env.Path ?? "").split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, file)).find(machine.isFile);
}

const firstFound = (names: (string | undefined)[], machine: Machine) =>
  names.map((name) => findProgram(name, machine)).find(Boolean);

/** The one that `FFMPEG_PATH` names, or its neighbour; else the search path's. */
export function findFfmpeg(
  tool: "ffmpeg" | "ffprobe" = "ffmpeg",
  machine = thisMachine(),
): string | undefined {
  const named = machine.env.FFMPEG_PATH;
  const beside = named?.replace(/ffmpeg(?=[^\\/]*$)/i, tool);
  return firstFound([tool === "ffmpeg" || beside !== named ? beside : undefined, tool], machine);
}

const FORMATS =
  "mov,matroska,avi,flv,mpeg,mpegts,asf,rm,mxf,dv,wtv,gxf,nut,ivf,mpegvideo,h264,hevc,yuv4mpegpipe," +
  "ogg,mp3,aac,ac3,eac3,dts,wav,w64,flac,ape,wv,tta,amr,aiff,au,voc,caf," +
  "gif,apng,image2,png_pipe,jpeg_pipe,webp_pipe,bmp_pipe,tiff_pipe";

/** The arguments that read a film or a sound. Whatever it is called, it could be a list that has other files played. */
export const mediaInput = (file: string) => ["-format_whitelist", FORMATS, "-i", file];

const BROWSER_NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
];
const MAC_BROWSERS = ["Google Chrome", "Microsoft Edge", "Chromium"].map(
  (app) => `${app}.app/Contents/MacOS/${app}`,
);
const WINDOWS_BROWSERS = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];

function usualPlaces(machine: Machine): string[] {
  const { platform, env, home } = machine;
  const { join } = pathsOf(machine);
  const within = (folders: (string | undefined)[], apps: string[]) =>
    folders.flatMap((folder) => (folder ? apps.map((app) => join(folder, app)) : []));
  if (platform === "darwin") return within(["/Applications", join(home, "Applications")], MAC_BROWSERS);
  if (platform !== "win32") return [];
  return within([env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA], WINDOWS_BROWSERS);
}

/** Chrome, Edge or Chromium: a tool's own places `first`, then the environment, the search path, the usual places. */
export function findBrowser(first: (string | undefined)[] = [], machine = thisMachine()): string | undefined {
  const { CHROME_PATH, BROWSER_BIN, KELVO_BROWSER } = machine.env;
  const named = [CHROME_PATH, BROWSER_BIN, KELVO_BROWSER];
  return firstFound([...first, ...named, ...BROWSER_NAMES, ...usualPlaces(machine)], machine);
}

/** On Windows a browser would start itself anew, and nobody would hear of the one that works. */
export const SAME_PROCESS = ["--edge-skip-compat-layer-relaunch", "--do-not-de-elevate"];

/** What every start of a browser takes. It refuses to run as root with its sandbox; everybody else keeps that. */
export const startFlags = (): string[] => [
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  ...SAME_PROCESS,
];
