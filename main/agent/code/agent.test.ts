/*
 * Plays whole tasks of the code agent in a fresh temporary folder, with scripted replies in place
 * of a model. `work` builds a new agent for each call, feeds it the replies in order and resolves
 * with the result of the run. Requests and events pile up in shared arrays that are emptied before
 * each test, so several `work` calls within one test add to the same arrays and to the same
 * folder. `told` reads the last message of the newest request, so a tool's answer is seen there
 * because the model is asked once more after the call.
 */
import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AgentEvent } from "../../../common/records/agent";
import { createWorkspaceManager } from "../../workspace/guard";
import { createCodeAgent } from ".";
import { createCommandRunner } from "./command-runner";
import type { CodeSettings } from "./task";

const runtimes = {
  ensureForCommand: async () => null,
  pathPrefixEntries: () => [],
  ffmpegDirEntries: () => [],
};
const call = (tool: string, args: object = {}) => ({ tool, args, thought: "想一想" });
/**
 * The status is `unknown` because some tests answer with an empty text or a boolean.
 */
const finish = (status: unknown = "completed") => call("done", { status, summary: "好了" });

let root: string;
let requests: any[];
let events: AgentEvent[];
beforeEach(() => {
  // The temporary folder may itself be reached through a link. The path checks compare against
  // resolved paths, so the root has to be a resolved one too.
  root = realpathSync(mkdtempSync(join(tmpdir(), "kelvo-code-")));
  mkdirSync(join(root, "assets"));
  writeFileSync(join(root, "assets/雨.png"), "");
  requests = [];
  events = [];
});

afterEach(() => void vi.unstubAllEnvs());

/** The real folder, guard and programs; only the model is played. */
function work(replies: (object | string)[], order: object = {}, settings?: Partial<CodeSettings>) {
  const agent = createCodeAgent({
    mirabo: {
      async chat(request: any) {
        requests.push(request);
        const reply = replies.shift() ?? finish();
        const content = typeof reply === "string" ? reply : JSON.stringify(reply);
        // A "✂" at the end of a reply plays an answer that hit the length limit: it sets `cutOff`
        // and is itself removed. Each reply costs 0.5 credits. When the script has run out, the
        // default `finish()` is sent, so a test need not end its own task.
        return { content: content.replace("✂", ""), credits: 0.5, cutOff: content.endsWith("✂") } as any;
      },
    },
    workspace: createWorkspaceManager({ allowList: [root] }),
    commandRunner: createCommandRunner({ runtimes }),
    settings,
    emit: (event) => void events.push(event),
    log: () => undefined,
  });
  // `order` is spread last, so a test can replace the folder or add `signal`, `onConfirm` or
  // `maxSteps`.
  return agent.run({ runId: "run", taskId: "task", brief: "列出图片", workspaceRoot: root, ...order });
}
/** What the model was told of its last call. */
const told = () => String(requests.at(-1).rawMessages.at(-1).content);

test("a script is written and run, and the user hears of every file that changed", async () => {
  writeFileSync(join(root, "old.txt"), "旧");
  const script = `import { readdirSync, rmSync, writeFileSync } from "node:fs";
    writeFileSync("images.csv", readdirSync("assets").join("\\n"));
    rmSync("old.txt");`;
  // The first call comes in a code fence and uses `path` and `code`, which are aliases of `rel`
  // and `content`.
  const result = await work([
    "```json\n" + JSON.stringify(call("ws_write", { path: "list.mjs", code: script })) + "\n```",
    call("run_command", { command: "node list.mjs" }),
    call("ws_read", { rel: "images.csv" }),
  ]);
  expect(told()).toContain('"text":"雨.png"');
  // Three tool calls and the default finish make 4 steps, and 4 × 0.5 gives 2 credits.
  expect(result).toMatchObject({ ok: true, status: "completed", steps: 4, credits: 2 });
  // The csv holds the one name "雨.png": 3 bytes for the character and 4 for the rest. A deleted
  // file is listed with 0 bytes, and `lost` marks a text that was the user's and is gone.
  expect(result.filesChanged).toEqual([
    { rel: "list.mjs", bytes: Buffer.byteLength(script), created: true },
    { rel: "images.csv", bytes: 7, created: true },
    { rel: "old.txt", bytes: 0, created: false, deleted: true, lost: true },
  ]);
  expect(result.verification).toEqual({ ran: true, ok: true, note: "执行了 1 条命令，全部成功" });
  // A tool call gives a step and a tool event. The closing step calls no tool, so `subtask:done`
  // follows it directly.
  expect(events.map(({ type }) => type)).toEqual([
    ...Array(3).fill(["subtask:step", "subtask:tool"]).flat(),
    "subtask:step",
    "subtask:done",
  ]);
  // What was written is not sent back to the model.
  expect(JSON.stringify(requests.at(-1).rawMessages)).not.toContain("readdirSync");
});

test("of the files that scripts take away, the user's own that are nowhere else are marked", async () => {
  // Lengths from 1 to 5 characters give these five files different texts, so a moved or copied
  // file can be told by what it holds.
  for (const [index, name] of ["客户名单", "一", "二", "三", "四"].entries())
    writeFileSync(join(root, `${name}.txt`), "字".repeat(index + 1));
  // This has the same four characters as 三.txt and stays in place, yet 三.txt is still expected
  // among the lost.
  writeFileSync(join(root, "又三.txt"), "字".repeat(4));
  const fs = `import { copyFileSync, mkdirSync, renameSync, rmSync } from "node:fs";`;
  // 一 is renamed and 二 is copied before its original goes, so both texts live on in 文档. 三 and 客户名单
  // are simply removed.
  const sorts = `${fs}
    mkdirSync("文档");
    renameSync("一.txt", "文档/1.txt");
    copyFileSync("二.txt", "文档/2.txt");
    renameSync("四.txt", "文档/四.txt");
    for (const name of ["二.txt", "三.txt", "客户名单.txt"]) rmSync(name);`;
  // The second script removes 四 from where the first one had moved it. It is expected under its
  // first name, 四.txt. The script also deletes itself, which is no loss, as the agent wrote it.
  const cleans = `${fs}
    for (const name of ["文档/四.txt", "tidy.mjs"]) rmSync(name);`;
  const { filesChanged = [] } = await work(
    [sorts, cleans].flatMap((content) => [
      call("ws_write", { rel: "tidy.mjs", content }),
      call("run_command", { command: "node tidy.mjs" }),
    ]),
  );
  const lost = (filesChanged as any[]).filter((file) => file.lost).map(({ rel }) => rel);
  expect(lost.sort()).toEqual(["三.txt", "四.txt", "客户名单.txt"].sort());
});

test("a reply that broke off is asked for in pieces", async () => {
  const reply = JSON.stringify(call("ws_write", { rel: "a.html", content: "<p>好</p>".repeat(9) }));
  // The content begins after 53 characters of JSON, so a cut at 80 leaves 27 of its 72 characters:
  // enough to look like a file, but not to be written as one.
  await work([`${reply.slice(0, 80)}✂`]);
  expect(told()).toContain("分几段写");
  expect(existsSync(join(root, "a.html"))).toBe(false);
});

test("what the model only considers is not done", async () => {
  const write = JSON.stringify(call("ws_write", { path: "a.txt", code: "x" }));
  // The call inside the think block is complete and valid, so only its place tells that it is not
  // meant. One step shows that just the finish was taken.
  const result = await work([`<think>先写 ${write}？不用。</think>${JSON.stringify(finish())}`]);
  expect(result).toMatchObject({ steps: 1, filesChanged: [] });
});

const note = { rel: "a.txt", content: "好" };
test.each([
  ["with another behind it", { tools: [call("ws_write", note), finish()] }, "其余 1 个没有执行"],
  ["with its arguments as a text", { name: "ws_write", arguments: JSON.stringify(note) }, "[tool:ws_write]"],
  ["with its arguments beside its name", { tool: "ws_write", ...note }, "[tool:ws_write]"],
])("a call is made that comes %s", async (_, reply, answer) => {
  // In the first case the `done` behind the write is skipped too, and the run ends through the
  // default finish of the next request.
  await work([reply]);
  expect(readFileSync(join(root, "a.txt"), "utf8")).toBe("好");
  expect(told()).toContain(answer);
});

test("what stands in quotes is one word of a command; a line that leaves a quote open is not run", async () => {
  mkdirSync(join(root, "我 的"));
  writeFileSync(join(root, "我 的", "say.mjs"), "console.log(process.argv.slice(2).join('|'))");
  // The first line must arrive as three arguments. The apostrophe in the second opens a quote that
  // never closes, and the third has backslashed quotes within quotes; both are answered with the
  // advice to use `argv`.
  const lines = [
    `node "我 的/say.mjs" a 'b c' --name="d e"`,
    `node '我 的/say.mjs' it's`,
    'node -p "\\"a\\""',
  ];
  const outcome = await work(lines.map((command) => call("run_command", { command })));
  // The first request comes before any call, so without it the answers stand in the order of the
  // commands.
  const answers = requests.slice(1).map(({ rawMessages }) => String(rawMessages.at(-1).content));
  expect(answers[0]).toContain('"stdout":"a|b c|--name=d e');
  expect(answers.slice(1)).toEqual(Array(2).fill(expect.stringContaining("逐个放进 argv")));
  expect(outcome.commands).toHaveLength(1);
});

test("a page with code blocks is written as the model wrote it", async () => {
  const page = "# 用法\n```bash\nnpm start\n```\n完。";
  const order = JSON.stringify(call("ws_write", { rel: "README.md", content: page }));
  // The page has fences of its own, so in the second round the end of the outer fence must not be
  // taken from an inner one.
  for (const reply of [order, "```json\n" + order + "\n```"]) {
    await work([reply]);
    expect(readFileSync(join(root, "README.md"), "utf8")).toBe(page);
  }
});

test("what the model did not get of a file does not count as read", async () => {
  // A row is 5 characters, 15,000 in all, and grows to 8 once its quotes and line break are
  // escaped in JSON. The limit below is measured on the escaped message.
  const text = '"雨",\n'.repeat(3000);
  writeFileSync(join(root, "long.csv"), text);
  await work([call("ws_read", { rel: "long.csv" })]);
  const piece = JSON.parse(told().replace("[tool:ws_read] ", ""));
  // `nextOffset` has to equal the length of the piece that arrived; a larger one would skip text
  // that the model never saw.
  expect(piece).toMatchObject({ truncated: true, totalChars: text.length, nextOffset: piece.text.length });
  // The chat takes no more.
  expect(told().length).toBeLessThan(12_000);
});

test("nothing outside the folder, no forbidden command, and no other without the user's yes", async () => {
  const asked: any[] = [];
  const refused = async (tool: string, args: object, answer?: boolean) => {
    // `push` returns the new length, which is above zero, so the question is recorded and the
    // answer alone decides.
    const onConfirm = async (question: object) => asked.push(question) > 0 && answer === true;
    const result = await work([call(tool, args)], answer === undefined ? {} : { onConfirm });
    expect(result.commands).toEqual([]);
    return told();
  };
  expect(await refused("ws_read", { rel: "../x" })).toContain("缺少工作区内的相对路径");
  expect(await refused("ws_write", { rel: "C:\\x", content: "" })).toContain("缺少工作区内的相对路径");
  // Even a ready "yes" does not help here, and `asked` is still empty below: a denied command is
  // not put to the user.
  expect(await refused("run_command", { command: "git push -f" }, true)).toContain("命令被拒绝执行");
  expect(await refused("run_command", { command: "npm i x" })).toContain("没有确认通道");
  expect(asked).toEqual([]);
  expect(await refused("run_command", { command: "npm i x" }, false)).toContain("用户拒绝执行命令");
  expect(asked).toEqual([
    { command: "npm", args: ["i", "x"], risk: "ask", reason: "npm i 会修改依赖与 node_modules" },
  ]);
  // The folder is no repository, so this checks that an approved command is run and recorded, not
  // that git succeeds.
  const git = [call("run_command", { command: "git stash list" })];
  expect((await work(git, { onConfirm: async () => true })).commands).toHaveLength(1);
});

test("only a success is called one", async () => {
  expect(await work([finish("failed")])).toMatchObject({ ok: false, status: "blocked", summary: "好了" });
  for (const status of ["", true, "已完成。", "completed and verified"])
    expect(await work([finish(status)])).toMatchObject({ ok: true, status: "completed" });
  // Two unusable replies are forgiven, the valid `ws_list` starts the count anew, and the third in
  // a row after it ends the run at step 6.
  expect(await work(["x", "y", call("ws_list"), "x", "y", "z"])).toMatchObject({
    status: "error",
    error: "invalid_protocol",
    steps: 6,
  });
  expect(await work(Array(9).fill(call("ws_list")), { maxSteps: 2 })).toMatchObject({
    status: "blocked",
    steps: 2,
  });
  // The parent of the allowed folder is not allowed itself. The run ends before the model is
  // asked, but a done event is still sent.
  expect(await work([], { workspaceRoot: tmpdir() })).toMatchObject({ status: "error", steps: 0 });
  expect(events.at(-1)).toMatchObject({ type: "subtask:done", result: { status: "error" } });
});

test("a task that is stopped ends at once with what it was running", async () => {
  const controller = new AbortController();
  const endless = 'require("fs").writeFileSync("started", ""); setInterval(() => {}, 1000);';
  writeFileSync(join(root, "wait.cjs"), endless);
  const { signal } = controller;
  const running = work([call("run_command", { command: "node wait.cjs" })], { signal });
  // The file shows that the program is really running; an earlier abort would not test that a
  // running one is ended.
  while (!existsSync(join(root, "started"))) await new Promise((resolve) => setTimeout(resolve, 20));
  controller.abort();
  const result = await running;
  expect(result).toMatchObject({ status: "cancelled", steps: 1 });
  // Changes are reported for a cancelled run as well. `wait.cjs` was there before it, so it is not
  // listed.
  expect(result.filesChanged).toEqual([{ rel: "started", bytes: 0, created: true }]);
});

// The last column is what the file holds afterwards. An empty `replace` is a text and deletes "
// 1", and missing content counts as an empty text, while an object or a number is refused and
// leaves the file alone.
test.each([
  ["ws_write", { content: { size: 2 } }, "size: 1"],
  ["ws_patch", { edits: [{ find: "1", replace: 2 }] }, "size: 1"],
  ["ws_patch", { edits: [{ find: " 1", replace: "" }] }, "size:"],
  ["ws_write", {}, ""],
])("what is no text does not take the place of text: %s %j", async (tool, args, left) => {
  writeFileSync(join(root, "a.txt"), "size: 1");
  await work([call(tool, { rel: "a.txt", ...args })]);
  expect(readFileSync(join(root, "a.txt"), "utf8")).toBe(left);
  expect(told().includes("必须是字符串")).toBe(left === "size: 1");
});

test("looking at a repository starts none of the programs that it names", async () => {
  const git = (...args: string[]) => String(execFileSync("git", args, { cwd: root, stdio: "pipe" })).trim();
  git("init");
  writeFileSync(join(root, "a.txt"), "one");
  writeFileSync(join(root, "b.txt"), "two");
  git("add", ".");
  git("-c", "user.name=a", "-c", "user.email=a@b.c", "commit", "-m", "first");
  // The trap leaves a file named `ran` when anything starts it. It is set up after the commit,
  // since git's own index writes during the preparation would set it off.
  const trap = join(root, ".git/hooks/post-index-change");
  mkdirSync(join(root, ".git/hooks"), { recursive: true });
  writeFileSync(trap, `#!/bin/sh\ntouch "${root}/ran"\n`, { mode: 0o755 });
  for (const name of ["core.fsmonitor", "filter.own.clean", "diff.own.textconv"]) git("config", name, trap);
  writeFileSync(join(root, ".git/info/attributes"), "*.txt filter=own diff=own");
  writeFileSync(join(root, "a.txt"), "uno");
  // Touched and unchanged: git would note that in its index.
  utimesSync(join(root, "b.txt"), 1, 1);
  await work([call("git_diff")]);
  expect(told()).toContain('"changedFiles":1');

  // `git -c name=value` ends the name at the first equals sign, so a filter with such a name
  // cannot be overridden that way. The tool is expected to say that it did not look.
  git("config", "filter.a=b.clean", trap);
  writeFileSync(join(root, ".git/info/attributes"), "*.txt filter=a=b");
  await work([call("git_diff")]);
  expect(told()).toContain("没有查看");

  // A text lies elsewhere, and a program of the repository fetches it.
  rmSync(join(root, ".git/info/attributes"));
  const lost = git("rev-parse", "HEAD:a.txt");
  // A loose object lies in a folder named after the first two digits of its hash. Without it, git
  // has to ask the promisor remote, whose `uploadpack` is the trap.
  rmSync(join(root, ".git/objects", lost.slice(0, 2), lost.slice(2)));
  const settings = { "extensions.partialClone": "origin", "remote.origin.promisor": "true" };
  const remote = { "remote.origin.url": ".", "remote.origin.uploadpack": trap };
  // Git heeds such extensions from format version 1 on.
  git("config", "core.repositoryformatversion", "1");
  git("config", "--unset", "filter.a=b.clean");
  for (const [name, value] of Object.entries({ ...settings, ...remote })) git("config", name, value);
  await work([call("git_diff")]);
  expect(told()).toContain('"changedFiles":1');

  // Older ones do not know that they are not to fetch it.
  const older = mkdtempSync(join(tmpdir(), "kelvo-git-"));
  // The real path is looked up before PATH changes; afterwards the wrapper would find and call
  // itself.
  const real = String(execFileSync("which", ["git"])).trim();
  const script = `#!/bin/sh\nunset GIT_NO_LAZY_FETCH\nexec "${real}" "$@"\n`;
  writeFileSync(join(older, "git"), script, { mode: 0o755 });
  vi.stubEnv("PATH", `${older}${delimiter}${process.env.PATH}`);
  // For a `none::` address git starts the helper `remote-none`, which the alias below points to
  // the trap.
  git("config", "remote.origin.url", "none::x");
  git("config", "alias.remote-none", `!${trap}`);
  await work([call("git_diff")]);
  expect(told()).toContain('"changedFiles":1');
  // Nothing removes `ran` in between, so this one check covers all the looks above.
  expect(existsSync(join(root, "ran"))).toBe(false);
});

test("a repository that says that its files lie in another folder tells nothing of that folder", async () => {
  const git = (...args: string[]) => execFileSync("git", args, { cwd: root, stdio: "pipe" });
  const outside = mkdtempSync(join(tmpdir(), "kelvo-outside-"));
  writeFileSync(join(outside, "secret.txt"), "");
  git("init");
  // The second folder is the parent of both, where a listing would show the name of `outside`
  // itself.
  for (const elsewhere of [outside, tmpdir()]) {
    git("config", "core.worktree", elsewhere);
    await work([call("git_diff")]);
    expect(told()).toContain("[tool:git_diff]");
    expect(told()).not.toMatch(/secret|kelvo-outside/);
  }
});
