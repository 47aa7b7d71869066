/*
 * Orders images, films and speech through the page while the practice gateway fails, cuts or holds
 * its replies, and compares what was paid with what arrived. The tests share one signed-in program
 * and its payment counts, so their order matters: the first expects a total of one image, and the
 * third a total of one video before the fourth orders another. Failures come back from the page as
 * plain objects, so a test can match their codes like results.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await signIn(program, page, "13800000004");
});
afterAll(() => program?.dispose());

/** Answers the result or the failure, as the page sees it. */
const mirabo = (member: string, request?: unknown): Promise<any> =>
  page.evaluate(
    ([member, request]: any) =>
      (window.kelvoDesktop as any).mirabo[member](request).catch((error: any) => ({
        ...error,
        message: error.message,
      })),
    [member, request],
  );
const paid = async (kind: string) => (await program.practice.paid())[kind] ?? 0;

const IMAGE = { prompt: "雪山下的湖", size: "256x256" };
const path = "/v1/images/generations";

test("an image that was paid but not fetched is fetched again without paying again", async () => {
  // The fault sits on the path of the files, not on the one that takes orders, so the image is
  // paid and just the saving of its result fails.
  await program.practice.fail({ path: "/files/", times: 0, status: 500 });
  const lost = await mirabo("image", IMAGE);
  expect(lost).toMatchObject({ code: "IMAGE_RESULT_SAVE_FAILED", noRetrySameRequest: true });
  await program.practice.clear();
  // The failure itself carries the recoveryId, which is all that the second fetch needs.
  expect((await mirabo("recoverImage", lost.recoveryId)).files).toHaveLength(1);
  expect(await paid("image")).toBe(1);
});

test.each([
  ["lost on the way back", { lose: "reply" }, "NETWORK"],
  ["broken off in the middle", { cut: 10 }, "NETWORK"],
] as const)("a reply %s is never paid for twice", async (_, fault, code) => {
  // Earlier tests have already paid for images, so the count is taken relative to this: 1 before
  // the first row, 2 before the second.
  const before = await paid("image");
  await program.practice.fail({ path, ...fault });
  expect(await mirabo("image", IMAGE)).toMatchObject({ code });
  await expect.poll(() => paid("image")).toBe(before + 1);
});

test("a film and a speech outlive the program that asked for them", async () => {
  const client = { projectName: "湖" };
  const film = { prompt: "湖面起风", model: "video-fast", seconds: 4, resolution: "480P", ratio: "1:1" };
  await program.practice.hold(true);
  // The quote names another model than the order below, yet its credits must equal what the order
  // reserves.
  const { credits } = await mirabo("quoteVideo", { ...film, model: "h3-value-flex" });
  const video = await mirabo("video", { ...film, client: { ...client, nodeId: "film" } });
  expect(video).toMatchObject({ state: "queued", reserved: credits });
  await mirabo("audio", { prompt: "起风了。", client: { ...client, nodeId: "voice" } });

  // The page that asked is gone after this, so the jobs listed below must have been kept outside
  // it.
  await program.restart();
  page = await program.page();
  const jobs = () =>
    page.evaluate(async () => {
      const { jobs } = await window.kelvoDesktop!.generations.list();
      // Sorting makes the comparison independent of which job is listed first.
      return jobs.map(({ nodeId, state }) => `${nodeId} ${state}`).sort();
    });
  await expect.poll(jobs, { interval: 500 }).toEqual(["film succeeded", "voice succeeded"]);
  expect([await paid("video"), await paid("speech")]).toEqual([1, 1]);
});

test("a film is left to the page that submitted it, so that it is fetched once", async () => {
  await program.practice.hold(true);
  const film = { prompt: "湖面", model: "video-fast", seconds: 4, resolution: "480P", ratio: "1:1" };
  const { taskId } = await mirabo("video", { ...film, client: { nodeId: "followed" } });
  // The ledger makes its round meanwhile.
  const { jobs } = await page.evaluate(async (taskId) => {
    const { mirabo, generations } = window.kelvoDesktop!;
    // Three rounds of 1.7 seconds keep the page asking for at least 5.1 seconds.
    for (let asked = 0; asked < 3; asked += 1) {
      await new Promise((resolve) => setTimeout(resolve, 1700));
      await mirabo.task(taskId);
    }
    return generations.list({ nodeId: "followed" });
  }, taskId);
  // Queries stays at 0 although the page asked three times, so the ledger has left the task alone.
  expect(jobs).toMatchObject([{ state: "pending", queries: 0 }]);
});
