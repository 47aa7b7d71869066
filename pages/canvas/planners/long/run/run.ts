import { buildExecutionSchedule } from "../../../../../common/planning/long/director-plan";
import { audioSourceOf } from "../../../../../common/planning/long/records";
import { friendlyMessage } from "../../../../friendly-message";
import type { Canvas } from "../../../core/canvas";
import { mayPay } from "../../../generation/access";
import { GENERATION_LIMIT_MAX, runConcurrentPool } from "../../../generation/pool";
import { orderOf, wasOrdered } from "../../../generation/video-request";
import { asOneStep, holdGroup } from "../../group-work";
import { isShotPending, isShotReady } from "../../shot-runs";
import { isLongFilm, type LongNode, type LongWork, longformShots, longShotById, numbersOf } from "../group";
import { stitchHeldGroup } from "../stitch";
import { prepareContinuationContext, recompile } from "./continuation";
import { makeNode } from "./making";
import { ensureHardCutKeyframesReady, ensureStoryBibleReady, picturesToBuy } from "./pictures";
import { ensureLongfilmVoiceBank, lendersOf, tryLockGroupVoicesFromSeedShot, type VoiceBank } from "./voices";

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
      // What was prepared for it is no change of the user's, should its film be late once more.
      if (isSame)
        await work.land(() => {
          const shot = longShotById(canvas, id);
          if (shot?.orderedAs) shot.orderedAs = orderOf(shot, canvas);
        });
      if (!(await makeNode(canvas, work, id, isSame))) return;
    }
    await finished?.(id);
    previous = id;
  }
}

/**
 * Without samples, the first shot in which somebody speaks who goes on is made before all others, unless there is one
 * already, and lends them its voices; when it fails, the next one. When that fails, too, nothing is bought that would speak
 * in voices of its own.
 */
async function seedVoices(run: Run, bank: VoiceBank): Promise<boolean> {
  const { canvas, work, due } = run;
  const failed: LongNode[] = [];
  while (failed.length < 2) {
    const way = await work.read((group) => {
      const chains = chainsOf(canvas, group);
      const ways = lendersOf(canvas, group, bank.speakers)
        .map(({ clip }) => {
          const chain = chains.find((one) => one.includes(clip)) ?? [clip];
          return { seed: clip, before: chain.slice(0, chain.indexOf(clip) + 1) };
        })
        .filter(({ before }) => before.every((one) => isShotReady(one) || due.has(one.id)));
      return ways.find(({ seed }) => isShotReady(seed)) ?? ways.at(0);
    });
    if (!way) return true;
    if (due.has(way.seed.id)) {
      work.tell("首段建声锁定中…");
      await runChain(run, way.before);
    }
    const isLocked = await tryLockGroupVoicesFromSeedShot(canvas, work, way.seed.id, bank);
    if (isLocked) canvas.toast(`已提取第 ${numbersOf([way.seed])} 段原声切片并锁定到后续分段，继续并发生成…`);
    else if ((await work.read(() => longShotById(canvas, way.seed.id)?.status === "ready")) !== false)
      return true;
    else failed.push(way.seed);
  }
  canvas.toast(
    `第 ${numbersOf(failed)} 段都没出片，没有声音可以留给后面的分段，其余的先不提交：看看它们为什么失败，再点「重跑」`,
    "alert",
  );
  return false;
}

/** A chain that throws stops no other; the first failure is thrown when all have ended. */
async function runChains(run: Run, mode: string, bank: VoiceBank | undefined) {
  const { canvas, work } = run;
  const chains = await work.read((group) => chainsOf(canvas, group).filter((one) => !one.every(isShotReady)));
  if (!chains?.length) return;
  const together =
    mode === "hybrid" ? `混合调度 ${chains.length} 条分镜链…` : `并发生成 ${chains.length} 段…`;
  work.tell(mode === "chain" ? "尾段续写生成…" : together);

  const listen = bank && ((id: string) => tryLockGroupVoicesFromSeedShot(canvas, work, id, bank));
  const failures: unknown[] = [];
  const follow = (chain: LongNode[]) =>
    runChain(run, chain, listen).catch((error) => {
      if (failures.push(error) === 1) canvas.toast(friendlyMessage(error), "alert");
    });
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
      const bank =
        audioSourceOf(group.longform) === "segments"
          ? await ensureLongfilmVoiceBank(canvas, work)
          : undefined;
      const listening = bank?.count === 0 ? bank : undefined;
      if (listening && !(await seedVoices(run, listening))) return;
      await runChains(run, mode, listening);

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
