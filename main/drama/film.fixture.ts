/*
 * Gives tests a film to work on, built from the same reference papers that the skill store serves,
 * so a change in those papers reaches the tests. The storyboard and the clip prompt are cut out of
 * code blocks when the module loads. From them guardAt replays the tool successes and
 * confirmations of a film up to a chosen stage, and tableWith makes altered storyboards without
 * touching the shared one.
 */
import { join } from "node:path";
import { createSkillStore } from "../skills/store";
import { dramaSkills } from ".";
import { createXijuGuard, type GuardOptions } from "./guard";
import { storyPrototypesIn } from "./guard/questions";
import type { Table } from "./storyboard/table";

export const SKILLS_DIR = join(import.meta.dirname, "../../skills");
export const skills = createSkillStore({ skillsDirs: [SKILLS_DIR], drama: dramaSkills });
export const paper = (id: string, path: string) => skills.readFile(id, path).data?.content ?? "";
/**
 * Takes the first block of that kind. If there is none, as when a paper could not be read and came
 * back empty, the second split throws, and the tests fail at loading rather than run on an empty
 * example.
 */
export const blockOf = (text: string, kind: string) => text.split(`\`\`\`${kind}\n`)[1].split("\n```")[0];

/** The examples that the model is shown: a storyboard of 30 seconds, and a clip of its first two shots. */
const exampleOf = (file: string, kind: string) =>
  blockOf(paper("daihuo-shipin", `references/${file}.md`), kind);
export const TABLE: Table = JSON.parse(exampleOf("stage3-script", "json"));
export const CLIP = {
  title: "Clip01",
  prompt: exampleOf("stage6-h3-fast", "text"),
  seconds: 15,
  ratio: "9:16",
  reference_node_ids: ["lead", "rival", "room", "frame1"],
};

/** The storyboard with other cells, each given as shot, column and text. */
export function tableWith(...cells: [number, number, string][]): Table {
  // The copy keeps TABLE whole for other tests. Shots count from 1 but columns from 0: [2, 3, "x"]
  // writes to rows[1][3].
  const table = structuredClone(TABLE);
  for (const [shot, column, text] of cells) table.rows[shot - 1][column] = text;
  return table;
}

/**
 * The keys serve as node ids, and the references in CLIP name four of them.
 */
export const PICTURES: Record<string, [title: string, prompt: string]> = {
  lead: ["角色_1_主角林晚", "28 岁女性，穿米白色针织开衫"],
  rival: ["角色_2_周桂芬", "56 岁女性，穿酒红色外套"],
  room: ["场景_2A", "饭厅空镜，一张木桌"],
  cloth: ["产品_1", "一条吸水巾"],
  frame1: ["Clip01_KF1_起幅", "两人在桌边对峙"],
  frame2: ["Clip02_KF1_实测", "吸水巾铺在水上"],
};

/** A genre's guard that has come as far as this stage. */
export function guardAt(stage: number, options: GuardOptions = {}, pictures = PICTURES) {
  // Options are spread last, so a test can replace the skill or the prototypes. The stages below
  // add up: 6 runs all the earlier steps too, and 5 gives the same as 4.
  const storyPrototypes = () => storyPrototypesIn(paper("daihuo-shipin", "references/story-ideas.md"));
  const guard = createXijuGuard({ skillId: "duanju-poxi", storyPrototypes, ...options });
  const did = (tool: string, args: object, node_id = "", data = {}) =>
    guard.recordToolSuccess(tool, { ...args }, { ok: true, node_id, data });
  const read = (...files: string[]) => {
    for (const file of files) did("read_skill_file", { path: `references/${file}.md` });
  };
  if (stage >= 2) read("stage1-brief", "stage2-outline", "story-ideas");
  if (stage >= 3) {
    guard.markStageConfirmed(2);
    read("stage3-script");
  }
  // The order is that of a real film: the lines are audited, the table is written, stage 3 is
  // confirmed, and then the next paper is read.
  if (stage >= 4) {
    did("audit_dialogue", TABLE, "", { passed: true });
    did("canvas_write_table", { title: "分镜剧本 · 账本", ...TABLE }, "table");
    guard.markStageConfirmed(3);
    read("stage4-5-visual");
  }
  if (stage >= 6) {
    for (const [id, [title, prompt]] of Object.entries(pictures))
      did("generate_image", { title, prompt }, id);
    guard.markStageConfirmed(4);
    read("stage6-h3-fast");
  }
  return { guard, did };
}
