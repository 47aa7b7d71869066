/*
 * Checks how a connector becomes an entry for `mcp.json`, how programs are found on a computer,
 * and how an npx command turns into a direct start of Node.js. The surroundings are mostly passed
 * in as arguments: temporary folders as home and search path, a made-up list of installed
 * programs, a function that says which files exist. This lets the Windows cases run on other
 * systems too. The last test joins the parts, from the template to the line that the user is asked
 * to confirm.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, test } from "vitest";
import { buildConnectorMcpEntry, createBuiltinMcpServers, createConnectorCatalog } from "./catalogue";
import { CONNECTOR_CATALOG } from "./catalogue-data";
import {
  resolveLocalPlaywrightMcpCli,
  resolveLocalPlaywrightMcpCommand,
  resolveWindowsNodeCli,
} from "./commands";
import { expandGlob, installedPathCandidates } from "./installed";
import { createConnectorTools } from "./tools";

const folder = () => mkdtempSync(join(tmpdir(), "kelvo-cat-"));

test("each connector's entry is ready to be written, or says what the user has to do", () => {
  const options = { userDataPath: "/data" };
  // The capital letter is deliberate, since ids are lowered first. The template has no address, so
  // the row's port 8000 supplies it.
  expect(buildConnectorMcpEntry("Unreal", options)).toEqual({
    id: "unreal",
    name: "Unreal Engine",
    manual: "",
    entry: { type: "streamableHttp", url: "http://127.0.0.1:8000/mcp" },
  });
  expect(buildConnectorMcpEntry("playwright", options)).toMatchObject({
    entry: { command: "npx", args: expect.arrayContaining([join("/data", "playwright-mcp-profile")]) },
  });
  expect(buildConnectorMcpEntry("unity")).toMatchObject({ manual: expect.stringContaining("mcp.json") });
  expect(buildConnectorMcpEntry("foo")).toMatchObject({ error: "没有这个连接器：foo" });
  for (const { id } of CONNECTOR_CATALOG) {
    const built = buildConnectorMcpEntry(id);
    // Without built-in servers the managed entry for Blender cannot be built, so it alone may
    // report an error. The id is part of the comparison so that a failure names the connector.
    expect([id, built.error === undefined || id === "blender"]).toEqual([id, true]);
  }
});

test("a program is found by its folder's pattern, by the system's list, or on the search path", async () => {
  const home = folder();
  const editor = join(home, "Hub/Editor/6.1/Editor");
  mkdirSync(editor, { recursive: true });
  // The star could meet this folder as well, but it has no `Editor` inside and must add nothing to
  // the result.
  mkdirSync(join(home, "Hub/Editor/.cache"));
  writeFileSync(join(editor, "Unity.exe"), "");
  expect(expandGlob(join(home, "Hub/Editor/*/Editor/Unity*.exe"))).toEqual([join(editor, "Unity.exe")]);

  const blender = CONNECTOR_CATALOG[0];
  const programs = [
    { DisplayName: "Other", InstallLocation: "C:\\Other" },
    { DisplayName: "blender 4.2", InstallLocation: '"D:\\Apps\\Blender"', DisplayIcon: "D:\\b.exe,0" },
  ];
  // The second program matches despite its lower case and version number. The quotes around its
  // folder and the ",0" after its icon have to be gone from the candidates.
  expect(installedPathCandidates(programs, blender)).toEqual(
    expect.arrayContaining(["D:\\Apps\\Blender\\blender.exe", "D:\\b.exe"]),
  );

  writeFileSync(join(home, process.platform === "win32" ? "node.exe" : "node"), "");
  const env = { PATH: ["/nowhere", home].join(delimiter) };
  // A location of 300 characters leads to no program, and the probe must still return every row.
  const unreadable = [{ DisplayName: "Blender", InstallLocation: "x".repeat(300) }];
  const rows = await createConnectorCatalog({ env, installedSoftware: unreadable }).probe();
  expect(rows).toHaveLength(14);
  expect(rows.at(-1)).toMatchObject({ id: "playwright", installed: true, categoryLabel: "网页自动化" });
});

test("Blender's server is taken from whichever folder holds all of it", () => {
  const home = folder();
  const packages = join(home, ".hub-beta/runtimes/python-packages/blender-mcp-official");
  mkdirSync(packages, { recursive: true });
  const env = { HOME: home };
  // The packages are there but the interpreter is not, and half an installation does not count.
  expect(createBuiltinMcpServers({ env })).toEqual([]);
  const python = process.platform === "win32" ? "python/python.exe" : "python/bin/python3";
  const interpreter = join(home, ".hub-beta/runtimes", python);
  // `join` resolves the "..", so this creates the folder that the interpreter will lie in.
  mkdirSync(join(interpreter, ".."), { recursive: true });
  writeFileSync(interpreter, "");
  expect(createBuiltinMcpServers({ env })).toMatchObject([
    { id: "blender", command: interpreter, env: { PYTHONPATH: packages } },
  ]);
});

test("npx is started without a shell, and our own server in place of a download", () => {
  const node = "D:\\node\\node.exe";
  const script = "D:\\node\\node_modules\\npm\\bin\\npx-cli.js";
  const exists = (path: string) => path === node || path === script;
  // The search path is under `Path`, not `PATH`, and its second folder is in quotes; both have to
  // be understood.
  const windows = { platform: "win32", env: { Path: 'C:\\x;"D:\\node"' }, exists };
  expect(resolveWindowsNodeCli("NPX.cmd", ["-y", "tool"], windows)).toEqual({
    command: node,
    args: [script, "-y", "tool"],
  });
  // Without a search path only the two usual Node.js folders remain, and `exists` denies them.
  expect(() => resolveWindowsNodeCli("npx", [], { ...windows, env: {} })).toThrow("未检测到本机 Node.js");
  expect(resolveWindowsNodeCli("npx", [], { platform: "linux" })).toEqual({ command: "npx", args: [] });

  // The "-y" before the package is meant for npx and is dropped; the "--yes" after it belongs to
  // the server and stays.
  const args = ["-y", "@playwright/mcp@latest", "--yes", "--user-data-dir", "x"];
  expect(resolveLocalPlaywrightMcpCommand("npx", args, {}, () => "/cli.js")).toMatchObject({
    command: process.execPath,
    args: ["/cli.js", "--yes", "--user-data-dir", "x"],
  });
  expect(resolveLocalPlaywrightMcpCommand("npx", args, {}, () => "")).toBeUndefined();
});

test("who is asked before a server starts reads the program that is really started", () => {
  const manager: any = { servers: () => [] };
  const tools = createConnectorTools({ manager, catalogue: {} as any, userDataPath: "/data" });
  const connect = tools.find(({ name }) => name === "connect_connector")!;
  const { 启动程序: line } = connect.confirmDetails!({ id: "playwright" });
  // The space at the end shows that arguments follow the script.
  expect(line).toContain(`${process.execPath} ${resolveLocalPlaywrightMcpCli()} `);
  expect(line).not.toContain("npx");
});
