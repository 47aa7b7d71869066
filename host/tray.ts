import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { createInterface } from "node:readline";
import { findProgram } from "./system/run";

export interface TrayItem {
  label: string;
  /** Absent: a line that only tells something. */
  onClick?: () => void;
}

export interface TrayOptions {
  /** A PNG file; Windows takes an .ico file. */
  icon: string;
  onClick: () => void;
}

export interface Tray {
  /** Replaces the tooltip and the whole menu; null stands for a separator. */
  set(tooltip: string, menu: (TrayItem | null)[]): void;
  destroy(): void;
}

interface Shown {
  tooltip: string;
  menu: (TrayItem | null)[];
}

/** A program of the system that shows the icon: it is told the menu and answers the number of what was clicked. */
interface Program {
  command: string[];
  env?: Record<string, string>;
  describe(shown: Shown): string;
}

const ICON = -1;

// yad separates menu entries with "|" and their parts with "!".
const plain = (text: string) => text.replace(/[|!\n]/g, " ");

const yad = (program: string, { icon }: TrayOptions): Program => ({
  command: [
    // By itself it would outlive a program that was killed, with an icon that does nothing.
    ...(findProgram("setpriv") ? ["setpriv", "--pdeathsig", "KILL"] : []),
    ...[program, "--notification", "--listen", `--image=${icon}`, `--command=echo ${ICON}`],
  ],
  describe: ({ tooltip, menu }) => {
    const entries = menu.map((item, index) =>
      item ? `${plain(item.label)}!${item.onClick ? `echo ${index}` : "true"}` : "",
    );
    return `tooltip:${plain(tooltip)}\nmenu:${entries.join("|")}\n`;
  },
});

const asJson = (shown: Shown) =>
  `${JSON.stringify({
    tooltip: shown.tooltip,
    menu: shown.menu.map((item) => item && { label: item.label, enabled: item.onClick !== undefined }),
  })}\n`;

const WINDOWS = `[Console]::InputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$tray = New-Object System.Windows.Forms.NotifyIcon
$tray.Icon = New-Object System.Drawing.Icon $env:HOST_ICON
$tray.add_MouseClick({ if ($_.Button -eq 'Left') { [Console]::Out.WriteLine('${ICON}') } })
$reader = New-Object IO.StreamReader ([Console]::OpenStandardInput())
$next = $reader.ReadLineAsync()
while ($true) {
  if ($next.IsCompleted) {
    if ($null -eq $next.Result) { break }
    $wanted = $next.Result | ConvertFrom-Json
    $menu = New-Object System.Windows.Forms.ContextMenuStrip
    $index = 0
    foreach ($item in $wanted.menu) {
      if ($null -eq $item) { [void]$menu.Items.Add('-') } else {
        $entry = $menu.Items.Add($item.label)
        $entry.Enabled = $item.enabled
        $entry.Tag = $index
        $entry.add_Click({ param($sender) [Console]::Out.WriteLine($sender.Tag) })
      }
      $index++
    }
    $tray.ContextMenuStrip = $menu
    $tray.Text = $wanted.tooltip.Substring(0, [Math]::Min(63, $wanted.tooltip.Length))
    $tray.Visible = $true
    $next = $reader.ReadLineAsync()
  }
  [System.Windows.Forms.Application]::DoEvents()
  Start-Sleep -Milliseconds 60
}
$tray.Visible = $false
$tray.Dispose()`;

function trayProgram(options: TrayOptions): Program | undefined {
  if (process.platform === "win32") {
    const script = Buffer.from(WINDOWS, "utf16le").toString("base64");
    return {
      command: ["powershell.exe", "-NoProfile", "-STA", "-EncodedCommand", script],
      env: { HOST_ICON: options.icon },
      describe: asJson,
    };
  }
  const program = process.platform === "linux" ? findProgram("yad") : undefined;
  return program ? yad(program, options) : undefined;
}

/** Undefined where the system offers no program that shows an icon in its tray. */
export function createTray(options: TrayOptions): Tray | undefined {
  if (!existsSync(options.icon)) throw new Error(`no icon ${options.icon}`);
  const program = trayProgram(options);
  if (!program) return undefined;
  let shown: Shown = { tooltip: "", menu: [] };
  const [command, ...args] = program.command;
  const child: ChildProcess = spawn(command, args, {
    env: { ...process.env, ...program.env },
    stdio: ["pipe", "pipe", "ignore"],
    windowsHide: true,
  });
  child.on("error", () => undefined);
  child.stdin?.on("error", () => undefined);
  createInterface({ input: child.stdout! }).on("line", (line) => {
    const index = Number(line);
    if (index === ICON) options.onClick();
    else shown.menu[index]?.onClick?.();
  });
  return {
    set(tooltip, menu) {
      shown = { tooltip, menu };
      child.stdin?.write(program.describe(shown));
    },
    destroy() {
      child.stdin?.end();
      child.kill();
    },
  };
}
