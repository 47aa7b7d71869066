/*
 * Opens pages in a space over a faked browser, to show that slow answers neither lose session
 * cookies nor make an opening fail. The fake awaits each test's answer function before it replies,
 * so a test delays or records a command by its method name.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { createSpace } from "./space";

function start(answer: (method: string, params: object) => unknown) {
  const cookie = { name: "sign", value: "1", domain: "a.example", path: "/", session: true };
  const devtools = {
    onEvent: () => undefined,
    async send(method: string, params: object) {
      await answer(method, params);
      return { targetId: "t", sessionId: "s", cookies: [cookie], result: {} };
    },
  };
  // `ended` never settles, so this browser goes only when the space closes it.
  const browser: any = { devtools, ended: new Promise(() => {}), close: async () => undefined };
  return createSpace({ folder: "", start: async () => browser, idleLimit: 10 });
}
const SIZE = { width: 1, height: 1 };

test("a busy browser may take its time over the sign-ins that its idle end would lose", async () => {
  const put: object[] = [];
  const space = start((method, params) => {
    if (method === "Storage.setCookies") put.push(params);
    return method === "Storage.getCookies" && sleep(2500);
  });
  for (let visits = 0; visits < 2; visits += 1) {
    (await space.open(SIZE, {})).close();
    // `running` turns false before the cookies are read, so the second visit begins during the
    // 2500 ms wait and must await that ending to have a cookie to put back.
    await expect.poll(() => space.running).toBe(false);
  }
  expect(put).toMatchObject([{ cookies: [{ name: "sign" }] }]);
});

test("a busy browser may take its time over a new page", async () => {
  // `setImmediate` stays real, or the loop that waits for `ready` would never turn.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    let ready: (() => void) | undefined;
    const space = start(
      (method) => method === "Network.enable" && new Promise<void>((resolve) => (ready = resolve)),
    );
    const opening = space.open(SIZE, {});
    while (!ready) await new Promise(setImmediate);
    vi.advanceTimersByTime(20_000);
    ready();
    expect((await opening).gone).toBe(false);
  } finally {
    vi.useRealTimers();
  }
});
