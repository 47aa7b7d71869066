// Builds the program and packs it, with its packages and the runtime, into one folder that runs by itself.
import { createHash } from "node:crypto";
import {
  constants,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join, relative, resolve } from "node:path";
import { fetchFfmpeg } from "./ffmpeg.mjs";
import { buildSkills } from "./skills.mjs";
import { zip } from "./zip.mjs";

/**
 * A Node.js that uses libraries of the system says so in its build settings, one name for each,
 * such as `node_shared_libuv: true`.
 */
const shared = Object.entries(process.config.variables).some(
  ([name, value]) => name.startsWith("node_shared") && value === true,
);
if (process.platform === "darwin" && shared) {
  console.error(
    "[kelvo] Homebrew's Node.js needs libraries of this computer and would not start elsewhere. Please package with the one of https://nodejs.org",
  );
  process.exit(1);
}
/**
 * Importing this module runs the whole build, so it is loaded only here, after the check above has
 * had its chance to stop.
 */
const { dist, root, version, WHOLE_PACKAGES } = await import("./build.mjs");

const platform = `${process.platform}-${process.arch}`;
const windows = process.platform === "win32";
/**
 * An absolute KELVO_RELEASE is taken as it is, a relative one starts from the root.
 */
const release = resolve(root, process.env.KELVO_RELEASE ?? "release", `kelvo-design-${version}-${platform}`);
const resources = join(release, "resources");

const filesBelow = (folder) =>
  readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath ?? entry.path, entry.name));

/**
 * Keyed by path, such as `node_modules/sharp`; the project itself has the empty path, which the
 * loop below skips.
 */
const { packages } = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8"));
/** With what they need: the loop also goes through what it adds. */
const whole = new Set(WHOLE_PACKAGES.map((name) => `node_modules/${name}`));
// A set takes each path once, so packages that need each other do not keep the loop running.
for (const path of whole) {
  const { dependencies, optionalDependencies } = packages[path] ?? {};
  for (const name of Object.keys({ ...dependencies, ...optionalDependencies }))
    whole.add(`node_modules/${name}`);
}
const packageFiles = [];
/** Of the packages that the built program holds already. */
const licences = [];
for (const [path, { version, dev, devOptional }] of Object.entries(packages)) {
  // Some are another system's.
  if (!path || dev || devOptional || !existsSync(join(root, path))) continue;
  // A whole package brings its licence among its files, and any copies nested in its own
  // node_modules; of the others only the licence text is taken.
  if (whole.has(path)) packageFiles.push(...filesBelow(join(root, path)));
  else
    for (const name of readdirSync(join(root, path)).filter((name) => /^(?:licen[cs]e|notice)/i.test(name)))
      licences.push(`${path} ${version}\n\n${readFileSync(join(root, path, name), "utf8")}\n`);
}

// Has to come before dist is listed below, or the archive would hold the skills as the ordinary
// build left them.
await buildSkills(join(root, "skills"), join(dist, "skills"), { release: true });

/**
 * Pairs the name in the archive with the file on disk: `dist/main/index.js` becomes
 * `main/index.js`.
 */
const names = (base, files) => files.map((file) => [relative(base, file).replaceAll("\\", "/"), file]);
/**
 * The launcher is left out because it is copied beside the archive further down.
 */
const left = /^(?:bench|launcher)\/|\.(?:map|d\.ts|d\.mts|stamps\.json)$/;
// Only the program on Windows uses it, and it brings the build of every system along.
const koffi = windows ? `(?!index|package|LICENSE|build/koffi/win32_${process.arch}/)` : "";
/**
 * On Windows with x64 this spares the index, package and licence files and
 * `build/koffi/win32_x64/`; elsewhere it matches the entire package.
 */
const foreign = new RegExp(`^node_modules/koffi/${koffi}`);
const files = new Map(
  [...names(dist, filesBelow(dist)), ...names(root, packageFiles)].filter(
    ([name]) => !left.test(name) && !foreign.test(name),
  ),
);
const texts = {
  "package.json": JSON.stringify({ name: "kelvo-design", version, type: "module" }),
  "licenses.txt": licences.join("\n"),
};
const contents = [...files].map(([name, file]) => [name, readFileSync(file)]);
/**
 * The blanks keep 64 bytes free at the end, the length of a SHA-256 in hex. The digest can be
 * written there only once the rest is known, and it covers all but those bytes.
 */
const archive = zip([...Object.entries(texts), ...contents], " ".repeat(64));
const digestOf = (bytes) => createHash("sha256").update(bytes).digest("hex");
// The launcher knows by it which version this is, and whether it is whole.
archive.write(digestOf(archive.subarray(0, -64)), archive.length - 64);

rmSync(release, { recursive: true, force: true });
mkdirSync(resources, { recursive: true });
writeFileSync(join(resources, "app.asar"), archive);
copyFileSync(join(dist, "launcher/start.mjs"), join(resources, "start.mjs"));
// Shares the blocks on disk where the file system can, and copies as usual where it cannot.
copyFileSync(process.execPath, join(release, windows ? "node.exe" : "node"), constants.COPYFILE_FICLONE);
const ffmpeg = resolve(root, process.env.KELVO_FFMPEG ?? "vendor/ffmpeg");
const tools = ["ffmpeg", "ffprobe"].map((name) => (windows ? `${name}.exe` : name));
/**
 * Stays empty unless the download fails. A failure does not stop the packing; it is told at the
 * end.
 */
let reason = "";
if (windows && !process.env.KELVO_FFMPEG)
  await fetchFfmpeg(ffmpeg).catch(({ message }) => (reason = ` (${message})`));
const hasFfmpeg = tools.every((name) => existsSync(join(ffmpeg, name)));
// With all that lies there: some builds bring their libraries along.
if (hasFfmpeg) cpSync(ffmpeg, join(resources, "ffmpeg"), { recursive: true, dereference: true });
if (windows) {
  const lines = ["@echo off", 'start "" /min "%~dp0node.exe" "%~dp0resources\\start.mjs"', ""];
  writeFileSync(join(release, "Kelvo Design.cmd"), lines.join("\r\n"));
} else {
  // `readlink -f` finds the real folder even when the script is started through a link, and `exec`
  // puts Node.js in the place of the shell.
  const lines = [
    "#!/bin/sh",
    'here=$(dirname "$(readlink -f "$0")")',
    'exec "$here/node" "$here/resources/start.mjs"',
    "",
  ];
  writeFileSync(join(release, "kelvo-design"), lines.join("\n"), { mode: 0o755 });
}

console.log(`[kelvo] ${release}`);
console.log(`[kelvo] with Node.js ${process.versions.node}`);
if (!hasFfmpeg) {
  console.log(
    `[kelvo] without ffmpeg${reason}: the program will use the one of the computer it runs on. To ship one, put ${tools.join(" and ")} into ${ffmpeg}`,
  );
}
console.log("[kelvo] entry of the update feed for resources/app.asar:");
// This digest covers the complete file, so it differs from the one written inside it.
console.log(
  JSON.stringify({ [platform]: { kind: "asar", size: archive.length, sha256: digestOf(archive) } }, null, 2),
);
