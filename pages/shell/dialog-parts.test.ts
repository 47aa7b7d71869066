// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { key, openPage, press, type } from "../../tests/support/page";
import { cancelButton, keepWriting } from "./dialog-parts";

test("what was written outlives a slip, but neither 取消 nor ×, and gives way to what is new", async () => {
  const shell = await openPage();
  const form = (text: string, kind: string) => `<form><textarea name="text">${text}</textarea>
    <select name="kind">${["a", "b", "c"].map((one) => `<option ${one === kind ? "selected" : ""}>${one}</option>`)}</select>${cancelButton}</form>`;
  // Looked up at each call, because every open draws a new form. The order is that of the markup:
  // text, kind, then the cancel button, which the slice below cuts off.
  const fields = () => [...shell.modalRoot.querySelector("form")!.elements] as HTMLInputElement[];
  function open(text = "", kind = "a") {
    const dialog = shell.openModal(form(text, kind))!;
    const forget = keepWriting(dialog, "entry");
    return {
      forget,
      shown: fields()
        .map(({ value }) => value)
        .slice(0, 2),
    };
  }
  open();
  type("[name='text']", "很长的正文");
  key("Escape");
  // Another kind was chosen for the new one; that was not written here.
  expect(open("", "b").shown).toEqual(["很长的正文", "b"]);
  press(".modal-backdrop");
  // The form now starts with another text than the one the draft was written over, so the new text
  // wins.
  expect(open("别处改过", "b").shown).toEqual(["别处改过", "b"]);
  key("Escape");
  // Opened with the first starting values again, the draft is still there: neither Escape nor the
  // backdrop dropped it.
  expect(open().shown).toEqual(["很长的正文", "a"]);

  // Both buttons mean giving up on purpose, so the next form starts blank.
  for (const button of [".modal-close", "form [data-close-modal]"]) {
    type("[name='text']", "不要了");
    press(button);
    expect(open().shown).toEqual(["", "a"]);
  }
  type("[name='text']", "保存了");
  // Reopening brings the draft back, and forget then drops it as after a successful save.
  open().forget();
  expect(open().shown).toEqual(["", "a"]);
});
