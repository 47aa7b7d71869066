/*
 * Turns the results of the audits into one number for pass or fail and one text to read. Both
 * entry points take a partial result, so a caller can run some checks and leave out the rest. The
 * counting adds up list lengths, while the text goes through a table with one writer per field,
 * and small formatters turn each entry into a line. Nothing is kept between calls: the lines
 * gather in an array local to the report. What is merely informative, such as ends marked free and
 * overlaps seen in passing, appears in the text but stays out of the number.
 */
import { fixed } from "../geometry/numbers";
import type { ClashEntry } from "./clearances";
import type { CoverageEntry } from "./coverage";
import type { CrowdingEntry } from "./crowding";
import type { FoldEntry, SelfOverlap } from "./folds";
import type { LooseEnd, SeatEntry, Supports, TerminalEntry } from "./holding";
import { unorderedPair } from "./names";
import type { DepthCheck, DepthEntry } from "./order";
import type { WobbleEntry } from "./wobble";

/**
 * An absent field means that its check has no result, which differs from an empty list: the report
 * still prints a heading with a zero for the latter. A new field that holds a list is counted by
 * failures without further work. A new field that holds an object has no length and adds nothing
 * until its lists are named there, as those of supports and depth are.
 */
export interface AuditResult {
  clearance: ClashEntry[];
  apart: ClashEntry[];
  flight: ClashEntry[];
  crowding: CrowdingEntry[];
  cover: CoverageEntry[];
  terminals: TerminalEntry[];
  loose: LooseEnd[];
  folds: FoldEntry[];
  self: SelfOverlap[];
  wobble: WobbleEntry[];
  seats: SeatEntry[];
  supports: Supports;
  depth: DepthCheck;
}

/**
 * Sums list lengths, so each entry weighs one. Two folds, one loose end marked free, one not
 * marked and one sunk pair give 2 + 1 + 1 = 4. The passing list of depth is left out on purpose,
 * while items in its missing list do count.
 */
export function failures({ loose, supports, depth, ...lists }: Partial<AuditResult>): number {
  const counted = [
    ...Object.values(lists),
    loose?.filter(({ free }) => !free),
    ...[supports?.loose, supports?.hanging, supports?.sunk, depth?.problems, depth?.missing],
  ];
  // A check that was not run leaves undefined here, which adds zero.
  return counted.reduce((sum, list) => sum + (list?.length ?? 0), 0);
}

export const counted = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? "" : "s"}`;

const two = (value: number) => fixed(value, 2);
const point = (p: readonly number[]) => `[${p.map((value) => value.toFixed(1)).join(", ")}]`;
const joined = (numbers: readonly number[], decimals: number) =>
  numbers.map((value) => value.toFixed(decimals)).join(",");
/**
 * An empty state gives an empty string, so the line then starts without a gap.
 */
const during = (state: string) => state && `${state}  `;

function clashLine({
  solid,
  kind,
  state,
  tube,
  other,
  clearance,
  need,
  from,
  to,
  length,
  at,
}: ClashEntry): string {
  // For a solid the clearance is negative by the depth it has sunk, hence the flipped sign: -0.4
  // is shown as a depth of 0.4.
  const measure = solid
    ? `sunk ${two(-clearance)} deep`
    : `clearance ${two(clearance)} < ${two(need)}   along ${two(from)}–${two(to)} of ${two(length)}`;
  return `${(solid ? "solid" : kind).padEnd(7)} ${during(state)}${tube}  ×  ${other}   ${measure}   at ${point(at)}`;
}

function terminalLine({ tube, end, d, nearest, low, high, at }: TerminalEntry): string {
  // A limit or distance that is not finite gets a sign of its own, since no number could be
  // printed for it.
  const rim = Number.isFinite(high) ? `${two(low)}…${two(high)}` : "-";
  return `${tube} ${end}  ${Number.isFinite(d) ? two(d) : "∞"} from ${nearest} (rim ${rim})   at ${point(at)}`;
}

const looseLine = ({ state, tube, end, at }: LooseEnd) =>
  `${state}  ${tube} ${end} touches nothing that moves with it   at ${point(at)}`;

function foldLine(entry: FoldEntry): string {
  // A pinch is judged against twice the width: at a width of 3 the bend is reported as under 6.
  // Other kinds set the turn on screen against the real turn in space.
  const how =
    entry.kind === "pinch"
      ? `round a ${two(entry.radius)} px bend, under ${two(2 * entry.width)} px for a ${two(entry.width)} px tube`
      : `for ${entry.realTurn.toFixed(0)}° in 3D`;
  return `${entry.name}  turns ${entry.flatTurn.toFixed(0)}° on screen ${how}   at ${point(entry.at)}`;
}

function depthLine({
  cycle,
  label,
  front,
  frontKey,
  back,
  backKey,
  area,
  against,
  depth,
  at,
}: DepthEntry): string {
  // Items are painted in rising order of key, so a front key of 1 and a back key of 3 mean that
  // the item behind is painted over the nearer one.
  const who = `${front} (k ${two(frontKey)}) is in front of ${back} (k ${two(backKey)}) but drawn first`;
  const size = `${two(area)} px²${against ? ` (${two(against)} px² the other way)` : ""}`;
  return `${cycle ? "cycle " : "order "} ${label}  ${who}   ${size}, up to ${two(depth)} nearer, at ${joined(at, 1)}`;
}

const selfLine = ({ name, radius, width, at, screen }: SelfOverlap) =>
  `${name}  its outline folds back on screen: the line turns on a ${two(radius)} px radius, ` +
  `under its ${two(width)} px half-width   at ${point(at)}, screen ${joined(screen, 1)}`;

const wobbleLine = ({ name, at, from, to }: WobbleEntry) =>
  `${name}  dr/ds turns at s = ${at.join(", ")} on the run ${two(from)}–${two(to)}; give it an analytic profile and smooth.slope`;

const seatLine = ({ name, piece, host, hostPiece }: SeatEntry) =>
  `${name} (${piece}) is cut to ${host} (${hostPiece}); apart, its cut base is on show`;

const coverLine = ({ name, share, drawn, shapes }: CoverageEntry) =>
  `${name}  its shapes cover ${Math.round(share * 100)}% of its drawing ` +
  `(drawn ${joined(drawn, 0)}, recorded ${joined(shapes, 0)}); record the true shape of what you draw`;

function crowdingLine({ state, a, where, b, gap, depth, screen }: CrowdingEntry): string {
  // A negative gap is the amount by which the outlines overlap; zero still reads as apart.
  const outlines = gap < 0 ? `overlap ${two(-gap)}` : `${two(gap)} apart`;
  return `${during(state)}${a} ${where}  ×  ${b}   outlines ${outlines} px, ${two(depth)} apart in depth   at screen ${joined(screen, 1)}`;
}

const passingLine = ({ cycle, label, front, back, area }: DepthEntry) =>
  `${cycle ? "cycle " : "unorderable"} ${label}  ${front} / ${back}   ${two(area)} px²`;

function passingHeading(passing: DepthEntry[]): string {
  // The set counts entries with the same unordered pair once, so the heading can give fewer pairs
  // than there are lines below it. A pair that occurs both inside and outside a cycle counts in
  // both numbers.
  const pairs = (cycles: boolean) =>
    new Set(
      passing.filter(({ cycle }) => cycle === cycles).map(({ front, back }) => unorderedPair(front, back)),
    ).size;
  return `in passing (uniform explode states only, not failing): ${pairs(true)} interlocked pairs, ${pairs(false)} pairs no linear key can order`;
}

/** `limit` caps the lines under each heading; the heading counts them all. */
export function report(result: Partial<AuditResult>, { limit = 4000 } = {}): string {
  const lines: string[] = [];
  const list = <Entry>(entries: Entry[], lineOf: (entry: Entry) => string) => {
    for (const entry of entries.slice(0, limit)) lines.push(`  ${lineOf(entry)}`);
  };
  const section = <Entry>(
    entries: Entry[],
    heading: (count: number) => string,
    lineOf: (entry: Entry) => string,
  ) => {
    // The heading is written for an empty list too, so a check that found nothing still shows that
    // it ran.
    lines.push(heading(entries.length));
    list(entries, lineOf);
  };
  const problems = (name: string) => (n: number) => `${name}: ${counted(n, "problem")}`;

  // In this order. Whatever is counted as a failure has to be named here too.
  const sections: { [Name in keyof AuditResult]: (part: AuditResult[Name]) => void } = {
    // The mapped type makes a field of the result without a writer a compile error, and the order
    // of these keys is the order of the text.
    clearance: (clashes) => section(clashes, problems("clearance"), clashLine),
    apart: (clashes) => section(clashes, problems("clearance apart"), clashLine),
    terminals: (ends) => section(ends, (n) => `terminals: ${counted(n, "end")} not on a mount`, terminalLine),
    loose: (ends) =>
      section(
        ends.filter((end) => !end.free),
        (n) => `loose ends: ${n}`,
        looseLine,
      ),
    folds: (folds) => section(folds, (n) => `screen folds: ${n}`, foldLine),
    // Three lists share one heading, and the limit applies to each of them separately.
    supports({ loose, hanging, sunk }) {
      const counts = [
        counted(loose.length, "unsupported solid"),
        counted(hanging.length, "hanging tube"),
        counted(sunk.length, "sunk pair"),
      ];
      lines.push(`support: ${counts.join(" · ")}`);
      list(loose, (name) => `loose   ${name}`);
      list(hanging, (name) => `hanging ${name}`);
      list(sunk, ({ a, b, depth }) => `sunk    ${a} × ${b}   ${two(depth)} deep`);
    },
    depth: (depth) => section(depth.problems, problems("depth order"), depthLine),
    flight: (clashes) => section(clashes, (n) => `through in mid-flight: ${counted(n, "pair")}`, clashLine),
    self: (overlaps) =>
      section(
        overlaps,
        (n) => `self-overlap: ${counted(n, "chunk")} whose outline crosses itself on screen`,
        selfLine,
      ),
    wobble: (profiles) =>
      section(
        profiles,
        (n) => `wobble: ${counted(n, "smoothed profile")} whose slope turns between its ends`,
        wobbleLine,
      ),
    seats: (seats) => section(seats, (n) => `saddles off their host apart: ${n}`, seatLine),
    cover: (items) =>
      section(
        items,
        (n) =>
          `stand-in shapes: ${counted(n, "item")} whose recorded shape covers too little of what it draws`,
        coverLine,
      ),
    crowding: (pairs) =>
      section(
        pairs,
        (n) => `crowding: ${counted(n, "pair")} where a bend or end touches another line on screen`,
        crowdingLine,
      ),
  };
  // The defaults come first, so lists in the given depth replace them. With the empty clearance
  // list below, this makes those two headings appear even when the caller passes neither.
  const depth = { problems: [], passing: [], missing: [], ...result.depth };
  const whole: Partial<AuditResult> = { ...result, clearance: result.clearance ?? [], depth };
  // The type parameter ties the part to its own writer; with a plain union of names the compiler
  // could not match the two.
  function write<Name extends keyof AuditResult>(name: Name) {
    const part = whole[name];
    if (part) sections[name](part);
  }
  for (const name of Object.keys(sections) as (keyof AuditResult)[]) write(name);

  const { passing, missing } = depth;
  const free = result.loose?.filter((end) => end.free) ?? [];
  if (passing.length) section(passing, () => passingHeading(passing), passingLine);
  // These names are cut at twenty whatever the limit is, but the number before them covers all.
  if (missing.length)
    lines.push(`items with no shape: ${missing.length}  ${missing.slice(0, 20).join(", ")}`);
  if (free.length)
    section(
      free,
      (n) => `free ends apart (marked free, not failing): ${n}`,
      ({ tube, end, at }) => `${tube} ${end}   at ${point(at)}`,
    );
  return lines.join("\n");
}
