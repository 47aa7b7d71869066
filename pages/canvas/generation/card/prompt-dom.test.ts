// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { promptCaretOffset, readPromptContent, setPromptCaret } from "./prompt-dom";

const TOKEN = "@<ref:a>";
const CHIP = `<span contenteditable="false" data-prompt-token="${TOKEN.replace("<", "&lt;")}">@湖<button>x</button></span>`;

function editorWith(markup: string) {
  document.body.innerHTML = `<div tabindex="0">${markup}</div>`;
  return document.body.firstElementChild as HTMLElement;
}

test.each([
  ["一&nbsp;二", "一 二"],
  [`看${CHIP}，黄昏`, `看${TOKEN}，黄昏`],
  ["一<br>二<br><br>", "一\n二"],
  ["<div>一</div><div>二</div><p>三</p>", "一\n二\n三"],
  ["一<div><b>二</b></div>", "一\n二"],
])("the rich text %s is stored as %j", (markup, stored) => {
  expect(readPromptContent(editorWith(markup))).toBe(stored);
});

test("a caret finds its place again, and never stands inside a reference", () => {
  const editor = editorWith(`看${CHIP}<br>${CHIP}灯`);
  // The token has 8 characters, so this is 1 + 8 + 1 + 8 + 1 = 19, the line break counting as one.
  const end = 1 + TOKEN.length + 1 + TOKEN.length + 1;
  const again = (offset: number) => {
    setPromptCaret(editor, offset);
    return promptCaretOffset(editor);
  };
  for (const offset of [0, 1, 1 + TOKEN.length, end - 1, end]) expect(again(offset)).toBe(offset);
  // Offset 4 lies within the first token, which spans 1 to 9, so the caret goes before its chip;
  // offsets outside the text are held to its ends.
  expect([again(4), again(end + 50), again(-1)]).toEqual([1, end, 0]);
});

test("a caret behind the last line break is not pulled back before it", () => {
  // Reading drops line breaks at the end, so this fails if the text before the caret is read
  // without a guard behind it.
  const editor = editorWith("一\n\n");
  setPromptCaret(editor, 2);
  expect(promptCaretOffset(editor)).toBe(2);
});
