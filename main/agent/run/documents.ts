import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import type { AgentAttachment } from "../../../common/records/agent";
import { reasonOf } from "../../../common/values";
import { writeFileAtomic } from "../../base/json-files";

/** The texts of documents that came with messages. A project keeps only their names. */
export interface DocumentStore {
  keep(attachment: AgentAttachment): void;
  /** Empty when it is not there any more. */
  textOf(attachment: AgentAttachment): string;
}

const MAX_FILES = 300;
/** As the composer names its files. Others are counted anew in each run, or are nodes. */
const NAME = /^(?:file|fldfile|attachment)-[a-z\d]+-[a-z\d]{5}$/;

export function createDocumentStore(dir: string, log: (line: string) => void): DocumentStore {
  const base = join(dir, "chat-documents");
  const fileOf = ({ id = "" }: AgentAttachment) => (dir && NAME.test(id) ? join(base, `${id}.txt`) : "");

  function makeRoom() {
    const files = readdirSync(base).map((name) => join(base, name));
    if (files.length <= MAX_FILES) return;
    const aged = files.map((file) => ({ file, at: statSync(file).mtimeMs })).sort((a, b) => b.at - a.at);
    for (const { file } of aged.slice(MAX_FILES)) rmSync(file, { force: true });
  }

  return {
    keep(attachment) {
      const file = fileOf(attachment);
      if (!file || !attachment.text) return;
      try {
        mkdirSync(base, { recursive: true });
        writeFileAtomic(file, attachment.text);
        makeRoom();
      } catch (error) {
        log(`[agent] 没有留下文档「${attachment.title ?? ""}」：${reasonOf(error)}`);
      }
    },
    textOf(attachment) {
      const file = fileOf(attachment);
      try {
        return file && readFileSync(file, "utf8");
      } catch {
        return "";
      }
    },
  };
}
