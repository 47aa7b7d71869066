// The built page scripts in one scope, as the studio loads them, with a painter that only takes notes.
import { readFileSync } from "node:fs";
import { createContext, runInContext } from "node:vm";
import { builtFile } from "../../_shared/folder.fixture";

/**
 * Reads the built file, not its source, so a build has to come first.
 */
export const shipped = (name: string) => readFileSync(builtFile(`watercolor-ink-animation/${name}`), "utf8");

export const KIT = ["core", "pebbo", "timeline", "karaoke", "sheets"].map(
  (name) => `template/src/${name}.js`,
);
export const EXAMPLE = ["config", "lw_set", "lw_shots"].map(
  (name) => `references/examples/lenwick/${name}.js`,
);

/** A shape or a stroke. `at` are its points on the frame. */
export interface Mark {
  pts: number[][];
  at: number[][];
  /**
   * True when the transform flips the shape: after scale(-1, 1) the test is -1 < 0.
   */
  mirrored: boolean;
  wash?: string;
  fill?: string;
  ink?: string | null;
  brush?: string;
}

export function openStage(config = "template/src/config.js", scenes: string[] = []) {
  // In the canvas order a, b, c, d, e, f, so x becomes a*x + c*y + e.
  let matrix = [1, 0, 0, 1, 0, 0];
  const saved: number[][] = [];
  // A shift of 0 leaves the translation out, as a direction needs. Under [2, 0, 0, 2, 10, 0] the
  // point [3, 4] lands on [16, 8], the direction on [6, 8].
  const place = ([x, y]: number[], shift = 1) =>
    [0, 1].map((i) => matrix[i] * x + matrix[i + 2] * y + matrix[i + 4] * shift);
  // The new array is complete before it is assigned, so all three calls still see the old matrix.
  // As it is replaced and not altered, `save` can keep it without a copy.
  const transform = (a: number[], b: number[], origin = [0, 0]) =>
    (matrix = [...place(a, 0), ...place(b, 0), ...place(origin)]);
  const calls: any[][] = [];
  const known: Record<string, unknown> = {
    save: () => saved.push(matrix),
    restore: () => (matrix = saved.pop()!),
    translate: (x: number, y: number) => transform([1, 0], [0, 1], [x, y]),
    scale: (x: number, y: number) => transform([x, 0], [0, y]),
    rotate: (a: number) => transform([Math.cos(a), Math.sin(a)], [-Math.sin(a), Math.cos(a)]),
    // Spreading counts code points, so a character stored as two units is still 64 wide.
    measureText: (text: string) => ({ width: 64 * [...text].length }),
  };
  // An unknown name becomes a function that notes its call. The y is meant for text calls, whose
  // third argument is y; with fewer arguments it is NaN. Assigned properties land in `known` and
  // read back from there.
  const context = new Proxy(known, {
    get: (own, name: string) =>
      own[name] ??
      ((...args: any[]) => calls.push([name, ...args, { y: place([960, args[2]])[1], size: matrix[0] }])),
  });
  const marks: Mark[] = [];
  const note = (pts: number[][], style: object) =>
    marks.push({
      ...style,
      pts,
      at: pts.map((point) => place(point)),
      mirrored: matrix[0] * matrix[3] < matrix[1] * matrix[2],
    });
  const scope = createContext({ document: { createElement: () => ({ getContext: () => context }) }, note });
  const run = (code: string) => runInContext(code, scope);
  for (const name of [config, ...KIT, ...scenes]) run(shipped(name));
  // Has to follow the kit, whose own definitions would otherwise replace these.
  run("paintAt = note; inkLine = (pts, sw, ink, brush) => note(pts, { sw, ink, brush }); glow = () => {};");

  // The list is emptied and used again for each run, so callers get a copy that the next run can't
  // change.
  function taking<Note>(notes: Note[], code: string, t: number): Note[] {
    notes.length = 0;
    run(`setClock(${t}); resetBoil(); ${code}`);
    if (saved.length > 0) throw new Error(`${code} left a transform open`);
    return [...notes];
  }
  return {
    run,
    /** With numbers rounded to three places. */
    value: (code: string) =>
      JSON.parse(
        JSON.stringify(run(`(${code})`), (_, one) =>
          typeof one === "number" ? Number(one.toFixed(3)) : one,
        ),
      ),
    marksOf: (code: string, t = 1) => taking(marks, code, t),
    callsOf: (code: string, t = 1) => taking(calls, code, t),
  };
}

/**
 * Measures the points on the frame; the width of a stroke is not added.
 */
export function boxOf({ at }: Mark) {
  const [xs, ys] = [0, 1].map((axis) => at.map((point) => point[axis]));
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y };
}
