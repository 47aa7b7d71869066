/*
 * Audits a storyboard's dialogue and reports what must be rewritten. The table is normalized and
 * read into shots; structure, single shots and the film as a whole then each add to one list of
 * issues, and the report passes when that list is empty. The helpers look for faults that no
 * single shot shows, such as one voice speaking throughout or a character who turns up at the end.
 * The same report serves drafts by the model and edits made on the canvas.
 */
import { listOf } from "../../../common/values";
import { normalizeTableRows } from "../../agent/tools/table-rows";
import { cellsOf, roundTo } from "../text";
import { DUANJU_WEAK_EMOTION_TAG_RE } from "../words";
import { parseClaimedCharCount } from "./lines";
import { type AuditIssue, bannedWords, detectDuanjuDialogueIssues, issuesOf } from "./shot-checks";
import { readShots, type Shot } from "./shots";
import { storyboardTableProblems } from "./structure";
import { DIALOGUE_COLUMN, findColumnIndex, type GivenTable, tableOf } from "./table";

export const WRONG_COUNT = "字数标注失真";
export const WEAK_EMOTION = "情绪张力不足";
export const OVER_BUDGET = "全片台词超预算";
/** So many shots may be subdued. */
export const MOST_WEAK_SHOTS = 2;
/**
 * The most characters a film may speak: 15 seconds give 84 + 4 = 88. Rounding to six places first
 * keeps a tiny floating-point excess from lifting the ceiling by one.
 */
export const spokenBudget = (seconds: number) => Math.ceil(roundTo(seconds * 5.6, 6)) + 4;

const CHECKLIST = [
  "1. 因果与说话动机：是谁闯的祸、谁在护东西？这句话是不是这个人此刻会脱口而出的？",
  "2. 人话感：台词是生活口语，还是在念产品参数和顺口溜？",
  "3. 反派骨相：对手是否保留了锋芒和自己的利益，而不是秒道歉、洗白或强行团圆？",
  "4. 承接：每句台词和动作是否顺着上一镜？有别扭的先改写，重新质检后再落表。",
];

export interface DialogueReport {
  /** Only of a table that cannot be read. */
  ok?: false;
  /**
   * False for a single issue of whatever kind; there are no mere warnings in the list.
   */
  passed: boolean;
  issues: AuditIssue[];
  total_sec?: number;
  total_spoken_chars?: number;
  /**
   * One entry for each shot, with the measured count and rate. A claimed count that is off by one
   * or two is noted here and does not fail the audit.
   */
  per_shot?: Record<string, string | number>[];
  semantic_review_checklist?: string[];
}

/** A table of lines alone has no structure to audit. */
export function isDialogueExcerpt({ columns, rows }: GivenTable): boolean {
  const [first] = listOf(rows);
  // Without column names the width of the first row decides: fewer than five cells count as an
  // excerpt. No rows at all do not.
  if (!Array.isArray(columns)) return Array.isArray(first) && first.length < 5;
  const names = cellsOf(columns);
  const isOfLines = (name: string) =>
    /台词|对白|原声|说话人|人物|角色|镜号|镜头号|时间|秒数|时长|序号|情绪|字数|语速/.test(name) &&
    !/画面|动作|节拍|产品|卖点|运镜|戏剧功能/.test(name);
  // There must be a dialogue column, and each column must be about lines. One column for the
  // picture or the action makes it a full storyboard.
  return findColumnIndex(names, DIALOGUE_COLUMN) >= 0 && names.every(isOfLines);
}

/**
 * Splits a refusal text into the fields of an issue. "拦截（节奏）：第 3–5 镜过长，请拆分" gives the type "节奏",
 * shot 5, the reason "第 3–5 镜过长，" and the suggestion "请拆分". For a range the last shot is named,
 * and 0 stands for the whole film.
 */
function structureIssue(message: string): AuditIssue {
  const [prefix = "", label] = /^拦截(?:（([^）]*)）)?[：:]/.exec(message) ?? [];
  const detail = message.slice(prefix.length);
  const mention = /第\s*(\d+)(?:\s*[–—\-~～]\s*(\d+))?\s*镜/.exec(detail);
  // The search starts at the second character, so the reason is never left empty by advice found
  // at the very start. Without a match, -1 + 1 gives 0, which means no advice.
  const advice = detail.slice(1).search(/请|必须|严禁/) + 1;
  return {
    shot: Number(mention?.[2] ?? mention?.[1] ?? 0),
    issue_type: label || "分镜结构",
    line: "",
    reason: advice ? detail.slice(0, advice) : detail,
    suggestion: advice ? detail.slice(advice) : "按该项结构要求调整相关镜头并重新质检",
  };
}

/**
 * Finds the longest run of lines by one speaker. Silent shots are taken out first, so they do not
 * break a run. Short tables and films with a single speaker are exempt, as nobody has gone missing
 * there.
 */
function detectSoloMonologueStreak(shots: readonly Shot[]): Shot[] | null {
  const speaking = shots.filter(({ speaker, rowSpoken }) => speaker && rowSpoken > 0);
  if (shots.length < 8 || new Set(speaking.map(({ speaker }) => speaker)).size < 2) return null;
  let [best, streak]: Shot[][] = [[], []];
  for (const shot of speaking) {
    streak = streak[0]?.speaker === shot.speaker ? [...streak, shot] : [shot];
    // Strictly longer, so the earliest of equal runs is kept and reported.
    if (streak.length > best.length) best = streak;
  }
  return best.length >= 5 ? best : null;
}

/**
 * Speakers who first appear in the last part of the film. Of 10 shots the first 7 are early, and
 * the last 3 are checked against them.
 */
function lateNewcomers(shots: readonly Shot[]): Shot[] {
  if (shots.length < 8) return [];
  const early = shots.slice(0, Math.floor(shots.length * 0.7));
  const known = new Set([
    "",
    "旁白",
    "画外音",
    "画外",
    "字幕",
    "解说",
    ...early.map(({ speaker }) => speaker),
  ]);
  // Being named in an early action is introduction enough, even without a line.
  const seen = early.map(({ actionText }) => actionText).join(" ");
  // The add at the end returns the set, which is truthy, and so each newcomer is reported for the
  // first line alone.
  return shots
    .slice(early.length)
    .filter(({ speaker }) => !known.has(speaker) && !seen.includes(speaker) && known.add(speaker));
}

/**
 * Yields what can be judged over all shots together. It needs at least one shot, because the
 * film's length is read from the first.
 */
function* filmIssues(shots: readonly Shot[], spoken: number): Generator<AuditIssue> {
  const issue = (shot: number, issue_type: string, reason: string, suggestion: string, line = "") => ({
    shot,
    issue_type,
    line,
    reason,
    suggestion,
  });
  const streak = detectSoloMonologueStreak(shots);
  if (streak) {
    const [{ shotNo, speaker }] = streak;
    yield issue(
      shotNo,
      "对手角色失踪/单人独角戏",
      `第 ${shotNo}–${streak.at(-1)!.shotNo} 镜连续 ${streak.length} 句口播全由「${speaker}」一人单口自言自语，核心对手戏角色消失`,
      "把核心对手角色拉回冲突现场，保留反驳、逼问或嘴硬顺台阶的对手反应台词",
    );
  }
  for (const shot of lateNewcomers(shots)) {
    yield issue(
      shot.shotNo,
      "结尾空降工具人角色",
      `角色「${shot.speaker}」在全片前 70% 零出场、零铺垫，临近结尾突然空降念台词（既破坏叙事连贯，也会平白增加角色锚点与换脸风险）`,
      "让该角色在前半段提前入场立住关系，或改由已在场角色承接这句台词",
      shot.spoken,
    );
  }
  // Counted by shot, not by tag. The third subdued shot is the first to raise the issue, and
  // tables under six shots are spared.
  const weak = shots.filter(({ lineText }) => DUANJU_WEAK_EMOTION_TAG_RE.test(lineText)).length;
  if (shots.length >= 6 && weak > MOST_WEAK_SHOTS) {
    yield issue(
      0,
      WEAK_EMOTION,
      `全片有 ${weak} 镜使用了平淡克制情绪标签（平静/平稳/不抬眼/低声/忍着/点头），情绪拉不开反差`,
      "改用外放强情绪标签（如【冷笑压迫】【咬牙回怼】【急眼失态】【震惊瞪眼】【嘴硬嘴馋】）",
    );
  }
  const [{ totalSec }] = shots;
  // The advice is stricter than the limit: at 10 seconds 61 characters fail, while the text
  // recommends 53 at most. A rewrite that follows it has room to spare.
  if (totalSec >= 4 && spoken > spokenBudget(totalSec)) {
    yield issue(
      0,
      OVER_BUDGET,
      `全片台词约 ${spoken} 字，超过 ${totalSec.toFixed(1)}s 上限（建议 ≤ ${Math.floor(roundTo(totalSec * 5.3, 6))} 字）`,
      "精简冗长废话至 4.2–5.5 字/秒",
    );
  }
}

/** Measures every line against what the video model can deliver, and against the rules of the dramas. */
export function auditStoryboardDialogue(
  args: GivenTable,
  {
    isDuanju = true,
    includeStructure = false,
    said,
    earlier = [],
  }: { isDuanju?: boolean; includeStructure?: boolean; said?: string; earlier?: string[][] } = {},
): DialogueReport {
  // A table that cannot be read ends here with ok: false and no measurements, since the shots
  // could not be matched to their rows.
  const { rows, error } = normalizeTableRows(args.columns, args.rows);
  if (error !== undefined) {
    const suggestion = "提交完整列名与对应的每行单元格后重新质检";
    return {
      ok: false,
      passed: false,
      issues: [{ shot: 0, issue_type: "表格格式", line: "", reason: error, suggestion }],
    };
  }
  const table = tableOf({ columns: args.columns, rows });
  const shots = readShots(table);
  // Structure is checked on request, and without its dialogue part, because the lines are measured
  // shot by shot below.
  const problems = includeStructure ? storyboardTableProblems(table, { isDuanju, checkDialogue: false }) : [];
  const issues = problems.map((problem) => structureIssue(problem.error));

  // Whole rows are compared, cell by cell in order. A change in one cell, even outside the
  // dialogue, has the shot checked again.
  const accepted = earlier.map((row) => row.join("\n"));
  const per_shot = shots.map((shot, index) => {
    const { shotNo, shotSec, speechSec, rowSpoken: count, speaker, spoken } = shot;
    // A shot that stays as it was has passed, or its user has written it so.
    if (!accepted.includes(table.rows[index]!.join("\n"))) {
      issues.push(...issuesOf(shot, bannedWords(shot, said)));
      if (isDuanju) issues.push(...detectDuanjuDialogueIssues(shot, said));
    }
    // This check also covers the accepted shots. A label of 12 on 9 counted characters is off by 3
    // and raises an issue; a label of 11 gives just a note. Without a label the difference is 0.
    const label = isDuanju && count > 0 ? parseClaimedCharCount(shot.lineText) : null;
    const off = label === null ? 0 : Math.abs(label - count);
    if (off >= 3) {
      issues.push(
        ...issuesOf(shot, [
          [
            WRONG_COUNT,
            `括号标注「${label}字」与实际纯汉字 ${count} 字相差 ${off} 字`,
            `按实际纯汉字改写为（${count}字），不含标点与角色名`,
          ],
        ]),
      );
    }
    const note = off > 0 &&
      off < 3 && {
        labeled_chars: label!,
        label_note: `标注${label}字，实际纯汉字${count}字（不含标点），落表请改为（${count}字）`,
      };
    // A shot with no time for speech gets the rate 0 instead of a division by zero.
    const rate_chars_per_sec = speechSec ? roundTo(count / speechSec, 2) : 0;
    return { shot: shotNo, sec: shotSec, spoken_chars: count, rate_chars_per_sec, speaker, spoken, ...note };
  });
  // Accepted shots count too: the budget is for the film as a whole, whoever wrote the lines.
  const total_spoken_chars = shots.reduce((sum, { rowSpoken }) => sum + rowSpoken, 0);
  if (isDuanju) issues.push(...filmIssues(shots, total_spoken_chars));
  const total_sec = roundTo(shots[0].totalSec, 1);
  return {
    passed: issues.length === 0,
    total_sec,
    total_spoken_chars,
    issues,
    per_shot,
    semantic_review_checklist: CHECKLIST,
  };
}
