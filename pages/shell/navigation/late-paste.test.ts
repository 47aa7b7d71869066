// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { wholeBridge } from "../../../tests/support/bridge";
import { copyUnderWay } from "../clipboard";
import { installLatePaste } from "./late-paste";

test("a field that is pasted into right after a copy elsewhere gets what was copied", async () => {
  document.documentElement.dataset.ownWindow = "";
  const data = { text: "刚复制的", html: "", image: { base64: "AAAA", mime: "image/png" }, files: [] };
  window.kelvoDesktop = wholeBridge({ clipboard: { read: async () => ({ ok: true, data }) } });
  installLatePaste();
  document.body.innerHTML = "<textarea></textarea><p></p>";
  const [field, canvas] = [...document.body.children];
  const heard: string[] = [];
  const paste = (place: Element) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "旧的");
    place.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  };
  // Notes the text and file types of each paste that gets this far, as in "text,image/png".
  // Preventing the default also tells the late paste that the event was handled, so it does not
  // insert the text itself.
  document.body.addEventListener("paste", (event) => {
    event.preventDefault();
    const { files } = event.clipboardData!;
    heard.push([event.clipboardData!.getData("text/plain"), ...[...files].map(({ type }) => type)].join());
  });

  // Keeps the copy unfinished until written() is called, so both pastes below fall into that time.
  let written!: () => void;
  void copyUnderWay(new Promise<void>((resolve) => (written = resolve)));
  paste(field);
  // The canvas knows its own copies at once.
  paste(canvas);
  // The field's paste was stopped on its way down from the document; only the paragraph's arrived,
  // with the old text.
  expect(heard).toEqual(["旧的"]);
  written();
  await vi.waitFor(() => expect(heard).toEqual(["旧的", "刚复制的,image/png"]));
  // This copy never ends, so the next paste can pass at once only because the field's own copy
  // event clears it.
  void copyUnderWay(new Promise(() => undefined));
  field.dispatchEvent(new ClipboardEvent("copy"));
  paste(field);
  expect(heard.at(-1)).toBe("旧的");
});
