// Builds each folder of skills/ into dist/skills/<id>/, and only when its sources have changed.
//
// Everything but TypeScript, tests and fixtures is copied. A skill with code has a `skill.build.json`:
//   { "steps": [{ "form": "script", "from": ["scripts/a.ts"] }], "skip": ["src/templates"] }
// A step's `form` names a file of skill-forms/. `from` is one source or several; `to` is where a single one goes when
// that is not its own path. `skip` lists files and folders that only the build reads.
import { createHash } from "node:crypto";
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";

const here = dirname(fileURLToPath(import.meta.url));
const root = dirname(here);
const RECIPE = "skill.build.json";
const SHARED = "_shared";
const STAMPS = ".stamps.json";
/** The form that does more for a release than for a start. */
const LONGER = "examples";
const NOT_SHIPPED = /\.tsx?$|\.d\.mts$|\.(?:test|fixture)\.[^/]*$|(?:^|\/)(?:fixtures|__pycache__)\//;

/** The files below a folder, relative to it and with forward slashes. */
export const filesBelow = (folder) =>
  existsSync(folder)
    ? readdirSync(folder, { withFileTypes: true, recursive: true })
        .filter((entry) => entry.isFile())
        .map((entry) =>
          relative(folder, join(entry.parentPath ?? entry.path, entry.name)).replaceAll("\\", "/"),
        )
        .sort()
    : [];

const readJson = (file) => (existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {});
const pathsBelow = (folder) => filesBelow(folder).map((name) => join(folder, name));

export function stampOf(files, base = "") {
  const hash = createHash("sha256").update(base);
  for (const file of files) {
    const { size, mtimeMs } = statSync(file);
    hash.update(`${file}:${size}:${mtimeMs}\n`);
  }
  return hash.digest("hex");
}

async function buildSkill(source, target, { release }) {
  const { steps = [], skip = [] } = readJson(join(source, RECIPE));
  const isSkipped = (name) => [RECIPE, ...skip].some((one) => name === one || name.startsWith(`${one}/`));
  rmSync(target, { recursive: true, force: true });
  for (const name of filesBelow(source)) {
    if (!NOT_SHIPPED.test(name) && !isSkipped(name)) cpSync(join(source, name), join(target, name));
  }
  // In order: a later step may read what an earlier one wrote.
  for (const step of steps) {
    const form = await import(`./skill-forms/${step.form}.mjs`);
    const sources = step.from === undefined ? [undefined] : [step.from].flat();
    await Promise.all(
      sources.map((from) => form.default({ ...step, from }, { root, source, target, release })),
    );
  }
}

/** Answers the ids that it built. `release`: also do what is too slow for a start. */
export async function buildSkills(sources, targets, { release = false } = {}) {
  const ids = readdirSync(sources, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && entry.name !== SHARED)
    .map((entry) => entry.name);
  mkdirSync(targets, { recursive: true });
  for (const name of readdirSync(targets)) {
    if (name !== STAMPS && !ids.includes(name)) rmSync(join(targets, name), { recursive: true });
  }

  const tools = [
    join(here, "skills.mjs"),
    ...pathsBelow(join(here, "skill-forms")),
    join(root, "package-lock.json"),
  ];
  const ground = stampOf([...tools, ...pathsBelow(join(sources, SHARED))]);
  const before = readJson(join(targets, STAMPS));
  const stampOfSkill = (id) => {
    const files = pathsBelow(join(sources, id));
    const short = stampOf(files, ground);
    const { steps = [] } = readJson(join(sources, id, RECIPE));
    if (!steps.some(({ form }) => form === LONGER)) return short;
    const whole = stampOf(files, `${ground} release`);
    // A start takes what a release has made.
    return release || before[id] === whole ? whole : short;
  };
  const stamps = Object.fromEntries(ids.map((id) => [id, stampOfSkill(id)]));
  const stale = ids.filter((id) => before[id] !== stamps[id] || !existsSync(join(targets, id)));
  if (stale.length === 0) return [];

  // A build that fails half way must not pass for the earlier one when its sources are put back.
  const kept = Object.entries(stamps).filter(([id]) => !stale.includes(id));
  writeFileSync(join(targets, STAMPS), JSON.stringify(Object.fromEntries(kept)));
  await Promise.all(stale.map((id) => buildSkill(join(sources, id), join(targets, id), { release })));
  writeFileSync(join(targets, STAMPS), JSON.stringify(stamps));
  return stale;
}
