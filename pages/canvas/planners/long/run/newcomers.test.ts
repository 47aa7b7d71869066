// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { installOperations } from "../../../core/operations";
import { installNodeTools } from "../../../operations/nodes";
import { longformShots } from "../group";
import { laidFilm, order, plannedFilm } from "../long.fixture";

/**
 * 林夏 is in the second and the third segment. Only the third is rewritten later, so the film still
 * knows her from the second.
 */
const SHOTS = "[Shot 1] 老周喝茶。 [Shot 2] At 00:10.000, 林夏浇花。 [Shot 3] At 00:20.000, 林夏看报。";

/**
 * The same shots, with a definition before them that ties 林夏 to the first picture.
 */
const SUBJECTS = `subject_definitions:
<Subject 1> 来自 @图1 的林夏，提供长相和服装。

detailed_description: ${SHOTS}

overall_soundscape: 底噪。`;

/** A film with 林夏 in its last segment, where another name stands now, of which a model says who it is. */
async function filmWith(name: string, said: string, prompt: string, photos: string[]) {
  const laid = await laidFilm([]);
  const { canvas, films, settled } = laid;
  installOperations(canvas);
  installNodeTools(canvas);
  Object.assign(canvas, { gesture: {} });
  // The answer to the planning question. Without photos no material is tied to 林夏, and she is
  // known by her appearance alone.
  const plan = {
    characters: [
      { name: "林夏", appearance: "短发" },
      { name: "老周", appearance: "白发" },
    ],
    materials: photos.length > 0 ? { 图1: "林夏" } : {},
    shots: ["老周喝茶", "林夏浇花", "林夏看报"].map((text) => ({
      seconds: 10,
      prompt: text,
      characters: [text.slice(0, 2)],
    })),
  };
  const answers = [JSON.stringify(plan)];
  const asked: string[] = [];
  async function planChat({ message }: { message: string }) {
    asked.push(message);
    // The latest answer is given to every question from then on. An empty one throws, which is how
    // a row of a table below has the model fail.
    const content = answers.at(-1);
    if (!content) throw new Error("没有回答");
    return { content };
  }
  Object.assign(canvas.bridge!.mirabo, { planChat });
  const film = await plannedFilm(
    laid,
    { prompt, target: 30 },
    photos.map((title) => ({ title })),
  );
  // The plan has to be laid before the answer changes, and the questions asked for it are dropped,
  // so that `asked` counts only those about the newcomer.
  answers.push(said);
  asked.length = 0;
  const shot = longformShots(canvas, film)[2];
  // Only the name right before 看报 is replaced. Should 林夏 be named again later in the segment, she
  // stays in the text.
  shot.prompt = shot.prompt!.replace("林夏看报", `${name}看报`);
  // The segment is looked up at each call, so that a test also sees what an undo has put back.
  const pictured = () => longformShots(canvas, film)[2].longform.characters;
  const ways = {
    alone: () => order(laid, shot.id),
    "with its film": () => laid.run(film),
    "by an agent": () =>
      settled(Promise.resolve(canvas.applyTool("canvas_get_node", { id: shot.id, with_video_input: true }))),
  };
  const sent = () => films().findLast(({ client }) => client.nodeId === shot.id);
  return { asked, canvas, pictured, sent, shot, ways };
}

test.each([
  ["a written film with photos", SHOTS, ["林夏.png"]],
  ["a written film", SHOTS, []],
  ["an idea film with photos", "雨天的故事", ["林夏.png"]],
  ["an idea film", "雨天的故事", []],
])(
  "whoever is new to %s is not filmed with the face of the one whose place they take",
  async (_, prompt, photos) => {
    const { asked, sent, ways } = await filmWith("隔壁的李大爷", '{"names":["李大爷"]}', prompt, photos);
    await ways.alone();
    // The same film where the model finds no new person behind 她 serves as the measure: she is
    // still 林夏 and keeps her picture.
    const same = await filmWith("她", '{"names":[]}', prompt, photos);
    await same.ways.alone();
    expect([asked.length, same.asked.length]).toEqual([1, 1]);
    expect(sent().prompt).toContain("隔壁的李大爷看报");
    // Neither her name nor her looks from the plan may reach the film, or the newcomer would be
    // shown as her.
    expect(sent().prompt).not.toMatch(/林夏|短发/);
    // The number of pictures differs between the four kinds of film, so only the difference is
    // checked: one fewer once she is replaced.
    expect(same.sent().refImages.length - sent().refImages.length, "her picture").toBe(1);
  },
);

// The people change only when the model gives a name that the segment's text contains. No names, a
// failed answer or a name that is not there, such as 小美, leave 林夏 in place. Every row asks exactly
// once.
test.each([
  ["with its film", "隔壁的李大爷", '{"names":["李大爷"]}', ["李大爷"]],
  ["by an agent", "隔壁的李大爷", '{"names":["李大爷"]}', ["李大爷"]],
  ["by an agent", "女孩", '{"names":[]}', ["林夏"]],
  ["by an agent", "隔壁的李大爷", "", ["林夏"]],
  // Not in the text.
  ["alone", "女孩", '{"names":["小美"]}', ["林夏"]],
] as const)(
  "a segment that is ordered %s with %s in it, told as %s, shows %s",
  async (way, name, said, people) => {
    const { asked, pictured, ways } = await filmWith(name, said, SHOTS, ["林夏.png"]);
    await ways[way]();
    expect([asked.length, pictured()]).toEqual([1, people]);
  },
);

test("nobody is asked about while a segment still names its people, or is being made", async () => {
  // The third segment becomes 林夏看报，林夏笑了, of which only the first 林夏 is replaced. She is still
  // named, so there is nothing to ask, though an answer with a new name is ready.
  const twice = SHOTS.replace("看报", "看报，林夏笑了");
  const { asked, pictured, ways } = await filmWith("女孩", '{"names":["女孩"]}', twice, ["林夏.png"]);
  await ways.alone();
  expect([asked.length, pictured()]).toEqual([0, ["林夏"]]);
  const making = await filmWith("李大爷", '{"names":["李大爷"]}', SHOTS, ["林夏.png"]);
  // A segment under way keeps the people it was ordered with, even when an agent looks at it.
  making.shot.status = "generating";
  await making.ways["by an agent"]();
  expect([making.asked.length, making.pictured()]).toEqual([0, ["林夏"]]);
});

test("whoever is new to a film that defines its people is told there, too", async () => {
  const { pictured, ways } = await filmWith("李大爷", '{"names":["李大爷"]}', SUBJECTS, ["林夏.png"]);
  await ways.alone();
  expect(pictured()).toEqual(["李大爷"]);
});

test("who was new to a film that is run goes when the run is undone", async () => {
  const { canvas, pictured, ways } = await filmWith("李大爷", '{"names":["李大爷"]}', SHOTS, ["林夏.png"]);
  await ways["with its film"]();
  expect(pictured()).toEqual(["李大爷"]);
  // A single undo has to take the run and the new person back together.
  canvas.undo();
  expect(pictured()).toEqual(["林夏"]);
});

test("whoever goes on to another project while it is asked is offered nothing there", async () => {
  const { canvas, sent, ways } = await filmWith("李大爷", '{"names":["李大爷"]}', "雨天的故事", []);
  // Taken before it is replaced below, as the replacement calls it and would otherwise call
  // itself.
  const { planChat } = canvas.bridge!.mirabo;
  Object.assign(canvas.bridge!.mirabo, {
    planChat(request: Parameters<typeof planChat>[0]) {
      // The project changes after the question is asked and before its answer arrives, so the
      // answer belongs to a film that is no longer open.
      canvas.setProject("乙");
      return planChat(request);
    },
  });
  // The order ends with an empty answer, and no film is sent for the segment.
  expect(await ways.alone()).toBe("");
  expect(sent()).toBeUndefined();
});
