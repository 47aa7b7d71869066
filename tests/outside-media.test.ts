/*
 * Has an outside agent order pictures and films through the program, first over the local service
 * and then over the relay's address. A film needs the user's press in the window, while a picture
 * starts at once; the agent follows both as jobs that it polls until they end. The tests run in
 * order on one signed-in program: the first creates the project and switches the service on, and
 * the later ones reuse both. The paid counts of the practice gateway show that repeated,
 * interrupted or forbidden orders cost nothing more.
 */
import { mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { agentOf, connectAgent, freePort } from "../main/mcp/service.fixture";
import { signIn } from "./support/account";
import { choosePath, pressButton } from "./support/boxes";
import { openProject, say } from "./support/hands";
import { PATIENCE } from "./support/limits";
import { type Program, startProgram } from "./support/rig";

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
  // A job in any other state, such as one waiting for approval, keeps the poll going; a caller
  // that expects success checks the returned status itself.
  const ended = /succeeded|failed|interrupted|declined/;
  let job: any;
  // Stores each answer while polling, so the job returned is the very one whose status ended the
  // wait.
  const look = async () => (job = await agent.call("kelvo_get_job", { job_id, project_id })).status;
  await expect.poll(look, { interval: 200 }).toMatch(ended);
  return job;
}

const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);

/**
 * Asks for the current port and token each time, because a restart ends the earlier connection. It
 * takes the first listed project and throws when there is none.
 */
async function connect() {
  const status = await page.evaluate(() => window.kelvoDesktop!.externalMcp.status());
  const agent = await agentOf((status as any).data);
  const [{ project_id }] = (await agent.call("kelvo_list_projects")).projects;
  return { agent, project_id };
}

/**
 * Access to all projects lets the agent see the canvas without a separate grant, and the approval
 * for videos is what makes the films below wait for a press.
 */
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
  expect(reply).toMatchObject({ ok: true });
}

test("an agent outside has a picture and a film made, which the user approves, and exports them", async () => {
  await openProject(page, "湖");
  await page.evaluate(async () => {
    window.canvasDemo!.addNode("text", { text: "底稿" });
    // Saved at once, so that the agent finds the project in its list.
    await window.canvasDemo!.flushSaveFor("湖");
  });
  await switchOn();
  const { agent, project_id } = await connect();
  const wish = { project_id, request_id: "1", prompt: "清晨的湖面" };
  // Both calls are under way together with the same request id, and must end up as one job rather
  // than two purchases.
  const [first, second] = await Promise.all([1, 2].map(() => agent.call("kelvo_submit_image", wish)));
  expect(second.job_id).toBe(first.job_id);
  const picture = await settled(agent, first);
  expect(picture).toMatchObject({ status: "succeeded" });

  // Keeps the request id "1" of the picture, which does not clash because the tool is another one.
  // The finished picture serves as the film's reference.
  const film = {
    ...wish,
    prompt: "雾散开",
    seconds: 4,
    reference_node_ids: picture.node_ids,
    model: "h3-prism",
    ratio: "9:16",
    resolution: "1080P",
  };
  const draft = await agent.call("kelvo_create_video_draft", film);
  expect(draft).toMatchObject({ status: "draft" });
  const submission = { project_id, request_id: "1", node_id: draft.node_id };
  const submitted = await agent.call("kelvo_submit_video", submission);
  expect(submitted).toMatchObject({ status: "waiting_approval" });
  // Nothing is sent to the gateway for the film until this press.
  await pressButton(page, "确认生成");
  expect(await settled(agent, submitted)).toMatchObject({ status: "succeeded", node_id: draft.node_id });
  // Repeating the submission after the end reports the finished job and orders nothing.
  expect(await agent.call("kelvo_submit_video", submission)).toMatchObject({ status: "succeeded" });
  // For arrays toMatchObject also compares the length, so the repeated calls must not have left a
  // fourth node.
  expect(await nodes()).toMatchObject([
    { type: "text" },
    { type: "image", status: "ready" },
    { type: "video", status: "ready", durationSec: 4, src: expect.stringContaining(".mp4") },
  ]);
  const counted = () => page.$eval(".chat-canvas-media", (line) => line.textContent);
  await expect.poll(counted).toBe("画布素材 · 1 张图片 · 1 段视频");
  // An exact comparison: one picture and one film in spite of the doubled calls.
  expect(await program.practice.paid()).toEqual({ image: 1, video: 1 });
  expect(await program.practice.lastFilm()).toMatch(/^h3-prism .* 1080P · 9:16 · 4 秒$/i);

  const folder = join(program.userData, "out");
  mkdirSync(folder);
  // Not awaited here, because the call in the page stays open until the folder has been chosen
  // below. Afterwards it saves the current settings with only the folder replaced.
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
  // The folder was empty, so the one file in it must be the export, at the path that the agent was
  // told.
  expect(readdirSync(folder).map((name) => join(folder, name))).toEqual([exported.path]);
});

test("a film whose submission the program did not outlive is not sent again by anybody", async () => {
  const { project_id, agent } = await connect();
  const draft = await agent.call("kelvo_create_video_draft", {
    project_id,
    request_id: "killed",
    prompt: "浪",
    seconds: 4,
  });
  const submission = { project_id, request_id: "killed", node_id: draft.node_id };
  const { job_id } = await agent.call("kelvo_submit_video", submission);
  // Set before the approval, so that the order hangs at the gateway and the program ends without
  // an answer.
  await program.practice.fail({ path: "/v1/videos", delay: PATIENCE });
  await pressButton(page, "确认生成");
  // At "submitting" the order may be on its way. Ending the program before that would test a film
  // that was never sent.
  await expect
    .poll(async () => (await agent.call("kelvo_get_job", { project_id, job_id })).status)
    .toBe("submitting");
  await page.close();
  await program.restart();
  // The gateway may have taken it or not.
  const paid = await program.practice.paid();
  page = await program.page();
  await page.evaluate(() => window.replica!.openWorkspace("湖"));
  const node = () =>
    page.evaluate((id) => window.canvasDemo!.getState().nodes.find((one) => one.id === id), draft.node_id);
  await expect.poll(async () => (await node())?.status).toBe("error");
  // The service needs a moment after the restart, so the whole connection is retried with freshly
  // read data.
  const again = await vi.waitFor(async () => (await connect()).agent);
  // The same request id finds the old job, which is reported as interrupted instead of being
  // submitted once more.
  expect(await again.call("kelvo_submit_video", submission)).toMatchObject({ status: "interrupted" });
  expect(await program.practice.paid()).toEqual(paid);
});

test("an agent elsewhere works through the address that the relay gives, until the user signs out", async () => {
  for (const id of ["workspaceButton", "acctTab-agent", "externalMcpCloudStart"])
    await page.locator(`#${id}`).click();
  await page.waitForSelector("#externalMcpCloudUrl:not([hidden])");
  const url = await page.$eval("#externalMcpCloudUrl", (element) => element.textContent!);
  const { data } = (await page.evaluate(() => window.kelvoDesktop!.externalMcp.status())) as any;
  expect(data).toMatchObject({ cloudUrl: url, cloudAutomatic: true, cloudPublicVerified: true });
  // It leads by way of the relay, not straight to the service.
  expect(new URL(url).port).not.toBe(String(data.port));
  const agent = await connectAgent({ url, headers: { Authorization: `Bearer ${data.cloudToken}` } });
  const { projects } = await agent.call("kelvo_list_projects");
  // The length counts here too: the agent must see this one project and no other.
  expect(projects).toMatchObject([{ name: "湖" }]);
  const wish = { project_id: projects[0].project_id, request_id: "cloud", prompt: "雪山" };
  const job = await agent.call("kelvo_submit_image", wish);
  expect(await settled(agent, job)).toMatchObject({ status: "succeeded" });

  const draft = await agent.call("kelvo_create_video_draft", { ...wish, seconds: 4 });
  // Keeps the order open long enough for the page to be reloaded in the middle of the submission.
  await program.practice.fail({ path: "/v1/videos", delay: 60_000 });
  const { project_id } = draft;
  const submission = { project_id, request_id: "cloud", node_id: draft.node_id };
  const film = await agent.call("kelvo_submit_video", submission);
  const { job_id } = film;
  await pressButton(page, "确认生成");
  await expect
    .poll(async () => (await agent.call("kelvo_get_job", { project_id, job_id })).status)
    .toBe("submitting");
  await page.reload();
  await openProject(page, "湖");
  const shown = async () => (await nodes()).find(({ id }) => id === draft.node_id)!;
  // An error ends the wait as well, so a film that was given up fails at the next check at once
  // instead of running into the timeout.
  const isTakenUp = async () => (await shown()).resumed || (await shown()).status === "error";
  await expect.poll(isTakenUp).toBe(true);
  expect(await shown()).toMatchObject({ status: "generating", error: "" });
  await program.practice.clear();
  // The agent's job must follow the film across the reload, although the page that began the
  // submission is gone.
  expect(await settled(agent, film)).toMatchObject({ status: "succeeded" });
  expect(await shown()).toMatchObject({ status: "ready" });

  const rotated = await page.evaluate(() => window.kelvoDesktop!.externalMcp.rotateCloud());
  // The old token stops working at once, even on a connection that is already open. The address
  // stays the same and accepts the new token.
  await expect(agent.call("kelvo_list_projects")).rejects.toThrow();
  const next = { Authorization: `Bearer ${(rotated as any).data.cloudToken}` };
  const again = await connectAgent({ url, headers: next });
  expect(await again.call("kelvo_list_projects")).toMatchObject({ projects: [{ name: "湖" }] });

  await page.evaluate(() => window.kelvoDesktop!.account.logout());
  await expect(again.call("kelvo_list_projects")).rejects.toThrow();
  const status = await page.evaluate(() => window.kelvoDesktop!.externalMcp.status());
  // Signing out withdraws the address altogether and leaves a message for the user that a new one
  // is needed.
  expect(status).toMatchObject({ data: { cloudUrl: "", cloudError: expect.stringContaining("重新生成") } });
});

test("nothing is bought for a canvas that belongs to another account", async () => {
  // The project was made under the first account, and this sign-in uses another number on the same
  // program.
  await signIn(program, page, "13900000000");
  await page.evaluate(() => window.replica!.openWorkspace("湖"));
  const { image, video } = await program.practice.paid();
  const { agent, project_id } = await connect();
  const job = await agent.call("kelvo_submit_image", { project_id, request_id: "foreign", prompt: "山" });
  // The order is accepted as a job and refused while it runs, so the agent learns the reason from
  // the job and not from the first answer.
  expect(await settled(agent, job)).toMatchObject({
    status: "failed",
    error: "当前账号没有该画布的访问权限",
  });

  // The same order through the program's own chat, which must meet the same refusal as the agent
  // outside.
  await say(page, `执行 ${JSON.stringify({ tool: "generate_image", args: { prompt: "山" } })}`);
  // Takes the first record of the tool in the history; until it exists the result is undefined and
  // the poll goes on.
  const told = () =>
    page.evaluate(() =>
      window.replica!.exportChatHistory!().find((one: any) => one.tool === "generate_image"),
    );
  await expect.poll(told).toMatchObject({
    status: "failed",
    error: expect.stringContaining("当前账号没有该画布的访问权限"),
  });
  // Both counts are those from before the two attempts, so neither way led to a purchase.
  expect(await program.practice.paid()).toMatchObject({ image, video });
});
