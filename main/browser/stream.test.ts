/*
 * Checks which news from a page still reaches its viewer once the stream has stopped showing that
 * page.
 */
import { expect, test, vi } from "vitest";
import { createStream } from "./stream";

test("a picture that a page copies is heard also when its user has left the page meanwhile", () => {
  const sendTo = vi.fn();
  const stream = createStream({ sendTo }, "pane", () => undefined);
  const viewer = { onGone: () => undefined };
  let tell!: (news: object) => void;
  const watch = (_size: object, _draw: object, hear: typeof tell) => {
    // Keeps the stream's listener, so that the test can send news after the page has been taken
    // off show.
    tell = hear;
    return () => undefined;
  };
  const size = { width: 800, height: 600 };
  stream.lookFrom(viewer as any);
  stream.show({ watch } as any, size);
  stream.show(undefined, size);
  // Both arrive too late: the cursor is dropped, the picture is passed on.
  for (const news of [{ cursor: "text" }, { copiedPicture: "data:image/png;base64,AAAA" }]) tell(news);
  expect(sendTo.mock.calls.map(([, , news]) => news)).toEqual([
    { surface: "pane", copiedPicture: "data:image/png;base64,AAAA" },
  ]);
});
