/*
 * Reads the settings once, from the file or else its previous copy, and then works from memory.
 * Reads hand out copies, and each patch writes all sections back, so an edit made to the file
 * meanwhile is overwritten.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { type Fields, isRecord, reasonOf } from "../../common/values";
import { damagedName, previousName, readJson, writeJsonKeepingPrevious } from "../base/json-files";

export type PreferenceSection = "update" | "legal" | "browserProfiles" | "browserVision";
export type Preferences = { update: Fields } & Partial<Record<PreferenceSection, Fields>>;
export type PreferencesStore = ReturnType<typeof createPreferences>;

/** Where the system seals nothing, a section may hold a plain key. */
const PRIVATE = 0o600;

/** The small settings of the main process, one section for each owner. */
export function createPreferences({ dir, log }: { dir: string; log: (line: string) => void }) {
  const file = join(dir, "preferences.json");
  const stored = [file, previousName(file)].map(readJson).find(isRecord);
  if (!stored && existsSync(file)) {
    log(`[kelvo] 偏好设置无法读取，已从默认值开始；下次更改时原文件会保存为 ${damagedName(file)}`);
  }
  let sections: Fields = stored ?? {};

  return {
    // The clone keeps callers from changing the stored sections through what they were given.
    read: (): Preferences =>
      structuredClone({ ...sections, update: isRecord(sections.update) ? sections.update : {} }),
    patch(section: PreferenceSection, value: Fields) {
      const before = isRecord(sections[section]) ? sections[section] : {};
      // The merge is shallow, so a nested value is replaced whole. Memory changes before the
      // write: after a failed write the value still holds for this run.
      sections = { ...sections, [section]: { ...before, ...value } };
      try {
        writeJsonKeepingPrevious(file, sections, PRIVATE);
      } catch (error) {
        log(`[kelvo] 偏好设置未能写入：${reasonOf(error)}`);
      }
    },
  };
}
