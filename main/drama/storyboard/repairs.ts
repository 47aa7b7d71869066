/*
 * Turns audit findings into the shots that are to be written anew. A finding with shot 0 is
 * recognised by its type or wording in localizedRepairIssues, which lays it on rows chosen by
 * pickers or, for an overlong script, by fastestShots. repairRange then reduces the result to at
 * most five shot numbers in ascending order. Apart from that path, storyboardReviewIssues puts
 * format findings in front and drops those that depend on them. Shot numbers count from one, so
 * the row of a shot is rows[shot - 1].
 */
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { distinct } from "../text";
import { CLOSE_COVERAGE_RE, DUANJU_WEAK_EMOTION_TAG_RE, MICRO_EXPR_CUE_RE } from "../words";
import { MOST_WEAK_SHOTS, OVER_BUDGET, spokenBudget, WEAK_EMOTION, WRONG_COUNT } from "./audit";
import { DIALOGUE_FORMAT_ISSUE, draftDialogueIssue, type StoryboardDraft } from "./draft-rows";
import { type AuditIssue, TOO_FAST } from "./shot-checks";
import { readShots } from "./shots";
import { isPlainMedium, LEAST_CLOSE_SHOTS, leastMicroShots, mostPlainShots, showsFace } from "./structure";
import { COLUMNS } from "./table";

/** Only single shots are written anew, so a finding about the whole film must be laid on some. */

const MAX_REPAIR_SHOTS = 5;
/** The pace to which a shot is cut that says too much. */
const EASY_RATE = 5;

/** Counts and paces of a cell that holds two lines mean nothing. */
export function storyboardReviewIssues(rows: string[][], issues: readonly AuditIssue[]): AuditIssue[] {
  const format = rows.flatMap((row, index) => draftDialogueIssue(row[3] ?? "", index + 1) ?? []);
  // Holds for a count, pace or format finding whose shot has a format issue in this pass; findings
  // of other types on that shot stay.
  const follows = ({ shot, issue_type }: AuditIssue) =>
    format.some((issue) => issue.shot === shot) &&
    [WRONG_COUNT, TOO_FAST, DIALOGUE_FORMAT_ISSUE].includes(issue_type);
  return [...format, ...issues.filter((issue) => !follows(issue))];
}

/** Shots that are written anew anyway come first. */
function pickers(rows: string[][], preferred: ReadonlySet<number>) {
  const candidates = (column: number, fits: (cell: string) => boolean, isLate = (_shot: number) => false) => {
    // Preferred shots rank 0, ordinary ones 1 and late ones 2. The sort is stable, so equal ranks
    // keep the order of the table.
    const rank = (shot: number) => (preferred.has(shot) ? 0 : 1 + Number(isLate(shot)));
    return rows
      .flatMap((row, index) => (fits(row[column]) ? [index + 1] : []))
      .sort((one, other) => rank(one) - rank(other));
  };
  const spread = (shots: number[]) => {
    const clips = shots.map((shot) => extractRowClipNumber(rows[shot - 1]));
    // Puts one shot of each clip in front, so that a short slice reaches several clips. Shots 1,
    // 2, 5 of clips 1, 1, 2 become 1, 5, 1, 2, 5 before the repeats go.
    return distinct([...shots.filter((_, index) => clips.indexOf(clips[index]) === index), ...shots]);
  };
  return {
    micro: (count: number) =>
      spread(candidates(2, (action) => showsFace(action) && !MICRO_EXPR_CUE_RE.test(action))).slice(0, count),
    // As many weak shots as are tolerated are left off the end, where the ones not preferred
    // stand. With no more candidates than that, nothing is picked.
    weakEmotion: () =>
      candidates(3, (line) => DUANJU_WEAK_EMOTION_TAG_RE.test(line)).slice(0, -MOST_WEAK_SHOTS),
    cameraCoverage(count: number) {
      const isEdge = (shot: number) => shot === 1 || shot === rows.length;
      return spread(
        candidates(2, (action) => action !== "" && !CLOSE_COVERAGE_RE.test(action), isEdge),
      ).slice(0, Math.max(1, count));
    },
    plainMedium() {
      const shots = candidates(2, isPlainMedium);
      // Takes the shots above the limit, but at least one: with 8 rows the limit is 3, so 6 plain
      // shots give 3 to change.
      return shots.slice(0, Math.max(1, shots.length - mostPlainShots(rows.length)));
    },
  };
}

/** The fastest shots, as many as must be cut to bring the film within its budget. */
function fastestShots(rows: string[][], issue: AuditIssue): AuditIssue[] {
  const shots = readShots({ columns: COLUMNS, rows }).filter(({ shotSec }) => shotSec > 0);
  let excess =
    shots.reduce((sum, { rowSpoken }) => sum + rowSpoken, 0) - spokenBudget(shots[0]?.totalSec ?? 0);
  return shots
    .sort((one, other) => other.rowSpoken / other.shotSec - one.rowSpoken / one.shotSec)
    .flatMap(({ shotNo, shotSec, rowSpoken }) => {
      // A shot of 3s has room for 15 characters; one with 20 takes 5 off the excess. Once the
      // excess is used up, slower shots are left alone.
      const room = Math.floor(shotSec * EASY_RATE);
      if (excess <= 0 || rowSpoken <= room) return [];
      excess -= rowSpoken - room;
      return {
        ...issue,
        shot: shotNo,
        suggestion: `把第 ${shotNo} 镜台词精简到 ${room} 字以内，保留原剧情和时码。`,
      };
    });
}

export function localizedRepairIssues({ rows, issues = [] }: StoryboardDraft): AuditIssue[] {
  const pick = pickers(rows, new Set(issues.map(({ shot }) => shot)));
  return issues.flatMap((issue) => {
    if (issue.shot > 0) return issue;
    const said = issue.issue_type + issue.reason;
    const on = (shots: number[], issue_type: string, reason: string, suggestion: string) =>
      shots.map((shot) => ({ ...issue, shot, issue_type, reason: `第 ${shot} 镜${reason}`, suggestion }));
    const marked = Number(/仅标出\s*(\d+)\s*镜/.exec(issue.reason)?.[1] ?? 0);
    // Reads the figures back out of the message: （1 / 6） gives acted 1 and faces 6, of which 3
    // must act, so 2 shots are picked.
    const [, acted, faces] = /微表情描写不足\D*(\d+)\s*\/\s*(\d+)/.exec(issue.reason) ?? [];
    const ways = [
      issue.issue_type === WEAK_EMOTION && pick.weakEmotion().map((shot) => ({ ...issue, shot })),
      /缺少正反打|特写覆盖|正反打\/过肩\/单人特写/.test(said) &&
        on(
          pick.cameraCoverage(LEAST_CLOSE_SHOTS - marked),
          "缺少正反打/特写覆盖 A13",
          "请补足「单人特写/过肩正反打」机位覆盖。",
          "把画面格改写为 50–85mm 单人特写或过肩正反打（明确视线方向），保留原剧情、台词和时码。",
        ),
      said.includes("红果景别失衡") &&
        on(
          pick.plainMedium(),
          "红果景别失衡 A13",
          "停留在平淡中景/中近景，需改成强冲击景别。",
          "把画面格改写为 85mm 单人特写/过肩正反打或 30cm 手部/桌面微距，保留原剧情、台词和时码。",
        ),
      faces !== undefined &&
        on(
          pick.micro(Math.max(0, leastMicroShots(Number(faces)) - Number(acted))),
          "全片微表情覆盖",
          "有可见人脸。请在原动作上补一个与台词相关的具体面部反应。",
          "只调整这一处画面描写，保留原剧情、机位和时码。",
        ),
      issue.issue_type === OVER_BUDGET && fastestShots(rows, issue),
    ];
    // The first way that found shots wins, so the order of the list matters. If none did, the
    // finding keeps shot 0, which repairRange filters out.
    return ways.find((way) => way && way.length > 0) || issue;
  });
}

/** The shots to repair next: of many, those of one clip, since they belong together. */
export function repairRange(draft: StoryboardDraft): number[] {
  const shots = distinct(localizedRepairIssues(draft).map(({ shot }) => shot))
    .filter((shot) => shot >= 1 && shot <= draft.rows.length)
    .sort((one, other) => one - other);
  if (shots.length <= MAX_REPAIR_SHOTS) return shots;
  const clipOf = (shot: number) => extractRowClipNumber(draft.rows[shot - 1]);
  const ofFirstClip = shots.filter((shot) => clipOf(shot) === clipOf(shots[0]));
  // A lone shot in the first clip would waste a round, so then the first five of all clips are
  // taken: 1, 5, 6, 7, 8, 9 gives 1 and 5 to 8.
  return (ofFirstClip.length >= 2 ? ofFirstClip : shots).slice(0, MAX_REPAIR_SHOTS);
}
