// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { ReversePromptResult } from "../../../../common/records/reverse-prompt";
import { testCanvas } from "../../canvas.fixture";
import { overlaps } from "../../core/boxes";
import { modules } from "../../modules";
import { makeSameFromReversePrompt, placeReversePromptOnCanvas } from "./placing";
import { activeReversePromptForMakeSame, buildReversePromptMarkdownReport } from "./texts";

/**
 * A film of 24.4 s in which just `h3Ref2va` is cut into segments, so the other prompts have to
 * fall back to their whole text. The second shot lacks most of its fields on purpose of the report
 * test. `fields` replaces top-level keys whole, so a caller who changes part of `meta` has to
 * spread the rest.
 */
const result = (fields: Partial<ReversePromptResult> = {}): any => ({
  model: "m",
  credits: 3,
  createdAt: 1,
  firstFrameUrl: "kelvo-media://media/first.png",
  motionStoryboardUrl: "",
  contactSheets: [],
  forensics: null,
  meta: { durationSec: 24.4, width: 1080, height: 1920, ratio: "9:16", hasAudio: false, truncated: false },
  summary: { verdict: "一句话" },
  shots: [
    { index: 1, clock: "0–3s", shotSize: "近景", cameraMovement: "推近", subjectAction: "转身" },
    {
      index: 2,
      clock: "3–6s",
      trajectories: [
        { id: "A", description: "左" },
        { id: "B", description: "右" },
      ],
    },
  ],
  prompts: {
    h3T2va: "全片文字",
    h3Ref2va: "全片 @图1",
    seedance: " 分镜 ",
    firstFrame: "首帧",
    i2v: "运动",
    segments: {
      h3Ref2va: [
        { index: 1, startSec: 0, endSec: 12, seconds: 12, text: "第一段 @图1" },
        { index: 2, startSec: 12, endSec: 24, seconds: 12, text: "第二段 @图1" },
      ],
    },
  },
  ...fields,
});

// The first row takes the first segment with its 12 seconds. The second has no segments and gets
// the whole text with 24 s cut to 15. In the third, the missing frame turns `ref` into the
// words-only prompt. The last shows that `i2v` uses the frame whatever `h3Mode` says.
test.each([
  ["h3", "ref", {}, ["第一段 @图1", 12, true]],
  ["h3", "t2v", {}, ["全片文字", 15, false]],
  ["h3", "ref", { firstFrameUrl: "" }, ["全片文字", 15, false]],
  ["seedance", "ref", {}, ["分镜", 15, false]],
  ["i2v", "t2v", {}, ["运动", 15, true]],
] as const)("one take of %s (%s) has what fits into it", (format, h3Mode, fields, expected) => {
  const { text, seconds, useRefFrame } = activeReversePromptForMakeSame(result(fields), { format, h3Mode });
  expect([text, seconds, useRefFrame]).toEqual(expected);
});

// Both films get the 12-second segment. 24.4 rounds to 24, more than 12, so title and toast
// mention the part; 12.3 rounds to 12 and neither does.
test.each([
  [24.4, "海 · 同款复刻（前 12 秒）", "原片 24 秒，这个节点只做前 12 秒"],
  [12.3, "海 · 同款复刻", "可直接调整或生成"],
])("a card that makes a film of %d s anew says how much of it", (durationSec, title, told) => {
  const { canvas, toasts } = testCanvas(...modules);
  const source = canvas.addNode("video", { title: "海" })!;
  const meta = { ...result().meta, durationSec };
  makeSameFromReversePrompt(canvas, source, result({ meta }), { format: "h3", h3Mode: "ref" });
  // The frame is added before the film, so the film is the last node.
  expect(canvas.state.nodes.at(-1)).toMatchObject({ title, videoSeconds: 12 });
  // Tied to the end of the toast, so the second row also proves that no remark about a part
  // follows.
  expect(toasts.at(-1)).toMatch(new RegExp(`${told}$`));
});

test("the report tells each shot and leaves out what nobody saw", () => {
  const report = buildReversePromptMarkdownReport("海", result());
  expect(report).toContain("> **参数**：24.4s · 1080×1920 (9:16) · 无音轨 · 模型：m");
  // The first shot has no transition label, which the report tells as `硬切`.
  expect(report).toContain("### #1 (0–3s) · 硬切 · 近景 · 推近\n- **运镜细节**：推近\n- **动作**：转身");
  expect(report).toContain("- **前景轨迹**：左；右");
  // An empty row is kept with a dash here, whereas the optional `切镜与转场` has to be gone altogether,
  // as the last check demands.
  expect(report).toContain("- **节奏与剪辑**：—");
  expect(report).not.toMatch(/切镜与转场|undefined/);
});

test("sheets of an upright film cover neither each other nor the report", () => {
  const { canvas } = testCanvas();
  const film = canvas.addNode("video", { x: 0, y: 0, width: 195, height: 373 })!;
  // Three sheets fill one row and half of the next, so neighbours beside and below are both
  // tested.
  const contactSheets: any[] = [1, 2, 3].map((index) => ({ index, cols: 4, rows: 3, mediaUrl: `${index}` }));
  placeReversePromptOnCanvas(canvas, film, result({ contactSheets }));
  const { nodes } = canvas.state;
  // The pictures get their real size after placing. 1310 by 1728 is about 0.758, slightly off the
  // 0.75 reckoned from 4 × 1080 by 3 × 1920, so the layout has to bear a small difference.
  for (const node of nodes) if (node.type === "image") canvas.setMediaNodeDisplaySize(node, 1310, 1728);
  expect(nodes.map(({ type }) => type).join()).toBe("video,image,image,image,text");
  // Compares each pair once, the source film included.
  for (const [at, node] of nodes.entries())
    expect(nodes.slice(at + 1).filter((other) => overlaps(node, other))).toEqual([]);
});
