/*
 * Runs an external engine on a local film and turns the files it leaves into records. Both jobs go
 * the same way: find the film, get the engine ready, work in a result folder of their own, and
 * read back what was written. The full one may let a model look at some shots before its breakdown
 * is cut down to what is returned. Cancellation is checked after the long waits, so that no
 * further step begins for a job that nobody wants.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { DecomposeRequest, MotionTelemetry, ReverseBreakdown } from "../../common/records/decomposition";
import { asText, failureOf, reasonOf } from "../../common/values";
import { MediaError } from "../media/errors";
import type { Materials } from "../media/material";
import { need } from "../video/bench";
import type { DescribeFrames } from "../video/split/recognition";
import type { Engine } from "./engines";
import { byLines, lastLines } from "./output";
import { progressTracker, type Tell } from "./progress";
import { readMotionProbe, slimBreakdown } from "./readings";
import type { ResultFolder, Results } from "./results";
import { runReview, unreviewed } from "./review";

export interface DecompositionOptions {
  readyEngine(tell: Tell): Promise<Engine>;
  results: Results;
  materials: Pick<Materials, "localMediaPath">;
  describeFrames: DescribeFrames;
  /** How long an engine may say nothing. */
  idleTimeout?: number;
}

export interface Job {
  jobId: string;
  signal?: AbortSignal;
  tell?: Tell;
}

/**
 * The first limits the whole run, the second only a stretch without output, so a slow engine that
 * keeps talking may go on for 30 minutes.
 */
const HARD_TIMEOUT = 30 * 60_000;
const IDLE_TIMEOUT = 5 * 60_000;
/** A busy machine needs many times as long as a free one. */
const PROBE_TIMEOUT = 10 * 60_000;
/** Only the picture is asked about, and a model looks at it through the gateway. */
const PICTURE_ONLY = ["--lang", "zh", "--no-stems", "--no-asr", "--no-vlm", "--workers", "2"];

export const notCancelled = (signal?: AbortSignal) => need(!signal?.aborted, "已取消", "CANCELLED");

/**
 * Throws NOT_LOCAL when there is no path or no file at it, and passes `hint` along with the error.
 */
export function localFile(
  { localMediaPath }: DecompositionOptions["materials"],
  url: unknown,
  hint = "",
): string {
  const file = localMediaPath(asText(url));
  need(file && existsSync(file), "这条视频还没落到本地", "NOT_LOCAL", hint);
  return file;
}

export type Decomposition = ReturnType<typeof createDecomposition>;

/** The two things that an engine is asked for: all about a film's shots, or only their movement. */
export function createDecomposition(options: DecompositionOptions) {
  const { readyEngine, results, materials, describeFrames, idleTimeout = IDLE_TIMEOUT } = options;

  // Answers nothing: success means only that the engine ended with 0, and its results are read
  // from the folder afterwards.
  async function measure(engine: Engine, args: string[], { signal, tell = () => {} }: Job) {
    const onOutput = byLines(progressTracker(tell));
    tell({ stage: "准备引擎", percent: 0.02, line: "启动 diz-ozodo" });
    const ran = await engine(args, { signal, onOutput, timeout: HARD_TIMEOUT, idle: idleTimeout }).catch(
      (error) => {
        const reason = failureOf(error).message || failureOf(error).code || "未知原因";
        const hint = "检查 Python 运行时是否可用（设置里重新初始化运行环境）";
        throw new MediaError(`引擎启动失败：${reason}`, "SPAWN_FAILED", hint);
      },
    );
    // The order matters from here on. A run that was cancelled or stopped for its silence may also
    // end with a bad code, and would otherwise be reported as DECOMPOSE_FAILED.
    notCancelled(signal);
    const silent = `拆解引擎 ${Math.round(idleTimeout / 60_000)} 分钟没有任何输出，已经停下来`;
    need(!ran.idled, silent, "STALLED", "换一条更短的片子再试；连续两次都这样就把这条提示发给我们");
    // The last four lines of the error output stand in the message; the exit code does only when
    // there are none.
    const failed = `拆解失败：${lastLines(ran.stderr, 4) || `引擎退出码 ${ran.code}`}`;
    need(ran.code === 0, failed, "DECOMPOSE_FAILED", "换一条短视频先试；仍失败就把上面这段发给我们");
  }

  const breakdownIn = (folder: ResultFolder) =>
    folder.read("breakdown.json").catch((error) => {
      throw new MediaError("拆解跑完了但读不到结果", "NO_BREAKDOWN", reasonOf(error));
    });

  async function decompose(
    { url, depth, review = true }: DecomposeRequest,
    job: Job,
  ): Promise<ReverseBreakdown> {
    const { jobId, signal, tell = () => {} } = job;
    // Looked up before the engine is made ready, so a missing film fails without that wait.
    const file = localFile(materials, url, "先下载或重新生成一次再拆");
    notCancelled(signal);
    const engine = await readyEngine(tell);
    notCancelled(signal);
    return results.inFolder(jobId, async (folder) => {
      // Anything but `full` skips two layers of the measurement.
      const fast = depth === "full" ? [] : ["--no-packaging", "--no-ocr"];
      await measure(engine, ["decompose", file, "-o", folder.path, ...PICTURE_ONLY, ...fast], job).catch(
        async (error) => {
          // A folder that cannot be removed must not hide why the measurement failed, so that
          // second error is dropped.
          await folder.remove().catch(() => {});
          throw error;
        },
      );
      // Read before the review, so that a run without a result fails before credits are spent on
      // it.
      const measured = await breakdownIn(folder);
      tell({ stage: "整理结果", percent: 0.9, line: "读取逐镜结论" });
      const note = review
        ? await runReview({ engine, folder, jobId, describeFrames, tell, signal })
        : unreviewed("未开启看图复核");
      // `measured` dates from before the review, so the file is read afresh when the review
      // counted.
      const raw = note.used ? await breakdownIn(folder) : measured;
      const breakdown = await slimBreakdown(raw, { folder, jobId, review: note });
      tell({ stage: "完成", percent: 1, line: `共 ${breakdown.shots.length} 个镜头` });
      return breakdown;
    });
  }

  async function motionProbe(
    { url, maxSeconds = 60 }: { url: string; maxSeconds?: number },
    { jobId, signal, tell = () => {} }: Job,
  ): Promise<MotionTelemetry> {
    const file = localFile(materials, url);
    notCancelled(signal);
    const engine = await readyEngine(tell);
    notCancelled(signal);
    // The prefix keeps this folder apart from that of a decomposition with the same job id.
    return results.inFolder(`mp-${jobId}`, async (folder) => {
      const args = ["motion-probe", file, "-o", folder.path, "--max-seconds", String(maxSeconds)];
      // An engine that cannot run does not throw here. It becomes code -1 with its reason as the
      // error output, and the missing file below reports both.
      const { code, stderr } = await engine(args, { signal, timeout: PROBE_TIMEOUT }).catch((error) => ({
        code: -1,
        stderr: reasonOf(error),
      }));
      // Only a cancelled probe removes its folder; after other failures it stays.
      if (signal?.aborted) await folder.remove().catch(() => {});
      notCancelled(signal);
      // The file decides and not the exit code: a probe that wrote it before ending badly still
      // counts.
      const written = existsSync(join(folder.path, "motion_probe.json"));
      need(written, `运动取证未完成 (code ${code ?? 1})`, "MOTION_PROBE_FAILED", stderr.slice(-240));
      return readMotionProbe(folder, jobId);
    });
  }

  return { decompose, motionProbe };
}
