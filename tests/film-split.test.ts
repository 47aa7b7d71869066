/*
 * Fetches a linked film and passes it through splitting, description and transcription in one call
 * into the page, where each step uses what an earlier one gave. It also checks how missing input
 * is answered and what is paid in total.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

test("a linked film is split into its shots, its faces are counted and its lines heard", async () => {
  const page = await program.page();
  await signIn(program, page);
  const { split, described, heard, empty } = await page.evaluate(async () => {
    const { media, videoTools } = window.kelvoDesktop!;
    // Takes the error when there is no data, so the two calls without input come back as values to
    // compare.
    const data = (reply: any) => reply.data ?? reply.error;
    const url = data(await media.download({ url: "https://v.douyin.com/a/" })).mediaUrl;
    const split = data(await videoTools.splitAll({ url, withDescribe: false }));
    return {
      split,
      described: data(await videoTools.describe({ frames: split.frames })),
      heard: data(await videoTools.transcribe({ url })),
      empty: [data(await videoTools.probe(null as any)), data(await videoTools.frames(null as any))],
    };
  });
  // Cuts at 4 and 8 seconds make three shots, and each frame lies 1.6 seconds after the start of
  // its own: 0, 4 and 8.
  expect(split).toMatchObject({
    cuts: [4, 8],
    frames: [{ time: 1.6 }, { time: 5.6 }, { time: 9.6 }],
    note: "",
  });
  expect(described.cvInfo.shots.map(({ faceCount }: any) => faceCount)).toEqual([1, 0, 1]);
  // Frames are counted from 1 here: the faces in the first and third shots are one role, in frames
  // 1 and 3.
  expect(described.cast).toMatchObject({
    roles: [{ frames: [1, 3], bbox: expect.any(Array) }],
    products: [{ bestFrame: 2, bbox: [200, 251, 800, 749] }],
  });
  expect(heard.segments.map(({ start }: any) => Math.floor(start))).toEqual([0, 4, 8]);
  expect(empty.map(({ code }) => code)).toEqual(["EMPTY_MEDIA", "EMPTY_TIMES"]);
  expect(await program.practice.paid()).toMatchObject({ chat: 1, transcription: 1 });
});
