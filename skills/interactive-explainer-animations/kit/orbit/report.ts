/*
 * Turns an audit result into text and, from the command line, into an exit status. Each report
 * line prints its full count, followed by entries cut to a limit, so a long list still shows its
 * true size. The figures and order changes that follow are information only; the verdict rests on
 * the entries of the report lines.
 */
import type { AuditRecorder } from "../audit";
import { interlockText } from "../compiler/pair-proof";
import type { SceneRecord } from "../compiler/records";
import type { Projection } from "../geometry/camera";
import { fixed } from "../geometry/numbers";
import { complaintAbout, type OrbitOptions, orbit } from "./orbit";
import { LINE_NAMES, type OrbitLine, type OrbitResult } from "./result";

/** The agent sees only the start of a long output, and the verdict comes last. */
const MOST = { entries: 40, cycles: 20, changes: 20 };

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? "" : "s"}`;

/**
 * States that share a layer and the same list of parts become one text. The states named are the
 * first and last recorded, which need not be neighbours, and the advice comes from the first.
 */
function cycleTexts(cycles: OrbitResult["cycles"]): string[] {
  const groups = new Map<string, OrbitResult["cycles"]>();
  for (const cycle of cycles) {
    const key = `${cycle.layer}: ${cycle.parts.join(", ")}`;
    // push returns the new length, which is never nullish, so `set` runs only for a key not seen
    // before.
    groups.get(key)?.push(cycle) ?? groups.set(key, [cycle]);
  }
  return [...groups].slice(0, MOST.cycles).map(([key, entries]) => {
    const { state, split } = entries[0];
    const advice = split
      ? `split ${split.part} on n = (${split.n.map((part) => fixed(part, 3)).join(", ")}), d = ${fixed(split.d, 3)} ` +
        `(the plane of the cycle edge with the largest margin, ${split.a} × ${split.b})`
      : "split one of them (T.split) on the plane of the cycle edge with the largest margin";
    return `${key} in ${counted(entries.length, "state")} from ${state} to ${entries.at(-1)!.state}: ${advice}`;
  });
}

function entryTexts(result: OrbitResult, line: OrbitLine): string[] {
  const first = <Entry>(entries: Entry[]) => entries.slice(0, MOST.entries);
  switch (line) {
    case "separation":
      return first(result.separation).map(interlockText);
    case "unseparated":
      return first(result.unseparated).map(
        ({ state, a, b, margin, framed }) =>
          `${state}  ${a} × ${b} margin ${fixed(margin, 2)} while their hulls overlap` +
          (framed ? " (framed plane: the build's poses() missed this motion; add it to poses())" : ""),
      );
    case "cycles":
      return cycleTexts(result.cycles);
    case "forced":
      return first(result.forced).map(
        ({ state, layer, forced }) => `${state}  ${layer}: ${counted(forced, "forced pick")}`,
      );
    case "swaps":
      return first(result.swaps).map(
        ({ layer, a, b, at, area }) =>
          `${layer}: ${a} / ${b} swap at ${at} while overlapping ${fixed(area, 2)} px²`,
      );
    case "rigid":
      return first(result.rigid).map(({ kind, text }) => `${kind}  ${text}`);
    case "continuity":
      return first(result.continuity).map(({ part, group, at, m }) => {
        // `m` holds either step measures or a halving text. Texts are always shown, numbers only
        // above zero, so the entry names just what changed.
        const fields = Object.entries(m).flatMap(([field, value]) =>
          typeof value === "string"
            ? [`${field} ${value}`]
            : value > 0
              ? [`${field} ${fixed(value, 3)}`]
              : [],
        );
        return `${part} (${group}) at ${fixed(at, 3)}: ${fields.join(", ")}`;
      });
    // The lines left over all hold entries with a ready `text`, and the compiler checks that
    // through the type of `line`.
    default:
      return first(result[line]).map(({ text }) => text);
  }
}

export function orbitReport(result: OrbitResult): string {
  const { stats } = result;
  const { worst, halvingFails, halvingChecked } = stats.continuity;
  // A line reads "skipped" only while it is empty; entries, if there are some, take precedence and
  // are counted.
  const isSkipped = (line: OrbitLine) => result.skipped.includes(line) && !result[line].length;
  // With 55 entries under `swept` the heading says 55 and 40 texts follow. The heading of `cycles`
  // counts states, not the merged groups below it.
  const blocks = LINE_NAMES.flatMap((line) => [
    `${line}: ${isSkipped(line) ? "skipped" : result[line].length}`,
    ...entryTexts(result, line).map((text) => `  ${text}`),
  ]);
  const smoothness = [
    `worst tone step ${worst.q}`,
    `worst birth ${fixed(worst.birth, 2)} px²`,
    `worst dot α step ${fixed(worst.dot, 3)}`,
    `worst faded α step ${fixed(worst.fade, 3)}`,
    `merges ${worst.merge}`,
    `outline motion over bound ${fixed(worst.motion, 3)} px`,
    `halving ${halvingFails} of ${halvingChecked}`,
  ];
  const counts = [
    `order changes: ${stats.changes} states with swaps`,
    `${stats.orderStates} order states`,
    `${stats.posedStates} posed states`,
    `${stats.planes} planes (tightest margin ${fixed(stats.tightest, 3)})`,
    `depth oracle ${stats.depthStates} states, ${stats.depthPairs} overlapping pairs`,
  ];
  return [
    ...blocks,
    ...(isSkipped("continuity") ? [] : [smoothness.join(" · ")]),
    counts.join(" · "),
    ...result.changes
      .slice(0, MOST.changes)
      .map(
        ({ family, x, count, pairs }) =>
          `  ${family} at ${fixed(x, 3)}: ${counted(count, "pair")} reorder (${pairs.join("; ")})`,
      ),
    `turn audit · ${fixed(stats.seconds, 2)} s`,
  ].join("\n");
}

/**
 * Sums entries over all report lines. Reordered pairs in `changes` are not a report line, so they
 * never fail the audit, and a skipped line adds only what it holds.
 */
export const orbitFailures = (result: OrbitResult) =>
  LINE_NAMES.reduce((sum, line) => sum + result[line].length, 0);

function verdictOf(result: OrbitResult): string {
  const { skipped, quick } = result;
  const problems = orbitFailures(result);
  // For only = ["rigid"] the note says 14 lines were skipped: of the 16, `separation` and `rigid`
  // remain.
  const notes = [
    ...(skipped.length ? [`${counted(skipped.length, "line")} skipped by only`] : []),
    ...(quick ? ["quick run, undersampled: the full run is the proof"] : []),
  ].join("; ");
  // Problems outrank the notes. Without problems a skipped line makes the verdict "partial", even
  // in a quick run, and "passed" is kept for a full run with nothing left out.
  if (problems) return `turn audit failed: ${counted(problems, "problem")}${notes && ` (${notes})`}`;
  return notes
    ? `turn audit ${skipped.length ? "partial" : "quick"}: no problems in what ran (${notes})`
    : "turn audit passed";
}

/** With the switch on the command line: prints the report, and makes the exit status 1 on a problem. The build goes on. */
export function orbitOrExit(
  T: SceneRecord,
  R?: AuditRecorder | null,
  P?: Projection,
  {
    flag = "--audit",
    argv = process.argv,
    ...options
  }: OrbitOptions & { flag?: string; argv?: readonly string[] } = {},
): OrbitResult | null {
  // Without the switch nothing runs and the exit status is untouched. Null is also returned for an
  // unknown check name, but then the status is 1.
  if (!argv.includes(flag)) return null;
  // Tested before orbit is called, since orbit would refuse the same list; here it becomes a
  // printed message instead.
  const complaint = complaintAbout(options.only);
  // An undefined R or P falls back to the scene's own through orbit's defaults, whereas a null R
  // is passed on as null.
  const result = complaint ? null : orbit(T, R, P, options);
  console.log(result ? `${orbitReport(result)}\n${verdictOf(result)}` : `turning: ${complaint}`);
  // The status is only ever set to 1, so a pass does not erase a failure noted earlier in the
  // process.
  if (!result || orbitFailures(result)) process.exitCode = 1;
  return result;
}
