import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { createSpace } from "./space";

test("a busy browser may take its time over the sign-ins that its idle end would lose", async () => {
  const cookie = { name: "sign", value: "1", domain: "a.example", path: "/", session: true };
  const put: object[] = [];
  const devtools = {
    onEvent: () => undefined,
    async send(method: string, params: object) {
      if (method === "Storage.getCookies") await sleep(2500);
      if (method === "Storage.setCookies") put.push(params);
      return { targetId: "t", sessionId: "s", cookies: [cookie], result: {} };
    },
  };
  const start = async () => ({ devtools, ended: new Promise(() => {}), close: async () => undefined });
  const space = createSpace({ folder: "", start: start as any, idleLimit: 10 });
  for (let visits = 0; visits < 2; visits += 1) {
    const page = await space.open({ width: 1, height: 1 }, {});
    page.close();
    await expect.poll(() => space.running).toBe(false);
  }
  expect(put).toMatchObject([{ cookies: [{ name: "sign" }] }]);
});
