// Results of tools as a model gets them: `[tool:<name>] <JSON>`, cut off when they are long.

export const hasFailed = (result: string) => /^\S+ \{[^{]*"ok":\s*false/.test(result);

/** The first text of this name in a result, as far as it has arrived. */
export function fieldOf(result: string, name: string): string {
  const [, written = ""] =
    result.match(new RegExp(`"${name}":\\s*"((?:[^"\\\\\\n]|\\\\[^u]|\\\\u\\w{4})*)`)) ?? [];
  return JSON.parse(`"${written}"`);
}

/** What is said when a call lacks its user's yes; undefined when it failed for another reason. */
export function withoutYes(error = ""): string | undefined {
  if (!error.startsWith("user_rejected")) return undefined;
  return error.includes("没有等到")
    ? "没有等到你确认，这一步还没有做，也没有扣费。回来说一声，我就照原样做。"
    : "好的，这一步没有做，也没有扣费。改好想法以后告诉我，我再请你确认。";
}
