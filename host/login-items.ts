import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { Run } from "./system/run";

export interface LoginItems {
  /** Whether the program starts when the user signs in. */
  enabled(): Promise<boolean>;
  set(enabled: boolean): Promise<void>;
}

export interface LoginItemsOptions {
  run: Run;
  /** A reverse-domain name. */
  id: string;
  name: string;
  /** What starts the program. */
  command: string[];
  home?: string;
  platform?: NodeJS.Platform;
}

const REGISTRY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run";
// Quoted for the command line, then once more for the file that holds it.
const quoted = (text: string) =>
  `"${text
    .replace(/(["\\`$])/g, "\\$1")
    .replaceAll("%", "%%")
    .replaceAll("\\", "\\\\")}"`;
const xml = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

const desktopEntry = ({ name, command }: LoginItemsOptions) =>
  `[Desktop Entry]\nType=Application\nName=${name}\nExec=${command.map(quoted).join(" ")}\nX-GNOME-Autostart-enabled=true\n`;

/**
 * Started by the system itself the program would find nothing of Homebrew, be held back with all that it starts, and wait
 * for ever for the microphone, which macOS only lets applications ask for.
 */
const IN_TERMINAL = `file="$(mktemp -d)/$0.command"
printf '#!/bin/bash\\nexec%s\\n' "$(printf ' %q' "$@")" > "$file"
chmod +x "$file"
open -g -a Terminal "$file"`;

const strings = (texts: string[]) => texts.map((one) => `<string>${xml(one)}</string>`).join("");

const launchAgent = ({ id, name, command }: LoginItemsOptions) => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>${xml(id)}</string>
<key>ProgramArguments</key><array>${strings(["/bin/bash", "-c", IN_TERMINAL, name, ...command])}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;

export function createLoginItems(options: LoginItemsOptions): LoginItems {
  const { run, id, name, command, home = homedir(), platform = process.platform } = options;
  if (platform === "win32") {
    // Else the program's console lies black over everything.
    const value = `cmd /c start "" /min ${command.map((one) => `"${one}"`).join(" ")}`;
    // The program prints other than Latin letters in a code of the system's own.
    const printed = value.split(/[^ -~]+/).map((part) => part.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"));
    const own = new RegExp(`REG_SZ\\s+${printed.join(".+")}\\s*$`, "im");
    return {
      enabled: async () =>
        own.test((await run("reg.exe", ["query", REGISTRY, "/v", name])).stdout.toString("latin1")),
      async set(enabled) {
        const args = enabled
          ? ["add", REGISTRY, "/v", name, "/t", "REG_SZ", "/d", value, "/f"]
          : ["delete", REGISTRY, "/v", name, "/f"];
        const { code, stderr } = await run("reg.exe", args);
        if (code !== 0) throw new Error(stderr);
      },
    };
  }
  const [file, content] =
    platform === "darwin"
      ? [join(home, "Library", "LaunchAgents", `${id}.plist`), launchAgent(options)]
      : [
          join(process.env.XDG_CONFIG_HOME ?? join(home, ".config"), "autostart", `${id}.desktop`),
          desktopEntry(options),
        ];
  const write = () => {
    writeFileSync(`${file}.new`, content);
    renameSync(`${file}.new`, file);
  };
  return {
    async enabled() {
      const found = existsSync(file) ? readFileSync(file, "utf8") : "";
      if (found === content) return true;
      // An entry of another installation does not start this one; one of an earlier version does.
      if (!found.includes(`<array>${strings(command)}</array>`)) return false;
      write();
      return true;
    },
    async set(enabled) {
      if (!enabled) return rmSync(file, { force: true });
      mkdirSync(dirname(file), { recursive: true });
      write();
    },
  };
}
