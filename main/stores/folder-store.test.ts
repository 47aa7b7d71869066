/*
 * Exercises the folder store on real directories: binding, restarting, moving, removing, context
 * files and opening. `folderRig` supplies the store with its workspace and a `rig` whose `chosen`
 * answers the folder dialog and whose `cleared` and `opened` record calls to the outside. `reopen`
 * builds a fresh store over the same stored list, which is how a restart is played. Refusals are
 * compared by their exact text.
 */
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { folderRig } from "./folder.fixture";
import { sanitizeOutputSubdir } from "./folder-records";

/**
 * Gives a refusal's text, or "ok" for a reply without one, so that a wrong success shows up in the
 * comparison.
 */
const errorOf = (reply: any) => reply.error ?? "ok";

test("a bound folder is there again after a restart, and binding it twice changes nothing", async () => {
  const { rig, store, dir, workspace, reopen } = folderRig();
  const a = dir("a");
  const first: any = store.addFolder(a);
  expect(first.data).toMatchObject({ name: "a", reused: false, folder: { defaultOutputSubdir: "outputs" } });
  expect(first.data.folder.id).toMatch(/^fld_[0-9a-f]{8}$/);
  // The detour through `..` leads to the same directory, so the folder is reused and just its name
  // changes, without the blanks around it.
  expect(store.addFolder(`${a}/../a`, { name: " 片场 " })).toMatchObject({
    data: { reused: true, name: "片场" },
  });
  // Nothing has been chosen yet, so the dialog answers as if it had been closed.
  expect(errorOf(await store.pickFolder())).toBe("已取消");
  rig.chosen = dir("b");
  await store.pickFolder();
  expect(errorOf(store.addFolder(join(a, "none")))).toBe(`目录不存在：${join(a, "none")}`);
  // The refused path has left no root behind.
  expect(workspace.listRoots().length).toBe(2);

  const again = reopen();
  expect(again.store.listFolders()).toEqual(store.listFolders());
  expect(again.store.listFolders().map(({ name }) => name)).toEqual(["b", "片场"]);
  again.store.syncWorkspaceRegistration();
  expect(again.workspace.listRoots().length).toBe(2);
});

test("paths of the first version become folders, and a damaged list gives the one before it", () => {
  const { userData, dir, reopen } = folderRig();
  const file = join(userData, "workspaces.json");
  const [a, b] = [dir("a"), dir("b")];
  // The old form holds bare paths, here with a blank and a repeated one; both must disappear.
  writeFileSync(file, JSON.stringify({ roots: [a, "", b, a] }));
  expect(
    reopen()
      .store.listFolders()
      .map(({ name }) => name),
  ).toEqual(["a", "b"]);
  // Listing the folders was enough to rewrite the file in the new form.
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject({ schemaVersion: 2, roots: [a, b] });
  const { store } = reopen();
  // This write makes the converted list the previous one. With the file itself then damaged, the
  // name from before the change comes back, which shows where the list was read from.
  store.updateFolder(a, { name: "new" });
  writeFileSync(file, "{");
  expect(
    reopen()
      .store.listFolders()
      .map(({ name }) => name),
  ).toEqual(["a", "b"]);
});

test("moving a folder keeps its id, so that its projects stay in it", async () => {
  const { rig, store, dir, bind, workspace } = folderRig();
  const [a, b, c] = [dir("a"), dir("b"), dir("c")];
  const [first, second] = [bind(a), bind(c)];
  expect(errorOf(await store.relocateFolder(first.id))).toBe("已取消");
  // `c` already belongs to the second folder, and a directory can have one folder only.
  expect(errorOf(await store.relocateFolder(first.id, c))).toBe("该目录已挂载为「c」");
  rig.chosen = b;
  expect(await store.relocateFolder(first.id)).toMatchObject({
    data: { folder: { id: first.id, rootPath: b } },
  });
  // The old directory `a` is no longer open to the workspace, and `b` has been registered after
  // `c`.
  expect(workspace.listRoots().map(({ name }) => name)).toEqual(["c", "b"]);
  // The id computed from `a` is still held by the folder that moved to `b`, so the newcomer must
  // get another one.
  const newcomer = bind(a);
  expect(newcomer.id).not.toBe(first.id);

  // Removing takes an id alone; the path that other calls accept is refused here.
  expect(errorOf(await store.removeFolder(c))).toBe("找不到指定文件夹");
  expect(await store.removeFolder(second.id)).toMatchObject({ ok: true, data: { removedId: second.id } });
  expect(rig.cleared).toEqual([second.id]);
  expect(existsSync(c)).toBe(true);
  expect(errorOf(workspace.resolve(c))).toBe(`工作区未授权：${c}`);
});

test("a folder that was away at the start is found when it is back; until then runs go on without it", () => {
  const { dir, bind, reopen } = folderRig();
  const root = dir("usb");
  bind(root);
  // Renaming plays a drive that is unplugged while the program starts.
  renameSync(root, `${root}-away`);
  const { store } = reopen();
  store.syncWorkspaceRegistration();
  // A bound folder that is away succeeds with an empty root, whereas a directory that was never
  // bound is refused.
  expect(store.resolveRoot(root)).toEqual({ ok: true, root: "" });
  expect(store.resolveRoot(dir("foreign"))).toMatchObject({ ok: false });
  renameSync(`${root}-away`, root);
  expect(store.resolveRoot(root)).toEqual({ ok: true, root });
});

test("a place for deliveries never leads out of the folder", () => {
  // The long samples are cut at 80 units: one then ends in a blank, the other in the first half of
  // the emoji, and both lose that end. A blank text stays empty, and undefined alone takes the
  // fallback.
  for (const [given, stored] of [
    ["D:/x/../out/./final", "x/out/final"],
    ["../../etc", "etc"],
    [" ", ""],
    ['a:b\\c"d.', "a_b/c_d"],
    [`${"长".repeat(79)} 片`, "长".repeat(79)],
    [`${"长".repeat(79)}😀`, "长".repeat(79)],
    [undefined, "outputs"],
  ]) {
    expect(sanitizeOutputSubdir(given, "outputs"), String(given)).toBe(stored);
  }
  const { store, dir, bind } = folderRig();
  const { id } = bind(dir("a"));
  const subdirAfter = (patch: object) => {
    const reply: any = store.updateFolder(id, patch);
    return reply.data.folder.defaultOutputSubdir;
  };
  // A blank name changes nothing, so the place is still `outputs`; null sets it to the folder
  // itself.
  expect([subdirAfter({ name: " " }), subdirAfter({ defaultOutputSubdir: null })]).toEqual(["outputs", ""]);
});

test("the context file is read, cut for the prompt and written whole or not at all", () => {
  const { store, dir, bind } = folderRig();
  const a = dir("a", { ".kelvo/project.md": "old place" });
  const { id } = bind(a);
  const read = (): any => (store.readContext(id) as any).data;
  expect(read()).toMatchObject({ exists: true, fileName: ".kelvo/project.md", content: "old place" });
  // 3500 pairs are 7000 characters, and at three bytes each in UTF-8 they make 21,000 bytes.
  expect(store.saveContext(id, "规则".repeat(3500))).toMatchObject({ ok: true, data: { bytes: 21_000 } });
  // Both context files exist by now, and `KELVO.md` is preferred.
  expect(read()).toMatchObject({ fileName: "KELVO.md", truncated: false });
  // The prompt keeps 6000 characters, which is 3000 pairs, and the note comes on top of them.
  expect(store.readPromptContext(a)).toBe(
    `${"规则".repeat(3000)}\n…（项目上下文已截断，完整内容见 KELVO.md）`,
  );
  expect(errorOf(store.saveContext(id, "x".repeat(32_001)))).toContain("32001 字");
  // The refused text has left the earlier 7000 characters in place.
  expect(read().content.length).toBe(7000);

  // What the page cannot show whole it must not write back.
  for (const content of [
    "x".repeat(32_001),
    Buffer.from([0xc4, 0xe3]),
    Buffer.from([0, 1]),
    "x".repeat(2_000_001),
  ]) {
    // One character over the limit, bytes that are not UTF-8, a zero byte and a very large file
    // must all be marked as not shown whole.
    writeFileSync(join(a, "KELVO.md"), content);
    expect(read()).toMatchObject({ exists: true, truncated: true });
  }
  // An empty file still exists, unlike a missing one.
  store.saveContext(id, "");
  expect(read()).toMatchObject({ exists: true, content: "", truncated: false });
  expect(store.readPromptContext(a)).toBe("");

  rmSync(a, { recursive: true });
  expect(read()).toMatchObject({ exists: false, fileName: "KELVO.md", truncated: false });
  expect(errorOf(store.saveContext(id, "x"))).toBe(`本地目录不存在：${a}`);
  expect(errorOf(store.readContext("/"))).toBe("目标文件夹未挂载或未授权");
});

test("only directories of bound folders are opened", async () => {
  const { rig, store, dir, bind } = folderRig();
  const a = dir("a", { "sub/x.txt": "x" });
  const { id } = bind(a);
  // A missing `relPath` falls back to the folder itself. `${a}2` merely starts with the same
  // letters as the bound path and is no place below it.
  for (const [request, outcome] of [
    [{ folderId: id }, a],
    [{ folderId: id, relPath: "sub" }, join(a, "sub")],
    [{ folderId: id, relPath: "gone" }, a],
    [{ dirPath: join(a, "sub") }, join(a, "sub")],
    [{ folderId: id, relPath: "../.." }, "目标路径越界"],
    [{ folderId: id, relPath: "sub/x.txt" }, "目标不是目录"],
    [{ dirPath: `${a}2` }, "目标目录不在已挂载的文件夹范围内"],
    [{}, "缺少目标文件夹信息"],
  ] as const) {
    const reply: any = await store.openDir(request);
    expect(reply.data?.dir ?? reply.error).toBe(outcome);
  }
  // Just the first four requests may reach the file manager.
  expect(rig.opened.length).toBe(4);
});
