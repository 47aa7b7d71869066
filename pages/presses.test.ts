// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { repaint } from "./shell/markup";

test("a region with a pressed button is drawn when the button has had its click", async () => {
  document.body.innerHTML = `<div id="region"></div><div id="other"></div>`;
  const [region, other] = ["region", "other"].map((id) => document.getElementById(id)!);
  repaint(region!, "<button>停止</button>");
  const button = region!.querySelector("button")!;
  const send = (type: string) => button.dispatchEvent(new Event(type, { bubbles: true }));
  send("pointerdown");
  repaint(region!, "一");
  repaint(region!, "二");
  repaint(other!, "三");
  expect([button.isConnected, other!.textContent]).toEqual([true, "三"]);
  send("pointerup");
  expect(button.isConnected).toBe(true);
  await expect.poll(() => region!.textContent).toBe("二");
  repaint(region!, "四");
  expect(region!.textContent).toBe("四");
});
