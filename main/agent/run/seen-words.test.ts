/*
 * Checks that a write to the canvas carries the mark of the text as the run last saw it. The
 * played canvas answers with a mark made of `#` and the words, and `told` collects what each
 * update brought along. The marks are followed through a run, its checkpoint and the history of a
 * later message.
 */
import { expect, test } from "vitest";
import type { ToolArgs } from "../../base/tools/record";
import { sentText, startAgent } from "./run.fixture";
import { withSeenWords } from "./seen-words";

test("the canvas hears in which state the run has last seen a text, also when it goes on after a stop", async () => {
  const told: unknown[] = [];
  const words = { a: "一", b: "二", c: "第一场，第二场" } as Record<string, string>;
  const canvas = {
    async call(tool: string, { id = "", content, seen }: ToolArgs = {}) {
      const node_id = String(id);
      if (tool === "canvas_update_node") {
        told.push(`${node_id}:${seen}`);
        words[node_id] = String(content);
      }
      const text = words[node_id];
      // The mark comes only when the caller has sent `seen`, be it empty.
      const state = seen === undefined ? {} : { state: `#${text}` };
      return { ok: true, error: "", node_id, data: { type: "text", text, ...state } };
    },
  };
  const rig = startAgent({ services: { canvas } });
  const write = (id: string, content: string) => ({ tool: "canvas_update_node", args: { id, content } });
  const read = { tool: "canvas_get_node", args: { id: "a" } };
  const stop = new AbortController();
  // Stops the run from within the script, after four calls, so that the marks must survive in the
  // checkpoint.
  const stopped = () => {
    stop.abort();
    return read;
  };
  const message = "两段都改短一点";
  // Cited as it was before its user went on writing.
  const attachments = [
    { id: "b", kind: "text", title: "乙", text: "旧" },
    { id: "c", kind: "text", title: "丙", text: "第一场" },
  ];
  const script = [read, write("a", "三"), write("a", "四"), write("b", "五"), stopped];
  await rig.run(script, { message, attachments, signal: stop.signal });
  const resume = rig.runStore.load("run-1")!;
  await rig.run([write("a", "六"), { reply: "改好了。" }], { message, resume });
  // Each write of `a` brings the mark left by the one before, and the last shows that 四 was
  // remembered over the stop.
  expect(told).toEqual(["a:#一", "a:#三", "b:outdated", "a:#四"]);
  // The marks are for the canvas alone: they are taken out of its answers before the model sees
  // them.
  expect(sentText(rig.requests.at(-1))).not.toContain("#");
  // The next message finds in its own replies what that run has left.
  const { nodes } = await rig.run([write("a", "七"), { reply: "改好了。" }], { message });
  // The user changes the card between two messages. The run must still send `#七`, or the canvas
  // could not notice.
  words.a = "八";
  const history = [{ role: "assistant", content: "七", nodes }];
  await rig.run([write("a", "九"), { reply: "改好了。" }], { message, history });
  // Without history the run knows no mark and sends an empty one.
  expect(told.slice(-2)).toEqual(["a:", "a:#七"]);
  expect(sentText(rig.requests[0])).toContain("第二场");
});

test("a card that the run has made with a prompt is changed only while its prompt is the same", async () => {
  const seen = {};
  const told: unknown[] = [];
  const call = (tool: string, args: ToolArgs) =>
    withSeenWords(seen, tool, args, async ({ seen: state }) => {
      told.push(state);
      return { ok: true, error: "", node_id: "film", data: { state: "#她走来" } };
    });
  // There is no id yet, so an empty mark goes out. The answer's is filed under `film`, where the
  // update finds it.
  await call("canvas_write_node", { kind: "video", prompt: "她走来" });
  await call("canvas_update_node", { id: "film", prompt: "她跑来" });
  expect(told).toEqual(["", "#她走来"]);
});
