/*
 * Tests the generation ledger, which follows submitted tasks until they end, against a scripted
 * gateway and a clock that moves only by hand. `setUp` makes the ledger with its `rig`; a test
 * sets `rig.answer` or `rig.recovery`, lets `patrol` tick, then compares the first job, the events
 * and the queries in `rig.asked`. Calling `setUp` again with the same `userData` plays a restart,
 * as the ledger then reads what the earlier one stored. Each rig starts at the same fixed time, so
 * a test that needs continuity has to carry `now` over.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { taskStatusOf } from "../../common/task-failures";
import { createTaskMemory } from "../gateway/task-queries";
import { createGenerationLedger } from "./generation-ledger";

const SECOND = 1000;
const HOUR = 3600 * SECOND;
const done = { state: "succeeded", files: [{ mediaUrl: "kelvo-media://media/a.mp4" }], credits: 3 };
const linkless = { ...done, files: [] };
const running = { state: "running", files: [] };
const broken = { state: "failed", files: [], error: { message: "画面违规" } };
/**
 * Gives a function that throws, so the error arises at the query. `fields` are laid over the error
 * and may replace its message too.
 */
const fail = (fields: object) => () => {
  throw Object.assign(new Error("断线"), fields);
};

/**
 * By default the gateway says that the task is running, and a recovery is refused as impossible,
 * so a failed video ends without a wait unless a test changes `recovery`.
 */
function setUp(userData = mkdtempSync(join(tmpdir(), "kelvo-"))) {
  const rig = {
    userData,
    now: 1_800_000_000_000,
    /** By how much somebody has set the clock. */
    clockSet: 0,
    answer: (() => running) as () => any,
    recovery: fail({ code: "not_recoverable" }) as () => any,
    touch: null as { at: number; source: string } | null,
    asked: [] as string[],
    events: [] as any[],
  };
  // Recorded before the answer is made, so failed queries count as well, and `rig.answer` can look
  // at the last entry to see which task it is answering for.
  const ask = async (key: string, { source }: { source: string }) => {
    rig.asked.push(`${source} ${key}`);
    return rig.answer();
  };
  const ledger = createGenerationLedger({
    userData,
    // Only the wall clock includes `clockSet`; `steady` doesn't, so a test can shift one against
    // the other.
    now: () => rig.now + rig.clockSet,
    steady: () => rig.now,
    onEvent: (event) => rig.events.push(event),
    gateway: {
      getTask: ask,
      getAudioTask: (key, options) => ask(`audio ${key}`, options),
      recoverTask: async (key) => {
        rig.asked.push(`recover ${key}`);
        return rig.recovery();
      },
      lastTaskTouch: () => rig.touch,
    },
  });
  // Time moves on after each tick, so 4 rounds at 5 seconds query at 0, 5, 10 and 15 and leave the
  // clock at 20. Only the first job is returned, undefined when there is none.
  const patrol = async (times = 1, pause = 5 * SECOND) => {
    for (let time = 0; time < times; time += 1) {
      await ledger.tick();
      rig.now += pause;
    }
    return ledger.list().jobs[0];
  };
  return {
    rig,
    ledger,
    patrol,
    submit: (taskKey = "t") => ledger.attach({ taskKey, nodeId: `n-${taskKey}` }),
  };
}

// The nine hours pass between two ledgers. The failing rounds show that age alone doesn't end the
// task while the gateway can't be reached, and the last line that the result was stored.
test("a clip that was finished while the program was closed is taken in, however old it is", async () => {
  const first = setUp();
  first.submit();
  const next = setUp(first.rig.userData);
  next.rig.now += 9 * HOUR;
  next.rig.answer = fail({ code: "NETWORK" });
  expect(await next.patrol(3)).toMatchObject({ state: "pending" });
  next.rig.answer = () => done;
  expect(await next.patrol()).toMatchObject({ state: "succeeded", result: { credits: 3, budget: null } });
  expect(next.rig.events).toMatchObject([{ type: "succeeded", job: { nodeId: "n-t" } }]);
  expect(setUp(first.rig.userData).ledger.list().jobs).toMatchObject([{ state: "succeeded" }]);
});

// Each row lists one answer per tick. The limit lies at 36 in a row: 35 finished answers without a
// file still wait, and one `running` between failures starts the count anew. A missing key, a full
// disk and a rate limit don't count at all, even over 150 rounds, which is twelve and a half
// minutes.
test.each([
  ["finished without a file", Array(36).fill(() => linkless), "任务已完成但没有取到成片文件"],
  ["whose file may still come", Array(35).fill(() => linkless), null],
  ["failed upstream for good", [() => broken], "画面违规"],
  ["unreachable 36 times", Array(36).fill(fail({})), "后台查不到这个任务：断线"],
  ["unreachable, once reached, unreachable", [...Array(35).fill(fail({})), () => running, fail({})], null],
  ["asked about while nobody is signed in", Array(150).fill(fail({ code: "NO_KEY" })), null],
  ["done while the disk is full", Array(150).fill(fail({ code: "MEDIA_WRITE_FAILED" })), null],
  ["limited", Array(150).fill(fail({ status: 429 })), null],
])("a task %s", async (_, answers, message) => {
  const { rig, submit, patrol } = setUp();
  submit();
  let job: any;
  // The loop assigns each element straight to `rig.answer`, then lets one tick use it.
  for (rig.answer of answers) job = await patrol();
  expect(job).toMatchObject(
    message ? { state: "failed", error: { message } } : { state: "pending", error: null },
  );
  expect(rig.events.length).toBe(message ? 1 : 0);
});

// Only a 404 marked `isGatewaysWord` settles that the task is unknown. A marked 422 and a 404 with
// another origin leave the job failed but `unreached`, and such a job is still asked about.
test.each([
  ["comes back", { code: "NETWORK" }, "succeeded"],
  ["never knew the task", { status: 404, isGatewaysWord: true }, "failed"],
  ["refused it, and has it after all", { status: 422, isGatewaysWord: true }, "succeeded"],
  ["had no file under its link", { status: 404, code: "DOWNLOAD_FAILED" }, "succeeded"],
  ["was behind somebody who knew no page", { status: 404, code: "http_404" }, "succeeded"],
])("a paid clip that nobody could ask about for minutes, and the gateway %s", async (_, failure, state) => {
  const first = setUp();
  first.submit();
  first.rig.answer = fail(failure);
  const given = await first.patrol(60);
  expect([given.state, Boolean(given.unreached)]).toEqual(["failed", state === "succeeded"]);
  expect(taskStatusOf(given.error)).toBe(taskStatusOf(failure));
  // Sixty ticks but fewer than 40 queries: once given up, a job is asked about far less often.
  expect(first.rig.asked.length).toBeLessThan(40);

  // The new rig's clock would otherwise start five minutes before the times that the first ledger
  // stored.
  const { rig, patrol } = setUp(first.rig.userData);
  rig.now = first.rig.now;
  rig.answer = () => running;
  // Thirteen ticks span a full minute, enough for an unreached job to be queried. A task merely
  // running doesn't lift the failure; only the finished film does.
  expect(await patrol(13)).toMatchObject({ state: "failed" });
  rig.answer = () => done;
  expect(await patrol(13)).toMatchObject({ state });
  expect(rig.events.map(({ type }) => type)).toEqual(state === "succeeded" ? [state] : []);
});

// Four hours ahead would pass the three-hour limit, and eight back would stretch the rest after a
// 429, if either were measured by the wall clock.
test.each([4 * HOUR, -8 * HOUR])(
  "a clock that is set by %i ms ends no task, and keeps none waiting",
  async (clockSet) => {
    const { rig, submit, patrol } = setUp();
    submit();
    rig.answer = fail({ status: 429 });
    await patrol(1, 0);
    rig.clockSet = clockSet;
    // Just over the 15 seconds that a limited task rests, so the next tick has to ask again and
    // `queries` becomes 2.
    rig.now += 16 * SECOND;
    rig.answer = () => running;
    expect(await patrol()).toMatchObject({ state: "pending", queries: 2 });
    rig.answer = () => done;
    expect(await patrol()).toMatchObject({ state: "succeeded" });
  },
);

test("after three hours nobody waits any more, but a film that comes later is taken, and its failure told", async () => {
  const { rig, submit, patrol } = setUp();
  for (const task of ["late", "lost"]) submit(task);
  // A sleep is no time in which anybody has waited.
  await patrol(1, 9 * HOUR);
  // Two hours of ticks after the nine-hour gap: still pending, because the gap isn't counted. The
  // next two hours cross the limit of three.
  expect((await patrol(2 * 60, 60 * SECOND)).state).toBe("pending");
  const late = { state: "failed", unreached: true, error: { message: "任务超过 3 小时仍未完成" } };
  expect(await patrol(2 * 60, 60 * SECOND)).toMatchObject(late);
  expect(rig.events).toHaveLength(2);
  const asked = rig.asked.length;
  // Twelve ticks span 55 seconds, in which each of the two given-up tasks is asked about once.
  await patrol(12);
  expect(rig.asked.length).toBe(asked + 2);
  // The key just recorded decides the answer: the one film has arrived, the other has failed for
  // good. Both ends clear `unreached`.
  rig.answer = () => (rig.asked.at(-1)?.endsWith("late") ? done : broken);
  await patrol(2, 60 * SECOND);
  const ends = rig.events.slice(2).map(({ job }) => [job.taskKey, job.state, job.unreached]);
  expect(ends).toEqual([
    ["late", "succeeded", undefined],
    ["lost", "failed", undefined],
  ]);
});

test("a limited task rests for 15 seconds, and one that the page follows is left to the page", async () => {
  const { rig, submit, patrol } = setUp();
  submit();
  // No status here, only a message, and it is still taken as a limit. The rest is 15 seconds, not
  // the 3 it names, so of the ticks at 0, 5, 10 and 15 only the first and last ask.
  rig.answer = fail({ message: "请 3 s 后重试" });
  await patrol(4);
  expect(rig.asked.length).toBe(2);
  rig.now += 60 * SECOND;
  // The page's touch is 5 seconds old at the next tick, which keeps the ledger away, and 10 at the
  // one after, which no longer does.
  rig.touch = { at: rig.now - 5 * SECOND, source: "renderer" };
  await patrol();
  expect(rig.asked.length).toBe(2);
  await patrol();
  expect(rig.asked.length).toBe(3);
});

// Three recoveries that time out use up the attempts, and the job then fails with the upstream's
// own message. A recovery that can't write the file uses up none, so the second task outlasts 60
// rounds of that and still gets its three.
test("a clip that upstream calls failed is fetched again before it is given up", async () => {
  const { rig, submit, patrol } = setUp();
  submit("a");
  rig.answer = () => broken;
  rig.recovery = fail({ code: "TIMEOUT" });
  expect(await patrol(20)).toMatchObject({ state: "pending" });
  expect(rig.asked.filter((line) => line.startsWith("recover")).length).toBe(2);
  rig.recovery = () => done;
  expect(await patrol(8)).toMatchObject({ state: "succeeded", error: null });

  const lost = setUp();
  lost.submit();
  lost.rig.answer = () => broken;
  lost.rig.recovery = fail({ code: "MEDIA_WRITE_FAILED" });
  expect(await lost.patrol(60)).toMatchObject({ state: "pending" });
  // Empties the record in place, so that only the attempts of the second phase are counted.
  lost.rig.asked.length = 0;
  lost.rig.recovery = fail({ code: "TIMEOUT" });
  expect(await lost.patrol(40)).toMatchObject({ state: "failed", error: { message: "画面违规" } });
  expect(lost.rig.asked.filter((line) => line.startsWith("recover")).length).toBe(3);

  // Speech has no recovery: one query, made by the poll address and not by the task key, ends it.
  const speech = setUp();
  speech.ledger.attach({ kind: "audio", taskKey: "a", pollUrl: "/poll" });
  speech.rig.answer = () => broken;
  expect(await speech.patrol()).toMatchObject({ key: "audio:a", state: "failed" });
  expect(speech.rig.asked).toEqual(["watch audio /poll"]);
});

test("a job that the page acknowledges during its query does not come back", async () => {
  const { rig, ledger, submit, patrol } = setUp();
  submit();
  // The acknowledgement arrives while the tick is waiting for this answer; the result must then
  // neither restore the job nor raise an event.
  rig.answer = () => {
    ledger.ack({ taskKey: "t" });
    return done;
  };
  expect(await patrol()).toBeUndefined();
  expect(rig.events).toEqual([]);
  expect(setUp(rig.userData).ledger.list().jobs).toEqual([]);
});

test("one job for one task, and above 40 only what has failed goes", async () => {
  const { rig, ledger, submit, patrol } = setUp();
  ledger.attach({ taskKey: "first" });
  // A second attach for the same task adds to the existing job, and takes fields from `client`
  // too.
  const again = ledger.attach({ taskKey: "first", projectName: "短片", client: { externalJobId: "x" } });
  expect(again).toMatchObject({ projectName: "短片", externalJobId: "x" });
  submit("made");
  submit("broken");
  const answers: Record<string, object> = { "watch made": done, "watch broken": broken };
  rig.answer = () => answers[rig.asked.at(-1) ?? ""] ?? running;
  await patrol();
  // With the first three this makes 41, so the failed job goes and 40 remain. One more finds
  // nothing failed to remove, and the ledger grows to 41 rather than lose a running or finished
  // job.
  for (let index = 0; index < 38; index += 1) submit(`t${index}`);
  const keys = () => ledger.list().jobs.map((job) => job.taskKey);
  expect(keys().length).toBe(40);
  expect(keys().slice(0, 3)).toEqual(["first", "made", "t0"]);
  submit("last");
  expect([keys().length, ...keys().slice(0, 2)]).toEqual([41, "first", "made"]);
});

test("acknowledging takes exactly what was named", () => {
  const { ledger, submit } = setUp();
  for (const key of ["a", "b", "c"]) submit(key);
  ledger.attach({ taskKey: "d", nodeId: "n-a" });
  expect(ledger.ack({}).removed).toBe(0);
  // Two jobs belong to `n-a`, yet one is removed, and both are still there for the next line: a
  // task key, when given, decides alone.
  expect(ledger.ack({ nodeId: "n-a", taskKey: "b" }).removed).toBe(1);
  expect(ledger.ack({ nodeId: "n-a" }).removed).toBe(2);
  expect(ledger.list({ nodeId: " n-c " }).jobs.length).toBe(1);
});

// The blank node is never entered, `a` is ended by hand, and `b` goes when its task is attached,
// with the node named only in `client`. At 301 seconds `c` is over the limit.
test("a node counts as being submitted until its task is known, at most five minutes", () => {
  const { rig, ledger } = setUp();
  for (const nodeId of ["a", "b", "c", " "]) ledger.beginSubmit({ nodeId, projectName: "短片" });
  ledger.endSubmit({ nodeId: "a" });
  ledger.attach({ taskKey: "t", client: { nodeId: "b" } });
  expect(ledger.listInflight().nodes).toEqual([{ nodeId: "c", projectName: "短片", at: rig.now }]);
  rig.now += 301 * SECOND;
  expect(ledger.listInflight().nodes).toEqual([]);
});

test("a job follows its project to a new name; one whose project was deleted is forgotten after a week", async () => {
  const { rig, ledger, patrol } = setUp();
  const attach = (taskKey: string, projectName: string) =>
    ledger.attach({ taskKey, nodeId: "n", projectName });
  attach("renamed", "甲");
  // Moves the jobs known under that name now; one attached under it later is another project's. An
  // empty new name, as below, means that the project was deleted.
  ledger.projectMoved("甲", "丙");
  // Another one has got the name, and goes.
  attach("deleted", "甲");
  attach("left", "乙");
  ledger.projectMoved("甲", "");
  rig.answer = () => ({ state: "succeeded", files: [{}] });
  await patrol();
  // Only the ledger can tell a page that was opened since.
  expect(ledger.list().jobs.map((job) => job.projectName)).toEqual(["丙", "甲", "乙"]);
  // Opens the stored ledger as if started that many days later. The clock is moved after `setUp`
  // but before `list`.
  const left = (days: number) => {
    const later = setUp(rig.userData);
    later.rig.now = rig.now + days * 24 * HOUR;
    return later.ledger.list().jobs.map((job) => job.taskKey);
  };
  expect([left(6), left(8)]).toEqual([
    ["renamed", "deleted", "left"],
    ["renamed", "left"],
  ]);
});

test("a start drops old failures and what names no task, but no result; a torn ledger starts empty", () => {
  const { rig, ledger, submit } = setUp();
  submit();
  // A job written by the ledger itself serves as the pattern, so the stored entries keep its real
  // shape.
  const { jobs } = JSON.parse(readFileSync(ledger.ledgerPath, "utf8"));
  // Only `key`, state and age differ from the pattern, so a bare `video:` is dropped for its key
  // alone.
  const settled = (key: string, days: number, state = "failed") => ({
    ...jobs[0],
    key,
    state,
    updatedAt: rig.now - days * 24 * HOUR,
  });
  // Failures are dropped between 6 and 8 days, while a result of 30 days stays.
  const stored = [
    settled("video:old", 8),
    settled("video:new", 6),
    settled("video:unseen", 30, "succeeded"),
    { ...jobs[0], key: "video:" },
    null,
    jobs[0],
  ];
  writeFileSync(ledger.ledgerPath, JSON.stringify({ jobs: stored }));
  expect(
    setUp(rig.userData)
      .ledger.list()
      .jobs.map(({ key }) => key),
  ).toEqual(["video:new", "video:unseen", "video:t"]);
  writeFileSync(ledger.ledgerPath, '{"jobs":[{');
  expect(setUp(rig.userData).ledger.list().jobs).toEqual([]);
});

test.each([
  ["video", "t", "task:t"],
  ["audio", "/v1/audio/tasks/a", "audio:/v1/audio/tasks/a"],
] as const)("a %s that its page follows is left to it, however long it takes", async (kind, key, query) => {
  // One variable drives the task memory and the ledger's steady time, so the age of a touch is the
  // same to both.
  let now = 1_800_000_000_000;
  const memory = createTaskMemory({ touchKeep: 60 * SECOND, now: () => now });
  const ask = async () => running;
  const ledger = createGenerationLedger({
    userData: mkdtempSync(join(tmpdir(), "kelvo-")),
    steady: () => now,
    gateway: { ...memory, getTask: ask, getAudioTask: ask, recoverTask: ask },
  });
  memory.markTaskTouch(key);
  ledger.attach({ kind, taskKey: "t", pollUrl: kind === "audio" ? key : "", nodeId: "n" });
  // The page's query comes before the tick in each round, so over 30 seconds the ledger finds a
  // fresh touch and asks nothing. After 9 quiet seconds it asks itself.
  for (let round = 0; round < 10; round += 1) {
    now += 3 * SECOND;
    await memory.withTaskQuery(query, undefined, ask);
    await ledger.tick();
  }
  expect(ledger.list().jobs).toMatchObject([{ queries: 0 }]);
  now += 9 * SECOND;
  await ledger.tick();
  expect(ledger.list().jobs).toMatchObject([{ queries: 1 }]);
});
