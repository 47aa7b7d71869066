import { escapeRegExp, wordsIn } from "../../names-in-text";
import { soundOf } from "../../prompts/structured-prompt";
import { listedTurns, listOfTurns, turnsOf } from "../../prompts/turns";
import { peopleIn, SOMEBODY } from "./people";
import type { LongfilmPlanShot } from "./records";
import { quotedLines, stripSectionHeadersForBody } from "./shot-reading";

/* Whoever writes other words for a shot takes back what was told of the old ones. */

export type Words = Pick<LongfilmPlanShot, "prompt" | "line" | "beats">;

type Told = Words & Pick<LongfilmPlanShot, "characters" | "said" | "firstFramePrompt">;

/** What each of a shot's quotations becomes when its line is another; nothing for those that stay. */
function changedQuotes(quotes: string[], line: string): Map<string, string> {
  let [from, to, rest] = [0, quotes.length, line.trim()];
  while (from < to && rest.startsWith(quotes[from])) rest = rest.slice(quotes[from++].length).trim();
  while (from < to && rest.endsWith(quotes[to - 1])) rest = rest.slice(0, -quotes[--to].length).trim();
  // What was added is said with the words before it.
  if (from === to) return new Map(rest ? [[quotes[from - 1], quotes[from - 1] + rest]] : []);
  const sentences = rest.match(/[^。！？!?…]+[。！？!?…]*/g) ?? [];
  const isOneEach = sentences.length === to - from;
  return new Map(
    quotes
      .slice(from, to)
      .map((quote, at) => [quote, isOneEach ? sentences[at].trim() : at === 0 ? rest : ""]),
  );
}

/** Who says what, with other words in some quotations. Of one that was told on several lines the first is left. */
function retold(said: string | undefined, changed: Map<string, string>): string | undefined {
  let turns = listedTurns(said ?? "");
  for (const [quote, words] of changed) {
    const isOld = ({ text }: { text: string }) => soundOf(quote).includes(soundOf(text));
    const teller = turns.find(isOld);
    turns = turns.flatMap((turn) => {
      if (!isOld(turn)) return turn;
      return turn === teller && words ? { ...turn, text: words } : [];
    });
  }
  return said && listOfTurns(turns);
}

/** Where a shot's text quotes its line, a changed one is written there; what stands on a sign is none. */
function withLine<Row extends Told>(row: Row, before: string, names: string[]): Row {
  const quotes = quotedLines(stripSectionHeadersForBody(row.prompt)).filter((quote) =>
    soundOf(before).includes(soundOf(quote)),
  );
  const line = turnsOf(row.line, names)
    .map(({ text }) => text)
    .join("");
  if (quotes.length === 0) return row;
  const changed = changedQuotes(quotes, line);
  let { prompt } = row;
  for (const [quote, words] of changed) {
    const quoted = new RegExp(`(<d>[^<]*?|[“"「]\\s*)${escapeRegExp(quote)}(\\s*</d>|\\s*[”"」])`, "g");
    prompt = prompt.replace(quoted, (_, open, close) => (words ? open + words + close : "（不出声）"));
  }
  return { ...row, prompt, said: retold(row.said, changed) };
}

/** Those whom a new text names. 她笑了 and 女孩笑了 name nobody, but 老人 in the place of 女孩 is somebody else. */
function castOf({ prompt, characters }: Told, before: string, names: string[]): string[] | undefined {
  const named = peopleIn(prompt, names);
  if (named.length > 0)
    return [...new Set([...(characters ?? []).filter((name) => named.includes(name)), ...named])];
  const [was, is] = [before, prompt].map(wordsIn);
  const at = is.findIndex((word, place) => word !== was[place]);
  return at >= 0 && [was[at] ?? "", is[at]].every((word) => SOMEBODY.test(word)) ? [is[at]] : characters;
}

/** A row of a film's table as its user has changed it; `names` are those of the film's people. */
export function asRewritten<Row extends Told>(given: Row, before: Words, names: string[]): Row {
  const row = given.line === before.line ? given : withLine(given, before.line, names);
  if (given.prompt === before.prompt) return row;
  const characters = castOf(row, before.prompt, names);
  const [was, is] = [before.prompt, given.prompt].map(stripSectionHeadersForBody).map((text) => {
    const quotes = quotedLines(text);
    return { quotes, around: quotes.reduce((rest, quote) => rest.replaceAll(quote, ""), text) };
  });
  // Whoever corrects what is said leaves it to its speaker. On its card other words stand behind a shot.
  const isCorrected = was.quotes.length === is.quotes.length && is.around.startsWith(was.around);
  const isSameTalk =
    characters?.join() === row.characters?.join() && (isCorrected || was.quotes.join() === is.quotes.join());
  const changed = was.quotes.map((quote, at): [string, string] => [quote, is.quotes[at]]);
  const said = isSameTalk
    ? retold(row.said, new Map(changed.filter(([old, now]) => old !== now)))
    : undefined;
  return { ...row, characters, firstFramePrompt: "", said };
}
