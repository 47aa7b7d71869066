/*
 * Counts how many comparisons a built scene fails against the static kit, without a browser. A
 * control with one displaced prism runs first, then prisms, rounds and tubes are compared at all
 * the angles, so the answer lies between 0 and 4.
 */
import { CommandError } from "../../../_shared/front";
import { times } from "../../kit/geometry/numbers";
import { loadBuild } from "../build-module";
import { identity, rounds, tubes } from "../turn-fidelity";
import { CAUGHT, MISSED } from "./mode";

/** Answers the number of failures. */
export async function fidelity(path: string, angles = times(12, (i) => 7 + 30 * i)): Promise<number> {
  const { T, P } = await loadBuild(path);
  if (!P) throw new CommandError(`${path} must export P, its projection`);
  let failures = 0;
  const plant = T.parts.find(({ kind, group }) => kind === "prism" && group?.kind === "turn")?.name;
  if (plant) {
    // A pass is the bad result here: it means that the displaced prism went unnoticed.
    const { pass } = identity(T, P, angles.slice(0, 2), { plant });
    console.log(`control (${plant} drawn 2° off): ${pass ? MISSED : CAUGHT}`);
    if (pass) failures++;
  }
  for (const [name, compare] of Object.entries({ prisms: identity, rounds, tubes })) {
    const { pass, text, worst } = compare(T, P, angles);
    console.log([text, ...worst.map((line) => `  ${line}`), ...(pass ? [] : [`${name} FAILED`])].join("\n"));
    if (!pass) failures++;
  }
  return failures;
}
