/*
 * Leads one request from a film's address to the finished reading. The file is checked, contact
 * sheets are drawn while cuts, motion and speech are gathered beside them, and one model then
 * looks at the sheets with those findings. Its answer is normalised, each shot gets a thumbnail,
 * and the prompts are compiled. Optional measurements may fail without ending the job, whereas the
 * sheets may not. Stops by the caller are asked about between the steps, until a usable answer has
 * arrived.
 */
import { objectWithList } from "../../../common/lenient-json";
import type {
  ContactSheet,
  ReversePromptRequest,
  ReversePromptResult,
} from "../../../common/records/reverse-prompt";
import { cutTo, hundredths, reasonOf, trimmedText } from "../../../common/values";
import type { MediaFolder } from "../../gateway/types";
import { noFfmpeg } from "../../media/errors";
import type { Ffmpeg } from "../../media/ffmpeg";
import type { Materials } from "../../media/material";
import type { VideoTools } from "../../video";
import { need } from "../../video/bench";
import type { DescribeFrames } from "../../video/split/recognition";
import { representativeTime } from "../../video/split/scan";
import { type Decomposition, type Job, localFile, notCancelled } from "../decomposition";
import { telemetryOf } from "../readings";
import { rounded } from "../words";
import { compileReversePrompts } from "./compile";
import { normalizeVideoDna } from "./dna";
import { type Findings, inferAspectRatio, MAX_DNA_SHOTS } from "./findings";
import { MAX_LOOK_SECONDS, planContactSheetWindows, renderContactSheet } from "./sheets";
import { buildVlmUserPrompt } from "./vision-prompt";
import { REPAIR_PROMPT, REPAIR_SYSTEM, VIDEO_REVERSE_SYSTEM } from "./vision-texts";

export interface ReversePromptOptions extends Decomposition {
  ffmpeg: Ffmpeg;
  media: Pick<MediaFolder, "addFile">;
  materials: Pick<Materials, "localMediaPath">;
  videoTools: Pick<VideoTools, "scanShots" | "extractFrame" | "transcribe">;
  describeFrames: DescribeFrames;
  log(line: string): void;
}

type Request = Partial<ReversePromptRequest> & { url: string; jobId?: string };
type Film = Findings["meta"] & { file: string };

/**
 * The first one also serves when a request names no model or one that is not listed.
 */
const ALLOWED_MODELS = ["gemini-4-hydrogen", "gpt-6.2-sol", "claude-opus-5-5", "grok-4.7-build-fast"];
const VLM_LIMITS = { maxTokens: 6800, timeout: 150_000 };

export type ReverseVideoPrompt = ReturnType<typeof createReversePrompt>;

/** Reads a film back into the prompts that would make it: all that can be measured first, then one look by a model. */
export function createReversePrompt(options: ReversePromptOptions) {
  const { ffmpeg, videoTools, describeFrames, log } = options;

  // Checks from the general to the particular: a local file, a working ffmpeg, a duration, a
  // picture. A failed inspection becomes undefined, so it gives the same message as a film without
  // a duration.
  async function open(url: string): Promise<Film> {
    const file = localFile(options.materials, url, "先等待下载完成或重新导入后再反推");
    if (!ffmpeg.available()) throw noFfmpeg();
    const film = await ffmpeg.inspect(file).catch(() => undefined);
    need(film && film.seconds > 0, "读不出原片时长：请确认视频完整且能正常播放", "NO_DURATION");
    need(film.width, "这个素材没有画面", "NO_SIZE", "换一个能正常播放的视频再试");
    const { seconds, width, height, fps, hasSound } = film;
    return { file, durationSec: hundredths(seconds), width, height, fps, hasAudio: hasSound };
  }

  // A frame that cannot be taken becomes an empty address instead of an error. That hides a stop
  // too, so callers have to ask for it themselves.
  const frameAt = ({ file }: Film, time: number, signal?: AbortSignal) =>
    videoTools.extractFrame({ url: file, time }, { signal }).then(
      ({ mediaUrl }) => mediaUrl,
      () => "",
    );

  async function examine(film: Film, request: Request, { jobId, signal: stopped, tell }: Job) {
    const { withAudio = true, withMotion = true, withForensics = false } = request;
    // The path goes only to the tools. The rest becomes part of the findings and of the result,
    // where a local path has no place.
    const { file: url, ...meta } = film;
    const seconds = Math.min(meta.durationSec, MAX_LOOK_SECONDS);
    const windows = planContactSheetWindows(meta.durationSec);
    // Without the sheets the rest is of no use, and what has not been paid for by then is not.
    const failed = new AbortController();
    // Aborts on a failure of the sheets as well as on the caller's stop, so one signal ends
    // whatever still runs.
    const signal = AbortSignal.any([failed.signal, ...(stopped ? [stopped] : [])]);
    /** These only make the reading better. */
    const skipped = (step: string) => (error: unknown) => {
      // An aborted step is not logged as skipped, since it did not fail by itself. Returning
      // undefined lets the other steps go on.
      if (!signal.aborted) log(`[videoPromptReverse] ${step} skipped: ${reasonOf(error)}`);
      return undefined;
    };
    async function drawSheets() {
      const sheets: ContactSheet[] = [];
      // One after another, so the sheets keep the order of their windows and only one is rendered
      // at a time.
      for (const window of windows) sheets.push(await renderContactSheet(options, film, window, signal));
      return sheets;
    }

    const line = withMotion
      ? `正在运行光流运镜/轨迹追踪并生成 ${windows.length} 段关键帧拼图`
      : `正在按 ${windows.length} 段生成带时间码关键帧拼图`;
    tell?.({ stage: "切镜、轨迹追踪与抽取关键帧", percent: 0.18, line });
    // Not started when forensics are wanted, because the telemetry is then derived from that
    // result.
    const probing =
      withMotion &&
      !withForensics &&
      options.motionProbe({ url, maxSeconds: seconds }, { jobId: `${jobId}-mp`, signal });
    const hearing = withAudio && meta.hasAudio && videoTools.transcribe({ url, seconds }, { signal });
    // The other steps turn their own failures into an empty value, so a rejection here comes from
    // drawing the sheets.
    const [sheets, scan, firstFrameUrl, probed, transcript] = await Promise.all([
      drawSheets(),
      videoTools
        .scanShots({ url, maxShots: MAX_DNA_SHOTS, detail: true, seconds }, { signal })
        .catch(skipped("scan")),
      frameAt(film, Math.min(0.15, 0.1 * meta.durationSec), signal),
      probing ? probing.catch(skipped("motionProbe")) : undefined,
      hearing ? hearing.catch(skipped("transcribe")) : undefined,
    ]).catch((error) => {
      // Aborting comes first, so that steps still running are told to end. The caller's own stop
      // is then reported in preference to the error it caused.
      failed.abort();
      notCancelled(stopped);
      throw error;
    });
    // Needed even after success, because skipped and frameAt swallow the errors that a stop brings
    // about.
    notCancelled(stopped);

    function investigate() {
      const stage = "深度取证分析";
      tell?.({ stage, percent: 0.48, line: "正在运行 diz-ozodo 判断制作手法、转场与运动轨迹" });
      // Fits the inner job's progress between 0.48 and 0.68 of this one: halfway there is shown as
      // 0.58. The next stage goes on from 0.72.
      const relay: Job["tell"] = (told) =>
        tell?.({ stage, percent: 0.48 + 0.2 * (told.percent ?? 0), line: told.line || told.stage });
      return options.decompose(
        { url, depth: "fast", review: false },
        { jobId: `${jobId}-rv`, signal, tell: relay },
      );
    }
    const forensics = withForensics ? await investigate().catch(skipped("forensics")) : undefined;
    notCancelled(stopped);

    // The direct probe comes first, then what forensics found if it has shots.
    const motionTelemetry = probed ?? (forensics?.shots.length ? telemetryOf(forensics) : undefined);
    // An empty list of cuts in the telemetry falls back to the scan, and a skipped scan to no cuts
    // at all.
    const cuts = motionTelemetry?.cuts.length ? motionTelemetry.cuts : (scan?.cutCandidates ?? []);
    const ratio = inferAspectRatio(meta.width, meta.height);
    const findings: Findings = { meta, ratio, cuts, transcript, forensics, motionTelemetry };
    return { findings, sheets, firstFrameUrl, heardCredits: transcript?.credits ?? 0 };
  }

  /** A stop while the model thinks comes too late for its price, so a usable answer is still delivered. */
  async function look(model: string, findings: Findings, sheets: ContactSheet[], { signal, tell }: Job) {
    const pictures = sheets.map(({ mediaUrl }) => mediaUrl);
    const first = await describeFrames({
      model,
      system: VIDEO_REVERSE_SYSTEM,
      ...VLM_LIMITS,
      images: [...pictures, findings.motionTelemetry?.motionStoryboardUrl ?? ""].filter(Boolean),
      prompt: buildVlmUserPrompt(findings, sheets),
    });
    const paid = { model: first.model || model, credits: first.credits ?? 0 };
    // An answer counts as usable only if an object with a list of shots can be read from it.
    const answer = objectWithList(first.text, "shots");
    if (answer) return { ...paid, answer };
    // Nothing usable has been delivered yet, so a stop is honoured here, before a second call is
    // paid for.
    notCancelled(signal);
    tell?.({ stage: "整理结构化结果", percent: 0.86, line: "正在校正输出格式" });
    // Asks for the form to be put right, with the first sheet as the only picture and at most 7500
    // characters of the earlier answer.
    const second = await describeFrames({
      model,
      system: REPAIR_SYSTEM,
      ...VLM_LIMITS,
      images: pictures.slice(0, 1),
      prompt: `${REPAIR_PROMPT}\n\n${cutTo(first.text, 7500)}`,
    });
    const repaired = objectWithList(second.text, "shots");
    need(repaired, "模型这次没能整理出完整的视频结构，请换个模型或重试", "PARSE_FAILED");
    // Both calls are charged, while the model named is the one from the first call.
    return { ...paid, answer: repaired, credits: paid.credits + (second.credits ?? 0) };
  }

  return async function reverseVideoPrompt(request: Request, job: Job): Promise<ReversePromptResult> {
    const { jobId, tell } = job;
    const chosen = ALLOWED_MODELS.find((id) => id === trimmedText(request.model)) ?? ALLOWED_MODELS[0];
    tell?.({ stage: "读取视频流信息", percent: 0.08, line: "探测时长、分辨率与音轨" });
    const film = await open(request.url);
    notCancelled(job.signal);
    const { findings, sheets, firstFrameUrl, heardCredits } = await examine(film, request, job);

    const line = `正在由 ${chosen} 结合关键帧与运动轨迹图分析`;
    tell?.({ stage: "多模态解构拍法与提示词", percent: request.withForensics ? 0.72 : 0.58, line });
    const { answer, model, credits } = await look(chosen, findings, sheets, job);
    const dna = normalizeVideoDna(answer, findings);

    tell?.({ stage: "抽取逐镜代表帧", percent: 0.92, line: `正在截取 ${dna.shots.length} 个镜头缩略图` });
    // The frame taken during the examination serves the first shot; if it is missing, one is taken
    // like the others. No signal is passed, since the answer is already paid for and is to be
    // delivered. The addresses are written into the shots themselves, so they reach the result
    // through dna.
    for (const shot of dna.shots) {
      shot.thumbUrl =
        (shot.index === 1 && firstFrameUrl) ||
        (await frameAt(film, representativeTime(shot.startSec, shot.endSec)));
    }
    const { cuts, transcript, forensics, motionTelemetry } = findings;
    const prompts = compileReversePrompts(dna);
    tell?.({ stage: "完成", percent: 1, line: `已反推 ${dna.shots.length} 个镜头` });
    // A total of 0 credits is given as null. The thumbnail of the first shot doubles as the first
    // frame, and without telemetry the engine name depends only on whether cuts were found.
    return {
      jobId,
      model,
      credits: rounded(credits + heardCredits, 3) || null,
      createdAt: Date.now(),
      firstFrameUrl: dna.shots[0].thumbUrl,
      motionStoryboardUrl: motionTelemetry?.motionStoryboardUrl ?? "",
      sbdEngine: motionTelemetry?.sbdEngine ?? (cuts.length > 0 ? "ffmpeg_scene_detail" : "single_shot"),
      cuts,
      contactSheets: sheets,
      transcript: transcript ? { text: transcript.text.trim(), segments: transcript.segments } : null,
      forensics: forensics
        ? {
            verdict: forensics.summary.verdict,
            mix: forensics.mix,
            packaging: forensics.summary.packaging,
            aspects: forensics.summary.aspects,
          }
        : null,
      ...dna,
      prompts,
    };
  };
}
