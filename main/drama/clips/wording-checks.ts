/*
 * Judges the wording of one clip's prompt and yields an issue, with its code, what was found and a
 * cure, wherever a pattern is met. The four exported generators are independent: they read the
 * Clip, keep nothing between calls, and work only as the caller draws from them. Patterns come
 * from ./words, and so do some of the texts offered as cures, so the two must keep agreeing. The
 * speech checks go shot by shot and hand the last shot, if it has lines, to the tail checks
 * together with its computed length; a prompt without shots is judged as a whole instead.
 */
import { descriptionOf } from "../appearance";
import { type ImageCategory, ofCategory } from "../pictures";
import { countInternalDialoguePauses } from "../storyboard/lines";
import { distinct, found, foundAll, roundTo } from "../text";
import { DUANJU_TAIL_OPENING_PAUSE_RE, peaceIn } from "../words";
import { issue } from "./issues";
import type { Clip, PromptShot } from "./reading";
import * as words from "./words";

/** Checks of what a prompt says: words that the video model takes the wrong way, and lines that it would cut off. */

const UNKNOWN_SECONDS = 12;

export function* language({ wording, visual, unquotedDetail }: Clip) {
  const chinese = visual.replace(/@图\s*\d+/g, "").match(/[\u4e00-\u9fff]/g)?.length ?? 0;
  if (chinese >= 25) {
    yield issue(
      "V01 非台词画面未用英文",
      `summary / detailed_description 引号外仍有 ${chinese} 个中文汉字（易触发模型乱画中文文字、串角或跳过英文音画控制）`,
      "除 <d>/引号内的中文台词与 @图N、<Subject N> 外，画面动作、运镜与声景描写必须全部使用影视工业级英文",
    );
  }
  // This check and the next are separate, so a prompt that negates subtitles in both languages
  // gets two V02 issues. The statement offered as the cure must match neither pattern, or
  // following the advice would raise the issue again.
  const negation = found(words.DUANJU_CN_NEG_SUBTITLE_RE, wording);
  if (negation) {
    yield issue(
      "V02 中文否定词反噬",
      `出现「${negation}」等中文否定字样（H3 会反向在画面印出乱码花字/字幕）`,
      `删去所有「不出现字幕/花字/促销贴纸」，改为纯英文正向洁净声明「${words.CLEAN_LENS_STATEMENT_EN}」`,
    );
  }
  const trigger = found(words.DUANJU_SUBTITLE_NEG_TRIGGER_RE, wording);
  if (trigger) {
    yield issue(
      "V02 字幕触发词反噬",
      `出现「${trigger}」（提示词中写出 subtitles/captions/pop-up fancy text 等词根，即使前有 devoid/free of 也会激活 H3 马赛克字幕先验）`,
      `删去含 subtitles/captions 的否定声明，改用纯正向洁净声明「${words.CLEAN_LENS_STATEMENT_EN}」`,
    );
  }
  // Repeats count towards the limit: four times the same whoosh is four hits, although the message
  // then names that sound once.
  const hits = foundAll(words.DUANJU_HEAVY_SFX_RE, unquotedDetail);
  if (hits.length >= 4) {
    yield issue(
      "V10 瞬态重音音效过载",
      `单段 detailed_description 塞入了 ${hits.length} 处重型冲击/破风音效（${distinct(hits).slice(0, 4).join(" / ")}），会导致普通切镜轰鸣刺耳并污染第 1 段音色提取`,
      "每段 Clip 将 Layer 1/2 重型瞬态音效克制在 1–2 处核心戏剧卡点（拍桌/泼洒/打脸定格），其余切镜留给自然动作拟音与纯净人声",
    );
  }
  const lint = found(words.DUANJU_NEG_LINT_VISUAL_RE, visual);
  if (lint) {
    yield issue(
      "V02 画面否定词反噬",
      `非台词画面正文出现了「${lint}」（生成模型会把“毛屑/纸渣/lint”实体反画到画面里，直接毁掉不掉屑卖点）`,
      "禁止在画面描写中提及 lint/shreds/毛屑/纸渣 等否定词，改为正向洁净结果描写（如「the fabric surface turns smooth, spotless, and intact」或「the sheet stays completely intact and fiber-clean」）",
    );
  }
}

/**
 * A spill is reported only when it is seen, somebody cries out about it, and nothing seen explains
 * it. The patterns have no g flag, so test keeps no position and can run on one shot after
 * another.
 */
const spillsByItself = (seen: string, spoken: string) =>
  words.DUANJU_SPILL_VISUAL_RE.test(seen) &&
  words.DUANJU_SPILL_ALARM_LINE_RE.test(spoken) &&
  !words.DUANJU_SPILL_CAUSE_RE.test(seen);

/** How long the last shot lasts; 0 when that cannot be told. */
function tailTime({ shots, seconds }: Clip): number {
  // Without a stated length, two or more shots are taken to fill 12 seconds: with an untimed first
  // shot and the last one at 8.5, the tail gets 3.5. A single shot without a length stays at 0, as
  // there is nothing to measure from.
  const length = seconds || (shots.length >= 2 ? UNKNOWN_SECONDS : 0);
  const start = shots.length === 1 ? 0 : shots.at(-1)!.at;
  return shots[0].at !== undefined || start === undefined || length === 0 ? 0 : roundTo(length - start, 3);
}

/**
 * The checks do not exclude each other, so one line can yield several V07 issues. A time of 0
 * means unknown, and the checks that quote the remaining seconds therefore ask for more than 0
 * first.
 */
function* tail({ number, spoken, count, lines }: PromptShot, seconds: number, isTold: Clip["isTold"]) {
  const [shot, excerpt, left] = [`尾镜 [Shot ${number}]`, spoken.slice(0, 18), seconds.toFixed(1)];
  if (seconds > 0 && seconds <= 3.5 && /……|\.\.\./.test(spoken)) {
    yield issue(
      "V07 尾镜省略号停顿易截断",
      `${shot} 仅余 ${left}s，台词内仍带省略号停顿「${excerpt}」，极易拖到片尾把最后一个字切断`,
      "去掉台词内省略号停顿，一口气急促连贯说完并保留 ≥ 1.0s 收口缓冲",
      number,
    );
  }
  if (DUANJU_TAIL_OPENING_PAUSE_RE.test(spoken)) {
    yield issue(
      "V07 尾镜句首称呼/叹词停顿易截断",
      `${shot} 台词「${excerpt}」以称呼/感叹词加标点断句开头，H3 会在句首先演 1.0–1.4s 无声微表情导致后半句被切断`,
      "直接在当前提示词去掉句首称呼或感叹词后的标点改为无停顿连读并控制在 9–13 字（无需回退 Stage 3 改表）",
      number,
    );
  }
  // Two pauses inside the line make three parts. An unknown time of 0 also meets the limit of 5.5,
  // so in that case the pauses and the count of at least 11 decide alone.
  if (countInternalDialoguePauses(spoken) >= 2 && count >= 11 && seconds <= 5.5) {
    yield issue(
      "V07 尾镜多处标点断句易截断",
      `${shot} 台词「${excerpt}」含多处句中停顿标点（分成 3 段以上），换气停顿累加极易切断尾音`,
      "直接在当前提示词合并精简为最多 1 处句中逗号的两短分句（≤ 13–14 字），一口气连读（无需回退 Stage 3 改表）",
      number,
    );
  }
  // One line that is not told is enough to apply the limit of 14; only a shot whose lines are all
  // told is let off, whatever its length.
  if (count > 14 && seconds > 0 && seconds <= 5.2 && !lines.every(isTold)) {
    yield issue(
      "V07 尾镜字数超标易截断",
      `${shot} 共 ${count} 字（超过分段尾镜 ≤ 14 字上限）且仅配 ${left}s（≤ 5.2s），按 H3 实际语速必被切断`,
      "直接在当前提示词将尾镜台词精简至 9–13 字无停顿连读，或将尾镜时长扩充至 > 5.2s（无需回退 Stage 3 改表）",
      number,
    );
  }
}

/**
 * Two characters may show either in the numbers the prompt uses or in the pictures given to the
 * clip; either sign makes a missing speaker ambiguous. With one character at most, an unbound line
 * is not reported.
 */
export function* speech(clip: Clip) {
  const { shots, prompt, unquotedDetail, isTold } = clip;
  const isCrowded = clip.characterNums.size >= 2 || ofCategory(clip.images, "base_character").length >= 2;
  for (const shot of shots) {
    const { number, lines, unquoted, spoken, count } = shot;
    // A bare pronoun is tested first and the missing subject only after it, so a shot gets at most
    // one V03 issue. Shots without spoken characters are skipped by both.
    if (count > 0 && words.BARE_PRONOUN_RE.test(unquoted)) {
      yield issue(
        "V03 说话人代词歧义",
        `[Shot ${number}] 使用了裸代词「她/他说」指定台词归属，多人物切镜时模型会按就近原则张冠李戴抢词`,
        `改为英文显式点名说话人主体：<Subject M> speaks immediately on the cut in Chinese: "${spoken.slice(0, 20)}..."`,
        number,
      );
    } else if (count > 0 && isCrowded && !/<Subject\s*\d+>/i.test(unquoted)) {
      yield issue(
        "V03 缺少说话人主体绑定",
        `[Shot ${number}] 包含中文对白但该镜非台词正文未绑定任何 <Subject N>，多角色场景易串声或错配到画面中另一个人嘴上`,
        `在 [Shot ${number}] 台词前显式写出 <Subject M>（含声线特征）及 speaks in Chinese`,
        number,
      );
    }
    if (spillsByItself(unquoted, spoken)) {
      yield issue(
        "V04 泼洒事故起因缺失",
        `[Shot ${number}] 写了洒汤/倾倒并配上「别洒了/慢点」惊呼，却漏写了另一位角色起身撞击/碰臂的物理碰撞起因，会导致画面里主角无缘无故自己倒碗`,
        `在 [Shot ${number}] 泼洒前补清因果碰撞（如 <Subject 2> rises abruptly and her forearm collides with <Subject 1>'s wrist, knocking the open-rim bowl sideways）`,
        number,
      );
    }
    // Told lines are left out before the search, so a reconciliation in them is not reported. The
    // rest are joined by spaces and searched as one text.
    const peace = peaceIn(lines.filter((line) => !isTold(line)).join(" "), true);
    if (peace) {
      yield issue(
        "V06 强行包饺子和解台词",
        `[Shot ${number}] 台词出现「${peace}」类强行旧账勾销/洗白大团圆和解话术，严禁包饺子结局`,
        "严格沿用 Stage 3 冷硬划界或嘴硬抢货终稿台词",
        number,
      );
    }
    // Only the last shot can be cut off by the end of the clip, so an earlier one never reaches
    // the tail checks. Being inside the loop also guarantees tailTime at least one shot to look
    // at.
    if (shot === shots.at(-1) && count > 0) yield* tail(shot, tailTime(clip), isTold);
  }
  // From here on the prompt has no shots, so the loop above yielded nothing. The same two faults
  // are sought in the whole text, and the issues carry no shot number.
  if (shots.length > 0) return;
  if (words.BARE_PRONOUN_RE.test(clip.unquoted)) {
    yield issue(
      "V03 说话人代词歧义",
      "提示词正文中出现了「她/他说」指代说话人且无 [Shot N] + <Subject N> 绑定，极易引发多角色抢词",
      '改用 [Shot N] 结构并在每句台词前显式写出 <Subject M> speaks in Chinese: "..."',
    );
  }
  // With no shots to separate speech from picture, the cry is sought in the full prompt, while
  // spill and cause must stand in the unquoted detail.
  if (spillsByItself(unquotedDetail, prompt)) {
    yield issue(
      "V04 泼洒事故起因缺失",
      "描写了端碗洒汤与「别洒了/慢点」却漏写碰撞起因（谁撞了谁的手臂/碗），会导致单人凭空把汤倒出来",
      "在泼洒前补全碰撞主客体动作（另一角色撞上持碗手腕/小臂）",
    );
  }
}

export function* contradictions({ prompt, shots, unquotedDetail, definitions = "", images, options }: Clip) {
  // Shots and written cuts often describe the same change of view, so the larger count is taken
  // and not the sum: two shots joined by one "hard cut" make 2, not 3.
  const cuts = Math.max(
    shots.length,
    foundAll(/切(?:过肩|中景|近景|微距|反打)|\bhard cut\b|\bcut to\b/i, prompt).length,
  );
  if (cuts >= 2 && words.DUANJU_STATIC_CAM_RE.test(prompt)) {
    yield issue(
      "V06 运镜指令自相矛盾",
      "同时写了「固定机位/single static shot」与多处切镜/摇镜指令，会诱发模型强行瞬移空间穿帮",
      "删去「一台固定机位」，按每个 [Shot N] At 00:xx.xxx 独立写明起止景别与真实物理空间衔接",
    );
  }
  // The lookahead leaves the hand word out of the match, so only the subject tag is compared:
  // <Subject 1> reaching and later grabbing is one owner. A full stop or line break between tag
  // and hand word breaks the link.
  const hands = () =>
    distinct(
      foundAll(/<Subject\s*\d+>(?=[^.\n]{0,40}(?:hand|fingers|reaches|grabs|flips|手|捏住))/i, prompt),
    );
  if (
    /手不换人|same hand throughout/i.test(prompt) &&
    (hands().length >= 2 || /(?:婆婆|反派|亲家母|另一人)伸手/.test(prompt))
  ) {
    yield issue(
      "V06 手部主体自相矛盾",
      "前文写了另一角色伸手动作，文末又写「手不换人 / same hand throughout」，导致模型始终只画同一个人的手",
      "明确拆清各 [Shot N] 中分别由哪一个 <Subject M> 的手操作，并删去冲突的「手不换人」限制",
    );
  }
  const apron = /围裙|\bapron\b/i;
  // It may be what the film sells.
  const known = ["base_character", "base_product"].flatMap((kind) =>
    ofCategory(images, kind as ImageCategory),
  );
  // An apron counts as known if the definitions, the user's own words or the description of a
  // character or product picture mention it. Other pictures, such as a room, do not vouch for it.
  const anchors = [definitions, options.said ?? "", ...known.map(descriptionOf)];
  if (apron.test(unquotedDetail) && !anchors.some((text) => apron.test(text))) {
    yield issue(
      "V06 凭空新增未锚定服装",
      "画面中给角色写了角色定妆照/subject_definitions 中原本不存在的「围裙 / apron」，破坏人物跨段服装连续性",
      "使用角色原本定妆服装（如 coat / cardigan pocket）完成动作，禁止跨段临时加围裙或换衣",
    );
  }
}

/**
 * Slow wording and the missing fast cue are judged apart, so a prompt can get both issues. The
 * second needs a shot with spoken characters; a prompt without shots can only get the first.
 */
export function* cadence({ unquotedDetail, shots }: Clip) {
  const slow = found(words.DUANJU_SLOW_VOCAL_VIDEO_RE, unquotedDetail);
  if (slow) {
    yield issue(
      "V07 慢速拖沓朗读描写",
      `出现了会拉慢 H3 语速的词汇「${slow}」（导致说话像慢放或自然长停顿，尾音易被切断）`,
      `全部改为 ${words.CADENCE}（严禁写 natural pacing / measured pacing）`,
    );
  }
  if (shots.some(({ count }) => count > 0) && !words.DUANJU_FAST_13X_VOCAL_CUE_RE.test(unquotedDetail)) {
    yield issue(
      "V07 缺少强制 1.3x 短剧快语速指令",
      "本段包含中文对白，但 detailed_description 未显式写入强制 1.3x 短剧快语速指令，H3 会回落到较慢的自然戏剧语速导致尾字没说完",
      `在每个开口指令统一写入 ${words.CADENCE}（严禁写 crisp natural pacing / natural pacing）`,
    );
  }
}
