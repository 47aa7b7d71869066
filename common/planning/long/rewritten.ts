import { escapeRegExp, findNames, wordsIn } from "../../names-in-text";
import { soundOf } from "../../prompts/structured-prompt";
import { calledName, listedTurns, listOfTurns, turnsOf } from "../../prompts/turns";
import { type Called, listedPeople, peopleIn, SOMEBODY, withFilmNames } from "./people";
import type { LongfilmPlanShot } from "./records";
import { extractDialogueFromShotBody, quotedLines } from "./shot-reading";

/* Whoever writes other words for a shot takes back what was told of the old ones. */

export type Words = Pick<LongfilmPlanShot, "prompt" | "line" | "beats">;

type Told = Words & Pick<LongfilmPlanShot, "characters" | "said" | "firstFramePrompt">;

/** What each of a shot's quotations becomes when its line is another; nothing for those that stay. */
function changedQuotes(quotes: string[], line: string): Map<string, string> {
  let [from, to, rest] = [0, quotes.length, line.trim()];
  while (from < to && rest.startsWith(quotes[from])) rest = rest.slice(quotes[from++].length).trim();
  // Words before the first quotation are said with it.
  const first = Math.max(from, 1);
  while (first < to && rest.endsWith(quotes[to - 1])) rest = rest.slice(0, -quotes[--to].length).trim();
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
  const turns = listedTurns(said ?? "");
  const isIn = (quote: string, { text }: { text: string }) => soundOf(quote).includes(soundOf(text));
  const now = turns.flatMap((turn) => {
    const [quote, text] = [...changed].find(([one]) => isIn(one, turn)) ?? [];
    if (quote === undefined) return turn;
    return text && turns.find((one) => isIn(quote, one)) === turn ? { ...turn, text } : [];
  });
  return said && listOfTurns(now);
}

/** Where a shot's text quotes its line, a changed one is written there; what stands on a sign is none. */
function withLine<Row extends Told>(row: Row, before: string, names: string[]): Row {
  const quotes = quotedLines(row.prompt).filter((quote) => soundOf(before).includes(soundOf(quote)));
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

/** What may mean somebody without a name: 她, 两人, 母女俩, a picture of nobody who is known. 其他 and 吉他 are words of their own. */
const standIns = (text: string, called: Called) =>
  wordsIn(text).filter((word) => /^[她他]/.test(word)).length +
  (text.match(/[两二三]个?人|俩|@图|@<ref:/g) ?? []).length -
  findNames(text, Object.keys(called)).filter(({ name }) => name.startsWith("@")).length;

/** Who is in a shot with other words: the same names are the same people, and where nobody is named they stay. */
function castOf(
  { prompt, characters }: Told,
  before: string,
  names: string[],
  called: Called,
): string[] | undefined {
  if (!characters) return undefined;
  const cast = characters.map((one) => listedPeople([one], names)[0] ?? one);
  const known = [...new Set([...names, ...cast])];
  const [was, is] = [before, prompt].map((text) => peopleIn(text, known, called));
  const [had, has] = [before, prompt].map((text) => standIns(text, called));
  const [old, now] = [before, prompt].map((text) => wordsIn(text).filter((word) => SOMEBODY.test(word)));
  if (is.length === 0) {
    // 女孩笑了 may be anybody, but 老人 in the place of 女孩 is somebody else.
    const isOther = old.length * now.length > 0 && !now.some((word) => old.includes(word));
    return isOther && has === 0 ? now : characters;
  }
  const isNobodyNew = is.every((name) => cast.includes(name) || was.includes(name));
  // Whoever was only meant by 两人 goes with that word; 她的包 is nobody.
  const [left, meant] = [prompt, before].map((text) => standIns(text.replace(/[她他]的/g, ""), called));
  if (isNobodyNew && was.length > 0 && is.length >= was.length && left >= meant) return characters;
  // Whoever 女孩 is stays when 妈妈 comes in, too.
  const [told, tells] = [before, prompt].map((text) => text.split(/[，。；,.;\n]\s*/));
  const isAddedTo =
    told.every((words) => tells.includes(words)) ||
    (old.length > 0 && old.every((word) => now.includes(word)));
  const isMeant = (name: string) => {
    if (was.includes(name)) return has > had;
    if (isNobodyNew) return has > 0 || had === 0;
    return has >= had && (has > 0 || is.length <= was.length || isAddedTo);
  };
  return [...new Set([...cast.filter((name) => is.includes(name) || isMeant(name)), ...is])];
}

/** A row of a film's table as its user has changed it; `names` are those of the film's people, and `called` others. */
export function asRewritten<Row extends Told>(
  changed: Row,
  before: Words,
  names: string[],
  called: Called = {},
): Row {
  const given = changed.line === before.line ? changed : withFilmNames(changed, names, called);
  const row = given.line === before.line ? given : withLine(given, before.line, names);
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
    characters: castOf(row, before.prompt, names, called),
    firstFramePrompt: "",
    line: isOneEach && row === given ? retoldLine() : given.line,
    said: isSameTalk ? retold(row.said, new Map(quoted.filter(([old, now]) => old !== now))) : undefined,
  };
}
