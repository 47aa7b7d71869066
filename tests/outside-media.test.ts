import { mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { agentOf, connectAgent, freePort } from "../main/mcp/service.fixture";
import { signIn } from "./account";
import { choosePath, pressButton } from "./boxes";
import { type Program, startProgram } from "./rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await signIn(program, page);
});
afterAll(() => program?.dispose());

type Agent = Awaited<ReturnType<typeof connectAgent>>;

/** The job once it is done, whatever came of it. */
async function settled(agent: Agent, { job_id, project_id }: any) {
  const ended = /succeeded|failed|interrupted|declined/;
  let job: any;
  const look = async () => (job = await agent.call("kelvo_get_job", { job_id, project_id })).status;
  await expect.poll(look, { timeout: 60_000, interval: 200 }).toMatch(ended);
  return job;
}

const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);

async function switchOn() {
  const reply = await page.evaluate(
    (port) =>
      window.kelvoDesktop!.externalMcp.save({
        enabled: true,
        port,
        allowAllProjects: true,
        grants: {},
        maxImageCredits: 5,
        requireVideoApproval: true,
        exportDirectory: "",
      }),
    await freePort(),
  );
  if (!reply.ok) throw new Error(JSON.stringify(reply));
  return reply.data;
}

test("an agent outside has a picture and a film made, which the user approves, and exports them", async () => {
  await page.evaluate(() => {
    window.replica!.registerProject("湖");
    window.replica!.openWorkspace("湖");
  });
  await page.waitForSelector("#canvasPage:not([hidden])");
  await page.evaluate(async () => {
    window.canvasDemo!.addNode("text", { text: "底稿" });
    await window.canvasDemo!.flushSaveFor("湖");
  });
  const agent = await agentOf(await switchOn());
  const [{ project_id }] = (await agent.call("kelvo_list_projects")).projects;
  const wish = { project_id, request_id: "1", prompt: "清晨的湖面" };
  const [first, second] = await Promise.all([1, 2].map(() => agent.call("kelvo_submit_image", wish)));
  expect(second.job_id).toBe(first.job_id);
  const picture = await settled(agent, first);
  expect(picture).toMatchObject({ status: "succeeded" });

  const film = { ...wish, prompt: "雾散开", seconds: 4, reference_node_ids: picture.node_ids };
  const draft = await agent.call("kelvo_create_video_draft", film);
  expect(draft).toMatchObject({ status: "draft" });
  const submission = { project_id, request_id: "1", node_id: draft.node_id };
  const submitted = await agent.call("kelvo_submit_video", submission);
  expect(submitted).toMatchObject({ status: "waiting_approval" });
  await pressButton(page, "确认生成");
  expect(await settled(agent, submitted)).toMatchObject({ status: "succeeded", node_id: draft.node_id });
  expect(await agent.call("kelvo_submit_video", submission)).toMatchObject({ status: "succeeded" });
  expect(await nodes()).toMatchObject([
    { type: "text" },
    { type: "image", status: "ready" },
    { type: "video", status: "ready", durationSec: 4, src: expect.stringContaining(".mp4") },
  ]);
  expect(await program.practice.paid()).toEqual({ image: 1, video: 1 });

  const folder = join(program.userData, "out");
  mkdirSync(folder);
  const picked = page.evaluate(async () => {
    const { externalMcp } = window.kelvoDesktop!;
    const reply = await externalMcp.pickExportDirectory();
    const status = await externalMcp.status();
    if (!reply.ok || !status.ok) return { reply, status };
    return externalMcp.save({ ...status.data, exportDirectory: reply.data.path });
  });
  await choosePath(page, folder, "选择");
  expect(await picked).toMatchObject({ ok: true });
  const exported = await agent.call("kelvo_export_asset", { project_id, node_id: draft.node_id });
  expect(readdirSync(folder).map((name) => join(folder, name))).toEqual([exported.path]);
});

test("an agent elsewhere works through the address that the relay gives, until the user signs out", async () => {
  await page.click("#workspaceButton");
  await page.waitForSelector("#acctTab-agent");
  await page.click("#acctTab-agent");
  await page.waitForSelector("#externalMcpCloudStart:not([disabled])");
  await page.click("#externalMcpCloudStart");
  await page.waitForSelector("#externalMcpCloudUrl:not([hidden])", { timeout: 20_000 });
  const url = await page.$eval("#externalMcpCloudUrl", (element) => element.textContent!);
  const { data } = (await page.evaluate(() => window.kelvoDesktop!.externalMcp.status())) as any;
  expect(data).toMatchObject({ cloudUrl: url, cloudAutomatic: true, cloudPublicVerified: true });
  // It leads by way of the relay, not straight to the service.
  expect(new URL(url).port).not.toBe(String(data.port));
  const agent = await connectAgent({ url, headers: { Authorization: `Bearer ${data.cloudToken}` } });
  const { projects } = await agent.call("kelvo_list_projects");
  expect(projects).toMatchObject([{ name: "湖" }]);
  const wish = { project_id: projects[0].project_id, request_id: "cloud", prompt: "雪山" };
  const job = await agent.call("kelvo_submit_image", wish);
  expect(await settled(agent, job)).toMatchObject({ status: "succeeded" });

  const rotated = await page.evaluate(() => window.kelvoDesktop!.externalMcp.rotateCloud());
  await expect(agent.call("kelvo_list_projects")).rejects.toThrow();
  const next = { Authorization: `Bearer ${(rotated as any).data.cloudToken}` };
  const again = await connectAgent({ url, headers: next });
  expect(await again.call("kelvo_list_projects")).toMatchObject({ projects: [{ name: "湖" }] });

  await page.evaluate(() => window.kelvoDesktop!.account.logout());
  await expect(again.call("kelvo_list_projects")).rejects.toThrow();
  const status = await page.evaluate(() => window.kelvoDesktop!.externalMcp.status());
  expect(status).toMatchObject({ data: { cloudUrl: "", cloudError: expect.stringContaining("重新生成") } });
});
