import fs, { closeSync, fstatSync, linkSync, openSync, readSync, rmSync, writeSync } from "node:fs";
import { copyFile, unlink } from "node:fs/promises";
import { promisify } from "node:util";
import zlib from "node:zlib";
import { damagedName, moveWhenFree, previousName } from "../base/json-files";

// What moves many bytes runs beside the program; the small steps between are quicker done than handed over.
const read = promisify(fs.read);
const write = promisify(fs.write);
const flush = promisify(fs.fsync);

const SMALL = 64 * 1024;
const PIECE = 8 * 1024 * 1024;

async function withFile<Result>(path: string, flags: string, work: (file: number) => Promise<Result>) {
  const file = openSync(path, flags);
  try {
    return await work(file);
  } finally {
    closeSync(file);
  }
}

/** Undefined on a Node.js that has no such function; files are then parsed to know that they are whole. */
export const checksum = (parts: Uint8Array[]): number | undefined =>
  zlib.crc32 && parts.reduce((sum, part) => zlib.crc32(part, sum), 0);

/**
 * The file with its checksum, which is made while the next piece is read; null when there is none, and "unreadable"
 * when it is there: what replaces it must not take it for missing.
 */
export async function readLarge(
  path: string,
): Promise<{ bytes: Buffer; crc32?: number } | "unreadable" | null> {
  try {
    return await withFile(path, "r", async (file) => {
      const { size } = fstatSync(file);
      const bytes = Buffer.allocUnsafe(size);
      const piece = (from: number) => read(file, bytes, from, Math.min(PIECE, size - from), from);
      let crc32 = checksum([]);
      let filled = 0;
      let next = piece(0);
      while (filled < size) {
        const from = filled;
        const { bytesRead } = await next;
        if (bytesRead === 0) break;
        filled += bytesRead;
        if (filled < size) next = piece(filled);
        if (crc32 !== undefined) crc32 = zlib.crc32(bytes.subarray(from, filled), crc32);
      }
      return { bytes: bytes.subarray(0, filled), crc32 };
    });
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? null : "unreadable";
  }
}

function endsWhole(path: string): boolean {
  const file = openSync(path, "r");
  try {
    const last = Buffer.alloc(1);
    readSync(file, last, 0, 1, Math.max(0, fstatSync(file).size - 1));
    return last.toString() === "}";
  } finally {
    closeSync(file);
  }
}

/** A damaged version goes aside; it must not push out the good one before it. */
async function keepVersion(path: string, damaged: boolean) {
  try {
    const isWhole = !damaged && endsWhole(path);
    const copy = isWhole ? previousName(path) : damagedName(path);
    await unlink(copy).catch(() => undefined);
    try {
      linkSync(path, copy);
    } catch {
      await copyFile(path, copy);
    }
  } catch {
    // There was no version before, or the copy failed: the save itself goes on.
  }
}

function removeQuietly(path: string) {
  try {
    rmSync(path, { force: true });
  } catch {
    // It stays.
  }
}

/** A complete new version on the disk, beside the file that it will replace. */
export interface Staged {
  /** Moves it into place; `keep` says what becomes of the version before. */
  commit(keep: "nothing" | "previous" | "damaged"): Promise<void>;
  discard(): void;
}

/** Writes beside the file, so that the folder holds a complete version at every moment. */
export async function stageFile(path: string, parts: Uint8Array[]): Promise<Staged> {
  const temporary = `${path}.tmp`;
  const discard = () => removeQuietly(temporary);
  try {
    await withFile(temporary, "w", async (file) => {
      for (const part of parts) {
        for (let at = 0; at < part.length; ) {
          const rest = part.length - at;
          at += rest < SMALL ? writeSync(file, part, at) : (await write(file, part, at, rest)).bytesWritten;
        }
      }
      // On the disk itself, so that a power cut after the move cannot leave an empty file.
      await flush(file);
    });
  } catch (error) {
    discard();
    throw error;
  }
  return {
    discard,
    async commit(keep) {
      try {
        if (keep !== "nothing") await keepVersion(path, keep === "damaged");
        await moveWhenFree(temporary, path);
      } catch (error) {
        discard();
        throw error;
      }
    },
  };
}

/** Deletes a file with all that was kept beside it; what cannot be deleted stays. */
export function removeVersions(path: string) {
  for (const each of [path, previousName(path), damagedName(path), `${path}.tmp`]) removeQuietly(each);
}
