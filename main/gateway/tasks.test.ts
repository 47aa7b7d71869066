/*
 * Reads tasks through a fixture gateway, then compares the returned task, the files on disk and
 * the requests received. Paths under /v1/ get the reply that the test builds and other paths get
 * bytes that name the path, so result links can point back at the same server. Calling start again
 * gives a reader with no memory of recovered tasks over the same configuration and media folder,
 * which stands for a restart.
 */
import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { createTestCore, startGateway } from "./gateway.fixture";
import { createTasks, type ProviderTask } from "./tasks";

/**
 * The reply is built anew for each request, from an address that is known only once the gateway
 * runs. By default a task that strays into queryProvider fails the test.
 */
async function connect(task: (url: string) => unknown, queryProvider: any = () => expect.fail()) {
  const gateway = await startGateway(({ path }) =>
    path.startsWith("/v1/") ? { body: task(gateway.url) as any } : { body: `bytes of ${path}` },
  );
  const core = createTestCore(gateway.url);
  core.config.writeConfig({ apiKeys: ["k"] });
  const start = () => createTasks({ ...core, queryProvider });
  return { ...core, gateway, start, tasks: start() };
}

// The 5 is skipped because it is not text. A plain url counts only when nothing else was saved, so
// the third row yields one image and no asset.
test.each([
  ["a film and its stills", { video_url: "/v", urls: ["/a", 5, "/b"] }, ["video", "image", "image"]],
  ["a single result", { url: "/x" }, ["asset"]],
  ["images under their older name", { images: ["/a"], url: "/x" }, ["image"]],
])("%s are in the media folder when the task is answered", async (_, output, kinds) => {
  const { tasks, start, media } = await connect((url) => ({
    task: {
      state: "succeeded",
      mirabo: { credits: 3 },
      output: JSON.parse(JSON.stringify(output), (__, value) =>
        typeof value === "string" ? url + value : value,
      ),
    },
  }));
  const { files, credits } = await tasks.getTask("t");
  expect(files.map(({ kind }) => kind)).toEqual(kinds);
  expect(readFileSync(files[0].filePath, "utf8")).toMatch(/^bytes of \/[vax]$/);
  expect(credits).toBe(3);
  // Whoever asks next gets the same files, not copies; also after a kill that left nothing but them.
  expect((await start().getTask("t")).files).toEqual(files);
  // The count has to come before other is asked for: the task id is part of a saved file's key, so
  // that task adds files of its own from the same links.
  expect(readdirSync(media.mediaDir())).toHaveLength(files.length);
  expect((await tasks.getTask("other")).files[0].name).not.toBe(files[0].name);
});

// Failure is matched in any letter case, but files are fetched only for the exact state succeeded,
// so SUCCEEDED gives none despite its link.
test.each([
  [{ status: "FAILED", error: " no " }, "FAILED", { message: "no", code: null }],
  [{ state: "failed", error: { msg: "bad", code: "x" } }, "failed", { message: "bad", code: "x" }],
  [{ state: "error", error: { code: "x" } }, "error", { message: "任务失败", code: "x" }],
  [{ state: "SUCCEEDED", output: { url: "/x" } }, "SUCCEEDED", null],
  [{ error: null }, "running", null],
])("the reply %j reads as %s", async (reply, state, error) => {
  const { tasks } = await connect(() => reply);
  expect(await tasks.getTask("t")).toMatchObject({ taskId: "t", state, error, files: [], credits: null });
});

test("two who ask at once share the request and its download", async () => {
  const { tasks, gateway, config } = await connect((url) => ({
    state: "succeeded",
    output: { video_url: `${url}/v` },
  }));
  const [one, two] = await Promise.all([tasks.getTask("t", { source: "watch" }), tasks.getTask(" t ")]);
  expect(one.files).toEqual(two.files);
  expect(gateway.paths()).toEqual(["GET /v1/tasks/t", "GET /v"]);
  expect(config.lastTaskTouch("t")?.source).toBe("renderer");
});

test("a task has failed only when its result cannot be fetched from upstream either", async () => {
  let failed = true;
  const { tasks, gateway } = await connect((url) => {
    const isAsked = gateway.paths().at(-1)?.endsWith("/recover");
    // Turns false for good once a recovery of a task other than lost was posted, so made succeeds
    // while lost stays failed.
    failed &&= !isAsked || gateway.received.at(-1)!.path.includes("lost");
    return failed ? { state: "failed" } : { state: "succeeded", output: { video_url: `${url}/v` } };
  });
  const twice = [await tasks.getTask("lost"), await tasks.getTask("lost")];
  expect(twice).toMatchObject([{ state: "failed" }, { state: "failed" }]);
  // The first read posts a recovery and remembers the id, so the second posts none. Counted before
  // made is read, which posts its own.
  expect(gateway.paths().filter((path) => path.startsWith("POST"))).toHaveLength(1);
  expect(await tasks.getTask("made")).toMatchObject({ state: "succeeded", files: [{ kind: "video" }] });
});

test("a failed result is fetched from upstream again before the task is read", async () => {
  const { tasks, gateway } = await connect(() => ({ state: "running" }));
  await tasks.recoverTask("a/b");
  expect(gateway.paths()).toEqual(["POST /v1/tasks/a%2Fb/recover", "GET /v1/tasks/a%2Fb"]);
  await expect(tasks.recoverTask(" ")).rejects.toMatchObject({ code: "BAD_REQUEST", message: "缺少任务 ID" });
  expect(gateway.received).toHaveLength(2);
});

test("a provider's task is asked for with its own key, then with the providers' settings", async () => {
  const asked: unknown[] = [];
  const { tasks, gateway, config } = await connect(
    () => ({}),
    async (taskKey: string, settings?: { token: string }): Promise<ProviderTask> => {
      asked.push([taskKey, settings?.token]);
      if (settings) throw Object.assign(new Error("no"), { status: 401 });
      return { state: "succeeded", urls: [`${gateway.url}/v`, "/other"], durationSec: 5, credits: 2 };
    },
  );
  // This key is sent in place of the pool's k. Its 401 leads to a second call without settings,
  // and only the first link of that answer is downloaded.
  config.bindTaskKey("gateway|7", "old");
  expect(await tasks.getTask("gateway|7")).toMatchObject({
    taskId: "gateway|7",
    durationSec: 5,
    credits: 2,
    files: [{ kind: "video" }],
  });
  expect(asked).toEqual([
    ["gateway|7", "old"],
    ["gateway|7", undefined],
  ]);
  // The provider is a plain function here, so the first request received is the download.
  expect(gateway.received[0].headers.authorization).toBeUndefined();
});
