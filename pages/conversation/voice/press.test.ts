// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { key } from "../../../tests/support/page";
import { openPane } from "../pane.fixture";

test("after a press that was let go beside the send key, Enter on it sends", async () => {
  await openPane();
  const form = document.querySelector("#chatComposer")!;
  const send = form.querySelector<HTMLButtonElement>(".composer-send[type='submit']")!;
  const sent = vi.fn((event: Event) => event.preventDefault());
  form.addEventListener("submit", sent);
  const pointer = { bubbles: true, pointerId: 1 };
  send.dispatchEvent(new PointerEvent("pointerdown", pointer));
  await vi.waitFor(() => expect((window as any).kelvoVoiceInput.consumed).toBe(true));
  // The release lands on the body and no click on the send key follows, so nothing but the release
  // can end the press.
  document.body.dispatchEvent(new PointerEvent("pointerup", pointer));
  key("Enter", send);
  send.click();
  // Exactly one: none would mean the click was still swallowed as the press's own, two that Enter
  // and click had each submitted.
  expect(sent).toHaveBeenCalledTimes(1);
});
