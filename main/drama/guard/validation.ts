/*
 * Decides whether a tool call may run now, and answers with a refusal for the model to read or
 * with an empty text. validateToolCall looks up the rule for the tool in RULES and hands it the
 * guard, the arguments and the arguments of calls to the same tool already accepted in this step.
 * A rule checks what must come first, such as stages and files read, before it looks at the
 * content, and the first refusal found is the one returned. Most rules just read the guard's
 * state, but the picture rules also write to refusedPictures, which makes the order of their
 * conditions matter.
 */
import { KELVO_VIDEO_CAPS } from "../../../common/models/catalogue";
import { asText, type Fields, trimmedText } from "../../../common/values";
import { normalizeTableRows } from "../../agent/tools/table-rows";
import type { RequestedCall } from "../../agent/types";
import { descriptionOf, detectSameFrameRoleSideConflict } from "../appearance";
import { validateXijuVideoArgs } from "../clips/audit";
import { readyPrompt } from "../clips/normalize";
import { isAudioRef, MAX_XIJU_REF_IMAGES } from "../clips/reading";
import { DIRECT_SECONDS } from "../clips/rules";
import { detectGenreRuleViolation, genreRefusal } from "../genre-rules";
import { analyzeXijuImageCall, isOwnPicture, normaliseRefIds, ofCategory, purposeOf } from "../pictures";
import { CLIP_SECONDS, validateStoryboardTableArgs } from "../storyboard/structure";
import {
  dialogueSnapshotMatches,
  extractNormalizedDialogueRows,
  isStoryboardTable,
} from "../storyboard/table";
import { distinct, hashPromptText } from "../text";
import { insistsOn, isBesideFilm, isOtherShape, pictureKey } from "./beside";
import { missingStagePrereqMessage as missingBefore, readCall } from "./prerequisites";
import { STORYBOARD_MARKERS } from "./questions";
import { tooManyReferences, validateRefRecToolCall } from "./recreation";
import { parseStageNumber, stageMarkersOf } from "./skills";
import { clipOptionsOf, type Guard } from "./state";

/** Whether a call may happen now. Each rule answers the refusal, or an empty text. */
type Rule = (guard: Guard, args: Fields, earlier: Fields[]) => string;

/**
 * Computed once at load: the models whose longest clip reaches DIRECT_SECONDS. takesLong consults
 * it when the generation mode is neither "direct" nor "split".
 */
const DIRECT_30S_MODEL_IDS = new Set(
  Object.keys(KELVO_VIDEO_CAPS).filter((id) => KELVO_VIDEO_CAPS[id].duration.max >= DIRECT_SECONDS),
);

/** Whether one take may hold the whole film, whatever clips its storyboard has. */
export const takesLong = ({ generationMode, videoModelId }: Guard["state"]) =>
  generationMode === "direct" || (generationMode !== "split" && DIRECT_30S_MODEL_IDS.has(videoModelId));

/**
 * Asks for the stage that a file belongs to. Files without a stage number, and runs without a
 * strict sequence, pass at once.
 */
const readSkillFile: Rule = (guard, args, earlier) => {
  const path = asText(args.path);
  // One file covers stages 2 and 3, so its path cannot tell which is meant; the section "Stage 3"
  // makes it count as 3.
  const isSecondHalf =
    guard.isDuanju && /stage2-3-topic-and-script/i.test(path) && args.section === "Stage 3";
  const target = isSecondHalf ? 3 : parseStageNumber(path);
  if (!guard.strictSequence || target === 0) return "";
  // Outside duanju one stage file may be read in a step. With "Stage-04" already accepted, a read
  // of "Stage-05" in the same step is refused.
  if (!guard.isDuanju && earlier.some((read) => /stage(?:-0?)?[1-6]/i.test(asText(read.path)))) {
    return "拦截：每次只能读取当前所处的 1 个分区文件（当前已有其他 Stage 在本轮并行读取），严禁一次性打包读取多个 Stage！";
  }
  // Files accepted earlier in this step are not yet in the state, so their markers are handed
  // along.
  return missingBefore(
    guard,
    target,
    earlier.flatMap((read) => stageMarkersOf(asText(read.path), asText(read.section))),
  );
};

/**
 * The rows are searched as one JSON text, so a breach of the genre's rules is found in whatever
 * column it stands.
 */
const auditDialogue: Rule = (guard, { rows = [] }) =>
  guard.isDuanju
    ? missingBefore(guard, 3) ||
      genreRefusal(detectGenreRuleViolation(JSON.stringify(rows), guard.dramaGenre), "分镜")
    : "";

/**
 * True until stage-03 has been read in a strict run. Baokuan runs are exempt.
 */
const isBeforeStoryboardRules = ({ strictSequence, isBaokuan, state }: Guard) =>
  strictSequence && !isBaokuan && !state.readStages.has("stage-03");

function unauditedStoryboard({
  state,
  strictSequence,
  isDaihuoShipin,
  stageFiles,
  stageFileSkillId,
}: Guard): string {
  // The order must match STORYBOARD_MARKERS, since the filter below looks up the marker by index.
  // For daihuo-shipin both places name the same file, and distinct keeps the refusal from naming
  // it twice.
  const papers = [stageFiles[3], isDaihuoShipin ? stageFiles[3] : "references/dialogue-qc.md"];
  const unread = distinct(
    papers.filter((_, index) => strictSequence && !state.readStages.has(STORYBOARD_MARKERS[index])),
  );
  if (unread.length > 0) {
    return `拦截：Stage 3 落盘分镜前必须先读取${isDaihuoShipin ? "分镜与质检规范" : "双审规范"}（${unread.join(" 与 ")}），完成结构审查与台词质检后再调用 canvas_write_table！请立刻调用 read_skill_file(id="${stageFileSkillId}", path=...) 读取。`;
  }
  // Reading comes before the audit: this is reached when no required file is left unread.
  return state.auditedDialogue
    ? ""
    : "拦截：落盘分镜前请先调用 audit_dialogue 对台词做一遍「台词质检」（检查因果视角是否倒挂、反派是否秒变乖检讨、口语人话感、语速与前40%节奏），如有问题先改写并通过后再调用 canvas_write_table 落盘！";
}

/**
 * Checks a duanju table in order: stage, then files and audit for a first storyboard, then the
 * form of the rows, then the structure. Once wroteStoryboard is set, the files and the general
 * audit are no longer asked for, but the comparison with audited lines below still applies.
 */
const writeDramaTable: Rule = (guard, args) => {
  const { wroteStoryboard, auditedDialogueAny, auditedDialogueSnapshots: audited } = guard.state;
  const { rows, error } = normalizeTableRows(args.columns, args.rows);
  const refusal =
    missingBefore(guard, 3) ||
    (!wroteStoryboard && unauditedStoryboard(guard)) ||
    error ||
    validateStoryboardTableArgs({ ...args, rows }, guard);
  // The comparison needs something to compare with: it is skipped when everything counts as
  // audited, when no snapshot is stored, or when the table is not a storyboard.
  if (refusal || auditedDialogueAny || audited.length === 0 || !isStoryboardTable(args)) return refusal;
  // Taken from the normalized rows, as the stored snapshots are, so that a mere difference in form
  // does not count as a rewrite.
  const snapshot = extractNormalizedDialogueRows(rows, args.columns);
  if (audited.some((stored) => dialogueSnapshotMatches(snapshot, stored))) return "";
  return "拦截：当前待落盘的分镜台词与已通过 audit_dialogue 质检的版本不一致（疑似用简化样例过审或重写后未复检）！请先将最新完整 rows 传入 audit_dialogue 质检通过（passed: true）后再调用 canvas_write_table。";
};

/**
 * Duanju tables have their own rule. For the others no table may be written before stage-03 is
 * read; a missing earlier stage is named first, and the general refusal follows when none is
 * missing.
 */
const writeTable: Rule = (guard, args, earlier) => {
  if (guard.isDuanju) return writeDramaTable(guard, args, earlier);
  if (isBeforeStoryboardRules(guard)) {
    return (
      missingBefore(guard, 3) ||
      "拦截：Stage-01/02 不在画布写表格，请先完成当前阶段 question 确认并读取 Stage-03 再写分镜表。"
    );
  }
  // Here directMode follows the chosen generation mode alone, not the length the model could
  // reach.
  return validateStoryboardTableArgs(args, { ...guard, directMode: guard.state.generationMode === "direct" });
};

/**
 * Catches outlines and diagnoses put on the canvas too early. Title, prompt and content are
 * searched together for Markdown signs or telltale words; a plain note passes.
 */
const writeNode: Rule = (guard, { title, prompt, content }) =>
  isBeforeStoryboardRules(guard) &&
  /[#*]|<br>|诊断|卖点|大纲|分镜/.test([title, prompt, content].map(asText).join(" "))
    ? "拦截：Stage-01/02 禁令——严禁向画布写入长篇诊断/大纲文本卡片，请直接在 question 对话框中让用户确认选项！"
    : "";

/**
 * Without skills available nothing can be read, so nothing is demanded.
 */
const hasNotRead = ({ skillsAvailable, state }: Guard, marker: string) =>
  skillsAvailable && !state.readStages.has(marker);

/** Unless it was refused for that before. */
function isWrongShape(guard: Guard, args: Fields): boolean {
  // Vertical passes at once. Another shape passes when insistsOn accepts it; all else is recorded
  // and refused. The record belongs to the refusal, whose text tells the model that the same call
  // may be submitted again.
  if (args.ratio === "9:16" || (isOtherShape(args.ratio) && insistsOn(guard, args))) return false;
  guard.refusedPictures.add(pictureKey(args));
  return true;
}

/** A picture that the later stages cannot use would be paid for in vain. */
const filmPicture: Rule = (guard, args, earlier) => {
  const { generatedImages: images, attachmentImageIds, customRatio } = guard.state;
  // Baokuan runs stop here: beyond the stage order none of the picture rules below apply to them.
  const missing = missingBefore(guard, 4);
  if (missing || guard.isBaokuan) return missing;
  if (hasNotRead(guard, "stage-04"))
    return `拦截：尚未读取分区 4 规范文件！调用 generate_image 之前，必须先调用 ${readCall(guard, 4)} 加载生图规范。`;
  const { title, prompt, category } = analyzeXijuImageCall(args, images, attachmentImageIds);
  // isWrongShape records what it refuses, so customRatio is tested first and leaves no record.
  if (!customRatio && isWrongShape(guard, args))
    return `拦截：「${title}」的画幅必须是竖屏，请给 generate_image 传 ratio: "9:16"。用户要的就是其他画幅时，原样再提交一次。`;
  // Without a title of its own another picture would take its place, and a cover is drawn from the film's pictures, too.
  if (category === "other" || !trimmedText(args.title) || (category === "keyframe" && isOwnPicture(title))) {
    return `拦截：从标题「${title}」看不出这是哪类资产，请改用「角色_1_主角<名字>」「角色_2_<名字>」「场景_2A」「产品_1」或「Clip01_KF1_起幅」这样的标题后重新调用 generate_image。`;
  }
  // Just this step is compared. A title from an earlier step is allowed, as that is how a picture
  // is drawn anew.
  if (earlier.some((call) => trimmedText(call.title) === title))
    return `拦截：本轮已经有一张「${title}」，同名图片会互相顶替。请给每张图不同的标题。`;
  // A keyframe in a strict run needs at least one character and one scene already recorded; one
  // kind alone is not enough.
  const lacksBase =
    ofCategory(images, "base_character").length === 0 || ofCategory(images, "base_scene").length === 0;
  if (category === "keyframe" && lacksBase && guard.strictSequence) {
    return `拦截：关键帧「${title}」要以角色白底图和场景空镜为参考。请先用 generate_image 生成这两类基座，拿到 node_id 后在下一步生成关键帧。`;
  }
  const conflict = detectSameFrameRoleSideConflict(prompt, images);
  if (conflict) {
    return `拦截：「${title}」把「${conflict.role}」同时写在画面左侧（${conflict.leftClause}）和右侧（${conflict.rightClause}），会画出两个人。请只保留一个位置后重新调用 generate_image。`;
  }
  // The goods of today are what is sold in another age.
  if (category === "base_product") return "";
  // What the user said and what the product pictures show go along with the anachronism check, so
  // that the goods on sale can be told from things foreign to the period.
  const product = [guard.said, ...ofCategory(images, "base_product").map(descriptionOf)].join("\n");
  const world = { checkAnachronism: true, product };
  return genreRefusal(detectGenreRuleViolation(prompt, guard.dramaGenre, world));
};

/** Called like one of the finished film's, it may be meant to take its place. */
function takesPlace({ isFilmed, state }: Guard, args: Fields): boolean {
  const title = trimmedText(args.title);
  // Titles are compared by purpose where they have one: "角色_1_主角林晚" becomes "角色-1-林晚", and
  // "Clip01_KF1_起幅" becomes "clip1-kf1". A new description after the mark thus still names the
  // same picture.
  const purpose = purposeOf(title) || title;
  const own = state.generatedImages.filter(({ category }) => category !== "other");
  return isFilmed && own.some((image) => [image.title, purposeOf(image.title)].includes(purpose));
}

/** What no film needs may be a cover that its user has ordered. Then the model has only to say so. */
const generateImage: Rule = (guard, args, earlier) => {
  // A picture beside the film skips the stage rules. Its one hurdle is a film picture's name in
  // the wrong shape, and takesPlace goes first because isWrongShape leaves a record.
  if (isBesideFilm(guard, args))
    return takesPlace(guard, args) && isWrongShape(guard, args)
      ? `拦截：「${trimmedText(args.title)}」和片子里的图同名。要换掉片子里的那张，就传 ratio: "9:16"；用户要的是片子以外的图（例如海报、封面），就原样再提交一次。`
      : "";
  const [title, refusal] = [trimmedText(args.title), filmPicture(guard, args, earlier)];
  // The way out is offered just for a title that fits no film picture. A refused character or
  // keyframe gets the plain refusal.
  if (!refusal || !title || !isOwnPicture(title)) return refusal;
  // Recorded with the offer, for the same call to be recognized when it comes again.
  guard.refusedPictures.add(pictureKey(args));
  return `${refusal}用户要的是片子以外的图（例如封面）时，原样再提交一次。`;
};

/**
 * Refused while three things hold: the run is duanju, the user has not asked for audio, and the
 * film is not finished.
 */
const generateAudio: Rule = ({ isDuanju, explicitAudioRequested, isFilmed }) =>
  isDuanju && !explicitAudioRequested && !isFilmed
    ? "拦截：短剧带货无需预先调用 generate_audio 生成参考音频！H3 视频模型会在视频里直接生成立体声对白与拟音，画布的多段并发生成会取第 1 段的原声来锁定后续分段的音色。请直接继续视觉基座与逐镜单帧关键帧。"
    : "";

const auditClips: Rule = (guard) => {
  const unread = `拦截：尚未读取分区 5 规范文件！调用 audit_video_prompt 之前，必须先调用 read_skill_file(id="${guard.activeSkillId}", path="${guard.stageFiles[5]}") 加载 Stage 6 编译规范。`;
  // The missing stage is named before the unread file, so the model is sent to the earliest gap.
  return guard.isDuanju ? missingBefore(guard, 5) || (hasNotRead(guard, "stage-05") ? unread : "") : "";
};

function unauditedBatch({ isDuanju, state }: Guard): string {
  if (!isDuanju)
    return "拦截：generate_video 的 audited:true 批量落盘仅支持 duanju-daihuo / daihuo-shipin 流程，请传入完整参数直接建点。";
  // A batch sends no prompt of its own; it draws on clips that have passed, so there must be at
  // least one.
  if (state.auditedVideoClips.size > 0) return "";
  return "拦截（视频提示词未审查）：当前没有可复用的已过审分段缓存！请先调用 audit_video_prompt 审查通过（passed: true）后再调用 generate_video({ audited: true, segment_group })。";
}

function unauditedPrompt(
  { state: { auditedVideoAny, auditedVideoHashes: hashes } }: Guard,
  ...forms: string[]
): string {
  // Both the prompt as given and its readied form are tried, because either may be the text whose
  // hash was stored. One match is enough.
  if (auditedVideoAny || forms.some((form) => hashes.has(hashPromptText(form)))) return "";
  // Tells a prompt altered after its audit from a film where nothing has been audited yet.
  const reason =
    hashes.size > 0
      ? "当前 generate_video 传入的 prompt 与已通过 audit_video_prompt 审查的版本不一致（修改后未重审）"
      : "短剧带货 Stage 6 提交 generate_video 前，必须先调用免费工具 audit_video_prompt 对全部视频提示词执行「视频提示词审查」（检查六字段纯英文、中英文否定词反噬、说话人绑定、泼洒起因、参考图漏传、语速与尾镜防截断）";
  return `拦截（视频提示词未审查）：${reason}！请先调用 audit_video_prompt 审查通过（passed: true）后再提交 generate_video。`;
}

function wrongReferences({ isRiju, state }: Guard, args: Fields): string {
  const refs = normaliseRefIds(args.reference_node_ids);
  // Audio references do not fill picture slots, yet they count in the total that tooManyReferences
  // receives.
  const images = refs.filter((id) => !isAudioRef(id, state.audioNodeIds)).length;
  // Riju needs the full number of pictures, so fewer than MAX_XIJU_REF_IMAGES is refused there;
  // other runs are checked for the upper limits alone.
  if (!isRiju || images >= MAX_XIJU_REF_IMAGES) return tooManyReferences(images, refs.length);
  return `拦截：日剧广告要求每段视频节点固定传入 9 张参考图（当前仅传入 ${images} 张）！除角色白底、场景空镜、（含品段）产品图外，其余槽位必须用本段专属关键参考帧补满至 9 张（如还缺关键帧，请先调用 generate_image 补齐后再建视频节点）。`;
}

const generateVideo: Rule = (guard, args) => {
  const missing = missingBefore(guard, 5);
  if (missing) return missing;
  if (!guard.isBaokuan && hasNotRead(guard, "stage-05")) {
    return `拦截：尚未读取分区 5 规范文件！调用 generate_video 之前，必须先调用 ${readCall(guard, 5)} 加载视频提示词编译规范。`;
  }
  // Must come before the prompt checks, which would refuse a batch for its missing prompt.
  if (args.audited === true) return unauditedBatch(guard);
  const given = trimmedText(args.prompt);
  const clip = clipOptionsOf(guard);
  const prompt = guard.isDuanju ? readyPrompt(given, clip) : given;
  // A clip beyond the usual maximum is judged as a direct take if the mode or model allows one.
  // Missing seconds become NaN, which compares as false.
  const isLongTake = takesLong(guard.state) && Number(args.seconds) > CLIP_SECONDS.max;
  const options = { ...clip, directMode: clip.directMode || isLongTake };
  // The audit comes first, then the references, then the clip itself. The last check gets the
  // readied prompt in place of the given one.
  return (
    (guard.isDuanju && unauditedPrompt(guard, given, prompt)) ||
    wrongReferences(guard, args) ||
    validateXijuVideoArgs({ ...args, prompt }, options)
  );
};

/**
 * Tools without an entry pass freely. A new tool that must wait for a stage needs its rule here.
 */
const RULES = new Map<string, Rule>([
  ["read_skill_file", readSkillFile],
  ["audit_dialogue", auditDialogue],
  ["canvas_write_table", writeTable],
  ["canvas_write_node", writeNode],
  ["generate_image", generateImage],
  ["generate_audio", generateAudio],
  ["stitch_image_grid", (guard) => missingBefore(guard, 4)],
  ["audit_video_prompt", auditClips],
  ["generate_video", generateVideo],
]);

/** `accepted` holds the calls of the same step that were let through before this one. */
export function validateToolCall(
  guard: Guard,
  tool: string,
  args: Fields,
  accepted: readonly RequestedCall[] = [],
): string {
  // Recreation runs have rules of their own and never reach the table, whether the guard is active
  // or not.
  if (guard.isRefRec) return validateRefRecToolCall(guard.state, tool, args);
  const earlier = accepted.filter((call) => call.tool === tool).map((call) => call.args);
  // An inactive guard gives false and an unlisted tool undefined; both become the empty text that
  // means "go ahead".
  return (guard.active && RULES.get(tool)?.(guard, args, earlier)) || "";
}

/**
 * Empty once the film is finished or when no drama skill is active, so that delegating is possible
 * again.
 */
export const checkDelegate = ({ active, isFilmed, activeSkillLabel, activeSkillId }: Guard) =>
  active && !isFilmed
    ? `${activeSkillLabel}（${activeSkillId}）是纯画布图片/音频/视频创作工作流，严禁调用 delegate_code_task。请直接调用 read_skill_file 读取当前分区文件（如 stages/Stage-04_Kelvo三类图片资产生成.md），再使用 generate_image / generate_video 等画布工具。`
    : "";
