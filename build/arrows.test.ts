/*
 * Holds the folders of the program to their order of dependence. The first test plants small files
 * in a temporary folder, runs the linter there with the overrides of the project and compares the
 * files it refuses with two tables. The tests after it read the real sources, turn relative
 * imports into pairs of folders, measure those pairs against a table of floors and search them for
 * circles. The last one scans the source text for one way of writing a spread. They share only
 * constants and helpers, so none depends on another having run.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, posix } from "node:path";
import { expect, onTestFinished, test } from "vitest";

const root = join(import.meta.dirname, "..");
/**
 * Read as plain JSON while the tests load, so a comment in biome.json would stop them all.
 */
const settings = JSON.parse(readFileSync(join(root, "biome.json"), "utf8"));

/**
 * The results are matched by file name, so a file may stand only once in both tables together.
 */
const IMPORTS: [file: string, from: string, allowed: boolean][] = [
  ["main/media/a.ts", "../../host/browser/find", true],
  ["main/media/b.ts", "../../common/records/agent", true],
  ["main/drama/b.ts", "../../plugins/sdk/index", false],
  ["main/chat-bots/a.ts", "../plugins/store", true],
  ["main/chat-bots/deep/a.ts", "../../plugins/store", true],
  ["main/mcp/a.ts", "../../pages/shell", false],
  ["main/stages/a.ts", "../plugins/store", true],
  ["main/stages/b.ts", "../../plugins/sdk/index", false],
  ["common/a.ts", "../main/settings", false],
  ["pages/shell/a.ts", "../../host/index", false],
  ["pages/canvas/view/a.ts", "../groups/inner", false],
  ["plugins/one/a.ts", "../../pages/shell/toast", false],
  ["skills/one/scripts/a.mjs", "../../../common/values", false],
];

/** What only Node.js has: types and module tests know it everywhere, pages do not. */
const GLOBALS: [file: string, name: string, allowed: boolean][] = [
  ["common/b.ts", "Buffer", false],
  ["pages/shell/b.ts", "process", false],
  ["plugins/one/b.ts", "setImmediate", false],
  ["common/b.test.ts", "Buffer", true],
  ["main/base/a.ts", "process", true],
];

test("the linter refuses what pages do not have and imports that run against the arrows, and nothing else", () => {
  const dir = mkdtempSync(join(tmpdir(), "kelvo-arrows-"));
  onTestFinished(() => rmSync(dir, { recursive: true }));
  // Only the overrides go along; whatever else biome.json sets has no part in the result.
  writeFileSync(join(dir, "biome.json"), JSON.stringify({ overrides: settings.overrides }));
  const planted = [
    ...IMPORTS.map(([file, from]) => [file, `export { x } from "${from}";\n`]),
    ...GLOBALS.map(([file, name]) => [file, `export const x = ${name};\n`]),
  ];
  for (const [file, source] of planted) {
    mkdirSync(dirname(join(dir, file)), { recursive: true });
    writeFileSync(join(dir, file), source);
  }
  const linter = join(root, "node_modules/@biomejs/biome/bin/biome");
  const args = [linter, "lint", "--reporter=github", "--max-diagnostics=none"];
  // The exit status is not looked at, since a linter that finds errors ends with a failure here as
  // it should.
  const { stdout } = spawnSync(process.execPath, args, { cwd: dir, encoding: "utf8" });
  // The single dot after the random name stands for either slash:
  // `file=/tmp/kelvo-arrows-Ab12Cd/common/b.ts,line=1` gives `common/b.ts`.
  const refused = [
    ...stdout.matchAll(/noRestricted(?:Imports|Globals),file=[^,]*kelvo-arrows-\w+.([^,]+)/g),
  ].map(([, file]) => file);
  const forbidden = [...IMPORTS, ...GLOBALS].filter(([, , allowed]) => !allowed).map(([file]) => file);
  // Compared as sorted lists, not as sets: a lawful file that is refused fails the test, and so
  // does one reported twice.
  expect(refused.map((file) => file.replaceAll("\\", "/")).sort()).toEqual(forbidden.sort());
});

/** From the ground up. A folder imports only its own floor and those below. */
const FLOORS: Record<string, string> = {
  main: `channels settings base
    | account gateway chat media documents stores workspace skills shell
    | video analysis viral quickcut gallery
    | agent
    | drama ideas plugins browser connectors
    | schedules chat-bots mcp
    | stages | services | index launcher`,
  "pages/canvas": `core
    | project view gestures groups nodes commands links
    | generation toolbar
    | import image-tools video-tools planners subjects quickcut panels
    | operations
    | modules api index`,
};

/**
 * `file` is relative to the base folder; `from` and `to` are the first parts of their paths, as
 * partOf gives them.
 */
interface Import {
  file: string;
  from: string;
  to: string;
}

/**
 * Paths relative to the folder, with forward slashes on every system; `a.test.ts` and
 * `a.fixture.ts` are left out.
 */
const sources = (folder: string) =>
  readdirSync(join(root, folder), { recursive: true, encoding: "utf8" })
    .map((name) => name.replaceAll("\\", "/"))
    .filter((name) => /(?<!\.test|\.fixture)\.tsx?$/.test(name));

/** Which folder imports which; a file that lies in none counts as one. */
const importsWithin = (base: string): Import[] =>
  sources(base).flatMap((file) =>
    [...readFileSync(join(root, base, file), "utf8").matchAll(/(?:from|import) "(\.[^"]*)"/g)]
      .map(([, path]) => posix.join(posix.dirname(file), path))
      .filter((path) => !path.startsWith("..") && !/\.(css|html|json)$/.test(path))
      .map((path) => ({ file, from: partOf(file), to: partOf(path) }))
      .filter(({ from, to }) => from !== to),
  );
/**
 * `chat/view.ts` becomes `chat` and `index.ts` becomes `index`, so an import with or without its
 * ending names the same part.
 */
const partOf = (path: string) => path.split("/")[0].replace(/\.ts$/, "");

for (const [base, table] of Object.entries(FLOORS)) {
  // In `main`, `base` gets height 0, `chat` 1, `agent` 3 and `index` 8.
  const floors = table.split("|").map((floor) => floor.trim().split(/\s+/));
  const heightOf = (part: string) => floors.findIndex((floor) => floor.includes(part));

  test(`in ${base}/ every folder has its floor, and none looks up`, () => {
    const parts = new Set(sources(base).map(partOf));
    // A part that the table lacks has height -1 and, as the target of an import, would pass for
    // the lowest floor. So the table must be complete before the comparison below means anything.
    expect([...parts].filter((part) => heightOf(part) < 0)).toEqual([]);
    // `agent` (3) may import `chat` (1) but not `drama` (4). Equal heights pass here; circles
    // among neighbours are left to the next test.
    const up = importsWithin(base).filter(({ from, to }) => heightOf(to) > heightOf(from));
    expect(up.map(({ file, to }) => `${file} → ${to}`)).toEqual([]);
  });
}

// `common` has no floors and is searched for circles only.
for (const base of [...Object.keys(FLOORS), "common"]) {
  test(`no folders of ${base}/ import each other, not even by way of a third`, () => {
    const imports = new Map<string, Set<string>>();
    for (const { from, to } of importsWithin(base))
      imports.set(from, (imports.get(from) ?? new Set()).add(to));
    // Follows the imports in depth, with `way` as the path so far. For a → b → c → a, the search
    // from a reports it, while the one from b stops at a, which comes before b.
    const circles = (way: string[]): string[] =>
      [...(imports.get(way.at(-1)!) ?? [])].flatMap((next) => {
        if (next === way[0]) return [[...way, next].join(" → ")];
        // Each circle is told once, from its first folder in the alphabet.
        return next < way[0] || way.includes(next) ? [] : circles([...way, next]);
      });
    expect([...imports.keys()].flatMap((folder) => circles([folder]))).toEqual([]);
  });
}

test("no record holds a spread of a record written on the spot, whose names nobody would check", () => {
  // A folder that is renamed or removed must change here too, since readdirSync throws on a
  // missing one.
  const found = [
    "build",
    "common",
    "host",
    "main",
    "pages",
    "plugins",
    "practice",
    "skills",
    "tests",
  ].flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, encoding: "utf8" })
      .filter((name) => /\.(ts|tsx|mjs)$/.test(name))
      .map((name) => join(folder, name))
      // In the markup of a component it is the way to pass many values.
      .filter((file) => /(?<!\{)\.\.\.\{/.test(readFileSync(join(root, file), "utf8"))),
  );
  expect(found).toEqual([]);
});
