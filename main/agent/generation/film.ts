import { setTimeout as sleep } from "node:timers/promises";
import { isRunning } from "../../../common/records/node-status";
import { type NodeView, nodeIn } from "../../../common/records/node-view";
import { fieldsOf } from "../../../common/values";
import type { RunCanvas, ToolArgs, ToolResult } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import type { GenerationLedger } from "../../stores/generation-ledger";
import { failed, hasFailed, mayBeCharged, underWay, unlessStopped } from "../failures";
import type { AgentContext } from "../types";
import { whenSpoken } from "../unattended";
import { whenFree, withAdvice } from "./busy";
import { createPrices, dearerThanPlanned } from "./prices";
import { readReferenceNodes, referenceIds, strayReference } from "./references";
import { createVideoSubmission, type SubmitVideoOptions } from "./submit-video";

export interface FilmToolOptions {
  gateway: Pick<Gateway, "submitVideo" | "getTask" | "listModels" | "quoteVideo">;
  /** Follows every task until its film is on its node, also after a restart. */
  generations: Pick<GenerationLedger, "list" | "beginSubmit" | "endSubmit">;
  wait?(ms: number): Promise<unknown>;
}

const LOOK_MS = 1000;
const LOOKS = 480;
/** Whoever has ordered a single film from the phone gets it later, and can talk meanwhile. */
const CHAT_LOOKS = 12;
const TELL_EVERY = 5;
/** How long a film that is there may take to its node. */
const LANDING_LOOKS = 15;
const RUNS_ALREADY = "这个视频节点正在生成，不要重复提交";
const STOPPED = "已停止，没有提交";
const NOT_IN_TURN =
  "没有提交，也没有扣费：这一段接着上一段演，上一段这次没有出片。先做好上一段，再提交这一段";

/** Nothing was sent, and the node is as it was. */
class Refused extends Error {
  constructor(readonly answer: ToolResult) {
    super(answer.error);
  }
}
const refuse = (error: string): never => {
  throw new Refused({ ok: false, error });
};

/**
 * Waits for the speeches among these nodes, and from the phone for films: their orders do not, and what they are for is
 * asked for right after them.
 */
export async function whenAllMade(ids: unknown, { canvas, workspace, signal, films }: AgentContext) {
  const wait = (ms: number) => sleep(ms, undefined, { signal });
  for (const given of referenceIds(ids)) {
    const [node] = await readReferenceNodes([given], canvas);
    const isOrdered = node?.type === "audio" || (films && node?.type === "video");
    if (node && isOrdered && isRunning(node)) await whenSpoken(canvas, node.id, workspace, wait, signal);
  }
}

/** The same for what a film is connected to. */
export async function whenInputsMade(filmId: unknown, context: AgentContext) {
  const [film] = await readReferenceNodes([filmId], context.canvas);
  const inputs = film?.upstream?.flatMap(({ id, type }) => (type === "audio" || type === "video" ? id : []));
  await whenAllMade(inputs, context);
}

/** Why the node has to wait; empty when nothing holds it up. */
export async function whyBusy({ status, upstream = [] }: NodeView, canvas: RunCanvas): Promise<string> {
  if (isRunning({ status })) return RUNS_ALREADY;
  const pictures = upstream.filter(({ type }) => type === "image").map(({ id }) => id);
  const waiting = (await readReferenceNodes(pictures, canvas)).find(isRunning);
  return waiting ? `参考图「${waiting.title || waiting.id}」还在生成，没有提交。等它完成再提交` : "";
}

interface Followed {
  gateway: Pick<Gateway, "getTask">;
  generations: Pick<GenerationLedger, "list">;
}

/** Whether a task may still bring its film; with `seconds`, one of that length. */
export async function mayCome(task: string, seconds: unknown, { gateway, generations }: Followed) {
  const job = generations.list().jobs.find(({ taskKey }) => taskKey === task);
  const isAwaited = job && (job.state !== "failed" || job.unreached);
  if (!isAwaited || (seconds && ![null, Number(seconds)].includes(job.seconds))) return false;
  // The ledger hears of a failure later than the card.
  return !(await hasFailed(gateway, task));
}

/** Why the same is not bought again; empty when nothing of it may come any more. */
export async function whyOwed(
  { node: { owedTask }, request: { seconds } }: Pick<Submission, "node" | "request">,
  followed: Followed,
): Promise<string> {
  return owedTask && (await mayCome(owedTask, seconds, followed))
    ? "没有提交，也没有扣费：这个视频已经付过费，任务还在跑，成片出来会自动放到画布上。告诉用户等它，不要重复提交；要另做一条，先改提示词或设置"
    : "";
}

/** Has a video node made: the task is followed by the ledger like those of the user, so nothing here can lose it. */
export function createFilmTool({ gateway, generations, wait = sleep }: FilmToolOptions) {
  const { creditsForVideo } = createPrices(gateway);
  /** By its node. Calls of one step run side by side, and none of them sees yet on the node that another has begun. */
  const making = new Map<string, Promise<ToolResult>>();
  const keyOf = (node: unknown, workspace?: string) => JSON.stringify([node, workspace]);

  /** From here on the page shows the node as being made, and never sends it by itself. */
  async function mark(
    { canvas, signal, plannedCredits, mediaDir }: AgentContext,
    { node, request }: Submission,
  ) {
    const busy =
      (await whyBusy(node, canvas)) || (await whyOwed({ node, request }, { gateway, generations }));
    if (busy) refuse(busy);
    const { model, seconds, resolution, refImages = [], refVideos = [], refAudios = [] } = request;
    const stray = strayReference([...refImages, ...refVideos, ...refAudios], mediaDir);
    if (stray) throw new Refused(stray);
    const price = await creditsForVideo({ model, seconds: Number(seconds), resolution });
    const dearer = dearerThanPlanned(price, plannedCredits);
    if (dearer) throw new Refused(dearer);
    const marked = await canvas.call(
      "canvas_patch_node",
      { id: node.id, status: "generating", awaitingTask: true, error: "" },
      { durable: true, timeoutMs: 20_000 },
    );
    if (marked.ok && !signal?.aborted) return;
    const unmark = { id: node.id, status: node.status || "empty", awaitingTask: false };
    await canvas.call("canvas_patch_node", unmark);
    refuse(marked.ok ? STOPPED : `画布没有响应，没有提交：${marked.error}`);
  }

  /** A segment begins with the end of the one before it: with the new one, where a step has both made anew. */
  async function makeInTurn(args: ToolArgs, run: AgentContext): Promise<ToolResult> {
    const { canvas, workspace, signal } = run;
    const [film] = await readReferenceNodes([args.node_id], canvas, { with_previous: true });
    const previous = film?.previous ?? "";
    const before = making.get(keyOf(previous, workspace));
    if (!before) return make(args, run);
    // Its call may end before it is made.
    const made = before.then(({ ok }) =>
      ok ? whenSpoken(canvas, previous, workspace, wait, signal) : undefined,
    );
    const stopped = new Promise<undefined>((resolve) =>
      signal?.addEventListener("abort", () => resolve(undefined), { once: true }),
    );
    const clip = await Promise.race([made, stopped]);
    if (signal?.aborted) return { ok: false, error: STOPPED };
    return clip && clip.status !== "error" ? make(args, run) : { ok: false, error: NOT_IN_TURN };
  }

  async function make(args: ToolArgs, run: AgentContext): Promise<ToolResult> {
    const client = { nodeId: String(args.node_id), projectName: run.workspace };
    const { callId: id, emit, films } = run;
    let isClip = false;
    const tell = (message: string) =>
      emit({ type: "tool_progress", id, tool: "submit_video_node", phase: "running", message });
    const submitVideo: typeof gateway.submitVideo = (...request) =>
      whenFree(() => gateway.submitVideo(...request), run, {
        wait,
        busy: () => tell("出片并发或速率受限，正在排队等待空位…"),
      });
    const submit = createVideoSubmission({ gateway: { submitVideo } });
    let submitted: ToolResult;
    try {
      submitted = await submit(args, {
        ...run,
        generationClient: client,
        async beforeSubmit(submission) {
          isClip = Boolean(submission.node.segment_group || submission.node.span);
          films?.add(client.nodeId);
          await mark(run, submission);
          generations.beginSubmit(client);
        },
      });
    } catch (error) {
      return error instanceof Refused ? error.answer : failed(error, "视频生成失败");
    } finally {
      generations.endSubmit(client);
    }
    if (!submitted.ok) return withAdvice(submitted);
    // To be joined with others, or worked on.
    const isNeeded = () => !films || films.size > 1 || isClip || args.wait === true;
    return args.wait === false ? submitted : follow(submitted, run, tell, isNeeded);
  }

  async function follow(
    submitted: ToolResult,
    { canvas, signal, films }: AgentContext,
    tell: (message: string) => void,
    isNeeded: () => boolean,
  ) {
    const { task_id, node_id } = submitted;
    const data = fieldsOf(submitted.data);
    const finished = (mediaUrl: string, credits = submitted.credits): ToolResult => {
      const { started, ...facts } = data;
      return { ok: true, node_id, task_id, credits, data: { ...facts, mediaUrl, credits } };
    };
    const lost = async (error = "视频生成失败"): Promise<ToolResult> => ({
      ok: false,
      error,
      node_id,
      ...(await mayBeCharged(gateway, String(task_id))),
    });
    let landing = 0;
    for (let look = 1; look <= (isNeeded() ? LOOKS : CHAT_LOOKS) && !signal?.aborted; look += 1) {
      await wait(LOOK_MS);
      const job = generations.list().jobs.find(({ taskKey }) => taskKey === task_id);
      if (job?.state === "pending") {
        if (look % TELL_EVERY === 0) tell(`视频生成中，已等 ${look} 秒`);
        continue;
      }
      if (job?.unreached)
        return underWay("视频已提交，但暂时取不回来；恢复后会自动出现在这个节点上，不要重新提交", {
          task_id,
        });
      if (job?.state === "failed") return lost(job.error?.message);
      // The page has put it on the node, or is about to.
      const node = nodeIn(await canvas.call("canvas_get_node", { id: node_id }));
      if (node?.src && node.status === "ready") return finished(node.src, node.credits ?? undefined);
      if (node?.status === "error") return lost(node.error);
      landing += 1;
      if (landing < LANDING_LOOKS) continue;
      const film = job?.result?.files[0];
      if (film) return finished(film.mediaUrl, job.result?.credits ?? undefined);
      return underWay("视频任务已结束，但它的节点已不在画布上；成片在媒体库，不要重新提交", { task_id });
    }
    const next_step = `还在生成，成片会自动出现在这个节点上；不要重新提交，也不要说已经完成${films ? "。用户还要加工它，就接着调用工具，会等它做好" : ""}`;
    return { ...submitted, data: { ...data, next_step } };
  }

  return (args: ToolArgs, context: AgentContext): Promise<ToolResult> => {
    const { workspace, signal } = context;
    // Another call of the run may switch the project meanwhile.
    const canvas: RunCanvas = {
      call: (tool, given, options) => context.canvas.call(tool, given, { workspace, ...options }),
    };
    const key = keyOf(args.node_id, workspace);
    if (making.has(key)) return Promise.resolve({ ok: false, error: RUNS_ALREADY });
    const film = makeInTurn(args, { ...context, canvas, workspace }).finally(() => making.delete(key));
    making.set(key, film);
    return unlessStopped(film, signal, "视频");
  };
}

type Submission = Parameters<NonNullable<SubmitVideoOptions["beforeSubmit"]>>[0];
