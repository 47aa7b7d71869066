import { promptFormatIssue } from "../../prompts/prompt-format";
import { spokenLanguageName } from "../spoken-language";

/* What the optimiser is asked for a re-created shot, and what of its answer is accepted. */

/** A change of a prompt: the sentences that somebody has written into it, and those that they have taken out. */
export interface OwnWords {
  written: string[];
  dropped: string[];
}

/** With all that is said in it, and a name's full stops: (No. 5). */
const SENTENCE = /(?:["“「][^"”」\n]*["”」]|\([^()\n]*\)|\.(?!\s)|[^。！？!?；;\]\n.])+[。！？!?；;\].]?/g;
const sentencesOf = (text: string) =>
  (text.match(SENTENCE) ?? []).map((sentence) => sentence.trim()).filter(Boolean);

const changesIn = (own: OwnWords[]) =>
  own.filter(({ written, dropped }) => written.length + dropped.length > 0);

/** People keep the source's names; a product and a place are called as on their photos, and the next ones by other names. */
const NAMED = /(Product anchor|Environment setting) \(([^()\n]+)\)/g;
/** As a model is told it, which may copy it. */
const inWords = (sentence: string) => sentence.replace(NAMED, "$2");

/** How a prompt differs from what the program had written there, behind what was changed in earlier ones. */
export function ownWords(compiled: string, prompt: string, earlier: OwnWords[] = []): OwnWords[] {
  const [before, now] = [compiled, prompt].map(sentencesOf);
  const written = now.filter((sentence) => !before.includes(sentence));
  const gone = before.filter((sentence) => !prompt.includes(sentence));
  // Another text in its place says all that is wanted.
  if (gone.length === before.length) return changesIn([{ written, dropped: [] }]);
  const known = earlier.flatMap((change) => change.written.map(inWords));
  const lost = gone.map(inWords);
  return changesIn([
    ...earlier.map((change) => ({
      ...change,
      written: change.written.filter((sentence) => !lost.includes(inWords(sentence))),
    })),
    { written, dropped: gone.filter((sentence) => !known.includes(inWords(sentence))) },
  ]);
}

const QUOTED = /["“「]([^"”」\n]+)["”」]/g;
const MAYBE_LINE = "（引号里若是台词，以上文的台词为准；若是画面上的字，照写）";

/** Once the line card has a newer line, the former one does not come back beside it. What else is quoted may be a sign. */
export function withoutLines(own: OwnWords[], former: string): OwnWords[] {
  const turns = former.split(/[:：\n]/);
  const silent = (sentence: string) => sentence.replace(QUOTED, "");
  const added = own.flatMap(({ written }) => written).join("\n");
  const replaced = own
    .flatMap(({ dropped }) => dropped)
    .filter((sentence) => [...sentence.matchAll(QUOTED)].some(([, words]) => !added.includes(words)))
    .map(silent);
  const isElse = (sentence: string) => !replaced.includes(silent(sentence));
  function told(sentence: string) {
    const now = sentence.replace(QUOTED, (quote, words) =>
      turns.includes(words) ? "（上文的台词）" : quote,
    );
    return silent(now) === now || now.endsWith(MAYBE_LINE) ? now : now + MAYBE_LINE;
  }
  return changesIn(
    own.map(({ written, dropped }) => ({
      written: written.filter(isElse).map(told),
      dropped: dropped.filter(isElse),
    })),
  );
}

const SPEECH = /(?<=[:：]\s*["“「])[^"”」\n]+(?=["”」])/g;

/** Each line with the words that lead to it. */
function linesIn(text: string) {
  const leads = text.split(SPEECH).map((part) => part.split(/[。！？!?；;\]\n]|\.\s/).at(-1));
  return (text.match(SPEECH) ?? []).map((line, at) => ({ line, lead: leads[at] }));
}

/** A text with the lines that were changed in a prompt, each where its former one stands. */
export function withRetoldLines(text: string, compiled: string, prompt: string): string {
  const [before, now] = [compiled, prompt].map(linesIn);
  if (before.length !== now.length) return text;
  let [retold, rest] = ["", text];
  for (const [at, { line, lead }] of before.entries()) {
    const from = rest.indexOf(line);
    if (from < 0) continue;
    // What follows other words may be a caption.
    retold += rest.slice(0, from) + (lead === now[at].lead ? now[at].line : line);
    rest = rest.slice(from + line.length);
  }
  return retold + rest;
}

const DEFINED = /^(<Subject \d+>): (.*?\(([^()\n]+)\)) from (@图\d+)/gm;

/** The film has one, so its label stays. */
const SOURCE_CLIP = /^(<Subject \d+>): [^(\n]* from (@视频\d+)/gm;

/** For a later prompt: another picture changes the numbers of the others, but not what they are called. */
export function forLaterPrompts(prompt: string, compiled: string): string {
  const defined = [prompt, compiled].find((text) => text.search(DEFINED) >= 0) ?? "";
  const names = new Map([...defined.matchAll(SOURCE_CLIP)].map(([, tag, label]) => [tag, label]));
  for (const [, tag, what, name, label] of defined.matchAll(DEFINED)) {
    const called = what.search(NAMED) === 0 ? what : name;
    names.set(tag, called).set(label, called);
  }
  return prompt.replace(DEFINED, "$2").replace(/<Subject \d+>(?!:)|@图\d+/g, (tag) => names.get(tag) ?? tag);
}

const namedIn = (prompt: string) =>
  [...prompt.matchAll(DEFINED)].flatMap(([, , what]) => what.match(NAMED) ?? []);

/** What was written of a product or a place is meant for the one that has taken its place. */
export function withPresentNames(own: OwnWords[], compiled: string, draft: string): OwnWords[] {
  const present = (sentence: string) =>
    sentence.replace(NAMED, (whole, kind) => {
      const [before, now] = [compiled, draft].map((text) =>
        namedIn(text).filter((one) => one.startsWith(kind)),
      );
      // Where one has come or gone, nobody knows which is which.
      return (before.length === now.length && now[before.indexOf(whole)]) || whole;
    });
  return own.map(({ written, dropped }) => ({
    written: written.map(present),
    dropped: dropped.map(present),
  }));
}

export interface ShotOptimization {
  draft: string;
  /** What its user or an agent has changed. */
  own: OwnWords[];
  language: string;
  voice: string;
  hasLine: boolean;
  references: { label: string }[];
  /** The most that the video model takes. */
  maxChars: number;
}

export const optimizationOrder = ({ draft, own, language, voice }: ShotOptimization) =>
  [
    draft,
    ...own.flatMap(({ written, dropped }) => [
      dropped.length > 0 && `手工删去：${inWords(dropped.join("\n"))}`,
      written.length > 0 && `手工补充：${inWords(written.join("\n"))}`,
    ]),
    // A model may have worded an earlier change otherwise, so that a later one could not take its place.
    own.length > 1 && "以上改动有矛盾时，以后面的为准。",
    "依据各项参考的用途保持人物、商品和场景一致，保持本段起止动作、镜头时长和对话含义。",
    `口播语言：${spokenLanguageName(language)}。把本段已有台词翻译或自然改写成该语言，已是目标语言的台词保留原句。无台词的分段保留环境声。`,
    voice && `全片统一口播音色：${voice}`,
  ]
    .filter(Boolean)
    .join("\n\n");

const definitionsOf = (prompt: string) => prompt.split(/^[ \t]*summary[ \t]*[:：]/m)[0];
const names = (text: string, label: string) => new RegExp(`@${label}(?!\\d)`).test(text);

function withFirstLines(prompt: string, field: string, lines: string[]): string {
  if (lines.length === 0) return prompt;
  const heading = new RegExp(`^([ \\t]*${field}[ \\t]*[:：])\\s*`, "m");
  return prompt.replace(heading, (_, name: string) => [name, ...lines, ""].join("\n"));
}

/** With the definitions of the references that a prompt leaves out, as its draft has them. */
function withBindings(prompt: string, draft: string, references: { label: string }[]): string {
  const lost = references.filter(({ label }) => !names(definitionsOf(prompt), label));
  const bindings = definitionsOf(draft)
    .split("\n")
    .filter((line) => lost.some(({ label }) => names(line, label)));
  return withFirstLines(prompt, "subject_definitions", bindings);
}

/** A kept prompt, with what has been added to its references since. */
export function withNewBindings(
  prompt: string,
  { draft, references, maxChars }: Pick<ShotOptimization, "draft" | "references" | "maxChars">,
): string {
  const whole = withBindings(prompt, draft, references);
  return whole.length > maxChars ? prompt : whole;
}

/** Throws what is wrong with an answer. A binding or the voice that the model has dropped is put back, where there is room. */
export function checkedOptimization(
  answer: string,
  { draft, voice, hasLine, references, maxChars }: ShotOptimization,
): string {
  const text = answer.trim();
  const issue = promptFormatIssue(text, references);
  if (issue) throw new Error(issue);
  const timbre = voice && hasLine && !text.includes(voice) ? [`口播音色：${voice}`] : [];
  const whole = withFirstLines(withBindings(text, draft, references), "overall_soundscape", timbre);
  return whole.length > maxChars ? text : whole;
}
