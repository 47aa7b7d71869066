/*
 * Judges one shot at a time by its length, spoken words and picture. detectDuanjuDialogueIssues
 * runs tails, pace, people and selling over the shot, takes away what concerns a line the user
 * ordered, and lets issuesOf turn the tuples into AuditIssue records. bannedWords yields the same
 * tuples but is not part of that run; it makes its own exception for ordered lines. The checks
 * hold no state, so they depend on the totals and flags that readShots has put into the Shot.
 */
import { normalizeDialogueForMatch } from "../../../common/planning/storyboard-lines";
import { falseClaim, sells } from "../efficacy";
import { found, foundAll, foundMeant } from "../text";
import * as words from "../words";
import { countInternalDialoguePauses, mayBeNote } from "./lines";
import type { Shot } from "./shots";

export interface AuditIssue {
  /** 0: the whole film. */
  shot: number;
  issue_type: string;
  line?: string;
  reason: string;
  suggestion: string;
}

/** The line is the shot's own unless another is given. */
export type Finding = [type: string, reason: string, suggestion: string, line?: string];

/** Nobody speaks more characters a second. */
export const MAX_SPEECH_RATE = 5.8;
export const TOO_SHORT = "台词过短偏拖";
export const UNDERSTATED = "虚标短秒数拖慢语速";
/**
 * Repairs and the exemption for ordered lines compare this very text, so both must use the
 * constant.
 */
export const TOO_FAST = "语速超限";

/**
 * A finding without a fourth element is given the spoken words, or the whole cell when nothing is
 * spoken.
 */
export const issuesOf = ({ shotNo, spoken, lineText }: Shot, findings: Iterable<Finding>): AuditIssue[] =>
  [...findings].map(([issue_type, reason, suggestion, line = spoken || lineText]) => ({
    shot: shotNo,
    issue_type,
    line,
    reason,
    suggestion,
  }));

/** A line that the user has given word for word; a single character stands in any text. */
function isOrdered({ spoken }: Shot, said = ""): boolean {
  const line = normalizeDialogueForMatch(spoken);
  // The length test also keeps out an empty line, which includes() would find in any text.
  return line.length > 1 && normalizeDialogueForMatch(said).includes(line);
}

/** What no table may say. */
export function* bannedWords(shot: Shot, said?: string): Generator<Finding> {
  const { lineText, actionText } = shot;
  const whole = `${lineText} ${actionText}`;
  // Jargon is looked for in the dialogue cell alone and forgiven in an ordered line; names and
  // claims below are also looked for in the picture and get no such pardon.
  const jargon = !isOrdered(shot, said) && found(words.BANNED_B2B_OR_JARGON_RE, lineText);
  if (jargon) yield ["B端术语", `包含禁用词「${jargon}」`, "改为日常生活大白话"];
  // Models fall back on these names; who is called so by the user keeps theirs.
  if (foundAll(words.BANNED_BORING_NAMES_RE, whole).some((name) => !said?.includes(name))) {
    yield [
      "平庸禁用人名",
      `使用了禁用模板人名（${words.BORING_NAMES.join("/")}）`,
      "替换为有生活质感的普通人名",
    ];
  }
  const claim = falseClaim(whole, said);
  if (claim) yield ["伪功效", `${claim.matched}：${claim.reason}`, "改回商品真实物理边界内的动作与台词"];
}

/** The video model cuts off what is not said when its clip ends. */
function* tails(
  { isLastShot, isClipTailShot, spoken, rowSpoken: count }: Shot,
  isSilent: boolean,
): Generator<Finding> {
  // Stands before the return for silent shots, so it holds for a last shot of either kind; 11
  // characters are the first too many.
  if (isLastShot && count > 10) {
    yield [
      "收尾镜字数超标",
      `收尾镜口播约 ${count} 字，超过 ≤ 10 字硬线`,
      "把多余信息挪到前一镜，收尾镜缩至 ≤ 10 字（含行动动词）并预留 ≥ 1.0s 静默",
    ];
  }
  if (isSilent || count === 0 || !(isLastShot || isClipTailShot)) return;
  if (!isLastShot && count > 14) {
    yield [
      "分段尾镜字数超标",
      `分段尾镜口播约 ${count} 字，超过 ≤ 14 字（建议 9–13 字）防截断硬线`,
      "压缩尾镜台词至 9–13 字无停顿连读，或将前半句信息前移至同一 Clip 前一镜",
    ];
  }
  if (words.DUANJU_TAIL_OPENING_PAUSE_RE.test(spoken)) {
    yield [
      "分段尾镜句首停顿易截断",
      `分段尾镜台词「${spoken}」以称呼/感叹词加标点断句开头，H3 会先演 1.0–1.4s 无声微表情停顿导致尾字被切`,
      "去掉句首称呼或感叹词后的标点直接连读（如「妈您净囤……」），或直接删去句首叹词",
    ];
  } else if (count >= 11 && countInternalDialoguePauses(spoken) >= 2) {
    // Two pauses mean three pieces with letters or digits in them. At 10 characters or fewer such
    // a line passes.
    yield [
      "分段尾镜多处断句易截断",
      `分段尾镜台词「${spoken}」含多处句中停顿标点（切成 3 段以上碎句），换气停顿累加必导致尾音被切`,
      "合并精简为最多 1 处句中逗号的两短分句（≤ 13 字），一口气连读说完",
    ];
  }
}

function* pace(
  { isLastShot, shotSec, speechSec, rowSpoken: count, lineText }: Shot,
  isSilent: boolean,
): Generator<Finding> {
  // With neither length known this is 0 and the rate below is no real number, but no finding can
  // then use it: the first two need 2.7s and the last needs speech above 0.
  const length = shotSec || speechSec;
  // Models note more seconds for a line than its shot has.
  const speech = Math.min(speechSec, length);
  const [seconds, rate] = [length.toFixed(1), (count / length).toFixed(2)];
  const mayDrag = !isLastShot && !isSilent && length >= 2.7 && count >= 1;
  if (mayDrag && count <= 6 && !mayBeNote(lineText)) {
    yield [
      TOO_SHORT,
      `${seconds}s 镜头只写了 ${count} 字（仅 ${rate} 字/秒），视频生成必然拉长拖音、缺乏短剧节奏`,
      "补成 12–22 字高密度两分句（目标 4.2–5.5 字/秒），句句带情绪和冲突推进，不要废话",
    ];
  } else if (mayDrag && count <= 8 && length - speech >= 1.05) {
    // Reached with 7 or 8 characters, or fewer if the cell may be a note. In a 3s shot, 8
    // characters noted as 1.9s leave 1.1s over, and the advice is 13–16 characters.
    yield [
      UNDERSTATED,
      `该镜实际时长 ${seconds}s，却只标了 ${speech.toFixed(1)}s 并仅写 ${count} 字（实际 ${rate} 字/秒），会拖慢 H3 说话节奏`,
      `按实际镜长 ${seconds}s 补足至 ${Math.round(length * 4.4)}–${Math.round(length * 5.2)} 字高情绪两分句`,
    ];
  }
  // Rounding up favours the writer: 2s allow 11.6, hence 12 characters, and 13 are too many. Last
  // and silent shots are not exempt here.
  if (speech > 0 && count >= 6 && count > Math.ceil(speech * MAX_SPEECH_RATE)) {
    yield [
      TOO_FAST,
      `仅 ${speech}s 却写了 ${count} 字（超过 5.8 字/秒硬上限）`,
      `精简台词至 ${Math.floor(speech * 4.2)}–${Math.floor(speech * 5.5)} 字（4.2–5.5 字/秒），留出急促气口`,
    ];
  }
}

function* people({
  speaker,
  spoken,
  actionText,
  accSec,
  totalSec,
  shotNo,
  isLastShot,
  isLead,
}: Shot): Generator<Finding> {
  const blame = found(words.SELF_BLAME_INVERTED_LINE_RE, spoken);
  // The capturing group makes split keep the accident itself as the second element; without a
  // match it is undefined and no fault is found.
  const [before, accident] = actionText.split(new RegExp(`(${words.SELF_ACCIDENT_RE.source})`));
  // Who does it stands right before it, or when nobody does in front of that.
  const doer = before!.split(/[，。；,;]/).at(-1) || before;
  // An empty speaker must be ruled out first, because includes("") holds for any text. If a comma
  // stands right before the accident, the last piece is empty and all the text before it is
  // searched instead.
  const isOwnFault = speaker && accident && doer!.includes(speaker);
  if (isOwnFault && blame && !words.BLAME_OTHER_SAFE_RE.test(spoken)) {
    yield [
      "因果视角倒挂",
      `画面是「${speaker}」自己挥手/撞翻打翻，台词却质问「${blame}」，属于自己闯祸替主角报幕的逻辑倒挂`,
      `改为「${speaker}」甩锅/心虚的话（如「谁让你放桌边的！」），或改由护物角色急呼提醒`,
    ];
  }
  if (/我[贴掏垫出买花]/.test(spoken) && /(?:没谁|没人)欠我的|谁也不欠我/.test(spoken)) {
    yield [
      "主客体语义倒挂",
      `台词「${spoken}」把「我不欠你们的」写反成了「没谁欠我的」（字面意思变成自己活该白付出）`,
      "改为「不是我欠你们的」「我不欠谁的」等主客体关系正确的台词",
    ];
  }
  const apology = !isLead && foundMeant(words.BAD_VILLAIN_APOLOGY_RE, spoken);
  if (apology)
    yield [
      "反派降智检讨",
      `出现「${apology}」这类反派一秒变乖检讨句，破坏人物骨相`,
      "改为嘴硬找台阶下或顺势试探（如「……这倒挺结实，行了快擦！」）",
    ];
  // Goes by the share of the film that has passed when the shot begins; without any times, the
  // seventh shot and those after it count as late.
  const isLate = isLastShot || (totalSec > 0 ? accSec / totalSec >= words.LATE : shotNo >= 7);
  const peace = words.peaceIn(spoken, isLate);
  if (peace) {
    yield [
      "强行包饺子和解",
      `台词出现「${peace}」类强行大团圆/旧账勾销/洗白“包饺子”和解话术`,
      "严禁包饺子结局！改为冷硬划清边界或对手嘴硬只抢货不认输的爽感收口",
    ];
  }
  // The picture is handed on as the line of this finding, so an ordered line does not normally
  // excuse it.
  const gesture = isLate && foundMeant(words.DUANJU_BAOJIAOZI_ACTION_RE, actionText);
  if (gesture) {
    yield [
      "强行包饺子和解",
      `后半段/收尾画面出现「${gesture}」类温情破冰/笑着往反派怀里塞货“包饺子”动作`,
      "改为主角冷脸收证划界转身或反派脸色铁青嘴硬拽货，保持关系冷硬不原谅",
      actionText,
    ];
  }
}

function* selling(
  { spoken, lineText, actionText, accSec, totalSec, isLastShot }: Shot,
  said?: string,
): Generator<Finding> {
  const jargon = found(words.BAD_ECOM_JARGON_RE, spoken);
  if (jargon)
    yield [
      "电商参数硬念",
      `台词出现书面卖点参数/顺口溜「${jargon}」，不像真人生活对白`,
      "改用生活化口语感受（如「四层厚的，一张顶两张用」）",
    ];
  if (!isLastShot && words.EARLY_CTA_LINE_RE.test(spoken)) {
    yield ["提前催单", "非收尾镜台词出现催单/下单引导词", "删去催单词，仅在收尾 CTA 镜留 ≤ 8 字转化收口"];
  }
  // In a film of 30s this covers shots that begin before 10.8s. The tiny margin keeps a shot that
  // begins right at the limit from counting as early through rounding.
  const isEarly = totalSec >= 12 && accSec < totalSec * 0.36 - 1e-9;
  // The first pattern is sought in picture and cell, the second in the spoken words and only if
  // the film sells what it is about.
  const leak =
    isEarly &&
    (found(words.PREMATURE_CRISIS_RE, `${actionText} ${lineText}`) ||
      (sells(words.PREMATURE_PAPER_LEAK_RE, said) && found(words.PREMATURE_PAPER_LEAK_RE, spoken)));
  if (leak) {
    yield [
      "前40%提前事故/品类泄漏",
      `当前约 ${accSec.toFixed(1)}s（未到全片 40% 节点），却已出现「${leak}」`,
      "0%–40% 必须纯走人际/职场/家庭冲突，延后至 40% 左右再触发物理危机",
      spoken || leak,
    ];
  }
}

export function detectDuanjuDialogueIssues(shot: Shot, said?: string): AuditIssue[] {
  const isSilent = words.SILENT_SHOT_RE.test(`${shot.actionText} ${shot.lineText}`);
  const findings = [
    ...tails(shot, isSilent),
    ...pace(shot, isSilent),
    ...people(shot),
    ...selling(shot, said),
  ];
  // An ordered line stands as it is, unless nobody can say it in its time.
  const isOfLine = ([type, , , line = shot.spoken]: Finding) => line === shot.spoken && type !== TOO_FAST;
  // For an ordered line, what remains is the pace finding and those that carry another text as
  // their line, such as the picture.
  return issuesOf(shot, isOrdered(shot, said) ? findings.filter((one) => !isOfLine(one)) : findings);
}
