import type { NodeQuestion } from "../../../common/records/node-view";
import { hundredths, sum } from "../../../common/values";
import { readReferenceNodes } from "../generation/references";
import { readFilm } from "../generation/video-request";
import { CHAT_LIMIT } from "../unattended";
import { type PreparedCall, SUBMITS } from "./admission";
import { estimateCredits } from "./digests";
import type { Run } from "./state";
import { laidCards } from "./truth";

/* Whether there is enough left for what calls cost. */

/** What another account's canvas cannot keep is not bought for it. */
async function refusePurchases({ services, context }: Run, calls: readonly PreparedCall[]) {
  const purchases = calls.filter(({ error, tool }) => !error && tool!.sideEffect === "cost");
  if (purchases.length === 0 || !context.workspace) return;
  if ((await services.mayChange?.(context.workspace)) !== false) return;
  for (const call of purchases) call.error = "当前账号没有该画布的访问权限，没有提交，也没有扣费";
}

/**
 * What listening to their films' first clips will cost, which these cards wait for: then the same people speak on in the
 * same voices. Nothing for a film that has `begun`: it costs less than is said beforehand, and the rest must still fit.
 */
export async function listeningFor(
  { services, context }: Run,
  cards: unknown[],
  begun: unknown[] = [],
): Promise<number> {
  const tool = services.registry.get("video_extract_voices");
  if (!tool) return 0;
  const read = async (node_id: unknown, more?: Pick<NodeQuestion, "voices_follow">) =>
    (await readFilm({ node_id, ...more }, context)).node;
  const films = await Promise.all(
    cards.map(async (id) => {
      const card = await read(id);
      const isWaiting = card?.whyHeld && !(await read(id, { voices_follow: true }))?.whyHeld;
      return isWaiting ? [card.segment_group] : [];
    }),
  );
  const spoken = new Set(films.flat());
  if (spoken.size === 0) return 0;
  for (const node of await readReferenceNodes(begun, context.canvas)) spoken.delete(node.segment_group);
  return spoken.size * ((await estimateCredits(tool, {}, context)) ?? 0);
}

/** How its user can have what this run cannot pay for any more. A scheduled task gets no further message. */
function waysOn({ input, limit }: Run, { estimate }: PreparedCall): string {
  const { channelContext, unattended } = input;
  const fitsNext = estimate !== null && estimate <= limit.maxCredits && (channelContext || !unattended);
  // On the phone nobody sees where the limit is set.
  const ways = [
    channelContext && `调高${CHAT_LIMIT}`,
    fitsNext && "再发一条消息接着做：每条消息的积分分开算",
  ];
  return ways.filter(Boolean).join("，或者");
}

/** With nobody there to pay for the rest, a film of several shots is bought whole or not at all. */
async function refuseHalfFilms(run: Run, calls: readonly PreparedCall[]) {
  const submits = calls.filter(({ error, name }) => !error && name === SUBMITS);
  if (!run.context.unattended || submits.length === 0) return;
  const paid = run.state.toolCalls.filter(({ tool, credits }) => tool === SUBMITS && credits > 0);
  const begun = paid.flatMap(({ from = [] }) => from);
  const sent = new Set([...submits.map(({ args }) => args.node_id), ...begun]);
  const laid = laidCards(run);
  const later = [...laid].filter(([id, kind]) => kind === "video" && !sent.has(id));
  const ordered = { voices_follow: true } satisfies NodeQuestion;
  const prices = await Promise.all(
    later.map(([node_id]) => estimateCredits(submits[0]!.tool!, { node_id, ...ordered }, run.context)),
  );
  const listening = await listeningFor(
    run,
    later.map(([id]) => id),
    begun,
  );
  const total = sum(
    [...submits.map(({ estimate }) => estimate), ...prices, listening].map((price) => price ?? 0),
  );
  const left = Math.max(0, run.limit.maxCredits - run.state.toolCredits);
  if (submits.length + later.length < 2 || total <= left) return;
  // Of what lay there before, its user may have heard that each message pays for a part.
  const isGoneOnWith = run.input.channelContext && laid.size === 0;
  const advice = isGoneOnWith
    ? "说好分几条消息做的，现在就只提交付得起的几段；没说过的"
    : "用不到的视频节点先删掉；都要的话";
  for (const call of submits) {
    const ways = waysOn(run, call) || "调高这个定时任务的「每次执行的积分上限」";
    call.error = `${submits.length + later.length} 段视频共需约 ${hundredths(total)} 积分，只剩 ${hundredths(left)}，不够付全部，一段都没有提交。${advice}，请用户${ways}`;
  }
  // One that waits for another would send the model back to that.
  for (const call of calls)
    if (call.name === SUBMITS && later.some(([id]) => id === call.args.node_id))
      call.error = submits[0]!.error;
}

/** All calls of a step spend at once, so together they must fit what is left. */
export async function planCredits(run: Run, calls: readonly PreparedCall[]) {
  await refusePurchases(run, calls);
  await Promise.all(
    calls
      .filter(({ error }) => !error)
      .map(async (call) => {
        call.estimate = await estimateCredits(call.tool!, call.args, run.context);
      }),
  );
  await refuseHalfFilms(run, calls);
  let planned = run.state.toolCredits;
  for (const call of calls) {
    if (call.error || call.estimate === null) continue;
    const left = hundredths(Math.max(0, run.limit.maxCredits - planned));
    if (call.estimate <= left) {
      planned += call.estimate;
      continue;
    }
    const ways = waysOn(run, call);
    call.error = `本次会话的计费工具已达到执行上限：需要约 ${hundredths(call.estimate)} 积分，只剩 ${left}${ways && `。还要做的话，请用户${ways}`}`;
  }
}
