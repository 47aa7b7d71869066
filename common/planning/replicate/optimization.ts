import { promptFormatIssue } from "../../prompts/prompt-format";
import { spokenLanguageName } from "../spoken-language";

/* What the optimiser is asked for a re-created shot, and what of its answer is accepted. */

export interface ShotOptimization {
  draft: string;
  /** What the user has written in its place; empty for nothing. */
  custom: string;
  language: string;
  voice: string;
  hasLine: boolean;
  references: { label: string }[];
  /** The most that the video model takes. */
  maxChars: number;
}

export const optimizationOrder = ({ draft, custom, language, voice }: ShotOptimization) =>
  [
    draft,
    custom && custom !== draft && `手工补充：${custom}`,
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
