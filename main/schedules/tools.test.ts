/*
 * Drives the schedule tools as the agent would and looks at their answers, at the questions put to
 * the user and at the tasks left in the scheduler. `beforeEach` gives each test its own folder and
 * scheduler, with a `run` that fails until a test replaces it. `call` runs one tool in a context
 * that records questions in `asked` and replies with `answer`, normally with newly made tools.
 * `runOf` keeps one set of tools, for tests in which a run has to remember what it has read or
 * made. Both read the shared variables when called, so a test can set them first.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { TaskInput } from "../../common/records/schedules";
import { at, type Fields } from "../../common/values";
import { startAgent } from "../agent/run/run.fixture";
import type { AgentTool } from "../agent/types";
import { answerUnasked } from "../agent/unattended";
import type { ToolContext } from "../base/tools/record";
import type { RunOrder } from "./run";
import type { Scheduler, SchedulerOptions } from "./scheduler";
import { schedulerOver } from "./scheduler.fixture";
import { createScheduleTools } from "./tools";

let userDataDir: string;
let mediaDir: string;
let scheduler: Scheduler;
let run: SchedulerOptions["run"];
/** What the user was asked, and what they answer. */
let asked: Fields[];
let answer: boolean;

beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), "schedule-tools-"));
  mediaDir = join(userDataDir, "media");
  mkdirSync(mediaDir);
  run = async () => ({ ...failed });
  [asked, answer] = [[], true];
  // The arrow looks `run` up at each start, so a test can replace it after the scheduler is made;
  // handing over `run` itself would fix the failing one.
  scheduler = schedulerOver(userDataDir, { run: (task, order) => run(task, order) });
});
afterEach(() => {
  // Stopped first, so that it does not go on over a folder that is gone.
  scheduler.stop();
  rmSync(userDataDir, { recursive: true, force: true });
});

/**
 * `beforeEach` uses this from further up, which works because hooks run only after the whole
 * module has been evaluated.
 */
const failed = {
  status: "failed" as const,
  workspace: "",
  credits: 0,
  modelCredits: 0,
  reply: "",
  error: "额度不足",
  checkpointId: "",
  isFree: true,
};

/**
 * The defaults are evaluated at each call, so it gets the present scheduler and a new set of tools
 * unless one is handed in. `more` is spread last and can replace any part of the context.
 */
function call(
  name: string,
  args: Record<string, unknown>,
  attachments: unknown[] = [],
  runId = "run-1",
  more: object = {},
  { tools } = createScheduleTools({ scheduler, mediaDir: () => mediaDir, userDataDir }),
) {
  const context = {
    runId,
    mediaDir: "",
    attachments,
    maxCredits: 60,
    // `push` returns the new length, which is at least 1, so the expression records the question
    // and then yields `answer`.
    askUser: async (_: string, details: Fields) => asked.push(details) > 0 && answer,
    canvas: { call: async () => ({ ok: false, error: "" }) },
    ...more,
  };
  return tools.find((tool) => tool.name === name)!.run(args, context as unknown as ToolContext);
}

it("makes a daily task with the pictures of this conversation, and changes only what is named", async () => {
  const pixel = "data:image/png;base64,iVBORw0KGgo=";
  // The zeros belong to modes that are not used here. `unheard` takes them for nothing said, so
  // the task is made, daily at 09:00.
  const args = { name: "早报", prompt: "画", day_of_month: 0, interval_minutes: 0 };
  const made = await call("schedule_create", args, [{ kind: "image", src: pixel }]);
  expect(made.data).toMatchObject({
    enabled: true,
    scheduleLabel: "每天 09:00",
    maxCredits: 10,
    attachmentCount: 1,
  });
  // The picture came as a data URL and now lies in the media folder as one file.
  expect(readdirSync(mediaDir)).toHaveLength(1);

  // Brings the picture again without naming it among the arguments; the count stays at 1.
  const changed = await call("schedule_update", { id: "早报", time: "18:30" }, [
    { kind: "image", src: pixel },
  ]);
  expect(changed.data).toMatchObject({ scheduleLabel: "每天 18:30", attachmentCount: 1 });
  expect(scheduler.snapshot().tasks[0]!.prompt).toBe("画");
});

it.each([
  ["schedule_create", { cron: "0 9-18 * * *" }, "cron"],
  ["schedule_create", { run_at: "2099-01-01T09:00:00Z" }, "run_at"],
  ["schedule_create", { mode: "interval", interval_minutes: 60, weekdays: [1, 2, 3, 4, 5] }, "weekdays"],
  ["schedule_update", { id: "早报", weekdays: [1] }, "weekdays"],
])("drops nothing that was said of the time: %s %j", async (name, args, lost) => {
  // An empty list counts as nothing said, since String([]) is empty; otherwise this daily task
  // would be refused for its weekdays.
  await call("schedule_create", { name: "早报", prompt: "画", weekdays: [] });
  // In an update the new name would rename 早报, so the list of names below shows both that nothing
  // was added and that nothing was changed.
  const answer = await call(name, { name: "猫", prompt: "画一只猫", ...args });
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining(lost) });
  expect(scheduler.snapshot().tasks.map((task) => task.name)).toEqual(["早报"]);
});

it("makes no daily task with a photo that the message has not brought; from the phone a task can be paused", async () => {
  const args = { name: "海报", prompt: "画", use_current_attachments: true };
  // The message brings no picture though the arguments speak of one. The refusal points to the
  // argument that can name an earlier one.
  expect((await call("schedule_create", args)).error).toContain("attachment_node_ids");
  const canvas = { call: async () => ({ ok: true, data: { id: "n", src: "https://a.example/cup.png" } }) };
  const named = { ...args, attachment_node_ids: ["n"] };
  // With the node named, its picture comes from the canvas, and the flag no longer stands in the
  // way.
  expect(await call("schedule_create", named, [], "run-1", { canvas })).toMatchObject({
    data: { attachmentCount: 1 },
  });
  const { tools } = createScheduleTools({ scheduler, mediaDir: () => mediaDir, userDataDir });
  const remove = tools.find(({ name }) => name === "schedule_delete")!;
  // The reason for asking before a deletion also mentions that pausing needs no such confirmation.
  expect(await remove.whyAsked!({ id: "海报" }, {} as ToolContext)).toContain("暂停不需要");
});

it("a task's pictures are known, so that a further one can join them; none is lost for a message without any", async () => {
  const picture = (name: string) => ({ title: name, src: `https://a.example/${name}.png` });
  const [cup, logo] = [picture("杯子"), picture("标志")];
  scheduler.createTask({ name: "海报", prompt: "画", attachments: [cup] });
  const own = [{ kind: "image", ...logo }];
  // The flag is on unless a case overrides it, and `brought` is what the message carries. When it
  // carries nothing, the whole update is refused, even where an address is given too.
  const change = (args: Fields, brought: unknown[] = []) =>
    call("schedule_update", { id: "海报", use_current_attachments: true, ...args }, brought);
  const present = () => scheduler.snapshot().tasks[0]!.attachments.map(({ title }) => title);

  // From the phone a picture comes as a message of its own, before 再加上这张.
  for (const args of [{}, { attachment_urls: [cup.src] }])
    expect(await change(args)).toMatchObject({ ok: false, error: expect.stringContaining("任务没有动") });
  expect(present()).toEqual(["杯子"]);
  // The list has to give each `src`: an update replaces all pictures, so those that are to stay
  // must be named again.
  const listed = at(await call("schedule_list", {}), "data", "tasks", 0, "attachments");
  expect(listed).toEqual([cup]);
  // The old address and the new picture together keep both, so nothing is reported as removed. The
  // call after it names only the new one, and its answer hands back the cup that was pushed out.
  const both = await change({ attachment_urls: [cup.src] }, own);
  expect([present(), at(both, "data", "removed_attachments")]).toEqual([["杯子", "标志"], undefined]);
  const alone = await change({}, own);
  expect([present(), at(alone, "data", "removed_attachments")]).toEqual([["标志"], [cup]]);
  // Undefined takes the flag out again; the empty list by itself then clears the pictures.
  await change({ attachment_urls: [], use_current_attachments: undefined });
  expect(present()).toEqual([]);
});

it("does not call a single date changed of which only the hour was said", async () => {
  const date = { mode: "once", run_at: "2099-01-01T09:00:00Z" };
  // `time` is accepted beside a full `run_at`, which says it all. Sent alone in the update, it
  // would have no effect in mode once, so the refusal has to name it.
  await call("schedule_create", { name: "早报", prompt: "画", ...date, time: "09:00" });
  const answer = await call("schedule_update", { id: "早报", time: "10:00" });
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining("time") });
});

it("an instruction is replaced only by whoever has read it whole, as it is now", async () => {
  // The line has 10 characters, so this makes 7000, below the 8000 at which `shaped` cuts. Two of
  // them, with their line breaks escaped, would take about 15,400 of the 16,000 characters allowed
  // for the list below.
  const long = "左上角留白放标题，\n".repeat(700);
  const { id } = (scheduler.createTask({ name: "早报", prompt: long }) as { data: { id: string } }).data;
  scheduler.createTask({ name: "晚间", prompt: long });
  for (let count = 0; count < 10; count += 1)
    scheduler.createTask({ name: `任务 ${count}`, prompt: "画一只猫" });
  const run = runOf();
  const rows = async () => {
    const answer = await run("schedule_list", {});
    expect(JSON.stringify(answer).length).toBeLessThan(16_000);
    return (answer.data as { tasks: Fields[] }).tasks;
  };
  const told = await rows();
  // Newest first: the ten short instructions are whole, the two long ones are cut and end in ……
  expect(told.map(({ prompt }) => prompt)).toEqual([
    ...Array(10).fill("画一只猫"),
    ...Array(2).fill(expect.stringMatching(/^左上角.*……$/s)),
  ]);

  const change = (prompt: string) => run("schedule_update", { id: "早报", prompt, target_duration: 15 });
  const present = () => scheduler.snapshot().tasks.at(-1)!;
  // The run has seen only the cut text. It gets the whole one with the refusal, and the duration
  // from the same call is not applied either.
  expect(await change("画一张竖版的早报")).toMatchObject({ ok: false, data: { prompt: present().prompt } });
  expect(present().pipeline.targetDuration).toBe(0);
  // The refusal itself has shown the whole text, so the second try passes.
  expect(await change("竖版")).toMatchObject({ ok: true });
  // A change from elsewhere makes that reading out of date, and the next try is refused with the
  // text as it now stands.
  scheduler.updateTask(id, { prompt: "在页面上改过" });
  expect(await change("横版")).toMatchObject({ ok: false, data: { prompt: "在页面上改过" } });
  await run("schedule_update", { id: "早报", prompt: "在页面上改过，横版" });
  // The 15 comes from the one `change` that was let through; the last update says nothing of the
  // duration.
  expect((await rows()).at(-1)).toMatchObject({ prompt: "在页面上改过，横版", targetDuration: 15 });
});

it("finds a task by a part of its name, and asks when several match", async () => {
  for (const name of ["周报 A", "周报 B", "早报"]) scheduler.createTask({ name, prompt: "x" });
  // Without `enabled` the tool turns the present state round, here to off.
  expect((await call("schedule_toggle", { id: "早" })).data).toMatchObject({ enabled: false });
  expect((await call("schedule_toggle", { id: "周报" })).error).toMatch(/^匹配到多个定时任务/);
  expect((await call("schedule_delete", { id: "月报" })).error).toBe("找不到名为或 ID 为「月报」的定时任务");
});

it('a scheduled run that reads "every morning" makes no further tasks and starts none', async () => {
  scheduler.createTask({ name: "早报", prompt: "每天早上画一只猫" });
  // The run id is all that sets these calls apart from those by which other tests make and start
  // tasks.
  const runId = "sched-run-1";
  expect(await call("schedule_create", { name: "猫", prompt: "画" }, [], runId)).toMatchObject({ ok: false });
  expect(await call("schedule_run_now", { id: "早报" }, [], runId)).toMatchObject({ ok: false });
  // Reading stays allowed, and so does switching off below, by which a task with a last day can
  // end itself.
  expect(at(await call("schedule_list", {}, [], runId), "data", "tasks")).toHaveLength(1);
  // "Until Friday."
  expect((await call("schedule_toggle", { id: "早报", enabled: false }, [], runId)).ok).toBe(true);
  expect(scheduler.runs()).toEqual([]);
});

it("a run that ends its task with this one still posts: 发到 31 号，发完就停掉", async () => {
  const posts: boolean[] = [];
  run = async (_: unknown, { runId, publishing }: RunOrder) => {
    // The run switches off its own task while it is under way. `publishing()` is asked only
    // afterwards and must still say yes, or the last post would be lost.
    await call("schedule_toggle", { id: "早安", enabled: false }, [], runId);
    posts.push(publishing().enabled);
    return failed;
  };
  const autoPublish = { enabled: true, platforms: ["douyin"] };
  const made = scheduler.createTask({ name: "早安", prompt: "画", autoPublish });
  await scheduler.executeTask(made.data!.id);
  expect(posts).toEqual([true]);
  expect(scheduler.snapshot().enabledCount).toBe(0);
});

it("nobody waits for a task that waits for them, and whoever stops a run stops the task that it began", async () => {
  // Each run hangs until its signal aborts, so a tool that waited for one could not return by
  // itself.
  const order = vi.fn(
    (_: unknown, { signal }: { signal: AbortSignal }) =>
      new Promise<typeof failed>((resolve) => signal.addEventListener("abort", () => resolve(failed))),
  );
  run = order;
  // The task writes to 甲, where the calling run is still at work. If each waited for the other,
  // neither would end, so the tool answers at once that the task will begin afterwards.
  scheduler.createTask({ name: "海报", prompt: "x", canvasMode: "existing-project", targetProject: "甲" });
  const here = await call("schedule_run_now", { id: "海报" }, [], "run-1", { workspace: "甲" });
  expect(here).toMatchObject({ ok: true, data: { next_step: expect.stringContaining("结束后会自动开始") } });

  scheduler.createTask({ name: "早报", prompt: "x" });
  const stop = new AbortController();
  // Not awaited yet, as the promise settles only after the abort. The wait for the second call of
  // `order` makes sure that 早报 has begun by then.
  const elsewhere = call("schedule_run_now", { id: "早报" }, [], "run-1", { signal: stop.signal });
  await vi.waitFor(() => expect(order).toHaveBeenCalledTimes(2));
  stop.abort();
  expect(await elsewhere).toMatchObject({ ok: false });
});

it("a run that failed is told as failed", async () => {
  // The run ends with the `failed` outcome, and the tool has to pass its error on rather than
  // report a start.
  scheduler.createTask({ name: "早报", prompt: "x" });
  expect(await call("schedule_run_now", { id: "早报" })).toMatchObject({ ok: false, error: "额度不足" });
});

it("takes no credentials, no store and no link to them as a picture", async () => {
  const outside = mkdtempSync(join(tmpdir(), "pictures-"));
  const file = (path: string) => {
    writeFileSync(path, "x");
    return path;
  };
  mkdirSync(join(outside, ".ssh"));
  const link = join(outside, "link.png");
  // The link has an ordinary name and place; what counts is its target inside the user data
  // folder.
  symlinkSync(file(join(userDataDir, "secret.png")), link);
  // These are a file in a credentials folder, the link, a text file and a relative path. Of the
  // call below only ok.png is left, hence a count of 1, and the task is still made.
  const refused = [file(join(outside, ".ssh", "a.png")), link, file(join(outside, "notes.txt")), "../a.png"];
  const made = await call("schedule_create", {
    name: "图",
    prompt: "x",
    attachment_urls: [...refused, file(join(outside, "ok.png"))],
  });
  expect(made.data).toMatchObject({ attachmentCount: 1 });
  rmSync(outside, { recursive: true });
});

/** The calls of one run: they share what they remember. */
function runOf(context: object = {}, runId = "run-1") {
  const made = createScheduleTools({ scheduler, mediaDir: () => mediaDir, userDataDir });
  // Every call carries the instruction 画 unless the arguments override it, updates included. A
  // test that must not send one passes `prompt: undefined`.
  return (name: string, args: Fields) => call(name, { prompt: "画", ...args }, [], runId, context, made);
}

// The second value is the budget in the question, undefined where none is asked. Every minute
// means 24 × 60 = 1440 runs, at 10 credits 14400. The cron row has four half hours on one day,
// 9:00 to 10:30, so 40, although that day comes once a month.
it.each([
  [{}, undefined],
  [{ max_credits: 10.5 }, "每次执行最多花费 10.5 积分"],
  [{ mode: "weekly", max_credits: 10 }, undefined],
  [{ mode: "interval", interval_minutes: 1 }, "每次执行最多花费 10 积分，每天最多 1440 次，共 14400 积分"],
  [{ mode: "interval", interval_minutes: 1, max_credits: 0 }, undefined],
  [{ mode: "interval", interval_minutes: 1, confirm_policy: "ask" }, undefined],
  [{ mode: "cron", cron: "*/30 9-10 1 * *" }, "每次执行最多花费 10 积分，每天最多 4 次，共 40 积分"],
  [{ mode: "cron", cron: "* * * * *", max_credits: 1 }, expect.stringContaining("共 1440 积分")],
])("a task that may spend more in a day than the usual budget is asked for: %j", async (args, budget) => {
  // The user says no, so a question and a missing task have to go together.
  answer = false;
  const made = await runOf()("schedule_create", { name: "猫", ...args });
  expect([made.ok, asked.map(({ 预算 }) => 预算)]).toEqual([!budget, budget ? [budget] : []]);
  expect(scheduler.snapshot().tasks).toHaveLength(budget ? 0 : 1);
});

it("tasks that a run leaves behind count together, also when it makes them at once", async () => {
  const run = runOf();
  answer = false;
  const name = ["甲", "乙", "丙"];
  // All three are ordered before any answer is awaited, and their credits still add up: two make
  // 10, the third would make 15 and is refused.
  const made = await Promise.all(name.map((name) => run("schedule_create", { name, max_credits: 5 })));
  expect(made.map(({ ok }) => ok)).toEqual([true, true, false]);
  expect(asked).toMatchObject([{ 任务: "丙", 合计: expect.stringContaining("15 积分") }]);
  // Down to 4 is less than before and passes. Every 60 minutes, the default interval, would be 24
  // × 4 = 96 credits a day, which is asked about and refused.
  expect(await run("schedule_update", { id: "甲", max_credits: 4 })).toMatchObject({ ok: true });
  expect(await run("schedule_update", { id: "甲", mode: "interval" })).toMatchObject({ ok: false });
  // As it goes on after a new start of the program.
  expect(await runOf()("schedule_create", { name: "丁", max_credits: 5 })).toMatchObject({ ok: false });
  // Another run has a count of its own, so 10 credits fit although the tasks of run-1 are still
  // there.
  expect(await runOf({}, "run-2")("schedule_create", { name: "丁" })).toMatchObject({ ok: true });
});

it("a task that is paused makes no room for others, as it goes on without a question", async () => {
  const run = runOf();
  answer = false;
  const results = [];
  // 甲 takes up the 10 credits and counts on while paused, so 乙 is refused and its toggle finds no
  // task. Later 甲 is resumed without a question; had its room been given away, both could spend.
  for (const name of ["甲", "乙"]) {
    results.push((await run("schedule_create", { name })).ok);
    await run("schedule_toggle", { id: name, enabled: false });
  }
  await run("schedule_toggle", { id: "甲", enabled: true });
  expect([results, asked.length]).toEqual([[true, false], 1]);
  expect(scheduler.snapshot().tasks).toMatchObject([{ name: "甲", enabled: true }]);
});

it.each([
  ["one after the other", (number: number) => ["schedule_create", { name: `猫 ${number}` }] as const],
  [
    "the same one again",
    (number: number) => [number ? "schedule_update" : "schedule_create", { id: "猫", name: "猫" }] as const,
  ],
])("tasks that are over count on, %s", async (_, callOf) => {
  // The fake clock is installed before the new scheduler starts, so that its timers obey it.
  vi.useFakeTimers();
  scheduler = schedulerOver(userDataDir, { run: async () => ({ ...failed }) });
  scheduler.start();
  answer = false;
  const run = runOf();
  const results: boolean[] = [];
  for (const number of [0, 1, 2]) {
    const [name, args] = callOf(number);
    // Each is set two seconds ahead and five are let pass, so it has run and is over before the
    // next is ordered. The sum still grows from 5 to 10 to 15, where the user is asked and
    // declines; hence only two runs.
    const soon = {
      mode: "once",
      run_at: new Date(Date.now() + 2000).toISOString(),
      max_credits: 5,
      enabled: true,
    };
    results.push((await run(name, { ...args, ...soon })).ok);
    await vi.advanceTimersByTimeAsync(5000);
  }
  vi.useRealTimers();
  expect([results, scheduler.runs().length]).toEqual([[true, true, false], 2]);
  expect(asked).toMatchObject([{ 合计: expect.stringContaining("15 积分") }]);
});

// The number is that of the tasks at the end: 1 where the second order is recognized as the first,
// 2 where it differs.
it.each<[string, Fields, Fields, number]>([
  ["the same", {}, {}, 1],
  ["the same, with the usual settings written out", {}, { mode: "daily", max_credits: 10, enabled: true }, 1],
  ["another budget", {}, { max_credits: 0 }, 2],
  ["another time", {}, { time: "22:00" }, 2],
  ["another platform", { publish_platforms: ["抖音"] }, { publish_platforms: ["小红书"] }, 2],
  ["another instruction", {}, { prompt: "画一张早安图" }, 2],
  ["another name", {}, { name: "睡前图" }, 2],
  ["other pictures", {}, { use_current_attachments: false }, 2],
])("what is ordered twice is made and asked for once; second: %s", async (_, first, second, count) => {
  const photo = [{ kind: "image", src: "data:image/png;base64,iVBORw0KGgo=" }];
  const order = { name: "晚安图", prompt: "画一张晚安图", time: "21:00" };
  const made = await call("schedule_create", { ...order, ...first }, photo);
  const again = await call("schedule_create", { ...order, ...first, ...second }, photo);
  expect(scheduler.snapshot().tasks).toHaveLength(count);
  // The second order succeeds in either case; the ids agree exactly where one task was expected.
  expect([again.ok, at(made, "data", "id") === at(again, "data", "id")]).toEqual([true, count === 1]);
  if (count === 1) expect(asked).toEqual([]);
});

it("a task that has run since is known again; one that was switched off is made anew", async () => {
  const create = () => call("schedule_create", { name: "晚安图", prompt: "画" });
  const id = at(await create(), "data", "id") as string;
  // The run changes only what has become of the task, not what was ordered, so the same id comes
  // back. Switching off changes `enabled`, which `isSameOrder` does compare.
  await scheduler.executeTask(id);
  expect(at(await create(), "data", "id")).toBe(id);
  scheduler.toggleTask(id, false);
  expect(at(await create(), "data", "id")).not.toBe(id);
});

it("a chat message leaves no task behind that may spend more than itself", async () => {
  // The numbers are what the message itself may spend. The first task costs the usual 10 and needs
  // a message with at least that much. The dear one at 11 needs a question, and `askUser` says no
  // even where the message has 500.
  const results = [0, 5, 10, 500].map(async (maxCredits) => {
    const run = runOf({ maxCredits, askUser: async () => false });
    const made = await run("schedule_create", { name: `猫 ${maxCredits}` });
    const dear = await run("schedule_create", { name: "贵", max_credits: 11 });
    return [made.ok, dear.ok];
  });
  const [no, yes] = [
    [false, false],
    [true, false],
  ];
  expect(await Promise.all(results)).toEqual([no, no, yes, yes]);
});

// Measured against the 50 credits a day that the user set, a smaller budget or fewer days go
// through, as do another hour or name. 60 credits, 24 runs a day, another instruction or a film to
// render are asked about.
it.each([
  [{ time: "08:00" }, 0],
  [{ name: "晚报" }, 0],
  [{ enabled: false }, 0],
  [{ max_credits: 20 }, 0],
  [{ max_credits: 60 }, 1],
  [{ mode: "interval", interval_minutes: 60 }, 1],
  [{ mode: "weekly", weekdays: [1, 3, 5] }, 0],
  [{ prompt: "画一百张海报" }, 1],
  [{ auto_render_video: true }, 1],
])("a dear task of the user's own is changed to %j with %i questions", async (args, questions) => {
  scheduler.createTask({ name: "早报", prompt: "画", maxCredits: 50 });
  const run = runOf();
  // The list comes first, as a new instruction is taken only from a run that has read the old one.
  await run("schedule_list", {});
  expect(await run("schedule_update", { id: "早报", ...args })).toMatchObject({ ok: true });
  expect(asked).toHaveLength(questions);
});

// Fewer platforms or a mere preview ask nothing, a platform that was not there before does.
// Dropping the AI declaration is asked about while something is still posted, but not beside an
// empty list.
it.each([
  [{ publish_platforms: [] }, 0],
  [{ publish_platforms: [], publish_ai_generated: false }, 0],
  [{ publish_submit_mode: "preview" }, 0],
  [{ publish_platforms: ["小红书"] }, 0],
  [{ publish_platforms: ["小红书"], publish_ai_generated: false }, 1],
  [{ publish_platforms: ["抖音", "快手"] }, 1],
])(
  "a dear task that posts publicly is changed to %j with %i questions, and to all of it again with one",
  async (args, questions) => {
    const all = {
      enabled: true,
      platforms: ["douyin", "xiaohongshu"],
      submitMode: "direct",
      aiGenerated: true,
    };
    scheduler.createTask({ name: "早报", prompt: "画", maxCredits: 30, autoPublish: all } as TaskInput);
    // `prompt: undefined` takes out the instruction that `runOf` adds, so that only publishing
    // fields are sent.
    await runOf()("schedule_update", { id: "早报", prompt: undefined, ...args });
    expect(asked).toHaveLength(questions);
    const again = {
      publish_platforms: all.platforms,
      publish_submit_mode: "direct",
      publish_ai_generated: true,
    };
    // The way back is measured against the task as it now stands, not as it once was, so it brings
    // a question in each case.
    await runOf()("schedule_update", { id: "早报", prompt: undefined, ...again });
    expect(asked).toHaveLength(questions + 1);
  },
);

it("from the phone public posting ends also where the agent has first taken it out of the instruction, too", async () => {
  const autoPublish = { enabled: true, platforms: ["douyin"], submitMode: "direct" as const };
  scheduler.createTask({ name: "早报", prompt: "画早报，发到抖音", maxCredits: 30, autoPublish });
  answer = false;
  const run = runOf({ unattended: true });
  // Read first, so that the refusals below are not about an unread instruction.
  await run("schedule_list", {});
  const way = "只写 id 和发布的参数";
  const refused = async (args: Fields) =>
    (await run("schedule_update", { id: "早报", prompt: "画早报", ...args })).error;
  // The hint to send only the id and the publishing fields appears just where the call would end
  // the posting; there the changed instruction stands in the way.
  expect(await refused({})).not.toContain(way);
  expect(await refused({ publish_platforms: [] })).toContain(way);
  // Without the instruction the update passes although nobody agrees to anything, and the task
  // itself stays enabled.
  await run("schedule_update", { id: "早报", prompt: undefined, publish_platforms: [] });
  expect(scheduler.snapshot().tasks).toMatchObject([{ enabled: true, autoPublish: { enabled: false } }]);
});

it.each([
  ["the conversation in which it was set", {}, ["weixin:anna"]],
  ["nobody, where that is said", { notify_channels: [] }, []],
  ["others, where they are named", { notify_channels: ["qq"] }, ["qqbot:"]],
])("what is set from the phone tells %s", async (_, args, told) => {
  // The conversation from which the message came. A new task tells this recipient unless the
  // arguments name channels, be it an empty list.
  const channelContext = { channel: "weixin", targetKey: "anna", peerId: "anna", contextToken: "" };
  await runOf({ channelContext })("schedule_create", { name: "早安", ...args });
  await runOf()("schedule_create", { name: "晚安" });
  const channels = scheduler
    .snapshot()
    .tasks.map(({ notify }) => notify.channels.map(({ channel, targetKey }) => `${channel}:${targetKey}`));
  // Newest first, so 晚安, made without such a conversation, comes before 早安.
  expect(channels).toEqual([[], told]);
});

it.each([
  [{ publish_platforms: ["小红书"] }, "只填好发布页，不会发布"],
  [{ publish_platforms: ["小红书"], publish_submit_mode: "direct" }, "直接公开发布"],
  [{}, undefined],
])("the answer says whether a task with %j will post", async (args, publishLabel) => {
  const run = runOf();
  const made = await run("schedule_create", { name: "海报", ...args });
  const listed = await run("schedule_list", {});
  const told = [at(made, "data"), at(listed, "data", "tasks", 0)];
  // The answer to the creation and the list have to agree; a task without publishing has no label
  // in either.
  expect(told.map((task) => at(task, "publishLabel"))).toEqual([publishLabel, publishLabel]);
});

// One weekday for another leaves the cost at 50 credits a week; daily runs would make it 350.
it.each([
  [{ mode: "weekly", weekdays: [2] }, 0],
  [{ mode: "daily" }, 1],
])("a dear weekly task is moved to %j with %i questions", async (args, questions) => {
  scheduler.createTask({
    name: "周报",
    prompt: "画",
    maxCredits: 50,
    schedule: { mode: "weekly", weekdays: [1] },
  });
  await runOf()("schedule_update", { id: "周报", ...args });
  expect(asked).toHaveLength(questions);
});

it.each([
  [{}, 0],
  [{ time: "08:00" }, 0],
  [{ max_credits: 60 }, 1],
  [{ prompt: "画一百张海报" }, 1],
])(
  "a dear task that was paused, and then changed to %j, goes on with %i questions",
  async (args, questions) => {
    scheduler.createTask({ name: "早报", prompt: "画", maxCredits: 50 });
    const run = runOf();
    await run("schedule_list", {});
    await run("schedule_toggle", { id: "早报", enabled: false });
    // A change to a paused task asks nothing, as nothing is spent yet. One that wants more ends
    // the agreement kept in `isAgreed`, and the question comes when the task is resumed.
    await run("schedule_update", { id: "早报", ...args });
    expect(asked).toEqual([]);
    // A new set of tools, so the answer cannot rest on what the earlier set remembers.
    await runOf()("schedule_toggle", { id: "早报", enabled: true });
    expect(asked).toHaveLength(questions);
  },
);

it("reads platforms and recipients, and asks whenever a task is left publishing by itself", async () => {
  const run = runOf();
  const task = { name: "早报", publish_platforms: ["抖音"] };
  // The raw list is not empty, so `patchFrom` turns publishing on; `platformsOf` then drops the
  // unknown name, and `problemOf` refuses a task with no platform left.
  expect(await run("schedule_create", { ...task, publish_platforms: ["别处"] })).toMatchObject({
    error: "启用自动发布时，请至少选择一个目标平台",
  });
  // A bare name becomes a channel with an empty target. 短信 matches none and is left out, which the
  // answer has to say. Publishing stays at preview here and needs no question.
  const made = await run("schedule_create", {
    ...task,
    notify_channels: ["QQ", "weixin:abc", "微信", "短信"],
  });
  expect(made.data).toMatchObject({ notice: expect.stringContaining("「短信」不认识") });
  expect(asked).toEqual([]);
  await run("schedule_update", { id: "早报", publish_submit_mode: "direct" });
  const question = {
    任务: "早报",
    预算: "每次执行最多花费 10 积分",
    发布: "每次执行后直接公开发布到抖音，不再询问",
  };
  expect(asked).toEqual([expect.objectContaining(question)]);
  // After the instruction, which may be long, nobody would see it.
  expect(Object.keys(asked[0]).at(-1)).toBe("指令");
  expect(scheduler.snapshot().tasks[0]).toMatchObject({
    autoPublish: { enabled: true, platforms: ["douyin"], submitMode: "direct" },
    notify: {
      channels: [
        { channel: "qqbot", targetKey: "" },
        { channel: "weixin", targetKey: "abc" },
        { channel: "weixin", targetKey: "" },
      ],
    },
  });
  // A new instruction for a task that posts by itself brings the second question. The next call
  // ends the posting and, through `runOf`, sets 画 again, which brings no third.
  await run("schedule_update", { id: "早报", prompt: "画别的" });
  await run("schedule_update", { id: "早报", publish_platforms: [] });
  expect(asked).toHaveLength(2);
});

const tonight = { mode: "once", run_at: "2099-01-01T20:00:00+08:00" };

// The last value is a part of the refusal, empty where the task is to be made. Where nobody says
// what is posted, only a single run without a film to render is refused.
it.each([
  ["a film that lies on the canvas", { ...tonight, publish_work: "canvas" }, "/films", "canvas_export_media"],
  ["the same without a folder", { ...tonight, publish_work: "canvas" }, "", "没有绑定项目文件夹"],
  ["a file, without a folder", { publish_work: "folder" }, "", "没有绑定项目文件夹"],
  ["nobody knows what, once", tonight, "/films", "publish_work"],
  ["a file of the folder", { ...tonight, publish_work: "folder" }, "/films", ""],
  ["a film that it will make", { ...tonight, auto_render_video: true }, "/films", ""],
  ["nobody says what, every day", {}, "/films", ""],
])("a task that would find nothing to post is refused, and no other: %s", async (_, args, folder, reason) => {
  const run = runOf({ workspaceRoot: folder });
  const made = await run("schedule_create", { name: "发短片", publish_platforms: ["douyin"], ...args });
  // `stringContaining("")` fits any string, so for an allowed task it is `ok` that decides.
  expect([made.ok, made.error ?? ""]).toEqual([!reason, expect.stringContaining(reason)]);
  // Only a task that posts from the folder gets it as its workspace; the others have an empty one.
  const takesFolder = "publish_work" in args && !reason;
  const roots = () => scheduler.snapshot().tasks.map(({ workspaceRoot }) => workspaceRoot);
  expect(roots()).toEqual(reason ? [] : [takesFolder ? folder : ""]);
  // It may run scripts there with nobody at the window.
  expect(asked.map(({ 文件夹 }) => 文件夹)).toEqual(takesFolder ? [expect.stringContaining(folder)] : []);
  if (!takesFolder) return;
  const more = { publish_platforms: ["douyin", "kuaishou"], publish_work: "folder" };
  // An update from a conversation with another folder leaves the task with the one it was made
  // for.
  await runOf({ workspaceRoot: "/another project's" })("schedule_update", { id: "发短片", ...more });
  expect(roots()).toEqual([folder]);
});

it("asks before it starts or enables a task that spends or publishes by itself", async () => {
  const { tools } = createScheduleTools({ scheduler, mediaDir: () => mediaDir, userDataDir });
  const { needsConfirm, confirmDetails } = tools.find((tool) => tool.name === "schedule_run_now")!;
  // Yields false where no confirmation is needed, otherwise the details that the user would see.
  const told = (id: string) => (needsConfirm as (args: Fields) => boolean)({ id }) && confirmDetails!({ id });
  const make = (name: string, more: object) =>
    scheduler.createTask({ name, prompt: "x", enabled: false, ...more });
  make("小", { maxCredits: 3 });
  make("免费", { maxCredits: 3, confirmPolicy: "skip-paid" });
  make("大", { maxCredits: 500 });
  make("发", { maxCredits: 0, autoPublish: { enabled: true, platforms: ["douyin"], submitMode: "direct" } });

  const price = { 任务: "小", 预算: "每次执行最多花费 3 积分" };
  const post = { 任务: "发", 发布: "每次执行后直接公开发布到抖音，不再询问" };
  // Starting a task asks about a paid budget as small as 3 credits. With skip-paid there is
  // nothing to ask, nor for a name that no task has.
  expect(["小", "免费", "发", "没有"].map(told)).toEqual([price, false, post, false]);
  // Enabling is less strict: 3 credits stay within the usual budget, so only the 500 and the
  // public post are asked about.
  for (const id of ["小", "大", "发"]) await runOf()("schedule_toggle", { id });
  expect(asked.map(({ 任务 }) => 任务)).toEqual(["大", "发"]);
  await runOf()("schedule_toggle", { id: "大", enabled: false });
  expect(asked).toHaveLength(2);
});

it.each([
  ["runs when its budget fits into the message's", {}, 10, ["小"], ""],
  ["counts its budget as spent", {}, 5, ["小"], "需要约 3 积分，只剩 2"],
  [
    "that publishes waits for somebody at the window",
    { autoPublish: { enabled: true, platforms: ["douyin"], submitMode: "direct" } },
    10,
    [],
    "它会直接公开发布",
  ],
] as const)("from a chat, where nobody can be asked, a task %s", async (_, more, maxCredits, ran, reason) => {
  const started: string[] = [];
  run = async ({ name }) => {
    started.push(name);
    return { ...failed, status: "succeeded", error: "" };
  };
  for (const name of ["小", "小二"])
    scheduler.createTask({ name, prompt: "x", maxCredits: 3, ...more } as TaskInput);
  const { tools } = createScheduleTools({ scheduler, mediaDir: () => mediaDir, userDataDir });
  const agent = startAgent({ tools: tools as AgentTool[] });
  const now = (name: string) => ({ tool: "schedule_run_now", args: { id: name } });
  // The tasks come newest first, so index 1 is 小. With 5 credits a second start follows: the
  // budget of 3 counts as spent although the run reports 0, and the 2 that are left do not cover
  // 小二.
  await agent.run(
    [now(scheduler.snapshot().tasks[1]!.id), ...(maxCredits < 10 ? [now("小二")] : []), { reply: "好了。" }],
    {
      unattended: true,
      maxCredits,
      confirm: async (request) => answerUnasked(request, () => false),
    },
  );
  expect(started).toEqual(ran);
  // The last request to the model holds the tool's answer. An empty reason is contained in any
  // text, so there only `started` decides.
  expect(JSON.stringify(agent.requests.at(-1))).toContain(reason);
});

it("asks for each task that is to be deleted, by its name", () => {
  const { tools } = createScheduleTools({ scheduler, mediaDir: () => mediaDir, userDataDir });
  const made = scheduler.createTask({ name: "晨报", prompt: "x" });
  const { confirmEach, confirmDetails } = tools.find(({ name }) => name === "schedule_delete")!;
  // The arguments hold the id, but the question has to show the name by which the user knows the
  // task.
  expect([confirmEach, confirmDetails?.({ id: made.data!.id })]).toEqual([true, { 任务: "晨报" }]);
});
