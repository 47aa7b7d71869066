/*
 * Connects the page's requests to the two long jobs, taking a film apart and deriving a prompt
 * from it. Both go through one wrapper, which settles the job's id, runs the work under `jobs` and
 * sends progress back to the page that asked. Cancelling and listing rely on the same `jobs`, so
 * they see only what was started through it. Failures are turned into answers by `enveloped`, with
 * a tag and a fallback for each kind of job.
 */
import { videoTools as table } from "../../common/channels/video-tools";
import { asText } from "../../common/values";
import { enveloped } from "../base/enveloped";
import type { MainChannels, Page } from "../channels";
import { need } from "../video/bench";
import { type Failing, failureAs } from "../video/channels";
import type { JobKind, Jobs } from "../video/jobs";
import type { Decomposition, Job } from "./decomposition";
import type { ReverseVideoPrompt } from "./prompts/job";
import { type Results, stamp } from "./results";

export interface AnalysisChannelOptions {
  decompose: Decomposition["decompose"];
  reverseVideoPrompt: ReverseVideoPrompt;
  results: Results;
  jobs: Jobs;
  /** Answers what went wrong, or the empty text. */
  openPath(path: string): Promise<string>;
  log(line: string): void;
}

const REVERSE: Failing = { tag: "videoReverse", code: "UNKNOWN", message: "逆向失败" };
const PROMPT: Failing = {
  tag: "videoPromptReverse",
  code: "REVERSE_PROMPT_FAILED",
  message: "视频反推提示词失败",
  anyCode: true,
};

export function registerAnalysisChannels({ handle, sendTo }: MainChannels, options: AnalysisChannelOptions) {
  const { results, jobs, log } = options;

  // Types alone differ between the two uses; `work` gets the request as it came and a job whose
  // `tell` adds the id to each message, so that the page can tell several jobs apart.
  const asJob =
    <Request extends { jobId?: string }, Result>(
      kind: JobKind,
      progress: typeof table.onReverseProgress,
      failing: Failing,
      work: (request: Request, job: Job) => Promise<Result>,
    ) =>
    (given: Request, page: Page) => {
      const request = given ?? ({} as Request);
      const jobId = asText(request.jobId) || stamp();
      // The check stands inside `run` so that a refused id is answered like any other failure.
      const run = () => {
        // It becomes the name of a folder, and folders are deleted.
        need(/^[\w-]{1,80}$/.test(jobId) && !jobs.has(jobId), "任务编号不合法或正在使用", "BAD_JOB_ID");
        return jobs.run({ jobId, kind, page }, (signal) =>
          work(request, { jobId, signal, tell: (told) => sendTo(page, progress, { jobId, ...told }) }),
        );
      };
      return enveloped(run, failureAs(failing, log))();
    };
  // One function serves both kinds, as a job is found by its id alone; an id that is in use is
  // refused for either kind.
  const cancel = (request: { jobId: string }) => ({
    ok: true as const,
    data: jobs.cancel(asText(request?.jobId)),
  });

  handle(table.reverse, asJob("reverse", table.onReverseProgress, REVERSE, options.decompose));
  handle(table.reverseCancel, cancel);
  handle(table.reverseActive, () => ({ ok: true as const, data: jobs.active("reverse") }));
  handle(
    table.reverseReport,
    enveloped(
      async (request) => {
        const path = results.reportIn(asText(request?.outDir));
        // A text means failure here, so an empty one lets the path be returned.
        const problem = await options.openPath(path);
        need(!problem, `报告打不开：${problem}`, "OPEN_FAILED", path);
        return { path };
      },
      failureAs(REVERSE, log),
    ),
  );

  handle(
    table.reversePrompt,
    asJob("reverse-prompt", table.onReversePromptProgress, PROMPT, options.reverseVideoPrompt),
  );
  handle(table.reversePromptCancel, cancel);
  handle(table.reversePromptActive, () => ({ ok: true as const, data: jobs.active("reverse-prompt") }));
}
