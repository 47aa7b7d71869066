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
  /** False once the system's program for the icon has ended: then there is none. */
  readonly stands: boolean;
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

// Told the same as the script of Windows. Without its window a script has a place in the menu bar, but none in the dock.
const MAC = `ObjC.import('Cocoa')
const app = $.NSApplication.sharedApplication
app.setActivationPolicy($.NSApplicationActivationPolicyAccessory)
const item = $.NSStatusBar.systemStatusBar.statusItemWithLength($.NSSquareStatusItemLength)
const icon = $.NSImage.alloc.initWithContentsOfFile($.NSProcessInfo.processInfo.environment.objectForKey('HOST_ICON'))
icon.setSize($.NSMakeSize(18, 18))
item.button.setImage(icon)
const input = $.NSFileHandle.fileHandleWithStandardInput
const output = $.NSFileHandle.fileHandleWithStandardOutput
const received = $.NSMutableData.data
function show(wanted) {
  const menu = $.NSMenu.alloc.init
  menu.setAutoenablesItems(false)
  wanted.menu.forEach((one, index) => {
    if (!one) return menu.addItem($.NSMenuItem.separatorItem)
    const entry = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(one.label, 'pressed:', '')
    entry.setTarget(hands)
    entry.setTag(index)
    entry.setEnabled(one.enabled)
    menu.addItem(entry)
  })
  item.setMenu(menu)
  item.button.setToolTip(wanted.tooltip)
}
ObjC.registerSubclass({
  name: 'HostTray',
  methods: {
    'pressed:': {
      types: ['void', ['id']],
      implementation: sender =>
        output.writeData($(Number(sender.tag) + '\\n').dataUsingEncoding($.NSUTF8StringEncoding))
    },
    'told:': {
      types: ['void', ['id']],
      implementation: notice => {
        const data = notice.userInfo.objectForKey('NSFileHandleNotificationDataItem')
        if (Number(data.length) === 0) return app.terminate(null)
        received.appendData(data)
        const text = $.NSString.alloc.initWithDataEncoding(received, $.NSUTF8StringEncoding).js
        if (text && text.endsWith('\\n')) {
          received.setLength(0)
          show(JSON.parse(text.trim().split('\\n').pop()))
        }
        input.readInBackgroundAndNotify
      }
    }
  }
})
const hands = $.HostTray.alloc.init
$.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
  hands, 'told:', 'NSFileHandleReadCompletionNotification', input)
input.readInBackgroundAndNotify
app.run`;

function trayProgram(options: TrayOptions): Program | undefined {
  if (process.platform === "win32") {
    const script = Buffer.from(WINDOWS, "utf16le").toString("base64");
    return {
      command: ["powershell.exe", "-NoProfile", "-STA", "-EncodedCommand", script],
      env: { HOST_ICON: options.icon },
      describe: asJson,
    };
  }
  if (process.platform === "darwin") {
    return {
      command: ["/usr/bin/osascript", "-l", "JavaScript", "-e", MAC],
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
  let stands = true;
  const gone = () => void (stands = false);
  child.on("error", gone);
  child.on("exit", gone);
  child.stdin?.on("error", () => undefined);
  createInterface({ input: child.stdout! }).on("line", (line) => {
    const index = Number(line);
    if (index === ICON) options.onClick();
    else shown.menu[index]?.onClick?.();
  });
  return {
    get stands() {
      return stands;
    },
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
