// A finished result that was found on the service's web page, bound to the task that the client could not bring to an end.
import { isAbsolute } from "node:path";
import { isFile, readJson } from "../../_shared/files";
import { demand } from "../../_shared/front";
import { redact } from "./client";
import {
  type DreaminaJobState,
  type DreaminaRecoveryReceipt,
  isSaid,
  type Job,
  NOT_PRIVATE,
  openJob,
  validateRequest,
} from "./folder";
import { fileDigest, isResultOf } from "./media";
import { isOfficial, officialHost } from "./official";

/**
 * Both the inputs' fingerprint and the submission id must agree, so a receipt cannot pass to
 * another task. Without a state nothing matches.
 */
export const isReceiptOf = (receipt: DreaminaRecoveryReceipt, state?: DreaminaJobState) =>
  !!state && receipt.fingerprint === state.fingerprint && receipt.originalSubmitId === state.submitId;

/**
 * Callers see "generated" even if the stored status is "failed" or "querying"; that one is passed
 * on as originalStatus.
 */
export const recoveredResult = ({ submitId, status }: DreaminaJobState) => ({
  status: "generated",
  originalSubmitId: submitId,
  originalStatus: status,
});

/**
 * No receipt gives undefined, but a receipt that no longer holds throws. Were it treated as
 * absent, run.ts would go on as if nothing had been recovered.
 */
export async function readRecovery(job: Job, state?: DreaminaJobState) {
  const receipt = job.read<DreaminaRecoveryReceipt>("recovery.json");
  if (!receipt) return undefined;
  demand(isReceiptOf(receipt, state), "Recovery receipt does not match the original task.");
  // A receipt without a path gets an empty one, which is not absolute and so fails the check
  // below.
  const { localPath = "", sha256 } = receipt;
  demand(
    isAbsolute(localPath) && isFile(localPath) && (await fileDigest(localPath)) === sha256,
    "Recovered media changed or is missing; locate the same completed result without submitting again.",
  );
  return receipt;
}

async function bind(job: Job, manifestFile: string) {
  const { fingerprint } = job;
  const state = job.read<DreaminaJobState>("state.json");
  demand(
    state?.fingerprint === fingerprint && state.submitId,
    "Resolve the original task receipt before accepting a replacement.",
  );
  demand(
    state.status !== "delivered",
    "Task already delivered; inspect existing canvas assets before replacing it.",
  );
  const manifest = readJson<{ localPath: string; sourcePage: string; matchEvidence?: unknown }>(manifestFile);
  demand(isSaid(manifest.matchEvidence), "Provide concrete match evidence for the unique completed result.");
  const page = new URL(manifest.sourcePage);
  // Only the web host is accepted here; a page address on the download host fails.
  demand(
    isOfficial(page, [officialHost("DREAMINA_WEB_HOST")]),
    "Use the actual official Jimeng result page.",
  );
  const localPath = job.own(manifest.localPath, "Stage the completed media in the private job directory.");
  demand(
    isResultOf(localPath, job.request.operation),
    "Expected completed media matching the requested image/video type; not a screenshot, thumbnail or HTML page.",
  );

  const sha256 = await fileDigest(localPath);
  // Checks an earlier receipt against its file again, so a changed or missing file stops the
  // binding here.
  const bound = await readRecovery(job, state);
  demand(
    !bound || (bound.sha256 === sha256 && bound.localPath === localPath),
    "A different recovered result is already bound. Preserve it and inspect delivery before replacement.",
  );
  // Binding the same file twice returns the first receipt with its original time. In a new one the
  // page address loses its query and fragment: "/x?a=1#b" is kept as "/x". The evidence is
  // redacted before it is stored.
  const recovery: DreaminaRecoveryReceipt = bound ?? {
    fingerprint,
    originalSubmitId: state.submitId,
    source: "jimeng-web",
    sourcePage: page.origin + page.pathname,
    matchEvidence: redact(manifest.matchEvidence),
    localPath,
    sha256,
    recoveredAt: new Date().toISOString(),
  };
  // Only the receipt is written. state.json keeps the task's own status, and step looks for the
  // receipt before it acts on that status.
  if (!bound) job.write("recovery.json", recovery);
  return { ...recoveredResult(state), recovery };
}

export async function recoverLocal(requestFile: string, manifestFile: string) {
  const job = openJob(requestFile, validateRequest);
  demand(job.isPrivate, NOT_PRIVATE);
  const manifest = job.own(manifestFile, "Keep the recovery manifest in the private job directory.");
  const unlock = job.lock();
  // The lock is held until the receipt is on disk, and released on failure too.
  return bind(job, manifest).finally(unlock);
}
