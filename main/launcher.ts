import { createHash } from "node:crypto";
import {
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  writeFileSync,
} from "node:fs";
import { mkdir, open, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { moveInto } from "./base/json-files";
import { userDataFolder } from "./base/user-data";
import { listZip, readZipEntry } from "./documents/zip";
import { settings } from "./settings";

/**
 * Starts the packaged program: unpacks its archive where that has not been done yet, and runs what is in it. An
 * archive ends in the SHA-256 of all that comes before.
 */
const DIGEST = 64;

const resources = dirname(fileURLToPath(import.meta.url));
const archive = join(resources, "app.asar");
const userData = settings.userData || userDataFolder(settings.appName);

/** Tells one archive from another without reading it whole. */
function digestOf(file: string): string {
  const handle = openSync(file, "r");
  try {
    const end = Buffer.alloc(DIGEST);
    readSync(handle, end, 0, DIGEST, Math.max(0, fstatSync(handle).size - DIGEST));
    return end.toString("latin1");
  } finally {
    closeSync(handle);
  }
}

async function unpack(file: string, folder: string, digest: string) {
  const bytes = readFileSync(file);
  const found = createHash("sha256").update(bytes.subarray(0, -DIGEST)).digest("hex");
  if (found !== digest) throw new Error("校验值不符");
  const temporary = `${folder}.${process.pid}.tmp`;
  // The program makes it like this too, but a first start gets here before.
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  try {
    await Promise.all(
      listZip(bytes).map(async (entry) => {
        const target = join(temporary, entry.name);
        await mkdir(dirname(target), { recursive: true });
        const handle = await open(target, "w");
        try {
          await handle.writeFile(readZipEntry(bytes, entry)!);
          // A power cut must not leave a folder that looks whole.
          await handle.sync();
        } finally {
          await handle.close();
        }
      }),
    );
    // So many new files keep a virus scanner busy for seconds.
    moveInto(temporary, folder, 30);
  } catch (error) {
    // What is held stays behind for now.
    await rm(temporary, { recursive: true, force: true }).catch(() => undefined);
    // Another start may have been quicker.
    if (!existsSync(folder)) throw error;
  }
}

async function unpacked(file: string): Promise<string> {
  const digest = digestOf(file);
  if (!/^[0-9a-f]{64}$/.test(digest)) throw new Error("文件不完整");
  const folder = join(userData, "app", digest.slice(0, 20));
  if (!existsSync(folder)) await unpack(file, folder, digest);
  return folder;
}

/** What earlier updates kept, the newest first. */
const backups = () =>
  readdirSync(resources)
    .filter((name) => name.startsWith("app.asar.bak-"))
    .sort((a, b) => b.slice(-19).localeCompare(a.slice(-19)))
    .map((name) => join(resources, name));

function noteFallback(reason: string) {
  const updates = join(userData, "updates");
  mkdirSync(updates, { recursive: true });
  const line = `${new Date().toISOString()} 程序文件损坏（${reason}），已改用更新前的版本\n`;
  writeFileSync(join(updates, "update-error.txt"), line);
}

async function findProgram(): Promise<string> {
  try {
    return await unpacked(archive);
  } catch (error) {
    for (const backup of backups()) {
      const folder = await unpacked(backup).catch(() => "");
      if (!folder) continue;
      noteFallback((error as Error).message);
      return folder;
    }
    console.error(`[kelvo] 程序文件无法读取，请重新安装：${archive}（${(error as Error).message}）`);
    process.exit(1);
  }
}

const program = await findProgram();
process.env.KELVO_ARCHIVE = archive;
await import(pathToFileURL(join(program, "main/index.js")).href);
