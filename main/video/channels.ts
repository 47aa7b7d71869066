/*
 * Connects the channels of a page to the film tools and the splitting of films. A request passes
 * through one wrapper, which looks for an answer already paid for, runs the operation as a job if
 * it has an id, and wraps the outcome or the failure for the page. Forgetting a paid answer and
 * cancelling a job go around that wrapper, straight to the shared stores.
 */
import type { ErrorRecord } from "../../common/channels/define";
import { videoTools as table } from "../../common/channels/video-tools";
import { isRecord, trimmedText } from "../../common/values";
import { enveloped } from "../base/enveloped";
import type { PaidAnswers } from "../base/paid-once";
import type { MainChannels, Page } from "../channels";
import { MediaError } from "../media/errors";
import type { Work } from "../media/ffmpeg";
import type { VideoTools } from "./index";
import type { Jobs } from "./jobs";
import type { VideoSplit } from "./split";

export interface VideoChannelOptions {
  videoTools: VideoTools;
  videoSplit: VideoSplit;
  jobs: Jobs;
  paid: PaidAnswers;
  log(line: string): void;
}

/** How a group of channels tells of what went wrong. */
export interface Failing {
  tag: string;
  code: string;
  message: string;
  /** Whether the codes of other services reach the page too. */
  anyCode?: boolean;
}

/**
 * With `anyCode`, a code from a failing service gets through to the page; for splitting, only
 * those of a `MediaError` do.
 */
const TOOLS: Failing = { tag: "videoTools", code: "TOOL_FAILED", message: "视频处理失败", anyCode: true };
const SPLIT: Failing = { tag: "videoSplit", code: "SPLIT_FAILED", message: "拆分失败" };

/** Writes it to the log, too. */
export const failureAs =
  (usual: Failing, log: (line: string) => void) =>
  (error: unknown): ErrorRecord => {
    const fields = isRecord(error) ? error : {};
    // Errors of the system carry a `syscall`. A missing file with the code ENOENT is therefore
    // told as TOOL_FAILED with no hint, though its message is kept.
    const told = error instanceof MediaError || (usual.anyCode && !fields.syscall);
    const record = {
      code: (told && trimmedText(fields.code)) || usual.code,
      message: trimmedText(fields.message) || usual.message,
      hint: told ? trimmedText(fields.hint) : "",
    };
    // Whoever cancels knows of it already, so that is not logged.
    if (record.code !== "CANCELLED") log(`[${usual.tag}] failed ${record.message}`);
    return record;
  };

/** What the page has done with films. */
export function registerVideoChannels(
  { handle, sendTo }: MainChannels,
  { videoTools: films, videoSplit: split, jobs, paid, log }: VideoChannelOptions,
) {
  // Takes the operation first and gives back the handler, so that the table below needs one line
  // for each channel.
  const working =
    <Request extends object, Made>(
      operation: (request: Request, work: Work) => Promise<Made>,
      usual = TOOLS,
    ) =>
    (given: Request & { jobId?: string; once?: string }, page: Page) => {
      // A page may send nothing at all; the operation then gets an empty object and can fail with
      // its own message.
      const request = given ?? ({} as typeof given);
      const { jobId, once } = request;
      const run = () => {
        // Without an id there is nothing to cancel or to report on, so the operation gets neither
        // a signal nor progress.
        if (!jobId) return operation(request, {});
        const onProgress = (share: number) => sendTo(page, table.onProgress, { jobId, share });
        return jobs.run({ jobId, kind: "tool", page }, (signal) =>
          operation(request, { signal, onProgress }),
        );
      };
      // The look for a paid answer lies outside the job: a request that is answered from there
      // starts no second one. It is inside the envelope, so that failures of either become a
      // record.
      return enveloped(() => paid.once(once, run), failureAs(usual, log))();
    };

  handle(table.probe, working(films.probe));
  handle(table.audio, working(films.extractAudio));
  handle(table.audioClips, working(films.extractAudioClips));
  handle(table.frame, working(films.extractFrame));
  handle(table.secondFrames, working(films.extractSecondFrames));
  handle(table.crop, working(films.cropRatio));
  handle(table.color, working(films.colorAdjust));
  handle(table.watermark, working(films.watermark));
  handle(table.upscale, working(films.upscale));
  handle(table.extractVoices, working(films.extractDialogueVoices));
  handle(table.whiteModelRef, working(films.whiteModelRef));
  handle(table.transcribe, working(films.transcribe));
  handle(table.slice, working(films.sliceSegments));
  handle(table.tailClip, working(films.extractTailClip));
  handle(table.stitch, working(films.stitchClips));
  handle(table.lineTimes, working(films.lineTimes));

  handle(table.shots, working(split.scanShots, SPLIT));
  handle(table.frames, working(split.extractFrames, SPLIT));
  handle(table.describe, working(split.describeShots, SPLIT));
  handle(table.describeFrames, working(split.describeFramesRaw, SPLIT));
  handle(table.splitAll, working(split.splitAll, SPLIT));

  handle(table.forget, ({ once }) => paid.forget(once));
  // The id is all that is needed here; the signal given to the operation in `jobs.run` carries the
  // stop.
  handle(table.cancel, (request) => jobs.cancel(request?.jobId));
}
