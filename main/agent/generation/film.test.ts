/*
 * Runs the film tool against a canvas, a gateway and a ledger kept in memory, to check when a film
 * is sent, refused, waited for or reported as possibly charged. `setUp` hands out the live objects
 * behind these fakes, and a test changes `node`, `jobs` and `task` to play the page, the ledger
 * and the gateway. Time passes only through the injected `wait`: it runs the test's
 * `while_.waiting` hook first, and then the tool looks at the ledger and, if that settles nothing,
 * at the node. `sent` counts attempts, including those that the gateway turns away.
 */
import { expect, test, vi } from "vitest";
import type { GenerationJob } from "../../../common/records/generation-jobs";
import { MiraboError } from "../../gateway/errors";
import type { AgentContext } from "../types";
import { createFilmTool } from "./film";

const entry = {
  id: "h3-flash",
  pricing: { seconds_range: [4, 15], credits_per_second: { "768P": 0.5 } },
};

/** One video node, and a gateway that takes films. */
function setUp(submit: (attempt: number) => unknown = () => ({ taskId: "t1", reserved: 3 })) {
  const node: Record<string, any> = { id: "clip", type: "video", status: "empty", seconds: 6 };
  Object.assign(node, { modelId: entry.id, videoInput: { prompt: "走" } });
  const sent: any[] = [];
  const jobs: Partial<GenerationJob>[] = [];
  const stop = new AbortController();
  const canvas = {
    ok: true,
    async call(tool: string, { id, ...fields }: any, { timeoutMs = 5000 } = {}) {
      // A call fails when the node takes longer than the limit that the call itself sets, or 5000
      // ms if it sets none.
      if (node.takes > timeoutMs) return { ok: false, error: "画布响应超时" };
      // A copy, as from a real canvas: the tool sees a later change only by reading again. An id
      // that is not in `others` gets the one node.
      if (tool === "canvas_get_node") return { ok: true, data: { ...(node.others?.[id] ?? node) } };
      // Fields land on the one node whatever id was given, so marking another segment changes
      // `node` as well.
      if (canvas.ok) Object.assign(node, fields);
      return { ok: canvas.ok, error: canvas.ok ? "" : "画布窗口不可用" };
    },
  };
  const task = { state: "failed", files: [] };
  let looks = 0;
  /** What happens while the tool waits. */
  const while_ = { waiting: (_look: number): unknown => undefined };
  const run = createFilmTool({
    gateway: {
      listModels: async () => ({ video: [entry] }) as any,
      // Half a credit a second, rounded up: 6 s cost 3 credits and 15 s cost 8.
      quoteVideo: async ({ seconds }) => ({ secondsRange: [4, 15], credits: Math.ceil(Number(seconds) / 2) }),
      async submitVideo(request) {
        // Noted before `submit` may throw, so refused attempts count too.
        sent.push(request);
        return (await submit(sent.length)) as any;
      },
      getTask: async () => task as any,
    },
    generations: { list: () => ({ ok: true, jobs }) as any, beginSubmit: vi.fn(), endSubmit: vi.fn() },
    async wait() {
      looks += 1;
      await while_.waiting(looks);
      // Gives up the turn as a real timer would, so that calls running side by side get on between
      // two looks.
      await new Promise((resolve) => setImmediate(resolve));
    },
  });
  // Without `films` in the context the tool looks up to 480 times; a test that passes it plays an
  // order from the phone.
  const film = (args: object = {}, context: object = {}) =>
    run({ node_id: "clip", ...args }, {
      canvas,
      workspace: "雨",
      callId: "c",
      emit: () => undefined,
      signal: stop.signal,
      ...context,
    } as unknown as AgentContext);
  return { node, sent, jobs, task, stop, canvas, film, while_ };
}

test("a film is sent once, with who waits for it, and answered when it stands on its node", async () => {
  const { node, sent, jobs, film, while_ } = setUp();
  jobs.push({ taskKey: "t1", state: "pending" });
  let second: unknown;
  // The second call comes while the first still holds the node's key and is refused at once. At
  // look 3 the job is gone but the node isn't ready, so the tool keeps looking; at look 4 it finds
  // the film and reports the node's 2.5 credits, not the 3 reserved.
  while_.waiting = (look) => {
    if (look === 1) second = film();
    if (look === 3) jobs.pop();
    if (look === 4) Object.assign(node, { status: "ready", src: "film.mp4", credits: 2.5 });
  };
  const first = await film({}, { plannedCredits: 3 });
  expect(first).toMatchObject({ ok: true, credits: 2.5, data: { mediaUrl: "film.mp4" } });
  expect(await second).toMatchObject({ ok: false, error: expect.stringContaining("不要重复提交") });
  expect(sent).toMatchObject([{ seconds: 6, client: { nodeId: "clip", projectName: "雨" } }]);
});

test.each<[string, object, Partial<GenerationJob>, number, string?]>([
  ["the same order", {}, { state: "pending", seconds: 6 }, 0],
  ["one whose failure only the gateway knows yet", {}, { state: "pending", seconds: 6 }, 1, "failed"],
  ["one that could not be fetched", {}, { state: "failed", unreached: true, seconds: 6 }, 0],
  ["one that the gateway has given up", {}, { state: "failed", seconds: 6 }, 1],
  ["another length", { seconds: 8 }, { state: "pending", seconds: 6 }, 1],
])("a film that is late is not bought a second time: %s", async (_, args, late, count, state = "running") => {
  const { node, sent, jobs, film, task } = setUp();
  task.state = state;
  // A node in error is free to be made again, so only the owed task can hold the order back.
  Object.assign(node, { status: "error", owedTask: "old" });
  jobs.push({ taskKey: "old", ...late });
  const { ok, error } = await film({ ...args, wait: false });
  expect([ok, sent.length]).toEqual([count > 0, count]);
  if (!ok) expect(error).toContain("已经付过费");
});

test.each<[string, object, object, string[], string?]>([
  ["a single film from the phone", {}, {}, []],
  ["one that is worked on afterwards", { wait: true }, {}, [], "film.mp4"],
  ["one of several that the run has laid", {}, {}, ["other"], "film.mp4"],
  ["a clip of a longer film", {}, { segment_group: "雨" }, [], "film.mp4"],
  ["a segment of a planned film", {}, { span: 10 }, [], "film.mp4"],
])("whether the run waits for %s", async (_, args, fields, others, expected) => {
  const { node, jobs, film, while_ } = setUp();
  // With `films` given, a lone film is followed for 12 looks only. Another film in the set, a
  // clip's `segment_group` or `span`, or `wait: true` raises that to 480.
  Object.assign(node, fields);
  jobs.push({ taskKey: "t1", state: "pending" });
  while_.waiting = (look) => {
    // Look 100 lies between the two limits, so only a run that really waits sees the film.
    if (look !== 100) return;
    jobs.pop();
    Object.assign(node, { status: "ready", src: "film.mp4" });
  };
  const { data } = await film(args, { films: new Set(others) });
  expect((data as { mediaUrl?: string }).mediaUrl).toBe(expected);
});

test("a segment is sent though the end of the one before it is still to be cut on a busy computer", async () => {
  const { node, sent, film } = setUp();
  // Longer than the default 5000 ms, but within the 20 000 ms that marking the node allows.
  node.takes = 12_000;
  await film({ wait: false });
  expect(sent).toHaveLength(1);
});

test("two calls of one step do not buy the same film twice", async () => {
  const { sent, film } = setUp();
  // The key is set before the first call gives up its turn, so the second finds it although the
  // node doesn't show anything yet.
  const answers = await Promise.all([film({ wait: false }), film({ wait: false })]);
  expect([answers.map(({ ok }) => ok), sent.length]).toEqual([[true, false], 1]);
  // Once it is over, whoever wants another one asks for it anew.
  expect((await film({ wait: false })).error).toContain("不要重复提交");
});

test.each<[string, string, number, object?]>([
  ["begins with its new end", "ready", 2],
  ["begins with its new end, though nobody waits for that", "ready", 2, { wait: false }],
  ["is not bought when that fails", "error", 1],
])(
  "of two segments of one step the one that goes on from the other %s",
  async (_, status, count, args = {}) => {
    const { node, sent, jobs, film, while_ } = setUp();
    // This segment already has a film, so once it is sent, following it ends at the first look
    // instead of waiting for a page.
    node.others = { next: { ...node, id: "next", previous: "clip", status: "ready", src: "next.mp4" } };
    jobs.push({ taskKey: "t1", state: "pending" });
    let before = 0;
    while_.waiting = (look) => {
      if (look !== 3) return;
      before = sent.length;
      jobs.pop();
      Object.assign(node, { status, src: "anew.mp4" });
    };
    // The later segment is called first and still has to wait for `clip`. The third call is for
    // `clip` again and is refused, whatever becomes of the others.
    const answers = await Promise.all([film({ node_id: "next" }), film(args), film({ seconds: 6 })]);
    expect([before, sent.length, answers.map(({ ok }) => ok)]).toEqual([
      1,
      count,
      [count > 1, count > 1, false],
    ]);
  },
);

test("who stops a run hears that a segment which still waits for the one before it was not sent", async () => {
  const { node, sent, jobs, film, stop, while_ } = setUp();
  node.others = { next: { ...node, id: "next", previous: "clip" } };
  jobs.push({ taskKey: "t1", state: "pending" });
  while_.waiting = () => {
    stop.abort();
    // This wait never ends, so both answers can come only from the abort.
    return new Promise(() => undefined);
  };
  const [next, first] = await Promise.all([film({ node_id: "next" }), film()]);
  // The segment that was sent must not be repeated; the one still waiting carries no such mark, as
  // nothing of it left.
  expect([next, first.noRetrySameRequest, sent.length]).toEqual([
    { ok: false, error: "已停止，没有提交" },
    true,
    1,
  ]);
});

test("nothing is sent when the price has risen, the canvas is away or the run was stopped", async () => {
  const dearer = setUp();
  // 15 s cost 8 credits where 3 were planned.
  dearer.node.seconds = 15;
  expect(await dearer.film({}, { plannedCredits: 3 })).toMatchObject({
    error: expect.stringContaining("从 3 点变为 8 点"),
    noRetrySameRequest: true,
  });
  const away = setUp();
  away.canvas.ok = false;
  expect((await away.film()).error).toContain("没有提交");
  const stopped = setUp();
  stopped.stop.abort();
  expect((await stopped.film()).error).toContain("没有提交");
  for (const { sent, node } of [dearer, away, stopped]) {
    expect([sent, node.status]).toEqual([[], "empty"]);
  }
});

test("a film waits for the pictures that it is to follow", async () => {
  const { node, sent, film } = setUp();
  node.upstream = [
    { id: "face", type: "image" },
    { id: "song", type: "audio" },
  ];
  // Only pictures hold a film back here; the song is not asked about.
  node.others = { face: { id: "face", type: "image", title: "主角", status: "generating" } };
  expect((await film()).error).toContain("「主角」还在生成");
  expect([sent, node.status]).toEqual([[], "empty"]);
  node.others.face.status = "ready";
  expect(await film({ wait: false })).toMatchObject({ ok: true });
});

test("a busy gateway is waited for; a submission whose fate is unknown is not repeated", async () => {
  const busy = setUp((attempt) => {
    // Attempts 1 and 2 are turned away and the third is taken, which makes three entries in
    // `sent`.
    if (attempt < 3) throw new MiraboError("请 1 s 后重试", { status: 429 });
    return { taskId: "t1", reserved: 3 };
  });
  expect(await busy.film({ wait: false })).toMatchObject({
    ok: true,
    task_id: "t1",
    data: { started: true },
  });
  expect(busy.sent).toHaveLength(3);

  const lost = setUp(() => {
    // A timeout isn't a busy gateway: the request may have been carried out, so it is passed on
    // after one attempt and marked against repeating.
    throw new MiraboError("请求超时", { code: "TIMEOUT", hint: "先查看任务结果" });
  });
  const error = "请求超时\n提示：先查看任务结果";
  expect(await lost.film()).toMatchObject({ ok: false, noRetrySameRequest: true, error });
  expect([lost.sent.length, lost.node.error]).toEqual([1, error]);
});

test("a film that its sender calls off while it waits for a free place is not sent again", async () => {
  const { film, sent, node } = setUp(() => {
    throw new MiraboError("请 1 s 后重试", { status: 429 });
  });
  // News is asked for only before a repeat. Before attempt 2 one request has been sent and there
  // is none; before attempt 3 there is, so two stay sent. The node shows the bare reason, while
  // the answer adds advice for the model.
  const hearNews = (callId: string) => (sent.length > 1 ? `你刚才又发来「别做了」(${callId})` : "");
  const answer = await film({}, { hearNews });
  expect([sent.length, node.status]).toEqual([2, "error"]);
  expect(node.error).toBe("没有提交，也没有扣费：你刚才又发来「别做了」(c)");
  expect(answer).toMatchObject({ ok: false, error: expect.stringMatching(/「别做了」.*用 reply 收尾/) });
  expect(answer.noRetrySameRequest).toBeUndefined();
});

test("a film that cannot be fetched now is not to be bought again", async () => {
  const { jobs, film } = setUp();
  // `unreached` is looked at before `failed`, so this counts as a film still to come.
  jobs.push({ taskKey: "t1", state: "failed", unreached: true, error: { message: "断线" } });
  expect(await film()).toMatchObject({ ok: false, noRetrySameRequest: true, task_id: "t1" });
});

test.each([
  ["that the gateway gave up may be ordered again", "failed", undefined],
  ["that is finished without a file may have been charged", "succeeded", true],
])("a film %s", async (_, state, noRetrySameRequest) => {
  const error = { message: "没有成片" };
  const { node, jobs, task, film } = setUp();
  // The ledger says `failed` in both rows; the gateway's own state decides whether money may be
  // gone.
  task.state = state;
  jobs.push({ taskKey: "t1", state: "failed", error });
  const answer = await film();
  expect([answer.ok, answer.error, answer.noRetrySameRequest]).toEqual([
    false,
    "没有成片",
    noRetrySameRequest,
  ]);
  // The page may have taken note of it first.
  jobs.length = 0;
  // The node still stands as under way from the first order, which would have the second refused.
  Object.assign(node, { status: "empty" });
  const seen = film();
  // Lets the call mark the node and send first; marking clears `error` and would wipe out one set
  // earlier.
  await new Promise((resolve) => setImmediate(resolve));
  Object.assign(node, { status: "error", error: "没有成片" });
  expect((await seen).noRetrySameRequest).toBe(noRetrySameRequest);
});

test("whoever stops waiting has not lost the film", async () => {
  const { node, jobs, film, stop, while_ } = setUp();
  jobs.push({ taskKey: "t1", state: "pending" });
  // Stopping ends only the looking: the node keeps its task, so the film can still arrive there.
  while_.waiting = (look) => look === 2 && stop.abort();
  expect(await film()).toMatchObject({
    ok: true,
    data: { started: true, next_step: expect.stringContaining("不要重新提交") },
  });
  expect(node).toMatchObject({ status: "queued", task_id: "t1" });
});
