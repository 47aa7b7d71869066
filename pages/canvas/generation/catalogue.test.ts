// @vitest-environment happy-dom

import { expect, test, vi } from "vitest";
import { startCanvas } from "./canvas.fixture";
import { inner } from "./inner";

// Traces the request count: the failed first load makes 1, the focus event 2, two plain loads
// after success add none, and two forced ones add one each, giving 4.
test("the built-in models serve until the gateway answers, whoever asks how often", async () => {
  const { canvas } = await startCanvas();
  let asked = 0;
  let answer: () => unknown = () => Promise.reject({ message: "Error: 网络中断" });
  Object.assign(canvas.bridge!.mirabo, {
    async models() {
      asked += 1;
      return answer();
    },
  });
  // The failure does not reject the promise; it is reported in the catalog's `error`, with the
  // "Error: " prefix gone.
  expect(await canvas.loadCatalog()).toMatchObject({ loaded: false, error: "网络中断" });
  expect(canvas.modelListFor("image")).toHaveLength(1);

  answer = () => ({ image: [{ id: "new", displayName: "新" }], video: [], audio: [] });
  // The catalogue listens for focus and asks again as long as nothing has been loaded, so no
  // direct call is needed here.
  window.dispatchEvent(new Event("focus"));
  await vi.waitFor(() => expect(inner(canvas).catalog.loaded).toBe(true));
  await Promise.all([canvas.loadCatalog(), canvas.loadCatalog()]);
  expect(inner(canvas).catalog).toMatchObject({ loaded: true, error: "" });
  expect(canvas.modelListFor("image")[0].id).toBe("new");
  expect(asked).toBe(2);
  await Promise.all([canvas.loadCatalog(true), canvas.loadCatalog(true)]);
  expect(asked).toBe(4);
});

test("a voice list that cannot be read is not asked for at every redraw, and keeps what it had", async () => {
  const { canvas } = await startCanvas();
  const offline = Promise.reject(new Error("offline"));
  // One answer is taken per request: an object with `voices`, a failure, and a bare array, so both
  // accepted shapes are covered.
  const answers: unknown[] = [{ voices: [{ id: "a" }] }, offline, [{ id: "b" }]];
  Object.assign(canvas.bridge!.mirabo, { minimaxVoices: async () => answers.shift() });
  await inner(canvas).loadMinimaxVoices();
  expect(await inner(canvas).loadMinimaxVoices(true)).toEqual([{ id: "a" }]);
  // A request here would have used up the third answer and returned "b"; getting "a" shows that
  // the loaded list was served without asking.
  expect(await inner(canvas).loadMinimaxVoices()).toEqual([{ id: "a" }]);
  canvas.refreshGatewayLists();
  expect(await inner(canvas).loadMinimaxVoices()).toEqual([{ id: "b" }]);
});

test("after a failed request a card never says that no voice was copied, and reads the list when it is drawn again", async () => {
  const { canvas } = await startCanvas();
  const audioVoices = vi
    .fn()
    .mockRejectedValueOnce(new Error("503"))
    .mockResolvedValue([{ id: "v", name: "奶奶" }]);
  Object.assign(canvas.bridge!.mirabo, { audioVoices });
  const node = canvas.addNode("audio", { modelId: "indextts2-v1", picker: "audio" })!;
  const offered = () => document.querySelector("#audioVoiceSelect")!.textContent;
  canvas.renderGenerationPanel(node);
  // A timer runs after the pending promise callbacks, so the rejected request has settled before
  // the text is read.
  await new Promise((resolve) => setTimeout(resolve));
  expect([audioVoices.mock.calls.length, offered()]).toEqual([1, "还没有读到音色列表"]);
  canvas.renderGenerationPanel(node);
  await vi.waitFor(() => expect(offered()).toContain("奶奶"));
});

test("the answer for a key that was changed meanwhile does not replace the new one's", async () => {
  const { canvas } = await startCanvas();
  const answers: ((id: string) => void)[] = [];
  const ask = () => new Promise((resolve) => answers.push((id) => resolve([{ id }])));
  Object.assign(canvas.bridge!.mirabo, { audioVoices: ask });
  // The forced load does not wait for the first, so both requests are open and `answers` holds two
  // resolvers in the order of asking.
  const loads = [inner(canvas).loadAudioVoices(), inner(canvas).loadAudioVoices(true)];
  answers[1]("mine");
  await loads[1];
  // The older request answers last. Turn 2 has already been taken, so turn 1 is no longer news and
  // its list is dropped.
  answers[0]("a stranger's");
  await loads[0];
  expect(inner(canvas).audioVoices.list).toEqual([{ id: "mine" }]);
});
