/* What somebody has changed in a text. */

/** A text without what it still has of the words before it and behind it. */
export function typedBetween(before: string, after: string, text: string): string {
  let [from, end] = [0, text.length];
  while (from < end && before[from] === text[from]) from += 1;
  while (end > from && after.at(end - text.length - 1) === text[end - 1]) end -= 1;
  return text.slice(from, end);
}

const sentencesIn = (text: string) => text.match(/(?:[^。！？!?….\n]|\.(?! ))+[。！？!?….\s]*/g) ?? [];

/** 第一炉豆沙包出来了 is 第一炉面包出来了 with another word. */
const isLeftOf = (was: string, now: string) => typedBetween(was, was, now).length * 2 < now.length;

/**
 * What a text has in the place of each line that was `planned`, whatever it says there; nothing when it is another text. With
 * fewer or more lines each sentence stays in its line, and a new one follows that before it.
 */
export function linesInPlace(planned: string[], text: string): string[] | undefined {
  const lines = [/\n/, /\s*\n\s*/].map((end) => text.split(end));
  const oneEach = lines.find(({ length }) => length === planned.length);
  if (oneEach) return oneEach.map((line) => line.trim());
  const known = planned.flatMap((line, at) => sentencesIn(line).map((was) => ({ at, was: was.trim() })));
  const now = planned.map(() => "");
  const left = new Set<number>();
  let [next, line] = [0, 0];
  for (const sentence of sentencesIn(text)) {
    const found = known.findIndex(({ was }, at) => at >= next && isLeftOf(was, sentence.trim()));
    if (found >= 0) {
      [next, line] = [found + 1, known[found].at];
      left.add(line);
    }
    now[line] += sentence;
  }
  return left.size * 2 < planned.length ? undefined : now.map((one) => one.trim());
}
