// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { holdClicks } from "./presses";
import { repaint } from "./shell/markup";

test("a region with a pressed button is drawn when the button has had its click", async () => {
  document.body.innerHTML = `<div id="region"></div><div id="other"></div>`;
  const [region, other] = ["region", "other"].map((id) => document.getElementById(id)!);
  repaint(region!, "<button>停止</button>");
  const button = region!.querySelector("button")!;
  const send = (type: string) => button.dispatchEvent(new Event(type, { bubbles: true }));
  send("pointerdown");
  repaint(region!, "一");
  // Takes the place of the first waiting drawing, so "一" is never shown.
  repaint(region!, "二");
  repaint(other!, "三");
  expect([button.isConnected, other!.textContent]).toEqual([true, "三"]);
  send("pointerup");
  // The waiting drawing runs in a timer after the release, which leaves the button in place for
  // the click that a browser sends next.
  expect(button.isConnected).toBe(true);
  await expect.poll(() => region!.textContent).toBe("二");
  repaint(region!, "四");
  expect(region!.textContent).toBe("四");
});

test("clicks wait for the scripts that they need, and what was clicked outlives them", async () => {
  document.body.innerHTML = `<div id="region"><button>打开</button></div><input id="wish">`;
  const region = document.getElementById("region")!;
  const button = region.querySelector("button")!;
  const wish = document.getElementById("wish")!;
  const heard: string[] = [];
  button.addEventListener("click", () => heard.push("click"));
  wish.addEventListener("keydown", (event) => heard.push(`${event.key} ${event.isComposing}`));
  const send = (type: string) => button.dispatchEvent(new Event(type, { bubbles: true }));
  const key = (name: string, isComposing = false) =>
    wish.dispatchEvent(new KeyboardEvent("keydown", { key: name, isComposing, bubbles: true }));

  // The promise runs its function at once, so `run` is already the real resolver when it is called
  // below.
  let run = () => {};
  holdClicks(new Promise<void>((resolve) => (run = resolve)));
  // While clicks are held, the release does not end the press, so the button keeps its region from
  // being redrawn.
  for (const type of ["pointerdown", "pointerup", "click"]) send(type);
  repaint(region, "已打开");
  key("a");
  key("Enter", true);
  key("Enter");
  // The letter and the Enter of an unfinished composition pass straight through; the click and the
  // plain Enter are held.
  expect([heard, button.isConnected]).toEqual([["a false", "Enter true"], true]);
  run();
  // The held events are sent again before the press is cleared, so the click still finds its
  // button and the region changes only afterwards.
  await expect.poll(() => region.textContent).toBe("已打开");
  expect(heard.slice(2)).toEqual(["click", "Enter false"]);
  send("click");
  // Two heard at once, two after the wait, and this last click, which nothing holds any more.
  expect(heard).toHaveLength(5);
});
