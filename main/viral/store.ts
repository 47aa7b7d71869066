import { existsSync, readFileSync, renameSync } from "node:fs";
import type { LibraryMeta, ViralTemplate } from "../../common/records/viral";
import { failureOf, fieldsOf, listOf, recordsOf, trimmedText } from "../../common/values";
import { damagedName, readJson, writeFileAtomic } from "../base/json-files";
import { normalizeTemplateRecord } from "./template";

/** The templates that come with the program; none when their file is missing or damaged. */
export function loadBuiltinLibrary(file: string) {
  const { meta, items } = fieldsOf(readJson(file));
  return { meta: fieldsOf(meta) as LibraryMeta, items: listOf(items) as ViralTemplate[] };
}

const templatesIn = (list: unknown) => recordsOf(list).filter(({ id }) => id) as unknown as ViralTemplate[];

/** The user's own templates, the last saved first. Each change is one synchronous step, so none can overtake another. */
export function createCustomStore(file: string) {
  /** What is about to be written over must be known, or else be kept. */
  function current(): ViralTemplate[] {
    let text: string;
    try {
      text = readFileSync(file, "utf8");
    } catch (error) {
      if (failureOf(error).code === "ENOENT") return [];
      throw error;
    }
    try {
      const list: unknown = JSON.parse(text);
      if (Array.isArray(list)) return templatesIn(list);
    } catch {}
    const aside = damagedName(file);
    renameSync(file, existsSync(aside) ? aside.replace(/\.json$/, `-${Date.now()}.json`) : aside);
    return [];
  }

  const write = (templates: ViralTemplate[]) => writeFileAtomic(file, JSON.stringify(templates, null, 2));

  return {
    load: () => templatesIn(readJson(file)),

    save(entry: unknown): ViralTemplate {
      const stored = current();
      const record = normalizeTemplateRecord(entry);
      record.createdAt = stored.find(({ id }) => id === record.id)?.createdAt || record.createdAt;
      write([record, ...stored.filter(({ id }) => id !== record.id)]);
      return record;
    },

    remove(given: unknown) {
      const id = trimmedText(given);
      if (!id) throw new Error("缺少模板 ID");
      const stored = current();
      const kept = stored.filter((record) => record.id !== id);
      write(kept);
      return { deleted: kept.length < stored.length, id };
    },
  };
}
