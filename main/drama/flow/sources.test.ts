/*
 * Films a short drama in a fake studio, replaces a photo the film was drawn from, and checks which
 * pictures a later message draws anew. Each test starts from filmed(), which gives live canvas
 * nodes: a write to lead or cup is the user's change, and the next studio.run reacts to it.
 * behind() tells which photos the film's noted sources no longer match, and drawn() which pictures
 * came since filming. The order of swap and run matters, because sources are noted during a run.
 */
import { expect, test } from "vitest";
import { type DrawnFrom, renewedPhotos } from "../../../common/planning/own-photos";
import { openStudio } from "../../../tests/support/studio";

/**
 * Later runs spread this and override only the message, so they speak to the same skill.
 */
const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：保温杯" };

const photo = (name: string) => `kelvo-media://media/${name}.jpg`;

/** A film whose lead and cup stand on cards of the user's own. */
async function filmed(isPaused: boolean) {
  const studio = openStudio();
  const { canvas } = studio;
  studio.reading = { shows: ["person", "product"] };
  const attachments = [];
  for (const title of ["女主", "杯子"]) {
    const card = { kind: "image", title, src: photo(title), status: "ready", imported: true };
    const { node_id: id } = await canvas.call("canvas_write_node", card);
    attachments.push({ id, kind: "image", title, src: card.src });
  }
  const first = await studio.run({ ...POXI, attachments, stepByStep: isPaused });
  const paused = isPaused ? await studio.resume(first) : undefined;
  // This is the state before the test changes anything, and its length is the mark from which
  // drawn() counts. The two photo cards were written first, so they come first here.
  const pictures = canvas.of("image");
  const [lead, cup] = pictures;
  return {
    studio,
    lead: lead!,
    cup: cup!,
    // Without a pause this does nothing, so one test body serves both cases.
    goOn: async () => void (paused && (await studio.resume(paused))),
    drawn: () => canvas.of("image").slice(pictures.length),
    /** As the canvas compares them before somebody pays. */
    behind() {
      // An id comes back once for each picture drawn from that photo, so the list can repeat.
      // Tests that care only about which photos changed put it in a Set.
      const sources: Record<string, DrawnFrom> = canvas.of("table")[0]!.filmed.sources;
      const cardOf = (id: string) => canvas.nodes.find((node) => node.id === id);
      return Object.entries(sources).flatMap(([id, one]) => renewedPhotos(one, cardOf(id), cardOf));
    },
  };
}

test.each([
  ["at the pause before its clips", true],
  ["in the finished film", false],
])(
  "what was drawn from a photo that is replaced %s is drawn anew when its user wants it",
  async (_, isPaused) => {
    const { studio, lead, cup, goOn, drawn, behind } = await filmed(isPaused);
    // The title changes together with the photo, and the request further down uses the new one.
    Object.assign(lead, { src: photo("阿梅"), title: "阿梅" });
    cup.src = photo("新杯子");
    await goOn();
    // A message that asks for no update must draw nothing, yet both photos still have to count as
    // replaced afterwards.
    await studio.run({ ...POXI, message: "谢谢" });
    expect([drawn(), new Set(behind())]).toEqual([[], new Set([lead.id, cup.id])]);
    const message = "《母亲离家》的「阿梅」和「杯子」改过了，请照它更新视频节点";
    expect((await studio.run({ ...POXI, message })).refusals).toEqual([]);
    // The lead has to come before the keyframes, since they are drawn with her new picture as a
    // reference.
    const [person, ...frames] = drawn();
    expect(person!.reference_node_ids).toEqual([lead.id]);
    // Each is paid for once, with the new lead in it.
    expect(frames.map(({ title }) => title)).toEqual([
      "Clip01_KF1",
      "Clip01_KF2",
      "Clip02_KF1",
      "Clip02_KF2",
    ]);
    // The id is that of the new node, so a keyframe that still pointed at the old lead would fail
    // here.
    for (const frame of frames) expect(frame.reference_node_ids).toContain(person!.id);
    expect(behind()).toEqual([]);
  },
);

test("another cup is drawn only where the old one was, and a new name changes nothing", async () => {
  const { studio, lead, cup, drawn } = await filmed(false);
  // Only src decides whether a photo was replaced. The new title and position leave the lead's
  // pictures alone, and just the two keyframes of Clip02, which were drawn from the cup, are
  // redone.
  Object.assign(lead, { title: "林晚本人", x: 900 });
  cup.src = photo("新杯子");
  await studio.run({ ...POXI, message: "《母亲离家》的「杯子」改过了，请照它更新视频节点" });
  expect(drawn().map(({ title }) => title)).toEqual(["Clip02_KF1", "Clip02_KF2"]);
});

test("a film whose pictures have noted nothing has none drawn anew, and notes them for the next time", async () => {
  const { studio, cup, drawn, behind } = await filmed(false);
  const [film] = studio.runStore.list();
  const { generatedImages } = film!.xijuGuard as { generatedImages: { drawnFrom?: DrawnFrom }[] };
  // Without drawnFrom there is nothing to compare a card with. The next run fills it in from the
  // cards as they are then, so the swapped cup becomes the noted source and does not count as a
  // change.
  for (const image of generatedImages) delete image.drawnFrom;
  studio.runStore.save(film!.runId, film!);
  cup.src = photo("新杯子");
  await studio.run({ ...POXI, message: "《母亲离家》的「杯子」改过了，请照它更新视频节点" });
  expect(drawn()).toEqual([]);
  await studio.run({ ...POXI, message: "第一句改成「今天谁也别想走出这门」" });
  expect(behind()).toEqual([]);
  cup.src = photo("更新的杯子");
  // The sources noted with the second cup now differ from the third one, and two pictures were
  // drawn from it, hence the id twice.
  expect(behind()).toEqual([cup.id, cup.id]);
});

test("a picture that is none of the film's own is drawn anew only where a clip shows it", async () => {
  const { studio, cup, drawn, behind } = await filmed(false);
  const picture = (title: string) => ({
    tool: "generate_image",
    args: { title, prompt: `${title}，写实`, reference_node_ids: [cup.id] },
  });
  // The model makes these two calls one after the other; once the list is empty it answers with
  // plain text, which ends the run.
  const steps: object[] = [picture("黑猫"), picture("封面")];
  studio.prompter = () => steps.shift() ?? { reply: "好的。" };
  await studio.run({ ...POXI, message: "再画一张黑猫和一张封面" });
  studio.prompter = () => undefined;
  const [clip] = studio.canvas.of("video");
  // The cat is the first picture drawn since filming. Now a clip refers to it, while the cover
  // stays without one.
  clip!.reference_node_ids.push(drawn()[0]!.id);
  cup.src = photo("新杯子");
  // The canvas knows them all, and looks at those that the clips show.
  expect(behind()).toHaveLength(4);
  await studio.run({ ...POXI, message: "《母亲离家》的「杯子」改过了，请照它更新视频节点" });
  // The first two entries are the cat and the cover from before the swap. What follows was drawn
  // for the update: the cat again, then the keyframes, and no second cover.
  const [, , cat, ...frames] = drawn();
  expect([cat, ...frames].map((one) => one?.title)).toEqual(["黑猫", "Clip02_KF1", "Clip02_KF2"]);
  expect(clip!.reference_node_ids).toContain(cat!.id);
});

test.each([
  ["before", true],
  ["after", false],
])(
  "the lead that was drawn again by hand %s her photo was replaced is brought up to date",
  async (_, isBefore) => {
    const { studio, lead, drawn, behind } = await filmed(false);
    const role = studio.canvas.of("image").find(({ title }) => title.startsWith("角色_1"))!;
    const swap = () => void (lead.src = photo("阿梅"));
    // madeFrom takes lead.src at the moment of the call. Run before swap it holds the old photo,
    // run after it the new one, so the order of the two steps is the whole difference between the
    // cases.
    const redraw = () => Object.assign(role, { src: photo("再来一张"), madeFrom: [lead.id, lead.src] });
    for (const step of isBefore ? [redraw, swap] : [swap, redraw]) step();
    // Redrawn first, the lead's picture rests on a photo that has since gone; redrawn last, it
    // already matches, and nothing is behind.
    expect(behind()).toEqual(isBefore ? [lead.id] : []);
    await studio.run({ ...POXI, message: "《母亲离家》的「女主」改过了，请照它更新视频节点" });
    const titles = drawn().map(({ title }) => title);
    // Whom the user has drawn from the new photo stays, and its keyframes are told of as after any such change.
    expect(titles).toHaveLength(isBefore ? 5 : 0);
    expect(JSON.stringify(studio.requests.at(-1))).toContain("还是照旧图画的");
    expect(behind()).toEqual([]);
  },
);
