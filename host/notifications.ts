import type { Evaluate } from "./browser/unseen-page";
import { findProgram, type Run } from "./system/run";
import type { CallWindows } from "./win32/call";

export interface Notice {
  title: string;
  body: string;
  /** A picture file. */
  icon?: string;
  onClick?: () => void;
  /** Withdraws the notice, except on macOS. */
  signal?: AbortSignal;
}

export interface Notifications {
  /** False where the system has no service for them. */
  readonly available: boolean;
  /** Fails when the system refuses; a click is heard as long as the notice stands. */
  show(notice: Notice): Promise<void>;
}

const SHOW = `(title, body) => new Promise((resolve, reject) => {
  const notice = new Notification(title, { body });
  notice.onshow = () => resolve((globalThis.notices ??= []).push(notice) - 1);
  notice.onerror = reject;
})`;
const pressed = (notice: number) => `new Promise((press) => (notices[${notice}].onclick = () => press()))`;

const MAC = `on run {noticeTitle, noticeBody}
  display notification noticeBody with title noticeTitle
end run`;

const STANDING = 10 * 60_000;
/** Windows doesn't always tell that a notice has gone. */
const STANDING_ON_WINDOWS = 30_000;

export interface NotificationsOptions {
  run: Run;
  name: string;
  screen: boolean;
  callWindows?: CallWindows;
  /** Runs a script in a page that may show notices. */
  evaluate?: Evaluate;
}

export function createNotifications(options: NotificationsOptions) {
  const { run, name, screen, callWindows, evaluate } = options;
  const sender = !screen || process.platform !== "linux" ? undefined : findProgram("notify-send");
  const available = screen && (process.platform !== "linux" || sender !== undefined);

  async function show({ title, body, icon, onClick, signal }: Notice): Promise<void> {
    if (!available) throw new Error("系统没有通知服务");
    if (process.platform === "darwin") {
      const shown = await evaluate?.(`(${SHOW})(...${JSON.stringify([title, body])})`).catch(() => undefined);
      if (shown !== undefined) return void evaluate?.(pressed(shown)).then(onClick, () => undefined);
      // Without a browser of ours. A press on this one opens the system's script editor.
      const { code, stderr } = await run("/usr/bin/osascript", ["-e", MAC, title, body], { limit: 10_000 });
      if (code !== 0) throw new Error(stderr);
      return;
    }
    if (callWindows) {
      const hear = (event: unknown) => {
        shown.end();
        if (event === "pressed") onClick?.();
      };
      const shown = callWindows("showIcon", { notice: { title, body } }, { hear });
      signal?.addEventListener("abort", shown.end);
      setTimeout(shown.end, STANDING_ON_WINDOWS).unref();
      return shown.answer.catch((error) => {
        if (!signal?.aborted) throw error;
      });
    }
    const waiting = run(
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
