/*
 * Builds a template from the results of splitting, transcribing and measuring a film, any of which
 * may be missing. The length is settled first, then cuts within it give the spans, and each span
 * gathers its lines by time, its measured shot by overlap and its cast by number. Those shots also
 * supply the text of the prompt and the fallback for the pain point. The result goes through
 * normalizeTemplateRecord, which fills the remaining fields, so the defaults here are just those
 * that depend on the film.
 */
import type { BuildRequest, TemplateShot, ViralTemplate } from "../../common/records/viral";
import { stretchesOf } from "../../common/seconds";
import {
  asNumber,
  at,
  clamp,
  type Fields,
  fieldsOf,
  listOf,
  recordsOf,
  tenths,
  trimmedText,
} from "../../common/values";
import { normalizeTemplateRecord } from "./template";

/** A film without cuts is still told in steps. */
function evenBeats(length: number): number[] {
  // Aims at a beat about every 3.5 seconds, with two to five beats and a step held between 2.5 and
  // 4.5. For 15 s: 15 / 3.5 rounds to 4, the step is 3.75, and the cuts are 3.8, 7.5 and 11.3. For
  // 30 s the step is capped at 4.5, so there are more than five beats. Films of 6 s or less get no
  // cut, and none falls in the last second.
  const step = clamp(length / clamp(Math.round(length / 3.5), 2, 5), 2.5, 4.5);
  const cuts: number[] = [];
  for (let beat = 1; length > 6 && beat * step < length - 1; beat += 1) cuts.push(tenths(beat * step));
  return cuts;
}

/** The engine cuts more finely than the template, so its shots have other numbers. */
function measuredShot(shots: Fields[], start: number, end: number, place: number): Fields {
  // Shots without a usable time span can only be matched by number or, failing that, by position.
  // As soon as one has times, time alone decides.
  const timed = shots.filter((shot) => asNumber(shot.end) > asNumber(shot.start));
  if (timed.length === 0)
    return shots.find((shot) => (shot.shot ?? shot.index) === place + 1) ?? shots[place] ?? {};
  const overlap = (shot: Fields) => Math.min(end, asNumber(shot.end)) - Math.max(start, asNumber(shot.start));
  // For a span of 0 to 4, a shot of 0 to 0.5 overlaps by 0.5 and one of 0.5 to 4 by 3.5, so the
  // second wins. On a tie the earlier stays. Spans that lie apart give a negative overlap, hence
  // the check for more than zero.
  const most = timed.reduce((best, shot) => (overlap(shot) > overlap(best) ? shot : best));
  return overlap(most) > 0 ? most : {};
}

/**
 * Without a shot number it gives the names of all entries; with one, only of those whose frames
 * list that number.
 */
const namesOf = (entries: unknown, shot?: number) =>
  recordsOf(entries)
    .filter(({ frames }) => shot === undefined || listOf(frames).includes(shot))
    .map(({ name }) => trimmedText(name))
    .filter(Boolean);

/** `seen` is the shot's number in the cast. */
function visualOf(cast: Fields, seen: number, shot: number): string {
  // The order of these keys is the order in the sentence: scene, people, goods. A kind without
  // names in this shot is left out.
  const kinds = { 场景: cast.scenes, 人物: cast.roles, 商品: cast.products };
  const told = Object.entries(kinds).flatMap(([kind, entries]) => {
    const names = namesOf(entries, seen).join("、");
    return names ? `${kind}：${names}` : [];
  });
  return told.length > 0 ? `${told.join("；")}，展示主体动作与产品细节` : `第 ${shot} 镜画面展示`;
}

function shotsOf(
  { splitResult, transcriptResult, reverseResult }: BuildRequest,
  length: number,
): TemplateShot[] {
  const cast = fieldsOf(at(splitResult, "cast"));
  const found = listOf(at(splitResult, "cuts")).map(Number);
  // Cuts within 0.2 s of either end would leave a sliver of a shot. Text that is not a number has
  // become NaN, which fails both comparisons, so it is gone before the sort. For 9 s, [7, "x", 2]
  // gives 2 and 7.
  const cuts = found.filter((cut) => cut > 0.2 && cut < length - 0.2).sort((a, b) => a - b);
  const spans = stretchesOf(cuts.length > 0 ? cuts : evenBeats(length), length);
  return spans.map((span, place) => {
    const [start, end, isLast] = [tenths(span.start), tenths(span.end), place === spans.length - 1];
    const lines = recordsOf(at(transcriptResult, "segments")).filter((line) => {
      // A line belongs to the shot that holds its middle; one without an end counts by its start.
      const middle = (asNumber(line.start) + asNumber(line.end ?? line.start)) / 2;
      // Both edges sit 0.05 s before the cut, so neighbouring shots don't share a line. With a cut
      // at 4, a line from 3.9 to 4.04 has its middle at 3.97 and goes to the second shot. The last
      // shot also takes lines up to 0.5 s past the end.
      return middle >= start - 0.05 && (isLast ? middle <= end + 0.5 : middle < end - 0.05);
    });
    const said = lines.map(({ text }) => trimmedText(text)).filter(Boolean);
    // The beats of one take show what was seen in it.
    const seen = cuts.length > 0 ? place : 0;
    const measured = measuredShot(recordsOf(at(reverseResult, "shots")), start, end, place);
    // Transcript lines win over the dialogue found in the cast. The measured camera may be plain
    // text or a record with primitiveZh. In a film of one shot the opening label wins over the
    // closing one.
    return {
      index: place + 1,
      startSec: start,
      endSec: end,
      durationSec: end - start,
      sceneType: place === 0 ? "开场钩子" : isLast ? "结尾转化" : "卖点展示",
      visual: trimmedText(at(cast, "analysis", "shotVisuals", seen)) || visualOf(cast, seen + 1, place + 1),
      camera: trimmedText(measured.camera) || trimmedText(at(measured.camera, "primitiveZh")),
      spoken: said.join(" ") || trimmedText(at(cast, "analysis", "shotDialogues", place)),
      frameMediaUrl: trimmedText(at(splitResult, "frames", seen, "mediaUrl")),
      productionType: trimmedText(measured.labelZh || measured.label),
    };
  });
}

const scriptLines = ({ index, startSec, endSec, sceneType, visual, spoken }: TemplateShot) => [
  `Shot ${index}:`,
  `  - 时长: ${startSec.toFixed(1)}sec - ${endSec.toFixed(1)}sec`,
  `  - 镜头类型: ${sceneType}`,
  `  - 画面: ${visual}`,
  ...(spoken ? [`  - 口播: ${spoken}`] : []),
];

/** Lays what was found of a film onto one time line; no model is asked. */
export function buildTemplateFromDeconstruct(request: BuildRequest): ViralTemplate {
  const { splitResult, transcriptResult } = request;
  // The first value that is not empty or zero counts. Anything that does not make a finite number
  // becomes 15, and the length is at least 1.
  const told = request.durationSec || at(splitResult, "durationSec") || at(transcriptResult, "duration");
  const length = Math.max(1, Number.isFinite(Number(told)) ? Number(told) || 15 : 15);
  const shots = shotsOf(request, length);
  const cast = fieldsOf(at(splitResult, "cast"));
  const [hook, rhythm, conclusion] = ["hook", "rhythm", "protagonistSummary"].map((name) =>
    trimmedText(at(cast, "analysis", name)),
  );
  const [roles, products, scenes] = [cast.roles, cast.products, cast.scenes].map((entries) =>
    namesOf(entries),
  );
  const [people, places] = [conclusion || roles.join("、"), scenes.join("、")];
  // One Chinese character is enough to choose the market, from which the normalizer derives
  // language and region. The title is consulted only when there is no transcript text, so an
  // English transcript under a Chinese title gives "us".
  const isChinese = /[\u4e00-\u9fff]/.test(
    trimmedText(at(transcriptResult, "text")) || trimmedText(request.title),
  );
  const prompt = [
    `[风格]: ${rhythm || "高转化短视频实拍带货风"}`,
    `[环境]: ${places || "真实生活使用场景"}`,
    `[人物]: ${people || "真实产品体验官"}`,
    "",
    "[Shots]",
    ...shots.flatMap(scriptLines),
  ].join("\n");
  // A film in which no roles were found is marked as hands only; otherwise both fields stay unset
  // and take the normalizer's defaults. The first shot can be read without a check because the
  // time line has at least one span.
  return normalizeTemplateRecord({
    title: trimmedText(request.title) || "链接拆解爆款模板",
    market: isChinese ? "cn" : "us",
    category: request.category,
    ...(roles.length === 0 && { videoType: "hands-only-demo", presenter: "hands-only" }),
    durationSec: length,
    sourceUrl: request.sourceUrl,
    localVideoUrl: request.localVideoUrl,
    painPoint: hook || shots[0].spoken || "痛点与效果强对比开场",
    keyVisuals: [...products, ...scenes, ...roles].slice(0, 10),
    style: rhythm || "高转化短视频带货节奏",
    environment: places || "贴近日常的真实生活场景",
    camera: "竖屏 9:16 主体居中构图，景别随卖点递进切换",
    lighting: "明亮自然真实光影",
    character: people || "产品演示者",
    bgm: "轻快贴合节奏的背景配乐，人声清晰",
    promptZh: prompt,
    promptEn: prompt,
    shots,
  });
}
