import { escapeRegExp, findNames } from "../../names-in-text";
import { soundOf } from "../../prompts/structured-prompt";
import { calledName, isNarrator, listedTurns, listOfTurns, type Turn, turnsOf } from "../../prompts/turns";
import type { Present } from "./changed-segments";
import { type Called, listedPeople, peopleIn, saidByOthers, withFilmNames } from "./people";
import type { LongfilmPlanShot } from "./records";
import { extractDialogueFromShotBody, quotedLines } from "./shot-reading";

/* Whoever writes other words for a shot takes back what was told of the old ones. */

export type Words = Pick<LongfilmPlanShot, "prompt" | "line" | "beats">;

type Told = Words & Pick<LongfilmPlanShot, "characters" | "isRead" | "said" | "firstFramePrompt" | "sfx">;

const SENTENCE_END = /[。！？!?…]$/;

/** What each of a shot's quotations becomes when its line is another; nothing for those that stay. */
function changedQuotes(quotes: string[], line: string): Map<string, string> {
  let [from, to, rest] = [0, quotes.length, line.trim()];
  while (from < to && rest.startsWith(quotes[from])) rest = rest.slice(quotes[from++].length).trim();
  // Words before the first quotation are said with it.
  const first = Math.max(from, 1);
  while (first < to && rest.endsWith(quotes[to - 1])) rest = rest.slice(0, -quotes[--to].length).trim();
  if (from === to) {
    const [last, next] = [quotes[from - 1], quotes[from]];
    // What was added is said with the words before it, unless it begins the next sentence.
    const isBegun = next && SENTENCE_END.test(last) && !SENTENCE_END.test(rest);
    return new Map(rest ? [isBegun ? [next, rest + next] : [last, last + rest]] : []);
  }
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
  const turns = listedTurns(said ?? "");
  const isIn = (quote: string, { text }: { text: string }) => soundOf(quote).includes(soundOf(text));
  const now = turns.flatMap((turn) => {
    const [quote, text] = [...changed].find(([one]) => isIn(one, turn)) ?? [];
    if (quote === undefined) return turn;
    return text && turns.find((one) => isIn(quote, one)) === turn ? { ...turn, text } : [];
  });
  return said && listOfTurns(now);
}

/**
 * Where a shot's text has quoted its line, a changed one is written there; what stands on a sign is none, nor what somebody else
 * says there since.
 */
function withLine<Row extends Told>(row: Row, before: Words, names: string[]): Row {
  const quotes = quotedLines(row.prompt).filter(
    (quote) => soundOf(before.line).includes(soundOf(quote)) && before.prompt.includes(quote),
  );
  const [was, is] = [before, row].map(({ line }) => turnsOf(line, names).map(({ text }) => text));
  // Whoever answers has changed nothing that was said.
  if (quotes.length === 0 || was.every((text) => is.includes(text))) return row;
  const line = is.join("");
  const changed = changedQuotes(quotes, line);
  let { prompt } = row;
  for (const [quote, words] of changed) {
    const quoted = new RegExp(`(<d>[^<]*?|[“"「]\\s*)${escapeRegExp(quote)}(\\s*</d>|\\s*[”"」])`, "g");
    prompt = prompt.replace(quoted, (_, open, close) => (words ? open + words + close : "（不出声）"));
  }
  return { ...row, prompt, said: retold(row.said, changed) };
}

/**
 * Who is in a shot with other words, as far as names tell: whoever is named no more has gone, whoever is named now has taken
 * their place, and all others stay. What they say stays, too.
 */
function castByNames(
  { prompt, characters = [] }: Told,
  before: Words,
  names: string[],
  called: Called,
): string[] {
  const present = characters.map((one) => listedPeople([one], names)[0] ?? one);
  const known = [...new Set([...names, ...present])];
  const [was, is] = [before.prompt, prompt].map((text) => peopleIn(text, known, called));
  const come = is.filter((name) => !was.includes(name));
  const begins = (name: string) => /(?:^|\]\s*)$/.test(prompt.slice(0, prompt.indexOf(calledName(name))));
  // 老周擦着柜台 in place of 她擦着柜台 is no more about her.
  const isTaken = was.length === 0 && come.some(begins);
  const gone = isTaken ? present.slice(0, 1) : was.filter((name) => !is.includes(name));
  const heirOf = (name: string) => (gone.includes(name) ? (come[gone.indexOf(name)] ?? []) : name);
  const there = [...new Set([...present.flatMap(heirOf), ...come])];
  return [there, is, characters].find(({ length }) => length > 0) ?? [];
}

/** A changed row's line and quotations, which follow each other. */
function withOwnWords<Row extends Told>(changed: Row, before: Words, names: string[], called: Called): Row {
  const given = changed.line === before.line ? changed : withFilmNames(changed, names, called);
  const row = given.line === before.line ? given : withLine(given, before, names);
  if (given.prompt === before.prompt) return row;
  const speakers = listedTurns(row.said ?? "").map(({ speaker }) => speaker);
  const tellers = [...names, ...speakers, ...Object.keys(called)].map(calledName);
  const [was, is] = [before.prompt, given.prompt].map((text) => {
    const quotes = quotedLines(text);
    const around = quotes.reduce((rest, quote) => rest.replaceAll(quote, "\n"), text);
    const subjects = text.match(/<Subject \d+>/g) ?? [];
    const order = findNames(around, [...tellers, ...subjects, "\n"]).map(({ name }) =>
      calledName(called[name] ?? name),
    );
    return { quotes, order };
  });
  const isOneEach = was.quotes.length === is.quotes.length;
  // Where nobody speaks, what stands on a sign is still no line.
  const isSilent = row.said === "" && was.quotes.join("\n") === is.quotes.join("\n");
  const isSameTalk = isSilent || (isOneEach && was.order.join() === is.order.join());
  const quoted = was.quotes.map((quote, at): [string, string] => [quote, is.quotes[at]]);
  /** Whoever has changed only the quotation of a line has changed the line. */
  const asQuoted = (line: string, { text }: { text: string }) => {
    const [old = "", now = ""] = quoted.find(([quote]) => soundOf(quote) === soundOf(text)) ?? [];
    return old && !is.quotes.includes(old) ? line.replace(text, () => now) : line;
  };
  /** What two people say in a written shot is one line, which was read in its text. */
  const retoldLine = () =>
    given.line === extractDialogueFromShotBody(before.prompt)
      ? extractDialogueFromShotBody(given.prompt)
      : turnsOf(given.line, names).reduce(asQuoted, given.line);
  return {
    ...row,
    firstFramePrompt: "",
    sfx: "",
    line: isOneEach && row === given ? retoldLine() : given.line,
    said: isSameTalk ? retold(row.said, new Map(quoted.filter(([old, now]) => old !== now))) : undefined,
  };
}

/**
 * A row of a film's table, or a segment, as its user has changed it; `names` are those of the film's people, and `called`
 * others. Who is there now is told by whoever has read it, else by the names.
 */
export function asRewritten<Row extends Told>(
  changed: Row,
  before: Words,
  names: string[],
  called: Called = {},
  present?: Present,
): Row {
  const row = withOwnWords(changed, before, names, { ...called, ...present?.renamed });
  if (!row.characters || (row.prompt === before.prompt && !present)) return row;
  // A narrator stays: nobody sees whether they have gone.
  const heard = row.characters.filter(isNarrator);
  const cast =
    present?.seen.toSpliced(row.characters.findIndex(isNarrator), 0, ...heard) ??
    castByNames(row, before, names, called);
  const isSame =
    cast.length === row.characters.length && cast.every((name) => row.characters?.includes(name));
  const characters = isSame ? row.characters : cast;
  const [told, turns] = [before, row].map(({ line }) => turnsOf(line, names));
  /** Who says a line by another list, where its words may be a little different. */
  const speakerIn = (lines: { speaker?: string; text: string }[], { text }: Turn) => {
    const same = lines.find((one) => soundOf(one.text) === soundOf(text));
    const at = lines.length === turns.length ? turns.findIndex((one) => one.text === text) : -1;
    return (same ?? lines[at])?.speaker;
  };
  /** Whoever has taken another's place says what stands there, unless its user has written who does. */
  const speakerNow = (turn: Turn) => {
    const { speaker, isOff, text } = turn;
    const isWritten = speaker !== speakerIn(told, turn);
    if (isWritten || isOff || (!speaker && row.prompt.includes(text))) return undefined;
    const now = speakerIn(present?.says ?? [], turn);
    return now && now !== (speaker ?? characters[0]) ? calledName(now) : undefined;
  };
  const isTold = present && present.says.length > 0 && row.said !== "" && changed.said !== undefined;
  return {
    ...row,
    characters,
    isRead: row.isRead || present !== undefined,
    line: saidByOthers(row.line, names, speakerNow),
    said: isTold ? listOfTurns(present.says) : row.said,
  };
}
