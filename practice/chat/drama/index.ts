/*
 * Decides the next answer in a staged film production. Requests for a storyboard draft or a clip
 * prompt are recognised by their system text and answered at once; for the others the skill
 * selects a road, a list of steps. The film is rebuilt from the conversation on each request, so
 * progress lives in the transcript and not here. Errors and the user's changes are looked at
 * before the road goes on, and undefined leaves the request to the caller.
 */
import type { Asked } from "../asked";
import { givingUp, isMereTalk, isOfDoneFilm, skillIn } from "../progress";
import { OPEN_WISH } from "../recut";
import { compileClip } from "./clips";
import { draftStep } from "./drafts";
import { type Film, filmOf } from "./film";
import { changeOfDone, cover, lost, revision } from "./revision";
import * as steps from "./steps";

const { ask, before, read, unlessOneShot } = steps;

const topic = unlessOneShot(
  ask("Stage 1 选题材", "这几个题材最合适，请选题材。", ["家庭伦理", "职场逆袭", "穿越系统"]),
);
/**
 * filmOf finds the length through answers(/时长/), a word this heading carries, so keep the two in
 * step.
 */
const length = ask("选择成片时长", "这条片子要多长？", [], {
  slider: { min: 4, max: 120, value: 30, unit: "秒" },
});
const story = ask("选故事", "请选一个故事。", ["饭桌上的账本", "临时来的客人", "借走不还的东西"]);
const approveTable = ask("分镜确认", "分镜已写到画布，请确认分镜。", ["确认分镜", "需要调整"]);
const approvePictures = ask("图片确认", "图片已经出齐，可以建视频节点吗？", ["确认图片", "重绘"]);
const twoKeyframes = steps.keyframes(() => 2);

/**
 * The brief steps come right after the first reads and before the story files, so a road can ask
 * its own questions there.
 */
const quickDrama = (...brief: steps.Step[]) => [
  before(
    4,
    steps.firstReads,
    ...brief,
    read("story-ideas", "stage2-outline"),
    unlessOneShot(steps.outlines),
    read("stage3-script"),
    steps.table,
  ),
  before(5, read("stage4-5-visual"), steps.basePictures(), twoKeyframes),
  read("stage6-h3-fast"),
  steps.auditedClips,
];

/** A skill of five partitions: what it asks before its storyboard, after it, and its pictures. */
const partitioned = (early: steps.Step[], late: steps.Step[], pictures: steps.Step[]) => [
  before(4, steps.firstReads, ...early, read("Stage-03"), steps.table, ...late),
  steps.recallTable,
  before(5, read("Stage-04"), ...pictures),
  read("Stage-05"),
  steps.plainClips,
];

/**
 * The genre entry doubles as the road of skills that start with duanju- and have no entry of their
 * own. The keyframe callback of duanju-daihuo gives 5 for two clips and 3 from three clips on.
 */
const ROADS: Record<string, steps.Step[]> = {
  genre: quickDrama(),
  "daihuo-shipin": quickDrama(topic),
  "duanju-daihuo": [
    before(
      4,
      steps.firstReads,
      topic,
      read("story-ideas", "draw-engine", "outline-quality-gate", "stage2-3-topic-and-script#Stage 2"),
      unlessOneShot(steps.outlines),
    ),
    before(
      4,
      read("stage2-3-topic-and-script#Stage 3", "stage3-storyboard-audit", "dialogue-qc"),
      steps.table,
      unlessOneShot(approveTable),
    ),
    before(
      5,
      read("stage4-5-assets-and-keyframes"),
      steps.basePictures("场景_2B"),
      steps.keyframes((clips) => Math.max(3, Math.ceil(9 / clips))),
      unlessOneShot(approvePictures),
    ),
    read("stage6-h3-video"),
    steps.auditedClips,
  ],
  "xiju-daihuo": partitioned(
    [length, read("Stage-02"), story],
    [approveTable],
    [steps.basePictures(), twoKeyframes, approvePictures],
  ),
  "riju-guanggao": partitioned(
    [ask("选题", "请选一个选题。", ["末班车", "便当", "搬家"]), read("Stage-02"), story, length],
    [approveTable],
    [steps.basePictures(), steps.keyframes((_, showsProduct) => (showsProduct ? 5 : 6)), approvePictures],
  ),
  "shitidian-yinliu": partitioned(
    [ask("门店与题材", "请选一种题材。", ["挑剔贵客", "同行踢馆"]), read("Stage-02"), story],
    [],
    [...steps.nineSlots, approvePictures],
  ),
  "jinbu-xiaoqu": partitioned([story], [approveTable], [steps.basePictures(), twoKeyframes]),
  "baokuan-zhuanfen": [
    before(
      5,
      steps.firstReads,
      ask("选赛道", "请选一个创意。", ["萌宠 · 反差萌 · 15 秒", "励志 · 独白 · 15 秒"]),
      read("Stage-04"),
      steps.draw(({ answers }) => [`@图1_首帧实拍主图_${answers(/赛道/).at(-1) ?? "萌宠"}`]),
      approvePictures,
    ),
    read("Stage-05"),
    steps.singleClip,
  ],
};

function nextStep(film: Film, road: steps.Step[]): object | undefined {
  // A cover order is served before any error is looked at, because its first refusal is expected
  // and has to be answered with the same call.
  const ordered = cover(film);
  if (ordered) return ordered;
  // An interception that names the file to read is followed literally: its id and path become the
  // next call.
  const [, id, path] = film.error.match(/^拦截.*?read_skill_file\(id="(.+?)", path="(.+?)"\)/) ?? [];
  if (path) return { tool: "read_skill_file", args: { id, path } };
  // A call out of its order: the road knows the right one.
  const isEarly =
    film.error.startsWith("拦截") && film.results("read_skill_file").length === 0 && film.handoff === 0;
  // Somebody at a pause has said something else than to go on.
  if (!isEarly && /尚未[通用]过? ?`?question|必须先调用 question/.test(film.error)) return OPEN_WISH;
  // revision and lost stand ahead of the road, so a requested change or a missing picture is dealt
  // with before the next stage.
  return film.error && !isEarly ? givingUp(film.error) : steps.firstOf(film, [revision, lost, ...road]);
}

/** The answer to a request of a staged production; undefined for every other request. */
export function dramaAnswer(asked: Asked): object | undefined {
  const { system, text } = asked;
  if (system.includes('{"tool":"draft_storyboard"')) return draftStep(text);
  if (system.startsWith("You are a prompt compiler for the H3 video model, working on vertical"))
    return compileClip(text);
  const skill = skillIn(system);
  const road = ROADS[skill] ?? (skill.startsWith("duanju-") && ROADS.genre);
  if (!road || isMereTalk(asked.turns)) return undefined;
  const film = filmOf(asked);
  // A clip that waits for the voices of the first: whoever has them made knows the way.
  if (isOfDoneFilm(film.turns) && film.error.includes("video_extract_voices")) return undefined;
  // Once the film is done its road is not walked again: 更新 or 补 in the wish first restores missing
  // pictures, and the rest is left to changeOfDone.
  if (isOfDoneFilm(film.turns))
    return film.error
      ? givingUp(film.error)
      : (/更新|补/.test(film.wish) && lost(film)) || changeOfDone(film);
  // The skill stays chosen when its film is done.
  return film.handoff === 0 && /拼接|拼成|截帧|\{"tool|[?？]\s*$/.test(film.wish)
    ? undefined
    : nextStep(film, road);
}
