/*
 * Adds voice references to a finished prompt in one of two ways. Where the prompt has subject
 * definitions, each new voice is numbered, noted on its speaker's line, defined and listed under
 * retention; otherwise a sentence that names the voices is put in front. injectVoiceLockIntoPrompt
 * chooses the way and discards a result that is too long. withEntries and speakerLine do the
 * finding and rewriting, and voice-roles.ts relies on both too, so a change in how they match
 * reaches further than this path.
 */
import { findNames } from "../../names-in-text";
import { lastTagNumber, REFERENCE_FIELDS } from "../../prompts/prompt-format";
import { promptMarker } from "../../prompts/prompt-tokens";
import { hasField } from "../../prompts/structured-prompt";
import { extractSubjectActorAlias } from "../../prompts/subject-map";
import { withoutProfessions } from "../../prompts/subject-words";
import { cleanText, trimmedText } from "../../values";

/* Writes voice samples into a prompt that exists, so that people sound the same from segment to segment. */

export interface VoiceLockEntry {
  audioId?: string;
  node?: { id?: string };
  speakerName?: string;
  label?: string;
  /** The speaker's picture, and the name under which the prompt writes them. */
  refNodeId?: string;
  rawAlias?: string;
}

interface Voice {
  entry: VoiceLockEntry;
  token: string;
  name: string;
}

const NOBODY = /场景空镜|产品|Keyframe|Featured product|Empty.*environment/i;

/** Rewrites the entries of a field. Nothing when there is no such field, or its subjects have no lines of their own. */
export function withEntries(
  text: string,
  field: string,
  rewrite: (lines: string[]) => string[],
): string | undefined {
  const following = REFERENCE_FIELDS.slice(REFERENCE_FIELDS.indexOf(field) + 1).join("|");
  // Definitions must start on a new line after their heading; on the same line as the heading they
  // make the result undefined.
  const alone = field === "subject_definitions" ? "(?=\\n)" : "";
  const block = new RegExp(
    `((?:^|\\n)${field}\\s*[:：][^\\S\\n]*)${alone}([\\s\\S]*?)(?=\\s*\\n(?:${following})\\s*[:：]|\\s*$)`,
    "i",
  );
  if (!block.test(text)) return undefined;
  // A function as the replacement keeps a $ in the prompt from being read as a replacement
  // pattern.
  return text.replace(
    block,
    (_, heading: string, body: string) => heading + rewrite(body.split(/\r?\n/)).join("\n"),
  );
}

/** Where a speaker is defined: in the line of their picture, else in the one that names them before anybody else. */
export function speakerLine(
  lines: string[],
  { names, refNodeId }: { names: string[]; refNodeId?: string },
  isThing: (line: string) => boolean,
): number {
  const isPerson = (line: string) => /^\s*<Subject\s*\d+>/i.test(line) && !isThing(withoutProfessions(line));
  const signs = refNodeId ? [`@<ref:${refNodeId}>`, promptMarker(refNodeId)] : [];
  const pictured = lines.findIndex((line) => isPerson(line) && signs.some((sign) => line.includes(sign)));
  if (pictured >= 0) return pictured;

  const others = lines.map(extractSubjectActorAlias).filter((name) => !names.includes(name));
  const isNamed = (line: string) => isPerson(line) && findNames(line, names, others).length > 0;
  const isFirst = (line: string) => names.includes(findNames(line, [...names, ...others])[0]?.name);
  // A line such as "<Subject 2>: 阿福，林夏的朋友" names 林夏 only second, so it is taken for 林夏 only if no
  // line names that speaker first.
  const own = lines.findIndex((line) => isNamed(line) && isFirst(line));
  return own >= 0 ? own : lines.findIndex(isNamed);
}

function withSpeakerNote(lines: string[], entry: VoiceLockEntry, name: string, tag: string): string[] {
  const speaker = { names: [name, trimmedText(entry.rawAlias)], refNodeId: trimmedText(entry.refNodeId) };
  const at = speakerLine(lines, speaker, (line) => NOBODY.test(line));
  // The check for a negative index matters because with(-1, …) would overwrite the last line. The
  // given array itself is left as it is.
  return at < 0 ? lines : lines.with(at, `${lines[at].replace(/[;；.\s]+$/, "")}；对白音色参考 ${tag}`);
}

function intoFields(prompt: string, voices: Voice[]): string {
  let text = prompt;
  let number = lastTagNumber(prompt, "Audio");
  for (const { entry, token, name: given } of voices) {
    // A voice whose marker is already in the text is skipped before a number is used up: after
    // <Audio 1>, the next new voice is <Audio 2>.
    if (text.includes(token)) continue;
    const tag = `<Audio ${++number}>`;
    const name = given || `角色${number}`;
    const definition = `${tag}：来自 ${token} 的角色音色参考（${name}），仅提供声线与语气，不提供画面、不复读原句。`;
    text =
      withEntries(text, "subject_definitions", (lines) => [
        ...withSpeakerNote(lines, entry, name, tag),
        definition,
      ]) ?? text;

    const lead = `${tag}（${name}对白）：reference - `;
    const retained = withEntries(text, "retention_analysis", (lines) => [
      ...lines,
      `${lead}仅参考音色、共鸣与语速质感，严禁复制或复读参考音频原句。`,
    ]);
    if (retained) text = retained;
    else if (text !== prompt) {
      // Reached only once the definitions have changed. The first voice creates the field in front
      // of detailed_description, and the voices after it then find the field and are appended to
      // it.
      const field = `\n\nretention_analysis:\n${lead}仅参考音色与语速质感，严禁复制或复读原句。`;
      text = text.replace(/\n\s*detailed_description\s*[:：]/i, (heading) => field + heading);
    }
  }
  return text;
}

function inFront(prompt: string, voices: Voice[]): string {
  const clauses = voices
    .filter(({ token }) => !prompt.includes(token))
    .map(({ token, name }) => `音色参考 ${token}（${name || "角色"}：仅参考声线质感与语速，不复读原句）`);
  return clauses.length > 0 ? `${clauses.join("；")}。\n${prompt}` : prompt;
}

/** All or nothing: when the result would be too long, the prompt comes back untouched. */
export function injectVoiceLockIntoPrompt(
  prompt: string,
  entries: VoiceLockEntry[] = [],
  maxChars = 7500,
): { changed: boolean; prompt: string } {
  const voices = entries.flatMap((entry): Voice[] => {
    const id = trimmedText(entry.audioId || entry.node?.id);
    return id ? [{ entry, token: promptMarker(id), name: cleanText(entry.speakerName || entry.label) }] : [];
  });
  const extended = (hasField(prompt, "subject_definitions") ? intoFields : inFront)(prompt, voices);
  // A result of exactly maxChars still passes. A blank prompt stays as it is, even though inFront
  // would have given it a sentence.
  const changed = prompt.trim() !== "" && extended !== prompt && extended.length <= maxChars;
  return { changed, prompt: changed ? extended : prompt };
}
