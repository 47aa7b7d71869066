import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { ConfirmRequest } from "../../common/records/agent";
import { createProjectStore } from "../stores/project-store";
import { createPrices } from "./generation/prices";
import { startAgent } from "./run/run.fixture";
import { answerUnasked, numberedProject, projectPreparer } from "./unattended";

const pricing = { credits_per_call: 1, chars_per_block: 300 };
const catalogue = { image: [], video: [], audio: [{ id: "seed-audio-1.0", pricing }] };

test.each([
  ["speaks within its budget", 2, { record: "", inVain: false }, 1],
  ["does not speak beyond it", 1, { record: "「生成音频」没有成功", inVain: true }, 0],
])("a run with nobody at the window %s", async (_, maxCredits, summary, spoken) => {
  const audio = vi.fn(async () => ({ ok: true, node_id: "n1", credits: 2 }));
  const story = { id: "story", type: "text", text: "早".repeat(300) };
  const agent = startAgent({
    services: {
      generation: { ...createPrices({ listModels: async () => catalogue } as any), audio } as any,
      canvas: { call: async () => ({ ok: true, error: "", data: story }) },
    },
  });
  const speak = { tool: "generate_audio", args: { prompt: "早上好", reference_node_ids: ["story"] } };
  const order = {
    message: "给这句话配音",
    unattended: true,
    maxCredits,
    confirm: async (request: ConfirmRequest) => answerUnasked(request, () => true),
  };
  expect(await agent.run([speak, { reply: "好了。" }], order)).toMatchObject(summary);
  expect(audio).toHaveBeenCalledTimes(spoken);
  if (!spoken) expect(JSON.stringify(agent.requests.at(-1))).toContain("需要约 2 积分，只剩 1");
});

test("whatever nobody could be asked for says so, and not that the user did not agree", async () => {
  const agent = startAgent();
  const clone = { tool: "audio_voice_op", args: { action: "clone", node_id: "n" } };
  const summary = await agent.run([clone, { reply: "好了。" }], {
    unattended: true,
    confirm: async (request) => answerUnasked(request, () => true),
  });
  expect(summary.record).toBe("「音色库管理与克隆」没有执行：需要你在电脑上确认");
});

test("a new project passes over the names of other accounts", async () => {
  const dir = mkdtempSync(join(tmpdir(), "kelvo-unattended-"));
  let owner = "kelvo:anna";
  const prepare = projectPreparer(createProjectStore({ userData: dir, accountOwner: () => owner }), () => {});
  expect(await numberedProject(prepare, "早报")).toBe("早报");
  owner = "kelvo:bert";
  expect(await numberedProject(prepare, "早报")).toBe("早报 2");
  expect([await prepare("早报", true), await prepare("早报 2", true)]).toEqual([false, true]);
});
