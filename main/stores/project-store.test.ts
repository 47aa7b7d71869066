/*
 * Drives the project store against real files in a fresh temporary folder for each test, then
 * checks both the replies and what lies on the disk. Tests damage, delete or block files between
 * calls, and the store notices because it reads the index anew in every operation. Only its
 * knowledge of damaged files and of up-to-date pages lives in memory, so the order of loads and
 * saves within a test matters. The signed-in account is a variable that the store asks for through
 * a callback, which lets one store serve several accounts in turn.
 */
import { spawn } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { expect, test } from "vitest";
import { packSave, unpackLoad } from "../../common/records/projects";
import { previousName } from "../base/json-files";
import { answerProjects } from "./channels";
import { fileFor } from "./project-names";
import { createProjectStore, MAX_DOC_BYTES } from "./project-store";

/**
 * Both keys have the form that normalizeOwnerKey accepts. A key without the prefix, such as "ann"
 * in the agent test, becomes null there and owns nothing.
 */
const ANN = "kelvo:ann";
const BEN = "kelvo:ben";

/**
 * The projects folder does not exist until the store's first operation creates it, so files() and
 * loseIndex() need at least one call to the store before them.
 */
function setUp() {
  const userData = mkdtempSync(join(tmpdir(), "kelvo-"));
  let account: string | null = null;
  const store = createProjectStore({ userData, accountOwner: () => account });
  const path = (name: string) => join(userData, "projects", fileFor(name));
  return {
    store,
    userData,
    path,
    // A save reads the account at the moment it is called, before it waits for its turn, so
    // signing in affects only the saves that are called afterwards.
    signIn: (owner: string | null) => void (account = owner),
    stored: (name: string) => JSON.parse(readFileSync(path(name), "utf8")),
    loseIndex: () => rmSync(join(userData, "projects/index.json")),
    files: () => readdirSync(join(userData, "projects")).sort(),
  };
}
/**
 * Each argument becomes the id of one node, so doc(1, 2) counts as two nodes and no edges in the
 * list.
 */
const doc = (...ids: unknown[]) => ({ nodes: ids.map((id) => ({ id })), edges: [] });
/**
 * A save that was diverted into a copy also counts as "ok"; tests that care look for copiedTo.
 */
const codeOf = (reply: any) => (reply.ok ? "ok" : reply.error.code);

test("a saved project opens as it was, by name or as the last one, and the list knows it", async () => {
  const { store, stored } = setUp();
  // With no index there is no last project either, so a load without a name has nothing to look
  // for.
  expect(await store.load()).toMatchObject({ ok: false, empty: true, error: { code: "NO_PROJECT" } });
  const canvas = {
    nodes: [{ id: 1, text: "猫" }],
    edges: "none",
    chatHistory: [{ role: "user" }],
    zoom: 0.5,
  };
  // The name is trimmed before use, which is why the project is found as "短片" below.
  const first: any = await store.save({ projectName: " 短片 ", doc: canvas, folderId: "fld_1" });
  // A background save leaves lastProject alone; otherwise the load without a name below would open
  // this project.
  await store.save({ projectName: "旁白", doc: {}, background: true });

  const opened: any = await store.load({});
  expect(opened).toMatchObject({ ok: true, file: first.file, projectId: first.projectId, folderId: "fld_1" });
  // Fields the store knows nothing of come back untouched, while edges that are no list become an
  // empty one.
  expect(opened.doc.doc).toEqual({ ...canvas, edges: [] });
  // The document comes last because its packed bytes are appended behind the serialized head.
  // There is no ownerKey: nobody is signed in, and JSON leaves out undefined values.
  expect(Object.keys(stored("短片"))).toEqual([
    "schemaVersion",
    "projectName",
    "projectId",
    "folderId",
    "savedAt",
    "reason",
    "doc",
  ]);
  // This request names no folder, so the save takes the folder from the existing entry; an empty
  // string would have cleared it.
  const again: any = await store.save({ projectName: "短片", doc: doc(1, 2), reason: "edit" });
  expect(again).toMatchObject({ projectId: first.projectId, folderId: "fld_1" });
  const list = await store.list();
  expect(list.lastProject).toBe("短片");
  expect(list.projects[0]).toMatchObject({
    name: "短片",
    nodes: 2,
    edges: 0,
    bytes: again.bytes,
    reason: "edit",
  });
});

test("what the page packs and unpacks is the same document", async () => {
  const { store } = setUp();
  await store.save(packSave({ projectName: "a", doc: { nodes: [{ id: "节点" }], snap: true } as object }));
  const reply = unpackLoad(await store.loadPacked({ projectName: "a" }));
  expect(reply).toMatchObject({
    ok: true,
    doc: { projectName: "a", doc: { nodes: [{ id: "节点" }], edges: [] } },
  });
  // A missing document is refused before anything is staged, so the project saved above stays as
  // it is.
  expect(codeOf(await store.save(packSave({ projectName: "a" } as any)))).toBe("BAD_DOC");
});

test("file names are safe, and every name has a file of its own", async () => {
  const long = "长".repeat(60);
  // The eight hex digits are the start of a SHA-1 over the full, unaltered name, so names that
  // look alike after the replacement still differ.
  expect(fileFor("a/b:c")).toMatch(/^a_b_c-[0-9a-f]{8}\.json$/);
  for (const sign of ["\n", "\0"]) expect(fileFor(`a${sign}b`)).toMatch(/^a b-/);
  // The readable part ends after 40 characters. The two long names below share all of them, and
  // the hash alone tells them apart.
  expect(fileFor(long)).toMatch(/^长{40}-/);
  expect(fileFor(`${long}2`)).not.toBe(fileFor(long));

  const { store } = setUp();
  // Names that would hit an object's prototype, climb out of the folder, equal the default for
  // unnamed projects, or carry a control character.
  const names = ["__proto__", "constructor", "../x", "未分组", "a\u0001"];
  // The saves are asked for at once but run one after the other, each reading the index that the
  // one before has written, so no entry is lost.
  await Promise.all(names.map((projectName) => store.save({ projectName, doc: doc(projectName) })));
  expect((await store.list()).projects.map(({ name }) => name).sort()).toEqual(names.sort());
  for (const projectName of names) {
    expect(await store.load({ projectName })).toMatchObject({ doc: { doc: doc(projectName) } });
  }
});

test("a damaged file opens in its previous version, which the next save does not lose", async () => {
  const { store, path } = setUp();
  // Leaves doc(2) as the newest version and doc(1) as the previous one.
  for (const n of [1, 2]) await store.save({ projectName: "a", doc: doc(n) });
  const whole = readFileSync(path("a"));
  // A file cut short, one of full length holding only zeros, and one that is valid JSON but lacks
  // the project's record. Each must count as damaged.
  for (const torn of [whole.subarray(0, 90), Buffer.alloc(whole.length), Buffer.from('{"doc":{}}')]) {
    writeFileSync(path("a"), torn);
    expect(await store.load({ projectName: "a" })).toMatchObject({ recovered: true, doc: { doc: doc(1) } });
  }
  // The loads above marked the file as damaged, so this save sets it aside under another name
  // instead of moving it over the previous version. Otherwise doc(1), the last good copy, would be
  // overwritten by the broken file.
  await store.save({ projectName: "a", doc: doc(3) });
  expect(readFileSync(path("a").replace(".json", ".damaged.json"), "utf8")).toBe('{"doc":{}}');
  writeFileSync(path("a"), "");
  expect(await store.load({ projectName: "a" })).toMatchObject({ recovered: true, doc: { doc: doc(1) } });
  // With both versions unreadable, the reply says damaged, which sets it apart from a project that
  // never existed.
  writeFileSync(previousName(path("a")), "");
  expect(await store.load({ projectName: "a" })).toMatchObject({ ok: false, empty: true, damaged: true });
});

test("a program killed while it saves has every version that was reported as saved", async () => {
  const { userData, store } = setUp();
  const script = join(userData, "saver.mjs");
  // The child process runs plain Node, so the store is bundled into one script first; resolveDir
  // lets its relative import find the store. It prints a number only after the reply for that
  // version was ok.
  await build({
    stdin: {
      contents: `import { createProjectStore } from "./project-store";
        const store = createProjectStore({ userData: process.argv[2] });
        const text = "x".repeat(300_000);
        for (let n = Number(process.argv[3]); ; n += 1) {
          const reply = await store.save({ projectName: "a", doc: { nodes: [], n, text } });
          if (reply.ok) process.stdout.write(n + "\\n");
        }`,
      resolveDir: import.meta.dirname,
      loader: "ts",
    },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: script,
  });
  let reported = 0;
  for (let round = 0; round < 8; round += 1) {
    const child = spawn(process.execPath, [script, userData, String(reported + 1)]);
    let printed = "";
    child.stdout.on("data", (chunk) => {
      // The clock starts at the first reported save, so every child has saved at least once. The
      // delay grows from 3 ms in the first round to 28.9 ms in the last, which lets the kill
      // strike at different points of a save.
      if (printed === "") setTimeout(() => child.kill("SIGKILL"), 3 + round * 3.7);
      printed += chunk;
    });
    await new Promise((resolve) => child.once("close", resolve));
    reported = Number(printed.trim().split("\n").at(-1));
    const opened: any = await store.load({ projectName: "a" });
    // The newest file itself must be whole; falling back to the previous version would already
    // mean that a reported save was lost.
    expect(opened.recovered).toBeUndefined();
    // The version may be higher than the last one printed, because the kill can fall between the
    // file's move into place and the report. The next child goes on from the version found.
    expect(opened.doc.doc.n).toBeGreaterThanOrEqual(reported);
    reported = opened.doc.doc.n;
  }
});

// Needs the device that answers every write with "no space left", so the test runs only on systems
// that have it.
test.skipIf(!existsSync("/dev/full"))(
  "a full disk is reported and costs nothing that was saved",
  async () => {
    const { store, path, files } = setUp();
    await store.save({ projectName: "a", doc: doc(1) });
    const before = files();
    // The save writes its data under this temporary name first; the link sends those bytes to the
    // full device.
    symlinkSync("/dev/full", `${path("a")}.tmp`);
    const reply: any = await store.save({ projectName: "a", doc: doc(2) });
    expect(reply.error).toMatchObject({
      code: "WRITE_FAILED",
      message: expect.stringContaining("保存失败：ENOSPC"),
    });
    // The listing was taken before the link was made, so equality also means that the temporary
    // file and the staged index were cleared away.
    expect(files()).toEqual(before);
    expect(await store.load({})).toMatchObject({ doc: { doc: doc(1) } });
  },
);

test("the size limit is exact", async () => {
  const { store } = setUp();
  const empty: any = await store.save({ projectName: "a", doc: { nodes: [], edges: [], text: "" } });
  // The limit counts the whole file, head included. The first save measures everything around the
  // text, and each "x" adds one byte, so this text brings the file to the limit exactly.
  const text = "x".repeat(MAX_DOC_BYTES - empty.bytes);
  expect(await store.save({ projectName: "a", doc: { nodes: [], edges: [], text } })).toMatchObject({
    ok: true,
    bytes: MAX_DOC_BYTES,
  });
  const reply: any = await store.save({ projectName: "a", doc: { nodes: [], edges: [], text: `${text}x` } });
  // One byte over the limit still rounds to 48.0 in the message.
  expect(reply.error.message).toContain("这个项目有 48.0 MB，超过 48 MB 上限");
});

test("a rename keeps identity, folder and owner, and never lands on another project", async () => {
  const { store, files, signIn } = setUp();
  signIn(ANN);
  const first: any = await store.save({ projectName: "a", folderId: "fld_1", doc: doc(1) });
  await store.save({ projectName: "b", background: true, doc: doc(2) });
  const rename = (renameFrom: string, projectName: string) =>
    store.save({ renameFrom, projectName, background: true, doc: doc(1) }).then(codeOf);
  expect(await rename("a", "b")).toBe("PROJECT_EXISTS");
  // The target is protected even when the old name is unknown and there is nothing to move.
  expect(await rename("never saved", "b")).toBe("PROJECT_EXISTS");
  expect(await store.load({ projectName: "b" })).toMatchObject({ doc: { doc: doc(2) } });

  expect(await rename("a", "c")).toBe("ok");
  expect(await store.load({ projectName: "c" })).toMatchObject({
    projectId: first.projectId,
    folderId: "fld_1",
    doc: { ownerKey: ANN },
  });
  // The rename ran in the background, yet lastProject follows it, because it pointed at the old
  // name and would otherwise name a project that is gone.
  expect(await store.list()).toMatchObject({ lastProject: "c" });
  expect(files().filter((file) => file.startsWith("a-"))).toEqual([]);
  // A page that still uses the old name: no entry has it now, so the expected id matches nothing.
  // Without an editor in the request, the save is refused rather than turned into a copy.
  const late = { projectName: "a", expectedProjectId: first.projectId, doc: doc(9) };
  expect(codeOf(await store.save(late))).toBe("PROJECT_CHANGED");
});

test("a rename that could not reach the index can be repeated", async () => {
  const { store, userData, path } = setUp();
  const first: any = await store.save({ projectName: "a", doc: doc(1) });
  const blocked = join(userData, "projects/index.json.tmp");
  // A directory in the place of the index's temporary file makes the index impossible to write,
  // while project files still can be.
  mkdirSync(blocked);
  const rename = { projectName: "b", renameFrom: "a", doc: doc(1) };
  expect(codeOf(await store.save(rename))).toBe("WRITE_FAILED");
  // The new file is in place by now, but the old one is removed only after the index has been
  // written, so nothing is lost.
  expect(existsSync(path("a"))).toBe(true);
  rmSync(blocked, { recursive: true });
  // "b" has a file but no entry, and that file carries the id of "a". The store takes this for the
  // unfinished rename and lets it through instead of answering PROJECT_EXISTS.
  expect(await store.save(rename)).toMatchObject({ ok: true, projectId: first.projectId });
  expect(existsSync(path("a"))).toBe(false);
});

test("without an index every project can still be saved and stays who and whose it was", async () => {
  const { store, signIn, loseIndex, stored } = setUp();
  signIn(ANN);
  const first: any = await store.save({ projectName: "a", folderId: "fld_1", doc: doc(1) });
  await store.save({ projectName: "b", doc: doc(2) });
  loseIndex();
  expect(await store.list()).toEqual({ ok: true, lastProject: "", projects: [] });
  const scoped = { projectName: "a", doc: doc(8) };
  // For a call with an owner key, the store does not look into unlisted files. It sees only that
  // one exists, and denies access even to the real owner.
  expect(codeOf(await store.save(scoped, { ownerKey: ANN }))).toBe("PROJECT_OWNER_DENIED");
  signIn(BEN);
  // The user's own call does read the unlisted file, and finds another account's key in it.
  expect(codeOf(await store.save({ projectName: "a", doc: doc(9) }))).toBe("PROJECT_OWNER_DENIED");
  signIn(ANN);
  expect(codeOf(await store.save({ projectName: "a", createOnly: true, doc: doc() }))).toBe("PROJECT_EXISTS");
  // Both projects are known from their files, and their ids differ, so this is no unfinished
  // rename.
  expect(codeOf(await store.save({ projectName: "b", renameFrom: "a", doc: doc(1) }))).toBe("PROJECT_EXISTS");

  const opened: any = await store.load({ projectName: "a" });
  // The refused saves above ended before any write, so the index is still lost here; id, folder
  // and owner come from the project's own file.
  const saved = await store.save({ projectName: "a", expectedProjectId: opened.projectId, doc: doc(1, 2) });
  expect(saved).toMatchObject({ ok: true, projectId: first.projectId, folderId: "fld_1" });
  expect(stored("a").ownerKey).toBe(ANN);
});

test("a lost index lists every project again, each once", async () => {
  const { store, userData, signIn, files, path } = setUp();
  signIn(ANN);
  for (const name of ["a", "b", "c"]) await store.save({ projectName: name, folderId: "fld_1", doc: doc(1) });
  await store.save({ projectName: "c", doc: doc(1, 2) });
  const { projects } = await store.list();
  // A rename that was cut off.
  writeFileSync(
    path("old c"),
    readFileSync(previousName(path("c")))
      .toString()
      .replace('"c"', '"old c"'),
  );
  // The newest file of "c" is cut off at 50 bytes, so only its previous version can still be read.
  writeFileSync(path("c"), readFileSync(path("b")).toString().slice(0, 50));
  const index = join(userData, "projects/index.json");

  // Both ways to a new index are tried: the restore at a start, and an ordinary save of some other
  // project.
  for (const recover of [() => store.restore(), () => store.save({ projectName: "d", doc: doc() })]) {
    writeFileSync(index, '{ "projects": { "a"');
    await recover();
    const names = (await store.list()).projects.map(({ name }) => name);
    expect(names).toEqual(expect.arrayContaining(["a", "b"]));
    // "c" and "old c" share one id, so only one of them may be listed.
    expect(names.filter((name) => name.endsWith("c"))).toHaveLength(1);
  }
  expect(files()).toContain("index.damaged.json");
  const again = (await store.list()).projects.find(({ name }) => name === "a");
  expect(again).toEqual(projects.find(({ name }) => name === "a"));
});

test("what a page saves after another page has changed the project becomes a copy", async () => {
  const { store, stored } = setUp();
  const projectName = "短片";
  const others = {
    saves: (editor: string) => store.save({ projectName, editor, doc: doc("theirs") }),
    renames: (editor: string) =>
      store.save({ projectName: "长片", renameFrom: projectName, editor, doc: doc("theirs") }),
    deletes: () => store.forget({ projectName }),
  };
  // By the time "a" saves again, the project was saved, renamed or deleted by "b". The first case
  // is caught by the set of up-to-date pages, the other two because the expected id is no longer
  // found under the name.
  for (const [index, change] of Object.values(others).entries()) {
    const first: any = await store.save({ projectName, editor: "a", doc: doc("old") });
    await store.load({ projectName, editor: "b" });
    await change("b");
    const late = { projectName, editor: "a", expectedProjectId: first.projectId, doc: doc("old", "mine") };
    // Copies of earlier rounds stay, so the numbers rise: "短片 副本", then "短片 副本 2", then "短片 副本 3".
    const copiedTo = `短片 副本${index > 0 ? ` ${index + 1}` : ""}`;
    const copy: any = await store.save(late);
    expect(copy).toMatchObject({ ok: true, copiedTo });
    expect(copy.projectId).not.toBe(first.projectId);
    expect(stored(copiedTo).doc).toEqual(late.doc);
    // The page goes on with the copy's name and id and knows its newest version, so no copy of the
    // copy is made.
    const again = await store.save({ ...late, projectName: copiedTo, expectedProjectId: copy.projectId });
    expect(again).not.toHaveProperty("copiedTo");
    await store.forget({ projectName });
  }
  expect(stored("长片").doc).toEqual(doc("theirs"));
});

test("an outside agent reaches only what belongs to its account", async () => {
  const { store, signIn } = setUp();
  await store.save({ projectName: "nobody's", doc: doc(1) });
  signIn(ANN);
  await store.save({ projectName: "ann's", doc: doc(2) });
  // Saving a project that belongs to nobody does not bind it to the account; the rows below rely
  // on that.
  await store.save({ projectName: "nobody's", doc: doc(1) });
  const save = (projectName: string, ownerKey: string, createOnly = false) =>
    store.save({ projectName, createOnly, doc: doc(3) }, { ownerKey }).then(codeOf);
  // The rows run in order on one store. An agent of another account gets a denial even with
  // createOnly, while the owner is told that the project exists.
  for (const [name, owner, createOnly, code] of [
    ["ann's", BEN, false, "PROJECT_OWNER_DENIED"],
    ["ann's", BEN, true, "PROJECT_OWNER_DENIED"],
    ["ann's", ANN, true, "PROJECT_EXISTS"],
    ["ann's", "ann", false, "PROJECT_OWNER_DENIED"],
    ["nobody's", ANN, false, "PROJECT_OWNER_DENIED"],
    ["nobody's", ANN, true, "PROJECT_OWNER_DENIED"],
    ["ben's", BEN, true, "ok"],
    ["ann's", ANN, false, "ok"],
  ] as const) {
    expect(await save(name, owner, createOnly), `${owner} saves ${name}`).toBe(code);
  }
  const names = async (ownerKey: string) => (await store.list({ ownerKey })).projects.map(({ name }) => name);
  expect(await names(ANN)).toEqual(["ann's"]);
  // An empty key still makes the call an outside one, but names no account, so it sees nothing
  // instead of everything.
  expect(await names("")).toEqual([]);
  expect(codeOf(await store.load({ projectName: "ann's" }, { ownerKey: BEN }))).toBe("PROJECT_OWNER_DENIED");
  expect(codeOf(await store.load({ projectName: "nobody's" }, { ownerKey: ANN }))).toBe(
    "PROJECT_OWNER_DENIED",
  );
  expect(codeOf(await store.save({ projectName: "ben's", doc: doc(4) }))).toBe("PROJECT_OWNER_DENIED");
  signIn(null);
  // With nobody signed in, there is no account to compare with the owner, so the user's own save
  // goes through.
  expect(codeOf(await store.save({ projectName: "ben's", doc: doc(4) }))).toBe("ok");
});

test("a claim that breaks off can only be completed by the same account", async () => {
  const { store, path, stored } = setUp();
  const { projectId }: any = await store.save({ projectName: "a", doc: doc(1) });
  // Blocks the project's file but not the index, so the claim breaks off after the index has
  // reserved the owner.
  mkdirSync(`${path("a")}.tmp`);
  expect(codeOf(await store.claimUnowned(projectId, ANN))).toBe("WRITE_FAILED");
  rmSync(`${path("a")}.tmp`, { recursive: true });
  // While the claim is pending, the project is in neither list: it has an owner already, but that
  // owner cannot reach it yet.
  expect((await store.listUnowned()).projects).toEqual([]);
  expect((await store.list({ ownerKey: ANN })).projects).toEqual([]);
  expect(codeOf(await store.claimUnowned(projectId, BEN))).toBe("PROJECT_OWNER_DENIED");
  expect(await store.claimUnowned(projectId, ANN)).toEqual({ ok: true, projectId, name: "a" });
  expect(stored("a")).toMatchObject({ ownerKey: ANN, projectId, doc: doc(1) });
  const when = readFileSync(path("a"));
  expect(codeOf(await store.claimUnowned(projectId, ANN))).toBe("ok");
  // A claim that is already complete returns before writing, so the file stays the same to the
  // byte.
  expect(readFileSync(path("a"))).toEqual(when);
  expect(codeOf(await store.load({ projectName: "a" }, { ownerKey: ANN }))).toBe("ok");
});

test("a project from before there were ids keeps the id that the list gives it", async () => {
  const { store, userData, path } = setUp();
  await store.save({ projectName: "a", doc: doc(1) });
  const savedAt = "2024-01-02T03:04:05.678Z";
  writeFileSync(path("a"), JSON.stringify({ projectName: "a", doc: doc(1) }));
  // The entry has no id, so one is derived from the name, the file and savedAt.
  const index = { projects: { a: { file: fileFor("a"), savedAt } } };
  writeFileSync(join(userData, "projects/index.json"), JSON.stringify(index));
  const [{ projectId }] = (await store.list()).projects;
  expect(projectId).toMatch(/^legacy-[0-9a-f]{32}$/);
  expect(await store.load({ projectName: "a", projectId })).toMatchObject({ ok: true, projectId });
  // The save changes savedAt, from which the id was derived. It stays the same only because the
  // save writes it into the entry and the file.
  const saved = await store.save({ projectName: "a", expectedProjectId: projectId, doc: doc(2) });
  expect(saved).toMatchObject({ ok: true, projectId });
});

test("a removed folder lets its projects go, and a forgotten project is gone with its copies", async () => {
  const { store, path, files } = setUp();
  // "b" is saved twice so that it has a previous version, which forgetting must remove too.
  for (const projectName of ["a", "b", "b"]) await store.save({ projectName, doc: doc(1) });
  expect(await store.setFolder({ projectName: "a", folderId: " fld_1 " })).toMatchObject({
    folderId: "fld_1",
  });
  expect(codeOf(await store.setFolder({ projectName: "x", folderId: "fld_1" }))).toBe("NO_PROJECT");
  // setFolder changes the index alone; a load prefers the entry's folder to the one in the
  // project's file.
  expect(await store.load({ projectName: "a" })).toMatchObject({ folderId: "fld_1" });
  // A blank id is turned away at once, since it would otherwise match every project without a
  // folder.
  expect(await store.clearFolder(" ")).toEqual({ ok: true, cleared: 0 });
  expect(await store.clearFolder("fld_1")).toEqual({ ok: true, cleared: 1 });
  expect(existsSync(previousName(path("b")))).toBe(true);
  await store.forget({ projectName: "b" });
  expect(files()).toEqual([fileFor("a"), "index.json"].sort());
  expect((await store.list()).lastProject).toBe("a");
});

test("deletions that are asked for together share a turn, but a save between them keeps its place", async () => {
  const { store, files } = setUp();
  const save = (projectName: string) => store.save({ projectName, doc: doc(1) });
  for (const name of ["a", "b", "c", "d"]) await save(name);
  // The three deletions join one turn because nothing was asked for between them. The saves end
  // that batch, so "a" is created anew after its deletion, and the deletion of "e" gets a later
  // turn of its own. Had it joined the first batch, "e" would still be there.
  await Promise.all([
    ...["a", "b", "c"].map((projectName) => store.forget({ projectName })),
    save("a"),
    save("e"),
    store.forget({ projectName: "e" }),
  ]);
  expect((await store.list()).projects.map(({ name }) => name).sort()).toEqual(["a", "d"]);
  expect(files()).toEqual([fileFor("a"), fileFor("d"), "index.json"].sort());
});

test("a project whose deletion was cut off is not back at the next start; one with a previous version is", async () => {
  const { store, path } = setUp();
  for (const projectName of ["留下", "留下", "删掉"])
    await store.save({ projectName, doc: doc(Math.random()) });
  // "留下" was saved twice and still has its previous version; "删掉" has no file left. As the last
  // one saved, it was also lastProject, which must move on to the other.
  for (const name of ["留下", "删掉"]) rmSync(path(name));
  await store.restore();
  expect(await store.list()).toMatchObject({ lastProject: "留下", projects: [{ name: "留下" }] });
});

test("a quit knows the canvases whose edits are in the page alone", async () => {
  const { store, signIn } = setUp();
  const asked = new Map<string, (request: object, page: object) => Promise<unknown>>();
  const [page, other] = [{ gone: false }, { gone: false }];
  // Stands in for the registration of channels and keeps each handler, so that the test can call
  // it as a page would.
  const handle = ({ channel }: { channel: string }, answer: any) => void asked.set(channel, answer);
  const unsaved = answerProjects({ handle } as any, store);
  const save = (request: object, from = page) =>
    asked.get("kelvo:project:save")!({ doc: doc(1), ...request }, from);
  signIn(ANN);
  await save({ projectName: "短片" });
  await save({ projectName: "旁白" });
  expect(unsaved()).toEqual([]);

  // Both projects belong to the other account now, so the next three saves are refused and their
  // edits exist only in the page.
  signIn(BEN);
  await save({ projectName: "短片" });
  await save({ projectName: "长片", renameFrom: "旁白" });
  await save({ projectName: "旁白", createOnly: true });
  expect(unsaved()).toEqual(["短片", "旁白"]);
  await save({ projectName: "短片" }, other);
  other.gone = true;
  // The second page's refused save no longer counts once that page is gone, but the first page
  // still has the same canvas unsaved.
  expect(unsaved()).toEqual(["短片", "旁白"]);
  page.gone = true;
  expect(unsaved()).toEqual([]);
  // The refused saves were only hidden while the page was gone. What clears them is a successful
  // save for one canvas and a fresh load for the other.
  page.gone = false;
  signIn(ANN);
  await save({ projectName: "短片" });
  await asked.get("kelvo:project:load")!({ projectName: "旁白", editor: "page" }, page);
  expect(unsaved()).toEqual([]);
});
