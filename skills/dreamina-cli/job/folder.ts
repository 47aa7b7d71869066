// A job's private folder: its request, its records and its lock.
import { createHash } from "node:crypto";
import { existsSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { codeOf, readJson, replaceFile } from "../../_shared/files";
import { demand } from "../../_shared/front";

export const OPERATIONS = [
  "text2image",
  "image2image",
  "image_upscale",
  "text2video",
  "image2video",
  "frames2video",
  "multiframe2video",
  "multimodal2video",
];

export interface DreaminaRequest {
  operation: string;
  cli: string;
  workspace: string;
  args: string[];
  imageProviderChoice?: { provider?: string; userRequest?: string };
  videoQueueChoice?: { channel?: string; userDecision?: string };
}

export interface DreaminaJobState {
  fingerprint: string;
  operation: string;
  status: string;
  startedAt: string;
  submitId?: string;
  updatedAt?: string;
  failReason?: string;
}

export interface DreaminaRecoveryReceipt {
  fingerprint: string;
  originalSubmitId: string;
  source: "jimeng-web";
  sourcePage: string;
  matchEvidence: string;
  localPath: string;
  sha256: string;
  recoveredAt: string;
}

export const isSaid = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";

export function validateRequest(request: DreaminaRequest): void {
  const isPath = (value: unknown) => typeof value === "string" && isAbsolute(value);
  // A null request already fails at the operation test, so `request.cli` is not read from it.
  demand(
    OPERATIONS.includes(request?.operation) && isPath(request.cli) && isPath(request.workspace),
    "Request requires an absolute cli, absolute workspace, and a supported operation.",
  );
  const { args } = request;
  demand(
    Array.isArray(args) && args.every((arg) => typeof arg === "string" && !arg.includes("\0")),
    "args must be an array of strings.",
  );
  // The name must end there or be followed by `=`, so `--poll=9` and `-h` are refused, while a
  // longer flag that merely begins with `--poll` passes.
  demand(
    !args.some((arg) => /^--?(?:poll|help|h|download_dir|submit_id)(?:=|$)/.test(arg)),
    "Polling, help and query flags are managed separately.",
  );
}

export const NOT_PRIVATE =
  "Use the private workspace/.wexo/dreamina-jobs/<job>/ directory. For a legacy job, move its complete directory including state and delivery records before resuming; never recreate its request alone.";

export type Job = ReturnType<typeof openJob>;

export function openJob(requestFile: string, check?: typeof validateRequest) {
  // Links are resolved first, so the folder is where the request really lies, and comparisons with
  // other real paths hold.
  const file = realpathSync(requestFile);
  const request = readJson<DreaminaRequest>(file);
  check?.(request);
  const folder = dirname(file);
  // The request may not change any more, but the user may have moved the workspace since.
  const workspace = existsSync(request.workspace)
    ? realpathSync(request.workspace)
    : resolve(folder, "../../..");
  // For a workspace `/w` and a folder `/w/.wexo/dreamina-jobs/cat` this gives three parts and
  // leaves `deeper` undefined. A folder outside the workspace starts with `..` and so does not
  // count as private. The fallback above climbs the same three levels.
  const [hidden, jobs, name, deeper] = relative(workspace, folder).split(sep);
  const lock = join(folder, "running.lock");

  // The fingerprint is taken from the parsed request, so whitespace in the file does not alter it,
  // but a changed value or key order does.
  return {
    request,
    folder,
    workspace,
    fingerprint: createHash("sha256").update(JSON.stringify(request)).digest("hex"),
    isPrivate: hidden === ".wexo" && jobs === "dreamina-jobs" && !!name && !deeper,

    /** The real path of a file that must lie directly in the folder. */
    own(path: string, complaint: string): string {
      // Resolving before the comparison refuses a link in the folder that points elsewhere; a
      // missing file throws here.
      const real = realpathSync(path);
      demand(dirname(real) === folder, complaint);
      return real;
    },

    /** Nothing only when there is no such file: a damaged state must never pass for a new job. */
    read<Content>(record: string): Content | undefined {
      try {
        const content = readJson<Content>(join(folder, record));
        // `typeof null` is also "object", hence the second test.
        demand(typeof content === "object" && content !== null, `${record} is damaged.`);
        return content;
      } catch (error) {
        if (codeOf(error) === "ENOENT") return undefined;
        throw error;
      }
    },

    write: (record: string, content: object, ending = "\n") =>
      replaceFile(join(folder, record), JSON.stringify(content, null, 2) + ending, 0o600),

    /** Fails with EEXIST while another has the lock; one that was left behind is never taken over. */
    lock(holder: object = { pid: process.pid, startedAt: new Date().toISOString() }): () => void {
      // The `wx` flag creates the file or fails in one step, so two processes cannot both get the
      // lock. The caller must call the returned function to release it.
      writeFileSync(lock, JSON.stringify(holder), { flag: "wx", mode: 0o600 });
      return () => rmSync(lock, { force: true });
    },

    /** Only when that is certain. */
    hasLockerEnded(): boolean {
      try {
        // Signal 0 sends nothing and only checks that the process exists. ESRCH alone proves that
        // it is gone; a missing or unreadable lock, or a process of another user, gives false.
        process.kill(readJson<{ pid: number }>(lock).pid, 0);
        return false;
      } catch (error) {
        return codeOf(error) === "ESRCH";
      }
    },
  };
}
