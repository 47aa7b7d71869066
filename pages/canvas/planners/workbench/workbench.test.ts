// @vitest-environment happy-dom
import { describe, expect, test } from "vitest";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { showResult } from "../../generation/landing";
import { castAnswer, media, refused, startPlanning } from "../planner.fixture";
import { workbenchApi } from ".";
import { syncPlevikGroupDrafts } from "./compile";
import { outdatedPromptOf } from "./optimise";

async function lay(planning: Awaited<ReturnType<typeof startPlanning>>, said = "已铺好") {
  const { canvas } = planning;
  await planning.useTool("ref-recreate");
  await planning.agree("铺到画布");
  await planning.told(said);
  const bench = (id?: string) => workbenchApi(canvas).state(id)!;
  const fill = (at: number, name: string) => canvas.setPlevikSlotImage(bench().slots[at], media(name), name);
  return { ...planning, bench, fill };
}
const startWorkbench = async () => lay(await startPlanning());

describe("laying", () => {
  test("a film of 15 segments is recognised from 12, laid whole in one undo step, and its variant lies clear of it", async () => {
    const { canvas, bench, sent, press, agree, told } = await lay(await startPlanning(120));
    const { group, shots } = bench();
    expect(sent.describe[0].frames).toHaveLength(12);
    expect(shots.map(({ references }) => references[0].src)).toEqual(
      shots.map((_, at) => media(`${at * 8 + 0.45}.jpg`)),
    );
    expect(shots.at(-1)!.plevikShot.beat).toBe("职责12");
    expect(document.querySelector(".plevik-card b")).toBeNull();

    await press("[data-plevik-variant]");
    await agree("铺到画布");
    await told("已铺好");
    const variant = canvas.state.nodes.findLast((node) => node.plevik)!;
    expect(variant.y).toBeGreaterThan(group.y + group.height);
    expect([variant.label, sent.describe.length, sent.transcribe.length]).toEqual([
      "视频复刻 · 原片 #2",
      1,
      1,
    ]);
    // A page that is loaded anew gets both from the main process.
    const names = [sent.describe, sent.transcribe].map(([{ once }]) => once);
    expect(names).toEqual([
      `cast ${canvas.nodeById(variant.plevik!.sourceId)!.src}`,
      expect.stringContaining("speech"),
    ]);
    canvas.undo();
    canvas.undo();
    expect(canvas.state.nodes).toHaveLength(1);
  });

  test("a sentence that runs over a cut is said on both sides of it, though the model writes it whole", async () => {
    const planning = await startPlanning();
    const { canvas, answers } = planning;
    const text = "后来换了这台洗地机推一遍就干净了";
    const words = [...text].map((word, at) => ({ word, start: 6 + at / 4, end: 6.25 + at / 4 }));
    answers.shots = () => ({ ok: true, data: { cuts: [8.25] } });
    answers.transcribe = () => ({ ok: true, data: { text, words, segments: [] } });
    answers.describe = () => {
      const { cast, ...answer } = castAnswer(2);
      const shotDialogues = ["", "上班族：后来换了这台洗地机，推一遍就干净了。"];
      return {
        ok: true,
        data: { ...answer, cast: { ...cast, analysis: { ...cast.analysis, shotDialogues } } },
      };
    };
    const { bench } = await lay(planning);
    expect(bench().shots.map(canvas.plevikDialogueOf)).toEqual([
      "上班族：后来换了这台洗地机，",
      "上班族：推一遍就干净了。",
    ]);
    // Who has no slot has a name all the same.
    expect(bench().shots[1].prompt).toMatch(/上班族 speaks .*"推一遍就干净了。"/);
  });

  test("whoever speaks in a wired script is its speaker, though the film's people are called otherwise", async () => {
    const planning = await startPlanning();
    const { canvas, source, answers } = planning;
    const text = "镜头1：客人（笑）：“真轻。”\n镜头2：主播：“是吧！”她转身：“现在就买。”";
    canvas.connectNodes(canvas.addNode("text", { text })!.id, source.id);
    const script = { speakers: ["主播", "顾客"], shots: ["顾客：真轻。", "主播：是吧！\n现在就买。"] };
    answers.planChat = () => ({ content: JSON.stringify(script) });
    const { bench } = await lay(planning);
    expect(bench().shots[0].prompt).toMatch(/顾客 speaks [^"]*"真轻。"/);
  });

  test.each([
    ["小雅.png", "role"],
    ["女主播 · 产品介绍.png", "role"],
    ["商品图.png", "product"],
    ["模特场景图.png", "role"],
    ["场景图.png", "scene"],
  ])("%s on the film lies on the first card of its kind, a %s", async (title, kind) => {
    const planning = await startPlanning();
    const { canvas, source } = planning;
    const picture = canvas.addNode("image", { title, src: media("new.png"), status: "ready" })!;
    canvas.connectNodes(picture.id, source.id);
    const { bench } = await lay(planning);
    const filled = bench().slots.filter(({ members = [] }) => members.length > 0);
    expect(filled).toEqual([bench().slots.find(({ plevikSlot }) => plevikSlot.kind === kind)]);
  });

  test("what fails becomes a note and is asked again; a plan never covers another dialog", async () => {
    const planning = await startPlanning();
    const { canvas, answers, sent, modalRoot } = planning;
    answers.transcribe = answers.describe = () => refused("请先登录");
    answers.slice = () => refused("磁盘已满");
    canvas.ui.openModal("别的事");
    await planning.useTool("ref-recreate");
    await planning.told("已经准备好");
    expect(modalRoot.textContent).toBe("别的事");
    canvas.ui.closeModal();

    const { bench, press, told } = await lay(planning, "动作参考没切出来");
    expect([sent.transcribe.length, sent.describe.length]).toEqual([2, 2]);
    expect(bench().slots.map(({ plevikSlot }) => plevikSlot.preview)).toEqual(
      Array(3).fill(media("0.45.jpg")),
    );
    await press("[data-plevik-motion-mode]");
    await told("磁盘已满");
    expect(bench().group.plevik.route).toBe("replace");
  });

  test("a copy works on its own nodes, and a segment that is copied alone is a plain film", async () => {
    const { canvas, bench, press, told } = await startWorkbench();
    canvas.state.selected = new Set([bench().group.id]);
    canvas.duplicateSelected();
    const copy = canvas.state.nodes.findLast((node) => node.plevik)!;
    await press(`[data-plevik-synthesize="${copy.id}"]`);
    await told("已合成 2 段");
    expect([bench().keyframes.length, bench(copy.id).keyframes.length, bench(copy.id).master]).toEqual([
      0,
      2,
      null,
    ]);
    expect(canvas.nodeById(bench(copy.id).shots[0].plevikShot.dialogueNodeId)?.parentId).toBe(copy.id);
    expect(bench(copy.id).slots.map(({ title }) => title)).toEqual(bench().slots.map(({ title }) => title));

    canvas.state.selected = new Set([bench().shots[0].id]);
    canvas.duplicateSelected();
    expect(bench().shots).toHaveLength(2);
  });

  test("no field of a copy names an original that was copied along", async () => {
    const { canvas, bench, fill } = await startWorkbench();
    fill(0, "她.png");
    take(canvas, bench().shots[0]);
    const { id } = bench().slots[0];
    const drawn = { prompt: "", src: media("look.png") };
    canvas.addNode("table", { filmed: { film: "短剧", looks: { [id]: drawn } } });
    canvas.addNode("video", { prompt: `@<ref:${id}> 挥手`, videoRefOrder: [`image:${id}`] });
    const originals = canvas.state.nodes.map((node) => node.id);
    expect(bench().shots[0].madeFrom).toContain(`plv-slot-${id}`);
    canvas.state.selected = new Set(originals);
    canvas.duplicateSelected();
    const made = canvas.state.nodes.slice(originals.length).map(({ copyOf, ...fields }) => fields);
    const copies = JSON.stringify(made);
    expect(copies).toContain(bench().shots[0].src);
    const fields = copies.replaceAll(bench().shots[0].src!, "");
    expect(originals.filter((original) => fields.includes(original))).toEqual([]);
  });
});

test("keyframes: a run draws only what is missing or stale, and fetches what is paid for", async () => {
  const { answers, sent, bench, fill, press, told } = await startWorkbench();
  const draw = answers.image;
  answers.image = (request) => {
    // The user goes on working; the second picture cannot be downloaded.
    if (sent.image.length === 4) fill(0, "late.png");
    if (sent.image.length === 2)
      throw { code: "IMAGE_RESULT_SAVE_FAILED", recoveryId: request.ticket, noRetrySameRequest: true };
    return draw(request);
  };
  await press("[data-plevik-edit-frames]");
  document.querySelector<HTMLInputElement>(".plevik-segments input")!.checked = false;
  await press(".modal-actions .primary");
  await press("[data-plevik-density]");
  await press("[data-plevik-synthesize]");
  await told("已合成 2 段");
  expect(bench().keyframes[0].plevikKeyframe.extras).toEqual(["", media("drawn-2.png")]);
  expect(
    [...document.querySelectorAll(".node-badges .warning")].map(
      (badge) => badge.closest("[data-node-id]")?.textContent,
    ),
  ).toEqual([expect.stringContaining("段 2 合成关键帧")]);

  await press("[data-plevik-synthesize]");
  await told("已合成 2 段");
  expect(sent.recoverImage).toEqual([sent.image[1].ticket]);
  expect(sent.image.slice(6).map(({ refImages }) => refImages)).toEqual(
    ["8.45.jpg", "12.4.jpg", "14.8.jpg"].map((frame) => [media(frame), media("late.png")]),
  );
  const sources = bench().shots[0].references.map(({ src }) => src);
  expect(sources).toEqual(["drawn-1.png", "fetched.png", "drawn-2.png", "0.mp4"].map(media));
});

test("what stands below a workbench makes way when the keyframes come, and keeps its order", async () => {
  const { canvas, bench, press, told } = await startWorkbench();
  const { x, y, height } = bench().group;
  const size = { width: 300, height: 200 };
  const photos = [100, 320].map(
    (gap) => canvas.addNode("image", { x: x + 500, y: y + height + gap, ...size })!,
  );
  const elsewhere = canvas.addNode("image", { x: x - 900, y: y + height + 100, ...size })!;
  const before = elsewhere.y;
  await press("[data-plevik-synthesize]");
  await told("已合成 2 段");
  const now = bench().group;
  expect(now.height).toBeGreaterThan(height + 100);
  expect(photos.map((photo) => photo.y - now.y - now.height)).toEqual([100, 320]);
  expect(elsewhere.y).toBe(before);
});

test("the first segment has the voices that were cut from it when it is made anew, and is not outdated by them", async () => {
  const { canvas, bench } = await startWorkbench();
  const hashes = () => {
    syncPlevikGroupDrafts(canvas, bench().group);
    return bench().shots.map(({ plevikShot }) => plevikShot.currentHash);
  };
  bench().group.plevik.audioStrategy = "ai-voice";
  const before = hashes();
  const { plevikShot } = bench().shots[0];
  plevikShot.optimizedFor = plevikShot.currentHash;
  const voice = canvas.addNode("audio", { src: media("voice.wav"), title: "音色样本 · 甲" })!;
  bench().group.plevik.voiceNodeIds = [voice.id];
  expect(hashes().map((hash, at) => hash === before[at])).toEqual([true, false]);
  const heard = bench().shots.map(
    ({ references }) => references.filter(({ kind }) => kind === "audio").length,
  );
  expect(heard).toEqual([1, 1]);
  expect(bench().shots.map(({ prompt = "" }) => prompt.split("@音1,").length)).toEqual([2, 2]);

  // Without it the next one is the first.
  canvas.state.selected = new Set([bench().shots[0].id]);
  canvas.deleteSelected();
  const [voiced] = hashes();
  bench().group.plevik.voiceNodeIds = [];
  expect(hashes()).toEqual([voiced]);
});

test("an exchanged place is told of as what stands there now, which outdates no film", async () => {
  const { bench, canvas, fill } = await startWorkbench();
  const at = bench().slots.findIndex(({ plevikSlot }) => plevikSlot.kind === "scene");
  const [{ plevikShot }] = bench().shots;
  plevikShot.visual = "女主播在客厅举起精华";
  fill(at, "咖啡店.png");
  const before = plevikShot.currentHash;
  expect(bench().shots[0].prompt).toContain("在客厅举起");
  bench().slots[at].plevikSlot.name = "客厅";
  syncPlevikGroupDrafts(canvas, bench().group);
  expect(bench().shots[0].prompt).toMatch(/Scene staging: 女主播在<Subject \d>举起精华/);
  expect(plevikShot.currentHash).toBe(before);
});

test("a segment with a length of its own is planned for that", async () => {
  const { canvas, bench, press, told } = await startWorkbench();
  await press("[data-plevik-density]");
  await press("[data-plevik-synthesize]");
  await told("已合成 2 段");
  const [segment] = bench().shots;
  segment.videoSeconds = 4;
  segment.plevikShot.lockedSeconds = false;
  canvas.hooks.changed.run(canvas.state);
  expect(canvas.nodeElement(segment.plevikShot.dialogueNodeId!)!.textContent).toContain("4s ·");
  expect(segment.prompt!.match(/At 00:[\d.]+/g)).toEqual(["At 00:01.333", "At 00:02.667"]);
});

function take(canvas: Canvas, shot: CanvasNode) {
  canvas.hooks.taskTaken.run(shot);
  showResult(canvas, shot, { src: media(`take-${shot.id}.mp4`), mediaKind: "video" });
  canvas.hooks.changed.run(canvas.state);
  canvas.renderAll();
}
const voicesOf = ({ references = [] }: CanvasNode) =>
  references.flatMap(({ kind, src }) => (kind === "audio" ? src : [])).join();

test("a narrator keeps their voice when somebody else is seen", async () => {
  const { canvas, bench, fill, press, told } = await startWorkbench();
  bench().group.plevik.audioStrategy = "ai-voice";
  for (const { plevikShot } of bench().shots)
    canvas.nodeById(plevikShot.dialogueNodeId)!.text = "旁白：三年后，她回来了。";
  take(canvas, bench().shots[0]);
  await press("[data-plevik-voice-rest]");
  await told("已锁定");
  const before = bench().shots.map(voicesOf);
  fill(0, "她.png");
  expect(bench().shots.map(voicesOf)).toEqual(before);
  expect(bench().shots[1].prompt).toMatch(/旁白 speaks .* using vocal timbre from <Audio 1>/);
});

test("whoever takes a person's place speaks in a voice of their own, which the first segment gives", async () => {
  const { canvas, bench, fill, press, told } = await startWorkbench();
  bench().group.plevik.audioStrategy = "ai-voice";
  const make = (at: number) => take(canvas, bench().shots[at]);
  const voices = () => bench().shots.map(voicesOf);
  fill(0, "她.png");
  make(0);
  await press("[data-plevik-voice-rest]");
  await told("已锁定");
  const [hers, other] = [0, 1].map((at) => media(`voice-1-${at}.wav`));
  expect(voices()).toEqual([`${hers},${other}`, `${hers},${other}`]);
  canvas.ui.closeModal();
  make(1);

  fill(0, "他.png");
  expect(voices()).toEqual([other, other]);
  canvas.renderAll();
  expect(document.querySelector("[data-plevik-voice-rest]")).toBeNull();
  make(0);
  await press("[data-plevik-voice-rest]");
  await told("已锁定");
  expect(voices()[1]).toBe([0, 1].map((at) => media(`voice-2-${at}.wav`)).join());
  expect(document.querySelector(".plevik-review")!.textContent).toContain("第 2 段");
});

test("the voices of the first segment go to the others, also when its people have got a better photo since", async () => {
  const { canvas, bench, fill, press, told } = await startWorkbench();
  bench().group.plevik.audioStrategy = "ai-voice";
  fill(0, "她.png");
  take(canvas, bench().shots[0]);
  fill(0, "她·更清楚.png");
  await press("[data-plevik-voice-rest]");
  await told("已锁定");
  expect(voicesOf(bench().shots[1])).toBe([0, 1].map((at) => media(`voice-1-${at}.wav`)).join());
  canvas.ui.closeModal();
  take(canvas, bench().shots[1]);
  take(canvas, bench().shots[0]);
  expect(document.querySelector("[data-plevik-voice-rest]")).toBeNull();
});

test("whoever is called as on their photo speaks in their own voice in each segment", async () => {
  const { canvas, bench, fill, press, told } = await startWorkbench();
  bench().group.plevik.audioStrategy = "ai-voice";
  fill(0, "小美.png");
  fill(1, "阿强.png · 高清");
  const lines = ["小美：车修好了吗？\n阿强：小美，明天来取。", "阿强：骑走吧。"];
  for (const [at, { plevikShot }] of bench().shots.entries())
    canvas.nodeById(plevikShot.dialogueNodeId)!.text = lines[at];
  take(canvas, bench().shots[0]);
  await press("[data-plevik-voice-rest]");
  await told("已锁定");
  const [, second] = bench().shots;
  expect(second.prompt).toMatch(/<Subject 3> \(乙\) speaks in [^"]* from <Audio 2> with [^"]*"骑走吧。"/);
});

test.each([
  ["甲：这辆车是我爷爷留下来的。上周推到巷口修车铺。", ["甲"]],
  ["甲：这车还能修吗？乙：放心，两天就能骑。", ["甲", "乙"]],
  ["旁白：这辆车在阳台上锈了十年。", ["旁白"]],
  ["这辆车是我爷爷留下来的。", ["甲", "乙"]],
])("of %j %j get a voice", async (line, names) => {
  const { canvas, bench, sent, press, told } = await startWorkbench();
  bench().group.plevik.audioStrategy = "ai-voice";
  const [first, second] = bench().shots.map(({ plevikShot }) => canvas.nodeById(plevikShot.dialogueNodeId)!);
  [first.text, second.text] = [line, "乙：好了，骑走吧。"];
  take(canvas, bench().shots[0]);
  await press("[data-plevik-voice-rest]");
  await told("已锁定");
  const titles = names.map(
    (name) => bench().slots.find(({ plevikSlot }) => plevikSlot.name === name)?.title ?? name,
  );
  expect(sent.extractVoices[0].roles.map((role: any) => role.name ?? role)).toEqual(titles);
});

test("a new recognition leaves each photo with its person; one that fails changes nothing", async () => {
  const { answers, bench, fill, press, told } = await startWorkbench();
  const faces = () =>
    bench().slots.flatMap(({ title, members, subjectRole }) =>
      subjectRole === "角色" ? `${title} ${members?.[0]?.name}` : [],
    );
  fill(1, "他.png");
  for (const [names, model, expected] of [
    [["乙", "丙"], "eyes", ["主角 A · 乙 他", "重要角色 B · 丙 undefined"]],
    [["角色 A"], undefined, ["主角 A · 乙 他", "重要角色 B · 丙 undefined"]],
    [["丁"], "eyes", ["主角 A · 丁 他"]],
  ] as const) {
    answers.describe = () => ({ ok: true, data: { ...castAnswer(2, [...names]), model } });
    await press("[data-plevik-rescan]");
    await told("已识别");
    expect(faces()).toEqual(expected);
  }
});

test.each([
  [[1], ["", "新1"], "重写 1 段"],
  [[2, 1], ["新1", "新2"], "重写 2 段"],
  [[7], ["", ""], "没有返回可解析"],
])("a rewrite of the entries %j gives the lines %j", async (indexes, lines, said) => {
  const { answers, bench, press, told, sent } = await startWorkbench();
  bench().group.plevik.direction = "换口吻";
  answers.planChat = () => ({
    content: JSON.stringify({ shots: indexes.map((index) => ({ index, text: `新${index}` })) }),
  });
  await press("[data-plevik-rewrite]");
  await told(said);
  expect(sent.planChat).toHaveLength(1);
  expect(bench().shots.map(({ prompt }) => prompt?.match(/"(新\d)"/)?.[1] ?? "")).toEqual(lines);
});

test("the empty place of its film goes with a deleted workbench; a film stays", async () => {
  const { canvas, bench } = await startWorkbench();
  const remove = () => {
    canvas.state.selected = new Set([bench().group.id]);
    canvas.deleteSelected();
    return canvas.state.nodes.map(({ title }) => title);
  };
  expect(remove()).toEqual(["原片"]);
  canvas.undo();
  setFields(bench().master!, { src: media("film.mp4"), status: "ready" });
  expect(remove()).toEqual(["原片", "成片 · 0:16.0"]);
});

describe("the review", () => {
  test("what was typed in the card outlives a change of the inputs and goes to the optimiser", async () => {
    const { canvas, bench, fill, sent, agree, modalRoot } = await startWorkbench();
    const [segment] = bench().shots;
    // The view of this page has no size: only what lies over its corner is in it.
    canvas.openGenerationFor(Object.assign(segment, { x: -100, y: -100 }));
    const editor = document.getElementById("generationPrompt")!;
    editor.textContent = "她先挥手";
    editor.dispatchEvent(new Event("input", { bubbles: true }));
    fill(0, "她.png");
    await canvas.submitGeneration(segment);
    await agree("优化待处理的 1 段");
    await expect.poll(() => modalRoot.textContent).toContain("预计使用 8 秒");
    await agree("确认生成");
    await expect.poll(() => sent.video).toHaveLength(1);
    expect(sent.optimize[0].prompt).toContain("手工补充：她先挥手");
    expect(sent.video[0]).toMatchObject({
      ratio: "9:16",
      seconds: 8,
      refImages: [media("0.45.jpg"), media("她.png")],
    });
    expect(sent.video[0].prompt).toContain("from @图2");
    // What has changed since is no agent's to send.
    const [made] = bench().shots;
    setFields(made, { status: "ready", src: media("new.mp4") });
    expect(outdatedPromptOf(canvas, made)).toBe("");
    fill(0, "他.png");
    for (const src of [media("new.mp4"), ""]) {
      setFields(made, { src });
      canvas.renderAll();
      // What it tells the user to press is there.
      const [, button] = /点「(.*?)」/.exec(outdatedPromptOf(canvas, made))!;
      expect(canvas.nodeElement(made.id)!.textContent).toContain(button);
    }
  });

  test("a finished segment whose keyframe is drawn anew is made again on its own card", async () => {
    const { canvas, bench, fill, press, agree, told } = await startWorkbench();
    for (const shot of bench().shots) Object.assign(shot, { status: "ready", src: media("take.mp4") });
    canvas.renderAll();
    fill(0, "她.png");
    await press("[data-plevik-run-one]");
    await agree("先合成第 1 段关键帧");
    await told("满意后在段上点「重跑本段」");
  });

  test("a segment without a keyframe asks first; an edited prompt can be compiled afresh, and that undone", async () => {
    const { canvas, bench, fill, sent, press, agree, told } = await startWorkbench();
    fill(0, "她.png");
    await press("[data-plevik-run-one]");
    await agree("先合成第 1 段关键帧");
    await told("已合成 1 段关键帧；可对比原帧细节，满意后点顶栏出片");
    expect([sent.image.length, sent.optimize]).toEqual([1, []]);

    await press("[data-plevik-prompt-modal]");
    document.querySelector<HTMLTextAreaElement>(".plevik-prompt")!.value = "我的写法";
    await agree("保存提示词");
    await press("[data-plevik-prompt-modal]");
    await press("[data-dialog-action='0']");
    expect(document.querySelector<HTMLTextAreaElement>(".plevik-prompt")!.value).toContain(
      "Synthesized opening",
    );
    canvas.undo();
    expect(bench().shots[0].prompt).toBe("我的写法");
  });

  test.each(["an agent", "hand"])(
    "what %s has written into a prompt goes into each later one, with the present line and pictures",
    async (by) => {
      const { canvas, bench, fill, sent, press, agree, modalRoot } = await startWorkbench();
      const [{ id, plevikShot }] = bench().shots;
      const say = (content: string) =>
        canvas.applyTool("canvas_update_node", { id: plevikShot.dialogueNodeId, content });
      const optimise = async (change = (text: string) => text) => {
        if (by === "an agent")
          canvas.applyTool("canvas_update_node", { id, prompt: change(canvas.nodeById(id)!.prompt!) });
        await press("[data-plevik-prompt-modal]");
        const box = document.querySelector<HTMLTextAreaElement>(".plevik-prompt")!;
        if (by === "hand") box.value = change(box.value);
        await press("[data-dialog-action='1']");
        await agree("优化待处理的 1 段");
        await expect.poll(() => modalRoot.textContent).toContain("确认生成 1 段");
        canvas.ui.closeModal();
      };
      say("旧台词");
      fill(1, "他.png");
      await optimise((text) => text.replace("[Shot 1] ", "[Shot 1] <Subject 2> 拿起瓶子。"));
      say("新台词");
      fill(0, "她.png");
      await optimise();
      expect(sent.optimize.map(({ prompt }) => /手工补充：.*/.exec(prompt)?.[0])).toEqual(
        Array(2).fill("手工补充：乙 拿起瓶子。"),
      );
      expect(sent.optimize[1].prompt).toMatch(/<Subject 3>: Character \(乙\)[\s\S]*新台词/);
      expect(sent.optimize[1].prompt).not.toContain("旧台词");
    },
  );

  test("what was written of a product, a place and the source's clip is told of those that are there now", async () => {
    const { fill, sent, press, agree, modalRoot } = await startWorkbench();
    const optimise = async (written = "") => {
      await press("[data-plevik-prompt-modal]");
      const box = document.querySelector<HTMLTextAreaElement>(".plevik-prompt")!;
      box.value = box.value.replace("[Shot 1] ", `[Shot 1] ${written}`);
      await press("[data-dialog-action='1']");
      await agree("优化待处理的 1 段");
      await expect.poll(() => modalRoot.textContent).toContain("确认生成 1 段");
    };
    fill(2, "红杯.png");
    fill(3, "露台.png");
    await optimise("<Subject 2> 在 <Subject 3> 冒着热气，动作照 <Subject 4>，墙上写着“红杯”。");
    fill(0, "她.png");
    fill(2, "No. 5.png");
    await optimise();
    fill(2, "银杯.png");
    fill(3, "天台.png");
    await optimise();
    expect(sent.optimize.map(({ prompt }) => /手工补充：.*/.exec(prompt)?.[0])).toEqual(
      ["红杯 在 露台", "No. 5 在 露台", "银杯 在 天台"].map(
        (words) => `手工补充：${words} 冒着热气，动作照 @视频1，墙上写着“红杯”。`,
      ),
    );
  });

  test("a line that was changed in a prompt goes onto its card when the next prompt is written, unless that has a newer one", async () => {
    const { canvas, bench, fill, sent, press, agree, modalRoot } = await startWorkbench();
    const card = () => canvas.nodeById(bench().shots[0].plevikShot.dialogueNodeId)!;
    card().text = "甲：你好。";
    const rewrite = async (before: string, now: string) => {
      await press("[data-plevik-prompt-modal]");
      const box = document.querySelector<HTMLTextAreaElement>(".plevik-prompt")!;
      box.value = box.value.replace(before, now);
      await press("[data-dialog-action='1']");
    };
    const optimise = async () => {
      await agree("优化待处理的 1 段");
      await expect.poll(() => modalRoot.textContent).toContain("确认生成 1 段");
    };
    await rewrite("你好。", "你好啊。");
    await optimise();
    expect([card().text, sent.optimize[0].prompt.match(/你好.*?"/g)]).toEqual([
      "甲：你好啊。",
      ['你好啊。"'],
    ]);
    await rewrite("你好啊。", "早上好。");
    expect([modalRoot.textContent.includes("确认生成"), card().text]).toEqual([true, "甲：你好啊。"]);
    fill(0, "她.png");
    await rewrite("", "");
    await optimise();
    expect([card().text, sent.optimize[1].prompt.includes("早上好。")]).toEqual(["甲：早上好。", true]);
    await rewrite("早上好。", "晚上好。");
    card().text = "甲：再见。";
    await rewrite("", "");
    await optimise();
    expect([card().text, sent.optimize[2].prompt.includes("晚上好。")]).toEqual(["甲：再见。", false]);
  });

  test("a line that is written into a silent segment's prompt goes along until its card has one", async () => {
    const { canvas, bench, fill, sent, agree, modalRoot } = await startWorkbench();
    const [segment] = bench().shots;
    segment.prompt = segment.prompt!.replace("Handheld camera", '甲 says: "里面请。" Handheld camera');
    const optimise = async () => {
      canvas.openPlevikReview!(bench().group, [segment]);
      await agree("优化待处理的 1 段");
      await expect.poll(() => modalRoot.textContent).toContain("确认生成 1 段");
    };
    await optimise();
    fill(0, "她.png");
    await optimise();
    canvas.nodeById(segment.plevikShot.dialogueNodeId)!.text = "甲：外面冷。";
    await optimise();
    expect(sent.optimize.map(({ prompt }) => prompt.match(/里面请|外面冷|以上文的台词为准/g).join())).toEqual(
      ["里面请", "里面请", "外面冷,里面请,以上文的台词为准"],
    );
  });

  test("what was corrected in a project of an older version stands as it is, and outdates nothing", async () => {
    const { canvas, bench, agree, press, modalRoot } = await startWorkbench();
    const [{ plevikShot }] = bench().shots;
    canvas.nodeById(plevikShot.dialogueNodeId)!.text = "你终于回来了。";
    await press("[data-plevik-review]");
    await agree("优化待处理的 2 段");
    await expect.poll(() => modalRoot.textContent).toContain("确认生成 2 段");
    take(canvas, bench().shots[0]);
    const [{ id, prompt = "" }] = bench().shots;
    Object.assign(plevikShot, { customPrompt: true, compiled: undefined, own: undefined });
    bench().shots[0].prompt = prompt.replace("你终于回来了", "你可算回来了");
    canvas.hooks.opening.run(canvas.state.nodes);
    canvas.renderAll();
    expect(canvas.nodeElement(id)!.textContent).not.toContain("建议重跑");
    canvas.openPlevikReview!(bench().group, bench().shots);
    expect(modalRoot.textContent).toContain("确认生成 2 段");
    expect(modalRoot.textContent).not.toContain("没有照原样说台词");
  });

  test("a film is outdated by other words in its prompt, until they are taken back; a line is changed on its card", async () => {
    const { canvas, bench } = await startWorkbench();
    const [{ id, plevikShot }] = bench().shots;
    const update = (fields: { id?: string; content?: string; prompt?: string }) =>
      canvas.applyTool("canvas_update_node", fields) as any;
    update({ id: plevikShot.dialogueNodeId, content: "你好吗？" });
    take(canvas, bench().shots[0]);
    const { prompt = "" } = bench().shots[0];
    const isOld = () => canvas.nodeElement(id)!.textContent!.includes("建议重跑");
    expect(update({ id, prompt: prompt.replace("你好吗", "吃了吗") }).error).toContain(
      plevikShot.dialogueNodeId,
    );
    expect(isOld()).toBe(false);
    update({ id, prompt: prompt.replace("Handheld camera", "她拿起瓶子。Handheld camera") });
    expect(isOld()).toBe(true);
    canvas.undo();
    expect(isOld()).toBe(false);
    update({ id, prompt: prompt.replace("Handheld camera", "她放下瓶子。Handheld camera") });
    canvas.applyTool("canvas_patch_node", { id, status: "generating", awaitingTask: true });
    canvas.applyTool("canvas_patch_node", { id, status: "queued", task_id: "t", seconds: 9 });
    canvas.applyTool("canvas_patch_node", { id, status: "ready", src: media("new.mp4") });
    expect([canvas.nodeById(id)!.src, isOld()]).toEqual([media("new.mp4"), false]);
  });

  test.each<[string, string]>([
    ["an answer without its fields", "完整字段"],
    ["inputs that change meanwhile", "在优化中已修改"],
    ["too many pictures", "第 2 段：本段需要 3 张参考图"],
    ["a draft that is longer than its model takes", "第 2 段：本段提示词草稿有"],
  ])("%s leaves the prompts as they were", async (fault, said) => {
    const { canvas, answers, sent, bench, fill, press, agree, modalRoot } = await startWorkbench();
    const answer = answers.optimize;
    answers.optimize = (request) => {
      if (fault.includes("inputs")) fill(1, "他.png");
      return fault.includes("fields") ? { prompt: "一段话" } : answer(request);
    };
    const [, second] = bench().shots;
    if (fault.includes("pictures")) second.modelId = "video-frames";
    if (fault.includes("longer")) canvas.nodeById(second.plevikShot.dialogueNodeId)!.text = "说".repeat(7000);
    fill(0, "她.png");
    fill(2, "瓶.png");
    await press("[data-plevik-review]");
    await agree("优化待处理的 2 段");
    await expect.poll(() => modalRoot.querySelector("[role='status']")?.textContent).toContain(said);
    expect(bench().shots.map((shot) => canvas.plevikReviewReady!(shot))).toEqual([false, false]);
    expect(sent.optimize).toHaveLength(said.startsWith("第 2 段") ? 0 : 1);
  });

  test.each([
    ["with other words", "你可算回来了。", true],
    ["as it was typed", "你终于回来了。", false],
  ])(
    "a typed line that the optimised prompt says %s is told of before it is paid: %s",
    async (_, said, isTold) => {
      const { canvas, bench, answers, press, agree, modalRoot } = await startWorkbench();
      const [{ plevikShot }] = bench().shots;
      canvas.nodeById(plevikShot.dialogueNodeId)!.text = "你终于回来了。";
      const answer = answers.optimize;
      answers.optimize = (request) => ({
        prompt: (answer(request) as any).prompt.replaceAll("你终于回来了。", said),
      });
      await press("[data-plevik-review]");
      await agree("优化待处理的 2 段");
      await expect.poll(() => modalRoot.textContent).toContain("确认生成 2 段");
      expect(modalRoot.textContent.includes("第 1 段的提示词没有照原样说台词")).toBe(isTold);
    },
  );

  test("a segment that the gateway refuses keeps its old film and says so", async () => {
    const { canvas, answers, sent, bench, press, agree } = await startWorkbench();
    for (const shot of bench().shots) {
      setFields(shot, { status: "ready", src: media("old.mp4") });
      shot.plevikShot.submittedHash = "earlier";
    }
    answers.video = () => {
      if (sent.video.length > 1) throw { status: 402, message: "视频额度不足" };
      return { taskId: "t" };
    };
    await press("[data-plevik-review]");
    await agree("优化待处理的 2 段");
    await agree("确认生成 2 段");
    await expect
      .poll(() => bench().shots.map(({ remoteTaskId, status }) => remoteTaskId || status))
      .toEqual(["t", "ready"]);
    const isStale = (shot: CanvasNode) => canvas.nodeElement(shot.id)!.textContent!.includes("建议重跑");
    canvas.renderAll();
    expect(bench().shots.map(isStale)).toEqual([false, true]);
  });

  test("a review tells first of keyframes that show what has been replaced since", async () => {
    const { bench, fill, press, agree, told, modalRoot } = await startWorkbench();
    fill(0, "红杯.png");
    await press("[data-plevik-synthesize]");
    await told("已合成 2 段");
    const shown = async () => {
      await press("[data-plevik-review]");
      return modalRoot.textContent;
    };
    expect(await shown()).toContain("待优化");
    fill(0, "金杯.png");
    expect(await shown()).toContain("段 1、2 还未合成关键帧");
    await press("[data-dialog-action='1']");
    expect(modalRoot.textContent).toContain("待优化");
    expect(await shown()).toContain("待优化");
    fill(0, "银杯.png");
    await press("[data-plevik-review]");
    await agree("先合成第 1、2 段关键帧");
    await told("已合成 2 段");
    expect(bench().shots.map(({ references }) => references[0].src)).toEqual(
      [3, 4].map((count) => media(`drawn-${count}.png`)),
    );
  });

  test("a keyframe that still shows who has been taken out again is told of before it is filmed", async () => {
    const { canvas, bench, fill, press, told, modalRoot } = await startWorkbench();
    fill(0, "她.png");
    await press("[data-plevik-synthesize]");
    await told("已合成 2 段");
    const [slot] = bench().slots;
    canvas.nodeById(slot.id)!.members = [];
    canvas.hooks.changed.run(canvas.state);
    await press("[data-plevik-run-one]");
    expect(modalRoot.textContent).toContain("关键帧里还是之前换上的素材");
    await press("[data-dialog-action='1']");
    expect(modalRoot.textContent).toContain("待优化");
  });

  test("whoever has replaced the product learns which lines still sell the old one", async () => {
    const planning = await startPlanning();
    const text = "这瓶精华抹两滴就顺滑了。";
    const words = [{ word: text, start: 9, end: 12 }];
    planning.answers.transcribe = () => ({ ok: true, data: { text, words, segments: [] } });
    const { canvas, bench, fill, press, modalRoot } = await lay(planning);
    const note = async () => {
      await press("[data-plevik-review]");
      return modalRoot.querySelector(".warning")?.textContent;
    };
    expect(await note()).toBeUndefined();
    fill(
      bench().slots.findIndex(({ plevikSlot }) => plevikSlot.kind === "product"),
      "杯子.png",
    );
    expect(await note()).toContain("第 2 段说的还是原片的台词");
    planning.source.madeFrom = [media("杯子.png")];
    expect(await note()).toBeUndefined();
    planning.source.madeFrom = [];
    canvas.nodeById(bench().shots[1].plevikShot.dialogueNodeId)!.text = "这只杯子六小时保温。";
    expect(await note()).toBeUndefined();
  });

  test("without quota the user is asked once, and a stale segment stays stale", async () => {
    const { canvas, bench, sent, press, agree } = await startWorkbench();
    let asked = 0;
    canvas.ui.requireQuota = async () => ++asked < 0;
    Object.assign(bench().shots[0], { status: "ready", src: media("old.mp4") }).plevikShot.submittedHash =
      "earlier";
    await press("[data-plevik-review]");
    await agree("优化待处理的 2 段");
    await agree("确认生成 2 段");
    await expect.poll(() => asked).toBe(1);
    canvas.renderAll();
    expect([sent.video, canvas.nodeElement(bench().shots[0].id)!.textContent]).toEqual([
      [],
      expect.stringContaining("建议重跑"),
    ]);
  });
});

test("a stitch that fails keeps the earlier film; under the source's sound every segment keeps its span", async () => {
  const { canvas, answers, sent, bench, press, told } = await startWorkbench();
  for (const shot of bench().shots) Object.assign(shot, { status: "ready", src: media("take.mp4") });
  bench().shots[1].plevikShot.lockedSeconds = false;
  canvas.renderAll();
  await press("[data-plevik-stitch]");
  await told("已缝合 2 段");
  const stitched = structuredClone(bench().master);

  bench().group.plevik.audioStrategy = "original";
  answers.stitch = () => refused("磁盘已满");
  await press("[data-plevik-stitch]");
  await told("磁盘已满");
  expect(bench().master).toMatchObject({ status: "ready", src: media("film.mp4"), title: stitched!.title });
  expect(sent.stitch.map(({ clips, audioUrl }) => [audioUrl, clips[0].span, clips[1].span])).toEqual([
    ["", 8, undefined],
    [media("source.mp4"), 8, 8],
  ]);
});

test("the workshop's materials fill the slots and set the speech", async () => {
  const { bench, fill, press } = await startWorkbench();
  fill(0, "她.png");
  const productImages = ["a.png", "b.png"].map((name) => ({ src: media(name) }));
  const materials = {
    productImages: [...productImages, { src: "file:///etc/passwd" }],
    productName: "精华",
    audioVoiceDesc: "清亮",
  };
  localStorage.setItem("kelvo_viral_workshop_materials_v1", JSON.stringify(materials));
  localStorage.setItem("kelvo_viral_spoken_language_v1", '"en"');
  await press("[data-plevik-audio-mode]");
  await press("[data-use-workshop]");
  expect(bench().shots[0].references.map(({ name }) => name)).toEqual([
    "段 1 原片参考帧",
    "她",
    "精华 · 参考图 1",
    "精华 · 参考图 2",
    "动作参考 · 段 1",
  ]);
  expect(bench().group.plevik).toMatchObject({ language: "en", voiceDescription: "清亮" });
});
