// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from "vitest";
import { nineGridRefs } from "../../../common/image-tools/nine-grid-prompt";
import { picture } from "../generation/canvas.fixture";
import { inner } from "../project/inner";
import { ballPoint, markerPlace } from "./camera/ball";
import { cameraBasis, cameraModel } from "./camera/camera-model";
import { normalizeNineGrid } from "./sheets/nine-grid";
import { startTools } from "./tools.fixture";

/**
 * The address of the source picture, against which the tests check the references that are sent or
 * stored.
 */
const SRC = "kelvo-media://media/tea.png";

/**
 * The gateway goes through to the fixture, so a test that orders pictures can supply its own
 * `image` answer.
 */
async function start(gateway: Parameters<typeof startTools>[0] = {}) {
  const started = await startTools(gateway);
  const size = { width: 300, height: 323 };
  const source = started.canvas.addNode("image", { title: "茶馆", src: SRC, x: 0, y: 0, ...size })!;
  return { ...started, source };
}
// Settings stored by one test would otherwise reach the next.
beforeEach(() => localStorage.clear());

test("a camera stands on the ball where its angles say, and shows its lens only from behind the subject", () => {
  // The places fit a ball of radius 88 around 100, 100: a quarter turn to the side gives x = 100 +
  // 88 = 188 at unchanged height, and straight up gives y = 100 − 88 = 12.
  const { x, y, z } = markerPlace(90, 0);
  expect([x, y, Math.abs(z)]).toEqual([188, 100, expect.closeTo(0)]);
  expect(markerPlace(0, 90).y).toBeCloseTo(12);
  // The ball turned to the right by a quarter brings its front there.
  expect(ballPoint({ x: 0, y: 0, z: 1 }, Math.PI / 2, 0).x).toBeCloseTo(188);
  // The colour serves as the sign of the lens: it must be missing from the drawing at 0° and
  // present at 180°.
  const lens = "#ef4444";
  expect(cameraModel(0, 0).text).not.toContain(lens);
  expect(cameraModel(180, 0).text).toContain(lens);
  // From straight above, right stays on the x axis while the top of the view points to −z, away
  // from the front at +z.
  expect(cameraBasis(0, 90)).toMatchObject({ right: { x: 1 }, up: { z: -1 } });
});

test("what is seen on the ball is what is ordered: a slider or the ball itself ends a preset", async () => {
  const { canvas, source, panel, press, sent } = await start({ image: () => picture("side.png") });
  canvas.openImageTool("multi-angle", source);
  press('[data-camera-preset="back"]');
  // The preset sets the angle as well as its own id, which gives the slider something to override.
  expect(source.toolDraft?.["multi-angle"]).toMatchObject({ presetId: "back", h: 180 });
  const slider = panel.querySelector<HTMLInputElement>('[data-range="h"]')!;
  slider.value = "-90";
  slider.dispatchEvent(new Event("input", { bubbles: true }));
  // The arrow key moves the camera from the ball itself. One step up still counts as eye level in
  // the prompt below, while the −90 of the slider makes it the left side.
  const marker = panel.querySelector("[data-ball-marker]")!;
  marker.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowUp", bubbles: true, cancelable: true }));
  press("[data-tool-send]");
  // The order leaves some time after the click, so `sent[0]` may be read only once it is there.
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(sent[0].prompt).toContain("相机在与主体几乎成 90° 的正左侧机位；机位与主体视线齐平");
  expect(sent[0].refImages).toEqual([SRC]);
});

test("a sheet is ordered at its own shape and size with its own references", async () => {
  const { canvas, source, press, sent } = await start({ image: () => picture("sheet.png") });
  canvas.openImageTool("six-view", source);
  // The plan is picked before the subject on purpose: "face" does not fit a garment, so the draft
  // must end up with "flat".
  press('[data-six-plan="face"]');
  press('[data-six-subject="garment"]');
  expect(source.toolDraft?.["six-view"]).toEqual({
    subject: "garment",
    plan: "flat",
    ratio: "9:16",
    tier: "2k",
  });
  press("[data-tool-send]");
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(sent[0].prompt).toContain("服装的平铺设定板");

  canvas.openImageTool("nine-grid", source);
  // Takes away the node's own picture, which leaves neither reference nor story, so the next send
  // must order nothing.
  press("[data-nine-remove]");
  press("[data-tool-send]");
  // Waits until the panel is idle; counting straight after the click could miss an order that is
  // still on its way.
  await vi.waitFor(() => expect(canvas.element("imageToolPanel").querySelector(".spinner")).toBeNull());
  expect(sent).toHaveLength(1);
  const draft = canvas.toolDraft(source, "nine-grid");
  // A story alone is enough to order, and the removed picture must not come back among the
  // references.
  draft.story = "茶洒了";
  press("[data-tool-send]");
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(sent[1].refImages).toEqual([]);
  expect(canvas.state.nodes.at(-1)).toMatchObject({
    derivedKind: "nine-grid",
    imageRatio: "16:9",
    imageTier: "2k",
  });
});

test("stored nine-grid settings are brought up to date with their picture", () => {
  // Just the fields that matter here; the cast spares the test a complete node.
  const node = { id: "a", title: "新图", src: SRC } as never;
  const fresh = normalizeNineGrid({}, node);
  expect(fresh).toMatchObject({ scheme: "story", style: "original", ratio: "16:9", tier: "2k", frame: true });
  expect(fresh.refs).toMatchObject([{ src: SRC, from: "node" }]);
  // Gives the role of the first reference after some fields of the fresh draft are replaced. The
  // role follows the scheme as long as none is stored with the reference.
  const ownRole = (draft: object) => nineGridRefs({ ...fresh, ...draft })[0].role;
  expect(["story", "product", "mood"].map((scheme) => ownRole({ scheme }))).toEqual([
    "characterA",
    "product",
    "scene",
  ]);
  // A stored role wins: the product scheme alone would have given "product".
  expect(ownRole({ scheme: "product", refs: [{ ...fresh.refs[0], role: "characterA" }] })).toBe("characterA");
  // Another picture is known as 人物A already.
  expect(ownRole({ refs: [fresh.refs[0], { ...fresh.refs[0], role: "characterA" }] })).toBe("characterB");
  // A draft left over from another picture, with one beat instead of nine. Its own reference takes
  // the node's present address and title, and the beats come back as nine blanks without the lone
  // 一.
  const kept = { ...fresh, refs: [{ ...fresh.refs[0], src: "old.png" }], beats: ["一"] };
  expect(normalizeNineGrid(kept, node)).toMatchObject({
    refs: [{ src: SRC, name: "新图" }],
    beats: Array(9).fill(""),
  });
  // Without a picture on the node its own reference goes, and the style changes from "original" to
  // "cinematic".
  expect(normalizeNineGrid(kept, { title: "" } as never)).toMatchObject({ refs: [], style: "cinematic" });
  // The switch alone empties the strip, although no `refs` are stored.
  expect(normalizeNineGrid({ useReference: false } as never, node).refs).toEqual([]);
  // Emptied by the user, and not to be filled again.
  expect(normalizeNineGrid({ refs: [] }, node).refs).toEqual([]);
});

test("shots that a model writes reach their own node, whatever is open by then; too few change nothing", async () => {
  const { canvas, source, press, toasts, panel } = await start();
  // Holds the resolvers of open requests, so the test decides when the model answers.
  const answers: ((answer: unknown) => void)[] = [];
  const storyboardShots = vi.fn((_: any) => new Promise((resolve) => answers.push(resolve)));
  Object.assign(canvas.bridge!.mirabo, { storyboardShots });
  // Asks once despite two presses, then closes the panel so that the answer arrives without it.
  // `asked` is read right after the clicks and relies on the request going out a little later.
  const write = async () => {
    canvas.openImageTool("nine-grid", source);
    press("[data-nine-write]");
    press("[data-nine-write]");
    const asked = answers.length;
    await vi.waitFor(() => expect(answers).toHaveLength(asked + 1));
    canvas.closeImageToolPanel();
  };
  await write();
  expect(storyboardShots.mock.calls[0][0]).toMatchObject({
    images: [SRC],
    roles: ["人物A"],
    scheme: "剧情推进",
  });
  // Two shots are too few. The error is kept with the node and shows when its panel is opened
  // again.
  answers[0]({ ok: true, data: { shots: ["一", "二"] } });
  canvas.openImageTool("nine-grid", source);
  await vi.waitFor(() => expect(panel.textContent).toContain("模型这次没给满九格，再点一次"));
  expect(canvas.toolDraft(source, "nine-grid").beats).toEqual(Array(9).fill(""));

  // One written beat makes the old version worth keeping, which the undo at the end needs.
  canvas.toolDraft(source, "nine-grid").beats[4] = "茶洒了";
  await write();
  // Spreading the string gives ten shots of one character each, one more than fits.
  const shots = [..."一二三四五六七八九十"];
  answers[1]({ ok: true, data: { shots } });
  await vi.waitFor(() => expect(toasts).toContain("已按画面拆成九格"));
  canvas.openImageTool("nine-grid", canvas.nodeById(source.id));
  expect(panel.textContent).toContain("9 / 9 已写");
  // Brings back the version with the single beat, so the count falls from 9 to 1.
  press("[data-nine-earlier]");
  expect(panel.textContent).toContain("1 / 9 已写");
});

test("an empty panorama is filled from the picture that feeds it", async () => {
  const { canvas, source, press, toasts } = await start({ image: () => picture("round.png") });
  const { id } = canvas.addNode("panorama", { x: 600, y: 0 })!;
  canvas.runPanoramaAction(canvas.nodeById(id), "generate");
  // The action itself only opens the tool on the source picture; the order starts with the send
  // below.
  expect(canvas.state.imageTool).toEqual({ id: "panorama-reference", nodeId: source.id });
  press("[data-tool-send]");
  // The same node is filled where it stands. Two visible nodes afterwards prove that no further
  // one was made.
  await vi.waitFor(() => expect(canvas.nodeById(id)).toMatchObject({ status: "ready", x: 600 }));
  expect(canvas.nodeById(id)!.src).toBe("kelvo-media://media/round.png");
  expect(canvas.visibleNodes()).toHaveLength(2);

  // With all nodes gone the new panorama has no picture to draw on, so advice appears instead of a
  // panel.
  canvas.state.nodes = [];
  canvas.runPanoramaAction(canvas.addNode("panorama"), "generate");
  expect(toasts).toContain("先把一张图片连到全景节点，或直接在图片节点上点「全景图」");
});

test("a panorama that was meant for an empty one is not, once the panel has been closed", async () => {
  const { canvas, source, press } = await start({ image: () => picture("round.png") });
  const { id } = canvas.addNode("panorama", { x: 600, y: 0 })!;
  canvas.runPanoramaAction(canvas.nodeById(id), "generate");
  // Closing must forget the empty panorama as the target, even though the same tool is then opened
  // on the same picture.
  canvas.closeImageToolPanel();
  canvas.openImageTool("panorama-reference", canvas.nodeById(source.id));
  press("[data-tool-send]");
  // The result has to be somewhere first, or the check below would pass before anything had
  // arrived.
  await vi.waitFor(() =>
    expect(canvas.state.nodes.filter(({ src }) => src?.includes("round"))).not.toEqual([]),
  );
  expect(canvas.nodeById(id)?.src).toBeUndefined();
});

test("a panorama that turns by itself gives no reason to save the project again and again", async () => {
  const { canvas } = await start();
  const node = canvas.addNode("panorama", { src: SRC })!;
  // Sets direction and rotation on the same node each time, so two fingerprints differ by nothing
  // but the values given.
  const saved = (yaw: number, panoramaAutoRotate: boolean) => {
    Object.assign(node, { panoramaCamera: { yaw, pitch: 0, fov: 90 }, panoramaAutoRotate });
    return inner(canvas).projectFingerprint();
  };
  // While it rotates, a yaw of 1 or 2 must count as the same project; standing still, the yaw is a
  // change worth saving.
  expect(saved(1, true)).toBe(saved(2, true));
  expect(saved(1, false)).not.toBe(saved(2, false));
});
