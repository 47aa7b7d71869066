import type { PlanChatRequest } from "../../chat";
import { entryOf, objectWithList } from "../../lenient-json";
import { LONGFORM_PLANNER_MODEL } from "../../models/catalogue";
import { directorBand } from "../../models/longfilm";
import { isNoPicture } from "../../refusals";
import { longformClock } from "../../seconds";
import { clamp, cutTo, listOf } from "../../values";
import { type DirectorPlan, lineOf, materialsIn, parseDirectorPlanJson, pictureOf } from "./director-plan";
import type { ContentEvent } from "./events";
import {
  JOINING_RULES,
  LONGFILM_PEOPLE_SYSTEM,
  LONGFILM_PLAN_SYSTEM,
  LONGFILM_REF_SYSTEM,
  LONGFILM_SCRIPT_SYSTEM,
  NOT_JSON,
  REF_MATERIALS,
} from "./film-prompts";
import type { IdeaFilm } from "./idea-rows";
import type { LongfilmBeat } from "./records";
import { longfilmRefFlatShots } from "./reference-rows";
import { scriptShotCount } from "./script-rows";
import type { ShotPlan } from "./shot-planner";

/*
 * The three questions from which a long film is planned. A request that fails is thrown, and never sent again; an answer
 * that is no plan is asked for once more, and then it is a failure, too.
 */

export type Ask = (request: PlanChatRequest) => Promise<{ content: string }>;

const WRITER = "deepseek-v4.1-flash-1017";

/** An answer that is cut off is no plan, and would be paid for twice. `usual` holds for short films. */
export const tokensFor = (segments: number, usual = 2400) => clamp(450 * Math.ceil(segments), usual, 16_000);

function directorMessage(film: IdeaFilm): string {
  const { idea, target, modelMax, mode, isStructured } = film;
  const band = directorBand(film).join("–");
  return [
    `总时长：${target} 秒`,
    `单段上限：${modelMax} 秒（每一段都不能超过它）`,
    `段数区间：${band} 段。前一个数是硬下限，后一个数是硬上限，段数必须落在区间内；每段以 8–14 秒为宜；禁止切成许多 5–6 秒、又塞满几句台词的碎段，那会把句子劈开。`,
    `接戏模式：${JOINING_RULES[mode === "ref" ? "anchor" : mode]}`,
    `分段要求：先定整片的 styleBible、sharedSoundscape、characters 和 scenes，再按内容与台词量排 shots；核对所有 seconds 相加正好等于 ${target} 秒；给最后一句台词留出至少 3.5 秒自然收口。`,
    isStructured &&
      `多镜头结构：原文已按 [Shot N] 排好，并带有 @图1、@图2… 和 <Subject N>。把它合并成 ${band} 个连续自然的分段（以 8–${modelMax} 秒为宜，至少 4 秒）；严格先剧情后产品：开头的纯剧情段不得出现 <Subject 4> 或任何产品；每段只保留本段出现的 @图N 和 <Subject N>，时间轴从 00:00 重新开始；本段的对白完整地、只以对白本身写进 line。`,
    `创意：${idea}`,
  ]
    .filter(Boolean)
    .join("\n");
}

const noPlan = () => new Error("规划模型两次都没写出完整的分镜，已按本地规则拆段：请先补好每段的画面和台词");

/** Asks at most twice: once more when the answer is no plan, or has too many or too few shots. */
export async function requestLongfilmShots(ask: Ask, film: IdeaFilm): Promise<DirectorPlan> {
  const { target, modelMax, isStructured } = film;
  const [least, most] = directorBand(film);
  const request = {
    system: LONGFILM_PLAN_SYSTEM,
    model: LONGFORM_PLANNER_MODEL,
    timeout: 240_000,
    maxTokens: tokensFor(most, isStructured ? 3600 : 2800),
  };
  async function planned(...more: string[]) {
    const message = [directorMessage(film), ...more].join("\n\n");
    return (await ask({ ...request, message })).content;
  }
  const answer = await planned();
  const first = parseDirectorPlanJson(answer, { total: target, whole: true });
  if (!first) {
    const asWritten = (text: string) => parseDirectorPlanJson(text, { total: target });
    const second = asWritten(await planned(NOT_JSON)) ?? asWritten(answer);
    if (!second) throw noPlan();
    return second;
  }
  const count = first.shots.length;
  if (count >= least && count <= most) return first;
  const correction = `上一次给了 ${count} 段，不符合要求：这条 ${target} 秒片必须拆成 ${least}–${most} 段（每段 4–${modelMax} 秒），且所有 seconds 相加正好等于 ${target} 秒。只输出那个 JSON 对象。`;
  // The first is paid for, and better than none.
  const corrected = await planned(correction).catch(() => "");
  return parseDirectorPlanJson(corrected, { total: target, whole: true }) ?? first;
}

/** Who is seen in segments that are written already. Without, the film would be made with strangers: it may ask twice. */
export async function requestLongfilmPeople(
  ask: Ask,
  segments: string[],
  materials: string[] = [],
): Promise<DirectorPlan> {
  async function planned(...more: string[]) {
    const { content } = await ask({
      system: LONGFILM_PEOPLE_SYSTEM,
      model: LONGFORM_PLANNER_MODEL,
      timeout: 240_000,
      maxTokens: tokensFor(segments.length),
      message: [
        ...materials,
        ...segments.map((segment, at) => `第 ${at + 1} 段：\n${segment}`),
        ...more,
      ].join("\n\n"),
    });
    return parseDirectorPlanJson(content);
  }
  const first = await planned();
  if (first?.shots.length === segments.length) return first;
  const correction = `上一次的 shots 有 ${first?.shots.length} 个：上面一共 ${segments.length} 段，要逐段对应，不能合并或漏掉。只输出那个 JSON 对象。`;
  const second = await planned(first ? correction : NOT_JSON);
  if (second?.shots.length !== segments.length) throw new Error("规划模型没有逐段回答");
  return second;
}

/** A refused picture is missing, or makes the answer useless where it shall be `whole`. */
function parseLongfilmBeats(reply: string, whole = false): LongfilmBeat[] | null {
  const beats = listOf(objectWithList(reply, "shots")?.shots)
    .map((shot) => entryOf(shot, "prompt"))
    .map((shot) => ({ prompt: pictureOf(shot), line: lineOf(shot) }))
    .filter(({ prompt, line }) => prompt || line);
  const refused = beats.filter(({ prompt }) => isNoPicture(prompt));
  if (refused.length === beats.length || (whole && refused.length > 0)) return null;
  return beats.map((beat) => (refused.includes(beat) ? { ...beat, prompt: "" } : beat));
}

/** `count`: how many there may be; when all of them are wanted, each belongs to a shot by its place. */
async function written(
  ask: Ask,
  system: string,
  lines: string[],
  count: number,
  areAllWanted = false,
): Promise<LongfilmBeat[]> {
  const request = { model: WRITER, system, maxTokens: tokensFor(count) };
  const answer = async (...more: string[]) =>
    (await ask({ ...request, message: [...lines, ...more].join("\n") })).content;
  const first = await answer();
  const beats = parseLongfilmBeats(first, true);
  if (beats) {
    if (!areAllWanted || beats.length === count) return beats;
    // The first is paid for, and better than none.
    const again = parseLongfilmBeats(await answer(NOT_JSON).catch(() => ""), true);
    return again && again.length === count ? again : beats;
  }
  const found = parseLongfilmBeats(await answer(NOT_JSON)) ?? parseLongfilmBeats(first);
  if (!found) throw noPlan();
  return found;
}

/** `context` and `materials`: the texts that are wired in beside the script, and the names of everything else. */
export function requestLongfilmScriptShots(
  ask: Ask,
  script: string,
  total: number,
  modelMax: number,
  { context = "", materials = "" } = {},
) {
  const count = scriptShotCount(total, modelMax);
  // A model counts roughly, and no reader is even. Where the fewest segments will do, it needs no figure.
  const room = count > Math.ceil(total / modelMax) && Math.floor((0.9 * modelMax * script.length) / total);
  const asked = [
    `成片总时长：${total} 秒`,
    `最多切成：${count} 段（按内容需要可以更少，不要为了凑段数把一句话单独拆出去）`,
    `单段上限：${modelMax} 秒${room ? `，念得完大约 ${room} 个字符：line 比这更长，就在句子边界再分一段` : ""}`,
    ...(context ? [`参考资料（只用来想画面，不念）：\n${context}`] : []),
    ...(materials ? [`用户接入的素材（不念）：\n${materials}`] : []),
    "文案：",
    script,
  ];
  return written(ask, LONGFILM_SCRIPT_SYSTEM, asked, count);
}

const eventLine = ({ start, end, title, observed, text, boundary }: ContentEvent, at: number) =>
  [
    `${at + 1}. ${longformClock(start)}–${longformClock(end)}`,
    title,
    observed !== title && observed && `画面：${observed}`,
    text && `台词：${cutTo(text, 40)}`,
    boundary.level === "hard" && "此处换场",
  ]
    .filter(Boolean)
    .join("｜");

/** `wired`: the names of what goes along; the answer tells what each is. */
export async function requestLongfilmRefShots(ask: Ask, idea: string, plan: ShotPlan, wired = "") {
  const materials: Record<string, string> = {};
  async function listen(request: PlanChatRequest) {
    const answer = await ask(request);
    Object.assign(materials, materialsIn(objectWithList(answer.content, "shots")?.materials));
    return answer;
  }
  const spans = longfilmRefFlatShots(plan).map(Math.round);
  const inner = spans.length - plan.shots.length;
  const asked = [
    `参考视频总长：${Math.round(plan.total)} 秒`,
    `会分成 ${plan.shots.length} 次生成${inner > 0 ? `，其中 ${inner} 处切镜会在同一次生成内部用硬切完成` : ""}`,
    `要写 ${spans.length} 个镜头，按顺序给出，每个镜头秒数：${spans.join(" / ")}`,
    `单段上限：${plan.modelMax} 秒`,
    "整片事件时间线：",
    plan.events.map(eventLine).join("\n") || "（没有可用的画面事件，按秒数段落理解）",
    ...(wired ? [`${REF_MATERIALS}\n${wired}`] : []),
    `创意：${idea || "沿用参考视频的画面与运镜，重拍一遍"}`,
  ];
  return { beats: await written(listen, LONGFILM_REF_SYSTEM, asked, spans.length, true), materials };
}
