/*
 * Drives the task lookup against a fixture gateway that answers by key, and checks which keys are
 * asked, in what order, and which failure comes out when none has the task. Each lookup reads the
 * configuration anew, so a test writes it first and compares the received keys afterwards. The
 * last test sends no requests: it passes its own query and a fixed clock.
 */
import { expect, test } from "vitest";
import { createTestCore, startGateway } from "./gateway.fixture";

async function connect(owner: string) {
  const gateway = await startGateway(({ key }) =>
    key === owner
      ? { body: { id: "t", state: "running" } }
      : { status: 404, body: { error: { message: "no" } } },
  );
  const core = createTestCore(gateway.url);
  const ask = () => core.requests.apiRequestForTask("/v1/tasks/t", "t");
  return { ...core, ask, keys: () => gateway.received.map(({ key }) => key) };
}

// The first lookup gets 404 for a and b, then c answers and is bound to the task, so the second
// starts with c and stops there.
test("a task is found under the key that owns it, which is then asked first", async () => {
  const { config, ask, keys } = await connect("c");
  config.writeConfig({ apiKeys: ["a", "b", "c", "d", "e"] });
  await ask();
  await ask();
  expect(keys()).toEqual(["a", "b", "c", "c"]);
});

// With an empty pool no set-aside keys are added, so the binding alone supplies old.
test.each([{ apiKeys: ["a"], accountKeyOwner: "bea" }, { apiKeys: [] }])(
  "the submitting key still finds its task after it left the pool to %o",
  async (patch) => {
    const { config, ask, keys } = await connect("old");
    config.bindTaskKey("t", "old");
    config.writeConfig(patch);
    expect(await ask()).toMatchObject({ state: "running" });
    expect(keys()).toEqual(["old"]);
  },
);

test("after a restart a task is still found under a key that was set aside", async () => {
  // Nothing is bound, so the pool's a goes first. Set-aside keys follow from the end of their
  // list, which puts old before older.
  for (const aside of [{ orphanKeys: ["older", "old"] }, { accountKeys: { ann: ["old"], bea: ["a"] } }]) {
    const { config, ask, keys } = await connect("old");
    config.writeConfig({ apiKeys: ["a"], accountKeyOwner: "bea", ...aside });
    expect(await ask()).toMatchObject({ state: "running" });
    expect(keys()).toEqual(["a", "old"]);
  }
});

const noTask = { status: 404, body: { error: { message: "no" } } };
// The 401 of old comes out only in the first row, where old paid and belongs to ann while bea is
// signed in. In the fourth row old is asked first too, but the 404 of the pool's a then replaces
// its 401.
test.each([
  ["another account, which has paid", "old", { accountKeys: { ann: ["old"], bea: ["a"] } }, noTask, 401],
  ["another account, which did not pay", "a", { accountKeys: { ann: ["old"], bea: ["a"] } }, noTask, 404],
  ["another account, after a restart", undefined, { accountKeys: { ann: ["old"], bea: ["a"] } }, noTask, 404],
  ["an older key of the same account", "old", { orphanKeys: ["old"] }, noTask, 404],
  ["an older key, says a good reply,", "old", { orphanKeys: ["old"] }, { body: { state: "not_found" } }, 404],
])(
  "a task that the signed-in account does not have, while %s is shut out",
  async (_, payer, aside, answer, status) => {
    const gateway = await startGateway(({ key }) => (key === "old" ? { ...noTask, status: 401 } : answer));
    const { config, requests } = createTestCore(gateway.url);
    if (payer) config.bindTaskKey("t", payer);
    config.writeConfig({ apiKeys: ["a"], accountKeyOwner: "bea", ...aside });
    await expect(requests.apiRequestForTask("/v1/tasks/t", "t")).rejects.toMatchObject({ status });
  },
);

test("at most four keys are asked for a task that nobody has", async () => {
  const { config, ask, keys } = await connect("nobody");
  config.writeConfig({ apiKeys: ["a", "b", "c", "d", "e"] });
  await expect(ask()).rejects.toMatchObject({ status: 404 });
  expect(keys()).toEqual(["a", "b", "c", "d"]);
});

test("whoever asks while a query runs gets its answer and counts as having asked", async () => {
  const { config } = createTestCore("http://gateway.test", { now: () => 7 });
  let runs = 0;
  const run = async () => (runs += 1);
  // The first call registers its promise before it returns, so the second, whose key is the same
  // once trimmed, joins it. Its missing source is recorded as renderer in place of watch.
  const answers = [
    config.withTaskQuery("task:t", "watch", run),
    config.withTaskQuery(" task:t ", undefined, run),
  ];
  expect(await Promise.all(answers)).toEqual([1, 1]);
  expect(config.lastTaskTouch("t")).toEqual({ at: 7, source: "renderer" });
  expect(await config.withTaskQuery("task:t", "watch", run)).toBe(2);
  expect(config.lastTaskTouch("")).toBe(null);
});
