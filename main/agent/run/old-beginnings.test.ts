// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { MiraboVideoSubmission, VideoOrder } from "../../../common/gateway";
import type { ConfirmRequest } from "../../../common/records/agent";
import { installOperations } from "../../../pages/canvas/core/operations";
import { installNodeTools } from "../../../pages/canvas/operations/nodes";
import { bibleOf, laidFilm, speaks } from "../../../pages/canvas/planners/long/long.fixture";
import type { ToolArgs } from "../../base/tools/record";
import { createVideoSubmission } from "../generation/submit-video";
import { answerUnasked } from "../unattended";
import type { AgentRunInput, AgentServices } from "./state";
import { testRun } from "./state.fixture";
import { executeToolBatch } from "./tool-batch";

/** A finished film in which 林夏 speaks, and an agent that works on it. */
async function agentOnFilm(input: Partial<AgentRunInput> = {}, last: object = {}) {
  // The film is run once before a test starts, so its clips and first frames already exist when
  // the agent begins to change them.
  const wishes = { storyBible: bibleOf({ 林夏: "短发" }), keyframesFirst: true };
  const [first, second] = speaks("林夏", "林夏");
  const film = await laidFilm([first!, { ...second!, ...last }], wishes);
  const { canvas, settled } = film;
  installOperations(canvas);
  installNodeTools(canvas);
  Object.assign(canvas, { gesture: {} });
  await film.run();
  // The submission code around this mock is the real one, so its calls show whether an order got
  // past the checks, and with which words and pictures.
  const submitVideo = vi.fn(async (_: VideoOrder) => ({ taskId: "t" }) as MiraboVideoSubmission);
  // `input` is spread last, so a test's own `confirm` replaces this one, which agrees to whatever
  // it is asked.
  const run = testRun({
    input: { confirm: async () => true, ...input },
    services: {
      canvas: {
        // The copy keeps results apart from the live cards: a later change to a node cannot alter
        // what an earlier call returned.
        call: async (tool: string, args: ToolArgs = {}) =>
          structuredClone(await canvas.applyTool(tool, args)),
      },
      toolContext: { videoOps: { submitVideoNode: createVideoSubmission({ gateway: { submitVideo } }) } },
      generation: {
        creditsForVideo: async () => 10,
        whyOwed: async () => "",
        whyNoFilm: async () => "",
        mayCome: async () => false,
      },
    } as unknown as AgentServices,
  });
  // Sends a single call through the real batch and gives back its error, or an empty string when
  // it went through. Tests can thus compare with "" for success.
  async function call(tool: string, args: ToolArgs) {
    const [entry] = await settled(executeToolBatch(run, [{ tool, args }], { thought: "" }));
    return entry!.result.error ?? "";
  }
  // Looked up again at each use, as calls and tests change the card in between. Index 1 is the
  // second shot, the one that `last` may override; `frame` takes the same index among the first
  // frames.
  const clip = () => film.shots()[1]!;
  return { canvas, call, clip, film, frame: () => film.frames()[1]!, run, submitVideo };
}

const BUS = "公交车上，林夏靠窗坐着";
/**
 * A dot does not match a line break, so the name of the frame and the advice to draw it must stand
 * on the same line of the message.
 */
const OLD = /没有提交，也没有扣费：开头还是原来的画面：这一段从「第 2 段起点帧」开始.*用 generate_image/;

// The first two cases swap 「画面1」 for the new picture and leave the rest of the prompt. The third
// sends the picture alone, without line or subject, and both must still reach the order.
test.each([
  ["on its card", true, (prompt: string) => prompt.replace("画面1", BUS)],
  ["with its order", false, (prompt: string) => prompt.replace("画面1", BUS)],
  ["with its order, by its picture alone", false, () => BUS],
])(
  "who rewrites a film's clip %s hears once that its first frame is old, and how to draw it anew",
  async (_, isOnCard, write) => {
    const { canvas, call, clip, frame, submitVideo } = await agentOnFilm();
    const { id, prompt = "" } = clip();
    const words = { prompt: write(prompt) };
    // Once the words are on the card the order names just the node; otherwise the order itself
    // carries them. Both ways have to end in the same refusal.
    if (isOnCard) await call("canvas_update_node", { id, ...words });
    const order = { node_id: id, ...(isOnCard ? {} : words) };
    expect(await call("submit_video_node", order)).toMatch(OLD);
    expect(submitVideo).not.toHaveBeenCalled();
    expect(canvas.applyTool("canvas_get_node", { id })).toMatchObject({
      data: { beginning: expect.stringContaining("第 2 段起点帧") },
    });
    // The refusal has already put the new picture into the frame's own prompt, so drawing it anew
    // needs no further words.
    expect(frame().prompt).toContain(BUS);

    // The very same order passes the second time: the hint is given once and does not block
    // whoever wants to keep the old frame.
    expect(await call("submit_video_node", order)).toBe("");
    const [{ prompt: sent }] = submitVideo.mock.calls[0]!;
    for (const told of [BUS, "「台词1」", "<Subject 1>"]) expect(sent).toContain(told);
    // The picture and the spoken line are stored apart, so `rawPrompt` is exactly the new words
    // even where the order's prompt held more.
    expect(clip().longform).toMatchObject({ rawPrompt: BUS, dialogue: "台词1" });
  },
);

test("who has drawn the first frame anew hears nothing of it", async () => {
  const { canvas, call, clip, frame, submitVideo } = await agentOnFilm();
  const order = { node_id: clip().id, prompt: BUS };
  expect(await call("submit_video_node", order)).toMatch(OLD);
  const { title, prompt } = frame();
  // The new picture takes the title of the old frame, which is how it comes to stand in for it:
  // the clip no longer reports an old beginning, and the order below is sent with this picture.
  canvas.applyTool("canvas_write_node", { kind: "image", title, prompt, src: "kelvo-media://media/bus.png" });
  expect(canvas.applyTool("canvas_get_node", { id: clip().id })).not.toHaveProperty("data.beginning");
  expect(await call("submit_video_node", order)).toBe("");
  expect(submitVideo.mock.calls[0]![0].refImages).toContain("kelvo-media://media/bus.png");
});

// 「保温杯」 is named in the words, so its moment is known and nothing is said. The 3 of 「3.jpg」 does
// occur in 「30 口水」, but as part of a longer number, which does not count as naming it.
test.each([
  ["保温杯.png", "最后她拿出保温杯喝一口", ""],
  // Nobody knows when it is seen.
  ["IMG_3.jpg", "最后她喝一口水", "那里没有「IMG_3.jpg」"],
  ["3.jpg", "最后她喝了 30 口水", "那里没有「3.jpg」"],
])(
  "of a thing on %s that only comes in later, a clip's first frame is not old: %s",
  async (title, words, told) => {
    const { canvas, call, clip } = await agentOnFilm();
    const { id, prompt = "" } = clip();
    const photo = canvas.addNode("image", { title, src: "thing.png", status: "ready" })!;
    canvas.state.edges.push({ id: "thing", from: photo.id, to: id });
    await call("canvas_update_node", { id, prompt: prompt.replace("画面1", `画面1，${words}`) });
    const error = await call("submit_video_node", { node_id: id });
    expect(error).toContain(told);
    // An empty `told` is contained in any string, so the check above proves nothing for the first
    // case; this one demands that there is no error.
    expect(error === "").toBe(told === "");
  },
);

test("words for the picture of a clip that has several shots are filmed with its line", async () => {
  // Two beats of five seconds with a cut at 5 make the clip one of several shots. Here the order
  // passes at the first try, with no word of an old frame.
  const beats = ["林夏骑车", "她停下"].map((prompt) => ({ seconds: 5, prompt, line: "" }));
  const { call, clip, submitVideo } = await agentOnFilm(
    {},
    { beats, cuts: [{ at: 5, offset: 5, label: "" }] },
  );
  expect(await call("submit_video_node", { node_id: clip().id, prompt: BUS })).toBe("");
  expect(submitVideo.mock.calls[0]![0].prompt).toMatch(/^公交车上，林夏靠窗坐着 .*“台词1”/);
});

test("a film's clip that its user has to order at the window keeps its words", async () => {
  // Answers as for a run with nobody there, so the order is turned down before it is sent.
  const confirm = async (request: ConfirmRequest) => answerUnasked(request, () => true);
  const { call, clip } = await agentOnFilm({ unattended: true, confirm });
  const { id, prompt } = clip();
  expect(await call("submit_video_node", { node_id: id, prompt: BUS })).toContain("需要你在电脑上确认");
  // New words reach the card only with an order that goes ahead; a refused one must not leave them
  // behind.
  expect(clip().prompt).toBe(prompt);
});

test.each([
  ["those that its user has changed since stay", true],
  ["those that stand there already change nothing", false],
])("of the words that a film's clip is ordered with %s", async (_, isChanged) => {
  const { call, clip, run, submitVideo } = await agentOnFilm();
  const { id, prompt = "" } = clip();
  if (isChanged) {
    await call("canvas_update_node", { id, prompt });
    // Another conversation has not read the card.
    run.state.seen = {};
    // Written straight to the node, past the tools, as a change by the user would be; the order
    // below still brings the earlier prompt.
    clip().prompt = prompt.replace("画面1", BUS);
  }
  const hers = clip().prompt;
  // The update above may have left its own entry, so the last check looks just at what the order
  // adds.
  const before = run.state.toolCalls.length;
  const error = await call("submit_video_node", { node_id: id, prompt });
  // For unchanged words this holds whatever the error is; the single submission checked next is
  // what shows that the order went through.
  expect(error).toContain(isChanged ? "用户在节点上改过提示词" : "");
  expect([clip().prompt, submitVideo.mock.calls.length]).toEqual([hers, isChanged ? 0 : 1]);
  // Ordering with the words that already stand there leaves one entry, with no separate change of
  // the card beside it.
  expect(run.state.toolCalls.slice(before).map(({ tool }) => tool)).toEqual(
    isChanged ? [] : ["submit_video_node"],
  );
});
