import { reasonOf } from "../../common/values";
import type { Host, MessageOptions } from "../../host";

/** Work that a quit would break off; each service that has such work counts its own. */
export interface RunningWork {
  generations: () => number;
  /** Those of the generations that answer only once: after a quit nobody can fetch them. */
  pictures: () => number;
  schedules: () => number;
  /** Of programs outside. */
  agentJobs: () => number;
  /** Conversations in which the agent is at work. */
  agentRuns: () => number;
  /** Films that are cut, joined or read here: they end with the page that takes them. */
  films: () => number;
  /** Canvases whose last edits are nowhere but on the page. */
  unsaved: () => string[];
}

export interface LifeOptions {
  host: Pick<Host, "dialogs" | "lifecycle">;
  /** How long all clean-ups together may take. */
  timeout: number;
  log(line: string): void;
  platform?: NodeJS.Platform;
}

export type Life = ReturnType<typeof createLife>;

const UNITS = {
  generations: "个生成任务",
  schedules: "个定时任务",
  agentJobs: "个外部 Agent 任务",
  agentRuns: "个对话任务",
  films: "个视频处理任务",
};

const DETAIL = "如果彻底退出软件，正在跑的定时任务会立即中止；未完成的媒体生成任务下次打开时会自动接回。";
const toTray = (platform: NodeJS.Platform) =>
  `\n你也可以点右上角关闭按钮将软件最小化到${platform === "darwin" ? "菜单栏" : "系统托盘"}继续执行。`;
const PICTURES_LOST = "正在生成的图片无法在下次打开时接回：现在退出就会丢失，费用可能已经产生。\n";
const FILMS_LOST = "正在处理的视频会中止，下次需要重新开始。\n";
const STAY = 0;

/** "2 个生成任务和1 个定时任务"; empty when nothing runs. A count that fails counts as nothing. */
export function describeWork(work: Pick<RunningWork, keyof typeof UNITS>): string {
  const parts = (Object.keys(UNITS) as (keyof typeof UNITS)[]).map((kind) => {
    let count = 0;
    try {
      count = work[kind]();
    } catch {
      // Nobody can be asked about work that cannot be counted.
    }
    return count > 0 ? `${count} ${UNITS[kind]}` : "";
  });
  return parts.filter(Boolean).join("和");
}

/** From the wish to quit to its end: asks when work is running, stops the services, and never hangs on one. */
export function createLife({ host, timeout, log, platform = process.platform }: LifeOptions) {
  const none = () => 0;
  const work: RunningWork = {
    generations: none,
    pictures: none,
    schedules: none,
    agentJobs: none,
    agentRuns: none,
    films: none,
    unsaved: () => [],
  };
  const stops: (() => void)[] = [];
  const stays: ((why: "work" | "edits") => void)[] = [];
  let hasTray = () => false;
  const cleanUps: (() => Promise<unknown>)[] = [];
  let forceQuitting = false;
  let quitting = false;
  let leaving = false;
  let finished = false;
  let shutDown: () => void;
  const shuttingDown = new Promise<void>((resolve) => (shutDown = resolve));
  let osShuttingDown = false;

  /** True when the user keeps the program running. A system that shuts down does not wait for an answer. */
  async function staysFor(question: Pick<MessageOptions, "title" | "message" | "detail" | "buttons">) {
    const answer = host.dialogs.message({ type: "warning", ...question, defaultId: STAY, cancelId: STAY });
    return (await Promise.race([answer, shuttingDown])) === STAY;
  }

  const staysForWork = (running: string) =>
    staysFor({
      title: "还有任务正在运行",
      message: `当前还有 ${running} 正在执行`,
      detail:
        (work.pictures() > 0 ? PICTURES_LOST : "") +
        (work.films() > 0 ? FILMS_LOST : "") +
        DETAIL +
        (hasTray() ? toTray(platform) : ""),
      buttons: ["继续在后台运行", "仍然彻底退出"],
    });

  const staysForEdits = (names: string[], way: string) =>
    staysFor({
      title: "有画布没有保存",
      message: `${names.map((name) => `「${name}」`).join("")}最近的修改没能写入磁盘`,
      detail: `现在${way}就会丢失这些修改。请先检查磁盘空间和权限；画布属于另一个账号时，先换回原账号。恢复后画布会自动保存。`,
      buttons: [`先不${way}`, `放弃修改并${way}`],
    });

  async function staysOpen(): Promise<"work" | "edits" | undefined> {
    const running = osShuttingDown ? "" : describeWork(work);
    if (running) {
      log(`[kelvo] 当前还有 ${running} 正在执行；请在页面上确认是否退出，在终端再按一次 Ctrl+C 则立即退出`);
      if (await staysForWork(running)) return "work";
    }
    const unsaved = osShuttingDown ? [] : work.unsaved();
    if (unsaved.length > 0) {
      log(
        `[kelvo] 有画布没有保存：${unsaved.join("、")}；请在页面上确认是否退出，在终端再按一次 Ctrl+C 则立即退出`,
      );
      if (await staysForEdits(unsaved, "退出")) return "edits";
    }
    return undefined;
  }

  async function leave() {
    const why = await staysOpen();
    if (why) {
      for (const listener of stays) listener(why);
      return;
    }
    forceQuitting = true;
    quitting = true;
    for (const stop of stops) {
      try {
        stop();
      } catch (error) {
        log(`[kelvo] 退出时有一项服务未能停止：${reasonOf(error)}`);
      }
    }
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise((resolve) => (timer = setTimeout(resolve, timeout)));
    await Promise.race([Promise.allSettled(cleanUps.map(async (cleanUp) => cleanUp())), limit]);
    clearTimeout(timer);
    finished = true;
    host.lifecycle.quit();
  }

  host.lifecycle.onSystemShutdown(() => {
    osShuttingDown = true;
    shutDown();
  });
  host.lifecycle.onBeforeQuit(() => {
    if (finished) return false;
    if (!leaving) {
      leaving = true;
      void leave().finally(() => (leaving = false));
    }
    return true;
  });

  return {
    work,
    /** Whether the page stays as it is although the user wants it anew: the films that it takes would be lost. */
    keepsPage: async () =>
      work.films() > 0 &&
      staysFor({
        title: "还有视频正在处理",
        message: `当前还有 ${work.films()} ${UNITS.films}正在执行`,
        detail: "现在重新加载页面会中止它们，下次需要重新开始。",
        buttons: ["继续处理", "仍然重新加载"],
      }),
    /** Whether the page stays because its user does not want to lose what could not be written. */
    async keepsEdits() {
      const names = osShuttingDown || quitting ? [] : work.unsaved();
      return names.length > 0 && staysForEdits(names, "离开");
    },
    /** Called at once when the program quits; one that fails does not hold up the others. */
    onStop: (stop: () => void) => void stops.push(stop),
    /** Waited for, all together and not for ever. */
    onCleanUp: (cleanUp: () => Promise<unknown>) => void cleanUps.push(cleanUp),
    /** The user called a quit off. */
    onStay: (listener: (why: "work" | "edits") => void) => void stays.push(listener),
    /** `stands` tells whether an icon in the tray brings a hidden window back and can end the program. */
    trust: (stands: () => boolean) => void (hasTray = stands),
    hasTray: () => hasTray(),
    /** From now on a closed window is closed and not hidden, also when the user then stays. */
    force: () => void (forceQuitting = true),
    /** Nothing can stop the quit any more. */
    ending: () => quitting,
    /** Whether a closing window goes for good. */
    leaves: () => forceQuitting || quitting || osShuttingDown,
  };
}
