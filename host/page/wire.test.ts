// @vitest-environment happy-dom
// @vitest-environment-options { "url": "http://main.kelvo.localhost:1234/?key=left.right&view=2" }
import { expect, test, vi } from "vitest";

/**
 * Takes the place of the browser's WebSocket so that the test can play the far end by calling the
 * handlers that the wire has set.
 */
class Socket extends EventTarget {
  static OPEN = 1;
  /**
   * In order of creation: the first connection is at 0, and each reconnection adds one.
   */
  static all: Socket[] = [];
  readyState = 1;
  sent: unknown[] = [];
  onopen?: () => void;
  onclose?: () => void;
  onmessage?: (event: { data: string }) => void;
  constructor(readonly address: URL) {
    super();
    Socket.all.push(this);
  }
  send = (data: unknown) => void this.sent.push(data);
  /**
   * Runs `onclose` at once, so the wire rejects its waiting calls and sets its timer for the next
   * connection before `close` returns.
   */
  close = () => {
    this.readyState = 3;
    this.onclose?.();
  };
}

test("a tab tells nothing to whoever stands at the port of a program that has ended", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("WebSocket", Socket);
  const fetched = vi.spyOn(window, "fetch").mockResolvedValue(new Response());
  // The wire reads its settings from the current script while it loads, so this must stand before
  // the import.
  const script = document.createElement("script");
  script.dataset.host = JSON.stringify({ picked: "/picked", key: "left.right" });
  vi.spyOn(document, "currentScript", "get").mockReturnValue(script);
  await import("./wire");
  const wire = window.hostWire!;
  expect(location.search).toBe("?view=2");

  const saved = wire.call("save", "my film").catch(({ message }) => message);
  const picked = wire.pathForFile(new File(["private"], "a.mp4"));
  const [stranger] = Socket.all;
  expect(stranger.address.search).toBe("?half=left");
  stranger.onopen?.();
  // This is not the awaited half `right`, so the wire closes the socket instead of answering, and
  // `save` fails.
  stranger.onmessage?.({ data: JSON.stringify({ closing: 1 }) });
  expect(await saved).toContain("已断开");
  wire.notify("seen", picked);
  await vi.advanceTimersByTimeAsync(1000);
  expect([stranger.sent, fetched.mock.calls]).toEqual([[], []]);

  // Another start has another key, which a new tab has left in the storage.
  localStorage.setItem("host-key", "new.other");
  // A notice has no id and outlasts this close in the queue; the next connection reads its halves
  // from the storage again.
  Socket.all[1].close();
  await vi.advanceTimersByTimeAsync(1000);
  const program = Socket.all[2];
  expect(program.address.search).toBe("?half=new");
  // The second half of `new.other` proves the program, and only then is the queue sent.
  program.onmessage?.({ data: "other" });
  expect(program.sent.join()).toContain("seen");
});
