/*
 * Takes a video node from order to finished film: it builds the payload, submits it, asks for the
 * task at intervals and lands the film on the node. Following a task is separate from ordering it,
 * so a task that already has a key can be followed without a new order. The run is consulted at
 * the waits and when landing, and a replaced run ends quietly instead of failing. Lost queries,
 * rate limits and unfinished answers are counted apart from real failures, because a task that
 * gave no answer may still bring a film.
 */
import { isVideoRateLimitError, rateLimitRetryDelayMs } from "../../../common/busy-gateway";
import type { MiraboTask } from "../../../common/gateway";
import { startWatch } from "../../../common/steady-time";
import { isUnknownTask } from "../../../common/task-failures";
import type { Canvas } from "../core/canvas";
import { cardOf } from "./card/inner";
import { playGenerationDoneSound } from "./done-sound";
import { unansweredTask } from "./failures";
import { inner } from "./inner";
import { showResult, videoResultTitle } from "./landing";
import { PROJECT_GONE, type Run } from "./runs";
import { submitTask } from "./task-submission";
import { videoPayloadFor } from "./video-request";

const POLL_MS = 3000;
const MAX_MISSES = 10;
const MINUTE = 60_000;
/**
 * Anchored at both ends, so only a whole state word matches, in any case and with either spelling
 * of cancelled.
 */
const FAILED = /^(?:failed|fail|error|cancell?ed)$/i;

/** The gateway needs up to 25 minutes for the longest take. */
const videoWaitBudgetMs = (seconds: number) => (seconds > 15 ? 45 : 30) * MINUTE;

const messageOf = (error: unknown) =>
  typeof error === "string" ? error : ((error as { message?: string } | null)?.message ?? "");

export async function runVideoGeneration(canvas: Canvas, run: Run): Promise<void> {
  const payload = await run.read(videoPayloadFor);
  if (!payload) throw PROJECT_GONE;
  const { request, pickedSeconds, orderedAs } = payload;
  const answer = await submitTask(canvas, run, {
    submit: () => canvas.bridge!.mirabo.video(request),
    busyText: "出片并发槽位或速率受限，正在自动排队等待空位…",
    progress: 3,
    marks: { orderedAs },
  });
  if (!answer) return;
  // If 10 seconds were picked and 5 were sent, the toast says that the length was cut to 5; with
  // equal numbers nothing is added.
  const held = request.seconds === pickedSeconds ? "" : `；时长按参考视频收到 ${request.seconds}s`;
  canvas.toast(`已提交出片任务 ${answer.taskId}，排队中${held}`);
  await followVideoTask(canvas, run, answer.taskId, answer.seconds);
}

/** Asks for a task until it has settled, and lands its film. */
export async function followVideoTask(canvas: Canvas, run: Run, taskKey: string, seconds?: number | null) {
  const node = run.node();
  // Zero and empty values are passed over as well. If no length is known it is 0, which gives the
  // shorter budget: 30 minutes up to 15 seconds, 45 above.
  const length = seconds || node?.videoSeconds || node?.durationSec || 0;
  const budget = videoWaitBudgetMs(length);
  const waited = startWatch();
  let [delay, polls, misses, rateHits] = [POLL_MS, 0, 0, 0];

  while (waited() < budget) {
    // False means that the run is over, so this ends without an error.
    if (!(await run.wait(delay))) return;
    let task: MiraboTask;
    try {
      task = await canvas.bridge!.mirabo.task(taskKey);
    } catch (error) {
      if (isVideoRateLimitError(error)) {
        rateHits += 1;
        // A busy gateway counts neither as a miss nor as a poll. The fallback grows with hits in a
        // row: 5 seconds, then 7, then 9.
        delay = rateLimitRetryDelayMs(error, { fallback: POLL_MS + 2000 * rateHits, max: 20_000 });
        continue;
      }
      // One lost query is no verdict; many in a row are.
      misses += 1;
      if (misses >= MAX_MISSES) throw unansweredTask(error);
      delay = POLL_MS;
      continue;
    }
    // Its link may be there a little later than the word of it.
    const isLinkless = task.state === "succeeded" && task.files.length === 0;
    // An answer clears both counters, except that a success without files adds a miss. On the
    // tenth miss it is no longer skipped and goes to landVideo, which throws for want of a film.
    [delay, polls, misses, rateHits] = [POLL_MS, polls + 1, isLinkless ? misses + 1 : 0, 0];
    if (isLinkless && misses < MAX_MISSES) continue;
    if (task.state === "succeeded") {
      canvas.traceResume("video:done", `${run.nodeId} key=${taskKey}`);
      return landVideo(canvas, run, task, taskKey, length);
    }
    if (FAILED.test(task.state)) {
      canvas.traceResume("video:failed", `${run.nodeId} key=${taskKey}`);
      // If the node is gone the wanted length is 0, and the text gets no hint about a shorter one.
      throw new Error(failureText(messageOf(task.error), run.node()?.videoSeconds ?? 0));
    }
    if (polls === 1) canvas.traceResume("video:polling", `${run.nodeId} key=${taskKey}`);
    // Progress is an estimate from the number of answers: 10 after the first, and 90 from the 21st
    // on.
    run.show({
      status: task.state === "queued" ? "queued" : "generating",
      progress: Math.min(90, 6 + 4 * polls),
    });
  }
  const site = await gatewaySite(canvas);
  throw new Error(
    `出片超时（已等 ${Math.round(budget / MINUTE)} 分钟），任务 ${taskKey} 可能还在跑：稍后到 ${site} 用这个 ID 查，别重复提交`,
  );
}

/** Whether a task may still bring its film, which then is paid for. Only the gateway can say that it will not. */
export async function mayStillSucceed(canvas: Canvas, taskKey: string): Promise<boolean> {
  try {
    const { state, files } = await canvas.bridge!.mirabo.task(taskKey);
    // A state that is neither success nor a known failure counts as still possible.
    if (state !== "succeeded") return !FAILED.test(state);
    const jobs = await inner(canvas).generationJobs();
    // A success without files still counts while a pending job in the ledger carries the same key.
    return files.length > 0 || jobs.some((job) => job.taskKey === taskKey && job.state === "pending");
  } catch (error) {
    // A failed query proves nothing about the task, so the answer stays yes unless the gateway
    // does not know the task.
    return !isUnknownTask(error);
  }
}

/** Where the user can look after tasks. */
async function gatewaySite(canvas: Canvas): Promise<string> {
  const config = await canvas.bridge!.mirabo.config().catch(() => undefined);
  // The API path /v1 is cut off the end to leave the site itself. If the config cannot be read, a
  // general wording takes its place.
  return config?.baseUrl.replace(/\/v1\/?$/, "") ?? "网关网页";
}

function failureText(message: string, wanted: number): string {
  const detail = message || "上游返回失败";
  // Without a match this is NaN, and a comparison with NaN is false, so no hint appears. With
  // "最多支持 10 秒" and 15 wanted, the hint proposes 10 seconds.
  const longest = Number(detail.match(/(?:最多支持|仅支持)\D*(\d+)\s*秒/)?.[1]);
  const hint =
    wanted > longest
      ? `（这个清晰度上游只肯出 ${longest} 秒：把时长改到 ${longest} 秒，或换「性价比版」一次出 ${wanted} 秒）`
      : "";
  return `出片失败：${detail}${hint}`;
}

async function landVideo(canvas: Canvas, run: Run, task: MiraboTask, taskKey: string, seconds: number) {
  const [film] = task.files;
  if (!film) throw new Error("任务成功但没有取到成片文件");
  const acknowledge = () => inner(canvas).ackGenerationJob({ taskKey });
  const landed = await run.land(
    "generation",
    (node) => {
      showResult(canvas, node, {
        src: film.mediaUrl,
        mediaKind: "video",
        title: videoResultTitle(node, film.name),
        durationSec: task.durationSec || seconds || node.durationSec,
        credits: task.credits,
        audioRestored: false,
      });
      playGenerationDoneSound("video");
      return node.durationSec;
    },
    acknowledge,
  );
  // Nothing was landed. A run that is still current acknowledges the job here; a replaced one does
  // not, and leaves the job to others.
  if (!landed) {
    if (run.isCurrent()) acknowledge();
    return;
  }
  // landed.value is the duration returned from the callback above, read after showResult has set
  // it.
  canvas.toast(`成片已下载 · ${landed.value} 秒`);
  // In a project that is not shown the user can neither see nor hear it; the card offers it later.
  const node = canvas.nodeById(run.nodeId);
  // Not awaited, so the run ends without waiting for the audio.
  if (node && cardOf(canvas).keepRefAudioOn(node)) void inner(canvas).restoreReferenceAudio(node);
}
