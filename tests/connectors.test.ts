/*
 * Connects outside tool servers to the agent and checks when the user is asked, what reaches the
 * server and when its process ends. The first test writes a server into `mcp.json` and uses its
 * notes file as the record of which calls got through. Its steps build on each other, since a
 * trust once given holds for the later calls, and it ends by quitting the shared program. The
 * second test starts a program of its own, because it needs a different environment.
 */
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { signIn } from "./support/account";
import { decide, newCanvas, say } from "./support/hands";
import { attend } from "./support/production";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

const SERVER = resolve(import.meta.dirname, "support/outside-server.mjs");

/**
 * Puts the tool and its arguments into the message as JSON, so each step decides exactly what the
 * agent calls.
 */
const call = (tool: string, args: object) => `执行 ${JSON.stringify({ tool, args })}`;

/**
 * Not being busy is not enough: just after a message is sent the run may not have begun. The last
 * entry must also come from the assistant, which an empty history does not satisfy either.
 */
const atRest = (page: Page) =>
  page.waitForFunction(
    () =>
      !window.replica!.isChatBusy!() &&
      (window.replica!.exportChatHistory!().at(-1) as any)?.role === "assistant",
  );

test("a server that the user wrote into mcp.json works for the agent, after a yes for each call until they trust its tool, and ends with the program", async () => {
  const notes = join(program.userData, "notes.txt");
  // Runs the server with the Node that runs the tests. The path of the notes file is one of its
  // arguments, which also lets `pgrep` find the process later.
  const entry = { command: process.execPath, args: [SERVER, "", notes] };
  writeFileSync(join(program.userData, "mcp.json"), JSON.stringify({ mcpServers: { notes: entry } }));
  const page = await program.page();
  await signIn(program, page);
  await newCanvas(page);

  await say(page, "连接 notes");
  // Connecting is a question of its own, before any tool is called, and it shows which script
  // would be started.
  const started = await decide(page);
  expect(started).toContain("连接外部软件");
  expect(started).toContain(SERVER);
  await atRest(page);
  const rows: any = await page.evaluate(() => window.kelvoDesktop!.connectors.list());
  expect(rows.data.at(-1)).toMatchObject({ id: "notes", state: "connected", toolCount: 3 });

  // The yes to the first call does not cover the second, nor the no to the second the third. Each
  // is asked about again, with its own text in the question.
  for (const [text, button] of [
    ["雨", "Approve"],
    ["风", "Reject"],
    ["雪", "Approve"],
  ] as const) {
    await say(page, call("mcp_notes_write_note", { text }));
    const asked = await decide(page, button);
    expect(asked).toContain("notes · Write-Note");
    expect(asked).toContain(text);
    await atRest(page);
  }
  await say(page, call("mcp_notes_write_note", { text: "霜" }));
  await page.waitForSelector("#toolConfirmRemember");
  // Ticking the box alone decides nothing. The trust is given together with the approval that
  // follows, and the next call then goes through without `decide`.
  await page.click("#toolConfirmRemember");
  await decide(page);
  await atRest(page);
  await say(page, call("mcp_notes_write_note", { text: "雾" }));
  // The rejected 风 is missing, and 雾 is there although nobody was asked. The poll waits for that
  // last write, which no dialog announces.
  await expect.poll(() => readFileSync(notes, "utf8")).toBe("雨\n雪\n霜\n雾\n");
  await atRest(page);

  // What reaches every tool of a program is asked for each time.
  await say(page, call("connector_call", { id: "notes", tool: "Write-Note", args: { text: "雷" } }));
  // The same tool was trusted above under its own name, yet through `connector_call` it is asked
  // about again and offers no way to remember.
  expect(await decide(page, "Reject")).not.toContain("不再询问");
  await atRest(page);

  const running = () => spawnSync("pgrep", ["-f", notes], { encoding: "utf8" }).stdout.trim();
  // Seen running first, as otherwise the empty result after quitting would prove nothing.
  expect(running()).not.toBe("");
  await page.close();
  await program.quit();
  await expect.poll(running).toBe("");
  expect(existsSync(join(program.userData, "connector-states.json"))).toBe(false);
});

test("the browser-automation server that comes with the program connects without a download, and finds a browser", async () => {
  // npm takes its settings from these variables, so an attempt to fetch the package would fail
  // instead of quietly making the test pass.
  const offline = await startProgram({
    npm_config_registry: "http://127.0.0.1:9",
    npm_config_offline: "true",
  });
  // Registered right after the start, so this second program is also ended when an assertion
  // fails.
  onTestFinished(() => offline.dispose());
  const page = await offline.page();
  await signIn(offline, page);
  const look = { tool: "mcp_playwright_browser_snapshot", args: {} };
  // Three answers in the order of use: connect the server, take a snapshot with its tool, and
  // close the run with a reply.
  await offline.practice.answer(
    [{ tool: "connect_connector", args: { id: "playwright" } }, look, { reply: "看过了" }].map((said) => ({
      content: JSON.stringify(said),
    })),
  );
  expect(await attend(page, { message: "看看网页", workspace: "网页" })).toMatchObject({ refusals: [] });
  // The last request to the model carries the result of the snapshot. The blank page's address in
  // it shows that a browser was really opened.
  expect((await offline.practice.lastChat())!.text).toContain("about:blank");
});
