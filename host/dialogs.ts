import { randomUUID } from "node:crypto";
import { existsSync, statSync } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, extname, isAbsolute, join, resolve } from "node:path";
import type { Channels, Page } from "./channels";
import type { Carried } from "./page/codec";
import {
  ANSWER,
  type AnswerReply,
  ASK,
  type ChooserQuestion,
  CREATE,
  type FileFilter,
  type FolderListing,
  LIST,
  type MessageQuestion,
  type PathsAnswer,
  type Question,
  WITHDRAW,
} from "./page/questions";
import type { HostServer } from "./server";
import type { SystemChooser } from "./system/chooser";
import type { PageWindow, Windows } from "./windows";

interface Asking {
  /** The window that the question belongs to; without one, the first that is open. */
  window?: PageWindow;
  title?: string;
}

export interface MessageOptions extends Asking {
  message: string;
  detail?: string;
  /** None: one button that says 确定. */
  buttons?: string[];
  defaultId?: number;
  /** What Escape means; the default is the last button. */
  cancelId?: number;
  type?: MessageQuestion["type"];
  /** Takes the question back; it then counts as cancelled. */
  signal?: AbortSignal;
}

export interface ChooserOptions extends Asking {
  buttonLabel?: string;
  /** A folder, or the full path of a suggested file. */
  defaultPath?: string;
}

export interface Dialogs {
  /** Answers the pressed button's place in `buttons`. */
  message(options: MessageOptions): Promise<number>;
  /** Null when the person chose none. */
  pickFolder(options?: ChooserOptions & { create?: boolean }): Promise<string | null>;
  /** Empty when the person chose none. */
  pickFiles(options?: ChooserOptions & { filters?: FileFilter[]; multiple?: boolean }): Promise<string[]>;
  /** The person has already agreed to replace a file that exists. */
  saveFile(options?: ChooserOptions & { filters?: FileFilter[] }): Promise<string | null>;
}

interface Open {
  question: Question;
  /** The window that shows it. */
  window: PageWindow;
  shown: Set<Page>;
  settle(answer: Carried): void;
}

export interface DialogsOptions {
  server: HostServer;
  channels: Channels;
  windows: Windows;
  /** The system's own file dialog, where there is one. */
  chooser?: SystemChooser;
}

/** The page of a question that has no window to stand in. */
const BOX_ORIGIN = "box";
const BOX_PAGE =
  '<!doctype html><html lang="zh-CN" data-alone><head><meta charset="utf-8"><title></title></head></html>';
const GONE_WAIT = 500;

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

const fits = (name: string, filter?: FileFilter) => {
  const extensions = filter?.extensions.map((one) => one.toLowerCase()) ?? [];
  return (
    extensions.length === 0 ||
    extensions.includes("*") ||
    extensions.includes(extname(name).slice(1).toLowerCase())
  );
};

async function listFolder(path: string, filter?: FileFilter): Promise<FolderListing> {
  const folder = resolve(path);
  const listing: FolderListing = { path: folder, parent: dirname(folder), folders: [], files: [] };
  try {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (entry.name.startsWith(".")) continue;
      const link = entry.isSymbolicLink() ? await stat(join(folder, entry.name)).catch(() => null) : entry;
      if (link?.isDirectory()) listing.folders.push(entry.name);
      else if (link?.isFile() && fits(entry.name, filter)) listing.files.push(entry.name);
    }
  } catch {
    return { ...listing, error: "无法打开这个文件夹" };
  }
  const order = new Intl.Collator("zh-CN", { numeric: true });
  listing.folders.sort(order.compare);
  listing.files.sort(order.compare);
  return listing;
}

/** Says what is wrong with the chosen paths, or nothing. */
function refusal(question: ChooserQuestion, { paths, replace }: PathsAnswer): AnswerReply {
  if (paths.length === 0) return { error: "还没有选择" };
  for (const path of paths) {
    if (!isAbsolute(path)) return { error: "请填写完整路径" };
    const found = statSync(path, { throwIfNoEntry: false });
    if (question.kind === "folder" && !found?.isDirectory()) return { error: `没有这个文件夹：${path}` };
    if (question.kind === "files" && !found?.isFile()) return { error: `没有这个文件：${path}` };
    if (question.kind === "save") {
      if (found?.isDirectory() || !isFolder(dirname(path))) return { error: `不能保存到：${path}` };
      if (found && !replace) return { exists: true };
    }
  }
  return {};
}

/** The folder and the file name that a default path stands for. */
function startAt(defaultPath: string | undefined, kind: ChooserQuestion["kind"]) {
  const path = defaultPath ? resolve(homedir(), defaultPath) : homedir();
  if (isFolder(path)) return { folder: path, name: "" };
  let folder = dirname(path);
  while (!existsSync(folder) && folder !== dirname(folder)) folder = dirname(folder);
  return { folder, name: kind === "save" ? basename(path) : "" };
}

/**
 * Message boxes are shown in a page, so that they look the same everywhere and a test can press their buttons.
 * Choosers are the system's own where it has one, and otherwise stand in the page too.
 */
export function createDialogs({ server, channels, windows, chooser }: DialogsOptions): Dialogs {
  const open = new Map<string, Open>();
  const html = { headers: { "content-type": "text/html; charset=utf-8" } };
  server.handleOrigin(BOX_ORIGIN, () => new Response(BOX_PAGE, html));

  function show(id: string, asked: Open, page: Page) {
    asked.shown.add(page);
    page.onGone(() => {
      asked.shown.delete(page);
      // The window was closed under the question, so it moves to another. A page that only reloads comes back.
      setTimeout(() => {
        if (open.has(id) && !asked.window.visible) place(id, asked);
      }, GONE_WAIT);
    });
    page.send(ASK, { id, question: asked.question });
  }

  /** In the wanted window, else the first that can be seen, else one of its own. */
  function place(id: string, asked: Open, wanted?: PageWindow) {
    const own = () => {
      const size =
        asked.question.kind === "message" ? { width: 520, height: 280 } : { width: 720, height: 620 };
      const window = windows.open(
        { origin: BOX_ORIGIN, title: asked.question.title, aside: true, ...size },
        { closed: () => asked.settle(undefined) },
      );
      const settle = asked.settle;
      asked.settle = (answer) => {
        settle(answer);
        window.close();
      };
      return window;
    };
    asked.window = wanted?.visible ? wanted : (windows.all().find((window) => window.visible) ?? own());
    asked.window.show();
    for (const page of asked.window.pages()) show(id, asked, page);
  }

  function ask<Answer>(
    question: Question,
    window?: PageWindow,
    signal?: AbortSignal,
  ): Promise<Answer | undefined> {
    return new Promise((resolve) => {
      const id = randomUUID();
      const asked = {
        question,
        shown: new Set<Page>(),
        settle(answer: Carried) {
          if (!open.delete(id)) return;
          for (const page of asked.shown) page.send(WITHDRAW, { id });
          resolve(answer);
        },
      } as Open;
      open.set(id, asked);
      place(id, asked, window);
      signal?.addEventListener("abort", () => asked.settle(undefined), { once: true });
    });
  }

  // A page that is opened or reloaded while a question waits shows it too.
  channels.onPage((page) => {
    for (const [id, asked] of open) if (asked.window.pages().includes(page)) show(id, asked, page);
  });

  /** Only a page that was asked may answer or look into folders. */
  const askedOf = (id: unknown, page: Page) => {
    const asked = open.get(String(id));
    return asked?.shown.has(page) ? asked : undefined;
  };

  channels.handleAll(ANSWER, ({ id, answer }, page): AnswerReply => {
    const asked = askedOf(id, page);
    if (!asked) return {};
    const { question } = asked;
    if (question.kind === "message") {
      const button = Number(answer);
      asked.settle(question.buttons[button] === undefined ? question.cancelId : button);
      return {};
    }
    if (answer === null) {
      asked.settle([]);
      return {};
    }
    const refused = refusal(question, answer);
    if (!refused.error && !refused.exists) asked.settle(answer.paths);
    return refused;
  });
  channels.handleAll(LIST, ({ id, path, filter }, page) => {
    const question = askedOf(id, page)?.question;
    if (!question || question.kind === "message") throw new Error("没有打开的选择框");
    return listFolder(String(path), question.filters[Number(filter)]);
  });
  channels.handleAll(CREATE, async ({ id, path }, page) => {
    const question = askedOf(id, page)?.question;
    if (!question || question.kind === "message" || !question.create) throw new Error("不能新建文件夹");
    await mkdir(String(path)).catch((error) => {
      throw new Error(error.code === "EEXIST" ? "已有同名文件或文件夹" : "无法在这里新建文件夹");
    });
  });

  async function choose(
    options: ChooserOptions,
    wanted: Pick<ChooserQuestion, "kind"> & Partial<ChooserQuestion>,
    words: { title: string; button: string },
  ): Promise<string[]> {
    const question: ChooserQuestion = {
      title: options.title || words.title,
      buttonLabel: options.buttonLabel || words.button,
      multiple: false,
      create: wanted.kind === "save",
      filters: [],
      ...startAt(options.defaultPath, wanted.kind),
      ...wanted,
    };
    const chosen = await chooser?.(question);
    return chosen?.map((path) => resolve(path)) ?? (await ask<string[]>(question, options.window)) ?? [];
  }

  return {
    async message({ window, signal, buttons = ["确定"], title, message, detail, defaultId, cancelId, type }) {
      const question: MessageQuestion = {
        kind: "message",
        type: type ?? "none",
        title: title ?? "",
        message,
        detail: detail ?? "",
        buttons,
        defaultId: defaultId ?? 0,
        cancelId: cancelId ?? buttons.length - 1,
      };
      return (await ask<number>(question, window, signal)) ?? question.cancelId;
    },
    async pickFolder(options = {}) {
      const wanted = { kind: "folder", create: options.create ?? true } as const;
      const [path] = await choose(options, wanted, { title: "选择文件夹", button: "选择" });
      return path ?? null;
    },
    pickFiles(options = {}) {
      const { multiple = false, filters = [] } = options;
      return choose(options, { kind: "files", multiple, filters }, { title: "选择文件", button: "打开" });
    },
    async saveFile(options = {}) {
      const wanted = { kind: "save", filters: options.filters ?? [] } as const;
      const [path] = await choose(options, wanted, { title: "保存文件", button: "保存" });
      return path ?? null;
    },
  };
}
