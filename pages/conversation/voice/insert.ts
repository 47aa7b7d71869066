import { insertTextAtRange } from "../composer/text";

const TOUCHES_BEFORE = /(^|[\s\u4e00-\u9fff])$/;
const TOUCHES_AFTER = /^($|[\s\u4e00-\u9fff])/;

/** Spoken words join Chinese text directly and stay apart from Latin letters; empty when nothing was said. */
export function fitSpoken(spoken: string, before: string, after = ""): string {
  const text = spoken.replace(/\s+/g, " ").trim();
  if (!text) return "";
  return (TOUCHES_BEFORE.test(before) ? "" : " ") + text + (TOUCHES_AFTER.test(after) ? "" : " ");
}

/** Spoken words take the selection's place. */
export function insertText(input: HTMLTextAreaElement, spoken: string): boolean {
  const { value } = input;
  const [start, end] = [input.selectionStart ?? value.length, input.selectionEnd ?? value.length];
  const text = fitSpoken(spoken, value.slice(0, start), value.slice(end));
  if (text) insertTextAtRange(input, start, end, text);
  return text !== "";
}
