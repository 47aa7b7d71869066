// @vitest-environment happy-dom

import { expect, test } from "vitest";
import { promptMarker } from "../../../../common/prompts/prompt-tokens";
import { startCanvas } from "../canvas.fixture";
import { cardOf } from "../card/inner";

/**
 * Both are data addresses already, which copying passes on as they are, so no image has to be
 * loaded or drawn here.
 */
const PICTURE = "data:image/png;base64,AAAA";
const OTHER = "data:image/png;base64,BBBB";

async function copied() {
  const started = await startCanvas();
  const { canvas } = started;
  Object.assign(canvas, { forgetOwnCopy: () => undefined });
  const written: any[] = [];
  let saved = 0;
  // The counter numbers the addresses in the order of saving, which lets a test tell the first
  // stored picture from the second.
  const save = () => ({ ok: true, data: { mediaUrl: `kelvo-media://media/${++saved}.jpg` } });
  Object.assign(window.kelvoDesktop!, {
    clipboard: { write: async (data: unknown) => ({ ok: Boolean(written.push(data)) }) },
    media: { save: async () => save() },
  });
  const lake = canvas.addNode("image", { title: "湖", src: PICTURE })!;
  const cat = canvas.addNode("image", { title: "猫", src: OTHER })!;
  const node = canvas.addNode("image", {})!;
  canvas.connectNodes(lake.id, node.id);
  canvas.connectNodes(cat.id, node.id);
  // The tag must survive as plain text, and the marker of a reference that does not exist must
  // vanish from the copy without a trace.
  node.prompt = `<b>像 ${promptMarker(lake.id)}\n和 ${promptMarker(cat.id)}，${promptMarker("gone")}还有 ${promptMarker(lake.id)}`;
  // Pictures are counted by mention, not by reference: lake, cat and lake again make 3.
  expect(await canvas.copyPromptWithRefs(node)).toEqual({ ok: true, images: 3 });
  return { ...started, lake, cat, node, written };
}

test("a copied prompt finds its references again in its own project", async () => {
  const { canvas, lake, cat, written } = await copied();
  expect(written[0].text).toBe("<b>像 @图1\n和 @图2，还有 @图1");
  const other = canvas.addNode("image", {})!;
  const count = canvas.state.nodes.length;
  const pasted = await cardOf(canvas).promptRefsFromClipboardHtml(written[0].html, other);
  const [first, second] = [promptMarker(lake.id), promptMarker(cat.id)];
  // Each reference is read back as its marker and one space, hence the blanks before the line
  // break, before the comma and at the end.
  expect(pasted).toMatchObject({
    text: `<b>像 ${first} \n和 ${second} ，还有 ${first} `,
    references: [{ id: lake.id, viaPrompt: true }, { id: cat.id }],
    reimported: 0,
  });
  // Pasting hands the references back and leaves the target node untouched; no card is added
  // either, since both ids are still found here.
  expect([canvas.state.nodes.length, other.references]).toEqual([count, []]);
});

test("in another project its pictures are put on the canvas again, and the selection stays", async () => {
  const { canvas, written } = await copied();
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  const node = canvas.addNode("image", {})!;
  // A sound that this project lacks cannot be put back as a picture can, so its mention must drop
  // out along with its label.
  const html = `${written[0].html}<span data-kelvo-ref="x" data-kelvo-kind="audio" data-kelvo-label="音1">@音1</span>`;
  const pasted = await cardOf(canvas).promptRefsFromClipboardHtml(html, node);
  const [first, second] = pasted!.references;
  expect([pasted!.reimported, first.src, second.src]).toEqual([
    2,
    "kelvo-media://media/1.jpg",
    "kelvo-media://media/2.jpg",
  ]);
  expect(pasted?.text).not.toContain("音1");
  // The labels 图1 and 图2 lose their first character and get the longer prefix, which gives 参考图1
  // and 参考图2.
  expect(canvas.state.nodes.map(({ title }) => title)).toEqual(["图片", "参考图1", "参考图2"]);
  expect([...canvas.state.selected]).toEqual([node.id]);
});
