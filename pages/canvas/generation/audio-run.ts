/*
 * Orders speech for a run, asks for the task until it settles, and puts the sound on the node. A
 * run that already has a poll address can enter at the following step, without a new order. The
 * loop widens its pauses, and counts busy answers apart from failed questions. A wait that answers
 * false ends it quietly; failure, silence and an exhausted budget end it with an error.
 */
import { isVideoRateLimitError, rateLimitRetryDelayMs } from "../../../common/busy-gateway";
import type { MiraboAudioTask } from "../../../common/gateway";
import { isMinimaxAudioModel } from "../../../common/models/catalogue-rules";
import { startWatch } from "../../../common/steady-time";
import { isUnknownTask } from "../../../common/task-failures";
import { cutTo, failureOf } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { audioPayloadFor, speechOrderOf } from "./audio-request";
import { unansweredTask } from "./failures";
import { inner } from "./inner";
import { showResult } from "./landing";
import { PROJECT_GONE, type Run } from "./runs";
import { submitTask } from "./task-submission";

const FIRST_POLL_MS = 1500;
/**
 * From 1500 ms each answered poll stretches the pause by 1.35: 1500, 2025, 2734, 3691, 4983, then
 * 6000 for the rest.
 */
const SLOWEST_POLL_MS = 6000;
/**
 * Misses in a row: five are passed over, the sixth ends the loop.
 */
const MAX_MISSES = 6;
const BUDGET_MS = 10 * 60_000;

/**
 * A state that is in neither list counts as still under way, so a new final state must be added
 * here or the loop runs until its budget is spent.
 */
const SUCCEEDED = ["succeeded", "success", "completed"];
const FAILED = ["failed", "fail", "cancelled", "canceled", "error"];

export async function runAudioGeneration(canvas: Canvas, run: Run): Promise<void> {
  const request = await run.read(audioPayloadFor);
  if (!request) throw PROJECT_GONE;
  const answer = await submitTask(canvas, run, {
    submit: () => canvas.bridge!.mirabo.audio(request),
    busyText: "音频并发或速率受限，正在自动排队等待空位…",
    progress: 4,
    marks: { orderedAs: speechOrderOf(request) },
  });
  // Without an answer there is no task to follow, and the run ends here without an error of its
  // own.
  if (!answer) return;
  if (!answer.pollUrl) throw new Error("音频任务没有返回查询地址");
  await followAudioTask(canvas, run, answer.pollUrl);
}

/** Asks for a task until it has settled, and lands its sound. */
export async function followAudioTask(canvas: Canvas, run: Run, pollUrl: string) {
  // What is spoken now, whatever the user writes while it is made.
  const narration = await run.read((node) => canvas.audioNarration(node));
  // The budget starts with the following, not with the order, and pauses for a busy gateway use it
  // up as well. It is checked before each pause, so the last round may end somewhat after it.
  const waited = startWatch();
  let [delay, polls, misses, rateHits] = [FIRST_POLL_MS, 0, 0, 0];

  while (waited() < BUDGET_MS) {
    if (!(await run.wait(delay))) return;
    let task: MiraboAudioTask;
    try {
      task = await canvas.bridge!.mirabo.audioTask(pollUrl);
    } catch (error) {
      if (isVideoRateLimitError(error)) {
        rateHits += 1;
        // The fallback grows with each busy answer in a row. With a delay of 1500 the first gives
        // 3000 + 2000 = 5000; if that was used, the second gives 5000 + 4000 = 9000.
        const fallback = Math.max(delay, 3000) + 2000 * rateHits;
        delay = rateLimitRetryDelayMs(error, { fallback, max: 20_000 });
        continue;
      }
      // The delay stays as it was, since a failed question says nothing about how far the task is.
      misses += 1;
      if (misses >= MAX_MISSES) throw unansweredTask(error);
      continue;
    }
    // An answer proves that the way is open, so both failure counts start anew; only answered
    // polls move the progress.
    [polls, misses, rateHits] = [polls + 1, 0, 0];
    if (SUCCEEDED.includes(task.state)) return landAudio(canvas, run, task, pollUrl, narration);
    if (FAILED.includes(task.state)) {
      const detail = (task.error as { message?: string } | null)?.message || "上游返回失败";
      throw new Error(`音频生成失败：${detail}`);
    }
    // The first answer shows 13 percent, the sixteenth 88, and from the seventeenth on it stays at
    // 90 until the sound lands.
    run.show({
      status: task.state === "queued" ? "queued" : "generating",
      progress: Math.min(90, 8 + 5 * polls),
    });
    delay = Math.min(SLOWEST_POLL_MS, Math.round(delay * 1.35));
  }
  throw unansweredTask(new Error("音频生成超时"));
}

/** Whether a task may still bring its sound, which then is paid for. */
export async function speechMayStillCome(canvas: Canvas, pollUrl: string): Promise<boolean> {
  // A question that fails for another reason, such as a broken connection, counts as yes. A task
  // that has already succeeded does too, since its sound can still be fetched.
  try {
    return !FAILED.includes((await canvas.bridge!.mirabo.audioTask(pollUrl)).state);
  } catch (error) {
    // It was asked for often enough: a finished task without a file stays without one.
    return !isUnknownTask(error) && failureOf(error).code !== "EMPTY_RESULT";
  }
}

async function landAudio(
  canvas: Canvas,
  run: Run,
  task: MiraboAudioTask,
  pollUrl: string,
  narration: { own: string; chars: number } | undefined,
) {
  // A file marked as audio is preferred; an answer without such a mark still lands its first file.
  const file = task.files.find(({ kind }) => kind === "audio") ?? task.files[0];
  if (!file) throw new Error("音频任务成功但没有取到音频文件");
  const acknowledge = () => inner(canvas).ackGenerationJob({ pollUrl });
  const landed = await run.land(
    "generation",
    (node) => {
      const extension = node.audioFormat === "mp3" ? ".mp3" : ".wav";
      // Used only where the file brings no name: the first words of what was spoken, then the
      // node's title, then a general word.
      const name = cutTo(narration?.own ?? "", 32) || node.title || "语音";
      showResult(canvas, node, {
        src: file.mediaUrl,
        mediaKind: "audio",
        title: file.name || name + extension,
        durationSec: task.durationSec ?? undefined,
        credits: task.credits,
        scriptChars: narration?.chars || node.scriptChars,
        generatedVoiceId: task.voiceId || node.generatedVoiceId,
      });
    },
    acknowledge,
  );
  // When nothing landed, the job is acknowledged from here only if the run is still the current
  // one; otherwise it stays unacknowledged by this function.
  if (landed) canvas.toast("音频已生成");
  else if (run.isCurrent()) acknowledge();
  // The new voice can be chosen at once.
  if (task.voiceId && isMinimaxAudioModel(run.node()?.modelId)) void inner(canvas).loadMinimaxVoices(true);
}
