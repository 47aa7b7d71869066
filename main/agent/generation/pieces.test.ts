/*
 * Runs the voice tool and the grid tool against a fake canvas that records its calls, with fake
 * gateway functions in place of paid work. Each test builds its own canvas, calls a tool with the
 * context made here, then checks both the answer and what reached the canvas. Much of this
 * concerns partial success: credits, spans and unsent voices must still be reported when a later
 * step fails.
 */
import { expect, test, vi } from "vitest";
import type { AgentContext } from "../types";
import { createCanvas } from "./canvas.fixture";
import { createGridTool } from "./image-grid";
import { createVoiceTool } from "./voices";

const media = "kelvo-media://media/";
/**
 * Only these four fields exist, hence the cast through unknown. A tool that starts to read another
 * field of the context gets undefined here.
 */
const context = (canvas: ReturnType<typeof createCanvas>) =>
  ({ canvas, workspace: "雨", mediaDir: "/media", emit: () => undefined }) as unknown as AgentContext;

test("voices stand beside their film and lead into the next ones; what was paid for is not lost with a node", async () => {
  const canvas = createCanvas([
    { id: "film", type: "video", src: `${media}film.mp4`, speakers: [{ name: "甲", lineHint: "好" }] },
    { id: "next", type: "video" },
  ]);
  // Each clip lasts one second and starts at its index, so 甲 covers 0 to 1 and 乙 covers 1 to 2.
  // The spans expected at the end of the test come from this.
  const clips = ["甲", "乙"].map((label, index) => ({
    label,
    text: "",
    start: index,
    end: index + 1,
    durationSec: 1,
    mediaUrl: `${media}${label}.wav`,
  }));
  const extractDialogueVoices = vi.fn(
    async (_: { roles?: unknown }) =>
      ({ clips, transcript: "好", totalClipDurationSec: 2, credits: 3 }) as any,
  );
  const extract = createVoiceTool({ extractDialogueVoices });
  const args = { video_node_id: "film", attach_to_video_node_ids: ["next"] };
  const answer = await extract(args, context(canvas));
  expect(answer).toMatchObject({ ok: true, credits: 3, data: { attached_video_node_ids: ["next"] } });
  expect(extractDialogueVoices.mock.calls[0][0].roles, "its film knows who speaks").toEqual([
    { name: "甲", lineHint: "好" },
  ]);
  // Both audio nodes must be joined to the next film in one update, and that update must be the
  // last call, because at(-1) looks at nothing earlier.
  const joined = { id: "next", append_reference_node_ids: answer.audio_node_ids };
  expect(canvas.calls.at(-1)).toEqual({ tool: "canvas_update_node", args: joined });
  expect(canvas.writes().map(({ title, aside }) => [title, aside])).toEqual([
    ["角色音色 · 甲", true],
    ["角色音色 · 乙", true],
  ]);
  // Without attach_to_video_node_ids the voices serve no other film, so the written node must lack
  // the property altogether; aside: false would fail too.
  await extract({ video_node_id: "film" }, context(canvas));
  expect(canvas.writes().at(-1), "cut for their own sake").not.toHaveProperty("aside");

  // One refused node is enough to make the answer ok: false, yet data.clips must still list both
  // spans, including that of the clip without a node.
  canvas.refusals = [false, true];
  const half = await extract(args, context(canvas));
  expect(half).toMatchObject({
    ok: false,
    data: {
      clips: [
        { start: 0, end: 1 },
        { start: 1, end: 2 },
      ],
    },
  });
});

test("whoever attaches more voices than a clip takes hears which is not sent there", async () => {
  const canvas = createCanvas([{ id: "film", type: "video", src: `${media}film.mp4` }]);
  const unsent = { id: "d", title: "丁", reason: "最多 3 段角色音频，这段排在后面用不上" };
  // The original function is taken out before it is replaced. Calling canvas.call inside the
  // replacement would call itself without end.
  const { call } = canvas;
  canvas.call = async (tool, args, options) =>
    tool === "canvas_update_node"
      ? { ok: true, error: "", data: { not_sent: [unsent] } }
      : call(tool, args, options);
  const clip = { label: "丁", text: "", start: 0, end: 1, durationSec: 1, mediaUrl: `${media}d.wav` };
  const extractDialogueVoices = async () =>
    ({ clips: [clip], transcript: "", totalClipDurationSec: 1, credits: 0 }) as any;
  const args = { video_node_id: "film", attach_to_video_node_ids: ["next"] };
  const { data } = await createVoiceTool({ extractDialogueVoices })(args, context(canvas));
  // The id in the canvas's entry names the voice, so the tool has to add video_node_id to say
  // which film goes without it.
  expect(data).toMatchObject({ not_sent: [{ video_node_id: "next", ...unsent }] });
});

test("spans that cannot be read do not turn a free cut into a paid transcript", async () => {
  const canvas = createCanvas([{ id: "film", type: "video", src: `${media}film.mp4` }]);
  const extractDialogueVoices = vi.fn();
  const extract = createVoiceTool({ extractDialogueVoices });
  // The spans are strings where objects are expected. Dropping them silently would leave a call
  // without clips, which is a request to transcribe, so the tool must answer with the expected
  // shape before it calls the extractor.
  const answer = await extract({ video_node_id: "film", clips: ["0-3", "5-8"] }, context(canvas));
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining("{label,start,end}") });
  expect(extractDialogueVoices).not.toHaveBeenCalled();
});

test("only a clip in which nobody is heard lets the next ones go on without its voices", async () => {
  const clips = [{ label: "甲", start: 8, end: 9 }];
  // Each row holds the extra arguments, the code of the failure and whether the canvas is told
  // that nobody is heard. NO_VALID_CLIPS speaks only for the spans that were asked for, not for
  // the whole film.
  for (const [args, code, isNoted] of [
    [{}, "NO_DIALOGUE", true],
    [{}, "UPSTREAM", false],
    [{}, "ABORT_ERR", false],
    [{ clips }, "NO_VALID_CLIPS", false],
  ] as const) {
    // A fresh canvas for each row keeps a nobody_heard call of the first row from being found by
    // the rows after it.
    const canvas = createCanvas([{ id: "film", type: "video", src: `${media}film.mp4` }]);
    const extract = createVoiceTool({
      extractDialogueVoices: () =>
        Promise.reject(Object.assign(new Error("没有听成"), { code, credits: 0.1 })),
    });
    const given = { video_node_id: "film", ...args } as Parameters<typeof extract>[0];
    // Counted as more, it would use up what the rest of the film needs.
    expect(await extract(given, context(canvas))).toMatchObject({ ok: false, credits: 0.1 });
    expect(canvas.calls.some((call) => call.args.nobody_heard === true)).toBe(isNoted);
  }
});

test("a grid is made of nine finished pictures, in their order", async () => {
  const ids = [..."abcdefghi"];
  const canvas = createCanvas(ids.map((id) => ({ id, type: "image", src: `${media}${id}.png` })));
  const asked: string[][] = [];
  const stitch = createGridTool({
    async stitchImageGrid({ urls }) {
      asked.push(urls);
      return { mediaUrl: `${media}grid.png`, filePath: "/media/grid.png", width: 3, height: 4 } as any;
    },
  });
  expect(await stitch({ node_ids: ids }, context(canvas))).toMatchObject({ ok: true, data: { size: "3x4" } });
  // The outer array proves a single stitch call, and the inner one that the URLs follow node_ids
  // from a to i.
  expect(asked).toEqual([ids.map((id) => `${media}${id}.png`)]);
  expect((await stitch({ node_ids: ids.slice(1) }, context(canvas))).error).toContain("当前为 8 个");
});
