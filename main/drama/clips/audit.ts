/*
 * Judges the arguments of `generate_video` in two ways. The gate, `validateXijuVideoArgs`, takes
 * one call and answers with a single refusal text, asking the general refusals first and the drama
 * checks only after them. The audit, `auditVideoPrompt`, takes a list of clips and gathers all
 * issues of each one, running the drama checks first and then adding form, refusal and preflight
 * findings that are not told yet. Both turn raw arguments into a `Clip` with `readClip`, and
 * neither keeps state between calls.
 */
import { asText, fieldsOf, listOf } from "../../../common/values";
import { preflightVideoPrompt } from "../../agent/generation/prompt-guard";
import { titleInFilm } from "../pictures";
import { positive } from "../text";
import { type ClipIssue, issue } from "./issues";
import { readyPrompt } from "./normalize";
import { bindings, missingReferences, plannedLength } from "./picture-checks";
import { type Clip, type ClipOptions, readClip } from "./reading";
import { clipRefusals } from "./rules";
import { cadence, contradictions, language, speech } from "./wording-checks";

/**
 * The order matters to the gate, which reports only the first issue found: a clip that fails both
 * `language` and `cadence` is refused for its language.
 */
const CHECKS = [language, speech, missingReferences, contradictions, cadence, bindings, plannedLength];

const WRITE_HINT =
  "全部 Clip 已通过审查；请直接调用 generate_video({ audited: true, segment_group }) 一键将过审全部分段写入画布，无需重写长提示词。";
const CHECKLIST = [
  "1. 六字段纯英文结构 + [Shot N] At 00:xx.xxx 时间轴齐全（non_diegetic_music 为 N/A）",
  "2. 无中英文否定词反噬（无「没有毛屑纸渣」「without lint」「不出现字幕花字」「no subtitles」）",
  "3. 每句台词显式绑定 <Subject N> 说话人，绝无「她说/他说」裸代词串嘴",
  "4. 泼洒/碰撞事故写明物理碰撞起因，出镜角色与商品参考图无漏传、无凭空加围裙/改服装",
  "5. 语速按 4.2–5.5 字/秒（1.3x 短剧快节奏）推进，无慢速朗读词、无尾镜省略号停顿与 Stage 3 篡改",
];

const ownIssues = (clip: Clip): ClipIssue[] => CHECKS.flatMap((check) => [...check(clip)]);

/** Why one call of `generate_video` may not run; empty when it may. */
export function validateXijuVideoArgs(args: Record<string, unknown>, options: ClipOptions): string {
  const clip = readClip(args, options);
  const [refusal = ""] = clipRefusals(clip);
  // The drama checks are skipped when a refusal stands already or the call is no drama. `first` is
  // then undefined and the refusal is returned, which is empty for a clip that may run.
  const [first] = refusal || !options.isDuanju ? [] : ownIssues(clip);
  return first
    ? `拦截（视频提示词审查未通过 · ${first.issue_type}）：${first.reason}。修改建议：${first.suggestion}`
    : refusal;
}

/**
 * Titles such as 第2段, 段03, 续段 or "part 2" mark a later segment; 第1段 does not.
 */
const CONTINUATION = /第\s*0?[2-9]\s*段|段\s*0?[2-9](?!\d)|续段|(?:part|segment)\s*0?[2-9]/i;

function* formIssues({ title, prompt, segmentIndex, refs, imageRefs, missingFields, shots, options }: Clip) {
  const continues = segmentIndex >= 2 || CONTINUATION.test(title) || prompt.includes("【参考音频说明】");
  // Equal counts mean that every reference is an image, so no voice sample is bound. With four
  // images among five references the clip passes here.
  if (options.audioNodeIds?.size && continues && refs.length === imageRefs.length) {
    yield issue(
      "V09 续段未绑定已提取音色",
      "当前画布已存在提取的音色参考音频，但续段视频节点未把对应 .wav / audio node_id 传入 reference_node_ids",
      "确保续段挂入提取的音色样本或走分组「并发生成」自动锁音色",
    );
  }
  if (missingFields.length > 0) {
    yield issue(
      "V01 缺少 H3 六字段",
      `视频提示词缺少必填英文字段：${missingFields.join("、")}`,
      "严格按 subject_definitions / summary / retention_analysis / detailed_description / overall_soundscape / non_diegetic_music 六字段完整输出",
    );
  }
  if (shots.length === 0) {
    yield issue(
      "V01 缺少逐镜时间戳轴",
      "detailed_description 未使用 [Shot 1] ... [Shot 2] At 00:03.200 ... 分镜时间轴格式",
      "按每 2.5–4.5s 一个 [Shot N] At 00:xx.xxx 拆清画面与台词起止时刻",
    );
  }
}

/** What the node itself would be refused for is told here already, and nothing twice. */
function allIssues(clip: Clip): ClipIssue[] {
  const { prompt, title, seconds, dialogueLines, imageRefs, options } = clip;
  // An empty prompt ends the audit of this clip with one issue; the other checks would only add
  // complaints about fields that cannot be there.
  if (!prompt)
    return [issue("V01 空视频提示词", "prompt 不能为空", "按 H3 六字段纯英文模板填写完整视频提示词")];
  const issues = [...ownIssues(clip), ...formIssues(clip)];
  // A text is old when it contains the first 12 characters of a reason already listed. The closure
  // reads `issues` as it grows, so a refusal pushed a moment ago also counts.
  const isNews = (text: string) =>
    text !== "" && !issues.some(({ reason }) => text.includes(reason.slice(0, 12)));

  for (const refusal of clipRefusals(clip)) {
    // Cuts the lead-in up to the first full-width colon: "拦截（甲）：乙" becomes "乙".
    const text = refusal.replace(/^拦截[^：]*：/, "").trim();
    if (isNews(text))
      issues.push(
        issue("V10 Stage 6 结构/语速/台词红线", text, "按上述报错逐项修正后重新调用 audit_video_prompt"),
      );
  }
  const refs = imageRefs.map((id) => ({ id, title: titleInFilm(id, options) ?? id, type: "image" }));
  for (const { code, message, hint } of preflightVideoPrompt({ prompt, refs, seconds, dialogueLines, title })
    .errors) {
    // These two preflight errors are worded differently from the issues that cover them, so the
    // comparison in `isNews` would miss them.
    const isTold = issues.some(
      (told) =>
        (code === "R07" && told.code === "V02") || (code === "R09" && /7400|安全上限/.test(told.reason)),
    );
    if (!isTold && isNews(message))
      issues.push(
        issue(`${code} 视频预检校验`, message, hint || "按上述报错修正后重新调用 audit_video_prompt"),
      );
  }
  return issues;
}

/** A call audits a list of clips, or is one clip itself. */
export const clipsOf = (args: Record<string, unknown>) =>
  listOf(args.clips).length > 0 ? listOf(args.clips).map(fieldsOf) : [args];
/**
 * A rounded index of 0 gives way to the place in the list, so a second clip without an index is
 * segment 2.
 */
const segmentIndexOf = (clip: Record<string, unknown>, index: number) =>
  Math.round(positive(clip.segment_index)) || index + 1;

/** Tells all that is wrong with each clip, and never fails. */
export function auditVideoPrompt(args: Record<string, unknown>, options: ClipOptions = {}) {
  const clips = clipsOf(args).map((given, index) => {
    const prompt = readyPrompt(asText(given.prompt), options);
    const place = { clip_index: index + 1, segment_index: segmentIndexOf(given, index) };
    // `isDuanju` comes last and overrides the caller's value: the audit reads each clip as a
    // drama.
    const found = allIssues(readClip({ ...given, prompt }, { ...options, isDuanju: true }));
    return { place, title: asText(given.title) || `Clip ${index + 1}`, found };
  });
  const passed_clips = clips
    .filter(({ found }) => found.length === 0)
    .map(({ place, title }) => ({ ...place, title }));
  // `clipsOf` returns at least one clip, so an empty list cannot pass by having nothing to fail.
  const passed = passed_clips.length === clips.length;
  const segments = passed_clips.map(({ segment_index }) => segment_index).join(", ");
  const partialPassHint = `本次已有 ${passed_clips.length} 个 Clip 通过并已缓存（segment_index: ${segments}），下轮只需针对未通过的片段修改重审即可。`;
  // `ok` says that the audit ran, `passed` gives the verdict. Spreading `false` adds no key, so
  // each hint is there only when its condition holds.
  return {
    ok: true as const,
    passed,
    checked_clips: clips.length,
    passed_clips,
    failed_clip_indices: clips.filter(({ found }) => found.length > 0).map(({ place }) => place.clip_index),
    issues: clips.flatMap(({ place, title, found }) =>
      found.map((one) => ({ ...place, clip_title: title, ...one })),
    ),
    ...(passed && { writeHint: WRITE_HINT }),
    ...(!passed && passed_clips.length > 0 && { partialPassHint }),
    review_checklist: CHECKLIST,
  };
}

export type VideoAuditReport = ReturnType<typeof auditVideoPrompt>;
