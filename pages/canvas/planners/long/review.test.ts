// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { laidFilm, speaks } from "./long.fixture";
import { openLongformReview } from "./review";

test("a review opens at once, and its pictures follow", async () => {
  const { canvas, group, run, settled, tools } = await laidFilm(speaks("甲", "甲"));
  await run();
  // Replaced after the run, so the slow answer meets the review and not the making of the film.
  Object.assign(tools, {
    async frames({ times }: { times: number[] }) {
      await new Promise((resolve) => setTimeout(resolve, 5000));
      return { ok: true, data: { frames: times.map((time) => ({ mediaUrl: `${time}.jpg` })) } };
    },
  });
  const opened = openLongformReview(canvas, group);
  const cards = () =>
    [...document.querySelectorAll(".long-review figure > :first-child")].map(
      (one) => one.getAttribute("src") ?? one.textContent,
    );
  // The cards stand there before the five seconds are over, with a text in place of the picture.
  expect(cards()).toEqual(["取画面…", "取画面…"]);
  await settled(opened);
  // Two segments of 10 seconds have their middles at 5 and 10 + 5 = 15.
  expect(cards()).toEqual(["5.jpg", "15.jpg"].map(canvas.mediaAddress));
});
