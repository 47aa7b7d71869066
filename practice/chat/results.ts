// Results of tools as a model gets them: `[tool:<name>] <JSON>`, cut off when they are long.

export const hasFailed = (result: string) => /^\S+ \{[^{]*"ok":\s*false/.test(result);

/** The first text of this name in a result, as far as it has arrived. */
export function fieldOf(result: string, name: string): string {
  const [, written = ""] =
    result.match(new RegExp(`"${name}":\\s*"((?:[^"\\\\\\n]|\\\\[^u]|\\\\u\\w{4})*)`)) ?? [];
  return JSON.parse(`"${written}"`);
}
