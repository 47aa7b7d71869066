/** What the host asks the person at a page; the page's end shows it, the host's end checks the answer. */
export type Question = MessageQuestion | ChooserQuestion;

export interface MessageQuestion {
  kind: "message";
  type: "none" | "info" | "question" | "warning" | "error";
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  cancelId: number;
}

export interface ChooserQuestion {
  kind: "folder" | "files" | "save";
  title: string;
  buttonLabel: string;
  /** The folder to begin in. */
  folder: string;
  /** The suggested file name, for `save`. */
  name: string;
  multiple: boolean;
  /** Whether new folders may be made. */
  create: boolean;
  /** The first one is in force until the person takes another. */
  filters: FileFilter[];
}

export interface FileFilter {
  name: string;
  /** Without dots; `*` stands for all. */
  extensions: string[];
}

export interface FolderListing {
  path: string;
  parent: string;
  folders: string[];
  files: string[];
  error?: string;
}

export interface PathsAnswer {
  paths: string[];
  /** The person agreed to replace the file. */
  replace?: boolean;
}

/** A refused answer keeps the question open. */
export interface AnswerReply {
  error?: string;
  /** The file exists: only an answer with `replace` is taken. */
  exists?: boolean;
}

export const ASK = "host:ask";
export const WITHDRAW = "host:withdraw";
export const ANSWER = "host:answer";
export const LIST = "host:list-folder";
export const CREATE = "host:create-folder";
export const FILE_PATH = "host:file-path";
