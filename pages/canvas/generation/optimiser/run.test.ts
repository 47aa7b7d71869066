// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { startCanvas } from "../canvas.fixture";

test("a rewrite speaks of the pictures that it was shown, whatever has come in since", async () => {
  const { canvas } = await startCanvas();
  let answer: (result: unknown) => void = () => undefined;
  const sent: any[] = [];
  Object.assign(canvas.bridge!.mirabo, {
    optimize(request: unknown) {
      sent.push(request);
      return new Promise((resolve) => (answer = resolve));
    },
  });
  const picture = (src?: string) => canvas.addNode("image", { src, silent: true })!;
  const [late, cat] = [picture(), picture("kelvo-media://media/cat.png")];
  const node = canvas.addNode("video", { prompt: `@<ref:${cat.id}> 跑过来` })!;
  canvas.connectNodes(late.id, node.id);
  canvas.connectNodes(cat.id, node.id);

  const run = canvas.runOptimize(node);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(sent[0].prompt).toBe("@图1 跑过来");
  Object.assign(late, { src: "kelvo-media://media/dog.png", status: "ready" });
  answer({ prompt: "黄昏里，@图1 向镜头跑来" });
  await run;
  expect(canvas.nodeById(node.id)!.prompt).toBe(`黄昏里，@<ref:${cat.id}> 向镜头跑来`);
});
