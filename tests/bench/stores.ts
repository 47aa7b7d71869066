/*
 * Times the project store and the knowledge base on generated data in a temporary folder. Saving
 * and opening a large project is set beside the same file operations done by hand, while listing
 * and searching are reported alone. Each part fills its own subfolder first, outside the timed
 * calls, so no store meets the data of another. The repeated figures are lower quartiles, and the
 * folder is removed even when a part fails.
 */
import {
  closeSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { packDocument } from "../../common/records/projects";
import { createKnowledgeBase } from "../../main/stores/knowledge-base";
import { createProjectStore } from "../../main/stores/project-store";
import { type Row, timed, usual } from "./rows";

/**
 * Every third node, from index 0 on, is a text and the others are images. The index goes into the
 * titles and addresses, so no two nodes are equal.
 */
const node = (index: number) => ({
  id: `node-${index}`,
  type: index % 3 ? "image" : "text",
  title: `镜头 ${index} · 黄昏的海边`,
  x: index * 13.5,
  y: index * 7.25,
  status: "ready",
  src: `kelvo-media://media/gen-${index}.png`,
  prompt: "一只猫坐在窗边，看着雨落在街道上，电影感，浅景深，35mm。".repeat(4),
  references: [{ label: "图1", src: `kelvo-media://media/ref-${index}.png` }],
});

/** Written beside, flushed to the disk, the old version kept, moved into place. */
function bareWrite(file: string, bytes: Uint8Array) {
  // The order matters: the bytes are flushed before the rename, so the final name never points at
  // data that is still on its way to the disk. A hard link cannot replace an existing file, hence
  // the removal of the old .prev first, and it needs its source, so the file has to exist before
  // the first call.
  const handle = openSync(`${file}.tmp`, "w");
  writeFileSync(handle, bytes);
  fsyncSync(handle);
  closeSync(handle);
  rmSync(`${file}.prev`, { force: true });
  linkSync(file, `${file}.prev`);
  renameSync(`${file}.tmp`, file);
}

async function measureProjects(folder: string): Promise<Row[]> {
  mkdirSync(folder);
  const store = createProjectStore({ userData: folder });
  const doc = packDocument({ nodes: Array.from({ length: 35_000 }, (_, index) => node(index)) });
  const file = join(folder, "bare.json");
  const list = join(folder, "bare-index.json");
  // Both files have to be there before the first bareWrite, which links the existing version.
  writeFileSync(file, doc.packed);
  writeFileSync(list, "");
  const ours: number[] = [];
  const bare: number[] = [];
  // What one round leaves to the disk must not be counted in the next.
  const settle = () => bareWrite(list, Buffer.alloc(1));
  // Of 25 values the lower quartile is index 25 >> 2 = 6, the seventh fastest. Both sides
  // alternate within a round, so a slow spell of the machine touches both.
  for (let round = 0; round < 25; round += 1) {
    settle();
    bare.push(
      // The same two files as a save writes, and the large one read back.
      await timed(() => {
        bareWrite(file, doc.packed);
        bareWrite(list, Buffer.alloc(500));
        readFileSync(file);
      }),
    );
    settle();
    ours.push(
      await timed(async () => {
        await store.save({ projectName: "长片", doc });
        await store.loadPacked({ projectName: "长片" });
      }),
    );
  }
  const size = (doc.packed.length / 1_000_000).toFixed(0);
  return [
    { name: `Save and open a project of ${size} MB`, value: usual(ours), unit: "ms", beside: usual(bare) },
  ];
}

async function measureList(folder: string): Promise<Row[]> {
  const store = createProjectStore({ userData: folder });
  for (let index = 0; index < 1000; index += 1) {
    await store.save({ projectName: `短片 ${index}`, doc: { nodes: [node(index)], edges: [] } });
  }
  const times: number[] = [];
  // Nine rounds give index 9 >> 2 = 2, the third fastest.
  for (let round = 0; round < 9; round += 1) times.push(await timed(() => store.list()));
  return [{ name: "List 1,000 projects", value: usual(times), unit: "ms" }];
}

async function measureSearch(folder: string): Promise<Row[]> {
  const base = createKnowledgeBase({ userData: folder });
  const content = "早上六点的菜市场，摊主把第一把青菜摆正，镜头从手推到脸。Shot on 35mm film. ".repeat(30);
  for (let index = 0; index < 500; index += 1) {
    base.upsert({
      title: `选题 ${index}`,
      content: `${content}${index}`,
      tags: ["选题", `第${index % 7}周`],
    });
  }
  // All 500 entries carry the tag and the first two words, but 499 stands only in the last one, so
  // the search has to tell one entry from many near equals.
  const search = () => base.search({ query: "菜市场 film 499", tags: "选题" });
  // Timed apart and kept out of the list below, since anything the base prepares on its first
  // search would fall into this call.
  const first = await timed(search);
  const times: number[] = [];
  for (let round = 0; round < 9; round += 1) times.push(await timed(search));
  return [
    { name: "Search 500 knowledge entries, the first time", value: first, unit: "ms" },
    { name: "Search 500 knowledge entries", value: usual(times), unit: "ms" },
  ];
}

export async function measureStores(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-bench-"));
  try {
    return [
      ...(await measureProjects(join(folder, "one"))),
      ...(await measureList(join(folder, "many"))),
      ...(await measureSearch(join(folder, "knowledge"))),
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
