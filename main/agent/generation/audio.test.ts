/*
 * Runs the audio tool against a canvas fixture and a gateway that records what it is sent. The
 * tests follow a speech from its script to the request and the node, and then the ways it can end:
 * without words, with an error, with nobody at the window, or stopped. `wait` is replaced where a
 * test needs something to happen while the tool waits.
 */
import { expect, test, vi } from "vitest";
import type { ToolArgs } from "../../base/tools/record";
import { MiraboError } from "../../gateway/errors";
import type { AgentContext } from "../types";
import { clipAudioScript, createAudioTool } from "./audio";
import { createCanvas } from "./canvas.fixture";

const voice = "kelvo-media://media/voice.mp3";
/**
 * One node of each kind that matters: two with words, an earlier speech that lends its voice, and
 * an image that has nothing to read.
 */
const nodes = [
  { id: "story", type: "text", title: "剧本", text: "## 雨夜\n- **灯**亮了" },
  {
    id: "board",
    type: "table",
    columns: ["镜头", "台词"],
    rows: [
      ["1", "走吧"],
      ["2", "好"],
    ],
  },
  { id: "earlier", type: "audio", title: "旧", src: voice, audioVoiceId: "v1" },
  { id: "lamp", type: "image", title: "灯" },
];

/**
 * The default answer is that of an accepted task; a test passes a function that throws to play a
 * gateway that refuses.
 */
function setUp(
  answer: () => unknown = () => ({ taskId: "t1", pollUrl: "/v1/tasks/t1", reserved: 2 }),
  context: { signal?: AbortSignal; wait?: () => Promise<unknown>; unattended?: true } = {},
) {
  const canvas = createCanvas([...nodes]);
  const sent: any[] = [];
  const synthesizeAudio = async (request: unknown) => {
    sent.push(request);
    return answer() as any;
  };
  // The gateway calls every task failed, the one state in which `mayBeCharged` does not forbid
  // another try.
  const tool = createAudioTool({
    gateway: { synthesizeAudio, getTask: async () => ({ state: "failed" }) as any },
    generations: { beginSubmit: vi.fn(), endSubmit: vi.fn() },
    wait: context.wait,
  });
  const speak = (args: ToolArgs) =>
    tool(args, {
      canvas,
      workspace: "雨",
      mediaDir: "/media",
      callId: "c",
      emit: () => undefined,
      signal: context.signal,
      unattended: context.unattended,
    } as unknown as AgentContext);
  const patches = () =>
    canvas.calls.filter(({ tool }) => tool === "canvas_patch_node").map(({ args }) => args);
  return { speak, sent, canvas, patches };
}

test("texts and tables are read aloud without their marks, in the voice of a connected speech", async () => {
  const { speak, sent, canvas, patches } = setUp();
  const reference_node_ids = ["story", "board", "earlier", "lamp"];
  const answer = await speak({ prompt: "开场", reference_node_ids });
  // The prompt comes first, then the nodes in the order given, with blank lines between. Heading
  // and bold marks are gone, a table row is joined into one sentence, and the column names are not
  // read.
  const script = "开场\n\n雨夜\n灯亮了\n\n1，走吧。\n2，好。";
  expect(canvas.writes()).toMatchObject([{ kind: "audio", prompt: script, awaitingTask: true }]);
  expect(sent).toMatchObject([
    { prompt: script, voiceId: "v1", references: [{ audioData: voice }], client: { projectName: "雨" } },
  ]);
  expect(patches()).toMatchObject([{ task_id: "t1", remotePollUrl: "/v1/tasks/t1", follow: true }]);
  expect(answer).toMatchObject({
    ok: true,
    task_id: "t1",
    credits: 2,
    data: { references: { skipped: [{ id: "lamp" }] } },
  });

  // A described voice wins over the connected one, so `voiceId` is empty although "earlier"
  // carries v1. The model asked for is replaced by the default one.
  await speak({ prompt: "走", voiceDesc: "老人", reference_node_ids, model: "speech-2.6-hd" });
  expect(sent[1]).toMatchObject({ voiceId: "", voiceDesc: "老人", model: "seed-audio-1.0" });
});

test("nothing is sent without words; a failure stands on the node and says whether it may be repeated", async () => {
  const silent = setUp();
  expect((await silent.speak({ reference_node_ids: ["lamp"] })).error).toContain("没有可念的内容");
  // Neither a request nor a node: the check comes before anything is put on the canvas.
  expect([silent.sent, silent.canvas.writes()]).toEqual([[], []]);
  const lost = setUp(() => {
    throw new MiraboError("请求超时", { code: "TIMEOUT" });
  });
  // After a timeout the speech may have been made and charged, so the answer forbids sending the
  // same request again.
  expect(await lost.speak({ prompt: "走" })).toMatchObject({ ok: false, noRetrySameRequest: true });
  expect(lost.patches()).toMatchObject([{ status: "error", error: "请求超时" }]);
});

test.each([
  [{ status: "ready", src: voice }, { ok: true }],
  [
    { status: "error", error: "音色不可用" },
    { ok: false, error: "音色不可用" },
  ],
])("with nobody at the window a speech is answered when it has ended: %o", async (end, answer) => {
  // Puts the finished node on the canvas while the tool waits for it. `canvas` is defined below,
  // but is not read before the tool calls this.
  const wait = async () => void canvas.nodes.push({ id: "n1", type: "audio", ...end });
  const { speak, canvas } = setUp(undefined, { wait, unattended: true });
  const said = await speak({ prompt: "早上好" });
  expect(said).toMatchObject(answer);
  // The speech has ended, so the answer must not tell the agent that it is still on its way.
  expect(said).not.toHaveProperty("data.queued");
});

test("a node that could not be stored does not wait for a speech that was never ordered", async () => {
  const { speak, sent, canvas, patches } = setUp();
  // Makes the canvas refuse the first write. The node is then marked as failed, and no request
  // leaves.
  canvas.refusals = [true];
  expect(await speak({ prompt: "走" })).toMatchObject({ ok: false, error: "磁盘已满" });
  expect([sent, patches()]).toEqual([[], [{ id: "n1", status: "error", error: "磁盘已满" }]]);
});

test("once its run is stopped, a speech that waits for its node or for a busy gateway is not sent", async () => {
  const early = new AbortController();
  // The controller itself serves as the context, because `setUp` reads nothing but its `signal`
  // here.
  const writing = setUp(undefined, early);
  const answer = writing.speak({ prompt: "走" });
  // `speak` has not got past its first waits yet, so the stop comes before the request.
  early.abort();
  expect(await answer).toMatchObject({ ok: false, error: "已停止，没有提交" });

  const late = new AbortController();
  const busy = () => {
    throw new MiraboError("请 20 s 后重试", { status: 429 });
  };
  const queueing = setUp(busy, {
    signal: late.signal,
    // Stops the run during the wait and then never settles, so only the stop can end it.
    wait: () => {
      late.abort();
      return new Promise(() => {});
    },
  });
  expect(await queueing.speak({ prompt: "走" })).toMatchObject({ ok: false, error: "已停止，没有提交" });
  // The second speech was sent once, the try that met the busy gateway, and not again after the
  // stop.
  expect([writing.sent.length, queueing.sent.length]).toEqual([0, 1]);
});

// With a limit of 3000 a mark has to lie beyond 1800. Exactly 3000 characters stay whole; a full
// stop at index 2499 gives 2500; one at 1499 is too far back, so the cut falls at 3000.
test.each([
  ["字".repeat(3000), 3000],
  [`${"字".repeat(2499)}。${"字".repeat(600)}`, 2500],
  [`${"字".repeat(1499)}。${"字".repeat(1600)}`, 3000],
])("a script is cut where the speaker breathes, if that is not far (%#)", (script, length) => {
  expect(clipAudioScript(script, 3000)).toHaveLength(length);
});
