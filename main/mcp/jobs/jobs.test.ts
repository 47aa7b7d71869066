/*
 * Tests what outside agents may cause at the user's expense, by running whole jobs over the
 * practice gateway and looking at the job's answer, the canvas and what was paid. Each test sets
 * up a rig of its own and starts a run on it. Failures come from the practice gateway, from
 * changed preferences or from a canvas that refuses, and a kill is played by starting again over a
 * copied folder. The paid counts go by order, so a second submission shows there even if the job
 * looks right.
 */
import { mkdirSync, readdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createCanvas, setUp } from "./jobs.fixture";

const lake = { project_id: "p1", request_id: "r1", prompt: "清晨的湖" };

test("a request for pictures that is repeated is drawn and paid for once", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  // Both requests go out in the same turn, so the second must find the first one's job while it is
  // still under way.
  const [one, two] = await Promise.all([1, 2].map(() => jobs.submitImage({ ...lake, count: 2 }, rig.grant)));
  expect(two.job_id).toBe(one.job_id);
  const done = await jobs.settled(one);
  expect(done).toMatchObject({ status: "succeeded", requested_images: 2, node_ids: ["n1", "n2"] });
  expect(rig.canvas.nodes).toMatchObject([
    { title: "AI 图片（1/2）", status: "ready", credits: 1 },
    { title: "AI 图片（2/2）", status: "ready", credits: 1 },
  ]);
  // The same fields in another order count as the same request.
  expect(await jobs.submitImage({ count: 2, ...lake }, rig.grant)).toEqual(done);
  const other = jobs.submitImage({ ...lake, prompt: "山" }, rig.grant);
  await expect(other).rejects.toThrow("同一个 request_id 已用于不同参数");
  // One order for two pictures counts as one.
  expect(rig.paid()).toEqual({ image: 1 });
});

test("a repeated request hears that its refusal is an old one, and how to ask anew", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  const isOld = "（这是之前那次请求的结果；要重新提交，请换用新的 request_id）";
  // A reference that is still being made is refused, which gives a failure that can be put right
  // below.
  const reference = rig.addNode("image", { status: "generating" });
  const wish = { ...lake, reference_node_ids: [reference] };
  const refused = await jobs.settled(await jobs.submitImage(wish, rig.grant));
  expect(refused).toMatchObject({ status: "failed", error: "参考图片还未生成完成" });
  rig.canvas.nodes[0].status = "ready";
  const error = `参考图片还未生成完成${isOld}`;
  expect(await jobs.submitImage(wish, rig.grant)).toEqual({ ...refused, error });
  // The stored job keeps its plain error; the note about its age is added for a repeated request,
  // not for a lookup.
  expect(await jobs.getJob(refused, rig.grant)).toEqual(refused);
  const anew = await jobs.submitImage({ ...wish, request_id: "r2" }, rig.grant);
  expect(await jobs.settled(anew)).toMatchObject({ status: "succeeded" });

  const { answer } = rig.canvas;
  rig.canvas.answer = () => ({ ok: false, error: "画布窗口不可用" });
  const draft = () => jobs.createVideoDraft({ ...lake, seconds: 4 }, rig.grant);
  // The anchors prove that the first refusal carries no note about its age.
  await expect(draft()).rejects.toThrow(/^画布窗口不可用$/);
  rig.canvas.answer = answer;
  // The canvas works again, yet the draft is not tried anew: the old failure answers for r1.
  await expect(draft()).rejects.toThrow(`画布窗口不可用${isOld}`);

  // The id r2 has served for pictures above and still gives a new draft, as request ids are kept
  // apart by kind.
  const { node_id } = await jobs.createVideoDraft({ ...lake, request_id: "r2", seconds: 4 }, rig.grant);
  const film = { project_id: "p1", request_id: "film", node_id: node_id! };
  rig.approve = async () => false;
  const declined = await jobs.settled(await jobs.submitVideo(film, rig.grant));
  // A declined job has no error of its own, so the note stands alone, without the brackets that
  // slice cuts off.
  expect(await jobs.submitVideo(film, rig.grant)).toEqual({ ...declined, error: isOld.slice(1, -1) });
});

test("a picture that was being downloaded at a kill reaches its canvas", async () => {
  const rig = await setUp();
  // Holds the file back for three seconds, which leaves time to take a snapshot in the middle of
  // the download.
  rig.practice.fail({ path: "/files/", delay: 3000 });
  const jobs = rig.start();
  const job = await jobs.submitImage(lake, rig.grant);
  await vi.waitFor(() =>
    expect(readFileSync(join(rig.home, "pending-images.json"), "utf8")).toContain(job.job_id),
  );
  const { folder } = rig.snapshot();
  jobs.stop();
  // An empty canvas, so the node found below can only come from the second run.
  const canvas = createCanvas();
  expect(await rig.start({ folder, canvas }).settled(job)).toMatchObject({ status: "succeeded" });
  expect(canvas.nodes).toMatchObject([{ type: "image", status: "ready" }]);
  expect(rig.paid()).toEqual({ image: 1 });
});

test("whenever the program is killed, nothing is paid for twice and nothing that was received is lost", async () => {
  const rig = await setUp();
  const killed: ReturnType<typeof rig.snapshot>[] = [];
  const jobs = rig.start();
  // Written before the snapshots begin, so that each of them has the draft.
  const draft = await jobs.createVideoDraft({ ...lake, seconds: 4 }, rig.grant);
  const wishes = { ...lake, count: 2 };
  const film = { project_id: "p1", request_id: "film", node_id: draft.node_id! };
  // The hook catches the moments right before a canvas call and right after a film was taken; the
  // interval below catches what lies between.
  rig.before = () => void killed.push(rig.snapshot());
  const watch = setInterval(() => killed.push(rig.snapshot()), 30);
  const [picture, video] = await Promise.all([
    jobs.submitImage(wishes, rig.grant),
    jobs.submitVideo(film, rig.grant),
  ]);
  expect(await jobs.settled(picture)).toMatchObject({ status: "succeeded" });
  expect(await jobs.settled(video)).toMatchObject({ status: "succeeded", node_id: draft.node_id });
  clearInterval(watch);
  jobs.stop();
  const paid = { image: 1, video: 1 };
  expect(rig.paid()).toEqual(paid);

  const seen = new Set<string>();
  // Reads the status from the copied file, as a new run would find it, and gives undefined where
  // the file or the job was not there yet.
  const statusAt = (folder: string, kind: string) => {
    if (!readdirSync(folder).includes("external-agent-jobs.json")) return undefined;
    const { jobs } = JSON.parse(readFileSync(join(folder, "external-agent-jobs.json"), "utf8"));
    return jobs.find((job: any) => job.kind === kind)?.status;
  };
  for (const { folder, nodes } of killed) {
    const [wasPicture, wasVideo] = [statusAt(folder, "image"), statusAt(folder, "video")];
    // Snapshots with equal statuses and node counts pass for one moment, such as "saving
    // submitting 1", and are replayed once.
    const moment = `${wasPicture} ${wasVideo} ${nodes.length}`;
    if (seen.has(moment) || !wasPicture || !wasVideo) continue;
    seen.add(moment);
    const canvas = createCanvas(nodes);
    const again = rig.start({ folder, canvas });
    // The agent repeats its request after the restart, which must lead back to the old job.
    const picture = await again.settled(await again.submitImage(wishes, rig.grant));
    const video = await again.settled(await again.submitVideo(film, rig.grant));
    again.stop();
    // Pictures noted as received must land, both of them and without doubles. At an earlier status
    // nobody can tell whether the order went out, so the job must end as interrupted.
    if (wasPicture === "saving" || wasPicture === "succeeded") {
      expect([moment, picture.status]).toEqual([moment, "succeeded"]);
      expect(canvas.nodes.filter((node) => node.type === "image")).toHaveLength(2);
    } else expect([moment, picture.status]).toEqual([moment, "interrupted"]);
    // For other film statuses the end is left open; the check after this one ties the card to
    // whatever the job says.
    if (wasVideo === "running") expect([moment, video.status]).toEqual([moment, "succeeded"]);
    const shown = canvas.nodes.find((node) => node.id === draft.node_id);
    expect([moment, shown?.status === "ready"]).toEqual([moment, video.status === "succeeded"]);
    // The replays share one gateway, so an order sent twice in any of them would raise these
    // numbers.
    expect(rig.paid()).toEqual(paid);
  }
  // Among them: the gateway has the film and the job does not know it.
  expect([...seen].some((moment) => moment.includes("submitting 1"))).toBe(true);
});

test("what is not allowed, or cannot be priced, is refused before anything is sent", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  const outside = join(rig.home, "key.png");
  writeFileSync(outside, "secret");
  // Has a good name inside the library but leads to the file outside it.
  symlinkSync(outside, join(rig.media, "link.png"));
  const film = rig.addNode("video", {}, ".mp4");
  const unfinished = rig.addNode("image", { status: "generating" });
  const picture = (src: string) => rig.addNode("image", { src });
  // Each case gives arguments, preferences and the expected error. The model named constructor is
  // there because objects inherit a property of that name, so a lookup by plain key would find
  // something that is no model. The cap of 3.99 lies just below 4, the number of pictures asked
  // for.
  const cases: [object, object, string][] = [
    [{}, { maxImageCredits: 0 }, "此次生图超过外部 Agent 的单次执行上限"],
    [{ count: 4 }, { maxImageCredits: 3.99 }, "此次生图超过外部 Agent 的单次执行上限"],
    [{ count: 99 }, { maxImageCredits: 3.99 }, "此次生图超过外部 Agent 的单次执行上限"],
    [{ model: "constructor" }, { maxImageCredits: 5 }, "该生图模型暂无可核对的用量报价"],
    [
      {},
      { allowAllProjects: false, grants: { p1: { read: true, write: true } } },
      "此项目的外部 Agent 权限已关闭",
    ],
    [{}, { enabled: false }, "此项目的外部 Agent 权限已关闭"],
    [{ reference_node_ids: ["none"] }, {}, "画布节点不可用，请确认目标项目和节点仍存在"],
    [{ reference_node_ids: [film] }, {}, "请使用文本、分镜表或 Kelvo 中已落盘的媒体节点作为参考"],
    [{ reference_node_ids: [unfinished] }, {}, "参考图片还未生成完成"],
    ...[
      ["https://example.com/a.png", "请先把素材导入 Kelvo 本地媒体库"],
      ["kelvo-media://media/a.png?x", "请先把素材导入 Kelvo 本地媒体库"],
      ["kelvo-media://media/..%2Fkey.png", "素材类型或名称无效"],
      ["kelvo-media://media/state.json", "素材类型或名称无效"],
      ["kelvo-media://media/none.png", "Kelvo 媒体库中的素材文件不可用"],
      ["kelvo-media://media/link.png", "只允许使用 Kelvo 媒体库中的本地文件"],
    ].map(([src, why]): [object, object, string] => [{ reference_node_ids: [picture(src)] }, {}, why]),
  ];
  const usual = structuredClone(rig.preferences);
  for (const [index, [args, settings, error]] of cases.entries()) {
    // Goes back to the usual settings before the case's own, on the same object that the host
    // reads.
    Object.assign(rig.preferences, usual, settings);
    const job = await jobs.submitImage({ ...lake, request_id: `r${index}`, ...args }, rig.grant);
    // The arguments stand on both sides so that a mismatch names its case.
    expect([args, await jobs.settled(job)]).toMatchObject([args, { status: "failed", error }]);
  }
  expect(rig.paid()).toEqual({});
});

test("a submission whose answer is lost is not sent again, and says so", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  const { node_id } = await jobs.createVideoDraft({ ...lake, seconds: 4 }, rig.grant);
  const film = { project_id: "p1", request_id: "film", node_id: node_id! };
  // The order is taken and only its reply is lost, as the payments at the end show.
  rig.practice.fail({ path: "/v1/images", lose: "reply" });
  rig.practice.fail({ path: "/v1/videos", lose: "reply" });
  for (const send of [() => jobs.submitImage(lake, rig.grant), () => jobs.submitVideo(film, rig.grant)]) {
    const job = await jobs.settled(await send());
    expect(job).toMatchObject({ status: "interrupted", error: expect.stringContaining("不会自动重投") });
    // A repeat leads to the old job and its old text, with the note added.
    expect(await send()).toEqual({ ...job, error: expect.stringContaining(job.error!) });
  }
  expect(rig.paid()).toEqual({ image: 1, video: 1 });
});

test("a submission that the gateway refused has failed, for the gateway's reason", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  // One draft serves all the film cases, so a failed submission must leave it fit for the next.
  const { node_id } = await jobs.createVideoDraft({ ...lake, seconds: 4 }, rig.grant);
  const send = {
    "/v1/images": (request_id: string) => jobs.submitImage({ ...lake, request_id }, rig.grant),
    "/v1/videos": (request_id: string) =>
      jobs.submitVideo({ project_id: "p1", request_id, node_id: node_id! }, rig.grant),
  };
  // The cut lies at 500: a coded answer below it counts as proof that nothing was taken, one from
  // there on does not.
  const cases: [status: number, end: object][] = [
    [400, { status: "failed", error: expect.stringContaining("画面不合规") }],
    [429, { status: "failed", error: expect.stringContaining("画面不合规") }],
    // The gateway broke down, or did not wait for the end.
    [500, { status: "interrupted" }],
    [504, { status: "interrupted" }],
  ];
  for (const path of ["/v1/images", "/v1/videos"] as const) {
    for (const [status, end] of cases) {
      rig.practice.fail({ path, status, message: "画面不合规" });
      // The status doubles as the request id, which keeps the cases apart.
      const job = await jobs.settled(await send[path](`${status}`));
      expect([path, status, job]).toMatchObject([path, status, end]);
    }
  }
  expect(rig.paid()).toEqual({});
  expect(await jobs.settled(await send["/v1/videos"]("again"))).toMatchObject({ status: "succeeded" });
});

test("pictures that were paid for but could not be fetched reach the canvas later", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  // Stands until clear is called below, so the job can be seen waiting at saving.
  rig.practice.fail({ path: "/files/", times: 0, status: 500 });
  const job = await jobs.submitImage(lake, rig.grant);
  const status = async () => (await jobs.getJob(job, rig.grant)).status;
  await expect.poll(status).toBe("saving");
  rig.practice.clear();
  // No new request was made; a later tick fetched the pictures.
  expect(await jobs.settled(job)).toMatchObject({ status: "succeeded", node_ids: ["n1"] });
  expect(rig.paid()).toEqual({ image: 1 });
});

test("a film is sent only as the user saw and approved it", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  const reference = rig.addNode("image");
  const prompt = `@图1 ${lake.prompt}`;
  const wish = { ...lake, prompt, seconds: 4, reference_node_ids: [reference] };
  const { node_id } = await jobs.createVideoDraft(wish, rig.grant);
  const draft = rig.canvas.nodes.find((node) => node.id === node_id)!;
  const before = structuredClone(draft);
  let sent = 0;
  const submit = async (args: object = {}) => {
    sent += 1;
    const request = { project_id: "p1", request_id: `film ${sent}`, node_id: node_id!, ...args };
    return jobs.settled(await jobs.submitVideo(request, rig.grant));
  };
  rig.approve = async () => false;
  expect(await submit()).toMatchObject({ status: "declined" });
  expect(rig.asked).toMatchObject([{ projectName: "湖", prompt, seconds: 4, model: "极速版 Flex" }]);
  // A refusal by the user must leave the card as it was.
  expect(draft).toEqual(before);

  // The change happens while the question is open, and the answer is yes all the same.
  const approveAfter = (change: () => void) => async () => {
    change();
    return true;
  };
  rig.approve = approveAfter(() => void (draft.prompt = "别的"));
  expect(await submit()).toMatchObject({ error: "视频草稿在确认期间已修改，请重新发起提交" });
  const picture = rig.canvas.nodes.find((node) => node.id === reference)!;
  rig.addNode("image", { title: "别的" });
  const { src } = rig.canvas.nodes.at(-1)!;
  // The draft's own fields stay as they are here; what changes is the file behind its reference.
  rig.approve = approveAfter(() => void (picture.src = src));
  expect(await submit()).toMatchObject({ error: "视频草稿在确认期间已修改，请重新发起提交" });
  rig.approve = approveAfter(() => void (rig.preferences.enabled = false));
  expect(await submit()).toMatchObject({ error: "此项目的外部 Agent 权限已关闭" });
  rig.preferences.enabled = true;
  expect(await submit({ seconds: 20 })).toMatchObject({
    error: "此模型的 MCP 出片时长为 4–15 秒，请修改草稿参数",
  });
  expect(draft.status).toBe("empty");
  // A film that was paid for and is still owed to this card bars a second order.
  jobs.generations.attach({ taskKey: "late", seconds: 4 });
  draft.owedTask = "late";
  expect(await submit()).toMatchObject({ error: expect.stringContaining("已经付过费") });
  // A copy of that is an order of its own, and its user's choice.
  Object.assign(draft, { owedTask: "", late: [{ id: "n9", title: "湖边", task: "late", isSame: true }] });
  rig.approve = async () => false;
  await submit();
  jobs.generations.ack({ taskKey: "late" });
  await submit();
  // The last two questions were asked before and after the late film was acknowledged.
  expect(rig.asked.slice(-2).map(({ late }) => late)).toEqual(["湖边", undefined]);
  expect(rig.paid()).toEqual({});

  // The outer job still waits for its answer and takes the single place for films, so the inner
  // one finds the queue full.
  rig.approve = async () => {
    await expect(submit()).rejects.toThrow("Kelvo 外部生成队列已满，请先查看已有任务");
    return true;
  };
  // The film that it follows is shorter than what it asks for.
  Object.assign(draft, { seconds: 9, plannedSeconds: 4 });
  expect(await submit()).toMatchObject({ status: "succeeded", requested_seconds: 4 });
  expect(draft).toMatchObject({ status: "ready", durationSec: 4, src: expect.stringContaining(".mp4") });
  // The card has its film now, so it no longer counts as a draft.
  expect(await submit()).toMatchObject({ error: "请选择当前未提交且没有成片的视频草稿" });
  expect(rig.paid()).toEqual({ video: 1 });
});

test("a film that nobody could ask about while it was made still lands; one that the gateway does not know is given up", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  const submit = async (request_id: string) => {
    const { node_id } = await jobs.createVideoDraft({ ...lake, request_id, seconds: 4 }, rig.grant);
    const job = await jobs.submitVideo({ project_id: "p1", request_id, node_id: node_id! }, rig.grant);
    await expect.poll(async () => (await jobs.getJob(job, rig.grant)).status).toBe("running");
    return job;
  };
  rig.practice.hold(true);
  const late = await submit("late");
  // A 404 without the gateway's own code says nothing about the film, so the job must not end over
  // it.
  rig.practice.fail({ path: "/v1/tasks", times: 0, status: 404, body: "default backend - 404" });
  const { generations } = jobs;
  // The unreached mark sets this failure apart from one that the gateway reported.
  await expect.poll(() => generations.list().jobs).toMatchObject([{ state: "failed", unreached: true }]);
  rig.practice.hold(false);
  const gatewayState = () => readFileSync(join(rig.home, "practice/state.json"), "utf8");
  // Waits until the film is done at the gateway before questions about it are answered again.
  await expect.poll(gatewayState).not.toMatch(/"state":"(queued|running)"/);
  rig.practice.clear();
  expect(await jobs.settled(late)).toMatchObject({ status: "succeeded" });

  rig.practice.hold(true);
  const unknown = await submit("unknown");
  // With the code not_found it is the gateway itself that does not know the task, and the job
  // ends.
  rig.practice.fail({ path: "/v1/tasks", times: 0, status: 404, code: "not_found" });
  expect(await jobs.settled(unknown)).toMatchObject({ error: "等待生成超时，请在 Kelvo 中查看视频任务" });
});

test("a late film leaves alone what its user has put on the card since, and waits for the page", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  rig.practice.hold(true);
  const { node_id } = await jobs.createVideoDraft({ ...lake, seconds: 4 }, rig.grant);
  const order = { project_id: "p1", request_id: "film", node_id: node_id! };
  const job = await jobs.submitVideo(order, rig.grant);
  await expect.poll(async () => (await jobs.getJob(job, rig.grant)).status).toBe("running");
  const card = rig.canvas.nodes.find(({ id }) => id === node_id)!;
  // The user's own file is on the card and its link to the task is gone.
  Object.assign(card, { status: "ready", src: "own.mp4", imported: true, remoteTaskId: "" });
  rig.practice.hold(false);
  expect(await jobs.settled(job)).toMatchObject({
    status: "failed",
    error: expect.stringContaining("视频已生成"),
  });
  // The film stays listed among the generations, so it can still be found though the card did not
  // take it.
  expect([card.src, jobs.generations.list().jobs.length]).toEqual(["own.mp4", 1]);
});

test("a film whose project was deleted meanwhile ends, and does not hold up the next one", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  rig.practice.hold(true);
  // Both projects use the same request ids, which are kept apart by project.
  const submit = async (project_id: string) => {
    const { node_id } = await jobs.createVideoDraft({ ...lake, project_id, seconds: 4 }, rig.grant);
    return jobs.submitVideo({ project_id, request_id: "film", node_id: node_id! }, rig.grant);
  };
  const first = await submit("p1");
  await expect.poll(async () => (await jobs.getJob(first, rig.grant)).status).toBe("running");
  rig.projects.delete("p1");
  // The film of the deleted project still holds the one place.
  await expect(submit("p2")).rejects.toThrow("Kelvo 外部生成队列已满，请先查看已有任务");
  rig.practice.hold(false);
  // A refusal becomes undefined, so this asks again until the place is free.
  await expect.poll(() => submit("p2").catch(() => undefined)).toBeTruthy();
  expect(await jobs.settled(first)).toMatchObject({
    status: "failed",
    error: "视频已生成，但目标项目已被删除，成品留在 Kelvo 媒体库。",
  });
});

test("an agent in the cloud works for its account alone, with that account's quota", async () => {
  const rig = await setUp({ signedIn: true });
  const jobs = rig.start();
  expect(rig.grant.ownerKey).toMatch(/^kelvo:/);
  // Reads from the gateway's own state what is left on two keys: the account's and the local
  // user's.
  const left = () => {
    const { keys } = JSON.parse(readFileSync(join(rig.home, "practice/state.json"), "utf8"));
    const ofKind = (kind: string) => Object.values<any>(keys).find((key) => key.kind === kind).left.images;
    return { account: ofKind("desktop"), local: ofKind("plain") };
  };
  const before = left();
  const job = await jobs.submitImage(lake, rig.grant);
  expect(await jobs.settled(job)).toMatchObject({ status: "succeeded" });
  expect(left()).toEqual({ ...before, account: before.account - 1 });
  const local = { ...rig.grant, ownerKey: null };
  await expect(jobs.getJob(job, local)).rejects.toThrow("此项目没有该外部任务");
  // The same request under another owner is a job of its own.
  expect((await jobs.submitImage(lake, local)).job_id).not.toBe(job.job_id);

  const { node_id } = await jobs.createVideoDraft({ ...lake, seconds: 4 }, rig.grant);
  const film = { project_id: "p1", node_id: node_id! };
  rig.practice.failTask({ message: "画面不合规" });
  const lost = await jobs.submitVideo({ ...film, request_id: "lost" }, rig.grant);
  expect(await jobs.settled(lost)).toMatchObject({ status: "failed" });
  // Nobody else would ever tell the user.
  const shown = rig.canvas.nodes.find(({ id }) => id === node_id);
  expect(shown).toMatchObject({ status: "error", error: expect.stringContaining("画面不合规") });

  // Needs its own request id, as r1 would lead back to the first draft.
  const again = await jobs.createVideoDraft({ ...lake, request_id: "again", seconds: 4 }, rig.grant);
  const next = { project_id: "p1", request_id: "film", node_id: again.node_id! };
  // It was made and paid for all the same.
  rig.practice.failTask({ recoverable: true });
  expect(await jobs.settled(await jobs.submitVideo(next, rig.grant))).toMatchObject({ status: "succeeded" });

  // Held, so that the film is still under way at the logout.
  rig.practice.hold(true);
  const last = await jobs.createVideoDraft({ ...lake, request_id: "last", seconds: 4 }, rig.grant);
  await jobs.submitVideo({ project_id: "p1", request_id: "last", node_id: last.node_id! }, rig.grant);
  // The failed film and the recovered one count too, so 3 means that the last order has arrived.
  await expect.poll(() => rig.paid().video).toBe(3);
  await rig.account.logout();
  await expect(jobs.submitImage({ ...lake, request_id: "r2" }, rig.grant)).rejects.toThrow(
    "当前登录账号已变更，请重新连接云端 Agent",
  );
});

test("media are exported to the picked folder alone", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  // The temporary folder may itself lie behind a link, and a linked path is refused, as the end of
  // this test shows.
  const folder = join(realpathSync(rig.home), "out");
  mkdirSync(folder);
  const node_id = rig.addNode("image", { title: '湖/夜<1>:"x". ' });
  const send = () => jobs.exportAsset({ project_id: "p1", node_id }, rig.grant);
  // Neither an empty path nor a relative one counts as a picked folder.
  for (const exportDirectory of ["", "out"]) {
    rig.preferences.exportDirectory = exportDirectory;
    await expect(send()).rejects.toThrow("请先在 Kelvo 设置中选定本机导出目录");
  }
  rig.preferences.exportDirectory = folder;
  const { path } = await send();
  expect(readdirSync(folder)).toEqual([path.slice(folder.length + 1)]);
  // The slash, the angle brackets, the colon and the quotes each become an underscore, which gives
  // three in a row after the 1; the dot and the space at the end are dropped.
  expect(path.slice(folder.length + 1)).toMatch(/^湖_夜_1___x_-[\da-f]{8}-[\da-f]{3}\.png$/);

  const { answer } = rig.canvas;
  rig.canvas.answer = () => ({ ok: false, error: "画布窗口不可用" });
  await expect(send()).rejects.toThrow("画布窗口不可用");
  rig.canvas.answer = answer;

  symlinkSync(folder, join(rig.home, "moved"));
  // The link leads to the very folder that was accepted before, and is refused because its path is
  // not the real one.
  rig.preferences.exportDirectory = join(realpathSync(rig.home), "moved");
  await expect(send()).rejects.toThrow("导出目录位置已改变，请在 Kelvo 里重新选择");
});
