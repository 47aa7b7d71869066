import { join } from "node:path";
import { readJsonOrPrevious, writeJsonKeepingPrevious } from "./json-files";

export type PreferenceSection = "update" | "legal" | "browserProfiles" | "browserVision";
export type Preferences = { update: Record<string, any> } & Partial<
  Record<PreferenceSection, Record<string, any>>
>;
export type PreferencesStore = ReturnType<typeof createPreferences>;

const isRecord = (value: unknown): value is Record<string, any> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The small settings of the main process, one section for each owner. */
export function createPreferences({ dir, log }: { dir: string; log: (line: string) => void }) {
  const file = join(dir, "preferences.json");
  const stored = readJsonOrPrevious(file);
  let sections: Record<string, any> = isRecord(stored) ? stored : {};

  return {
    read: (): Preferences =>
      structuredClone({ ...sections, update: isRecord(sections.update) ? sections.update : {} }),
    patch(section: PreferenceSection, value: Record<string, any>) {
      const before = isRecord(sections[section]) ? sections[section] : {};
      sections = { ...sections, [section]: { ...before, ...value } };
      try {
        writeJsonKeepingPrevious(file, sections);
      } catch (error) {
        log(`[kelvo] 偏好设置未能写入：${error instanceof Error ? error.message : error}`);
      }
    },
  };
}
