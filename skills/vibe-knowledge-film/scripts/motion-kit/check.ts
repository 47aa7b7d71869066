// Measures the motion of the example scenes. List your own scene in SCENES to have it measured too.
import { brake, coin, naiveBrakeCamera } from "./examples";
import type { Scene } from "./examples/board";
import { checks } from "./motion";

const SCENES = [coin, brake];
const [W, H, FPS] = [1280, 720, 24];
let failed = 0;

function report(passes: boolean, message: string) {
  if (!passes) failed++;
  console.log(`${passes ? "PASS" : "FAIL"} ${message}`);
}

/**
 * Position may never jump by 0.5 or more, not even at a contact; a contact only lifts the limit on
 * the velocity. That limit grows with speed: up to a speed of 50 it is 4, at 300 it is 24.
 */
const isContinuous = (records: ReturnType<typeof checks.continuity>, contacts: number[] = []) =>
  records.every(({ t, posJump, velJump, speed }) => {
    const isContact = contacts.some((contact) => Math.abs(contact - t) < 1e-9);
    return posJump < 0.5 && (isContact || velJump < Math.max(4, 0.08 * speed));
  });

/**
 * Puts one scene through five checks, each reported on its own, so a failed one does not keep the
 * later ones from running.
 */
function checkScene({
  name,
  duration,
  pauses,
  contacts = [],
  handoffs,
  track,
  camera,
  state,
  movers,
}: Scene) {
  console.log(`\n# ${name}`);
  // A hand-off such as [0.8, 0.8] names one instant twice; the set measures and prints it once.
  const times = [...new Set(handoffs.flat())];
  const joints = checks.continuity(track, times);
  const jumps = joints.map(
    ({ posJump, velJump, speed }) =>
      `[dp ${posJump.toFixed(3)} dv ${velJump.toFixed(1)} v ${speed.toFixed(0)}]`,
  );
  report(
    isContinuous(joints, contacts),
    `carried object continuous at ${times.join(", ")} s (velocity may change only at declared contacts ${JSON.stringify(contacts)})  ${jumps.join(" ")}`,
  );

  const keys = camera.keys.map(({ t }) => t).filter((t) => t > 0 && t < duration);
  report(
    isContinuous(checks.continuity(camera, keys)),
    `camera continuous through keys ${keys.join(", ")} s`,
  );

  // Only a hand-off with a length can hide a stop, so instants such as [1.8, 1.8] are left out. Of
  // the coin's three, [2.35, 3.1] remains; the brake has none and passes on an empty list.
  const windows = handoffs.filter(([a, b]) => b > a).map(([a, b]) => checks.handoffDip(track, a, b));
  const speeds = windows.map(
    ({ a, b, minSpeed, endSpeed }) => `[${a}-${b}: min ${minSpeed.toFixed(0)} / ends ${endSpeed.toFixed(0)}]`,
  );
  report(!windows.some(({ dip }) => dip), `no stop-and-restart inside hand-offs  ${speeds.join(" ")}`);

  const { equal, samples } = checks.seekDeterminism(
    state,
    Array.from({ length: FPS * duration }, (_, f) => f / FPS),
  );
  report(equal, `shuffled + repeated seeks give identical state (${samples} frames)`);

  // The span ends one frame early because `stalls` compares each frame with the next one: at 24
  // fps the last comparison of an 8 s scene reaches exactly 8.
  const spans = checks.stalls((t) => movers(t, W, H), { t0: 0, t1: duration - 1 / FPS, fps: FPS, pauses });
  const found = spans.length > 0 ? ` found ${JSON.stringify(spans)}` : "";
  report(
    !found,
    `no undeclared still span > 0.75 s (declared reading pauses: ${JSON.stringify(pauses)})${found}`,
  );
}

for (const scene of SCENES) checkScene(scene);

console.log("\n# control: every camera leg eases in from zero and stops (should be flagged)");
/**
 * Each window is centred on a key where the naive camera has velocity 0, and the middle one of its
 * 49 samples falls on that key. This check passes only if all three windows are flagged, which
 * shows that the dip test can fail at all.
 */
const control = [1.2, 2.3, 3.4].map((key) => checks.handoffDip(naiveBrakeCamera(), key - 0.2, key + 0.2));
const dips = control.map(
  ({ minSpeed, endSpeed }) => `[min ${minSpeed.toFixed(1)} / ends ${endSpeed.toFixed(0)}]`,
);
report(
  control.every(({ dip }) => dip),
  `checker flags the stop-and-restart camera  ${dips.join(" ")}`,
);

console.log(
  failed
    ? `\n${failed} check(s) failed`
    : "\nall numeric checks passed (visual smoothness still needs a continuous look at target fps)",
);
process.exitCode = failed ? 1 : 0;
