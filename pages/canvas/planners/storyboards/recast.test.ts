// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { castAnswer, media, startPlanning } from "../planner.fixture";

/** Recognised as 0–8 and 8–24; planned as three shots. */
async function startSplit() {
  const planning = await startPlanning(24);
  const { canvas, source } = planning;
  await planning.useTool("split");
  await planning.agree("拆成 3 镜素材");
  await planning.told("已拆成");
  // Every role card gets a picture named after its role, so that a reference in an order shows
  // whose face was sent.
  for (const card of canvas.state.nodes.filter((node) => node.splitSlot?.kind === "role")) {
    canvas.addSubjectMembers(card, [{ src: media(`${card.splitSlot?.name}.png`) }]);
  }
  // The bar offers the recast button only after a card has a face, so it has to be drawn again
  // before a test can press it.
  canvas.renderAll();
  // The group and its shots are looked up at every call, so a test sees them as they are after the
  // latest step.
  return { ...planning, shots: () => canvas.splitShots(canvas.splitGroupOf(source.id)!) };
}

test("faces follow the plan's own shots, and nothing else runs while they are painted", async () => {
  const { answers, sent, toasts, press, agree, told, useTool, modalRoot } = await startSplit();
  const draw = answers.image;
  // The tool is used from inside a picture order, which is the one moment at which the group is
  // surely still being painted.
  answers.image = (request) => {
    useTool("recap");
    return draw(request);
  };
  await press("[data-split-recap]");
  await agree("开始重绘");
  await expect.poll(() => toasts).toContain("这条视频还有任务在跑，等它结束再点");
  await told("已出 3 张");
  // Reference 0 is the frame and reference 1 the face. The second recognised stretch covers two
  // planned shots, so 乙 is sent twice and 甲 once.
  expect(sent.image.map(({ refImages }) => refImages[1])).toEqual(["甲.png", "乙.png", "乙.png"].map(media));
  // The tool that was refused must not have left a dialog open.
  expect(modalRoot.hidden).toBe(true);
});

test("a shot is due for each new face in it, and what was filmed with an earlier frame can be filmed again", async () => {
  const { canvas, source, answers, sent, press, agree, told, useTool, modalRoot } = await startPlanning(16);
  const { cast, ...seen } = castAnswer(2);
  // Both roles are seen in both shots, so one changed card makes both shots due.
  const roles = ["甲", "乙"].map((name) => ({ name, frames: [1, 2] }));
  const size = { durationSec: 16, width: 720, height: 1280 };
  const frames = [3, 11].map((time) => ({ time, mediaUrl: media(`${time}.jpg`) }));
  answers.splitAll = () => ({
    ok: true,
    data: { ...size, ...seen, cast: { ...cast, roles }, cuts: [8], frames },
  });
  await useTool("split");
  await agree("拆成 2 镜素材");
  await told("已拆成");
  const card = (name: string) => canvas.state.nodes.find(({ splitSlot }) => splitSlot?.name === name)!;
  const put = (name: string, src: string) => {
    // Only a card's first picture counts as its face, so the old one is taken out before the new
    // one goes in.
    card(name).members = [];
    canvas.addSubjectMembers(card(name), [{ src: media(src) }]);
    canvas.renderAll();
  };
  const repaint = async () => {
    await press("[data-split-recap]");
    await agree("开始重绘");
    await told("已出 2 张");
    // Both shots show the same two roles, so the last order can speak for the pair.
    return sent.image.at(-1)!;
  };
  put("乙", "乙.png");
  const first = await repaint();
  // 甲 has no picture yet. The order carries one new face, but the prompt still calls 乙 by name,
  // because two people are in the shot.
  expect([first.refImages.slice(1), first.prompt]).toEqual([
    [media("乙.png")],
    expect.stringMatching(/Reference 2 in the place and pose of "乙".*a frame without people stays/),
  ]);
  put("甲", "甲.png");
  const second = await repaint();
  // A second face changes the list that was recorded with the frames, so both shots are painted
  // again, as drawn-3 and drawn-4.
  expect(second.refImages.slice(1)).toEqual([media("甲.png"), media("乙.png")]);

  const shots = () => canvas.splitShots(canvas.splitGroupOf(source.id)!);
  answers.video = () => ({ taskId: `t${sent.video.length}` });
  // The faked clock still moves on by itself, so polling goes on working while the test can also
  // jump ahead.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  // Gives the shot numbers from the dialog's warning, or undefined when the dialog shows none.
  const earlier = () => /镜头 (\S+) 的重绘帧还是换图之前的人物/.exec(modalRoot.textContent ?? "")?.[1];
  put("乙", "乙2.png");
  await press("[data-split-run]");
  expect(earlier()).toBe("1、2");
  // With the old picture back, the faces equal those the frames were painted with, and the warning
  // must be gone without a new painting.
  put("乙", "乙.png");
  const film = async () => {
    await press("[data-split-run]");
    expect(earlier()).toBeUndefined();
    await agree("开始生成");
    await vi.advanceTimersByTimeAsync(4000);
    await told("已提交 2 个镜头");
    // The orders pile up in `sent`, and the last two are those of this round.
    return sent.video.slice(-2).map(({ refImages }) => refImages);
  };
  const hint = () => document.querySelector(".wizard-bar p")!.textContent;
  const hints = [hint()];
  expect(await film()).toEqual([[media("drawn-3.png")], [media("drawn-4.png")]]);
  hints.push(hint());
  // The films were made from the frames that the shots still have, so a second press finds nothing
  // to submit.
  await press("[data-split-run]");
  await told("都已经出片了");

  put("甲", "另一个.png");
  await repaint();
  // A new painting leaves the old films in place: the shots stay ready although they are due for
  // filming again.
  expect(shots().map(({ status }) => status)).toEqual(["ready", "ready"]);
  // The third round put its pictures into the two nodes that were there, instead of adding two
  // more.
  expect(canvas.state.nodes.filter(({ splitRepaint }) => splitRepaint)).toHaveLength(2);
  hints.push(hint());
  // The hint goes from due to filmed and back to due, since a newer frame makes a finished film
  // outdated.
  const [due, filmed] = [/没问题就点出片/, /镜头都出片了/].map((text) => expect.stringMatching(text));
  expect(hints).toEqual([due, filmed, due]);
  expect(await film()).toEqual([[media("drawn-5.png")], [media("drawn-6.png")]]);
  vi.useRealTimers();
});

test("no picture is bought for a canvas that could not keep it", async () => {
  const { sent, press, agree, told } = await startSplit();
  const error = { code: "WRITE_FAILED", message: "保存失败：ENOSPC" } as const;
  // The canvas is saved before pictures are ordered, so a failing save has to stop the run with no
  // order sent.
  window.kelvoDesktop!.projects.save = async () => ({ ok: false, error });
  await press("[data-split-recap]");
  await agree("开始重绘");
  await told("没有提交：画布没能保存");
  expect(sent.image).toEqual([]);
});

test("undoing what the user did between two pictures takes none of them away", async () => {
  const { canvas, answers, shots, press, agree, told } = await startSplit();
  const draw = answers.image;
  // Adds a node of the user's own after the first picture has landed and before the others have,
  // so its undo step lies in the middle of the painting.
  answers.image = (request) => {
    // The first picture is there, two are still to come.
    if (shots()[0].split.repaintedSrc && canvas.nodeById("mine") === undefined)
      canvas.addNode("label", { id: "mine" });
    return draw(request);
  };
  await press("[data-split-recap]");
  await agree("开始重绘");
  await told("已出 3 张");
  // Read through the nodes and not from `repaintedSrc`, so a frame whose node is gone shows as
  // undefined.
  const pictures = () => shots().map(({ split }) => canvas.nodeById(split.repaintNodeId)?.src);
  const painted = [1, 2, 3].map((count) => media(`drawn-${count}.png`));
  expect([pictures(), canvas.nodeById("mine")?.type]).toEqual([painted, "label"]);
  // This takes back the user's label alone; the pictures that arrived after it must survive.
  canvas.undo();
  expect([pictures(), canvas.nodeById("mine")]).toEqual([painted, undefined]);
  // The painting itself is one step.
  canvas.undo();
  expect(pictures()).toEqual([undefined, undefined, undefined]);
});

test("a deleted frame can be painted again, and a copy's shots are fed by the copy's own nodes", async () => {
  const { canvas, source, sent, shots, press, agree, told } = await startSplit();
  const group = canvas.splitGroupOf(source.id)!;
  const below = canvas.addNode("image", { x: group.x, y: group.y + group.height + 50 })!;
  await press("[data-split-recap]");
  await agree("开始重绘");
  await told("已出 3 张");
  // Measured against the group as it is after the painting: what lies below keeps its distance of
  // 50 from the new lower edge.
  expect(below.y).toBe(group.y + group.height + 50);
  // Only shot 2 loses its frame, so the next round paints one picture, drawn-4, and the shots then
  // have 1, 4 and 3.
  canvas.state.selected = new Set([shots()[1].split.repaintNodeId!]);
  canvas.deleteSelected();
  await press("[data-split-recap]");
  await agree("开始重绘");
  await told("已出 1 张");

  canvas.state.selected = new Set([canvas.splitGroupOf(source.id)!.id]);
  // Changed before the copy is made, so the copy's prompt can be checked for the new line.
  canvas.nodeById(shots()[0].split.textNodeId)!.text = "你好呀";
  canvas.duplicateSelected();
  // The copy comes after its original in the list of nodes, hence the search from the end.
  const copy = canvas.state.nodes.findLast((node) => node.type === "group")!;
  await press(`[data-split-run="${copy.id}"]`);
  await agree("开始生成");
  await expect.poll(() => sent.video).toHaveLength(3);
  expect(sent.video.map(({ refImages }) => refImages)).toEqual(
    [1, 4, 3].map((count) => [media(`drawn-${count}.png`)]),
  );
  expect(sent.video[0].prompt).toContain("你好呀");
  // Filming the copy must not touch the shots from which it was copied.
  expect(shots().map(({ status }) => status)).toEqual(["empty", "empty", "empty"]);
});

test("the storyboard that an agent lays is recast by the same two buttons", async () => {
  const { canvas, source, sent, press, agree, told } = await startPlanning(16);
  const frames = [0, 8].map((start) => ({ start, end: start + 8, mediaUrl: media(`${start}.png`) }));
  // The plan gives the role by name and says nothing of the shots in which it is seen, yet both
  // shots must get its face.
  const plan = { source_id: source.id, frames, cast: { roles: ["甲"] }, durationSec: 16 };
  await canvas.operations.get("canvas_apply_split_plan")!.run(plan, {} as never);
  const [card] = canvas.state.nodes.filter((node) => node.splitSlot?.kind === "role");
  canvas.addSubjectMembers(card, [{ src: media("face.png") }]);
  canvas.renderAll();
  await press("[data-split-recap]");
  await agree("开始重绘");
  await told("已出 2 张");
  await press("[data-split-run]");
  await agree("开始生成");
  await expect.poll(() => sent.video).toHaveLength(2);
  expect(sent.video.map(({ refImages }) => refImages)).toEqual(
    [1, 2].map((count) => [media(`drawn-${count}.png`)]),
  );
  // The repainted frame is the shot's only picture, so the prompt has to count it as picture 1.
  expect(sent.video[0].prompt).toContain("参考 @图1");
});
