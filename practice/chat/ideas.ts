/*
 * Leads a picked idea card to its videos: a first frame, for some growth cards a confirmation,
 * then the clips. `ideaAnswer` looks for the latest card among the turns and counts progress from
 * there, so an earlier card's results do not matter. The card's own text is passed along as
 * `context`, from which the steps read title, scene, length and ratio. Wishes about a finished
 * film go to `anotherFrame` instead.
 */
import type { Asked, Turn } from "./asked";
import { sixFields, stamp } from "./drama/clips";
import { LOOK } from "./drama/film";
import { ideaCards } from "./idea-cards";
import {
  asking,
  calling,
  givingUp,
  isHostNote,
  isMereTalk,
  isOfDoneFilm,
  nodesWait,
  type Progress,
  progressOf,
} from "./progress";
import { clipsIn, recut } from "./recut";
import { fieldOf } from "./results";

/** Blessing and growth videos: their cards, and the steps after one has been picked. */

const OWN_LINES = ["这份祝福送给正在努力的你", "再难的日子你也都稳稳走过来了", "盼你往后每一天都平安又顺心"];

const GROWTH_LINES = ["先别急着划走", "看完你就明白了"];

/**
 * Gives the rest of the line that begins with the label, or an empty string. The label goes into
 * the pattern as it is, so it must be free of characters with a special meaning there.
 */
const labelled = (context: string, label: string) =>
  context.match(new RegExp(`^${label}：(.*)$`, "m"))?.[1] ?? "";

/**
 * `step` is the number of seconds between two shots: with 4.4, three lines start at 0, 4.4 and
 * 8.8. The first shot carries no time.
 */
function narrated(subject: string, lines: string[], step: number): string {
  // Without lines there is still one shot, in which the empty string leaves out the speaking part.
  const shots = (lines.length > 0 ? lines : [""]).map(
    (line, index) =>
      `[Shot ${index + 1}] ${index > 0 ? `At ${stamp(index * step)}, ` : ""}镜头推近 <Subject 1>。${line && `<Subject 2> speaks in Chinese: "${line}"`}`,
  );
  const subjects = [
    `<Subject 1>: ${subject}，来自 @图1。`,
    "<Subject 2>: 画外旁白，只有声音，40 岁，胸腔共鸣。",
  ];
  return sixFields(
    subjects,
    subject,
    ["全程保持画面干净，原生全画幅实拍，仅有真实物体与主体动作。", ...shots],
    "安静的环境声。",
  );
}

const firstFrame = (title: string, prompt: string, ratio: string) => ({
  tool: "generate_image",
  args: { title, prompt: `${prompt}。单幅实拍画面，画面干净。`, ratio },
});
/**
 * Only the newest frame counts, so a redrawn one replaces the older. As a list of none or one it
 * serves both as the test for a frame and as the reference ids.
 */
const frameOf = ({ results }: Progress) =>
  results("generate_image")
    .map((result) => fieldOf(result, "node_id"))
    .slice(-1);

function blessingStep(context: string, progress: Progress): object {
  const [, title, seconds] = context.match(/】(.*) · \S+ · (\d+)秒/) ?? [];
  const setting = labelled(context, "场景");
  if (frameOf(progress).length === 0) return firstFrame("@图1_首帧", setting, "9:16");
  // One clip for each 15 seconds, so 30 seconds give two.
  const calls = Array.from({ length: Number(seconds) / 15 }, (_, index) => {
    const written = labelled(context, `第 ${index + 1} 段 dialogue_lines`);
    // Lines written on the card must be a JSON list; a segment without them gets the stock ones.
    const lines: string[] = written ? JSON.parse(written) : OWN_LINES;
    const place = { segment_group: title, segment_index: index + 1, reference_node_ids: frameOf(progress) };
    return {
      tool: "generate_video",
      args: {
        title: `祝福 ${index + 1}`,
        prompt: narrated(setting, lines, 4.4),
        seconds: 15,
        ratio: "9:16",
        dialogue_lines: lines,
        ...place,
      },
    };
  });
  return calling(calls);
}

function growthStep(context: string, progress: Progress): object {
  const [, seconds, ratio] = context.match(/^成片规格：(\d+) 秒 · (\d+:\d+)/m) ?? [];
  const subject = labelled(context, "主体载体");
  const answers = progress.answers(/第4步/);
  // Answers that want the frame drawn anew. There must be one frame more than there are wishes:
  // none drawn and no wish draws the first, one drawn and one wish draws the second, and two drawn
  // with one wish goes on.
  const wishes = answers.filter((answer) => !/满意|换一套创意/.test(answer));
  if (progress.results("generate_image").length <= wishes.length) {
    return firstFrame(
      context.match(/title 写「(.+?)」/)?.[1] ?? "@图1",
      `${subject}，${labelled(context, "环境光影")}${wishes.map((wish) => `，${wish.includes("微调") ? "再近一些" : wish}`).join("")}`,
      ratio,
    );
  }
  // Only cards that name this header are asked about, and the question returns after each
  // redrawing until the latest answer says 满意.
  if (context.includes("header 写「第4步") && !answers.at(-1)?.includes("满意")) {
    return asking("第4步 | 确认首帧图 @图1 并生成视频", "首帧图已经放在画布上，接下来怎么做？", [
      "确认 @图1 满意，生成视频",
      "微调 @图1 重画",
      "换一套创意重出 @图1",
    ]);
  }
  // Without narration the list is empty, and `narrated` makes a single silent shot.
  const lines = context.includes("原声旁白口播") ? GROWTH_LINES : [];
  const args = {
    title: "涨粉短片",
    prompt: narrated(subject, lines, 6),
    seconds: Number(seconds),
    ratio,
    dialogue_lines: lines,
    reference_node_ids: frameOf(progress),
  };
  return { tool: "generate_video", args };
}

/** A first frame with another look, which the clips' prompts then tell of, too. */
function anotherFrame([{ text: context }, ...turns]: Turn[]): object | undefined {
  // The latest words of the user, host notes aside, are the wish. Progress is counted from there,
  // so the drawings and updates of earlier wishes do not pass for this one's.
  const at = turns.findLastIndex(({ role, text }) => role === "user" && !isHostNote(text));
  const wish = turns[at]?.text ?? "";
  const [, look] = wish.match(LOOK) ?? [];
  const { results, texts, error } = progressOf(turns.slice(at));
  const clips = clipsIn(turns.map(({ text }) => text));
  const isNarratedNow = texts.some((text) => text.startsWith("[system] 片子现在有旁白"));
  // Runs once after the host's note about narration: an update among the results ends it.
  if (isNarratedNow && !error && results("canvas_update_node").length === 0) {
    const prompt = narrated(labelled(context, "主体载体"), GROWTH_LINES, 6);
    return calling(clips.map((id) => ({ tool: "canvas_update_node", args: { id, prompt } })));
  }
  // A wish without a new look, or one that names nothing visible, is left to `recut`. The
  // lookahead keeps 背景音, the background sound, from counting as a background.
  if (!look || !/首帧|画面|场景|背景(?!音)|图/.test(wish)) return recut(wish, turns.slice(at), clips);
  if (error) return givingUp(error);
  if (results("generate_image").length === 0) {
    const title = context.match(/title 写「(.+?)」/)?.[1] ?? "@图1_首帧";
    return firstFrame(title, look, context.match(/· (\d+:\d+)/)?.[1] ?? "9:16");
  }
  // The host's note lists the nodes that use the new picture, each as a title in 「」 with its id in
  // brackets. They are read before they are updated, because the new prompt is the old one with
  // the scene replaced.
  const note = texts.findLast((text) => text.includes("视频节点已改用新图")) ?? "";
  const ids = [...note.matchAll(/」\((\S+?)\)/g)].map(([, id]) => id);
  const read = results("canvas_get_node");
  if (ids.length > 0 && read.length === 0)
    return calling(ids.map((id) => ({ tool: "canvas_get_node", args: { id } })));
  if (ids.length > 0 && results("canvas_update_node").length === 0) {
    // Blessing cards name their scene under 场景, growth cards their subject under 主体载体.
    const old = labelled(context, "场景") || labelled(context, "主体载体");
    return calling(
      read.map((result) => ({
        tool: "canvas_update_node",
        args: { id: fieldOf(result, "id"), prompt: fieldOf(result, "prompt").replaceAll(old, look) },
      })),
    );
  }
  return { reply: "画面已经换好，视频节点也照新画面改了，重新生成后就能看到。" };
}

/** Undefined for a request that has nothing to do with idea cards. */
export function ideaAnswer({ system, text, turns }: Asked): object | undefined {
  if (system.includes("seedIndex") && text.includes('"recentIdeasToAvoid"')) return ideaCards(text);
  const at = turns.findLastIndex((turn) => /^【本次选定的(?:祝福|爆款转粉)创意】/.test(turn.text));
  if (at < 0 || isMereTalk(turns)) return undefined;
  // Must come before the test for `generate_video` below, which answers with waiting as soon as
  // clips have been placed.
  if (isOfDoneFilm(turns.slice(at))) return anotherFrame(turns.slice(at));
  const progress = progressOf(turns.slice(at));
  if (progress.error) return givingUp(progress.error);
  if (progress.results("generate_video").length > 0) return nodesWait({ system });
  return (turns[at].text.includes("祝福创意】") ? blessingStep : growthStep)(turns[at].text, progress);
}
