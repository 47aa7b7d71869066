import { awaitedFor, filmsToCome } from "../../../../../common/models/unused-inputs";
import { buildExecutionSchedule } from "../../../../../common/planning/long/director-plan";
import { audioSourceOf } from "../../../../../common/planning/long/records";
import { friendlyMessage } from "../../../../friendly-message";
import type { Canvas } from "../../../core/canvas";
import { mayPay } from "../../../generation/access";
import { GENERATION_LIMIT_MAX, runConcurrentPool } from "../../../generation/pool";
import { wasOrdered } from "../../../generation/video-request";
import { asOneStep, holdGroup } from "../../group-work";
import { isShotPending, isShotReady } from "../../shot-runs";
import { isLongFilm, type LongNode, type LongWork, longformShots, longShotById, numbersOf } from "../group";
import { stitchHeldGroup } from "../stitch";
import { prepareContinuationContext, recompile } from "./continuation";
import { makeNode, whileRunning } from "./making";
import { ensureHardCutKeyframesReady, ensureStoryBibleReady, picturesToBuy } from "./pictures";
import { isMadeOrComing, lendersOf, tryLockGroupVoicesFromSeedShot } from "./voice-cuts";
import { ensureLongfilmVoiceBank } from "./voice-samples";
import { hasVoices, renewOrder, waitingSpeakers } from "./voice-wiring";
import { voicedPeople } from "./whose-voice";

/* From the user's confirmation to the stitched film. It holds the group all the while, and knows its shots by their ids. */

export const RUNNING = "running";
const NO_KEY = "还没有配置 mirabo API Key：长片要先能出图、出片，才能逐段接起来";
const STAGGER_MS = 350;

interface Run {
  canvas: Canvas;
  work: LongWork;
  isFilm: boolean;
  /** The shots that the user has agreed to pay for and that have not been sent. */
  due: Set<string>;
  /** Whose earlier film may still come, but was ordered with something else. */
  reworded: Set<string>;
}

/** Asked before a run changes anything: whatever goes on from another gets a new beginning each time. */
export async function rewordedIn(canvas: Canvas, held: Pick<LongWork, "read">): Promise<Set<string>> {
  const shots = await held.read((group) =>
    longformShots(canvas, group).filter((shot) => shot.orderedAs && !wasOrdered(shot, canvas)),
  );
  return new Set(shots?.map(({ id }) => id));
}

const modeOf = (group: LongNode) => (isLongFilm(group) ? group.longform.mode || "hybrid" : "anchor");

export function chainsOf(canvas: Canvas, group: LongNode): LongNode[][] {
  const shots = longformShots(canvas, group);
  const joins = shots.map(({ longform }) => ({ transitionType: longform.transitionType }));
  return buildExecutionSchedule(joins, modeOf(group)).map((chain) => chain.map((at) => shots[at]));
}

/** One after the other, as far as they succeed. `finished` hears of each, also of those that were there before. */
export async function runChain(run: Run, chain: LongNode[], finished?: (id: string) => unknown) {
  const { canvas, work, due } = run;
  let previous: string | undefined;
  for (const { id } of chain) {
    // Whoever ordered it meanwhile has paid for it: it is not bought again, whatever becomes of it.
    if (await whileRunning(canvas, work, id)) due.delete(id);
    const now = await work.read(() => {
      const shot = longShotById(canvas, id);
      return shot ? { isReady: isShotReady(shot), isDue: due.has(id) && isShotPending(canvas, shot) } : null;
    });
    if (now === null) continue;
    if (!now?.isReady) {
      if (!now?.isDue) return;
      due.delete(id);
      if (previous) await prepareContinuationContext(canvas, work, id, previous);
      else if (run.isFilm) await recompile(canvas, work, id);
      const isSame = !run.reworded.has(id);
      if (isSame)
        await work.land(() => {
          const shot = longShotById(canvas, id);
          if (shot?.orderedAs) renewOrder(canvas, shot);
        });
      if (!(await makeNode(canvas, work, id, isSame))) return;
    }
    await finished?.(id);
    previous = id;
  }
}

/** The earlier shots that are still to be made and go into these. Only earlier ones: no two wait for each other. */
function sourcesOf(canvas: Canvas, group: LongNode, chain: LongNode[]): LongNode[] {
  const shots = longformShots(canvas, group);
  const isOwn = ({ id }: LongNode) => chain.some((one) => one.id === id);
  const coming = shots.filter(isOwn).flatMap((shot) => filmsToCome(canvas.scene, shot));
  const earlier = shots.slice(0, Math.max(0, shots.findIndex(isOwn)));
  return earlier.filter(({ id }) => coming.some((one) => one.id === id));
}

/** The chains that are run for a shot: its own up to it, and before that those whose shots go into it. */
function wayTo(canvas: Canvas, group: LongNode, shot: LongNode): LongNode[][] {
  const chains = chainsOf(canvas, group);
  const at = chains.findIndex((one) => one.includes(shot));
  const way = [chains[at].slice(0, chains[at].indexOf(shot) + 1)];
  for (const chain of chains.slice(0, at).reverse()) {
    const sources = way.flatMap((one) => sourcesOf(canvas, group, one));
    if (sources.some((one) => chain.includes(one))) way.unshift(chain);
  }
  return way;
}

/** What somebody has ordered before: a shot that it goes into would be refused. */
async function awaitEarlierOrders({ canvas, work, due }: Run) {
  const awaited = await work.read((group) =>
    longformShots(canvas, group)
      .filter(({ id }) => due.has(id))
      .flatMap((shot) => awaitedFor(canvas.scene, shot)),
  );
  for (const { id } of awaited ?? []) await whileRunning(canvas, work, String(id));
}

/** Sends nothing without the shots that go into it. */
async function runUnlessLacking(run: Run, chain: LongNode[], finished?: (id: string) => unknown) {
  const lacking = await run.work.read((group) => sourcesOf(run.canvas, group, chain).length);
  if (lacking === 0) await runChain(run, chain, finished);
}

/** The clips with a voice that one of the shots needs which are still to be sent. */
const lendersTo = ({ canvas, due }: Run, group: LongNode, speakers: Set<string>) =>
  lendersOf(
    canvas,
    group,
    speakers,
    waitingSpeakers(canvas, group).filter(({ id }) => due.has(id)),
  );

/**
 * Nothing is bought that would speak in voices of its own, for want of those in the `lacking` clips. Answers whether
 * anything is bought: not while nobody has a voice.
 */
async function holdBack({ canvas, work, due }: Run, speakers: Set<string>, lacking: string[]) {
  const goesOn = await work.read((group) => {
    for (const shot of waitingSpeakers(canvas, group)) {
      const lenders = lendersOf(canvas, group, speakers, [shot]);
      if (lenders.some(({ clip }) => lacking.includes(clip.id))) due.delete(shot.id);
    }
    return hasVoices(canvas, group, speakers);
  });
  if (!goesOn) due.clear();
  return goesOn === true;
}

/** Answers nothing when nobody could listen, but others have voices. */
async function listenTo(run: Run, id: string, speakers: Set<string>) {
  const { canvas, work, due } = run;
  try {
    return { isLocked: await tryLockGroupVoicesFromSeedShot(canvas, work, id, speakers, due) };
  } catch (error) {
    if (!(await holdBack(run, speakers, [id]))) throw error;
    return void canvas.toast(friendlyMessage(error), "alert");
  }
}

const tellLocked = (canvas: Canvas, clip: LongNode) =>
  canvas.toast(`已提取第 ${numbersOf([clip])} 段原声切片并锁定到后续分段，继续并发生成…`);

/** Whoever has been heard in the film speaks on in that voice. */
async function hearFinished(run: Run) {
  const { canvas, work } = run;
  const speakers = (await work.read((group) => voicedPeople(canvas, group))) ?? new Set();
  for (;;) {
    const clip = await work.read(
      (group) => lendersTo(run, group, speakers).find((one) => isMadeOrComing(canvas, one.clip))?.clip,
    );
    if (!clip) return;
    await whileRunning(canvas, work, clip.id);
    if ((await listenTo(run, clip.id, speakers))?.isLocked) tellLocked(canvas, clip);
  }
}

/**
 * The first shot in which somebody without a voice speaks who goes on is made before all others and lends them its voices;
 * when it fails, the next one. When that fails, too, nothing is bought that would speak in voices of its own.
 */
async function seedVoices(run: Run, speakers: Set<string>): Promise<boolean> {
  const { canvas, work, due } = run;
  let failed: LongNode[] = [];
  for (;;) {
    const found = await work.read((group) => {
      const ways = lendersTo(run, group, speakers)
        .map(({ clip }) => ({ seed: clip, way: wayTo(canvas, group, clip) }))
        .filter(({ way }) => way.flat().every((one) => isShotReady(one) || due.has(one.id)));
      return ways.find(({ seed }) => isShotReady(seed)) ?? ways.at(0);
    });
    if (!found) return true;
    const { seed, way } = found;
    if (due.has(seed.id)) {
      work.tell("首段建声锁定中…");
      for (const chain of way) await runUnlessLacking(run, chain);
    }
    const heard = await listenTo(run, seed.id, speakers);
    if (!heard) continue;
    if (heard.isLocked) tellLocked(canvas, seed);
    else if ((await work.read(() => longShotById(canvas, seed.id)?.status === "ready")) !== false)
      return true;
    else failed.push(seed);
    if (failed.length < 2) continue;
    const goesOn = await holdBack(
      run,
      speakers,
      failed.map(({ id }) => id),
    );
    const held = goesOn ? "要用它的分段" : "其余的";
    canvas.toast(
      `第 ${numbersOf(failed)} 段都没出片，没有声音可以留给后面的分段，${held}先不提交：看看它们为什么失败，再点「重跑」`,
      "alert",
    );
    if (!goesOn) return false;
    failed = [];
  }
}

/** A chain that throws stops no other; the first failure is thrown when all have ended. */
async function runChains(run: Run, mode: string, speakers: Set<string> | undefined) {
  const { canvas, work } = run;
  const chains = await work.read((group) => chainsOf(canvas, group).filter((one) => !one.every(isShotReady)));
  if (!chains?.length) return;
  const together =
    mode === "hybrid" ? `混合调度 ${chains.length} 条分镜链…` : `并发生成 ${chains.length} 段…`;
  work.tell(mode === "chain" ? "尾段续写生成…" : together);

  const listen = speakers && ((id: string) => listenTo(run, id, speakers));
  const failures: unknown[] = [];
  const ends = new Map<string, Promise<unknown>>();
  async function runAfterSources(chain: LongNode[]) {
    const sources = await work.read((group) => sourcesOf(canvas, group, chain));
    await Promise.all((sources ?? []).map(({ id }) => ends.get(id)));
    await runUnlessLacking(run, chain, listen);
  }
  function follow(chain: LongNode[]) {
    const end = runAfterSources(chain).catch((error) => {
      if (failures.push(error) === 1) canvas.toast(friendlyMessage(error), "alert");
    });
    for (const { id } of chain) ends.set(id, end);
    return end;
  }
  await runConcurrentPool(chains, GENERATION_LIMIT_MAX, follow, STAGGER_MS);
  if (failures.length > 0) throw failures[0];
}

export function runConfirmed(canvas: Canvas, group: LongNode, shots: LongNode[]) {
  const [isFilm, mode] = [isLongFilm(group), modeOf(group)];
  const label = mode === "chain" ? "尾段续写生成…" : mode === "hybrid" ? "混合智能生成…" : "并发生成…";
  return holdGroup(
    canvas,
    group,
    { kind: RUNNING, label, sourceId: group.longform.sourceId },
    async (held) => {
      if (!(await mayPay(canvas, "video", held.project, isFilm ? NO_KEY : undefined))) return;
      if (
        (await held.read((one) => picturesToBuy(canvas, one).length)) &&
        !(await mayPay(canvas, "image", held.project))
      )
        return;
      const reworded = await rewordedIn(canvas, held);
      const work = asOneStep(canvas, held, await held.read(() => canvas.pushHistory()));
      const run: Run = {
        canvas,
        work,
        isFilm,
        due: new Set(shots.map(({ id }) => id)),
        reworded,
      };
      if (!isFilm) canvas.toast(`已排期并发 ${shots.length} 段（全部同时出片），全部出片后自动合成`);

      await ensureStoryBibleReady(canvas, work);
      await ensureHardCutKeyframesReady(canvas, work);
      await awaitEarlierOrders(run);
      const isSpoken = audioSourceOf(group.longform) === "segments";
      if (isSpoken) await hearFinished(run);
      const speakers = isSpoken ? await ensureLongfilmVoiceBank(canvas, work) : undefined;
      if (speakers && !(await seedVoices(run, speakers))) return;
      await runChains(run, mode, speakers);

      const missing = await work.read((one) =>
        longformShots(canvas, one).filter((shot) => !isShotReady(shot)),
      );
      if (missing?.length === 0) await stitchHeldGroup(canvas, work);
      else if (missing)
        canvas.toast(
          `${missing.length} 段没出片（第 ${numbersOf(missing)} 段），修好后点「重跑」只重投这几段`,
          "alert",
        );
    },
  );
}
