// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { installOperations, type ToolResult } from "../../../core/operations";
import { referenceTo } from "../../../generation/mentions/options";
import { installNodeTools } from "../../../operations/nodes";
import { edit } from "../../laying";
import { type LongNode, longfilmFrameNode, longformShots } from "../group";
import { bibleOf, laidFilm, order, plannedFilm, speaks } from "../long.fixture";
import { runLongformGroup } from "./confirm";

/**
 * A film that was written out as three shots of ten seconds. The changes in the tests mostly
 * concern the last one, in which 林夏 reads the paper.
 */
const SHOTS = "[Shot 1] 老周喝茶。 [Shot 2] At 00:10.000, 林夏浇花。 [Shot 3] At 00:20.000, 林夏看报。";

/**
 * The same shots inside a text with fields of its own, where 林夏 is defined as a subject who comes
 * from the first picture.
 */
const SUBJECTS = `subject_definitions:
<Subject 1> 来自 @图1 的林夏，提供长相和服装。

detailed_description: ${SHOTS}

overall_soundscape: 底噪。`;

/** What a model reads in the only segment that was changed, and how that begins by now. */
const reads = (seen: string[], first?: string) =>
  JSON.stringify({ segments: [{ segment: 1, seen, says: [], renamed: {}, first }] });

/** A film with 林夏 in its last segment, where another name stands now, of which a model says who it is. */
async function filmWith(name: string, said: string, prompt: string, photos: string[], line = "") {
  // The fixture starts without shots, since the film under test is to come out of the planner
  // further down.
  const laid = await laidFilm([]);
  const { canvas, films, settled } = laid;
  installOperations(canvas);
  installNodeTools(canvas);
  Object.assign(canvas, { gesture: {} });
  // What the planner's model answers. A shot's first two characters are the person in it, so 老周
  // has the first shot and 林夏 the other two. A photo's title gives the name for its picture
  // number, and a line is put into the mouth of the shot's own person.
  const plan = {
    characters: [
      { name: "林夏", appearance: "短发" },
      { name: "老周", appearance: "白发" },
    ],
    materials: Object.fromEntries(photos.map((title, at) => [`图${at + 1}`, title.slice(0, 2)])),
    shots: ["老周喝茶", "林夏浇花", "林夏看报"].map((text) => ({
      seconds: 10,
      prompt: text,
      characters: [text.slice(0, 2)],
      line: line && `${text.slice(0, 2)}：${line}`,
    })),
  };
  // The last entry is the answer in force. It is read and not taken off, so a test changes what
  // the model says by pushing another one, which then holds for all later questions.
  const answers = [JSON.stringify(plan)];
  const asked: string[] = [];
  async function planChat({ message }: { message: string }) {
    asked.push(message);
    const content = answers.at(-1);
    // An empty string stands for a model that fails, so a test can push "" and see what happens
    // without an answer.
    if (!content) throw new Error("没有回答");
    return { content };
  }
  Object.assign(canvas.bridge!.mirabo, { planChat });
  const film = await plannedFilm(
    laid,
    { prompt, target: 30 },
    photos.map((title) => ({ title })),
  );
  // From here on the answers concern changed segments and no longer the plan.
  answers.push(said);
  // The planning asked something too. Emptied in place, the list counts only what comes after the
  // film is planned, and `planChat` goes on writing to the same one.
  asked.length = 0;
  const { id } = longformShots(canvas, film)[2];
  const shot = canvas.nodeById(id)!;
  // Goes through `edit`, as a change by hand does, so it is a step that can be undone. With 林夏 as
  // the name the text stays what it was.
  edit(canvas, () => void (shot.prompt = shot.prompt!.replace("林夏看报", `${name}看报`)));
  const pictured = () => longformShots(canvas, film)[2].longform.characters;
  // Three ways to the same question: ordering the card, running the film it belongs to, and an
  // agent reading what would be sent for it. The tests expect one question on whichever way is
  // taken.
  const ways = {
    alone: () => order(laid, shot.id),
    "with its film": () => laid.run(film),
    "by an agent": () =>
      settled(Promise.resolve(canvas.applyTool("canvas_get_node", { id: shot.id, with_video_input: true }))),
  };
  // As an agent changes a card: the text is replaced wherever it occurs. A photo is found by its
  // title among the nodes outside a group, so a picture laid within the film under the same title
  // is not connected.
  const change = (from: string, to: string, photo = "", id = shot.id) => {
    const { prompt = "" } = canvas.nodeById(id)!;
    const photos = canvas.state.nodes.filter(({ title, parentId }) => title === photo && !parentId);
    canvas.applyTool("canvas_update_node", {
      id,
      prompt: prompt.replaceAll(from, to),
      append_reference_node_ids: photos.map((one) => one.id),
    });
  };
  /** As an agent draws the first frame anew, in other words. */
  function redraw(from: string, to: string) {
    // The title is kept, since it is what tells the tool which frame is meant; the words and the
    // picture are new.
    const { title, prompt = "" } = longfilmFrameNode(canvas, film, 2)!;
    canvas.applyTool("canvas_write_node", {
      kind: "image",
      title,
      prompt: prompt.replace(from, to),
      src: "new.png",
    });
  }
  // The last order for this one shot, as the other segments of a run go through the same list.
  const sent = () => films().findLast(({ client }) => client.nodeId === shot.id);
  return {
    answers,
    asked,
    canvas,
    change,
    // Requests for pictures carry a `size`, which is how they are told from clips.
    drawings: () => laid.sent.filter(({ size }) => size),
    order: (of: string) => order(laid, of),
    pictured,
    redraw,
    sent,
    shot,
    toasts: laid.toasts,
    ways,
  };
}

test.each([
  ["a written film with photos", SHOTS, ["林夏.png"]],
  ["a written film", SHOTS, []],
  ["an idea film with photos", "雨天的故事", ["林夏.png"]],
  ["an idea film", "雨天的故事", []],
])(
  "whoever is new to %s is not filmed with the face of the one whose place they take",
  async (_, prompt, photos) => {
    // The model reads 李大爷, while the card calls him 隔壁的李大爷. The answer is shorter than the words
    // on the card and still has to be recognized in them.
    const { asked, sent, ways } = await filmWith("隔壁的李大爷", reads(["李大爷"]), prompt, photos);
    await ways.alone();
    // The same film once more with a pronoun, which the model reads as 林夏. It shows what is sent
    // when she stays, and the stranger's order is measured against it.
    const same = await filmWith("她", reads(["林夏"]), prompt, photos);
    await same.ways.alone();
    expect([asked.length, same.asked.length]).toEqual([1, 1]);
    expect(sent().prompt).toContain("隔壁的李大爷看报");
    expect(sent().prompt).not.toMatch(/林夏|短发/);
    // The two orders differ by exactly one picture, with her own photo as well as in the films
    // that were given none.
    expect(same.sent().refImages.length - sent().refImages.length, "her picture").toBe(1);
  },
);

// In the first three rows the answer is followed. In the fourth the model fails, and in the last
// it names 小美, who is not in the segment's text; both times 林夏 stays, as she was planned.
test.each([
  ["with its film", "隔壁的李大爷", reads(["李大爷"]), ["李大爷"]],
  ["by an agent", "隔壁的李大爷", reads(["李大爷"]), ["李大爷"]],
  ["by an agent", "女孩", reads(["林夏"]), ["林夏"]],
  ["by an agent", "隔壁的李大爷", "", ["林夏"]],
  // Not in the text.
  ["alone", "女孩", reads(["小美"]), ["林夏"]],
] as const)(
  "a segment that is ordered %s with %s in it, told as %s, shows %s",
  async (way, name, said, people) => {
    const { asked, pictured, ways } = await filmWith(name, said, SHOTS, ["林夏.png"]);
    await ways[way]();
    // One question in each row, also where its answer is missing or of no use.
    expect([asked.length, pictured()]).toEqual([1, people]);
  },
);

test.each(["before", "while"])(
  "whoever is written into a segment %s another one is ordered is still asked about, and has their own face",
  async (when) => {
    // Nothing is changed at first: 林夏 replaces herself, and the stranger is to be written in
    // later.
    const { answers, asked, canvas, change, order, sent, shot, ways } = await filmWith(
      "林夏",
      "",
      "雨天的故事",
      ["林夏.png"],
    );
    answers.push(reads(["李大爷"]));
    // May run twice in the row "before": after the first time 林夏看报 no longer stands in the text,
    // so the second leaves the words alone.
    const write = () => change("林夏看报", "隔壁的李大爷看报");
    const { mirabo } = canvas.bridge!;
    const { image } = mirabo;
    if (when === "before") write();
    // Writes the change at the moment when a picture for the other segment is requested, that is,
    // in the middle of that order.
    mirabo.image = (request) => {
      write();
      return image(request);
    };
    await order(longformShots(canvas, canvas.nodeById(shot.parentId)!)[0].id);
    await ways.alone();
    // The one question falls to the changed segment, however the two orders lie in time. The
    // pattern allows no 林 anywhere in the prompt, so neither her name nor a definition of her may
    // be left.
    expect([asked.length, sent().prompt]).toEqual([1, expect.stringMatching(/^[^林]*李大爷看报[^林]*$/)]);
  },
);

test("a finished segment that was changed holds up no order of another one", async () => {
  const { answers, asked, canvas, change, order, shot, ways } = await filmWith("林夏", "", "雨天", []);
  await ways["with its film"]();
  // Any question from here on would fail; the last line shows that none is asked.
  answers.push("");
  change("林夏看报", "李大爷看报");
  const film = canvas.nodeById(shot.parentId)!;
  // Makes the first segment's order stop at its missing start frame, so the test gets a message
  // that belongs to that segment and not to the changed one.
  Object.assign(longfilmFrameNode(canvas, film, 0)!, { status: "error", src: "" });
  expect(await order(longformShots(canvas, film)[0].id)).toContain("第 1 段起点帧");
  expect(asked).toEqual([]);
});

test("nobody is asked about whose lines were changed, or whose segment is being made", async () => {
  const speaking = SHOTS.replace("林夏看报", "林夏看报，说：「下雨了。」");
  const { asked, canvas, shot, sent, ways } = await filmWith("林夏", "", speaking, []);
  // Only the words in quotation marks are new. The people stay the same, so the new line is sent
  // without a question to the model.
  canvas.nodeById(shot.id)!.prompt = shot.prompt!.replace("下雨了", "天晴了");
  await ways.alone();
  expect([asked.length, sent().prompt]).toEqual([0, expect.stringContaining("「天晴了。」")]);
  const making = await filmWith("李大爷", reads(["李大爷"]), SHOTS, ["林夏.png"]);
  // The clip is already being made, so an agent that only reads the card must neither cause a
  // question nor change who is recorded in it.
  making.shot.status = "generating";
  await making.ways["by an agent"]();
  expect([making.asked.length, making.pictured()]).toEqual([0, ["林夏"]]);
});

test("whoever is new to a film that defines its people is told there, too", async () => {
  const { pictured, ways } = await filmWith("李大爷", reads(["李大爷"]), SUBJECTS, ["林夏.png"]);
  await ways.alone();
  // 李大爷 takes the place of a subject that the film's own text defines, and the record names him
  // alone.
  expect(pictured()).toEqual(["李大爷"]);
});

test("who was new to a film that is run goes when the words are undone that brought them", async () => {
  const { canvas, pictured, ways } = await filmWith("李大爷", reads(["李大爷"]), SHOTS, ["林夏.png"]);
  await ways["with its film"]();
  expect(pictured()).toEqual(["李大爷"]);
  // The first undo takes back the run and the second the typing before it. The people belong to
  // the words, so they change back only with the second.
  canvas.undo();
  expect(pictured(), "the run").toEqual(["李大爷"]);
  canvas.undo();
  expect(pictured()).toEqual(["林夏"]);
});

test.each(["card", "film"])(
  "whoever orders at the %s and goes on to another project while it is asked is offered nothing there",
  async (place) => {
    const { canvas, sent, shot, ways } = await filmWith("李大爷", reads(["李大爷"]), "雨天的故事", []);
    const { planChat } = canvas.bridge!.mirabo;
    Object.assign(canvas.bridge!.mirabo, {
      // The project changes while the question is under way, which is after the order was given
      // and before there is anything to offer.
      planChat(request: Parameters<typeof planChat>[0]) {
        canvas.setProject("乙");
        return planChat(request);
      },
    });
    // Dialogs of earlier tests are still in the document and would be found by the query below.
    for (const old of document.querySelectorAll("dialog")) old.remove();
    if (place === "card") await ways.alone();
    else await runLongformGroup(canvas, canvas.nodeById(shot.parentId) as LongNode);
    // Neither a dialog nor an order may appear in the project that is open now; the answer itself
    // arrives as usual.
    expect([canvas.state.projectName, document.querySelector("dialog"), sent()]).toEqual([
      "乙",
      null,
      undefined,
    ]);
  },
);

/**
 * Shots two and three get a spoken line, so a name stands there for a voice as well as for a face.
 */
const SPOKEN = SHOTS.replace("浇花", "浇花，说：「早。」").replace("看报", "看报，说：「下雨了。」");

test("whoever an agent puts into a finished film is filmed, and nobody whose place they took", async () => {
  const { answers, asked, change, sent, ways } = await filmWith("林夏", "", SPOKEN, ["林夏.png"]);
  await ways["with its film"]();
  answers.push(reads(["王奶奶"]));
  change("林夏看报", "王奶奶看报");
  await ways.alone();
  // 短发 is how the film describes 林夏. Looking for it finds her also where her name is gone but her
  // description was left behind.
  expect([asked.length, sent().prompt]).toEqual([1, expect.not.stringMatching(/林夏|短发/)]);
});

test("whoever is given back before anything is ordered comes without the other, whose photo an agent had connected", async () => {
  const photos = ["林夏.png", "老周.png"];
  const { answers, asked, change, sent, ways } = await filmWith("林夏", "", SPOKEN, photos);
  await ways["with its film"]();
  // What the finished film was ordered with, kept to be compared with the order after the detour.
  const { prompt, refImages } = sent();
  answers.push("");
  // Puts 老周 in with his photo, then gives the place back in the next line, and nothing is ordered
  // in between.
  change("林夏看报", "老周看报", "老周.png");
  change("老周看报", "林夏看报");
  await ways.alone();
  // The text is the ordered one again, so nobody needs to be asked. The pictures are equal too,
  // which means that the photo connected on the way is not sent.
  expect([asked.length, sent()]).toEqual([0, expect.objectContaining({ prompt, refImages })]);
});

test.each(["王奶奶", "隔壁的王奶奶"])(
  "%s, who stands wherever a name stood on an ordered card, is asked about in a few words, and told anew",
  async (stranger) => {
    const { answers, asked, change, sent, ways } = await filmWith("林夏", "", "雨天的故事", ["林夏.png"]);
    await ways["with its film"]();
    answers.push(reads(["王奶奶"]));
    // Replaces the bare name, so it also changes where the card defines her and not just where she
    // acts.
    change("林夏", stranger);
    await ways.alone();
    // The question quotes the few words of the action before and after, and not the whole card
    // with its definitions.
    expect(asked).toEqual([expect.stringContaining(`改之前：\n林夏看报\n改之后：\n${stranger}看报\n\n输出`)]);
    expect(sent().prompt).toMatch(/^subject_definitions:[^林]*王奶奶看报[^林]*$/);
    // Two parts mean one occurrence: the newcomer stands in the action and is not put into a
    // definition that was made for 林夏.
    expect(sent().prompt.split(stranger), "only where it happens").toHaveLength(2);
  },
);

test("a first frame that shows whoever was there before is named, and its card draws who is there now", async () => {
  const photos = ["林夏.png", "老周.png"];
  const { answers, canvas, change, drawings, order, shot, ways } = await filmWith("林夏", "", "雨天", photos);
  await ways["with its film"]();
  // Says who is seen but leaves `first` out, since an undefined field is dropped by
  // `JSON.stringify`. The warning then rests on the people alone.
  answers.push(reads(["老周"]));
  change("林夏看报", "老周看报");
  expect(await ways.alone()).toMatch(/开头还是原来的人.*「第 3 段起点帧」.*那里是林夏/);
  const frame = longfilmFrameNode(canvas, canvas.nodeById(shot.parentId)!, 2)!;
  // Ordering the frame's own card after the change is what brings the picture up to date.
  await order(frame.id);
  const drawn = drawings().at(-1);
  // Both the words and the pictures sent must have moved on to 老周; a photo of 林夏 among them would
  // bring her face back.
  expect([drawn.prompt, drawn.refImages.join()]).toEqual([
    expect.stringMatching(/老周看报/),
    expect.stringMatching(/^(?!.*林夏).*老周/),
  ]);
  // With the new picture in place the same order has nothing left to tell.
  expect(await ways.alone()).toBe("");
});

test("a first frame that was drawn anew is named again when its shot is given back to whoever was there before", async () => {
  const { answers, canvas, change, order, shot, ways } = await filmWith("林夏", "", "雨天", []);
  await ways["with its film"]();
  answers.push(reads(["老周"]));
  change("林夏看报", "老周看报");
  expect(await ways.alone()).toContain("那里是林夏，没有老周");
  // From now on the picture shows 老周, so it is he who counts as being there in the comparisons
  // that follow.
  await order(longfilmFrameNode(canvas, canvas.nodeById(shot.parentId)!, 2)!.id);
  answers.push(reads(["林夏", "老周"]));
  change("老周看报", "林夏和老周看报");
  // The comparison is made with the picture as it was last drawn. Measured against the first plan,
  // 林夏 would not be missing.
  expect(await ways.alone()).toContain("那里是老周，没有林夏");
  // A photo whose title names nobody. The model can only give back its marker, and the message has
  // to call it by its title.
  const photo = canvas.addNode("image", { title: "IMG_7.jpg", src: "photo.png", status: "ready" })!;
  answers.push(reads([promptMarker(photo.id), "老周"]));
  change("林夏和老周", `${promptMarker(photo.id)}和老周`, photo.title);
  expect(await ways.alone()).toContain("那里是老周，没有「IMG_7.jpg」");
});

test.each([[], ["林夏.png", "老周.png"]])(
  "a first frame whose segment brings somebody in later is drawn as before, until that begins otherwise",
  async (...photos) => {
    // With a line in each shot, so that a change of the words that are spoken can be tried as
    // well.
    const film = await filmWith("林夏", "", "雨天", photos, "下雨了。");
    const { answers, canvas, change, drawings, order, shot, ways } = film;
    await ways["with its film"]();
    const frame = longfilmFrameNode(canvas, canvas.nodeById(shot.parentId)!, 2)!;
    // Orders the frame anew and keeps only what decides how the picture looks.
    const drawn = async () => {
      await order(frame.id);
      const { prompt, refImages } = drawings().at(-1);
      return { prompt, refImages };
    };
    // The order before any change, which the later ones must equal in words and pictures.
    const planned = await drawn();
    // An empty `first` says that the segment begins as before, though 老周 is in it now.
    answers.push(reads(["林夏", "老周"], ""));
    // An agent connects his photo, too.
    change("林夏看报", "林夏看报，老周端茶进来", "老周.png");
    // His photo is connected to the segment and may not slip into the order for its first frame.
    expect([await ways.alone(), await drawn()]).toEqual(["", planned]);
    change("下雨了", "天晴了");
    expect([await ways.alone(), await drawn()]).toEqual(["", planned]);
    // Exchanges the one who comes later for another and back again. Neither is there at the
    // beginning, so the frame's order stays the planned one.
    for (const [who, other] of [
      ["老周", "店员"],
      ["店员", "老周"],
    ]) {
      answers.push(reads(["林夏", other], ""));
      change(`${who}端茶`, `${other}端茶`);
      expect([await ways.alone(), await drawn()]).toEqual(["", planned]);
    }
    answers.push(reads(["林夏", "老周"], "深夜，林夏看报"));
    change("林夏看报", "深夜，林夏看报");
    expect(await ways.alone()).toContain("开头还是原来的");
    // The new beginning changes the words of the picture and nothing else: the reference pictures
    // are still those of the plan.
    const night = { ...planned, prompt: planned.prompt.replace("林夏看报", "深夜，林夏看报") };
    expect(await drawn()).toEqual(night);
    answers.push(reads(["老周"], "老周端茶进来"));
    // Takes 林夏 out altogether, so the segment begins with the one who used to come later, and the
    // picture must lose her name and description.
    change("深夜，林夏看报，", "");
    await ways.alone();
    expect((await drawn()).prompt).not.toMatch(/林夏|短发/);
  },
);

test.each([
  ["somebody who stays is called after them", "看报"],
  ["the first frame was drawn in other words before", "织毛衣"],
])("whoever comes only later may go again, also where %s", async (_, begins) => {
  // Contains 老周, the name of the person who comes and goes. A search for the bare name would find
  // it in the one who stays.
  const staying = "老周妈妈";
  const { answers, change, redraw, ways } = await filmWith(staying, reads([staying]), "雨天", []);
  await ways["with its film"]();
  // In the first row the words stay as they are and only the picture is new; in the second the
  // frame says something that the shot takes over with the next change.
  redraw("看报", begins);
  // First 老周 joins, then 店员 takes the same part. Both enter after the beginning, so neither the
  // coming nor the going may call for a new first frame.
  for (const [who, from, to] of [
    ["老周", "看报", `${begins}，老周端茶进来`],
    ["店员", "，老周端", "，店员端"],
  ]) {
    answers.push(reads([staying, who], ""));
    change(from, to);
    expect(await ways.alone()).toBe("");
  }
});

test("whoever was drawn into a first frame and has gone since is told, though they came only later", async () => {
  const { answers, change, redraw, ways } = await filmWith("林夏", "", "雨天", []);
  await ways["with its film"]();
  // Draws 老周 into the picture himself, unlike above, where he appeared only in the course of the
  // shot.
  redraw("看报", "看报，老周端茶进来");
  answers.push(reads(["林夏", "老周"], ""));
  change("看报", "看报，老周端茶进来");
  // Shot and picture agree here, as both have him.
  expect(await ways.alone()).toBe("");
  answers.push(reads(["林夏"], ""));
  change("，老周端茶进来", "");
  // The model again says that the segment begins as before, but the picture still shows two people
  // and only one is left in the text.
  expect(await ways.alone()).toContain("那里是林夏、老周");
});

test("a first frame that was drawn for words which are taken back is compared with what it shows", async () => {
  const { answers, asked, change, redraw, ways } = await filmWith("林夏", "", "雨天", []);
  await ways["with its film"]();
  change("看报", "弹琴");
  // Picture and shot say the same thing at this moment, though the shot is not ordered with it.
  redraw("看报", "弹琴");
  // Goes back to the planned words with a small addition, so the shot resembles the last order
  // while the picture does not.
  change("弹琴", "看报，笑了");
  answers.push(reads(["林夏"], "林夏看报"));
  expect(await ways.alone()).toContain("开头还是原来的画面");
  // The frame's words were once the shot's own, so the question does not present them as drawn
  // separately.
  expect(asked.at(-1)).not.toContain("首帧是另外画的");
});

test("a first frame in words of its own is compared with both once its segment was ordered with it", async () => {
  const { answers, asked, change, redraw, ways } = await filmWith("林夏", "", "雨天", []);
  await ways["with its film"]();
  change("看报", "弹琴");
  // The frame tells the moment in words that never stood in the shot.
  redraw("看报", "坐在钢琴前");
  answers.push(reads(["林夏"], "林夏弹琴"));
  // The picture was drawn after the change to 弹琴, so its order goes through without a warning
  // although the words differ.
  expect(await ways.alone()).toBe("");
  answers.push(reads(["林夏"], ""));
  // Two more changes, each after an order. The second finds 弹琴 again and puts its words before the
  // first addition.
  for (const end of ["，合上琴盖", "，站起来"]) {
    change("弹琴", `弹琴${end}`);
    expect(await ways.alone()).toBe("");
    // The model still has to be told that the picture has words of its own, as otherwise it would
    // compare the shot with its last text alone.
    expect(asked.at(-1)).toContain("首帧是另外画的");
  }
});

test("a first frame is told which photo is of what it shows, also where its segment begins as before", async () => {
  const { answers, canvas, change, drawings, order, shot, ways } = await filmWith("林夏", "", "雨天", []);
  await ways["with its film"]();
  const photo = canvas.addNode("image", { title: "报纸.png", src: "paper.png", status: "ready" })!;
  // The marker of the photo stands in the beginning that the model gives back, so it has to become
  // a picture number in the frame's own order.
  answers.push(reads(["林夏"], `林夏看报${promptMarker(photo.id)}`));
  change("林夏看报", `林夏看报${promptMarker(photo.id)}`, photo.title);
  await ways.alone();
  await order(longfilmFrameNode(canvas, canvas.nodeById(shot.parentId)!, 2)!.id);
  const { prompt, refImages } = drawings().at(-1);
  expect(prompt).toContain(`林夏看报@图${refImages.indexOf(photo.src) + 1}`);
});

test("a first frame that shows another first moment is named until it is drawn anew, or the change is taken back", async () => {
  const film = await filmWith("林夏", "", "雨天", []);
  const { answers, asked, canvas, change, drawings, order, shot, ways } = film;
  await ways["with its film"]();
  // Two answers for the same segment: one with a new first moment and one that says it begins as
  // before.
  const [told, same] = [reads(["林夏"], "深夜大雪里，林夏看报"), reads(["林夏"], "")];
  answers.push(same);
  // A movement of the camera comes after the beginning, so no new picture is asked for.
  change("看报", "看报，镜头慢慢推近");
  expect(await ways.alone()).toBe("");
  answers.push(told);
  change("林夏看报", "深夜大雪里，林夏看报");
  expect(await ways.alone()).toMatch(/开头还是原来的画面.*「第 3 段起点帧」/);
  // No answer for the next change. What was found out before has to hold, so the warning remains.
  answers.push("");
  change("慢慢", "很慢地");
  expect(await ways.alone()).toContain("开头还是原来的画面");
  // The question quotes the words of the picture, since an earlier change was ordered without a
  // new frame.
  expect(asked.at(-1)).toContain("首帧：\n林夏看报\n改之后：");
  change("很慢地", "慢慢");
  // With this the beginning is again what the picture shows, and the warning ends without an
  // answer from the model.
  change("深夜大雪里，", "");
  expect(await ways.alone()).toBe("");
  answers.push(told);
  change("林夏看报", "深夜大雪里，林夏看报");
  expect(await ways.alone()).toContain("开头还是原来的画面");
  await order(longfilmFrameNode(canvas, canvas.nodeById(shot.parentId)!, 2)!.id);
  expect(drawings().at(-1).prompt).toContain("深夜大雪里");
  // The words on the card are the same as two lines before; it is the new picture alone that ends
  // the warning.
  expect(await ways.alone()).toBe("");
});

test("a first frame whose shot was written anew in fields is drawn with its new first moment", async () => {
  const { answers, asked, canvas, drawings, order, shot, ways } = await filmWith("林夏", "", "雨天", []);
  await ways["with its film"]();
  const frame = longfilmFrameNode(canvas, canvas.nodeById(shot.parentId)!, 2)!;
  // The light stands ahead of the first shot in its field, so it belongs to the beginning without
  // being a part of the shot's sentence.
  const anew = (light: string) =>
    `subject_definitions:\n<Subject 1>：林夏\n\ndetailed_description: ${light} [Shot 1] 林夏看报，翻过一页。`;
  // The first two rounds write the whole card anew; the third adds its word at the very end, after
  // the last sentence.
  for (const light of ["深夜大雪，冷光。", "正午，海边。", "黄昏"]) {
    answers.push(reads(["林夏"], `${light}林夏看报`));
    const node = canvas.nodeById(shot.id)!;
    edit(canvas, () => void (node.prompt = light === "黄昏" ? `${node.prompt} ${light}` : anew(light)));
    expect(await ways.alone()).toContain("开头还是原来的画面");
    await order(frame.id);
    expect(asked.at(-1)).toMatch(new RegExp(`改之后：[^]*${light}`));
    // The drawing takes up the light and the action, while the mark `[Shot 1]` may not stand in
    // its first line.
    expect(drawings().at(-1).prompt).toMatch(new RegExp(`^(?!.*Shot)(?=[^]*${light})[^]*林夏看报`));
    expect(await ways.alone()).toBe("");
  }
});

test.each([false, true])(
  "what was typed into the program's own words stays when somebody else comes, also from an older version: %s",
  async (isOlder) => {
    const { answers, canvas, change, sent, shot, ways } = await filmWith("林夏", "", "雨天", [], "下雨了。");
    await ways["with its film"]();
    answers.push(reads(["林夏"], ""));
    // Changes a phrase that came with the card and not from the plan, so it is a wish of the user
    // within words the program wrote.
    change("画面干净，", "画面干净明亮，");
    const { prompt } = canvas.nodeById(shot.id)!;
    await ways.alone();
    // The order must neither rewrite the card nor lose the word on its way to the model.
    expect([canvas.nodeById(shot.id)!.prompt, sent().prompt]).toEqual([
      prompt,
      expect.stringContaining("画面干净明亮，"),
    ]);
    if (isOlder) {
      // Gives the card another set of marks, in which `readAs` is missing and the typed word is
      // noted beside the planned text. The opening hooks then run over the nodes, as the card has
      // to be read from these marks.
      const shown = { text: "林夏看报 明亮", among: { planned: "林夏看报", typed: ["明亮"] } };
      const marks = { rawPrompt: prompt, written: prompt, readAs: undefined, structured: true, shown };
      Object.assign(canvas.nodeById(shot.id)!.longform!, marks);
      canvas.hooks.opening.run(canvas.state.nodes);
    }
    const says = [{ who: "老周", line: "下雨了。" }];
    answers.push(JSON.stringify({ segments: [{ segment: 1, seen: ["老周"], says, first: "老周看报" }] }));
    change("林夏看报", "老周看报");
    await ways.alone();
    // 老周 takes over the action and the line, and the typed word is still in its place. The pattern
    // leaves no room for 林 before, between or after.
    expect(sent().prompt).toMatch(/^[^林]*老周看报 老周[^林]*画面干净明亮，[^林]*$/);
  },
);

test("an agent that gives a part to somebody new, with another voice, and has the other speak softly is taken at its word", async () => {
  const laid = await laidFilm([]);
  const { canvas, run, settled } = laid;
  for (const install of [installOperations, installNodeTools]) install(canvas);
  Object.assign(canvas, { gesture: {} });
  const people = { 魏伯: "花白短发", 宁子: "齐肩黑发" };
  const plan = {
    characters: Object.entries(people).map(([name, appearance]) => ({ name, appearance, voiceDesc: "低沉" })),
    shots: ["魏伯修表", "宁子推门进来，魏伯抬头"].map((prompt, at) => ({
      seconds: 10,
      prompt,
      line: ["魏伯：走了。", "宁子：我来取表。\n魏伯：修好了。"][at],
      characters: Object.keys(people).slice(0, at + 1),
    })),
  };
  // Taken from the end: the plan is the first answer and the reading of the changed segment the
  // second.
  const answers = [reads(["阿舟", "魏伯"], ""), JSON.stringify(plan)];
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content: answers.pop() }) });
  const film = await plannedFilm(laid, { prompt: "修表铺", target: 20 }, []);
  await run(film);
  const [, { id, prompt = "" }] = longformShots(canvas, film);
  const voice = canvas.addNode("audio", { title: "阿舟", src: "azhou.wav", status: "ready" })!;
  // The id of the voice that the card names first, read out of its marker, so that it can be
  // exchanged in the text as well as among the references.
  const [, old] = /<Audio 1>：来自 @<ref:([^>]+)>/.exec(prompt)!;
  // Does by hand what an agent would: another name, other looks, another voice, and a new manner
  // of speaking for the second voice.
  const own = prompt
    .replaceAll("宁子", "阿舟")
    .replace("齐肩黑发", "工装夹克")
    .replace(old, voice.id)
    .replace("<Audio 2> 的音色与语气，清晰自然地", "<Audio 2> 的音色，压低声音");
  // What already leads into the segment without the old voice. The list replaces the references,
  // so whatever is missing from it would be cut off.
  const feeds = canvas.state.edges
    .filter(({ from, to }) => to === id && from !== old)
    .map(({ from }) => from);
  canvas.applyTool("canvas_update_node", { id, prompt: own, reference_node_ids: [...feeds, voice.id] });
  const { data } = (await settled(
    Promise.resolve(canvas.applyTool("canvas_get_node", { id, with_video_input: true })),
  )) as ToolResult;
  // The card keeps the agent's text to the letter, and what would be sent has the soft voice,
  // though the model was asked about the people in between.
  expect(data).toMatchObject({
    prompt: own,
    videoInput: { prompt: expect.stringContaining("压低声音说出台词") },
  });
});

test("a segment of a film without people is only asked about for its first frame", async () => {
  const laid = await laidFilm([]);
  const { canvas, films, run } = laid;
  const shots = ["雪山", "湖面", "草原"].map((place) => ({
    seconds: 10,
    prompt: `清晨，${place}`,
    characters: [],
  }));
  // The model names a climber although the film has no people. The plan is at the end, as the
  // answers are taken from there.
  const answers = [reads(["登山者"], "深夜的雪山"), JSON.stringify({ characters: [], shots })];
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content: answers.pop() }) });
  const film = await plannedFilm(laid, { prompt: "高原的一天", target: 30 }, []);
  await run(film);
  const [shot] = longformShots(canvas, film);
  shot.prompt = shot.prompt!.replace("清晨，雪山", "深夜，登山者的雪山");
  expect(await order(laid, shot.id)).toContain("开头还是原来的画面");
  // The changed words are sent as they stand, and the empty list shows that both answers were
  // used.
  expect([films().at(-1).prompt, answers]).toEqual([expect.stringContaining("深夜，登山者的雪山"), []]);
  // The climber from the answer is not made a character of the film.
  expect(canvas.nodeById(film.id)!.longform!.storyBible?.characters).toEqual([]);
});

test("a thing that comes last in a film without people is not in the first frame", async () => {
  const laid = await laidFilm([]);
  const { canvas, sent } = laid;
  const shots = ["丝带", "剪刀", "牛皮纸"].map((thing) => ({
    seconds: 10,
    prompt: `木桌上的${thing}`,
    characters: [],
  }));
  const box = canvas.addNode("image", { title: "礼盒.png", src: "box.png", status: "ready" })!;
  const mark = promptMarker(box.id);
  // No person and an unchanged beginning: the box that was added is mentioned only at the end of
  // the shot.
  const answers = [
    JSON.stringify({ segments: [{ segment: 1, seen: [], first: "" }] }),
    JSON.stringify({ characters: [], shots }),
  ];
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content: answers.pop() }) });
  const film = await plannedFilm(laid, { prompt: "包装一份礼物", target: 30 }, []);
  const [shot] = longformShots(canvas, film);
  shot.references = [...shot.references, referenceTo(box)];
  shot.prompt = shot.prompt!.replace("丝带", `丝带，最后镜头落在礼盒${mark}上`);
  await order(laid, shot.id);
  // The last two requests are the first frame and then the clip. The photo of the box goes along
  // with the clip alone.
  expect(sent.slice(-2).map(({ refImages }) => refImages.includes(box.src))).toEqual([false, true]);
});

test.each([
  ["林夏", "深夜大雪里，林夏看报"],
  ["老周", "老周看报"],
])("a picture that was put on a first frame since %s came begins it as it is written", async (who, words) => {
  const { answers, canvas, change, shot, ways } = await filmWith("林夏", "", "雨天", []);
  await ways["with its film"]();
  answers.push(reads([who], words));
  change("林夏看报", words);
  const frame = longfilmFrameNode(canvas, canvas.nodeById(shot.parentId)!, 2)!;
  // Put there by hand after the change was written but before it is ordered, so the picture is
  // taken to show the new words.
  edit(canvas, () => canvas.putMedium(frame, { src: "kelvo-media://media/night.png" }));
  expect(await ways.alone()).not.toContain("开头还是");
  // A further change of the beginning, after which that picture is out of date as well.
  answers.push(reads([who], `正午的海边，${who}看报`));
  change(words, `正午的海边，${who}看报`);
  expect(await ways.alone()).toContain("开头还是原来的画面");
});

test.each([
  ["by an agent", true],
  ["by hand", true],
  ["by its old words, while the new ones are typed", false],
])(
  "a first frame that is drawn anew %s before its shot is changed is known by the words of its picture",
  async (how, isNew) => {
    const { answers, asked, canvas, change, order, shot, ways } = await filmWith("林夏", "", "雨天", []);
    await ways["with its film"]();
    const frame = longfilmFrameNode(canvas, canvas.nodeById(shot.parentId)!, 2)!;
    // Only the frame's words change here; its shot is still about 林夏 until further down.
    const prompt = frame.prompt!.replaceAll("林夏", "老周");
    const write = () => edit(canvas, () => void (frame.prompt = prompt));
    const { mirabo } = canvas.bridge!;
    const { image } = mirabo;
    if (how === "by an agent")
      canvas.applyTool("canvas_write_node", { kind: "image", title: frame.title, prompt, src: "new.png" });
    else {
      // In this case the new words are there before the picture is ordered. In the third row they
      // come only with the request, when the old ones are already on their way.
      if (isNew) write();
      // Stands for somebody who goes on typing while the picture is being drawn.
      mirabo.image = (request) => {
        write();
        return image(request);
      };
      await order(frame.id);
    }
    answers.push(reads(["老周"], ""));
    change("林夏看报", "老周看报");
    // There is nothing to tell where the picture was ordered with 老周. Where it was ordered with 林夏
    // the warning comes, although the frame's card names him by then.
    expect((await ways.alone()) === "").toBe(isNew);
    expect(asked.at(-1)).toContain(`首帧：\n${prompt}\n改之后：`);
    expect(asked.at(-1)).toContain("第 1 段的首帧是另外画的");
  },
);

test("what is typed at the end of an ordered card, or while its first frame is drawn, is no part of that picture", async () => {
  const { answers, asked, canvas, order, shot, ways } = await filmWith("林夏", "", "雨天", []);
  await ways["with its film"]();
  const frame = longfilmFrameNode(canvas, canvas.nodeById(shot.parentId)!, 2)!;
  const mirabo = canvas.bridge!.mirabo;
  const { image } = mirabo;
  // Typed into the shot and not into the frame, at the moment when the picture is requested.
  mirabo.image = (request) => {
    edit(canvas, () => void (canvas.nodeById(shot.id)!.prompt += " 深夜，大雪"));
    return image(request);
  };
  await order(frame.id);
  answers.push(reads(["林夏"], "深夜大雪里，林夏看报"));
  expect(await ways.alone()).toContain("开头还是原来的画面");
  // Both versions are quoted side by side, so the added night stands as a change and is not taken
  // for something that the finished picture shows.
  expect(asked.at(-1)).toMatch(/改之前：\n林夏看报\n改之后：\n林夏看报 深夜，大雪\n/);
});

test("a segment that goes on from another is asked about until that one is made anew, or the change is taken back", async () => {
  // The third segment goes on from the end of the second, so it has the second one's clip to begin
  // with and not a picture of its own.
  const rows = ["老周", "林夏和老周", "林夏和老周"].map((who, at) => ({
    seconds: 10,
    prompt: `${who}点灯${at}`,
    characters: who.split("和"),
    transitionType: at === 2 ? ("continue" as const) : ("hard_cut" as const),
  }));
  const storyBible = bibleOf({ 林夏: "短发", 老周: "白发" });
  const laid = await laidFilm(rows, { mode: "hybrid", keyframesFirst: true, storyBible });
  const { canvas, run, shots } = laid;
  await run();
  const asked: string[] = [];
  // Each call brings its own answer, changes one shot and orders it. The questions of all calls
  // gather in `asked`.
  const change = (from: string, to: string, seen: string[], first: string, at = 2) => {
    async function planChat({ message }: { message: string }) {
      asked.push(message);
      return { content: reads(seen, first) };
    }
    Object.assign(canvas.bridge!.mirabo, { planChat });
    edit(canvas, () => void (shots()[at].prompt = shots()[at].prompt!.replace(from, to)));
    return order(laid, shots()[at].id);
  };
  const both = ["林夏", "老周"];
  // What is out of date here is the end of the second segment, and the message has to send the
  // user there.
  const old = /开头还是原来的画面.*从「第 2 段[^」]*」的结尾接着演/;
  expect(await change("林夏和老周点灯2", "正午的沙滩上，林夏和老周点灯2", both, "正午的沙滩")).toMatch(old);
  expect(await change("正午的沙滩上，", "", both, "")).toBe("");
  // The beginning is said to be as before, but the clip that it continues ends with two people and
  // 老周 is gone.
  expect(await change("林夏和老周点灯2", "林夏点灯2", ["林夏"], "")).toMatch(old);
  // A run that makes the one before anew begins with its new end.
  const dialogs = () => [...document.querySelectorAll("dialog")].at(-1)?.textContent;
  // First the third segment alone has failed, then the second as well. In the second round the run
  // makes both, so the third will begin with a new end and needs no warning.
  for (const at of [2, 1]) {
    shots()[at].status = "error";
    await runLongformGroup(canvas, canvas.nodeById(laid.group.id) as LongNode);
    expect(/开头还是/.test(dialogs()!)).toBe(at === 2);
  }
  for (const at of [1, 2]) shots()[at].status = "ready";
  // Now the second segment is filmed anew with 林夏 alone, which is what the third one's changed
  // text needs.
  await change("林夏和老周点灯1", "林夏点灯1", ["林夏"], "", 1);
  expect(await order(laid, shots()[2].id)).toBe("");
  // Whoever acts otherwise there would else be told to pay for the one before.
  const isToldSo = asked.map((message) =>
    message.includes('第 1 段接着上一段的结尾演：开头只换了动作或配了图片也写 ""'),
  );
  // The remark goes with the questions about the third segment. The last question concerns the
  // second, which starts with a hard cut.
  expect(isToldSo).toEqual([true, true, true, false]);
});

test("a run tells before it is paid that a failed clip would begin with whoever was there before", async () => {
  const { answers, canvas, pictured, shot, ways } = await filmWith("林夏", "", "雨天", [
    "林夏.png",
    "老周.png",
  ]);
  await ways["with its film"]();
  const clip = canvas.nodeById(shot.id)!;
  // Looks like a clip that failed, so a run of the film will want to make it again.
  Object.assign(clip, { src: "", status: "error" });
  answers.push(reads(["老周"]));
  // Announces the typing, so that the change below becomes a step of its own which the undo can
  // find.
  canvas.beginTyping(clip, ["prompt"]);
  clip.prompt = clip.prompt!.replace("林夏看报", "老周看报");
  await runLongformGroup(canvas, canvas.nodeById(shot.parentId) as LongNode);
  expect([...document.querySelectorAll("dialog")].at(-1)?.textContent).toMatch(
    /上次失败.*开头还是原来的人.*「第 3 段起点帧」.*那里是林夏/,
  );
  // The answer is already recorded when the dialog opens, before anything is confirmed.
  expect(pictured()).toEqual(["老周"]);
  // One undo takes back the words together with the person who came with them.
  canvas.undo();
  expect(pictured()).toEqual(["林夏"]);
});

test.each([
  ["她", "林夏", true],
  ["王奶奶", "王奶奶", false],
  // Her photo itself, of which nobody can read whom it shows.
  ["@", "", true],
])(
  "a photo of 林夏 that was connected to her segment is sent where an agent writes %s for her: %s",
  async (name, seen, isSent) => {
    const film = await filmWith("林夏", "", "雨天的故事", []);
    const { answers, canvas, change, sent, shot, toasts, ways } = film;
    // The photo is known by its title alone. It comes after the planning, so the film has no
    // record of it as hers.
    const photo = { title: "林夏.png", src: "kelvo-media://media/coat.png", status: "ready" } as const;
    const { id } = canvas.addNode("image", photo)!;
    // Connected directly by an edge, without a mention in the text.
    canvas.state.edges.push({ id, from: id, to: shot.id });
    answers.push(reads(seen ? [seen] : []));
    // In the last row the marker of the photo itself takes the place of the name, so the model
    // sees nobody it could call by name.
    change("林夏", name === "@" ? promptMarker(id) : name);
    await ways.alone();
    const isTold = toasts.some((text) => text.startsWith("「林夏.png」已从「第 3 段"));
    // The photo is either sent or taken off with a message, so the two values are opposites: it
    // goes only when somebody else has the place.
    expect([sent().refImages.includes(photo.src), isTold]).toEqual([isSent, !isSent]);
  },
);

test("a question without an answer holds up the orders of two segments for ten seconds, and is asked once", async () => {
  const { asked, canvas, change, shot } = await filmWith("李大爷", "", SHOTS, []);
  Object.assign(canvas.bridge!.mirabo, {
    // Notes the question and never settles, so what ends the wait is the time limit and not an
    // answer.
    planChat: ({ message }: { message: string }) => new Promise(() => void asked.push(message)),
  });
  const [first] = longformShots(canvas, canvas.nodeById(shot.parentId)!);
  // The same stranger now stands in two segments, which is why one question can cover both.
  change("老周喝茶", "李大爷喝茶", "", first.id);
  for (const old of document.querySelectorAll("dialog")) old.remove();
  // Neither order is awaited, as both would wait for the model while the clock of the test stands
  // still.
  for (const { id } of [first, shot]) void canvas.submitGeneration(canvas.nodeById(id)!);
  const offered = () => document.querySelectorAll("dialog").length;
  const waits = () => [first, shot].map((one) => canvas.videoBusyEntryOf(one)?.label);
  await vi.advanceTimersByTimeAsync(9000);
  // After nine seconds both cards say what they are waiting for, and nothing has been offered.
  expect([asked.length, offered(), waits()]).toEqual([1, 0, Array(2).fill("正在看换了谁…")]);
  await vi.advanceTimersByTimeAsync(2000);
  // Eleven seconds are past the limit of ten. The orders go on without an answer and share one
  // dialog.
  expect([asked.length, offered(), canvas.nodeById(first.id)?.status]).toEqual([1, 1, "queued"]);
  expect(waits()).toEqual([undefined, undefined]);
});

test("whoever stops an order while it is asked who is there buys nothing, and a film that is run asks once", async () => {
  const { canvas, sent, shot } = await filmWith("李大爷", "", SHOTS, []);
  Object.assign(canvas.bridge!.mirabo, { planChat: () => new Promise(() => undefined) });
  for (const old of document.querySelectorAll("dialog")) old.remove();
  // Runs twice, so the same card is ordered again while the first order is still waiting.
  for (const _ of "ab") {
    void canvas.submitGeneration(canvas.nodeById(shot.id)!);
    await vi.advanceTimersByTimeAsync(1000);
  }
  // Stops the order through the entry that the card shows; after the time limit has passed there
  // must still be no dialog.
  canvas.videoBusyEntryOf(shot)?.stop?.();
  await vi.advanceTimersByTimeAsync(20_000);
  expect([document.querySelector("dialog"), sent()]).toEqual([null, undefined]);
  const film = canvas.nodeById(shot.parentId) as LongNode;
  // A new change, so that the film has something to ask when it is run after the stopped order.
  canvas.nodeById(shot.id)!.prompt += "，王奶奶走进来";
  for (const _ of "ab") void runLongformGroup(canvas, film);
  // For a run the label stands at the node from which the film was made, and not on one of its
  // segments.
  expect(canvas.videoBusyEntryOf(canvas.nodeById(film.longform.sourceId))?.label).toBe("正在看换了谁…");
  await vi.advanceTimersByTimeAsync(20_000);
  // Two runs were started and one dialog opens, so the second joins or gives way to the first.
  expect(document.querySelectorAll("dialog")).toHaveLength(1);
});

test("who is in a row that was changed in the table is asked when it is filmed", async () => {
  const rows = speaks("林夏", "老周").map((row) => ({ ...row, prompt: `${row.characters}看报` }));
  // The table now differs from `written` in this row alone, which is what marks it as changed.
  rows[1].prompt = "他的孙女看报";
  const written = rows.map(({ line = "" }, at) => ({ prompt: `${["林夏", "老周"][at]}看报`, line }));
  const film = await laidFilm(rows, { written, storyBible: bibleOf({ 林夏: "短发", 老周: "白发" }) });
  const asked = vi.fn(async (_: { message: string }) => ({ content: reads(["孙女"]) }));
  Object.assign(film.canvas.bridge!.mirabo, { planChat: asked });
  await film.run();
  // Exactly one question, about the second row; the first still reads as it was written.
  expect(asked.mock.calls.map(([{ message }]) => message)).toEqual([
    expect.stringMatching(/改之前：\n老周看报\n.*\n改之后：\n他的孙女看报/),
  ]);
  // The first clip keeps the description of 林夏. The second has neither description, since the
  // granddaughter is not 老周, whose place she took.
  expect(film.films().map(({ prompt }) => /短发|白发/.exec(prompt)?.[0])).toEqual(["短发", undefined]);
});

test.each([
  ["她", "林夏"],
  // Whoever has read it in haste sees her, too.
  ["老周", "老周"],
])(
  "%s, who stands wherever 林夏 stood on a finished card, speaks in the voice of %s",
  async (name, speaker) => {
    const rows = ["林夏", "老周", "林夏"].map((name, at) => ({
      seconds: 10,
      prompt: `${name}看报`,
      line: `${name}：台词${at}`,
      characters: [name],
    }));
    const laid = await laidFilm(rows, { storyBible: bibleOf({ 林夏: "短发", 老周: "白发" }) });
    await laid.run();
    // The model gives the line to 林夏 in both rows, also where her name no longer stands on the
    // card.
    const says = [{ who: "林夏", line: "台词2" }];
    const content = JSON.stringify({ segments: [{ segment: 1, seen: ["林夏", "老周"], says }] });
    Object.assign(laid.canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
    const shot = laid.shots()[2];
    shot.prompt = shot.prompt!.replaceAll("林夏", name);
    await order(laid, shot.id);
    // With 她 the model's word decides. With 老周 the card names somebody of the film outright, and
    // his voice is taken against the answer.
    const spoken = expect.stringMatching(`${name}看报 ${speaker}按 <Audio .> 的音色[^「]+「台词2」`);
    // Three clips from the run and one from the order after it.
    expect([laid.films().length, laid.films().at(-1).prompt]).toEqual([4, spoken]);
  },
);

test("a line that is read out over the film is nobody's, whoever a model has heard say it", async () => {
  const wishes = { audioSource: "narration", storyBible: bibleOf({ 林夏: "短发" }) } as const;
  const laid = await laidFilm(
    [{ seconds: 10, prompt: "林夏看报", line: "下雨了。", characters: ["林夏"] }],
    wishes,
  );
  // The answer gives the sentence to 林夏, though in a film with narration it is read out by a voice
  // outside the picture.
  const says = [{ who: "林夏", line: "下雨了。" }];
  const content = JSON.stringify({ segments: [{ segment: 1, seen: [], says }] });
  Object.assign(laid.canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  const [shot] = laid.shots();
  shot.prompt = shot.prompt!.replace("林夏看报", "报纸摊在桌上");
  await order(laid, shot.id);
  // She is gone from the segment, and the sentence stays without bringing her back as its speaker.
  expect(laid.shots()[0].longform).toMatchObject({ characters: [], dialogue: "下雨了。" });
});

test.each([
  "林夏把报纸摊在桌上。",
  "[Shot 1] 林夏放下报纸，说：“走吧。”",
  "integrated_multimodal_description: 暖光。 [Shot 1] 林夏放下报纸。\n\noverall_soundscape: 雨声\n\nnon_diegetic_music: N/A",
])("a film that is read out keeps a segment's sentence when its card is written anew: %s", async (prompt) => {
  // The planned sentence is in `line` and stands in none of the three new card texts.
  const row = { seconds: 10, prompt: "林夏看报", line: "下雨了。", characters: ["林夏"] };
  const laid = await laidFilm([row], { audioSource: "narration", storyBible: bibleOf({ 林夏: "短发" }) });
  const [shot] = laid.shots();
  // Each text is ordered as given and then with one word changed, so the sentence has to outlast a
  // second rewriting as well.
  for (const text of [prompt, prompt.replace("报纸", "旧报纸")]) {
    shot.prompt = text;
    await order(laid, shot.id);
    // Holds also for the text with a quoted 走吧, which does not take the place of the narrator's
    // sentence.
    expect(laid.shots()[0].longform.dialogue).toBe("下雨了。");
  }
});
