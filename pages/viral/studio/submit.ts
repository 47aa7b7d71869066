/*
 * Decides whether the current version of a segment may be sent for video generation, and carries
 * out the purchase in two steps. Step one runs the refusal checks, asks the bridge for the model's
 * range of seconds and the remaining quota, and leaves the result in `state.quote`. Step two goes
 * on only while the signature stored there still matches the current segment. The submission then
 * records a job, sends the request and reports to `jobs` whether it was accepted, refused or left
 * unanswered.
 */
import type { MiraboVideoRequest } from "../../../common/gateway";
import { promptFormatIssue } from "../../../common/prompts/prompt-format";
import { failureOf, numberOrNull } from "../../../common/values";
import type { Workshop } from "../workshop";
import type { Desk } from "./desk";
import type { Jobs, VideoJob } from "./jobs";
import { clientOf } from "./ledger";
import { isOptimised, isSubmitted, submissionOf, type VideoSubmission } from "./request";
import { adaptedOf, newId, placeOf, type Segment } from "./segment";

const TRANSFER_MAX_CHARS = 2048;

/** Why this version cannot be quoted; empty when it can. */
export function quoteRefusal(segment: Segment): string {
  const { missingReference, prompt, references, isTransfer, seconds } = submissionOf(segment.data);
  // Turns shot labels into seconds: `[Shot 2] At 1:05.5,` gives 1 * 60 + 5.5 = 65.5. A prompt
  // without such labels gives an empty list, which passes the timing check below.
  const starts = [...prompt.matchAll(/\[Shot \d+\] At (\d+):([\d.]+),/g)].map(
    ([, minutes, rest]) => Number(minutes) * 60 + Number(rest),
  );
  // The first truthy reason wins, so this order decides which problem the user hears of first.
  // Spreading the prompt counts code points, so an emoji stored as a surrogate pair counts once. A
  // shot that starts exactly at the end is refused too: in a 10 second clip, 9.9 passes and 10
  // does not.
  return (
    missingReference ||
    (!(prompt && isOptimised(segment)) && "请先优化并核对当前提示词") ||
    (isSubmitted(segment) && "这一版已经提交，可开始下一段。") ||
    promptFormatIssue(prompt, references) ||
    (isTransfer &&
      [...prompt].length > TRANSFER_MAX_CHARS &&
      "请将角色迁移提示词精简至 2048 字以内，再核对视频额度") ||
    (starts.some((start) => start >= seconds) &&
      `提示词中有镜头超出 ${seconds} 秒，请调整时间或用当前分镜重写提示词。`) ||
    ""
  );
}

function videoRequest(request: VideoSubmission, jobId: string): MiraboVideoRequest {
  const { prompt, seconds, tier, ratio, stylePreset, refImages, refAudios, refVideos, audioRoles } = request;
  // `9:16` gives 9 and 16, hence portrait. The comparison is strict, so a square `1:1` is sent as
  // portrait as well.
  const [wide, high] = ratio.split(":").map(Number);
  return {
    model: request.modelId,
    apiModel: request.upstreamId,
    prompt,
    reviewedPrompt: true,
    seconds,
    resolution: tier,
    resolutionTier: tier,
    ratio,
    refImages,
    refAudios,
    refVideos,
    orientation: wide > high ? "landscape" : "portrait",
    ...(stylePreset !== undefined && { stylePreset }),
    ...(audioRoles.length > 0 && { audioRoles }),
    client: clientOf(jobId),
  };
}

/** A video costs seconds of the quota, so it takes two presses: one to see what it costs, and one to buy it. */
export function createSubmission({ shell, bridge, toast, warn, fail }: Workshop, desk: Desk, jobs: Jobs) {
  const { state } = desk;

  /** The confirmation holds for exactly the version that it was made for. */
  const isVersion = (signature: string | undefined) =>
    submissionOf(state.current.data).signature === signature && !quoteRefusal(state.current);

  async function quote() {
    const { upstreamId: model, tier: resolution, seconds, signature } = submissionOf(state.current.data);
    const [{ secondsRange }, { quota }] = await Promise.all([
      bridge.mirabo.quoteVideo({ model, resolution, seconds }),
      bridge.mirabo.quota(),
    ]);
    // Compared with null below, not tested for truthiness, so a remaining 0 is reported as a
    // shortage and not as an unreadable quota.
    const remaining = numberOrNull(quota?.videoSeconds?.left);
    if (remaining === null) throw new Error("暂时无法读取视频额度，请刷新后重试。");
    if (remaining < seconds)
      throw new Error(`本段需要 ${seconds} 秒视频额度，当前剩余 ${remaining} 秒。请调整时长或补充额度。`);
    // The user may have edited or switched the segment while both requests were out. The answer
    // then belongs to another version and is dropped without a message.
    if (!isVersion(signature) || desk.isBusy("optimize")) return;
    // Without a range both ends default to the requested length, so the check passes. With [4,
    // 12], a 15 second segment is turned down.
    const [least = seconds, most = seconds] = secondsRange ?? [];
    if (seconds < least || seconds > most)
      throw new Error(`该模型当前支持 ${least}–${most} 秒，请调整成片时长后重新核对额度。`);
    state.quote = { signature, remaining };
    toast("请核对本段时长和剩余视频额度，再确认生成");
  }

  async function step1QuoteChecklist() {
    if (desk.isBusy("quote", "optimize", "batch", "submit")) return;
    const refusal = quoteRefusal(state.current);
    if (refusal) return warn(refusal);
    // The former quote goes first, so a check that fails cannot leave an older confirmation
    // standing.
    state.quote = null;
    await desk.during("quote", () => quote().catch((error) => fail(error, "暂时无法核对视频额度")));
  }

  /** Job and signature are on the disk before the request leaves: a reload in between finds both. */
  async function submit() {
    const { current } = state;
    const request = submissionOf(current.data);
    const [adapted, { productName }] = [adaptedOf(current.data), current.data];
    // `previousSignature` is read before the assignment below replaces it, so the job retains the
    // segment's former value.
    const job: VideoJob = {
      id: newId("viral-job"),
      taskId: "",
      state: "submitting",
      createdAt: Date.now(),
      videoUrl: "",
      segmentId: current.id,
      previousSignature: current.submittedSignature,
      title: (adapted?.title || productName || "爆款带货成片") + placeOf(current.data),
      modelLabel: request.label,
      resolution: request.tier,
      seconds: request.seconds,
      publishCopy: adapted?.publishCopy ?? null,
    };
    const isNoted = jobs.begin(job);
    current.submittedSignature = request.signature;
    // Either failure stops here, before any network call. The segment is not saved at all when the
    // job itself could not be noted.
    if (!isNoted || !desk.saveCurrentSegment()) {
      jobs.refused(job);
      return warn("本机存储空间不足，记不下这次任务，所以没有提交。请先删除不再需要的视频段。");
    }
    try {
      const reply = await bridge.mirabo.video(videoRequest(request, job.id));
      // Thrown in the shape that the catch below reads. The code together with the no-retry flag
      // leads to the branch that drops the quote.
      if (!reply?.taskId)
        throw { message: "服务端未返回视频任务号", code: "NO_TASK", noRetrySameRequest: true };
      jobs.accepted(job, reply);
      state.quote = null;
      toast(`视频任务已提交（#${reply.taskId}），后台自动托管生成中`);
    } catch (error) {
      const { message, hint, code, noRetrySameRequest } = failureOf(error);
      // A code without the no-retry flag is a plain refusal, and the quote is kept. With the flag
      // the job is refused with a reason, and without any code it counts as unanswered; both of
      // these drop the quote.
      if (code && !noRetrySameRequest) {
        jobs.refused(job);
        return void fail(error, "提交视频任务失败");
      }
      // It may have been charged, so no single press may send it again.
      state.quote = null;
      const reason = [message || "提交视频任务失败", hint].filter(Boolean).join("。");
      if (code) jobs.refused(job, reason);
      else jobs.unanswered(job);
      warn(reason);
    } finally {
      void shell.refreshAccountSession();
    }
  }

  async function step2ConfirmSubmitVideo() {
    if (!state.quote || desk.isBusy("submit", "optimize", "batch")) return;
    if (isVersion(state.quote.signature)) return desk.during("submit", submit);
    state.quote = null;
    warn("参数已变动，请重新核对视频额度");
  }

  // `isQuoted` is worked out at each call, so an edit that changes the signature turns it false
  // although nobody has cleared the quote.
  return { step1QuoteChecklist, step2ConfirmSubmitVideo, isQuoted: () => isVersion(state.quote?.signature) };
}
