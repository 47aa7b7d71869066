/** The "@" or "/" that is being typed at the caret. */
export interface ComposerToken {
  kind: "mention" | "skill";
  query: string;
  start: number;
  end: number;
}

/** Chinese has no blanks before "@". An address of a mailbox has letters there, and behind it, too. */
const TOKEN = /((?<![\w.+-])@|@(?=\p{Script=Han})|(?<![^\s(（,，:：])\/)([^\s@/]*)$/u;

export function inlineComposerToken(input: HTMLTextAreaElement): ComposerToken | null {
  const end = input.selectionStart ?? input.value.length;
  const found = TOKEN.exec(input.value.slice(0, end));
  if (!found) return null;
  const [, trigger, query] = found;
  return { kind: trigger === "@" ? "mention" : "skill", query, start: end - query.length - 1, end };
}

/** Puts a text in the place of a range as if it had been typed. */
export function insertTextAtRange(
  input: HTMLTextAreaElement,
  start: number,
  end: number,
  text: string,
): void {
  const { value } = input;
  const from = Math.min(Math.max(0, start), value.length);
  const to = Math.min(Math.max(from, end || from), value.length);
  writeText(input, value.slice(0, from) + text + value.slice(to), from + text.length);
}

/** Every listener hears of it as of typing. */
export function writeText(input: HTMLTextAreaElement, text: string, caret = text.length): void {
  input.value = text;
  input.focus();
  input.setSelectionRange(caret, caret);
  input.dispatchEvent(new Event("input", { bubbles: true }));
}
