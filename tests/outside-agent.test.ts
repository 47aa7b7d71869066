/*
 * Plays both sides of the service for outside agents: a person enables it in the settings and an
 * agent connects with the instruction shown there. The agent's writes must appear in the window
 * where the person works, repeat safely under the same request id, and also reach a project that
 * is not open. At the end the program restarts without a window, to show that reading goes on
 * while writing is refused.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { agentOf, freePort } from "../main/mcp/service.fixture";
import { openProject } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
});
afterAll(() => program?.dispose());

/**
 * An element without a value property, such as a status line, gives undefined and falls back to
 * its text. An empty field stays an empty string.
 */
const shown = (id: string) =>
  page.$eval(`#${id}`, (element) => (element as HTMLTextAreaElement).value ?? element.textContent);

test("a person switches the service on, hands the instruction to an agent, and sees what it writes", async () => {
  await openProject(page, "雨夜");
  await page.evaluate(() => void window.canvasDemo!.addNode("text", { text: "手写的" }));

  await page.locator("#workspaceButton").click();
  await page.locator("#localAgentSettingsButton").click();
  // The field is disabled at first; typing before it is enabled would be lost.
  await page.waitForSelector("#externalMcpPort:not([disabled])");
  // page.type adds to what is there, so the old port has to go first. The line break after the new
  // one presses Enter, which submits it.
  await page.$eval("#externalMcpPort", (field) => void ((field as HTMLInputElement).value = ""));
  await page.type("#externalMcpPort", `${await freePort()}\n`);
  await expect.poll(() => shown("externalMcpReport")).toMatch(/^端口已更新为/);
  await page.locator("#externalMcpLocal").click();
  await expect.poll(() => shown("externalMcpStatus")).toBe("运行中");
  const instruction = await shown("externalMcpPrompt");
  // The instruction is prose that ends in JSON. Parsing runs from the first brace to the end, so
  // any text after the JSON would make it throw.
  const workBuddyConfig = JSON.parse(instruction.slice(instruction.indexOf("{")));

  // What is written appears where the person works, not in a page that was opened later.
  const library = await program.page();
  const agent = await agentOf({ workBuddyConfig });
  await expect.poll(() => agent.call("kelvo_list_projects")).toMatchObject({ projects: [{ name: "雨夜" }] });
  const [{ project_id }] = (await agent.call("kelvo_list_projects")).projects;
  const text = { project_id, request_id: "1", title: "剧本", content: "第一幕" };
  const written = await agent.call("kelvo_add_text", text);
  // The same request id with the same content returns the first answer, marked as reused. With
  // other content it is a conflict, and neither call adds a node.
  expect(await agent.call("kelvo_add_text", text)).toEqual({ ...written, reused: true });
  expect(await agent.call("kelvo_add_text", { ...text, content: "第二幕" })).toMatchObject({
    code: "REQUEST_CONFLICT",
  });
  const rows = [
    ["1", "雨落下来"],
    ["2", "街灯亮了"],
  ];
  // The undefined content is dropped when the arguments become JSON. Request id "1" was used for
  // the text above, yet a different tool may use it again.
  const board = { ...text, content: undefined, title: "分镜", columns: ["镜头", "画面"], rows };
  expect(await agent.call("kelvo_add_storyboard", board)).toMatchObject({ columns: 2, rows: 2 });
  // The first node is the handwritten one and is skipped; the exact rest shows that the repeated
  // calls left nothing behind.
  const nodes = await page.evaluate(() => window.canvasDemo!.getState().nodes);
  expect(nodes.map(({ type, title }) => [type, title]).slice(1)).toEqual([
    ["text", "剧本"],
    ["table", "分镜"],
  ]);

  // Another canvas, that nobody has open.
  const made = await agent.call("kelvo_create_project", { name: "黎明" });
  // The id "1" counts per project, so the same text is written here as new.
  const there = { ...text, project_id: made.project_id };
  expect(await agent.call("kelvo_add_text", there)).toMatchObject({ project_id: made.project_id });
  expect(await agent.call("kelvo_get_project", { project_id: made.project_id })).toMatchObject({
    node_count: 1,
    nodes: [{ title: "剧本", text: "第一幕" }],
  });
  await expect.poll(() => page.evaluate(() => document.body.textContent)).toContain("黎明");

  // The next start brings the service back with the same token; without a window it still reads.
  await Promise.all([library.close(), page.close()]);
  await program.restart();
  // The service may not be listening yet right after the restart, so connecting is retried.
  const again = await vi.waitFor(() => agentOf({ workBuddyConfig }));
  expect(await again.call("kelvo_get_project", { project_id })).toMatchObject({ node_count: 3 });
  // A fresh request id keeps this from being answered as a repeat, so the call really has to write
  // and needs a window.
  expect(await again.call("kelvo_add_text", { ...text, request_id: "2" })).toEqual({
    code: "CANVAS_WRITE_FAILED",
    message: "画布窗口不可用",
  });
});
