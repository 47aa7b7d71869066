/*
 * Decides which staged skill is in force and what follows from it. resolveXijuSkillId finds the id
 * from the request, a saved guard or the conversation; familyOf turns that id into flags, a label
 * and the documents of its stages. When a document is read, stageMarkersOf translates its path and
 * section into the markers that the guard collects as proof of reading. The id lists and patterns
 * are built once from the genre ids and the keys of LABELS, so a new label also makes its id
 * recognisable.
 */
import { DRAMA_BASE_SKILL_ID, DRAMA_GENRE_SKILL_IDS, dramaGenreOf } from "../../../common/drama-genres";
import { isBlessingVideoSkill, isGrowthVideoSkill } from "../../../common/skill-groups";
import { found, foundAll } from "../text";

/** Which skills work in stages, and the documents of their stages. */

export const LONG_DRAMA_SKILL_ID = "duanju-daihuo";
export const RECREATION_SKILL_ID = "reference-video-recreation-workflow";

const LABELS: Record<string, string> = {
  "shitidian-yinliu": "实体店引流",
  "baokuan-zhuanfen": "爆款转粉",
  "jinbu-xiaoqu": "进步小区",
  "riju-guanggao": "日剧广告",
  [DRAMA_BASE_SKILL_ID]: "带货视频",
  [LONG_DRAMA_SKILL_ID]: "短剧带货",
  "xiju-daihuo": "喜剧带货",
};
export const STAGED_SKILL_IDS = [...DRAMA_GENRE_SKILL_IDS, ...Object.keys(LABELS)];

/** The document of stage N stands at N. */
type StageFiles = Readonly<Record<number, string>>;
/**
 * Keys start at 1, so the order of the names is the order of the stages.
 */
const numbered = (paths: string[]): StageFiles =>
  Object.fromEntries(paths.map((path, index) => [index + 1, path]));
/**
 * The first name of STAGE_FILES gives "stages/Stage-01_立项与选题.md" at key 1. The fixed 0 suits up to
 * nine names.
 */
const partitions = (...names: string[]) =>
  numbered(names.map((name, index) => `stages/Stage-0${index + 1}_${name}.md`));
const references = (...names: string[]) => numbered(names.map((name) => `references/${name}.md`));

const STAGE_FILES = partitions(
  "立项与选题",
  "抽卡与大纲",
  "逐镜分镜",
  "Kelvo三类图片资产生成",
  "视频提示词编译",
);
/**
 * The key is the position, not the number in the name: stage6-h3-fast stands at 5, because one
 * document covers stages 4 and 5.
 */
const DAIHUO_SHIPIN_STAGE_FILES = references(
  "stage1-brief",
  "stage2-outline",
  "stage3-script",
  "stage4-5-visual",
  "stage6-h3-fast",
);
const OWN_STAGE_FILES: Record<string, StageFiles> = {
  [LONG_DRAMA_SKILL_ID]: references(
    "stage1-product-value",
    "stage2-3-topic-and-script",
    "stage3-storyboard-audit",
    "stage4-5-assets-and-keyframes",
    "stage6-h3-video",
  ),
  "shitidian-yinliu": partitions(
    "门店立项与题材匹配",
    "三套大纲",
    "逐镜分镜与台词",
    "九张参考图",
    "视频提示词编译",
  ),
  "jinbu-xiaoqu": partitions(
    "世界观与人物",
    "选故事与大纲",
    "分镜与拆段规划",
    "固定槽位生图",
    "视频提示词编译",
  ),
};

/** What follows from a skill's id; all of it false for a skill that has no stages. */
export function familyOf(activeSkillId: string) {
  const dramaGenre = dramaGenreOf(activeSkillId);
  // Each genre runs on the base skill's documents, which is why both the files and the id they are
  // read from switch on this flag.
  const isDaihuoShipin = dramaGenre !== undefined || activeSkillId === DRAMA_BASE_SKILL_ID;
  return {
    activeSkillId,
    dramaGenre,
    isDaihuoShipin,
    active: activeSkillId !== "",
    activeSkillLabel: dramaGenre ? `短剧带货·${dramaGenre.name}` : LABELS[activeSkillId],
    isDramaGenre: dramaGenre !== undefined,
    isDuanju: isDaihuoShipin || activeSkillId === LONG_DRAMA_SKILL_ID,
    isBaokuan: activeSkillId === "baokuan-zhuanfen",
    isShitidian: activeSkillId === "shitidian-yinliu",
    isJinbu: activeSkillId === "jinbu-xiaoqu",
    isRiju: activeSkillId === "riju-guanggao",
    stageFiles: isDaihuoShipin ? DAIHUO_SHIPIN_STAGE_FILES : (OWN_STAGE_FILES[activeSkillId] ?? STAGE_FILES),
    /** The skill from which its documents are read. */
    stageFileSkillId: isDaihuoShipin ? DRAMA_BASE_SKILL_ID : activeSkillId,
  };
}

const ANY_ID = STAGED_SKILL_IDS.join("|");
/**
 * The lookarounds refuse an id that is only part of a longer hyphenated word.
 */
const GENRE_TOKEN = new RegExp(`(?<![a-z0-9-])(?:${DRAMA_GENRE_SKILL_IDS.join("|")})(?![a-z0-9-])`);
const SLASH_COMMAND = new RegExp(`(?<=/)(?:${ANY_ID})\\b`);
/**
 * The lookbehind keeps the JSON key out of the match, so that the result is the bare id.
 */
const ID_PAIR = new RegExp(`(?<="(?:id|skillId)"\\s{0,4}:\\s{0,4}")(?:${ANY_ID})(?=")`);
const taggedAs = (ids: string, skillPrompt: string) =>
  new RegExp(`<skill\\b[^>]{0,200}?\\b(?:name|id)=["'](${ids})["']`).exec(skillPrompt)?.[1] ?? "";

/**
 * Genres are tried first. The others match anywhere in the lowercased text, so "My/XIJU-DAIHUO"
 * gives "xiju-daihuo".
 */
const knownId = (given: string, text = given.toLowerCase()) =>
  found(GENRE_TOKEN, text) || (Object.keys(LABELS).find((id) => text.includes(id)) ?? "");

function namedByDocument(text: string): string {
  // Tested before the long drama's documents, so a text that names both kinds counts for the base
  // skill.
  if (/(?:stage1-brief|stage2-outline|stage3-script|stage4-5-visual|stage6-h3-fast)\.md/.test(text))
    return DRAMA_BASE_SKILL_ID;
  const isLong =
    /(?:stage1-product-value|stage2-story-formula|draw-engine|outline-quality-gate|stage2-3-topic-and-script|stage4-5-assets-and-keyframes|stage6-h3-video)\.md/.test(
      text,
    );
  return isLong ? LONG_DRAMA_SKILL_ID : "";
}

export interface SkillSources {
  skillId?: string;
  skillPrompt?: string;
  message?: string;
  /** The texts of the conversation, the oldest first. */
  conversation?: readonly string[];
  /** Of the guard that a continued run had. */
  savedSkillId?: string;
}

/** The staged skill in force; empty when there is none. */
export function resolveXijuSkillId({
  skillId = "",
  skillPrompt = "",
  message = "",
  conversation = [],
  savedSkillId = "",
}: SkillSources): string {
  // These skills end the search at once, before a tag, a saved id or the conversation could bring
  // in a staged one.
  if (isBlessingVideoSkill(skillId) || isGrowthVideoSkill(skillId)) return "";
  // The order is the rank: the chosen id, the tag in the prompt, the saved id, then a slash
  // command in the message.
  const named =
    knownId(skillId) ||
    taggedAs(ANY_ID, skillPrompt) ||
    knownId(savedSkillId) ||
    found(SLASH_COMMAND, message);
  // Who has chosen another skill is no longer bound by what they said earlier.
  if (named || skillId) return named;
  // Gives undefined when no text yields anything, which lets the ?? below move on to the next way
  // of reading.
  const newest = (read: (text: string) => string | undefined) => conversation.map(read).findLast(Boolean);
  // A genre's run reads the base skill's documents.
  const command = (text: string) =>
    found(SLASH_COMMAND, text) || foundAll(ID_PAIR, text).find((id) => id !== DRAMA_BASE_SKILL_ID);
  // Clear commands are sought through the whole conversation before weaker hints. An early
  // "/riju-guanggao" therefore wins over a later mention of stage1-brief.md. Only the second pass
  // accepts a pair with the base skill's id.
  return newest(command) ?? newest((text) => found(ID_PAIR, text) || namedByDocument(text)) ?? "";
}

/**
 * The conversation has no say here, unlike in resolveXijuSkillId.
 */
export const isRecreationSkill = ({ skillId = "", skillPrompt = "" }: SkillSources) =>
  skillId.toLowerCase().includes(RECREATION_SKILL_ID) || taggedAs(RECREATION_SKILL_ID, skillPrompt) !== "";

/**
 * The first match wins: "stage4-5-visual" gives 4 and "stage2-3-topic-and-script" gives 2. Paths
 * such as "Stage-03_…" match none of these and are read by the fallback in parseStageNumber.
 */
const STAGE_NAMES: [RegExp, number][] = [
  [/stage6/i, 6],
  [/stage4-5/i, 4],
  [/stage3|dialogue-qc/i, 3],
  [/stage2-(?:outline|story-formula|3)/i, 2],
  [/stage1/i, 1],
];

/** The stage to which a document belongs; 0 for one that may be read at any time. */
export const parseStageNumber = (path: string) =>
  STAGE_NAMES.find(([name]) => name.test(path))?.[1] ?? Number(/stage-0?([1-6])/i.exec(path)?.[1] ?? 0);

/**
 * Every row that fits adds its markers, so stage3-script earns those of two rows. The third item
 * names the section whose reading alone proves nothing for that row: "Stage 3" of
 * stage2-3-topic-and-script yields just the stage-03 markers, while reading it without a section
 * yields both sets.
 */
const MARKERS: [path: RegExp, markers: string, unlessSection?: string][] = [
  [/stage1-product-value|stage1-brief|(?:^|[/\\])topics\.md/i, "stage-01"],
  [/(?:^|[/\\])story-ideas\.md/i, "stage-02-story-ideas stage-02"],
  [/draw-engine|stage2-outline/i, "stage-02-draw stage-02"],
  [/stage2-story-formula|outline-quality-gate/i, "stage-02"],
  [/stage2-3-topic-and-script/i, "stage-02", "Stage 3"],
  [/stage2-3-topic-and-script/i, "stage-03 stage-03-script-sec", "Stage 2"],
  [/stage3-script|stage3-storyboard-audit/i, "stage-03 stage-03-struct"],
  [/stage3-script|dialogue-qc/i, "stage-03 stage-03-qc"],
  [/references[/\\]genres[/\\]/i, "stage-03"],
  [/stage4-5-(?:assets-and-keyframes|visual)/i, "stage-04"],
  [/stage6-h3-(?:video|fast)/i, "stage-05 stage-06"],
  [
    /topic-card-pools|tracks-and-playbooks|pipeline-and-prompts|growth-(?:blessing|guofeng|pets|inspire|lifehack)/i,
    "baokuan-ref",
  ],
];

/** What the reading of a document proves. */
export const stageMarkersOf = (path: string, section = ""): string[] => [
  ...foundAll(/stage-0[1-5]/, path.toLowerCase()),
  ...MARKERS.flatMap(([name, markers, unless]) =>
    name.test(path) && section !== unless ? markers.split(" ") : [],
  ),
];
