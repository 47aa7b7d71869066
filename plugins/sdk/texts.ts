import type { Locale } from "./tool-sdk";

/** A table whose rows are English and Chinese, as one record for each language. */
export function byLocale<Key extends string>(table: Record<Key, [en: string, zh: string]>) {
  const column = (index: number) =>
    Object.fromEntries(Object.entries<string[]>(table).map(([key, texts]) => [key, texts[index]]));
  return { en: column(0), zh: column(1) } as Record<Locale, Record<Key, string>>;
}
