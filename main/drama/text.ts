import { createHash } from "node:crypto";
import { asText, listOf } from "../../common/values";

/** Small readings of texts and of what a model wrote in their place. */

/** An empty one keeps its place: the columns after it would shift. */
export const cellsOf = (value: unknown): string[] => listOf(value).map(asText);
export const distinct = <Item>(items: Iterable<Item>): Item[] => [...new Set(items)];

/** The number when it is above 0, else 0. */
export const positive = (value: unknown) =>
  Number.isFinite(Number(value)) && Number(value) > 0 ? Number(value) : 0;
export const roundTo = (value: number, decimals: number) => Number(value.toFixed(decimals));

export const shortened = (text: string, limit: number) =>
  text.length > limit ? `${text.slice(0, limit)}…` : text;

/** What a pattern finds first; empty when nothing. */
export const found = (pattern: RegExp, text: string) => pattern.exec(text)?.[0] ?? "";
export const foundAll = (pattern: RegExp, text: string) =>
  [...text.matchAll(new RegExp(pattern.source, `${pattern.flags.replace("g", "")}g`))].map(
    ([match]) => match,
  );

const DENIAL = /(?<![要得])不(?![如由禁知得])|[别没]|无(?!论)|休想|拒绝|避免|凭什么|禁/;
/** The same, unless its clause denies it before or its sentence is a question. */
export function foundMeant(pattern: RegExp, text: string): string {
  const isMeant = (match: RegExpExecArray) => {
    const [clause] = text
      .slice(Math.max(0, match.index - 24), match.index)
      .split(/[，。！？；,.!?;"\n]/)
      .slice(-1);
    const rest = text.slice(match.index + match[0].length).slice(0, 40);
    return !DENIAL.test(clause!) && !/^[^。！!；\n"]*(?:[？?]|凭什么)/.test(rest);
  };
  return [...text.matchAll(new RegExp(pattern, "g"))].find(isMeant)?.[0] ?? "";
}

export const countCjkChars = (text: string) => text.match(/[\u4e00-\u9fa5]/g)?.length ?? 0;

/** The same after a restart: checkpoints hold it. */
export const hashPromptText = (text: string) =>
  text ? createHash("sha1").update(text).digest("hex").slice(0, 16) : "";
