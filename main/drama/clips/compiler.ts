/*
 * Turns the planned clips of a storyboard into audited video prompts by asking a model for each.
 * compileAllClipsParallel extracts the specs and runs compileSingleClip for them side by side; a
 * run sends a request, brings the answer into form, has the guard audit it and sends the issues
 * back until none is left or its passes run out. Clips that passed are audited once more together
 * and recorded with the guard. That record is the shared state: a later run looks there first and
 * skips the clips it finds. Failures come back as issues in the report, except fatal errors, which
 * are thrown.
 */
import type { ChatResult } from "../../../common/chat";
import { asText, fieldsOf, reasonOf } from "../../../common/values";
import { withModelRetry } from "../../base/model-retry";
import { together } from "../../base/together";
import type { ChatCall } from "../../chat/types";
import { cancelled } from "../../gateway/errors";
import { filmTitleOf } from "../storyboard/table";
import type { VideoAuditReport } from "./audit";
import {
  buildClipCompilerPrompt,
  buildClipRepairPrompt,
  COMPILER_SYSTEM,
  UNREADABLE,
} from "./compile-prompts";
import type { ClipIssue } from "./issues";
import { normalizeCompiledH3Prompt, parseCompiledPrompt, silentShotsIn, withDroppedLines } from "./normalize";
import type { ClipOptions } from "./reading";
import { type ClipSource, type ClipSpec, extractClipSpecs, withSilentShots } from "./specs";

export interface CompileOptions extends ClipSource {
  mirabo: { chatStream(request: ChatCall, onDelta: () => void): Promise<ChatResult> };
  xijuGuard: {
    auditVideoPrompt(args: Record<string, unknown>, options: ClipOptions): VideoAuditReport;
    getAuditedVideoClips(): {
      title: string;
      segment_group?: string;
      prompt: string;
      dialogue_lines?: string[];
    }[];
    recordToolSuccess(tool: string, args: Record<string, unknown>, result: { ok: true; data: unknown }): void;
  };
  model: string;
  fallbackModel?: string;
  reasoningEffort?: string;
  stage6Rules?: string;
  quotaScope?: string;
  signal?: AbortSignal;
  maxRepairRounds?: number;
  /** Hears what each answer cost as it arrives, so that nothing is lost when the compile fails. */
  onCredits?(credits: number): void;
  log?(line: string): void;
}

/**
 * The compiler rewrites the prompt, while reference_node_ids stays as the spec gives it. With this
 * flag the picture checks skip absent characters and speakers without a face, which no new wording
 * could settle.
 */
const FIXED: ClipOptions = { hasFixedPictures: true };

/** No other model and no other clip would fare better. */
export function isFatalCompilerError(error: unknown): boolean {
  // The code is compared in upper case and the status as a number, so "auth" and "401" count as
  // well.
  const { code, status } = fieldsOf(error);
  return (
    ["CANCELLED", "ABORT_ERR", "NO_KEY", "AUTH"].includes(asText(code).toUpperCase()) ||
    [401, 402, 403].includes(Number(status))
  );
}

/**
 * Together with the clip's title this is the key by which an earlier result is found, so a change
 * in how it is built makes finished clips be compiled again.
 */
export const groupTitleOf = (title = "") => filmTitleOf(title) || "短剧带货";

/**
 * The gemini rule comes first and overrides even "high". For the rest, "high" alone is passed
 * through: "medium" or nothing becomes "low", or "none" for the one model named here.
 */
function effortFor(model: string, asked?: string): string {
  if (/^gemini/i.test(model)) return "auto";
  if (asked === "high") return asked;
  return model.trim().toLowerCase() === "deepseek-v4.1-flash" ? "none" : "low";
}

const callModelForClip = (
  { mirabo, reasoningEffort, quotaScope, signal, onCredits }: CompileOptions,
  model: string,
  content: string,
) =>
  withModelRetry(
    async () => {
      // Checked inside the retried function, so that a second attempt sends no request once the
      // signal has fired.
      if (signal?.aborted) throw cancelled();
      const request = {
        model,
        system: COMPILER_SYSTEM,
        quotaScope,
        signal,
        reasoningEffort: effortFor(model, reasoningEffort),
      };
      const answer = await mirabo.chatStream(
        { ...request, rawMessages: [{ role: "user", content }] },
        () => {},
      );
      // Reported before the check for cancellation, so that the credits of an answer that was cut
      // short are counted too.
      onCredits?.(answer.credits ?? 0);
      if (answer.cancelled) throw cancelled();
      return answer.content;
    },
    { attempts: 2 },
  );

const ownIssue = (code: string, issue_type: string, reason: string, suggestion: string): ClipIssue[] => [
  { code, shot: 0, issue_type, reason, suggestion },
];

/** Asks, audits and has the model repair, until the clip passes or its passes are used up. */
async function compileSingleClip(planned: ClipSpec, segment_group: string, options: CompileOptions) {
  let spec = planned;
  const { fallbackModel, maxRepairRounds = 2, xijuGuard, log } = options;
  const { title, segment_index, seconds, ratio, reference_node_ids, dialogue_lines } = spec;
  const clip = {
    title,
    segment_index,
    seconds,
    ratio,
    reference_node_ids,
    dialogue_lines,
    segment_group,
    prompt: "",
  };
  // What passed before a break is not bought again.
  const kept = xijuGuard
    .getAuditedVideoClips()
    .find((one) => one.title === title && one.segment_group === segment_group);
  if (kept) {
    // The kept dialogue lines win over the planned ones, as silent shots may have changed them
    // when the clip was compiled.
    const { prompt, dialogue_lines: lines = dialogue_lines } = kept;
    return { clip: { ...clip, prompt, dialogue_lines: lines }, issues: [] };
  }
  const request = buildClipCompilerPrompt(spec, options.stage6Rules);
  let { model } = options;
  let message = request;
  let issues: ClipIssue[] = [];

  // With the default of 2 repair rounds this makes 3 passes. Each sends a single user message
  // without the earlier exchange, so message must carry the whole task every time.
  for (let pass = 1; pass <= 1 + maxRepairRounds; pass += 1) {
    const note = (text: string) => log?.(`[h3ClipCompiler] Clip ${segment_index}, pass ${pass}: ${text}`);
    const ask = (): Promise<string | ClipIssue[]> =>
      callModelForClip(options, model, message).catch((error) => {
        if (isFatalCompilerError(error)) throw error;
        note(`${model} failed: ${reasonOf(error)}`);
        // The fallback is tried once, and not in the last pass (pass 3 with 2 repair rounds).
        // Since model lives outside the loop, later passes stay with the fallback after a switch.
        if (!fallbackModel || fallbackModel === model || pass > maxRepairRounds) {
          return ownIssue("CALL_FAILED", "模型调用异常", reasonOf(error), "交由主循环重试该段编译");
        }
        model = fallbackModel;
        return ask();
      });
    const answer = await ask();
    if (typeof answer !== "string") return { clip, issues: answer };

    // The clip takes over the lines that remain, so that normalizing, audit and repair request all
    // work from the same dialogue.
    spec = withSilentShots(spec, silentShotsIn(answer));
    clip.dialogue_lines = spec.dialogue_lines;
    const prompt = normalizeCompiledH3Prompt(parseCompiledPrompt(answer), spec);
    if (!prompt) {
      issues = ownIssue(
        "V01",
        "JSON解析失败",
        "返回结果未包含有效 prompt JSON",
        '只输出 {"prompt": "..."} 这一个 JSON 对象',
      );
      // There is no prompt to repair here, so the original request goes out again with a note.
      message = `${request}\n\n${UNREADABLE}`;
      continue;
    }
    // In the last pass alone, an off-screen voice may say a dropped line whose speaker has no
    // picture. Before that such a line stays out, and the model may still place it itself.
    clip.prompt = withDroppedLines(prompt, spec, pass > maxRepairRounds);
    ({ issues } = xijuGuard.auditVideoPrompt({ segment_group, clips: [clip] }, FIXED));
    if (issues.length === 0) break;
    note(`${issues.length} issues, the first: ${issues[0].reason}`);
    message = buildClipRepairPrompt(spec, issues, clip.prompt);
  }
  return { clip, issues };
}

export type CompiledClip = Awaited<ReturnType<typeof compileSingleClip>>["clip"];
export type CompileReport =
  | { ok: true; segmentGroup: string; clips: CompiledClip[]; auditReport: VideoAuditReport }
  | {
      ok: false;
      reason: "no_clips" | "batch_audit_failed" | "clip_audit_failed";
      failedClips: { segment_index: number; issues: ClipIssue[] }[];
    };

/**
 * Compiles all clips at once. The first error stops the other clips' calls and is thrown once they have ended; what had
 * passed by then stays with the guard in any case.
 */
export async function compileAllClipsParallel(options: CompileOptions): Promise<CompileReport> {
  const specs = extractClipSpecs(options);
  if (specs.length === 0) return { ok: false, reason: "no_clips", failedClips: [] };
  const segmentGroup = groupTitleOf(options.storyboardTable?.title);
  // The signal handed in here replaces the caller's, so that one clip's error can stop the calls
  // of the others.
  const compile = specs.map(
    (spec) => (signal: AbortSignal) => compileSingleClip(spec, segmentGroup, { ...options, signal }),
  );
  const outcomes = await together(compile, options.signal);
  const results = outcomes.results.filter((outcome) => outcome !== undefined);
  const clips = results.filter(({ issues }) => issues.length === 0).map(({ clip }) => clip);
  const isWhole = clips.length === specs.length;

  const call = { segment_group: segmentGroup, clips };
  const auditReport = clips.length > 0 ? options.xijuGuard.auditVideoPrompt(call, FIXED) : undefined;
  // An empty list of specs has returned above, so a whole batch has at least one clip and its
  // report exists, here and in the successful return.
  if (isWhole && !auditReport!.passed) {
    return {
      ok: false,
      reason: "batch_audit_failed",
      failedClips: [{ segment_index: 0, issues: auditReport!.issues }],
    };
  }
  // Must come before throwFailure and the return for an incomplete batch, so that the next run
  // finds the clips that passed even when this one fails.
  if (auditReport)
    options.xijuGuard.recordToolSuccess("audit_video_prompt", call, { ok: true, data: auditReport });
  outcomes.throwFailure();
  if (isWhole) return { ok: true, segmentGroup, clips, auditReport: auditReport! };
  const failedClips = results
    .filter(({ issues }) => issues.length > 0)
    .map(({ clip, issues }) => ({ segment_index: clip.segment_index, issues }));
  return { ok: false, reason: "clip_audit_failed", failedClips };
}
