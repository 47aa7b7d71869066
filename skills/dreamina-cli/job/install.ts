/*
 * Downloads the client for the current platform and places it in a folder under the user's home.
 * The installer script yields the download address, and the published digest is fetched before the
 * binary itself. Size, leading bytes and digest are all checked in memory, so a failed check
 * leaves nothing on disk.
 */
import { createHash, randomUUID } from "node:crypto";
import { linkSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { demand, messageOf } from "../../_shared/front";
import { getOfficial, officialHost } from "./official";

const TARGETS: Record<string, string> = {
  "darwin/arm64": "darwin_arm64",
  "darwin/x64": "darwin_amd64",
  "linux/arm64": "linux_arm64",
  "linux/x64": "linux_amd64",
  "win32/x64": "windows_amd64.exe",
};
const EXECUTABLE: Record<string, RegExp> = {
  win32: /^4d5a/,
  linux: /^7f454c46/,
  darwin: /^(?:cffaedfe|feedfacf|cafebabe|bebafeca)/,
};

export const CLIENT_NAME = process.platform === "win32" ? "dreamina.exe" : "dreamina";

/** The installer's script is read for this address, and never run. */
export function installSource(script: string, platform: string, arch: string): string {
  const target = TARGETS[`${platform}/${arch}`];
  demand(target, `Unsupported platform: ${platform}/${arch}`);
  const name = `dreamina_cli_${target}`;
  // The assignment must fill its line and hold a literal https address, without `$` or spaces.
  // Without a match `base` stays empty and the demand below fails.
  const [, base = ""] = script.match(/^DOWNLOAD_BASE="(https:\/\/[^"$\s]+)"[^\S\n]*$/m) ?? [];
  demand(
    URL.canParse(base) && new URL(base).host === officialHost("DREAMINA_CDN_HOST") && script.includes(name),
    "The official installer format changed; inspect the official installation source before proceeding.",
  );
  return `${base}/${name}`;
}

async function publishedDigest(address: string): Promise<string> {
  // A failed request becomes its message text, which then normally fails the digest pattern, so a
  // missing and a malformed digest end in the same complaint.
  const text = await getOfficial(`${address}.sha256`, 4096).then(String, messageOf);
  const [digest] = text.trim().match(/^[0-9a-f]{64}\b/i) ?? [];
  demand(
    digest,
    "The official source gave no digest for the client, so nothing was installed. Install the client by hand.",
  );
  return digest.toLowerCase();
}

export async function installBinary(): Promise<string> {
  const { platform, arch } = process;
  const script = await getOfficial(`https://${officialHost("DREAMINA_WEB_HOST")}/cli`, 128 * 1024);
  const address = installSource(script.toString(), platform, arch);
  const digest = await publishedDigest(address);
  const bytes = await getOfficial(address, 300 * 1024 * 1024);
  // `EXECUTABLE[platform]` exists here because `installSource` has already refused platforms
  // outside `TARGETS`.
  demand(
    bytes.length >= 4096 && EXECUTABLE[platform].test(bytes.toString("hex", 0, 4)),
    "The official download is not an executable for this platform.",
  );
  demand(
    createHash("sha256").update(bytes).digest("hex") === digest,
    "The official download does not match its published digest.",
  );

  const folder = join(homedir(), platform === "win32" ? "bin" : ".local/bin");
  const destination = join(folder, CLIENT_NAME);
  // The draft lies beside its destination because a hard link cannot cross file systems.
  const draft = `${destination}.${randomUUID()}.download`;
  mkdirSync(folder, { recursive: true });
  try {
    writeFileSync(draft, bytes, { flag: "wx", mode: 0o755 });
    // A link, unlike a rename, never replaces what has appeared meanwhile.
    linkSync(draft, destination);
  } finally {
    // Runs after success as well: the linked name keeps the content when the draft's name goes.
    rmSync(draft, { force: true });
  }
  return destination;
}
