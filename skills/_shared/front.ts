import { realpathSync } from "node:fs";
import { fileURLToPath } from "node:url";

/** Ends a command with its message on standard error and its own exit code. */
export class CommandError extends Error {
  constructor(
    message: string,
    readonly exitCode = 1,
  ) {
    super(message);
  }
}

export function demand(isSo: unknown, complaint: string): asserts isSo {
  if (!isSo) throw new Error(complaint);
}

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Whether Node.js was started with this module, also through a link. */
export function isProgram(moduleUrl: string): boolean {
  try {
    return realpathSync(process.argv[1]) === realpathSync(fileURLToPath(moduleUrl));
  } catch {
    return false;
  }
}

/**
 * Runs `main` when the module is the program; what it answers is the exit code. The process ends by itself, so its
 * output drains. Call it only in a file that nothing imports: in a bundle all modules have the same address.
 */
export async function runAsProgram(
  moduleUrl: string,
  main: (args: string[]) => Promise<number | void> | number | void,
  tell: (error: unknown) => void = (error) => console.error(messageOf(error)),
): Promise<void> {
  if (!isProgram(moduleUrl)) return;
  try {
    process.exitCode = (await main(process.argv.slice(2))) ?? process.exitCode;
  } catch (error) {
    tell(error);
    process.exitCode = error instanceof CommandError ? error.exitCode : 1;
  }
}

export const printJson = (value: unknown) => console.log(JSON.stringify(value, null, 2));
