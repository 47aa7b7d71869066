// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { picture, startCanvas } from "../generation/canvas.fixture";
import { createPanelCards } from "./cards";

test("a picture that is on the canvas already is added again only if it shall have a card of its own", async () => {
  const { canvas } = await startCanvas();
  const { insertImage } = createPanelCards(canvas);
  const source = "kelvo-media://media/frame.png";
  // The first call adds a card, the second adds another for the same address because of
  // `ownCards`, and the third finds that address and adds nothing.
  const counts = [true, true, false].map((ownCards) => {
    insertImage({ source, ownCards });
    return canvas.state.nodes.length;
  });
  expect(counts).toEqual([1, 2, 2]);
});

test("a panel's picture is made anew by what was ordered for it, photo included", async () => {
  const { canvas, sent } = await startCanvas({ image: () => picture("anew.png") });
  const photo = canvas.addNode("image", {
    title: "街景",
    src: "kelvo-media://media/photo.png",
    status: "ready",
  })!;
  const cards = createPanelCards(canvas);
  const { id, project } = cards.addPlaceholder({ prompt: "Multi-Shot", model: "Image 2" });
  const order = {
    prompt: "略微高机位俯拍",
    model: "gpt-image-2.6-flare",
    size: "1536x1024",
    references: [photo.src],
  };
  expect(await cards.orderPlaceholder({ ...order, placeholderId: id, project })).toEqual({ ok: true });
  const card = () => canvas.nodeById(id)!;
  // Once the card has a `src` it no longer waits, so the second order below is refused. It derives
  // from the photo because it was made without a source and the first reference has the photo's
  // address.
  canvas.putMedium(card(), { src: "kelvo-media://media/made.png", status: "ready" });
  expect(card()).toMatchObject({ derivedFrom: photo.id, derivedKind: "plugin" });
  expect(await cards.orderPlaceholder({ ...order, prompt: "别的", placeholderId: id, project })).toEqual({
    ok: false,
  });

  // The order's pixels survive only as a ratio and a tier, so 1536x1024 comes back as 2048x1360.
  // The prompt is still that of the first order.
  await canvas.submitGeneration(card());
  expect(sent).toMatchObject([
    { prompt: order.prompt, model: order.model, size: "2048x1360", refImages: order.references },
  ]);
});
