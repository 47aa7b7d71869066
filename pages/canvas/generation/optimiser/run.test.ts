// @vitest-environment happy-dom

import { expect, test, vi } from "vitest";
import { startCanvas } from "../canvas.fixture";
import { cardOf } from "../card/inner";

/** A canvas whose optimiser writes until it is told what. */
async function startWriting() {
  const started = await startCanvas();
  const asked: any[] = [];
  let answer: (result: unknown) => void = () => undefined;
  Object.assign(started.canvas.bridge!.mirabo, {
    optimize(request: unknown) {
      asked.push(request);
      // The promise stays open until the test answers, which leaves time to change the canvas in
      // the middle of a run.
      return new Promise((resolve) => (answer = resolve));
    },
  });
  // Wrapped in a function, because `answer` is replaced with each request; handing it out directly
  // would hand out the empty first one.
  return { ...started, asked, answer: (prompt: string) => answer({ prompt }) };
}

test("a rewrite speaks of the pictures that it was shown, whatever has come in since", async () => {
  const { canvas, asked, answer } = await startWriting();
  const picture = (src?: string) => canvas.addNode("image", { src, silent: true })!;
  // `late` has no source yet, so it takes no number and the cat is 图1, although `late` is
  // connected first.
  const [late, cat] = [picture(), picture("kelvo-media://media/cat.png")];
  const node = canvas.addNode("video")!;
  canvas.connectNodes(late.id, node.id);
  canvas.connectNodes(cat.id, node.id);
  node.prompt = `@<ref:${cat.id}> 跑过来`;

  const run = canvas.runOptimize(node);
  // The request goes out only after the checks that `runOptimize` awaits, so it is not there right
  // after the call.
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  expect(asked[0].prompt).toBe("@图1 跑过来");
  // From here a fresh count could give 图1 to the dog. The answer must still be read with the
  // numbers that were sent.
  Object.assign(late, { src: "kelvo-media://media/dog.png", status: "ready" });
  answer("黄昏里，@图1 向镜头跑来");
  await run;
  expect(canvas.nodeById(node.id)!.prompt).toBe(`黄昏里，@<ref:${cat.id}> 向镜头跑来`);
});

test("what is being rewritten is not sent as it was before", async () => {
  const { canvas, asked, answer, sent } = await startWriting();
  const node = canvas.addNode("image", { prompt: "山" })!;
  const run = canvas.runOptimize(node);
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  // Sent while the rewrite is running, this must leave no request behind; the exact list at the
  // end would show a "山".
  cardOf(canvas).sendCard(node);
  answer("晨雾里的山");
  await run;
  cardOf(canvas).sendCard(canvas.nodeById(node.id)!);
  await vi.waitFor(() => expect(sent.map(({ prompt }) => prompt)).toEqual(["晨雾里的山"]));
});

test("a request names a scene only where a word tells it", async () => {
  const { canvas, asked, answer } = await startWriting();
  for (const [prompt, scene] of [
    ["模特拿着保温杯站在山顶", undefined],
    ["两个朋友在咖啡馆聊天", "咖啡"],
  ]) {
    const run = canvas.runOptimize(canvas.addNode("image", { prompt })!);
    await vi.waitFor(() => expect(asked.at(-1)?.prompt).toBe(prompt));
    if (scene) expect(asked.at(-1).realism.name).toContain(scene);
    else expect(asked.at(-1)).not.toHaveProperty("realism");
    answer("山");
    // Each run ends before the next begins, since `answer` reaches only the latest request.
    await run;
  }
});
