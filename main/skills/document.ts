/** Reads a SKILL.md: a few fields between lines of hyphens, then the instructions. */
export function parseFrontMatter(document: string): { meta: Record<string, string>; body: string } {
  const text = document.replace(/^\uFEFF/, "");
  const [whole, head] = text.match(/^---([\s\S]*?)\r?\n---/) ?? [];
  if (whole === undefined) return { meta: {}, body: text };
  const meta = new Map<string, string>();
  let field = "";
  for (const line of head.split(/\r?\n/)) {
    const [, key, value] = line.match(/^([\w-]+)\s*:(.*)$/) ?? [];
    const rest = line.trim();
    if (key) {
      field = key;
      const written = value.trim().replace(/^["']|["']$/g, "");
      meta.set(field, /^[|>][+-]?$/.test(written) ? "" : written);
    } else if (rest && field) meta.set(field, [meta.get(field), rest].filter(Boolean).join(" "));
  }
  return { meta: Object.fromEntries(meta), body: text.slice(whole.length).replace(/^[\r\n]+/, "") };
}

/** "[短剧, 带货]" and a list with hyphens both give their words. */
export const listOf = (text = ""): string[] =>
  text
    .trim()
    .replace(/^\[|\]$/g, "")
    .split(/[\r\n,]|\s-\s/)
    .map((word) =>
      word
        .trim()
        .replace(/^-\s*/, "")
        .replace(/^\[|\]$/g, ""),
    )
    .filter(Boolean);
