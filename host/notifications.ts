import { randomUUID } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findProgram, powershell, type Run } from "./system/run";

export interface Notice {
  title: string;
  body: string;
  /** A picture file. */
  icon?: string;
  onClick?: () => void;
  /** Withdraws the notice; macOS offers no way to. */
  signal?: AbortSignal;
}

export interface Notifications {
  /** False where the system has no service for them. */
  readonly available: boolean;
  /** Fails when the system refuses; a click is heard as long as the notice stands. */
  show(notice: Notice): Promise<void>;
}

// Waits for a click or until the notice goes; prints "click" for the first.
const WINDOWS = `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$icon = New-Object System.Windows.Forms.NotifyIcon
$icon.Icon = [System.Drawing.SystemIcons]::Information
$icon.Visible = $true
$script:done = $false
$icon.add_BalloonTipClicked({ [Console]::Out.WriteLine('click'); $script:done = $true })
$icon.add_BalloonTipClosed({ $script:done = $true })
$icon.ShowBalloonTip(10000, $env:HOST_TITLE, $env:HOST_BODY, 'Info')
$until = (Get-Date).AddSeconds(30)
while (-not $script:done -and (Get-Date) -lt $until -and -not (Test-Path -LiteralPath $env:HOST_WITHDRAWN)) {
  [System.Windows.Forms.Application]::DoEvents(); Start-Sleep -Milliseconds 100
}
$icon.Dispose()`;

const MAC = `on run {noticeTitle, noticeBody}
  display notification noticeBody with title noticeTitle
end run`;

const STANDING = 10 * 60_000;

export function createNotifications({ run, name, screen }: { run: Run; name: string; screen: boolean }) {
  const sender = !screen || process.platform !== "linux" ? undefined : findProgram("notify-send");
  const available = screen && (process.platform !== "linux" || sender !== undefined);

  /** A script that is killed leaves its icon behind, so a file tells it to end. */
  async function showOnWindows(title: string, body: string, signal?: AbortSignal) {
    const mark = join(tmpdir(), `notice-${randomUUID()}`);
    const withdraw = () => void writeFile(mark, "").catch(() => undefined);
    signal?.addEventListener("abort", withdraw);
    const ran = await powershell(
      run,
      WINDOWS,
      { HOST_TITLE: title, HOST_BODY: body, HOST_WITHDRAWN: mark },
      { limit: STANDING },
    );
    signal?.removeEventListener("abort", withdraw);
    await rm(mark, { force: true });
    return ran;
  }

  async function show({ title, body, icon, onClick, signal }: Notice): Promise<void> {
    if (!available) throw new Error("系统没有通知服务");
    if (process.platform === "darwin") {
      const { code, stderr } = await run("/usr/bin/osascript", ["-e", MAC, title, body], { limit: 10_000 });
      if (code !== 0) throw new Error(stderr);
      return;
    }
    const waiting =
      process.platform === "win32"
        ? showOnWindows(title, body, signal)
        : run(
            sender!,
            [
              `--app-name=${name}`,
              ...(icon ? [`--icon=${icon}`] : []),
              ...(onClick ? ["--action=default=打开"] : signal ? ["--wait"] : []),
              "--",
              title,
              body,
            ],
            // It closes its notice when it is interrupted.
            { limit: STANDING, signal },
          );
    const shown = waiting.then(({ code, stdout, stderr }) => {
      if (stdout.toString().trim() !== "") onClick?.();
      // A notice that was stopped after its time has been seen.
      if (code > 0) throw new Error(stderr || "系统拒绝了通知");
    });
    // With a click to wait for, the program runs as long as the notice stands; a refusal comes at once.
    await Promise.race([shown, new Promise((resolve) => setTimeout(resolve, 1000))]);
    shown.catch(() => undefined);
  }

  return { available, show } satisfies Notifications;
}
