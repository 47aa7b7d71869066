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

/** A language that the table does not know is taken as it was written. */
export function spokenLanguageName(code: unknown): string {
  const written = String(code ?? "").trim() || "zh";
  const full = written.toLowerCase().replaceAll("_", "-");
  return LANGUAGE_NAMES.get(full) ?? LANGUAGE_NAMES.get(full.split("-")[0]) ?? written;
}
