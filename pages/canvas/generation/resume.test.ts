// @vitest-environment happy-dom

import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { GenerationJob } from "../../../common/records/generation-jobs";
import { testCanvas } from "../canvas.fixture";
import type { CanvasNode } from "../core/types";
import { installOrphanCheck } from "../project/orphans";
import { generationModules } from ".";
import { job, picture, startCanvas } from "./canvas.fixture";
import { inner } from "./inner";

// Waits of many seconds pass at once this way, and the submission times built below are measured
// on the same clock that the code under test reads.
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * What the gateway answers for a finished task. The task's key becomes part of the address, so a
 * test can see from the node's film which task it came from.
 */
const film = (name: string) => ({
  state: "succeeded",
  files: [{ mediaUrl: `kelvo-media://media/${name}.mp4`, name: `${name}.mp4`, kind: "video" }],
  durationSec: 4,
  credits: 2,
});
/**
 * A local task id carries its time of submission in base 36; this one looks as if it had been sent
 * the given number of milliseconds ago.
 */
const submittedAgo = (ms: number) => `generation-${(Date.now() - ms).toString(36)}`;

/** A project as the last session left it, with one node in the middle of its generation. */
async function reopen(
  node: Partial<CanvasNode>,
  options: { jobs?: Partial<GenerationJob>[]; inflight?: boolean } = {},
) {
  // Collects the keys of tasks that the page asks the gateway about, which separates following a
  // task from taking its result out of the ledger.
  const asked: string[] = [];
  const started = await startCanvas({
    image: () => picture(),
    video: () => ({ taskId: "new", seconds: 4 }),
    task(key) {
      asked.push(key);
      return film(key);
    },
  });
  const { canvas, disk, jobs, inflight } = started;
  const taken: string[] = [];
  // The listener must be there before the project opens, since tasks are taken up while it loads.
  canvas.hooks.taskTaken.add(({ id }) => taken.push(id));
  // By default a film that was submitted a minute ago and whose remote task is unknown; each test
  // overrides what matters to it.
  const stored = {
    id: "n",
    type: "video",
    title: "",
    prompt: "风",
    modelId: "video-fast",
    videoSeconds: 4,
    status: "generating",
    taskId: submittedAgo(60_000),
    x: 0,
    y: 0,
    width: 350,
    height: 220,
    references: [],
    ...node,
  };
  disk.files.set("乙", { projectId: "b", doc: { nodes: [stored], edges: [] } });
  jobs.push(...(options.jobs ?? []).map((fields) => job({ nodeId: "n", projectName: "乙", ...fields })));
  if (options.inflight) inflight.push({ nodeId: "n" });
  canvas.setProject("乙");
  // Long enough for the project to load, the ledger to be read and a followed task to be asked
  // about and land.
  await vi.advanceTimersByTimeAsync(20_000);
  return { ...started, asked, taken, node: () => canvas.nodeById("n")! };
}

test.each<[string, Partial<CanvasNode>, Parameters<typeof reopen>[1], string[]]>([
  ["was sent again", {}, {}, ["n"]],
  ["was taken, but nobody heard the answer", { awaitingTask: true }, { jobs: [{}] }, ["n"]],
  ["was known to be taken", { remoteTaskId: "t1" }, {}, []],
])("the planners hear once of a task that %s", async (_, node, options, expected) => {
  // A node that already had its remote task id was announced in the session before, so a second
  // announcement would count it twice.
  expect((await reopen(node, options)).taken).toEqual(expected);
});

/**
 * The film of a submission that is sent anew, since the video stub above answers with the task id
 * "new".
 */
const NEW = "kelvo-media://media/new.mp4";
/**
 * The film that a ledger job brings when a test does not say otherwise.
 */
const LATE = "kelvo-media://media/late.mp4";

// Each row gives the stored node, the ledger, and what must come of them: how many submissions go
// out, which tasks are asked about and how the node ends. Age decides whether a job belongs to the
// node: the node was sent 1 minute ago, so a job made 10 minutes ago is not its own and the film
// is sent anew. A matching run id outweighs the times, as in the row where the job's time is 0.
test.each<
  [
    string,
    Partial<CanvasNode>,
    Parameters<typeof reopen>[1],
    { sent: number; asked?: string[]; node: object },
  ]
>([
  [
    "a finished task lands without a question",
    {},
    { jobs: [{}] },
    { sent: 0, asked: [], node: { status: "ready", src: LATE } },
  ],
  [
    "a running one is followed",
    { remoteTaskId: "t1" },
    {},
    { sent: 0, asked: ["t1"], node: { status: "ready", src: "kelvo-media://media/t1.mp4", resumed: false } },
  ],
  [
    "the ledger knows the task better than the node",
    { remoteTaskId: "" },
    { jobs: [{ taskKey: "t2", state: "pending" }] },
    { sent: 0, asked: ["t2"], node: { status: "ready" } },
  ],
  [
    "a failed one is told",
    {},
    { jobs: [{ state: "failed", error: { message: "内容不合规" } }] },
    { sent: 0, node: { status: "error", error: "后台没能接回这次生成：内容不合规" } },
  ],
  [
    "the task of an older submission is not taken for this one",
    {},
    { jobs: [{ createdAt: Date.now() - 600_000 }] },
    { sent: 1, asked: ["new"], node: { status: "ready", src: NEW } },
  ],
  [
    "a task is this submission's own, although the clock was set back before it came",
    { awaitingTask: true, taskId: "generation-1" },
    { jobs: [{ runId: "generation-1", createdAt: 0 }] },
    { sent: 0, asked: [], node: { status: "ready", src: LATE } },
  ],
  [
    "what was never sent is sent once",
    {},
    {},
    { sent: 1, node: { status: "ready", src: NEW, autoResumeCount: 1 } },
  ],
  [
    "but not a second time",
    { autoResumeCount: 1 },
    {},
    { sent: 0, node: { status: "error", error: "这次生成中断了：上次自动补投也中断了，先确认一下再点生成" } },
  ],
  [
    "what may have arrived is not sent again",
    { awaitingTask: true },
    {},
    {
      sent: 0,
      node: { status: "error", error: "这次生成中断了：提交一直没有返回任务号，先确认一下再点生成" },
    },
  ],
  [
    "a picture is never bought again",
    { type: "image" },
    {},
    { sent: 0, node: { status: "error", error: "上次出图中断：先核对结果" } },
  ],
  [
    "a picture that the agent is buying will come",
    { type: "image" },
    { inflight: true },
    { sent: 0, node: { status: "generating", error: "" } },
  ],
])("after a restart: %s", async (_, stored, ledger, { sent, asked, node }) => {
  const now = await reopen(stored, ledger);
  expect(now.sent).toHaveLength(sent);
  // Rows that leave this out make no claim about questions to the gateway.
  if (asked) expect(now.asked).toEqual(asked);
  expect(now.node()).toMatchObject(node);
});

test("a submission on its way is waited for, and the node stays busy meanwhile", async () => {
  const { canvas, sent, jobs, toasts, node, asked } = await reopen(
    { awaitingTask: true },
    { inflight: true },
  );
  // The ledger has no job yet, but the submission is listed as on its way, so the node is held
  // busy and not declared broken.
  expect(node()).toMatchObject({ status: "generating", resumed: true });
  await canvas.submitGeneration(node());
  expect(toasts.at(-1)).toBe("这个节点已经在生成了，等它跑完再点");
  // The answer comes in as a pending job. From then on the page follows task t3, and nothing has
  // been sent a second time.
  jobs.push(job({ nodeId: "n", projectName: "乙", taskKey: "t3", state: "pending" }));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()).toMatchObject({ status: "ready", src: "kelvo-media://media/t3.mp4" });
  expect([sent, asked]).toEqual([[], ["t3"]]);
});

test.each<Partial<CanvasNode>>([
  { status: "queued", remoteTaskId: "t" },
  { status: "error", error: "画面不合规" },
  { status: "ready", src: LATE, remoteTaskId: "t" },
])("what an agent in the cloud says of its submission stays on the node: %o", async (news) => {
  const { canvas, node } = await reopen({ awaitingTask: true }, { inflight: true });
  // Stands for the agent writing to the node while the page is still waiting for the submission's
  // answer.
  Object.assign(node(), news);
  canvas.followElsewhere("n");
  // With the 20 seconds spent in reopening this makes 120, longer than the 115 after which the
  // next test finds that the wait has ended in an error. That error must not overwrite the agent's
  // news.
  await vi.advanceTimersByTimeAsync(100_000);
  expect(node()).toMatchObject(news);
});

test("whoever switches away while a node is taken up neither loses it nor pays twice", async () => {
  const { canvas, disk, sent } = await reopen({ awaitingTask: true }, { inflight: true });
  canvas.setProject("甲");
  // The submission stays listed as on its way and no job turns up, so the wait runs out while
  // another project is shown.
  await vi.advanceTimersByTimeAsync(95_000);
  // The outcome is read from the disk, because the node's project is no longer on the canvas.
  expect(disk.files.get("乙")!.doc.nodes[0]).toMatchObject({
    status: "error",
    error: "这次生成中断了：提交一直没有返回任务号，先确认一下再点生成",
  });
  expect(sent).toEqual([]);
});

// Each row gives the stored node, the news, the nodes afterwards and whether the ledger may forget
// the job. The task in the news is t. lateTaskId names a task that was given up and lateOver what
// the node showed then: if src is still the same, the late film replaces it, and if src has
// changed, the film gets a card of its own.
test.each<[string, Partial<CanvasNode>, Partial<GenerationJob>, object[], boolean]>([
  [
    "an error gives way to a late film",
    { status: "error", remoteTaskId: "t" },
    {},
    [{ status: "ready", src: LATE }],
    true,
  ],
  [
    "a newer film stays, and the old one gets a card of its own",
    { status: "ready", src: NEW, remoteTaskId: "t2", title: "海边" },
    {},
    [{ src: NEW }, { src: LATE, status: "ready", title: "海边" }],
    true,
  ],
  [
    "it gets none where it stands already",
    { status: "ready", src: LATE, remoteTaskId: "t2" },
    {},
    [{ src: LATE }],
    true,
  ],
  [
    "what its user has put there since it was given up stays, and who orders the same afterwards buys it",
    { status: "ready", src: NEW, lateTaskId: "t", lateOver: "" },
    {},
    [{ src: NEW, lateTaskId: "" }, { src: LATE }],
    true,
  ],
  [
    "so it does where nobody had heard of its task, or it is told again",
    { status: "ready", src: NEW, lateTaskId: "", lateOver: "" },
    {},
    [{ src: NEW }, { src: LATE }],
    true,
  ],
  [
    "so it does when an agent's order has failed over it since",
    { status: "error", src: NEW, lateTaskId: "t", lateOver: "" },
    {},
    [{ status: "error", src: NEW }, { src: LATE }],
    true,
  ],
  [
    "what was there before gives way",
    { status: "ready", src: NEW, lateTaskId: "t", lateOver: NEW },
    {},
    [{ src: LATE }],
    true,
  ],
  [
    "a newer run goes on",
    { status: "generating", remoteTaskId: "t2" },
    {},
    [{ status: "generating" }, { src: LATE }],
    true,
  ],
  [
    "a late failure changes nothing",
    { status: "ready", src: NEW, remoteTaskId: "t" },
    { state: "failed" },
    [{ src: NEW }],
    false,
  ],
  [
    "a film that cannot be fetched now stays in the ledger",
    { status: "generating", remoteTaskId: "t" },
    { state: "failed", unreached: true, error: { message: "断线" } },
    [{ status: "error", error: expect.stringContaining("断线（任务已经提交，恢复后会自动接回") }],
    false,
  ],
  [
    "a film that the gateway has refused is not promised",
    { status: "generating", remoteTaskId: "t" },
    {
      state: "failed",
      unreached: true,
      error: { message: "内容审核未通过", status: 422, isGatewaysWord: true },
    },
    [{ status: "error", error: "后台没能接回这次生成：内容审核未通过" }],
    false,
  ],
  ["a still keeps its picture", { type: "image", status: "ready", src: NEW }, {}, [{ src: NEW }], true],
])("news of a project that is not shown: %s", async (_, stored, news, expected, isAcknowledged) => {
  const { canvas, disk, acknowledged } = await startCanvas();
  const node = { id: "n", type: "video", taskId: submittedAgo(0), references: [], ...stored };
  disk.files.set("乙", { projectId: "b", doc: { nodes: [node], edges: [] } });
  // The event says "succeeded" in every row, also where the job failed, so the expected outcome
  // rests on the state of the job itself.
  await inner(canvas).onGenerationWatchEvent({
    type: "succeeded",
    job: job({ nodeId: "n", projectName: "乙", ...news }),
  });
  // An array must match in length too, so a row with one expected node also proves that no extra
  // card was made.
  expect(disk.files.get("乙")!.doc.nodes).toMatchObject(expected);
  // The ledger is told to forget a job by kind and task key. In these rows that happens for films
  // that arrived and not for failures.
  expect(acknowledged).toEqual(isAcknowledged ? [{ key: "video:t" }] : []);
});

test("what ended while no page was there is told in its own project, whichever is shown; old failures save none", async () => {
  const { canvas, disk, jobs } = await startCanvas();
  // Project, project id and node share one name, which lets a job be addressed by that name alone.
  const store = (name: string, node: object) =>
    disk.files.set(name, {
      projectId: name,
      doc: { nodes: [{ id: name, type: "video", references: [], ...node }], edges: [] },
    });
  const running = { status: "generating", remoteTaskId: "t" };
  store("成片", running);
  store("没成", running);
  store("旧的", { status: "error", error: "内容没有通过审核", remoteTaskId: "t" });
  // Kept to be compared by identity at the end: a save would put another object in its place, even
  // one with equal content.
  const old = disk.files.get("旧的");
  const { load } = disk.projects;
  const unread = { ok: false, error: { code: "READ_FAILED", message: "磁盘忙" } };
  disk.projects.load = async (request) => (request?.projectName === "读不了" ? unread : load(request));
  vi.spyOn(console, "error").mockImplementationOnce(() => undefined);
  // The job of the unreadable project stands first in the ledger, so the others show that one
  // failed read does not hold up the rest.
  jobs.push(job({ nodeId: "x", projectName: "读不了" }));
  const failed = { state: "failed", error: { message: "内容没有通过审核" } } as const;
  for (const [name, fate] of [["成片", {}] as const, ["没成", failed] as const, ["旧的", failed] as const])
    jobs.push(job({ nodeId: name, projectName: name, ...fate }));
  // A project without any job is opened, so the news has to reach projects that are not shown.
  canvas.setProject("别的");
  await vi.advanceTimersByTimeAsync(1000);
  const nodeOf = (name: string) => disk.files.get(name)!.doc.nodes[0];
  expect(nodeOf("成片")).toMatchObject({ status: "ready", src: LATE });
  expect(nodeOf("没成")).toMatchObject({ status: "error", error: expect.stringContaining("没有通过审核") });
  // This node already carries the same failure, so there is nothing to write.
  expect(disk.files.get("旧的")).toBe(old);
});

test("a film that was finished while the program was off comes also when the page shows no project after its start", async () => {
  const { disk, jobs } = await startCanvas();
  // Lets the first canvas finish its start while the ledger is still empty; the job is added
  // afterwards.
  await vi.advanceTimersByTimeAsync(1000);
  const running = { id: "n", type: "video", references: [], status: "generating", remoteTaskId: "t" };
  disk.files.set("微信对话", { projectId: "b", doc: { nodes: [running], edges: [] } });
  jobs.push(job({ nodeId: "n", projectName: "微信对话" }));
  // A second canvas on the same disk and ledger plays the restarted program.
  const { canvas } = testCanvas(installOrphanCheck, ...generationModules);
  await canvas.restoreProjectFromDisk();
  await vi.advanceTimersByTimeAsync(1000);
  expect(disk.files.get("微信对话")!.doc.nodes).toMatchObject([{ status: "ready", src: LATE }]);
});

// The number is the moment of switching in milliseconds. Loading takes 10, the ledger's list 20
// and saving 200, so at 15 the ledger has not answered yet, and at 40 the save is still under way.
test.each([
  ["another project while that is saved", "丙", 40],
  ["one at once that cannot be read", "读不了", 15],
])(
  "what its user has put on a card stays there after a start, and the film that was given up lies beside it, though they open %s",
  async (_, opened, after) => {
    const { disk, jobs } = await startCanvas();
    await vi.advanceTimersByTimeAsync(1000);
    // Task t was given up, and its user has put another film on the card since, so the late one
    // must not replace it.
    const own = { status: "ready", src: NEW, lateTaskId: "t", lateOver: "" };
    disk.files.set("乙", {
      projectId: "b",
      doc: { nodes: [{ id: "n", type: "video", references: [], ...own }], edges: [] },
    });
    const { load } = disk.projects;
    disk.projects.load = async ({ projectName = "乙" } = {}) => {
      await new Promise((resolve) => setTimeout(resolve, 10));
      if (projectName === "读不了") throw new Error("磁盘忙");
      return load({ projectName });
    };
    disk.next.save = () => new Promise((resolve) => setTimeout(resolve, 200));
    jobs.push(job({ nodeId: "n", projectName: "乙" }));
    const { canvas } = testCanvas(installOrphanCheck, ...generationModules);
    const { generations } = window.kelvoDesktop!;
    generations.list = async () => {
      // The jobs are copied before the delay. An answer can thus still name a job that was
      // acknowledged meanwhile, and being told twice must not produce a second card.
      const answer = { ok: true as const, jobs: [...jobs] };
      await new Promise((resolve) => setTimeout(resolve, 20));
      return answer;
    };
    generations.ack = async () => ({ ok: true, removed: jobs.splice(0).length });
    // Not awaited: its delays end when the clock is moved on below, so waiting here would hang the
    // test.
    void canvas.restoreProjectFromDisk();
    await vi.advanceTimersByTimeAsync(after);
    canvas.setProject(opened);
    await vi.advanceTimersByTimeAsync(1000);
    // Exactly two nodes, the user's own film first; a film that was lost would leave one, and one
    // landed twice would leave three.
    expect(disk.files.get("乙")!.doc.nodes).toMatchObject([{ src: NEW }, { src: LATE }]);
  },
);

test("a node that runs in a project known only from such news is taken up when it is shown, also in place of one that still loads", async () => {
  const { canvas, disk, jobs } = await startCanvas({ task: film });
  const nodes = ["a", "b"].map((id) => ({
    id,
    type: "video",
    status: "generating",
    remoteTaskId: id,
    references: [],
  }));
  disk.files.set("乙", { projectId: "b", doc: { nodes, edges: [] } });
  jobs.push(job({ nodeId: "b", projectName: "乙", taskKey: "b", state: "pending" }));
  // This news is the first the page hears of the project, which has not been shown so far. It
  // brings the film of node a, while node b is still running.
  await inner(canvas).onGenerationWatchEvent({
    type: "succeeded",
    job: job({ nodeId: "a", projectName: "乙", taskKey: "a" }),
  });
  // The load of the next project does not end, so the switch after it happens while that one is
  // still loading.
  disk.next.load = () => new Promise(() => undefined);
  canvas.setProject("丙");
  await vi.advanceTimersByTimeAsync(1000);
  canvas.setProject("乙");
  await vi.advanceTimersByTimeAsync(20_000);
  // Node a has its film from the news; node b got its own from the gateway, whose stub puts the
  // task's key into the address.
  expect(canvas.state.nodes.map(({ src }) => src)).toEqual([LATE, "kelvo-media://media/b.mp4"]);
});

test("a result that cannot be saved yet is not forgotten by the ledger", async () => {
  const { canvas, disk, acknowledged } = await startCanvas();
  const node = canvas.addNode("video", { status: "error" })!;
  // The film still reaches the node on the canvas, but nothing of it is on the disk.
  disk.next.save = () => ({ ok: false, error: { code: "WRITE_FAILED", message: "磁盘已满" } });
  await inner(canvas).onGenerationWatchEvent({ type: "succeeded", job: job({ nodeId: node.id }) });
  expect(canvas.nodeById(node.id)).toMatchObject({ status: "ready", src: LATE });
  // Acknowledging now would lose the film if the page closed before a save succeeds; as it is, the
  // ledger still has it.
  expect(acknowledged).toEqual([]);
});

test("a panorama waits for its picture after a reload, and says why when none comes", async () => {
  let refuse = (_: object) => {};
  // A promise runs its function at once, so refuse already is the real rejection here, and the
  // test decides when the picture fails.
  const answer = new Promise<never>((_, reject) => (refuse = reject));
  const { canvas, disk } = await startCanvas({ recoverImage: () => answer });
  // The panorama has no task of its own. It depends on a hidden picture node that names it in
  // derivedFor, and that node is the one being recovered.
  const nodes = [
    { id: "p", type: "panorama", status: "generating" },
    { id: "n", type: "image", status: "generating", taskId: submittedAgo(0), derivedFor: "p", hidden: true },
  ];
  const box = { x: 0, y: 0, width: 350, height: 220, references: [] };
  const doc = { nodes: nodes.map((node) => ({ ...box, ...node })), edges: [] };
  disk.files.set("乙", { projectId: "b", doc });
  canvas.setProject("乙");
  await vi.advanceTimersByTimeAsync(20_000);
  // The recovery is still open after 20 seconds, so the panorama must stay busy and not be given
  // up as interrupted.
  expect(canvas.nodeById("p")).toMatchObject({ status: "generating" });
  refuse({ message: "画面违规", code: "BAD_REQUEST" });
  await vi.advanceTimersByTimeAsync(5000);
  // The reason was given for the hidden picture, where nobody would see it, so it has to show on
  // the panorama.
  expect(canvas.nodeById("p")).toMatchObject({
    status: "error",
    error: expect.stringContaining("画面违规"),
  });
});
