// One step of a job. The first step submits it; every later one only asks about that same task.
import { join } from "node:path";
import { codeOf, isInside } from "../../_shared/files";
import { demand, messageOf } from "../../_shared/front";
import { type ClientResult, jsonPayloads, redact, runProcess, type TaskFacts, taskFacts } from "./client";
import {
  type DreaminaJobState,
  type DreaminaRequest,
  isSaid,
  type Job,
  NOT_PRIVATE,
  openJob,
  validateRequest,
} from "./folder";
import { kindOf } from "./media";
import { readRecovery, recoveredResult } from "./recovery";

/**
 * The index signature lets the fields of the saved state and the extras of each outcome travel in
 * the same object.
 */
export interface StepResult {
  status: string;
  statePath: string;
  payloads?: unknown[];
  [field: string]: unknown;
}

/**
 * Called only when there is no state yet, since only then does a step submit. The user's own words
 * must be recorded along with the choice; the choice alone is refused.
 */
function requireChoice({ operation, imageProviderChoice: image, videoQueueChoice: video }: DreaminaRequest) {
  if (kindOf(operation) === "image") {
    demand(
      image?.provider === "jimeng" && isSaid(image.userRequest),
      "Image tasks default to built-in services. Submit through this skill only after an explicit Jimeng provider choice; record imageProviderChoice.provider and imageProviderChoice.userRequest.",
    );
  } else {
    demand(
      ["standard", "member"].includes(video?.channel ?? "") && isSaid(video?.userDecision),
      "Before video submission, disclose queueing and additional member-channel credits, obtain the user choice, and record videoQueueChoice.channel and videoQueueChoice.userDecision. Do not assume consent from CLI defaults.",
    );
  }
}

/** The client's exit code decides nothing: a call that failed may have printed the task's id first. */
function advanced(state: DreaminaJobState, facts: TaskFacts, isMismatched: boolean): DreaminaJobState {
  const updatedAt = new Date().toISOString();
  // Nothing of a mismatched answer is taken over, so the saved submitId stays and can still be
  // queried.
  if (isMismatched) return { ...state, status: "outcome_unknown", updatedAt };
  // An answer without an id does not erase the one already known.
  const submitId = facts.submitId ?? state.submitId;
  const known = facts.genStatus === "success" ? "generated" : "querying";
  // "fail" counts even without an id. Otherwise an id is needed: "success" with one gives
  // "generated", any other status with one gives "querying", and "success" without one remains
  // "outcome_unknown".
  const status = facts.genStatus === "fail" ? "failed" : submitId ? known : "outcome_unknown";
  return {
    ...state,
    status,
    submitId,
    updatedAt,
    ...(facts.failReason && { failReason: redact(facts.failReason) }),
  };
}

async function step(job: Job, statePath: string, run: typeof runProcess): Promise<StepResult> {
  const { request, fingerprint } = job;
  const saved = job.read<DreaminaJobState>("state.json");
  demand(
    !saved || saved.fingerprint === fingerprint,
    "This job already exists with different inputs. Preserve it and resolve its submission before creating a distinct job.",
  );
  if (saved?.status === "delivered") return { ...saved, statePath };
  // Looked up before the "failed" check, so a recovered result outranks a failure of the original
  // task. The assertion on the next line holds because readRecovery throws when a receipt exists
  // without a state.
  const recovery = await readRecovery(job, saved);
  if (recovery) return { ...recoveredResult(saved!), statePath, recovery };
  if (saved?.status === "failed") return { ...saved, statePath };
  // An earlier run wrote its state but never learned an id, so the service may or may not have the
  // task. The step ends here without starting the client.
  if (saved && !saved.submitId) {
    return {
      ...saved,
      status: "outcome_unknown",
      statePath,
      next: "Recover the original submit_id with list_task; do not submit again.",
    };
  }

  const before = saved ?? {
    fingerprint,
    operation: request.operation,
    status: "submitting",
    startedAt: new Date().toISOString(),
  };
  if (!saved) {
    requireChoice(request);
    // On the disk before the client starts: whatever happens now, this job is never submitted again.
    job.write("state.json", before);
  }
  // A saved state is what turns the call from a submission into a query.
  const args = saved
    ? ["query_result", `--submit_id=${saved.submitId}`]
    : [request.operation, ...request.args, "--poll=0"];
  // A run that rejects becomes an ordinary result with a null code. The state is still written
  // below, and the message is returned as the error.
  const { code, stdout, stderr, timedOut } = await run(request.cli, args, {
    cwd: job.workspace,
    timeout: 120_000,
  }).catch((error): ClientResult => ({ code: null, stdout: "", stderr: messageOf(error), timedOut: false }));
  const payloads = jsonPayloads(stdout);
  const facts = taskFacts(payloads);
  // A missing id is no mismatch; only two different ones are. Saved "A" and answered "B" gives
  // true, saved "A" and no answer gives false.
  const isMismatched = !!(
    facts.ambiguous ||
    (before.submitId && facts.submitId && facts.submitId !== before.submitId)
  );
  const state = advanced(before, facts, isMismatched);
  job.write("state.json", state);
  // Order matters in this object: for a mismatch the last error replaces the client's own text.
  return {
    ...state,
    statePath,
    exitCode: code,
    timedOut,
    payloads: redact(payloads),
    ...(code !== 0 && { error: redact(stderr).slice(0, 3000) }),
    ...(isMismatched && { error: "Ambiguous or mismatched task receipt; inspect the original task." }),
  };
}

export async function runJob(requestFile: string, run = runProcess): Promise<StepResult> {
  const job = openJob(requestFile, validateRequest);
  demand(isInside(job.workspace, job.folder), "Store the request inside the current workspace.");
  demand(job.isPrivate, NOT_PRIVATE);
  const statePath = join(job.folder, "state.json");
  let unlock: () => void;
  try {
    unlock = job.lock();
  } catch (error) {
    // A held lock is an answer, not a failure. It is left in place even when its owner has ended,
    // because the state has to be inspected first.
    if (codeOf(error) !== "EEXIST") throw error;
    const next =
      "Wait for the current runner. If it ended, inspect the existing state before removing its stale lock; never create a replacement submission.";
    // Whoever reads this has no way to look for the process.
    return { status: "busy", statePath, ...(job.hasLockerEnded() && { runnerEnded: true }), next };
  }
  return step(job, statePath, run).finally(unlock);
}
