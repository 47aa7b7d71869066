import { objectAt } from "./lenient-json";

const THINKING =
  "(?:(?:think|thought|analy[sz]|reason|reflect|scratch)[\\p{L}_]*|(?:思考|分析|推理)(?:过程)?)";
const OPENING = new RegExp(`^\\s*<(${THINKING})>`, "iu");
/** In quotation marks it is spoken of. */
const CLOSING = /(?<![`"'“「](?=<\/\w+>[`"'”」]))<\/(?:think(?:ing)?|thought)>/i;
/** Other names also stand around an answer: a report may begin with <分析报告>. */
const SURELY = /^(?:think|thought|reason)/i;
/** With which a model ends its turn; `</s>` may also end what is struck out. */
const END_MARKS = /(?:<(?:\/s|eos|end_of_\w+|[|｜][^<>\n]{1,40}[|｜])>\s*)+$/i;

/**
 * Some models think aloud first, not all with an opening tag. A call that they only consider there must not be made, and
 * what was cut off there is no answer. `isWhole` is false while the text is still written.
 */
export function withoutThoughts(text: string, isWhole = true): string {
  const name = OPENING.exec(text)?.[1];
  const end = (name && new RegExp(`</${name}>`, "iu").exec(text)) || CLOSING.exec(text);
  const rest = end ? text.slice(end.index + end[0].length) : "";
  if (isWhole && name && !SURELY.test(name) && !rest.trim() && !text.includes("{")) return text;
  if (!end) return name ? "" : text.includes("<s>") ? text : text.replace(END_MARKS, "");
  const quoting = name ? undefined : objectAt(text, end.index);
  // An object that thoughts leave unfinished quotes nothing.
  if (quoting && (quoting.value !== undefined || quoting.start === 0)) return text;
  return withoutThoughts(rest, isWhole);
}
