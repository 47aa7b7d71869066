// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { testCanvas } from "../canvas.fixture";
import { installContextMenu } from "./context-menu";
import { installNodeRename } from "./rename";

test("a picture gets the user's own name as one step", async () => {
  const { canvas } = testCanvas(installContextMenu, installNodeRename);
  let question: Parameters<typeof canvas.ui.askForName>[0] | undefined;
  canvas.ui.askForName = (asked) => void (question = asked);
  const node = canvas.addNode("image", { title: "image-1.png" })!;
  canvas.menuEntries.find(({ action }) => action === "rename")!.run();
  expect(question?.value).toBe("image-1.png");

  expect(await question!.save("渔夫特写")).toBe(true);
  expect(canvas.nodeById(node.id)?.title).toBe("渔夫特写");
  // One undo brings the old name back and leaves the node, whose adding was a step of its own.
  canvas.undo();
  expect(canvas.nodeById(node.id)?.title).toBe("image-1.png");
});
