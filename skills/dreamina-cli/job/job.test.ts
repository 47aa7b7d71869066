/*
 * Tests the life of a job from submission through querying, download, recovery and publication,
 * and also the readiness check and the installation of the client. Most tests build a temporary
 * workspace with `job()`. Some call the modules directly with a fake runner that records what
 * would be sent; others start the built scripts, which launch a scripted client that logs its
 * calls. The order of steps within a test matters, because each step reads the records that
 * earlier ones left in the job folder.
 */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import fs, { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { readJson } from "../../_shared/files";
import { builtFile, runBuilt, testFolder, testServer } from "../../_shared/folder.fixture";
import { FILM, standInClient, videoRequest } from "../client.fixture";
import { redact } from "./client";
import { installBinary } from "./install";
import { publishOutput } from "./publish";
import { prepare } from "./readiness";
import { recoverLocal } from "./recovery";
import { runJob } from "./run";

const RUNTIME = "dreamina-cli/scripts/dreamina-runtime.mjs";
const JOB = ".wexo/dreamina-jobs/cat";
afterEach(() => void vi.unstubAllEnvs().unstubAllGlobals());

function job(change = {}, place = JOB) {
  const folder = testFolder();
  const { at, write } = folder;
  const request = { ...videoRequest(write(".bin/dreamina", standInClient()), folder.root), ...change };
  const file = write(`${place}/request.json`, request);
  // Reads the log of the client that was really launched, whereas `sent` below records only what
  // `step` passed to its fake runner.
  const calls = () =>
    existsSync(at(".bin/calls.log")) ? readFileSync(at(".bin/calls.log"), "utf8").trim().split("\n") : [];
  const sent: string[] = [];
  // Runs the job once with `stdout` as the client's answer. The exit code is 1 and stderr holds a
  // token, so the tests also show that the status comes from the printed answer and that the token
  // does not leak.
  const step = (stdout: string) =>
    runJob(file, async (_, args) => {
      // For a query the second argument carries the task id, so a submission and one query read
      // `["submit", "--submit_id=t1"]`.
      sent.push(args[0] === "query_result" ? args[1] : "submit");
      return { code: 1, stdout, stderr: '{"access_token":"secret"}', timedOut: false };
    });
  // Each call rewrites `a.mp4` and `out.json` before publishing, so a test can vary name and
  // content independently.
  const publish = (filename: string, bytes = FILM) =>
    publishOutput(
      file,
      write(`${JOB}/out.json`, { index: 0, filename, localPath: write(`${JOB}/a.mp4`, bytes) }),
    );
  // Leaves out `.bin` and `.wexo`, so only what the user would see in the workspace remains.
  const shown = () => readdirSync(folder.root).filter((name) => !name.startsWith("."));
  return { ...folder, request, file, calls, sent, step, publish, shown };
}
/**
 * The note holds closing brackets and a quote inside a string, which would end the value too early
 * if the scanner ignored quoting. An undefined `gen_status` is left out by `JSON.stringify`.
 */
const answer = (submit_id: string, gen_status?: string) =>
  JSON.stringify({ data: [{ note: '}"]', submit_id, gen_status }] });
const QUERY = "--submit_id=t1";

// Each row gives the client's answers in turn, the requests expected and the status after each
// step. In the second row the first answer is empty, so the outcome is unknown and the later step
// sends nothing. In the fourth an answer about `t2` makes that step unknown, yet the next one
// still queries `t1`.
test.each([
  [
    [answer("t1"), "", `[50%] ${answer("t1", "success")}`],
    ["submit", QUERY, QUERY],
    "querying querying generated",
  ],
  [["", answer("t1")], ["submit"], "outcome_unknown outcome_unknown"],
  [[answer("t1", "fail"), answer("t1")], ["submit"], "failed failed"],
  [
    [answer("t1"), answer("t2", "success"), ""],
    ["submit", QUERY, QUERY],
    "querying outcome_unknown querying",
  ],
  [[answer("t1") + answer("t2"), ""], ["submit"], "outcome_unknown outcome_unknown"],
  [[`\x1b[32m✔\x1b[0m ${answer("t1")}`], ["submit"], "querying"],
])("a job is submitted once whatever the client answers, case %#", async (answers, requests, statuses) => {
  const { step, sent } = job();
  const results = [];
  // The steps run one after another because each depends on the state saved by the one before.
  for (const stdout of answers) results.push(await step(stdout));
  expect([sent, results.map(({ status }) => status).join(" ")]).toEqual([requests, statuses]);
  expect(JSON.stringify(results)).not.toContain("secret");
});

// A row holds the change to the request, the expected complaint, then optionally a saved state and
// another place for the job folder.
test.each<[object, string, string?, string?]>([
  [{ videoQueueChoice: { channel: "standard", userDecision: " " } }, "obtain the user choice"],
  [{ operation: "text2image" }, "explicit Jimeng provider choice"],
  [{ args: ["--poll=9"] }, "managed separately"],
  [{}, "Use the private", undefined, ".dreamina-jobs/cat"],
  [{}, "different inputs", '{"fingerprint":"other"}'],
  [{}, "JSON", "{"],
  [{}, "damaged", "null"],
])("nothing is sent for %j: %s", async (change, complaint, state, place) => {
  const { step, sent, write, at } = job(change, place);
  if (state) write(`${JOB}/state.json`, state);
  await expect(step(answer("t1"))).rejects.toThrow(complaint);
  // A state file may exist afterwards only if the row wrote one, and no lock may remain after the
  // refusal.
  expect([sent, existsSync(at(`${JOB}/state.json`)), existsSync(at(`${JOB}/running.lock`))]).toEqual([
    [],
    !!state,
    false,
  ]);
});

test("neither a second run at the same time nor one after a kill submits again", async () => {
  const { file, write, at, calls, request } = job();
  // While this file exists the client logs its call but does not answer, which keeps the first run
  // waiting with the lock held.
  const hang = write(".bin/hang");
  const first = spawn(process.execPath, [builtFile(RUNTIME), "run", file]);
  async function status() {
    const { status, runnerEnded } = JSON.parse((await runBuilt(RUNTIME, ["run", file])).stdout);
    return runnerEnded ? `${status}, its runner ended` : status;
  }
  // The logged call proves that the first run has got as far as launching the client, so the next
  // run meets its lock.
  await expect.poll(calls).toHaveLength(1);
  expect(await status()).toBe("busy");
  // SIGKILL cannot be handled, so the runner has no chance to release its lock.
  first.kill("SIGKILL");
  // The process must be gone before its pid is probed, or the lock would still seem to have a
  // living holder.
  await once(first, "exit");
  rmSync(hang);
  expect(await status()).toBe("busy, its runner ended");
  // A dead runner's lock is not taken over, so it is removed by hand. The job then reports an
  // unknown outcome instead of submitting again.
  rmSync(at(`${JOB}/running.lock`));
  expect(await status()).toBe("outcome_unknown");
  expect(calls()).toEqual([JSON.stringify(["text2video", ...request.args, "--poll=0"])]);
});

test("a job goes on when its workspace was renamed while it waited", async () => {
  const { at, write } = testFolder();
  // The request keeps naming the old workspace after the rename, so the second step works only if
  // the workspace is derived from the job folder.
  write(`旧/${JOB}/request.json`, videoRequest(at("dreamina"), at("旧")));
  const step = (workspace: string, stdout: string) =>
    runJob(at(`${workspace}/${JOB}/request.json`), async () => ({
      code: 0,
      stdout,
      stderr: "",
      timedOut: false,
    }));
  await step("旧", answer("t1"));
  renameSync(at("旧"), at("新"));
  expect(await step("新", answer("t1", "success"))).toMatchObject({ status: "generated", submitId: "t1" });
});

test("a download never submits", async () => {
  const { file, calls } = job();
  // The job has no saved task yet, so the download must fail without launching the client even
  // once.
  expect([(await runBuilt("dreamina-cli/references/download.mjs", [file])).code, calls()]).toEqual([1, []]);
});

test("a download goes on where the line broke, past an address that is refused", async () => {
  const { step, file, write, at } = job();
  // The id is the one that the scripted client reports when it is queried.
  await step(answer("task-1"));
  const begun = () => readdirSync(at(JOB)).filter((name) => name.startsWith(".download"));
  const asked: unknown[] = [];
  const site = await testServer(async ({ url, headers: { range } }, response) => {
    if (url === "/page") return void response.writeHead(403).end();
    asked.push(range);
    response.writeHead(range ? 206 : 200, {
      etag: '"film"',
      "content-length": range ? FILM.length - 9 : FILM.length,
    });
    if (range) return void response.end(FILM.subarray(9));
    response.write(FILM.subarray(0, 9));
    // Breaking the connection before these nine bytes are on disk could lose them, and the second
    // run would then ask for a different range.
    await vi.waitFor(() => expect(statSync(at(`${JOB}/${begun()[0]}`)).size).toBe(9));
    response.destroy();
  });
  write(".bin/dreamina", standInClient([`${site}/page`, `${site}/film`]));
  const download = () => runBuilt("dreamina-cli/references/download.mjs", [file]);
  // The first run ends with the broken line; the second stages the film under index 1, because a
  // refused address keeps its place in the numbering.
  expect((await download()).code).toBe(1);
  expect(JSON.parse((await download()).stdout)).toEqual({
    status: "staged",
    outputs: [{ index: 1, localPath: at(`${JOB}/output-1.mp4`) }],
    refused: [{ index: 0, reason: "HTTP 403" }],
  });
  // The first request has no range, the second asks for the rest from byte 9, and the partial file
  // is gone at the end.
  expect([readFileSync(at(`${JOB}/output-1.mp4`)), asked, begun()]).toEqual([
    FILM,
    [undefined, "bytes=9-"],
    [],
  ]);
});

test("secrets are blanked by name and in text", () => {
  const printed = {
    data: { access_token: 1, credit: 20 },
    userId: 3,
    log: ["Authorization: Bearer abc, cookie=x; ok"],
  };
  // A number under a private name is blanked like a text, while `; ok` survives because the text
  // pattern stops at a semicolon.
  expect(redact(printed)).toEqual({
    data: { access_token: "[redacted]", credit: 20 },
    userId: "[redacted]",
    log: ["Authorization: [redacted], cookie=[redacted]; ok"],
  });
});

test("an output is published once, under one plain name, over nothing", async () => {
  const { step, publish, write, at, shown } = job();
  await step(answer("t1"));
  await expect(publish("猫.mp4")).rejects.toThrow("until generated");
  await step(answer("t1", "success"));
  write("我的.mp4", "mine");
  await expect(publish("../猫.mp4")).rejects.toThrow("not a path");
  // Twelve times `ab` makes a name of 24 hexadecimal digits, which is taken for a task ID.
  await expect(publish(`${"ab".repeat(12)}.mp4`)).rejects.toThrow("without task IDs");
  await expect(publish("猫.mp4", Buffer.from("<html>please sign in</html>"))).rejects.toThrow(
    "Expected completed media",
  );
  await expect(publish("我的.mp4")).rejects.toThrow("Destination already exists");
  // As when another job took the name between the intent and the link.
  write(`${JOB}/publication-0.json`, {
    filename: "我的.mp4",
    sha256: createHash("sha256").update(FILM).digest("hex"),
  });
  // The record above names a file that holds other content, so it does not bind the output and a
  // new name is accepted.
  expect(await publish("猫.mp4")).toEqual({
    status: "published_pending_canvas",
    path: "猫.mp4",
    reused: false,
  });
  // Without `published` the record looks as if the run had stopped after placing the file. The
  // next call recognises the file by name and content and reports it as reused.
  write(`${JOB}/publication-0.json`, {
    ...readJson<object>(at(`${JOB}/publication-0.json`)),
    published: undefined,
  });
  expect(await publish("猫.mp4")).toMatchObject({ reused: true });
  await expect(publish("小猫.mp4")).rejects.toThrow("publication mapping");
  expect(shown().map((name) => readFileSync(at(name), "latin1"))).toEqual(["mine", FILM.toString("latin1")]);
  // A published file that has vanished is reported and not quietly put back, until a verified
  // delivery record makes its absence irrelevant.
  rmSync(at("猫.mp4"));
  await expect(publish("猫.mp4")).rejects.toThrow("Published file is missing");
  write(`${JOB}/delivery.json`, { outputs: [{ index: 0, verified: true, nodeId: "n" }] });
  expect(await publish("猫.mp4")).toMatchObject({ status: "already_delivered" });
});

test("an output also reaches a disk that has no links", async () => {
  const { step, publish, at } = job();
  await step(answer("t1", "success"));
  vi.spyOn(fs, "linkSync").mockImplementation(() => {
    throw Object.assign(new Error("operation not permitted"), { code: "EPERM" });
  });
  // Named imports of a built-in module see the mock only after this call, and need it again once
  // the mock is restored.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  expect(await publish("猫.mp4")).toMatchObject({ reused: false });
  expect(readFileSync(at("猫.mp4"))).toEqual(FILM);
});

test("a result from the web page takes the place of a failed task, as long as its file stays the same", async () => {
  const { step, sent, file, write, publish } = job();
  await step(answer("t1", "fail"));
  const found = {
    localPath: write(`${JOB}/a.mp4`, FILM),
    sourcePage: "https://jimeng.jianying.com/r?sign=1",
    matchEvidence: "同一时间",
  };
  const recover = (change = {}) => recoverLocal(file, write(`${JOB}/web.json`, { ...found, ...change }));
  // The second host merely begins with the official name, so a comparison by prefix would let it
  // through.
  for (const page of ["https://web.example/r", "https://jimeng.jianying.com.evil.example/r"])
    await expect(recover({ sourcePage: page })).rejects.toThrow("official Jimeng");
  await expect(recover({ localPath: write(`${JOB}/b.mp4`, "<html>please sign in</html>") })).rejects.toThrow(
    "HTML page",
  );
  // The query part `?sign=1` is dropped from the recorded page.
  expect(await recover()).toMatchObject({
    originalSubmitId: "t1",
    recovery: { sourcePage: "https://jimeng.jianying.com/r" },
  });
  // The content is the same as before but the path differs, and one recovery stays bound to one
  // file.
  await expect(recover({ localPath: write(`${JOB}/c.mp4`, FILM) })).rejects.toThrow("already bound");
  // The recovered file settles the job: this step sends nothing, so the first submission remains
  // the only request.
  expect([(await step("")).status, sent]).toEqual(["generated", ["submit"]]);
  // Publishing writes the same bytes to `a.mp4` again, so the recovered file still matches its
  // digest.
  expect(await publish("猫.mp4")).toMatchObject({ reused: false });
  write(`${JOB}/a.mp4`, "changed");
  await expect(step("")).rejects.toThrow("changed or is missing");
});

// The first script fails for every command. The other two list `query_result` and fail only on
// `user_credit`: one explains that the login is missing, the other gives no reason, since the
// failing test is its last command.
test.each([
  ["exit 3", "client_unusable"],
  [
    'echo query_result; [ "$1" != user_credit ] || { echo "Not logged in, cookie=secret" >&2; exit 1; }',
    "login_required",
  ],
  ['echo query_result; [ "$1" != user_credit ]', "account_check_failed"],
])("a client that does `%s` is %s", async (script, status) => {
  vi.stubEnv("DREAMINA_CLI_PATH", testFolder().write("dreamina", `#!/bin/sh\n${script}`));
  const result = await prepare(true);
  expect([result.status, JSON.stringify(result).includes("secret")]).toEqual([status, false]);
});

/**
 * The zeros bring the file to 5004 bytes, above the minimum of 4096.
 */
const CLIENT = Buffer.concat([Buffer.from("\x7fELF"), Buffer.alloc(5000)]);
const moved = (location: string) => () => new Response(null, { status: 302, headers: { location } });
// An empty complaint marks the row that must succeed. The body of 131,073 characters is one byte
// over the limit of 128 KiB, and the redirect from `/cli` to itself never ends.
test.each<[Record<string, () => Response>, string]>([
  [{}, ""],
  [{ cli: () => new Response('DOWNLOAD_BASE="https://evil.example"') }, "format changed"],
  [{ cli: () => new Response("x".repeat(131_073)) }, "size limit"],
  [{ cli: moved("/cli") }, "Too many installation redirects"],
  [{ client: moved("https://evil.example/x") }, "Unexpected installation source"],
  [{ client: () => new Response("<html>") }, "not an executable"],
  [{ sha256: () => new Response("0".repeat(64)) }, "does not match"],
  [{ sha256: () => new Response("", { status: 404 }) }, "by hand"],
])("the client is installed only when all is as published, case %#", async (changes, complaint) => {
  const { root } = testFolder();
  // On POSIX systems `homedir()` follows `HOME`, which keeps the installation inside the test
  // folder.
  vi.stubEnv("HOME", root)
    .stubEnv("DREAMINA_WEB_HOST", "web.example")
    .stubEnv("DREAMINA_CDN_HOST", "cdn.example");
  const site: typeof changes = {
    cli: () =>
      new Response(
        'DOWNLOAD_BASE="https://cdn.example/v1"\nF=dreamina_cli_linux_amd64 dreamina_cli_linux_arm64',
      ),
    client: () => new Response(CLIENT),
    sha256: () => new Response(`${createHash("sha256").update(CLIENT).digest("hex")}  dreamina`),
    ...changes,
  };
  // The end of the path picks the answer: `/cli` is the script, `.sha256` the digest, and anything
  // else the client itself.
  vi.stubGlobal("fetch", async (url: URL) => site[url.pathname.match(/(?:cli|sha256)$/)?.[0] ?? "client"]());
  if (complaint) await expect(installBinary()).rejects.toThrow(complaint);
  else expect(readFileSync(await installBinary())).toEqual(CLIENT);
  // After a refusal not even the target folder may exist.
  expect(readdirSync(root, { recursive: true })).toEqual(
    complaint ? [] : [".local", ".local/bin", ".local/bin/dreamina"],
  );
});
