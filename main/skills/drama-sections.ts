/*
 * The references of the short dramas are long, and one stage needs one chapter of them. Null: the text has no such
 * part, and the reader gets all of it.
 */

const SECTIONS: Record<string, (text: string, section: string) => string | null> = {
  "references/story-ideas.md": chapters,
  "references/stage1-brief.md"(text, section) {
    const [before] = section === "FPA" ? splitAt(text, "## 三、22 大短剧题材清单") : [];
    return before ? `${before.trimEnd()}\n` : null;
  },
  "references/stage2-3-topic-and-script.md"(text, section) {
    const [second, third] = splitAt(text, "# 三、Stage 3");
    return { "Stage 2": second, "Stage 3": third }[section] ?? null;
  },
};

export const dramaSection = (path: string, text: string, section: string): string | null =>
  Object.hasOwn(SECTIONS, path) ? SECTIONS[path](text, section) : null;

/** Before and from the first line that begins with the heading. */
function splitAt(text: string, heading: string): [string?, string?] {
  const start = text.startsWith(heading) ? 0 : text.indexOf(`\n${heading}`) + 1;
  return start > 0 || text.startsWith(heading) ? [text.slice(0, start), text.slice(start)] : [];
}

function chapters(text: string, wanted: string): string | null {
  const headings = [...text.matchAll(/^## \d+\. (.+)$/gm)];
  const names = new Set(wanted.split(/[,，、|]+/).map((name) => name.trim()));
  const found = [...names].flatMap((name) => {
    const index = headings.findIndex(([, title]) => title.trim() === name);
    return index < 0 ? [] : [text.slice(headings[index].index, headings[index + 1]?.index)];
  });
  return found.length > 0 ? text.slice(0, headings[0].index) + found.join("") : null;
}
