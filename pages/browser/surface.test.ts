// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createSurface } from "./surface";

// Holds the clipboard write open between a cut and a paste, and checks both what is sent and in
// which order.
test("a paste right after a cut brings what was cut, though the clipboard is still being written", async () => {
  const place = document.createElement("div");
  let written!: () => void;
  const input = vi.fn();
  const browser = {
    input,
    // What the cut finds selected in the page.
    selection: async () => "新的",
    onFrame() {},
    onPointer() {},
    onCopied() {},
  };
  // The write stays pending until the test calls `written`.
  const clipboard = { write: () => new Promise<void>((resolve) => (written = resolve)) };
  // The refusal sends the surface on to `clipboard.write`, the one that the test controls.
  vi.stubGlobal("navigator", { clipboard: { writeText: () => Promise.reject(new Error("denied")) } });
  createSurface(place, "pane", { browser, clipboard } as any);
  const keys = place.querySelector("textarea")!;
  const press = (key: string) =>
    keys.dispatchEvent(new KeyboardEvent("keydown", { key, ctrlKey: true, cancelable: true }));
  // Returns true if the surface took the paste over, false if it left it to the text field.
  const paste = (text: string) => {
    const event = new ClipboardEvent("paste", { cancelable: true, clipboardData: new DataTransfer() });
    event.clipboardData!.setData("text/plain", text);
    keys.dispatchEvent(event);
    return event.defaultPrevented;
  };

  press("x");
  // The write begins after the selection was read, so the cut text is known from here on.
  await vi.waitFor(() => expect(written).toBeTruthy());
  expect(paste("旧的")).toBe(true);
  // Even the key press of the cut is held back until the copy is done.
  expect(input).not.toHaveBeenCalled();
  written();
  // The key comes first, then the cut text in place of the older text that the paste event
  // carried.
  await vi.waitFor(() =>
    expect(input.mock.calls.map(([{ event }]) => event.text ?? event.key)).toEqual(["x", "新的"]),
  );
  // With the write finished, a paste goes its ordinary way again.
  expect(paste("别处复制的")).toBe(false);
});

// Here the page announces a copy before its picture exists, and the wait has to span both steps.
test("what is pasted elsewhere waits from the moment in which a page begins to copy a picture", async () => {
  let hear!: (news: object) => void;
  const browser = { onFrame() {}, onPointer() {}, onCopied: (listener: typeof hear) => (hear = listener) };
  let written!: () => void;
  const write = vi.fn(() => new Promise<void>((resolve) => (written = resolve)));
  window.kelvoDesktop = { clipboard: { write } } as any;
  createSurface(document.createElement("div"), "pane", { browser, clipboard: { write } } as any);
  let isPasted = false;
  hear({ surface: "pane", copying: true });
  // Stands for a paste elsewhere in the window, which waits on this shared promise.
  void window.copyUnderWay!.then(() => (isPasted = true));
  hear({ surface: "pane", copiedPicture: "data:image/png;base64,AAAA" });
  await vi.waitFor(() => expect(write).toHaveBeenCalled());
  // The write has begun but not ended, so the waiting paste must not go ahead yet.
  expect(isPasted).toBe(false);
  written();
  await vi.waitFor(() => expect(isPasted).toBe(true));
});
