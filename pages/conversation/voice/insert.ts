import { insertTextAtRange } from "../composer/text";

const TOUCHES_BEFORE = /(^|[\s\u4e00-\u9fff])$/;
const TOUCHES_AFTER = /^($|[\s\u4e00-\u9fff])/;

/** Spoken words take the selection's place; they join Chinese text directly and stay apart from Latin letters. */
export function insertText(input: HTMLTextAreaElement, spoken: string): boolean {
  const text = spoken.replace(/\s+/g, " ").trim();
  if (!text) return false;
  const { value } = input;
  const [start, end] = [input.selectionStart ?? value.length, input.selectionEnd ?? value.length];
  const before = TOUCHES_BEFORE.test(value.slice(0, start)) ? "" : " ";
  const after = TOUCHES_AFTER.test(value.slice(end)) ? "" : " ";
  insertTextAtRange(input, start, end, before + text + after);
  return true;
}
