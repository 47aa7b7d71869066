/** The languages of a film's speech, as prompts name them. */
const LANGUAGE_NAMES = new Map([
  ["original", "the language of the source dialogue"],
  ["zh", "Chinese"],
  ["en", "English"],
  ["id", "Indonesian"],
  ["ms", "Malay"],
  ["th", "Thai"],
  ["vi", "Vietnamese"],
  ["fil", "Filipino"],
  ["ja", "Japanese"],
  ["ko", "Korean"],
  ["es", "Spanish"],
  ["pt", "Brazilian Portuguese"],
  ["pt-pt", "European Portuguese"],
  ["de", "German"],
  ["fr", "French"],
  ["ar", "Arabic"],
]);

/** And as the user chooses them. */
export const SPOKEN_LANGUAGE_LABELS: Record<string, string> = {
  original: "原片语言",
  zh: "中文",
  en: "英语",
  id: "印尼语",
  ms: "马来语",
  th: "泰语",
  vi: "越南语",
  fil: "菲律宾语",
  ja: "日语",
  ko: "韩语",
  es: "西班牙语",
  pt: "葡萄牙语（巴西）",
  "pt-pt": "葡萄牙语（欧洲）",
  de: "德语",
  fr: "法语",
  ar: "阿拉伯语",
};

/** A language that the table does not know is taken as it was written. */
export function spokenLanguageName(code: unknown): string {
  const written = String(code ?? "").trim() || "zh";
  const full = written.toLowerCase().replaceAll("_", "-");
  return LANGUAGE_NAMES.get(full) ?? LANGUAGE_NAMES.get(full.split("-")[0]) ?? written;
}
