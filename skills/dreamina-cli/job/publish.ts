// Puts one output into the workspace's root: whole, once, and never over another file.
import { randomUUID } from "node:crypto";
import { constants, copyFileSync, linkSync, lstatSync, rmSync } from "node:fs";
import { join, parse } from "node:path";
import { codeOf, readJson } from "../../_shared/files";
import { demand } from "../../_shared/front";
import { type DreaminaJobState, type DreaminaRecoveryReceipt, isSaid, type Job, openJob } from "./folder";
import { extensionOf, fileDigest, isResultOf } from "./media";
import { isReceiptOf } from "./recovery";

/**
 * Kept per output index in the job's folder. It is written once without `published` before the
 * file appears in the workspace, and again with it afterwards, so an interrupted run can be told
 * from a finished one.
 */
interface DreaminaPublicationReceipt {
  fingerprint: string;
  submitId: string;
  index: number;
  filename: string;
  sha256: string;
  /** Absent while the receipt only records the intent. */
  published?: true;
}

interface DreaminaDelivery {
  outputs?: { index: number; verified?: boolean; nodeId?: string }[];
}

/**
 * The name comes unchecked from the manifest. The limit counts UTF-8 bytes, not characters: 60
 * Chinese characters of three bytes each already reach 180.
 */
function checkName(name: unknown): asserts name is string {
  demand(
    isSaid(name) &&
      name === name.trim() &&
      !/^\.|[\\/:*?"<>|\x00-\x1f]/.test(name) &&
      Buffer.byteLength(name) <= 180,
    "Provide a short descriptive filename, not a path.",
  );
  // The extension is set aside first, so "123.mp4" fails for want of a letter in "123".
  const stem = parse(name).name;
  demand(
    /\p{L}/u.test(stem) && !/[0-9a-f]{24}|[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/i.test(stem),
    "Use a content description without task IDs or hashes.",
  );
}

/** What stands under a receipt's name. */
async function standing({ workspace }: Job, { filename, sha256 }: DreaminaPublicationReceipt) {
  const file = join(workspace, filename);
  // A symbolic link is not followed, so it counts as "another" even when it leads to the same
  // bytes.
  const found = lstatSync(file, { throwIfNoEntry: false });
  if (!found) return "nothing";
  return found.isFile() && (await fileDigest(file)) === sha256 ? "ours" : "another";
}

/** Whole in one step, where the disk has links; and never over another file. */
function putInPlace(copy: string, file: string) {
  try {
    linkSync(copy, file);
  } catch (error) {
    // The name is taken, and copying must not be tried instead. Other link errors fall through to
    // a copy that also refuses an existing file.
    if (codeOf(error) === "EEXIST") throw error;
    copyFileSync(copy, file, constants.COPYFILE_EXCL);
  }
}

/** Answers whether the file was there already. */
async function place(job: Job, source: string, intent: DreaminaPublicationReceipt): Promise<boolean> {
  const record = `publication-${intent.index}.json`;
  const saved = job.read<DreaminaPublicationReceipt>(record);
  // An intent whose name another job has taken meanwhile binds nothing, or the output could never be published.
  const receipt = saved && !saved.published && (await standing(job, saved)) === "another" ? undefined : saved;
  // A repeated call must agree with the saved receipt. If "cat.mp4" was recorded and its name is
  // still free or ours, asking for "dog.mp4" is refused.
  demand(
    !receipt ||
      (["fingerprint", "filename", "sha256"] as const).every((field) => receipt[field] === intent[field]),
    "This output already has a publication mapping. Reuse it; do not publish another name.",
  );
  const there = await standing(job, intent);
  // Equal bytes are not enough: without a receipt, nothing shows that this job put the file there.
  demand(
    there === "nothing" || (receipt && there === "ours"),
    "Destination already exists; preserve it and choose another descriptive name before first publication.",
  );
  if (there === "nothing") {
    demand(
      !receipt?.published,
      "Published file is missing. Inspect the existing canvas asset before any replacement.",
    );
    // The intent goes to disk before the file does. If the run ends between the two, the next call
    // finds the receipt and "ours", and only has to mark it published.
    job.write(record, intent, "");
    const copy = join(job.folder, `.publish-${randomUUID()}.tmp`);
    try {
      copyFileSync(source, copy);
      // The digest is taken from the private copy, not from the source, so the bytes checked are
      // the bytes put in place, even if the source changes meanwhile.
      demand(
        (await fileDigest(copy)) === intent.sha256,
        "Source changed during publication; retain the original task.",
      );
      putInPlace(copy, join(job.workspace, intent.filename));
    } finally {
      // Also runs after success: a hard link keeps the published file when this name goes.
      rmSync(copy, { force: true });
    }
  }
  if (!receipt?.published) job.write(record, { ...intent, published: true }, "");
  return there === "ours";
}

async function publish(job: Job, manifestFile: string) {
  const { fingerprint } = job;
  const state = job.read<DreaminaJobState>("state.json");
  demand(
    state?.fingerprint === fingerprint && state.submitId,
    "Resolve the original task receipt before publishing.",
  );
  const receipt = job.read<DreaminaRecoveryReceipt>("recovery.json");
  // A receipt of another task is ignored here, whereas readRecovery refuses it with an error.
  const recovery = receipt && isReceiptOf(receipt, state) ? receipt : undefined;
  const { index, filename, localPath } = readJson<{ index: number; filename: unknown; localPath: string }>(
    manifestFile,
  );
  demand(Number.isSafeInteger(index) && index >= 0, "Provide a zero-based output index.");
  checkName(filename);
  // An output counts as delivered only when verified and given a node id. This answer comes before
  // the staged file is looked at, so that file may be gone by then.
  const output = job
    .read<DreaminaDelivery>("delivery.json")
    ?.outputs?.find((one) => one.index === index && one.verified === true && one.nodeId);
  if (output) return { status: "already_delivered", output };

  // Binding a recovery leaves state.json as it was, so a valid receipt has to stand in for the
  // "generated" status.
  demand(
    state.status === "generated" || recovery,
    "Query the same submission until generated, or verify its recovered result.",
  );
  const source = job.own(localPath, "Use completed media staged directly inside this job.");
  demand(
    extensionOf(filename) === extensionOf(source) && isResultOf(source, job.request.operation),
    "Expected completed media with its original extension and requested media type.",
  );
  const sha256 = await fileDigest(source);
  demand(
    !recovery || (recovery.localPath === source && recovery.sha256 === sha256),
    "Recovered media does not match its receipt.",
  );
  const reused = await place(job, source, { fingerprint, submitId: state.submitId, index, filename, sha256 });
  return { status: "published_pending_canvas", path: filename, reused };
}

export async function publishOutput(requestFile: string, manifestFile: string) {
  const job = openJob(requestFile);
  demand(job.isPrivate, "Use the original private job directory.");
  const manifest = job.own(manifestFile, "Keep the output manifest inside this job.");
  const unlock = job.lock({ pid: process.pid });
  // publish is async, so even its earliest failed check arrives as a rejection and the lock is
  // released.
  return publish(job, manifest).finally(unlock);
}
