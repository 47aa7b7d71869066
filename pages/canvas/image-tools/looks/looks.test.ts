// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { LAYER_DECOMPOSE_MODEL_IDS } from "../../../../common/models/catalogue";
import type { CatalogEntry } from "../../../../common/models/types";
import { promptMarker } from "../../../../common/prompts/prompt-tokens";
import { picture } from "../../generation/canvas.fixture";
import { installPlannerCopies } from "../../planners/copies";
import { startTools } from "../tools.fixture";

/**
 * The stills and the film's reference share this address, so that a film can be matched to the
 * picture it was made from.
 */
const SRC = "kelvo-media://media/hill.png";

/**
 * The fakes for mirabo are merged over those of the fixture, while media is replaced as a whole.
 * Nodes made by add all start at 0, 0, a position that the undo test counts on.
 */
async function start(mirabo: Record<string, unknown> = {}, media: Record<string, unknown> = {}) {
  const started = await startTools({ image: () => picture() });
  Object.assign(window.kelvoDesktop!.mirabo, mirabo);
  Object.assign(window.kelvoDesktop!, { media });
  const shape = { mediaWidth: 1600, mediaHeight: 1000, width: 350, height: 242 };
  const add = (title: string) => started.canvas.addNode("image", { title, src: SRC, x: 0, y: 0, ...shape })!;
  return { ...started, add };
}

// What one test leaves in localStorage, such as a chosen model, would otherwise reach the next.
beforeEach(() => localStorage.clear());

test("a film that could not be packed stays, and is packed later without being bought again", async () => {
  // Used up in order: the first packing fails, the second succeeds, and a third call would get
  // undefined.
  const answers = [
    { ok: false, error: { message: "磁盘满了" } },
    { ok: true, data: { outputs: [{ name: "live.jpg", target: "google" }] } },
  ];
  const livePhoto = vi.fn(async () => answers.shift());
  const { canvas, add, press, panel, sent, toasts } = await start({}, { livePhoto });
  const still = add("山");
  const film = canvas.addNode("video", {
    src: "kelvo-media://media/film.mp4",
    status: "ready",
    prompt: "缓推",
    derivedKind: "live",
    derivedFor: still.id,
    liveOrder: { motion: "push-in", target: "google" },
    references: [{ id: "r", name: "山", src: SRC, kind: "image" }],
  })!;
  // The film is already there with its status, so the hook is run by hand to stand for a
  // generation that has just landed.
  canvas.hooks.resultLanded.run(film);
  await vi.waitFor(() => expect(toasts.at(-1)).toContain("磁盘满了"));
  // After the failure the film is still visible and the picture has not become a live photo, so
  // there is something left to pack.
  expect([film.hidden, still.live]).toEqual([undefined, undefined]);

  // The film got no position of its own, so the one the canvas gave it is remembered for the
  // comparison after the undo.
  const { x } = canvas.nodeById(film.id)!;
  // The history step is taken before the move and before the packing. The undo below therefore has
  // both behind it, and must revert just the move.
  canvas.pushHistory();
  canvas.nodeById(film.id)!.x += 100;
  canvas.nodeById(still.id)!.x += 100;
  canvas.openImageTool("live", still);
  expect(panel.textContent).toContain("封装免费");
  // Another movement is another film.
  press('[data-live-motion="orbit"]');
  // Packing is free for the movement that the film was ordered with, here push-in; orbit would
  // need a new film.
  expect(panel.textContent).not.toContain("封装免费");
  press('[data-live-motion="push-in"]');
  press("[data-tool-send]");
  await vi.waitFor(() => expect(canvas.nodeById(film.id)?.hidden).toBe(true));
  expect(canvas.nodeById(still.id)?.live).toMatchObject({ stillSrc: SRC, outputs: [{ name: "live.jpg" }] });
  // Nothing was sent to be generated: the film that was there has been used again.
  expect(sent).toEqual([]);

  canvas.undo();
  // The move of 100 is taken back for both nodes.
  expect([canvas.nodeById(film.id)?.x, canvas.nodeById(still.id)?.x]).toEqual([x, 0]);
  // The packing survives the same undo: the film stays hidden and the picture keeps its live
  // photo.
  expect([canvas.nodeById(film.id)?.hidden, canvas.nodeById(still.id)?.live?.stillSrc]).toEqual([true, SRC]);
});

test("the film of a copied picture makes that one the live photo", async () => {
  const livePhoto = async () => ({ ok: true, data: { outputs: [{ name: "live.jpg", target: "google" }] } });
  const { canvas, add } = await start({}, { livePhoto });
  installPlannerCopies(canvas);
  const still = add("山");
  const film = canvas.addNode("video", {
    derivedKind: "live",
    derivedFor: still.id,
    liveOrder: { motion: "push-in", target: "google" },
    references: [{ id: "ref-source", name: "山", src: SRC, kind: "image" }],
  })!;
  // The clones are deep, so that they share no order or references with the originals. The copied
  // film still names the original picture in derivedFor until the hook below gets the map from old
  // ids to copies.
  const copied = [still, film].map((node) => ({ ...structuredClone(node), id: `copy-${node.id}` }));
  canvas.state.nodes.push(...copied);
  canvas.hooks.copied.run(new Map([still, film].map(({ id }, at) => [id, copied[at]])), []);
  const [copy, again] = copied;
  // The film's file arrives after the copying, so what counts is the link that the copy has by
  // now.
  canvas.putMedium(again, { src: "kelvo-media://media/film.mp4", status: "ready" });
  await vi.waitFor(() => expect(canvas.nodeById(copy.id)!.live).toBeDefined());
  // The original picture must stay as it was, since the film that landed belongs to the copy.
  expect(canvas.nodeById(still.id)!.live).toBe(undefined);
});

test("a prompt that was asked for lands on its picture, and is asked for once", async () => {
  // The fake hands its resolver out through this variable, so the test decides when the model
  // answers. Until the fake is called, answering does nothing.
  let answer = (_: unknown) => {};
  const reversePrompt = vi.fn(() => new Promise((resolve) => (answer = resolve)));
  const { canvas, add, press, panel } = await start({ reversePrompt });
  const [first, second] = [add("一"), add("二")];
  canvas.openImageTool("prompt-view", first);
  await vi.waitFor(() => expect(reversePrompt).toHaveBeenCalled());
  // The agent may show the panel, but spends nothing by that.
  canvas.openImageTool("prompt-view", second, "agent");
  // The second picture has no words either, so a spinner here would mean that the agent's opening
  // had started a paid reversal.
  expect(panel.querySelector(".spinner")).toBeNull();
  // The first reversal is still on its way, so neither opening the panel again nor the press may
  // ask a second time.
  canvas.openImageTool("prompt-view", first);
  press("[data-prompt-reverse]");
  answer({ ok: true, data: { prompt: "山".repeat(5000), model: "m", credits: 1 } });
  // The answer of 5000 characters is cut to 4000, and lands on the first picture although the
  // panel has shown another one in between.
  await vi.waitFor(() => expect(canvas.nodeById(first.id)?.reversedPrompt).toHaveLength(4000));
  expect(canvas.nodeById(second.id)?.reversedPrompt).toBeUndefined();
  expect(reversePrompt).toHaveBeenCalledTimes(1);

  // What was generated has its own words, in which a picture is a short name.
  const references = [{ id: first.id, name: "一", src: first.src, kind: "image" }];
  // The stored prompt holds a marker with the node's id. The count of 7 is taken from the text as
  // the model gets it, not from the stored one.
  Object.assign(second, { prompt: `${promptMarker(first.id)} 一片海`, references });
  canvas.openImageTool("prompt-view", second);
  expect(panel.textContent).toContain("一片海");
  expect(panel.textContent).toContain("7 字");
  // A picture with its own words offers no reversal.
  expect(panel.querySelector("[data-prompt-reverse]")).toBeNull();
});

test("a prompt that was paid for waits for a picture that was deleted meanwhile", async () => {
  let answer = (_: unknown) => {};
  const reversePrompt = vi.fn(() => new Promise((resolve) => (answer = resolve)));
  const { canvas, add, press } = await start({ reversePrompt });
  const { id } = add("一");
  canvas.openImageTool("prompt-view", canvas.nodeById(id));
  press("[data-prompt-reverse]");
  await vi.waitFor(() => expect(reversePrompt).toHaveBeenCalled());
  // This step still holds the picture, so the undo further down can bring it back.
  canvas.pushHistory();
  canvas.state.nodes = [];
  answer({ ok: true, data: { prompt: "雪夜的山", model: "m" } });
  // The answer needs time to arrive while the picture is gone. If the undo came first, it would
  // land directly and the keeping of missed answers would go untested.
  await new Promise((resolve) => setTimeout(resolve, 50));
  // Once a node with the same id and src is back, the changed hook of the paid look puts the kept
  // answer on it.
  canvas.undo();
  expect(canvas.nodeById(id)?.reversedPrompt).toBe("雪夜的山");
});

test("a face is redrawn a second time only after the user has been warned", async () => {
  const { canvas, add, press, sent } = await start();
  const { id } = add("人");
  const run = () => {
    canvas.openImageTool("de-ai", canvas.nodeById(id));
    press("[data-tool-send]");
  };
  // While the send button shows a spinner the tool is still at work, so the steps below wait for
  // it to go.
  const idle = () => expect(document.querySelector("[data-tool-send] .spinner")).toBeNull();
  run();
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  await vi.waitFor(() => expect(canvas.state.nodes.at(-1)?.status).toBe("ready"));
  // The picture now carries deaiDone, so this press merely arms the draft and sends nothing.
  run();
  await vi.waitFor(idle);
  // Whoever comes back later is warned anew.
  canvas.closeImageToolPanel();
  // Opening resets the confirmation, so this press arms the draft again. Without that reset it
  // would count as the confirming one and a second order would go out.
  run();
  await vi.waitFor(idle);
  expect(sent).toHaveLength(1);
  expect(document.querySelector("[data-tool-send].warning")?.textContent).toBe("确认再跑一次去AI味");
  // The panel has stayed open since the draft was armed, so this press is the confirmation and
  // sends.
  press("[data-tool-send]");
  await vi.waitFor(() => expect(sent).toHaveLength(2));
});

// The first three prompts are orders to a tool and name no scene, so the scene comes from further
// back. The redraw names a café itself, and the last picture was not made by a tool, so both are
// judged by their own words.
test.each([
  ["super-resolution", "把@图1放大到 4K", "国风"],
  ["six-view", "六个全身视图", "国风"],
  ["outpaint", "扩图。 延展区域补充描述：更多天空", "国风"],
  ["redraw", "改成在咖啡馆", "咖啡"],
  [undefined, "在咖啡馆", "咖啡"],
])("the scene of what %s made by %j is %s", async (derivedKind, prompt, scene) => {
  // The chain is three long: the made picture comes from a crop without a prompt, and that from
  // the picture whose words tell of Hanfu and an old town. The search has to pass through the crop
  // to reach 国风.
  const { canvas, add, panel } = await start();
  const first = Object.assign(add("一"), { prompt: "汉服少女站在古镇水边" });
  const cut = Object.assign(add("二"), { derivedKind: "crop", derivedFrom: first.id });
  const made = Object.assign(add("三"), { derivedKind, prompt, derivedFrom: cut.id });
  canvas.openImageTool("de-ai", made);
  expect(panel.textContent).toContain(`自动 · ${scene}`);
});

test("a reversal that failed does not start again by itself, and a film's never does", async () => {
  const reversePrompt = vi.fn(async () => ({ ok: false, error: { message: "看不清" } }));
  const { canvas, add, press, panel } = await start({ reversePrompt });
  const still = add("一");
  canvas.openImageTool("prompt-view", still);
  await expect.poll(() => panel.textContent).toContain("看不清");
  canvas.closeImageToolPanel();
  canvas.openImageTool("prompt-view", still);
  // The failure is remembered beyond the closing of the panel, so opening it again starts nothing.
  expect(panel.querySelector(".spinner")).toBeNull();

  // A film has a poster that could be looked at, but its reversal waits for a press.
  const film = canvas.addNode("video", { src: "kelvo-media://media/film.mp4", poster: SRC })!;
  canvas.openImageTool("prompt", film);
  expect(panel.querySelector(".spinner")).toBeNull();
  // With words of its own the film gets the button that leads to the generation card; the panel
  // has to be drawn again to show it.
  film.prompt = "海浪";
  canvas.renderImageToolPanel();
  press("[data-prompt-again]");
  expect([panel.hidden, canvas.state.generationOpenedFor]).toEqual([true, film.id]);
  // The one call is the still's failed reversal; the film has added none.
  expect(reversePrompt).toHaveBeenCalledTimes(1);
});

test("nobody pays for finding layers that no model could take apart", async () => {
  const scanLayers = vi.fn(async () => ({ ok: true, data: { layers: [], model: "m" } }));
  const { canvas, add, press, panel } = await start({ scanLayers });
  // With no model on offer the scan must be refused before the paid call, not after it.
  canvas.modelListFor = () => [];
  canvas.openImageTool("layer-decompose", add("山"));
  press("[data-layer-scan]");
  await vi.waitFor(() => expect(panel.textContent).toContain("当前没有能拆分图层的模型"));
  expect(scanLayers).not.toHaveBeenCalled();
  // One model that can take layers apart is enough for the same button to go ahead.
  canvas.modelListFor = () => [{ id: LAYER_DECOMPOSE_MODEL_IDS[0] }] as CatalogEntry[];
  press("[data-layer-scan]");
  await vi.waitFor(() => expect(scanLayers).toHaveBeenCalled());
});
