/* What somebody has changed in a text. */

/** A text without what it still has of the words before it and behind it. */
export function typedBetween(before: string, after: string, text: string): string {
  let [from, end] = [0, text.length];
  while (from < end && before[from] === text[from]) from += 1;
  while (end > from && after.at(end - text.length - 1) === text[end - 1]) end -= 1;
  return text.slice(from, end);
}

/** Where a sentence stands in a text, also one into which something was typed. */
export function findSentence(text: string, sentence: string) {
  const whole = text.indexOf(sentence);
  if (whole >= 0) return { from: whole, to: whole + sentence.length, typed: "" };
  for (let at = 1; at < sentence.length; at++) {
    const [first, last] = [sentence.slice(0, at), sentence.slice(at)];
    // The longer half tells where it is.
    const end = at * 2 < sentence.length ? text.indexOf(last) : text.indexOf(last, text.indexOf(first) + at);
    const from = end < at ? -1 : text.lastIndexOf(first, end - at);
    // In 表演，雨下大了，画面干净 the second comma was typed.
    const typed = text.slice(from + at, end).replace(/^([，。])(.+)$/s, "$2$1");
    if (from >= 0 && typed.length < 40) return { from, to: end + last.length, typed };
  }
  return undefined;
}

/** A text without a sentence, but with what was typed into that. */
export function withoutSentence(text: string, sentence: string): string {
  const { from, to, typed } = findSentence(text, sentence) ?? { from: 0, to: 0, typed: "" };
  return to > 0 ? [text.slice(0, from), typed, text.slice(to)].join(" ") : text;
}

/**
 * For each piece of a text, the place in another text where it stands, or what is there instead of it; nothing where it is
 * gone. `leftOf` two pieces tells how many signs they have in common.
 */
export function placesOf(was: string[], now: string[], leftOf: (was: string, now: string) => number) {
  const left = Array.from({ length: was.length + 1 }, () => new Uint16Array(now.length + 1));
  for (let at = was.length - 1; at >= 0; at--) {
    const [piece, row, behind] = [was[at], left[at], left[at + 1]];
    for (let place = now.length - 1; place >= 0; place--)
      row[place] = Math.max(behind[place + 1] + leftOf(piece, now[place]), behind[place], row[place + 1]);
  }
  const places: (number | undefined)[] = was.map(() => undefined);
  let [open, next] = [0, 0];
  const insteadOf = (end: number, to: number) => {
    for (; open < end && next < to; open++) places[open] = next++;
  };
  for (const [at, piece] of was.entries()) {
    let place = next;
    const isHere = () => {
      const both = leftOf(piece, now[place]);
      return both > 0 && left[at][place] === left[at + 1][place + 1] + both;
    };
    while (left[at][place] > 0 && left[at][place] === left[at][next] && !isHere()) place += 1;
    if (!left[at][place] || left[at][place] !== left[at][next]) continue;
    insteadOf(at, place);
    places[at] = place;
    [open, next] = [at + 1, place + 1];
  }
  insteadOf(was.length, now.length);
  return places;
}

const sentencesIn = (text: string) =>
  text.match(/(?:[^。！？!?….\n]|(?<=[，、,]\s*)\n|\.(?! ))+[。！？!?….”」\s]*/g) ?? [];

/** 第一炉豆沙包出来了 is 第一炉面包出来了 with another word. */
function signsLeft(now: string, was: string): number {
  const [own, before] = [now.trim(), was.trim()];
  const typed = typedBetween(before, before, own).length;
  return typed * 2 < own.length ? own.length - typed : 0;
}

/**
 * What a text has in the place of each line that was `planned`, whatever it says there; nothing when it is another text. With
 * fewer or more lines each sentence stays in its line, and a new one follows that before it.
 */
export function linesInPlace(planned: string[], text: string): string[] | undefined {
  const lines = [/\n/, /\s*\n\s*/].map((end) => text.split(end));
  const oneEach = lines.find(({ length }) => length === planned.length);
  if (oneEach) return oneEach.map((line) => line.trim());
  const known = planned.flatMap((line, at) => sentencesIn(line).map((was) => ({ at, was })));
  const sentences = sentencesIn(text);
  const places = placesOf(
    sentences,
    known.map(({ was }) => was),
    signsLeft,
  );
  const now = planned.map(() => "");
  const left = new Set<number>();
  let line = 0;
  for (const [at, sentence] of sentences.entries()) {
    const { at: own = line, was = "" } = known[places[at] ?? -1] ?? {};
    line = own;
    if (signsLeft(sentence, was) > 0) left.add(line);
    now[line] += sentence;
  }
  return left.size * 2 < planned.length ? undefined : now.map((one) => one.trim());
}
