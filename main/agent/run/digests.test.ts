/*
 * Checks the short texts and prices that a run tells its model, using small stubs in place of
 * canvas, folder, projects and price list. Most cases sit at a limit or at a missing value, where
 * a wrong text would mislead: a silent canvas, an empty folder, a film shown in part, a price that
 * nobody knows.
 */
import { expect, test } from "vitest";
import type { RunCanvas } from "../../base/tools/record";
import type { AgentContext, AgentTool } from "../types";
import {
  allProjectsLine,
  canvasSummary,
  estimateCredits,
  formatVideoMeta,
  sheetNote,
  workspaceDigest,
} from "./digests";
import { paidTool } from "./run.fixture";
import type { AgentServices } from "./state";

const titled = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ type: "image", title: `图${index + 1}` }));

test("the canvas in one line; a canvas that does not answer is not called empty", async () => {
  // The answer is spread last, so that a case can turn the call into a failure with its own `ok:
  // false`.
  const canvas = (answer: object): RunCanvas => ({ call: async () => ({ ok: true, error: "", ...answer }) });
  const cases: [answer: object, summary: string | RegExp][] = [
    [{ data: { count: 0, nodes: [] } }, "画布当前为空"],
    [{ data: { nodes: titled(2) } }, "画布上有 2 个节点：image「图1」、image「图2」"],
    [{ data: { count: 20, nodes: titled(8) } }, /^画布上有 20 个节点：.*图8」 …$/],
    [{ ok: false, error: "画布窗口不可用" }, ""],
  ];
  for (const [answer, summary] of cases) expect(await canvasSummary(canvas(answer))).toMatch(summary);
  // Checked again for equality, because toMatch with an empty string accepts any text.
  expect(await canvasSummary(canvas(cases[3][0]))).toBe("");
});

test("a folder's top level and the projects are listed up to a length", async () => {
  // One folder and 59 files make 60 entries, well above the 40 lines that are shown.
  const entries = [
    { type: "dir", rel: "素材", size: 0 },
    ...Array.from({ length: 59 }, (_, index) => ({ type: "file", rel: `${index}.txt`, size: 12 })),
  ];
  const services = (found: object[]) =>
    ({ workspace: { list: () => ({ ok: true, data: { entries: found } }) } }) as unknown as AgentServices;
  const lines = workspaceDigest(services(entries), "/ours").split("\n");
  expect([lines[0], lines[1], lines.length]).toEqual(["    [目录] 素材/", "    0.txt  12B", 40]);
  expect(workspaceDigest(services([]), "/ours")).toBe("（空目录）");
  // An empty root means that no folder is bound: the result is empty, unlike that for a folder
  // without entries.
  expect(workspaceDigest(services([]), "")).toBe("");

  // One more than the 12 that are named, so the line must end with the full count. Each project
  // has one node fewer than its number, hence 项目12 with 11.
  const projects = Array.from({ length: 13 }, (_, index) => ({ name: `项目${index + 1}`, nodes: index }));
  const line = await allProjectsLine({
    listProjects: async () => ({ projects }),
  } as unknown as AgentServices);
  expect(line).toMatch(/^软件内全部画布项目（共 13 个，.*：项目1\(0节点\)、.*项目12\(11节点\) 等 13 个$/);
});

test("what is known of a film", () => {
  const dataUrl = "data:image/jpeg;base64,AA==";
  expect(formatVideoMeta({ dataUrl, durationSec: 12.5, width: 1080, height: 1920, hasAudio: true })).toBe(
    "时长 12.5s / 1080x1920 / 含音轨",
  );
  // Unknown sound counts as silent, and an unknown size is left out.
  expect(formatVideoMeta({ dataUrl, durationSec: 8 })).toBe("时长 8s / 静音无音轨");
  expect(sheetNote({ dataUrl, durationSec: 120, shownSec: 45 })).toContain("只到第 45 秒");
  // Equal lengths mean that the whole film is shown, so no hint about later moments follows.
  expect(sheetNote({ dataUrl, durationSec: 44.9, shownSec: 44.9 })).toBe("按时间排列的画面");
});

test("a call is priced with the model that it will use, and never called free when the price is unknown", async () => {
  // The two stubs read the model from differently named arguments, `model` for pictures and
  // `modelId` for films, as the price lookup passes them.
  const generation = {
    creditsForImage: async ({ model }: any) => (model === "dear" ? 9 : 1),
    creditsForVideo: async ({ modelId }: any) => (modelId === "dear" ? 90 : null),
  };
  // Takes away the tool's own estimate unless a case brings one, which leads to the listed price.
  const cost = (more: Partial<AgentTool>) =>
    paidTool(async () => ({ ok: true }), { estimateCredits: undefined, ...more });
  const fails = async () => {
    throw new Error("no price");
  };
  // An own price of 0 stands and an own null stays unknown, but an estimate that throws falls back
  // to the list: 9 with the model "dear". A canvas tool gets null although its estimate says 3.
  const cases: [tool: AgentTool, context: object, credits: number | null][] = [
    [cost({ sideEffect: "canvas", estimateCredits: async () => 3 }), { generation }, null],
    [cost({ estimateCredits: async () => 0 }), { generation }, 0],
    [cost({ estimateCredits: async () => null }), { generation }, null],
    [cost({ estimateCredits: fails }), { generation, imageModelId: "dear" }, 9],
    [cost({}), { generation }, 1],
    [cost({}), {}, null],
    [cost({ name: "generate_video" }), { generation, videoModelId: "dear" }, 90],
    [cost({ name: "generate_video" }), { generation }, null],
    [cost({}), { generation: { creditsForImage: fails } }, null],
  ];
  for (const [tool, context, credits] of cases) {
    // Each call asks for "cheap"; a picture model set in the context wins over it, so the price is
    // 9 with "dear" and 1 without.
    expect(await estimateCredits(tool, { model: "cheap" }, context as AgentContext)).toBe(credits);
  }
});
