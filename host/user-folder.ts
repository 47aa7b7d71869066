import { homedir } from "node:os";
import { join } from "node:path";
import type { CallWindows } from "./win32/call";

/** Where the user's desktop or downloads lie. */
export type UserFolder = (name: "Desktop" | "Downloads") => Promise<string>;

const LIMIT = 15_000;

/** On Windows they may have been moved, to another drive or into a cloud's folder. */
export const createUserFolder =
  (callWindows?: CallWindows): UserFolder =>
  async (name) => {
    const usual = join(homedir(), name);
    return callWindows?.("userFolder", name, { limit: LIMIT }).answer.catch(() => usual) ?? usual;
  };
