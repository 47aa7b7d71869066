import type { WorkspaceManager } from "../../workspace/guard";
import type { CommandRunner } from "./command-runner";

export const DEFAULTS = Object.freeze({
  maxSteps: 20,
  /** Of the whole task, waits for the user left out. */
  timeoutMs: 300_000,
  maxTokens: 2400,
  /** Unreadable replies in a row that are sent back. */
  maxInvalidRetries: 2,
  chatTimeoutMs: 180_000,
  /** Characters of a tool's result that the model gets; the chat takes a few more, for the note that it was cut. */
  resultTruncate: 11_900,
  readLimit: 20_000,
  commandOutputBytes: 40_000,
  maxSearchResults: 40,
});
export type CodeSettings = Readonly<Record<keyof typeof DEFAULTS, number>>;

interface ChangedFile {
  rel: string;
  bytes: number;
  created: boolean;
  deleted?: true;
  /** It was the user's, and lies nowhere else in the folder. */
  lost?: true;
}

interface CommandRecord {
  command: string;
  argv: string[];
  exitCode: number | null;
  ok: boolean;
  durationMs: number;
}

/** A command that runs only when the user agrees. */
export interface CommandQuestion {
  command: string;
  args: string[];
  risk: string;
  reason: string;
}

/** What the tools of one task work with, and what they note of their work. */
export interface CodeTask {
  root: string;
  workspace: WorkspaceManager;
  runner: CommandRunner;
  settings: CodeSettings;
  signal?: AbortSignal;
  /** Asks the user; absent when nobody can be asked. */
  confirm?: (question: CommandQuestion) => Promise<boolean>;
  filesChanged: ChangedFile[];
  commands: CommandRecord[];
}

export interface ToolOutcome {
  result: { ok: boolean; error?: string; [field: string]: unknown };
  /** One line for the user. */
  brief: string;
}

/** A file stands in the list once, with all that happened to it. */
export function noteChange({ filesChanged }: CodeTask, change: ChangedFile): void {
  const index = filesChanged.findIndex(({ rel }) => rel === change.rel);
  if (index < 0) return void filesChanged.push(change);
  const known = filesChanged[index];
  filesChanged[index] = change.deleted
    ? change
    : {
        rel: change.rel,
        bytes: Math.max(known.bytes, change.bytes),
        created: known.created && change.created,
      };
}
