import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { findProgram, type Run } from "./system/run";
import type { CallWindows } from "./win32/call";

/** Seals texts with a key that only the user's own keychain knows. */
export interface SecretBox {
  available(): boolean;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

/** Keeps one text in the system's keychain. */
export interface Keychain {
  /** Null when the keychain answers that it holds none; fails when it cannot answer. */
  read(): Promise<string | null>;
  write(value: string): Promise<void>;
}

// Long enough for a person to unlock the keychain when the system asks for it.
const UNLOCK_LIMIT = 60_000;

export interface KeychainOptions {
  service: string;
  /** Where Windows keeps the key, sealed for its user. */
  dataDir: string;
  run: Run;
}

function secretService(program: string, { service, run }: KeychainOptions): Keychain {
  const attributes = ["application", service, "type", "master-key"];
  return {
    async read() {
      const { code, stdout, stderr } = await run(program, ["lookup", ...attributes], { limit: UNLOCK_LIMIT });
      if (code === 0) return stdout.toString().trim() || null;
      if (code !== 1 || stderr !== "") throw new Error(stderr || "no answer");
      // A keyring that the person did not unlock answers the same. A new key would then take the old one's place.
      const listed = await run(program, ["search", ...attributes], { limit: UNLOCK_LIMIT });
      if (listed.stdout.length > 0) throw new Error("the keyring is locked");
      return null;
    },
    async write(value) {
      const args = ["store", `--label=${service}`, ...attributes];
      const { code, stderr } = await run(program, args, { input: value, limit: UNLOCK_LIMIT });
      if (code !== 0) throw new Error(stderr || "no answer");
    },
  };
}

const NOT_IN_KEYCHAIN = 44;

function macKeychain({ service, run }: KeychainOptions): Keychain {
  const name = service.replace(/["\\]/g, "");
  return {
    async read() {
      const args = ["find-generic-password", "-s", name, "-a", "master-key", "-w"];
      const { code, stdout, stderr } = await run("/usr/bin/security", args, { limit: UNLOCK_LIMIT });
      if (code === 0) return stdout.toString().trim() || null;
      if (code === NOT_IN_KEYCHAIN) return null;
      throw new Error(stderr || "no answer");
    },
    async write(value) {
      // Through its input, because other users can read a command line.
      const input = `add-generic-password -U -s "${name}" -a master-key -w "${value}"\n`;
      const { code, stderr } = await run("/usr/bin/security", ["-i"], { input, limit: UNLOCK_LIMIT });
      if (code !== 0) throw new Error(stderr || "no answer");
    },
  };
}

function windowsUser({ dataDir }: KeychainOptions, callWindows: CallWindows): Keychain {
  const file = join(dataDir, "master-key");
  return {
    async read() {
      let sealed: string;
      try {
        sealed = readFileSync(file, "utf8");
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
        throw error;
      }
      return callWindows("unprotect", sealed, { limit: 20_000 }).answer;
    },
    async write(value) {
      const sealed = await callWindows("protect", value, { limit: 20_000 }).answer;
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(`${file}.tmp`, sealed, { mode: 0o600 });
      renameSync(`${file}.tmp`, file);
    },
  };
}

/** The keychain that this system offers, or undefined. */
export function systemKeychain(options: KeychainOptions, callWindows?: CallWindows): Keychain | undefined {
  if (callWindows) return windowsUser(options, callWindows);
  if (process.platform === "darwin") return macKeychain(options);
  const program = findProgram("secret-tool");
  // Without a session bus there is no keyring to ask, and the program would wait for one.
  return program && process.env.DBUS_SESSION_BUS_ADDRESS ? secretService(program, options) : undefined;
}

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

export interface OpeningBox extends SecretBox {
  /** Settles when the keychain has answered; until then the box is not available. */
  readonly opened: Promise<void>;
}

/** Without a keychain, or when it does not answer, the box says that it is not available. */
export function openSecretBox(keychain: Keychain | undefined, log: (line: string) => void): OpeningBox {
  let key: Buffer | undefined;

  async function fetchKey(from: Keychain): Promise<Buffer> {
    const kept = await from.read();
    if (kept !== null) {
      const found = Buffer.from(kept, "base64");
      if (found.length !== KEY_BYTES) throw new Error("the key is damaged");
      return found;
    }
    const made = randomBytes(KEY_BYTES);
    await from.write(made.toString("base64"));
    // A keychain that forgets would lock every secret away at the next start.
    if ((await from.read()) !== made.toString("base64")) throw new Error("the key was not kept");
    return made;
  }

  const opened = (async () => {
    try {
      if (keychain) key = await fetchKey(keychain);
    } catch (error) {
      log(`系统钥匙串不可用：${error instanceof Error ? error.message : error}`);
    }
  })();

  const needed = () => {
    if (!key) throw new Error("No keychain");
    return key;
  };
  return {
    opened,
    available: () => key !== undefined,
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", needed(), nonce);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    decrypt(bytes) {
      const sealed = Buffer.from(bytes);
      const decipher = createDecipheriv("aes-256-gcm", needed(), sealed.subarray(0, NONCE_BYTES), {
        authTagLength: TAG_BYTES,
      });
      decipher.setAuthTag(sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      const body = sealed.subarray(NONCE_BYTES + TAG_BYTES);
      return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
    },
  };
}
