/** The strips in which an agent's pictures stand: a column for each shot, and another one behind a full column. */
import { asText } from "../values";

/** Frames in a column before the next opens. */
export const STRIP_MAX = 5;

const SHOT_RULES: [RegExp, (word: string) => string][] = [
  [/(?:^|[^a-z0-9])(clip|shot|scene|sc)[\s._#-]*0*(\d{1,3})/i, latinWord],
  [/^(s)\s*0*(\d{1,3})(?=[_\-\s·:：]|$)/i, () => "Scene"],
  [/(镜头|分镜)\s*0*(\d{1,3})/, (word) => word],
  [/(第)\s*0*(\d{1,3})\s*[镜场幕]/, () => "镜头"],
];

function latinWord(word: string): string {
  const lower = word.toLowerCase();
  return lower === "sc" ? "Scene" : lower[0].toUpperCase() + lower.slice(1);
}

/** "S03_KF1" belongs to "Scene03"; empty when the title names no shot. */
export function stripGroupKey(title: unknown): string {
  const text = asText(title).trim();
  for (const [pattern, name] of SHOT_RULES) {
    const match = pattern.exec(text);
    if (match) return name(match[1]) + String(Number(match[2])).padStart(2, "0");
  }
  return "";
}
