/*
 * Checks what the host tells the model in its requests: the random seed for drawing outlines, the
 * shots that a keyframe serves, and the tool by which new clips are to be laid. The tests run a
 * film in a studio of their own and search the texts of its requests, or, in the last one, answer
 * them by what they say.
 */
import { expect, test } from "vitest";
import { dramaAnswer } from "../../../practice/chat/drama";
import { openStudio } from "../../../tests/support/studio";
import { COMPILER_SYSTEM } from "../clips/compile-prompts";

const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：竹柄锅刷" };

test("outlines are drawn by a random number also when the model has loaded the skill itself", async () => {
  const studio = openStudio();
  const loading = [{ tool: "load_skill", args: { id: "daihuo-shipin" } }];
  // pop gives the call once; afterwards the list is empty and yields undefined.
  studio.prompter = () => loading.pop();
  await studio.run({ message: POXI.message });
  const reading = studio.requests.find(({ turns }) =>
    turns.some(({ text }) => text.includes("用系统给的随机数")),
  );
  expect(reading!.system).toMatch(/<random-seed>\d+</);
});

test("whoever draws the keyframes knows which shots will be filmed from each", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const texts = studio.requests.map(({ turns }) => turns.map(({ text }) => text).join("\n"));
  const order = texts.find((text) => text.includes("Clip02_KF2（"))!;
  const told = [...order.matchAll(/_KF\d（(.+?)）/g)].map(([, shots]) => shots!.split("、"));
  const bound = studio.requests
    .filter(({ system }) => system === COMPILER_SYSTEM)
    .flatMap(({ text }) => {
      const frames = [...text.matchAll(/Bind keyframe: Referencing (\S+ \d)/g)].map(([, frame]) => frame);
      // Counts the bindings of each keyframe in order of first appearance: frames A, A, B give 2
      // and 1, which must equal the numbers of shots told for them.
      return [...new Set(frames)].map((frame) => frames.filter((one) => one === frame).length);
    });
  expect(told.map(({ length }) => length)).toEqual(bound);
  expect(told.flat()).toEqual(
    studio.canvas.of("table")[0]!.rows.map(([label]: string[]) => label!.split("｜")[0]),
  );
});

test("a model that calls what it is told to call lays a finished film's new clips at the first go", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  for (const clip of studio.canvas.of("video")) clip.status = "ready";
  studio.prompter = (asked) => {
    const notes = asked.turns.map(({ text }) => text).join("\n");
    // The lazy match takes whichever of the two tools is named first after 还没有视频节点：, and the clips
    // are laid directly only if that is generate_video.
    const [, tool] = notes.match(/还没有视频节点：.*?(audit_video_prompt|generate_video)/) ?? [];
    const { clips } = (dramaAnswer(asked) as { args?: { clips?: object[] } } | undefined)?.args ?? {};
    return clips && tool === "generate_video" ? { tools: clips.map((args) => ({ tool, args })) } : undefined;
  };
  const { refusals } = await studio.run({ ...POXI, message: "整片改成45秒" });
  expect([refusals, studio.canvas.of("video").length]).toEqual([[], 4]);
});
