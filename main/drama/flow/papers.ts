import { asText, type Fields } from "../../../common/values";
import { addNote, openHostCard } from "../../agent/run/hosting";
import type { BatchEntry } from "../../agent/run/state";
import { replay } from "../../agent/run/tool-step";
import type { RequestedCall } from "../../agent/types";
import type { XijuGuard } from "../guard";
import { OUTLINE_MARKERS } from "../guard/questions";
import { stageMarkersOf } from "../guard/skills";
import { framesToDraw, plannedClips } from "./film";
import type { Production } from "./production";

/** The documents of a drama's stages: which are due, and how the host reads them in the model's place. */

const READ = "read_skill_file";

/** A file of the skill's references, without its ending, and perhaps a part of it. */
export type Paper = [file: string, section?: string];

const readOf = ({ stageFileSkillId: id }: XijuGuard, [file, section]: Paper): RequestedCall => ({
  tool: READ,
  args: { id, path: `references/${file}.md`, ...(section && { section }) },
});

/** As it lies in the library, unseen by the model and the guard; empty when it cannot be read. */
export const paperText = ({ run, guard }: Production, file: string) =>
  run.services.skills?.readFile(guard.stageFileSkillId, `references/${file}.md`).data?.content ?? "";

/** The guard would ask for such a document again and again; so a failed read of it ends the run. */
export function requirePapers({ guard }: Production, entries: readonly BatchEntry[]) {
  const isDemanded = ({ id, path }: Fields) =>
    (id === guard.stageFileSkillId || id === guard.activeSkillId) &&
    [...Object.values(guard.stageFiles), ...(guard.isDuanju ? ["references/story-ideas.md"] : [])].includes(
      asText(path),
    );
  const lost = entries.find(
    ({ toolName, args, result }) =>
      toolName === READ && isDemanded(args) && /^(?:技能包里没有|读取失败)/.test(asText(result.error)),
  );
  if (lost)
    throw new Error(
      `技能「${guard.activeSkillLabel}」的文件不完整（${lost.result.error}），请重新安装后再继续`,
    );
}

/** Reads as if the model had asked; what the guard refuses is left out without a word. */
export async function preloadDuanjuDocs(production: Production, papers: readonly Paper[]) {
  const { run, guard } = production;
  const tool = run.services.registry.get(READ);
  const calls: RequestedCall[] = [];
  for (const call of papers.map((paper) => readOf(guard, paper)))
    if (!guard.validateToolCall(READ, call.args, calls)) calls.push(call);
  if (!guard.isDuanju || !tool || run.state.cancelled || calls.length === 0) return;
  production.referenceBatch += 1;
  const entries = await Promise.all(
    calls.map(async ({ args }, index): Promise<BatchEntry> => {
      const id = `ref-${run.state.steps}-${production.referenceBatch}-${index}`;
      const close = openHostCard(run, { id, tool: READ, title: tool.title }, args);
      const result = await tool.run(args, { ...run.context, callId: id });
      guard.recordToolSuccess(READ, args, result);
      close({ ok: result.ok, error: result.error });
      return { toolName: READ, tool, args, result };
    }),
  );
  requirePapers(production, entries);
  await replay(run, entries);
  // This paper cannot know which shots a keyframe will serve.
  const isForPictures = papers.some(([file]) => file === "stage4-5-visual");
  const frames = isForPictures ? framesToDraw(production, plannedClips(production)) : "";
  addNote(run, `宿主已预读本阶段的规范。请直接使用上面读取成功的内容，只补读仍然缺少的文件。${frames}`);
}

/** Reads those of which the guard knows nothing yet. */
export const preloadUnread = (production: Production, ...papers: Paper[]) =>
  preloadDuanjuDocs(
    production,
    papers.filter(
      ([file, section]) =>
        !production.guard.hasReadStage(...stageMarkersOf(`references/${file}.md`, section)),
    ),
  );

function briefPapers({ dramaGenre: genre, isDaihuoShipin }: XijuGuard): [string, Paper[]] {
  if (genre) {
    return [
      "请立刻并行调用 read_skill_file 读取本锁定题材底座规范后再推进大纲抽卡",
      [
        ["stage1-brief", "FPA"],
        ["stage2-outline"],
        [`genres/${genre.genreFile}`],
        ["story-ideas", genre.preloadSections],
      ],
    ];
  }
  if (isDaihuoShipin)
    return [
      "请立刻调用 read_skill_file 读取 Stage 1 简版规范后再向用户发起题材与时长确认提问",
      [["stage1-brief"]],
    ];
  return [
    "请立刻并行调用 read_skill_file 读取 Stage 1 规范后再向用户发起题材与时长确认提问",
    [["stage1-product-value"], ["topics"]],
  ];
}

function outlinePapers(
  { dramaGenre: genre, isDaihuoShipin }: XijuGuard,
  chapter?: string,
): [string, Paper[]] {
  if (genre) {
    return [
      "请立刻并行调用 read_skill_file 读取锁定题材真实剧情原型库与抽卡大纲规范",
      [["story-ideas", genre.preloadSections], ["stage2-outline"], [`genres/${genre.genreFile}`]],
    ];
  }
  if (isDaihuoShipin)
    return [
      "请立刻并行调用 read_skill_file 读取 Stage 2 真实剧情原型库与抽卡大纲规范",
      [["story-ideas", chapter], ["stage2-outline"]],
    ];
  return [
    "请立刻并行调用 read_skill_file 读取 Stage 2 真实剧情原型库与抽卡/大纲规范",
    [
      ["story-ideas", chapter],
      ["draw-engine"],
      ["outline-quality-gate"],
      ["stage2-3-topic-and-script", chapter && "Stage 2"],
    ],
  ];
}

/** The very reads that a stalled model must ask for next; empty when none is missing. */
export function missingStageReads(guard: XijuGuard): string {
  const lacksBrief = !guard.hasReadStage("stage-01");
  const lacksOutline =
    guard.hasStageQuestion(1) && !guard.hasStageQuestion(2) && !guard.hasReadStage(...OUTLINE_MARKERS);
  if (!guard.isDuanju || !(lacksBrief || lacksOutline)) return "";
  const [hint, papers] = lacksBrief ? briefPapers(guard) : outlinePapers(guard);
  const tools = papers.map((paper) => readOf(guard, paper));
  return `${hint}，现在只输出下面这 1 个 JSON 对象：\n${JSON.stringify(tools.length === 1 ? tools[0] : { tools })}`;
}

/** The row of a topic table that an answer names, and the genre whose rules go with it. */
function matchTopic(
  table: string,
  answer: string,
  isOffered: boolean,
): { name: string; world: string } | undefined {
  const rows = table
    .split("\n")
    .filter((line) => /^\|\s*\d+\s*\|/.test(line))
    .map((line) => line.split("|").map((cell) => cell.trim()))
    .filter(([, , name]) => name && (isOffered ? answer.includes(name) : answer.trim() === name));
  if (rows.length !== 1) return undefined;
  const worlds = rows[0].at(-2)!.match(/(?<=`)[a-z]+(?:-[a-z]+)*(?=`)/g) ?? [];
  return { name: rows[0][2], world: worlds.length === 1 ? worlds[0]! : "" };
}

/** Once the topic is chosen, one chapter of the library is enough; the model would read all of it. */
export async function preloadTopic(production: Production, answer: string, isOffered: boolean) {
  const { guard } = production;
  if (!guard.isDuanju || guard.isDramaGenre || !guard.hasStageQuestion(1) || guard.hasReadStage("stage-02"))
    return;
  const topic = matchTopic(
    paperText(production, guard.isDaihuoShipin ? "stage1-brief" : "topics"),
    answer,
    isOffered,
  );
  if (!topic) return;
  const [, papers] = outlinePapers(guard, topic.name);
  await preloadDuanjuDocs(production, topic.world ? [...papers, [`genres/${topic.world}`]] : papers);
}
