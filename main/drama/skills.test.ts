/*
 * Checks the skill documents against the code that relies on them. It reads the real files and
 * runs their examples through the same audits and guards that judge the model's calls, so a change
 * to a rule or to a document can fail here. The fixture supplies the documents by skill and path,
 * and textsUnder gathers raw text in which PATH finds the documents named.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DRAMA_GENRE_SKILL_IDS, dramaGenreOf } from "../../common/drama-genres";
import { preflightVideoPrompt } from "../agent/generation/prompt-guard";
import { validateXijuVideoArgs } from "./clips/audit";
import { blockOf, CLIP, guardAt, paper, SKILLS_DIR, skills } from "./film.fixture";
import { createXijuGuard } from "./guard";
import { storyPrototypesIn } from "./guard/questions";
import { familyOf, RECREATION_SKILL_ID, STAGED_SKILL_IDS } from "./guard/skills";
import { auditStoryboardDialogue } from "./storyboard/audit";

/**
 * The match is lazy and stops at quotes, brackets and Chinese punctuation, so a path inside a
 * sentence comes out without the words around it.
 */
const PATH = /(?:references|stages)\/[^\s"`，。；、（）()$]+?\.md/g;

function textsUnder(folder: string, ending: RegExp) {
  const names = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) =>
    ending.test(name),
  );
  return names.map((name) => readFileSync(join(folder, name), "utf8")).join("\n");
}

test.each(STAGED_SKILL_IDS)("every document that %s or its guard names can be read", (id) => {
  const { stageFiles, stageFileSkillId, isBaokuan, dramaGenre } = familyOf(id);
  // Baokuan's first three stage files are left out; the values come in ascending order of their
  // stage numbers.
  const named = [
    ...Object.values(stageFiles).slice(isBaokuan ? 3 : 0),
    ...(textsUnder(join(SKILLS_DIR, id), /\.md$/).match(PATH) ?? []).filter((path) => !path.includes("<")),
    ...(dramaGenre ? [`references/genres/${dramaGenre.genreFile}.md`] : []),
  ];
  // Comparing with an empty list, not a count, makes a failure show the paths that cannot be read.
  expect(named.filter((path) => !paper(stageFileSkillId, path))).toEqual([]);
});

test("every document that a refusal names belongs to a skill", () => {
  // The lookbehind leaves out tests and fixtures, whose paths need not exist. At least one path
  // must be found, or match gives null.
  const named = textsUnder(import.meta.dirname, /(?<!test|fixture)\.ts$/).match(PATH)!;
  // A refusal's text does not say which skill it is for, so it is enough that one staged skill has
  // the document.
  expect(named.filter((path) => !STAGED_SKILL_IDS.some((id) => paper(id, path)))).toEqual([]);
});

test("the library has five archetypes for each of its 22 topics, and the chapters of every genre", () => {
  const library = paper("duanju-daihuo", "references/story-ideas.md");
  // The piece before the first numbered heading is no chapter and is dropped. Each chapter then
  // begins with its name, which the first line gives below.
  const chapters = library.split(/^## \d+\. /m).slice(1);
  expect(chapters.map((chapter) => storyPrototypesIn(chapter).size >= 5)).toEqual(Array(22).fill(true));
  // Lengths here are counted in characters of the string, not in bytes.
  expect(library.length).toBeLessThan(28_000);
  const names = chapters.map((chapter) => chapter.split("\n")[0]);
  const wanted = DRAMA_GENRE_SKILL_IDS.flatMap((id) => dramaGenreOf(id)!.storyIdeaSections);
  expect(names).toEqual(expect.arrayContaining(wanted));
  // Each topic must stand in the brief's table under exactly the same name, and its section must
  // be readable alone by that name.
  for (const name of names) {
    expect(paper("daihuo-shipin", "references/stage1-brief.md")).toContain(`| ${name} |`);
    expect(
      skills.readFile("daihuo-shipin", "references/story-ideas.md", { section: name }).data?.content.length,
    ).toBeLessThan(3000);
  }
});

test("the long drama's examples pass", () => {
  // Takes what follows the stage 3 heading, so that the JSON block found is the storyboard example
  // and not one from an earlier stage. Rewording that heading breaks this test.
  const [, storyboardRules] = paper("duanju-daihuo", "references/stage2-3-topic-and-script.md").split(
    "# 三、Stage 3",
  );
  const prompt = blockOf(paper("duanju-daihuo", "references/stage6-h3-video.md"), "text");
  expect(
    auditStoryboardDialogue(JSON.parse(blockOf(storyboardRules, "json")), { includeStructure: true }).issues,
  ).toEqual([]);
  expect(guardAt(6).guard.auditVideoPrompt({ ...CLIP, prompt }).issues).toEqual([]);
});

test.each([
  "xiju-daihuo",
  "riju-guanggao",
  "shitidian-yinliu",
  "jinbu-xiaoqu",
  "baokuan-zhuanfen",
  RECREATION_SKILL_ID,
])("the example clip of %s passes", (id) => {
  // The recreation skill has no stage file for its clip: its example stands in the skill's own
  // text, and its call is judged by a guard instead of the clip audit.
  const isRefRec = id === RECREATION_SKILL_ID;
  const prompt = blockOf(isRefRec ? skills.resolve(id) : paper(id, familyOf(id).stageFiles[5]), "text");
  // Each mark counts once, however often the prompt repeats it.
  const reference_node_ids = [...new Set(prompt.match(/@图\d/g))];
  const args = { title: "Clip01", prompt, seconds: 15, reference_node_ids };
  expect(
    isRefRec
      ? createXijuGuard({ isRefRec }).validateToolCall("generate_video", args)
      : validateXijuVideoArgs(args, familyOf(id)),
  ).toBe("");
  // The marks serve as id and title alike, so every picture the prompt mentions has a matching
  // reference.
  const refs = reference_node_ids.map((title) => ({ id: title, title, type: "image" }));
  expect(preflightVideoPrompt({ ...args, refs, dialogueLines: null }).errors).toEqual([]);
});
