// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { openPageStudio } from "../../../tests/support/page-studio";
import { COMPILER_SYSTEM } from "../clips/compile-prompts";

/**
 * Thirty seconds give a film of two clips, which is why many expectations below have two entries;
 * sixty seconds give four.
 */
const ORDER = "目标时长：30秒。产品：保温杯";
const POXI = { skillId: "duanju-poxi", message: ORDER };
/**
 * The source follows from the title, so photos with different titles count as different pictures.
 */
const photo = (title: string) => ({ kind: "image", title, src: `kelvo-media://media/${title}.jpg` });

type Film = Awaited<ReturnType<typeof openFilm>>;

/** A film that is being made, whose user says what they like; its model only answers them. */
async function openFilm(skillId = POXI.skillId) {
  const { canvas, studio, question } = await openPageStudio();
  // Some nodes have no title; the default keeps `includes` from failing on them.
  const isLead = ({ title = "" }) => title.includes("角色_1");
  return {
    canvas,
    studio,
    question,
    // Replaced versions stay on the canvas beside the new one, so the last match is the lead in
    // use now. Call it again after each change instead of keeping its result.
    lead: () => studio.canvas.of("image").findLast(isLead as never)!,
    /** Whom each clip shows. */
    leads: () =>
      studio.canvas.of("video").map((clip) => canvas.connectedNodes(clip as never).find(isLead)?.id),
    /** What each clip is made from. */
    shown: () =>
      studio.canvas
        .of("video")
        .map((clip) => canvas.connectedNodes(clip as never).flatMap(({ id }) => id ?? [])),
    begin: (...attachments: object[]) => studio.run({ ...POXI, skillId, attachments: attachments as [] }),
    // The model answers with plain words here, so whatever changes on the canvas is the program's
    // own work. Any prompter that a test has set before is gone afterwards and must be set again.
    async say(message: string, ...attachments: object[]) {
      studio.prompter = () => ({ reply: "好的。" });
      await studio.run({ ...POXI, skillId, message, attachments: attachments as [] });
      studio.prompter = () => undefined;
    },
  };
}

/** The cup as a subject, and as what the composer sends of it. */
async function keptCup({ canvas, studio }: Film) {
  const { node_id: id } = await studio.canvas.call("canvas_write_node", { ...photo("杯子"), imported: true });
  const made = canvas.applyTool("canvas_subject_op", {
    action: "create",
    member_node_ids: [id],
    title: "我的杯子",
  });
  const subject = canvas.nodeById((await made).node_id)!;
  const [member] = subject.members!;
  // The attachment's id is built from the member's id and it carries the subject's id, which is
  // how the film can be traced back to the kept subject when its pictures change.
  return { subject, sent: { ...photo("杯子"), id: `attachment-${member!.id}`, subjectId: subject.id } };
}

/** As films were kept before keyframes remembered anything. */
function storeAsBefore({ runStore, canvas }: Film["studio"], product = "") {
  for (const film of runStore.list()) {
    const { generatedImages } = film.xijuGuard as { generatedImages: Record<string, unknown>[] };
    for (const image of generatedImages) {
      const { refIds, behind: _, drawnFrom: __, ...older } = image;
      // The record's own object is emptied and filled again, so that the film saved below holds
      // the older form. `older` was copied out before, so nothing of it is lost.
      for (const name in image) delete image[name];
      const isProduct = (id: string) => id === product;
      const ids = refIds as string[] | undefined;
      // The single list of references is split in two: the product's id goes to one list and the
      // other ids to the second. Pictures without references get neither.
      Object.assign(
        image,
        older,
        ids && { sceneRefIds: ids.filter((id) => !isProduct(id)), productRefIds: ids.filter(isProduct) },
      );
    }
    const deleted = (film.deletedPictures ?? []) as { node_id: string }[];
    runStore.save(film.runId, {
      ...film,
      deletedPictures: deleted.filter(({ node_id }) => node_id !== product),
    });
  }
  // The storyboard's node holds a memory of the keyframes too; left there, the film would not pass
  // for an older one.
  delete canvas.of("table")[0]!.filmed.behind;
}

test.each([
  ["a film that was copied is changed, and not its copy", 1, false, [true, false, false, false]],
  ["a film whose original was deleted goes on in its copy", 1, true, [true, false]],
  ["or in the copy of that one", 2, true, [true, false]],
])("%s", async (_, times, isGone, changed) => {
  const { canvas, studio, begin } = await openFilm();
  await begin();
  canvas.state.selected = new Set(canvas.state.nodes.map(({ id }) => id));
  // Duplicating moves the selection to the copies, so the originals are selected again for
  // deletion and the copies after that. With two rounds the second one copies the first copy and
  // deletes it.
  for (let copy = 0; copy < times; copy += 1) {
    const originals = canvas.state.selected;
    canvas.duplicateSelected();
    const copies = canvas.state.selected;
    canvas.state.selected = originals;
    if (isGone) canvas.deleteSelected();
    canvas.state.selected = copies;
  }
  const line = "今天谁也别想走出这门";
  await studio.run({ ...POXI, message: `第一句改成「${line}」` });
  // The line belongs to the first clip, so one entry is true. While the original still stands, its
  // two clips come before those of the copy.
  expect(studio.canvas.of("video").map(({ prompt }) => prompt.includes(line))).toEqual(changed);
});

test("a film that goes on in its copy has its storyboard there, and the next lead reaches its clips", async () => {
  const { canvas, studio, question, begin, lead, leads } = await openFilm();
  await begin();
  const originals = new Set(canvas.state.nodes.map(({ id }) => id));
  canvas.state.selected = originals;
  canvas.duplicateSelected();
  canvas.state.selected = originals;
  canvas.deleteSelected();
  const copied = lead().id;
  // Nobody has written into the copy's clips.
  for (const { id } of studio.canvas.of("video"))
    expect(await studio.canvas.call("canvas_get_node", { id, with_maker: true })).toMatchObject({
      data: { isReworded: false },
    });
  await studio.run({ ...POXI, message: "女主换成藏青色西装" });
  // The first value shows that a new lead was really drawn. Without it the clips could pass by
  // still showing the copied one.
  expect([lead().id !== copied, leads()]).toEqual([true, [lead().id, lead().id]]);
  await studio.run({ ...POXI, message: LINE });
  const told = [studio.canvas.of("table")[0]!.rows, studio.canvas.of("video")[0]!.prompt];
  expect(told.map((one) => JSON.stringify(one).includes("把门关上"))).toEqual([true, true]);
  expect(question()).toBeUndefined();
});

test("a film of which only the storyboard was copied and deleted keeps its clips", async () => {
  const { canvas, studio, begin } = await openFilm();
  await begin();
  const originals = new Set([studio.canvas.of("table")[0]!.id]);
  canvas.state.selected = originals;
  canvas.duplicateSelected();
  canvas.state.selected = originals;
  canvas.deleteSelected();
  await studio.run({ ...POXI, message: LINE });
  // The clips were neither copied nor deleted, so they must be found from the storyboard's copy:
  // the first gets the new line, and the second is left alone.
  expect(studio.canvas.of("video").map(({ prompt }) => prompt.includes("把门关上"))).toEqual([true, false]);
});

test("a film that was deleted does not go on in another one of its name", async () => {
  const { canvas, studio, begin } = await openFilm();
  await begin();
  canvas.state.selected = new Set(canvas.state.nodes.map(({ id }) => id));
  await studio.run({ ...POXI, message: "再来一条，目标时长：30秒。产品：竹编灯" });
  // The selection was made before the second film was ordered, so this deletes the first film's
  // nodes and leaves the second film whole.
  canvas.deleteSelected();
  studio.reading = { film: 2, wants: "change" };
  const prompts = () => studio.canvas.of("video").map(({ prompt }) => prompt);
  const before = prompts();
  await studio.run({ ...POXI, message: "第一条的第一句改成「今天谁也别想走出这门」" });
  expect(prompts()).toEqual(before);
});

test.each([
  ["waits", "empty"],
  ["is paid for", "ready"],
])("a line that an undo takes back is as it was for a film that %s", async (_, status) => {
  const { canvas, studio, question, begin } = await openFilm();
  await begin();
  for (const clip of studio.canvas.of("video")) clip.status = status;
  // Storyboard rows and the first clip's prompt are joined in one text, so that a single
  // comparison shows whether both have changed.
  const told = () =>
    JSON.stringify([studio.canvas.of("table")[0]!.rows, studio.canvas.of("video")[0]!.prompt]);
  const before = told();
  const line = "三年的钱都是我一个人出的";
  await studio.run({ ...POXI, message: `第二句改成「${line}」` });
  // Splitting at the line gives three pieces when it occurs twice, once in the rows and once in
  // the prompt.
  expect([told().split(line).length, question()]).toEqual([3, undefined]);
  // Half of it taken back, the storyboard and its clip tell two things.
  for (const between = told(); told() === between; ) canvas.undo();
  expect(question()?.title).toBe("分镜表改过了");
  while (told() !== before) canvas.undo();
  expect(question()).toBeUndefined();
  // Fewer than three pieces means that the line is not yet back in both places. Once it is, the
  // question must be gone again.
  while (told().split(line).length < 3) canvas.redo();
  expect(question()).toBeUndefined();
});

test("a clip that keeps its new line when an undo takes the storyboard back is known to say something else", async () => {
  const { canvas, studio, question, begin } = await openFilm();
  await begin();
  const rows = () => JSON.stringify(studio.canvas.of("table")[0]!.rows);
  const before = rows();
  await studio.run({ ...POXI, message: "第二句改成「三年的钱都是我一个人出的」" });
  // As the film's voices are named there when it is ordered.
  canvas.inStep(undefined, () => void (studio.canvas.of("video")[0]!.prompt += "\n<Audio 1>"));
  // The loop watches the rows alone. The clip keeps its new words because its prompt was changed
  // once more outside the steps that are undone, so the two end up telling different things.
  while (rows() !== before) canvas.undo();
  expect(question()?.title).toBe("分镜表改过了");
});

test("of a paid clip that the storyboard has lost its user hears once, and nobody asks about it, nor when it is back", async () => {
  const { studio, question, say } = await openFilm();
  await studio.run({ ...POXI, message: "目标时长：60秒。产品：保温杯" });
  for (const clip of studio.canvas.of("video")) clip.status = "ready";
  const { id, rows } = studio.canvas.of("table")[0]!;
  // The fourth part is left out by its name. `rows` keeps the full storyboard, which is written
  // back at the end.
  const left = rows.filter(([, clip]: string[]) => !clip!.startsWith("Clip4"));
  const write = (to: string[][]) => ({ tool: "canvas_update_node", args: { id, rows: to } });
  const steps: object[] = [write(left)];
  studio.prompter = () => steps.shift() ?? { reply: "好的。" };
  await studio.run({ ...POXI, message: "最后一段不要了" });
  // Counts the turns of the last request that speak of the lost clip. It is one both right after
  // the loss and after the next message, so the notice is not repeated.
  const heard = () =>
    studio.requests.at(-1)!.turns.filter(({ text }) => text.includes("分镜里已经没有")).length;
  expect([heard(), question()]).toEqual([1, undefined]);
  await say("第一段亮一点");
  expect([heard(), question()]).toEqual([1, undefined]);
  steps.push(write(rows));
  // `say` has put its own prompter in place meanwhile, so the queue must be connected again before
  // the restored rows can be written.
  studio.prompter = () => steps.shift() ?? { reply: "好的。" };
  const { record } = await studio.run({ ...POXI, message: "最后一段还是加回来吧" });
  expect([record, question()]).toEqual(["", undefined]);
});

/**
 * The keyframes that a new look of the product concerns are those of the second clip, while a new
 * lead concerns those of both clips.
 */
const OF_CUP = ["Clip02_KF1", "Clip02_KF2"];
const ALL = ["Clip01_KF1", "Clip01_KF2", ...OF_CUP];
/**
 * Declines each tool call whose title contains KF, so a new lead is drawn while the keyframes stay
 * as they were. A missing title becomes the text "undefined" and is let through.
 */
const declinesFrames = async ({ args }: { args: { title?: unknown } }) => !`${args.title}`.includes("KF");

// `frames` are the keyframes that must be drawn anew, in this order. `named` is what the question
// must mention, by default the same titles; a row passes undefined there to keep that default and
// still choose another skill.
test.each<[string, (film: Film) => Promise<unknown>, string[], named?: string, skillId?: string]>([
  [
    "another photo of the product at a pause",
    async ({ studio, say }) => {
      const first = await studio.run({ ...POXI, attachments: [photo("旧照")], stepByStep: true });
      await studio.resume(first);
      await say("产品换成这张照片里的", photo("新照"));
      await studio.run({ ...POXI, message: "可以，往下走" });
    },
    OF_CUP,
  ],
  [
    "another photo of the product when the film is done",
    async ({ begin, say }) => {
      await begin(photo("旧照"));
      await say("产品换成这张照片里的", photo("新照"));
    },
    OF_CUP,
  ],
  [
    "another lead whose keyframes were declined",
    async ({ studio, begin }) => {
      await begin();
      await studio.run({ ...POXI, message: "女主换成藏青色西装", confirm: declinesFrames });
    },
    ALL,
  ],
  [
    "another lead on the card of the first, as where pictures are numbered",
    async ({ studio, begin }) => {
      await begin();
      await studio.run({ ...POXI, message: "女主换成藏青色西装", confirm: declinesFrames });
    },
    ["Clip01_KF4", "Clip01_KF5", "Clip02_KF6", "Clip02_KF7", "Clip02_KF8"],
    undefined,
    "shitidian-yinliu",
  ],
  [
    "another photo of the product where a clip has more keyframes than it can send",
    async ({ begin, say }) => {
      await begin(photo("旧照"));
      await say("产品换成这张照片里的", photo("新照"));
    },
    [...OF_CUP, "Clip02_KF3", "Clip02_KF4"],
    undefined,
    "duanju-daihuo",
  ],
  [
    "a photo on the lead's card, though something else was said since",
    async ({ canvas, begin, say, lead }) => {
      await begin();
      // The card keeps its id and gets another picture, so the change has to be noticed by what
      // the card shows and not by a new node.
      canvas.putMedium(lead() as never, { ...photo("阿梅"), imported: true });
      await say("谢谢");
    },
    ALL,
  ],
  [
    "another picture of the subject that is sold",
    async (film) => {
      const { subject, sent } = await keptCup(film);
      await film.begin(sent);
      // Nothing is said after this change, so the question has to come from comparing the kept
      // subject with the film. It names the subject and not the keyframes.
      film.canvas.removeSubjectMember(subject, subject.members![0]!.id);
      film.canvas.addSubjectMembers(subject, [photo("新杯子")]);
    },
    OF_CUP,
    "我的杯子",
  ],
])(
  "before a drama's clips are paid for, its user hears of %s",
  async (_, change, frames, named = frames.join(), skillId = POXI.skillId) => {
    const film = await openFilm(skillId);
    const { studio, question } = film;
    // Several versions of a keyframe may lie on the canvas with the same mark; the map keeps the
    // last one's source. Pictures without a mark are left out.
    const keyframes = () =>
      new Map(
        studio.canvas.of("image").flatMap(({ title, src }) => {
          const [mark] = /Clip\d+_KF\d/.exec(title) ?? [];
          return mark ? [[mark, src]] : [];
        }),
      );
    await change(film);
    const { text = "", wish = "" } = question() ?? {};
    expect([...text.matchAll(/「(?:@图\d_)?(.+?)(?:_保温杯)?」/g)].map(([, title]) => title).join()).toBe(
      named,
    );
    const before = keyframes();
    // The question's own wish is sent as the next message, so the test also shows that following
    // it settles the matter.
    await studio.run({ ...POXI, message: wish });
    // A keyframe counts as drawn when its source differs from before, which covers both a new card
    // and a new picture on the same one.
    const drawn = [...keyframes()].filter(([title, src]) => src !== before.get(title));
    expect([drawn.map(([title]) => title), question()]).toEqual([frames, undefined]);
  },
);

test("keyframes that were drawn again by hand are asked about only while they show the old lead", async () => {
  const { canvas, studio, question, begin, say, lead } = await openFilm();
  await begin();
  // Id and source are copied as values, because `lead()` answers with the new picture after the
  // next run.
  const first = { id: lead().id, src: lead().src };
  await studio.run({ ...POXI, message: "女主换成藏青色西装", confirm: declinesFrames });
  const frames = studio.canvas.of("image").filter(({ title }) => title.includes("KF"));
  const drawFrom = ({ id, src }: { id: string; src: string }) => {
    for (const frame of frames) {
      canvas.putMedium(frame as never, { src: `${frame.id}-${src}` });
      // `madeFrom` records which card the keyframe was drawn from and what that card showed then.
      // Both matter: below, the lead's card keeps its id but gets a photo, and the keyframes are
      // old once more.
      frame.madeFrom = [id, src];
    }
  };
  drawFrom(first);
  expect(question()?.text).toContain("Clip01_KF1");
  drawFrom(lead() as never);
  expect(question()).toBe(undefined);
  await say("谢谢");
  canvas.putMedium(lead() as never, { ...photo("阿梅"), imported: true });
  await say("谢谢");
  expect(question()?.text).toContain("Clip01_KF1");
});

test("the keyframes of a film from before are named when it is spoken of again, but for those that were drawn by hand since", async () => {
  const { studio, question, begin, say, lead } = await openFilm();
  await begin();
  await studio.run({ ...POXI, message: "女主换成藏青色西装", confirm: declinesFrames });
  storeAsBefore(studio);
  const [frame] = studio.canvas.of("image").filter(({ title }) => title.includes("KF"));
  Object.assign(frame!, { src: "again.png", madeFrom: [lead().id, lead().src] });
  await say("谢谢");
  // The first keyframe was drawn again from the present lead, so the other three are named,
  // although the stored film remembers nothing of how they were made.
  expect([...question()!.text.matchAll(/「(.+?)」/g)].map(([, title]) => title)).toEqual(ALL.slice(1));
});

test.each([false, true])(
  "who deletes pictures of a film that is done is asked once another takes their place (a film from before: %s)",
  async (isOlder) => {
    const { canvas, studio, question, begin, say, lead } = await openFilm();
    await begin(photo("旧照"));
    const cup = studio.canvas.of("image").find(({ title }) => title === "产品_1_原图")!;
    await canvas.applyTool("canvas_graph_op", { action: "delete", node_ids: [cup.id, lead().id] });
    await say("谢谢");
    if (isOlder) storeAsBefore(studio, cup.id);
    await say("谢谢");
    // Two pictures are gone but no other has come in their place, so there is nothing yet that the
    // keyframes could be redrawn from.
    expect(question()).toBe(undefined);
    if (isOlder) return;
    await say("产品换成这张照片里的", photo("新照"));
    // The new photo takes the deleted product's place, so the second clip's keyframes are named.
    // The deleted lead has no successor, and the first clip's are therefore not asked about.
    expect([...question()!.text.matchAll(/「(.+?)」/g)].map(([, title]) => title)).toEqual(OF_CUP);
    const shown = canvas.connectedNodes(studio.canvas.of("video")[1] as never).map(({ src }) => src);
    expect(shown).toContain(photo("新照").src);
  },
);

test.each<[string, isOneStep: boolean, getsNew: boolean, isOld: boolean]>([
  ["from the old lead once more", false, false, true],
  ["in one step with the new lead", true, false, true],
  ["from the old lead and the new one", false, true, false],
])("whether keyframes are old that a model draws %s", async (_, isOneStep, getsNew, isOld) => {
  const { studio, question, begin, lead } = await openFilm();
  await begin();
  const [title, old] = [lead().title, lead().id];
  const draw = (name: string, prompt: string, reference_node_ids: string[] = []) => ({
    tool: "generate_image",
    args: { title: name, prompt, ratio: "9:16", reference_node_ids },
  });
  const role = () => draw(title, "28 岁女性林晚，穿藏青色西装");
  // A function and not a list, since `lead()` must be read when the step is due: in the last case
  // the new lead has been drawn by then, and its id goes in beside the old one.
  const frames = () => ALL.map((name) => draw(name, `两人对峙，${name}`, getsNew ? [old, lead().id] : [old]));
  // In one step the keyframes cannot refer to the new lead, whose id does not exist yet, so they
  // count as old although they are drawn at the same time.
  const steps = isOneStep ? [() => [role(), ...frames()]] : [() => [role()], frames];
  studio.prompter = () => {
    const tools = steps.shift()?.();
    return tools ? { tools } : { reply: "好的。" };
  };
  const { refusals } = await studio.run({ ...POXI, message: "女主和关键帧都重画" });
  expect([refusals, question() !== undefined]).toEqual([[], isOld]);
});

test.each<[string, changes: [string, typeof declinesFrames?][], isUndone: boolean, skillId?: string]>([
  ["its model connects her again", [["女主换成藏青色西装", declinesFrames]], false, "duanju-daihuo"],
  [
    "its model connects her and the first keyframes again",
    [["女主换成藏青色西装"], ["女主换成灰色风衣", declinesFrames]],
    false,
  ],
  ["the change is taken back", [["女主换成藏青色西装", declinesFrames]], true],
])(
  "whoever wants the first lead back is asked about no keyframe, and the clips get the next one: %s",
  async (_, changes, isUndone, skillId = POXI.skillId) => {
    const { canvas, studio, question, shown, begin, say } = await openFilm(skillId);
    // Later pictures overwrite earlier ones of the same title, so each title leads to its newest
    // id.
    const newest = () => new Map(studio.canvas.of("image").map(({ title, id }) => [title, id]));
    await begin();
    const [first, before] = [newest(), shown()];
    for (const [message, confirm] of changes) await studio.run({ skillId, message, confirm });
    expect(question()).toBeDefined();
    if (isUndone) for (const _ of [1, 2, 3]) canvas.undo();
    else {
      // Pairs each present picture with the first one of the same title. With these pairs the ids
      // in the prompts are turned back, as the references are, so that text and pictures of a clip
      // agree.
      const changed = [...newest()].map(([title, id]) => [id, first.get(title)!] as const);
      const back = (text: string) => changed.reduce((now, [id, old]) => now.replaceAll(id, old), text);
      const steps = studio.canvas.of("video").map(({ id, prompt }, at) => {
        const args = { id, prompt: back(prompt!), reference_node_ids: before[at] };
        return { tool: "canvas_update_node", args };
      });
      studio.prompter = () => steps.shift() ?? { reply: "好的。" };
      await studio.run({ skillId, message: "算了，还是用原来的女主" });
    }
    expect([shown(), question()]).toEqual([before, undefined]);
    await say("谢谢");
    expect([shown(), question()]).toEqual([before, undefined]);
    // The clips showed the old pictures before this run, which is how the program finds out that
    // they are in use again. It tells the model so instead of asking the user.
    expect(JSON.stringify(studio.requests.at(-1)!.turns)).toContain("各段又用回了原来的图片");
    await studio.run({ skillId, message: "女主换成酒红色旗袍" });
    const now = [...newest().values()];
    // Collects whatever the clips show that is not the newest of its title. An empty list means
    // that the pictures taken back were replaced properly by the next lead.
    const old = shown().flatMap((ids) => ids.filter((id) => !now.includes(id)));
    expect([old, question()]).toEqual([[], undefined]);
  },
);

test("the next lead reaches the clip that has the newest one, and not the one that has kept the first", async () => {
  const { canvas, studio, begin, lead, leads } = await openFilm();
  await begin();
  const first = lead().id;
  await studio.run({ ...POXI, message: "女主换成藏青色西装" });
  const [clip] = studio.canvas.of("video");
  // The new lead's id is exchanged for the first one's in this clip's references alone; the second
  // clip keeps the newest lead and is the one that should follow the next change.
  const pictures = canvas.connectedNodes(clip as never).map(({ id }) => (id === lead().id ? first : id));
  await canvas.applyTool("canvas_update_node", { id: clip!.id, reference_node_ids: pictures });
  await studio.run({ ...POXI, message: "女主换成酒红色旗袍" });
  expect(leads()).toEqual([first, lead().id]);
});

test("a clip that ends with the first cover does not make it the newest again", async () => {
  const { canvas, studio, begin, say } = await openFilm();
  await begin();
  studio.reading = { film: 1, wants: "change" };
  const cover = { title: "封面海报", prompt: "杯子海报，大字标题", ratio: "9:16" };
  // Each round has a fresh queue with a single drawing of the same title, so the second cover
  // replaces the first.
  for (const message of ["画一张封面海报", "封面海报重画一张"]) {
    const steps = [{ tool: "generate_image", args: cover }];
    studio.prompter = () => steps.shift() ?? { reply: "好的。" };
    await studio.run({ ...POXI, message });
  }
  const [first, newest] = studio.canvas.of("image").filter(({ title }) => title === cover.title);
  const { id } = studio.canvas.of("video").at(-1)!;
  await canvas.applyTool("canvas_update_node", { id, append_reference_node_ids: [first!.id] });
  await say("谢谢");
  // The lookahead skips to the last list of pictures in use, as earlier turns may hold older ones.
  // JSON writes line breaks as escapes, so the dot can run on to the end.
  const [told] = JSON.stringify(studio.requests.at(-1)!.turns).match(
    /这部片子现在用的：(?!.*这部片子现在用的).*/,
  )!;
  expect([told.includes(newest!.id), told.includes(first!.id)]).toEqual([true, false]);
});

test("a run that goes on knows that the first lead was taken back meanwhile", async () => {
  const { canvas, studio, begin, lead, leads } = await openFilm();
  await begin();
  await studio.run({ ...POXI, message: "女主换成藏青色西装", confirm: declinesFrames });
  // The failure breaks off the run after it has read the film, and its saved state still knows the
  // second lead when the undos bring back the first.
  studio.prompter = () => {
    throw new Error("断网了");
  };
  const broken = await studio.run({ ...POXI, message: "女主换成酒红色旗袍" });
  for (const _ of [1, 2]) canvas.undo();
  studio.prompter = () => undefined;
  await studio.resume(broken);
  // The resumed run draws one more lead, and both clips must have that one. Had it gone on from
  // its old state, it would have looked for a lead that the clips no longer show.
  expect(leads()).toEqual([lead().id, lead().id]);
});

/**
 * Tests further up use this too. That works because their bodies run after the whole module has
 * been loaded.
 */
const LINE = "第一句台词改成「把门关上」";

test("keyframes that are taken back by themselves are asked about, also after a changed line and with the next lead", async () => {
  const { canvas, studio, question, begin } = await openFilm();
  const asked = () => [...(question()?.text ?? "").matchAll(/「(.+?)」/g)].map(([, title]) => title);
  await begin();
  await studio.run({ ...POXI, message: "女主换成藏青色西装" });
  // Two undos take the keyframes back but leave the new lead, so each of the four shows a lead
  // that the film no longer uses.
  for (const _ of [1, 2]) canvas.undo();
  expect(asked()).toEqual(ALL);
  await studio.run({ ...POXI, message: LINE });
  expect(asked()).toEqual(ALL);
  await studio.run({ ...POXI, message: "女主换成酒红色旗袍", confirm: declinesFrames });
  expect(asked()).toEqual(ALL);
});

test.each<[string, before: object[], change: (film: Film) => Promise<unknown>]>([
  [
    "another lead whose title says more",
    [],
    async ({ studio, lead }) => {
      // The title is longer than the one it replaces, so it takes no slot by its name. The message
      // asks for a change and there is one new picture of that purpose, so `retitled` accepts it
      // as the next version.
      const args = { title: `${lead().title}_西装`, prompt: "28 岁女性林晚，穿藏青色西装", ratio: "9:16" };
      const steps = [{ tool: "generate_image", args }, { reply: "好的。" }];
      studio.prompter = () => steps.shift();
      await studio.run({ ...POXI, message: "女主换成藏青色西装" });
      studio.prompter = () => undefined;
    },
  ],
  ["a photo of the product", [], ({ say }) => say("产品换成这张照片里的", photo("新照"))],
  [
    "two other photos of the product",
    [photo("旧照")],
    ({ say }) => say("产品换成这些照片里的", photo("正面"), photo("背面")),
  ],
])("what is taken back does not come again with a changed line: %s", async (_, photos, change) => {
  const film = await openFilm();
  const { canvas, studio, shown, begin } = film;
  await begin(...photos);
  const before = shown();
  await change(film);
  // Makes sure that the change has reached the clips; otherwise the loop below would end at once
  // and the test would prove nothing.
  expect(shown()).not.toEqual(before);
  // Arrays are compared as joined text, since two fresh ones are not equal by `!==`. Nine undos
  // are the limit, so a change that cannot be taken back ends in a failed expectation and not in
  // an endless loop.
  for (let steps = 0; steps < 9 && `${shown()}` !== `${before}`; steps += 1) canvas.undo();
  const nodes = studio.canvas.of("video").map(({ id }) => ({ id, seen: "before the undo" }));
  // The history says that the model last saw the clips before the undo, so its knowledge is out of
  // date when the line is changed.
  await studio.run({ ...POXI, message: LINE, history: [{ role: "assistant", content: "好的。", nodes }] });
  expect(shown()).toEqual(before);
  expect(studio.canvas.of("video")[0]!.prompt).toContain('"把门关上"');
});

test("where only one clip has gone back to the first lead, a changed line changes nothing else, and a longer film has each clip once", async () => {
  const { canvas, studio, begin, lead, leads } = await openFilm();
  await begin();
  const first = lead().id;
  await studio.run({ ...POXI, message: "女主换成藏青色西装", confirm: declinesFrames });
  canvas.undo();
  await studio.run({ ...POXI, message: LINE });
  // The single undo has given the second clip its first lead again. The changed line belongs to
  // the first clip and must not bring the newer lead to the other one.
  expect(leads()).toEqual([lead().id, first]);
  expect(studio.canvas.of("video")[0]!.prompt).toContain('"把门关上"');
  // The model writes these clips, and the host the next ones.
  for (const message of ["整片改成60秒", "第一句台词改成「谁在门外面」"])
    await studio.run({ ...POXI, message });
  expect(studio.canvas.of("video").map(({ segment_index }) => segment_index)).toEqual([1, 2, 3, 4]);
});

test.each([
  ["takes its card where the host could not write it", "写不出来", "宿主并发编译已结束", 2],
  ["lies beside it where the host has written it", undefined, "各段已照新分镜重写", 3],
])("a clip that the model writes once more, in other words, %s", async (_, compiled, cue, count) => {
  const { canvas, studio, begin } = await openFilm();
  await begin();
  const clips = studio.canvas.of("video");
  const [{ id, title, prompt, videoSeconds: seconds, segment_group }] = clips as [Record<string, string>];
  // The words differ from the card's both by the new opening and by the new line in the first
  // quoted passage, so the clip cannot be recognised by identical text.
  const words = `Seen from the street. ${prompt!.replace(/"[^"]+"/, '"把门关上"')}`;
  const clip = { segment_index: 1, title, seconds, segment_group, prompt: words };
  const reference_node_ids = canvas.connectedNodes(clips[0] as never).map((one) => one.id);
  const steps = [
    { tool: "audit_video_prompt", args: { clips: [{ ...clip, reference_node_ids }] } },
    { tool: "generate_video", args: { audited: true, segment_group } },
    { reply: "改好了。" },
  ];
  studio.prompter = ({ system, text }) => {
    // With an answer given, the host gets no usable prompt for the changed clip; with undefined
    // the request is left to the studio. Compiler requests for other clips are not touched.
    if (system === COMPILER_SYSTEM) return text.includes("把门关上") ? compiled : undefined;
    // The first step waits until the request contains the cue, that is until the host is done.
    // From then on the queue is shorter than three and the rest follows without it.
    return steps.length < 3 || text.includes(cue) ? steps.shift() : undefined;
  };
  await studio.run({ ...POXI, message: LINE });
  expect(studio.canvas.of("video")).toHaveLength(count);
  // Two clips mean that the first card now begins with the model's words; three mean that it does
  // not, and that the model's version lies beside it. Forty characters are enough to reach past
  // the added opening.
  expect(canvas.nodeById(id!)!.prompt!.startsWith(words.slice(0, 40))).toBe(count === 2);
});

test("what its user writes on a card while its film is written anew is kept from a model that has not read it", async () => {
  const { studio, begin } = await openFilm();
  await begin();
  const [clip] = studio.canvas.of("video");
  // The card is changed while the host is compiling, as a user might do in the middle of a run.
  // The function returns nothing, so the model's own answers are not affected.
  studio.prompter = ({ system }) => {
    if (system === COMPILER_SYSTEM) clip!.prompt = "镜头从窗外慢慢推进来";
  };
  const { nodes } = await studio.run({ ...POXI, message: LINE });
  const steps = [{ tool: "canvas_update_node", args: { id: clip!.id, prompt: "灯光暖一点" } }];
  studio.prompter = () => steps.shift() ?? { reply: "好的。" };
  // `nodes` is what the first run reports of the cards it knew. Passed on as history, it lets the
  // program see that the model has not read what was written since.
  const history = [{ role: "assistant" as const, content: "好的。", nodes }];
  const { refusals } = await studio.run({ ...POXI, message: "第一段灯光暖一点", history });
  expect([clip!.prompt, refusals]).toEqual(["镜头从窗外慢慢推进来", [expect.stringContaining("已经旧了")]]);
});

test("who goes back and forth between two looks of the product is asked about no keyframe that shows the one in use", async () => {
  const { canvas, studio, question, shown, begin, say } = await openFilm();
  const looks = [];
  await begin();
  looks.push(shown());
  await say("产品换成这张照片里的", photo("新照"));
  // The question's wish is followed here, so that the second look has keyframes which were drawn
  // from the new photo.
  await studio.run({ ...POXI, message: question()!.wish });
  looks.push(shown());
  for (const look of looks) {
    // Each clip gets back exactly the references it had with that look, keyframes included. They
    // fit the product in use again, so no question may come up in either direction.
    for (const [at, { id }] of studio.canvas.of("video").entries())
      await canvas.applyTool("canvas_update_node", { id, reference_node_ids: look[at] });
    await say("谢谢");
    expect([shown(), question()]).toEqual([look, undefined]);
  }
});
