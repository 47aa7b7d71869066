export interface CommandRange<Skill extends { id: string } = { id: string }> {
  start: number;
  end: number;
  skill: Skill;
}

const BEFORE = /[\s\u3000(（,，:：]/;

/** Where a text names skills as "/id", in the order of the text. */
export function commandRanges<Skill extends { id: string }>(
  text: string,
  skills: readonly Skill[],
): CommandRange<Skill>[] {
  if (!text.includes("/")) return [];
  const ranges = skills.flatMap((skill) => {
    const command = `/${skill.id}`;
    const found: CommandRange<Skill>[] = [];
    for (let start = text.indexOf(command); start >= 0; start = text.indexOf(command, start + 1)) {
      const end = start + command.length;
      const begins = start === 0 || BEFORE.test(text[start - 1]);
      // A longer id that begins with this one is another skill.
      if (begins && (end === text.length || text[end] === " " || text[end] === "/")) {
        found.push({ start, end, skill });
      }
    }
    return found;
  });
  return ranges.sort((one, other) => one.start - other.start);
}

/** The text without its commands and the blanks that followed them. */
export function withoutCommands(text: string, ranges: readonly CommandRange[]): string {
  let rest = text;
  for (const { start, end } of ranges.toReversed()) {
    rest = rest.slice(0, start) + rest.slice(end).replace(/^[\s\u3000]+/, "");
  }
  return rest.replace(/^[\s\u3000]+/, "");
}

/** Puts the command where the "/" was typed, else in front; answers the text and where the caret goes. */
export function withCommand(
  text: string,
  id: string,
  typed: { start: number; end: number } | null,
): [text: string, caret: number] {
  const [start, end] = typed && typed.end >= typed.start ? [typed.start, typed.end] : [0, 0];
  const before = `${text.slice(0, start)}/${id} `;
  return [before + text.slice(end).replace(/^[\s\u3000]+/, ""), before.length];
}
