import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { createInterface } from "node:readline";
import { findProgram } from "./system/run";
import type { CallWindows } from "./win32/call";
import type { IconMenu } from "./win32/icon";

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

const described = ({ tooltip, menu }: Shown): IconMenu => ({
  tooltip,
  menu: menu.map((item) => item && { label: item.label, enabled: item.onClick !== undefined }),
});

// Without its window a script has a place in the menu bar, but none in the dock.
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
  if (process.platform === "darwin") {
    return {
      command: ["/usr/bin/osascript", "-l", "JavaScript", "-e", MAC],
      env: { HOST_ICON: options.icon },
      describe: (shown) => `${JSON.stringify(described(shown))}\n`,
    };
  }
  const program = process.platform === "linux" ? findProgram("yad") : undefined;
  return program ? yad(program, options) : undefined;
}

function windowsTray({ icon, onClick }: TrayOptions, callWindows: CallWindows): Tray {
  let menu: Shown["menu"] = [];
  let stands = false;
  const shown = callWindows(
    "showIcon",
    { file: icon },
    {
      hear: (event) =>
        typeof event === "number" ? menu[event]?.onClick?.() : event === "pressed" && onClick(),
      ended: () => void (stands = false),
    },
  );
  shown.answer.then(
    () => void (stands = true),
    () => undefined,
  );
  return {
    get stands() {
      return stands;
    },
    set(tooltip, items) {
      menu = items;
      shown.tell(described({ tooltip, menu }));
    },
    destroy: shown.end,
  };
}

/** Undefined where the system offers no program that shows an icon in its tray. */
export function createTray(options: TrayOptions, callWindows?: CallWindows): Tray | undefined {
  if (!existsSync(options.icon)) throw new Error(`no icon ${options.icon}`);
  if (callWindows) return windowsTray(options, callWindows);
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
