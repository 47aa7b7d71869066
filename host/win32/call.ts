import { type ChildProcess, spawn } from "node:child_process";
import type { Said, Tasks } from ".";
import type { IconEvent } from "./icon";

export interface CallOptions {
  /** Hears what happens after the answer. */
  hear?(event: IconEvent): void;
  ended?(): void;
  /** Milliseconds after which the process is stopped. */
  limit?: number;
}

export interface Call<Answer> {
  /** Fails with the words of Windows, or when the process ended without any. */
  answer: Promise<Answer>;
  tell(message: object): void;
  end(): void;
}

/** Lets Windows itself do one thing, in a process of its own: one that waits or crashes there harms nobody else. */
export type CallWindows = <Name extends keyof Tasks>(
  task: Name,
  wanted: Parameters<Tasks[Name]>[0],
  options?: CallOptions,
) => Call<Awaited<ReturnType<Tasks[Name]>>>;

export const createCalls =
  (script: string): CallWindows =>
  (task, wanted, { hear, ended, limit } = {}) => {
    let child: ChildProcess | undefined;
    const answer = new Promise<never>((resolve, reject) => {
      child = spawn(process.execPath, [script], {
        stdio: ["ignore", "ignore", "ignore", "ipc"],
        windowsHide: true,
        timeout: limit,
        // Windows ends the others with the program, and an icon would then stay behind.
        detached: task === "showIcon",
      });
      child.on("message", (said: Said) => {
        if ("event" in said) hear?.(said.event);
        else if ("failure" in said) reject(new Error(said.failure));
        else resolve(said.answer as never);
      });
      child.on("error", reject);
      // Comes after everything that was said, whoever has gone.
      child.on("disconnect", () => {
        reject(new Error("系统没有回答"));
        ended?.();
      });
    });
    answer.catch(() => undefined);
    const tell = (message: object) => void (child?.connected && child.send(message, () => undefined));
    tell({ task, wanted });
    return { answer, tell, end: () => void (child?.connected && child.disconnect()) };
  };
