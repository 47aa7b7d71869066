const LENGTH = 120;
/** "## 目标" names what follows; a longer heading says it. */
const BARE_HEADING = 12;

/** What a task is about, in one line. */
export function firstLine(text: unknown): string {
  for (const raw of String(text ?? "").split(/\r?\n/)) {
    const line = raw.trim();
    const words = line.replace(/^[#\s]+/, "");
    if (words && !(line.startsWith("#") && words.length <= BARE_HEADING)) return words.slice(0, LENGTH);
  }
  return "";
}
