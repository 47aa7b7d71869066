/*
 * Holds the shape of a draft and decides whether a row written by the model may enter it.
 * writtenCells first turns a list or an object into trimmed cells. validateRow then checks the
 * label, clip, time, product mark and dialogue in that order, and returns either the tidied row
 * with its time span or a message that tells the model what to correct. It needs a finished plan,
 * because clipOfShot supplies the clip against which the row is measured.
 */
import { normalizeDialogueForMatch } from "../../../common/planning/storyboard-lines";
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { parseRowTimeBounds, QUOTED_STRETCH, type Span } from "../../../common/planning/storyboard-times";
import { isRecord, listOf, trimmedText } from "../../../common/values";
import { ADDRESSES, INTERJECTIONS } from "../words";
import { extractSpeakerPrefix, normalizeDraftDialogueCount } from "./lines";
import type { AuditIssue } from "./shot-checks";
import { EPSILON } from "./structure";
import { COLUMNS } from "./table";

export interface PlannedClip extends Span {
  clip: number;
  /** Its shots, numbered through the whole film. */
  first: number;
  last: number;
  beat: string;
  product: boolean;
}

/** A storyboard while it is written: the plan, then the shots in batches, then repairs. */
export interface StoryboardDraft {
  fastMode: boolean;
  brief: string;
  batchBrief: string;
  /** 0 leaves it to the plan. */
  duration: number;
  /** Those among which the plan then chooses. */
  lengths?: number[];
  /** Which of them the example shows: many a model copies it. */
  likeliest?: number;
  title?: string;
  continuity?: string;
  clips?: PlannedClip[];
  /**
   * Shot n is at index n - 1, and the count of rows tells which shot comes next.
   */
  rows: string[][];
  issues?: AuditIssue[];
}

export const DIALOGUE_FORMAT_ISSUE = "同镜有多段台词或字数标注";
const CTA_FOURTH_WALL_RE =
  /橱窗|小黄车|左下角|下方链接|链接里|主页|挂车|自己拍|赶紧拍|直接囤|去拍|点下方|进链接/;

export const productFlag = ({ product }: PlannedClip) => (product ? "含产品" : "无产品");
/**
 * Clips must be in order, since the first one whose last shot is not below the number wins. With
 * clips of shots 1–2 and 3–6, shot 3 finds the second clip and shot 7 finds none.
 */
export const clipOfShot = ({ clips = [] }: StoryboardDraft, shot: number) =>
  clips.find(({ last }) => last >= shot);
/**
 * A separator must follow the number: "Shot 12｜0–3s" gives 12, while a bare "12" gives 0, which is
 * no shot's number.
 */
export const shotNumberOf = (cell: unknown) =>
  Number(
    /^(?:第|shot|s|镜)?\s*(\d+)\s*[镜｜|·:：]/i.exec(typeof cell === "string" ? cell.trim() : "")?.[1] ?? 0,
  );

export function draftDialogueIssue(cell: string, shot: number): AuditIssue | undefined {
  const quotes = cell.match(QUOTED_STRETCH)?.length ?? 0;
  // Quoted speech is blanked first, so that a bracketed count inside a spoken line is not taken
  // for a label.
  const labels = cell.replace(QUOTED_STRETCH, " ").match(/[（(]\s*(?:约\s*)?\d+\s*字/g)?.length ?? 0;
  if (quotes < 2 && labels < 2) return undefined;
  return {
    shot,
    issue_type: DIALOGUE_FORMAT_ISSUE,
    reason: `第 ${shot} 镜的台词格有多段引号或多个字数标注，无法把全镜的字数配到一组口播秒数。`,
    suggestion:
      "台词格保留推进剧情的一位说话人、一段「台词」、一组口播秒数和一个字数。把另一人的回应写成可见的无声动作。保留整镜和 Clip 时码。",
  };
}

/** A speaker's name holds only letters and digits, so it is safe in a pattern. */
function isContinuityAntagonist(speaker: string, continuity = ""): boolean {
  if (!speaker) return false;
  // The role must stand at most six characters before the name with no separator between them, or
  // in brackets right after it. In "对手王总、女主林夏" the mark 、 keeps 对手 from reaching 林夏. A name tagged
  // with both kinds of role does not count as an antagonist.
  const isTagged = (role: string) =>
    new RegExp(
      `(?:${role})[^，。；、与和跟\\n]{0,6}${speaker}|${speaker}\\s*[（(][^）)]{0,10}(?:${role})[^）)]{0,10}[）)]`,
    ).test(continuity);
  return /^(?:反派|对手)$/.test(speaker) || (isTagged("对手|反派") && !isTagged("主角|女主|男主"));
}

const OPENING_INTERJECTION = new RegExp(`^(?:${INTERJECTIONS})[，,、！!？?。…]+`);
const OPENING_ADDRESS = new RegExp(`^(${ADDRESSES})[，,、！!]+(?=[\\u4e00-\\u9fa5])`);

/**
 * Drops an opening interjection, or else just the pause after an opening form of address. If fewer
 * than five counted characters would remain, the line stays as written.
 */
const normalizeFastTailOpeningPause = (cell: string) =>
  cell.replace(/「([^」]*)」/, (whole, line: string) => {
    const tries = [line.replace(OPENING_INTERJECTION, ""), line.replace(OPENING_ADDRESS, "$1")];
    const joined = tries.find((text) => text !== line && normalizeDialogueForMatch(text).length >= 5);
    return joined ? `「${joined}」` : whole;
  });

/** Fast models like to give the shot's number and its time a cell each. */
function joinSplitLabel(cells: string[], id: number): string[] {
  const label = `Shot ${id}｜${cells[1]}`;
  const isSplit =
    cells.length === 6 && /^(?:第|shot|s|镜)?\s*\d+\s*镜?$/i.test(cells[0]) && parseRowTimeBounds(label);
  return isSplit ? [label, ...cells.slice(2)] : cells;
}

/** A row as its cells, in whatever form the model wrote it. */
export function writtenCells(row: unknown): string[] {
  // An object with every column name is read in column order, any other object in its own key
  // order.
  const isNamed = isRecord(row) && COLUMNS.every((name) => Object.hasOwn(row, name));
  const cells = isNamed ? COLUMNS.map((name) => row[name]) : isRecord(row) ? Object.values(row) : listOf(row);
  return cells.map(trimmedText);
}

/** The row as it is kept, with its time; or why it is refused. */
export function validateRow(
  draft: StoryboardDraft,
  given: string[],
  id: number,
): { row: string[]; span: Span } | string {
  const clip = clipOfShot(draft, id)!;
  // One empty cell empties the whole row, so the count check below refuses it.
  const cells = given.every(Boolean) ? given : [];
  const row = draft.fastMode ? joinSplitLabel(cells, id) : cells;
  if (row.length !== COLUMNS.length) return `第 ${id} 镜需要五个非空文本列。`;
  const span = parseRowTimeBounds(row[0]);
  if (
    !span ||
    span.start >= span.end ||
    shotNumberOf(row[0]) !== id ||
    extractRowClipNumber(row) !== clip.clip
  ) {
    return `第 ${id} 镜请写成「Shot ${id}｜起秒–止秒s」和「Clip${clip.clip}｜节拍｜含产品/无产品」。`;
  }
  if (span.start < clip.start - EPSILON || span.end > clip.end + EPSILON) {
    return `第 ${id} 镜时码必须在 Clip${clip.clip} 的 ${clip.start}–${clip.end}s 中间。`;
  }
  // Both tests are needed: a cell that copies "含产品/无产品" whole is refused whichever way the clip is
  // flagged.
  if (row[1].includes("含产品") !== clip.product || row[1].includes("无产品") === clip.product) {
    return `第 ${id} 镜的产品标记须与 Clip${clip.clip} 的「${productFlag(clip)}」一致。`;
  }
  const format = draftDialogueIssue(row[3], id);
  if (format) return format.reason + format.suggestion;
  row[3] = normalizeDraftDialogueCount(
    draft.fastMode && id === clip.last ? normalizeFastTailOpeningPause(row[3]) : row[3],
  );

  const speaker = extractSpeakerPrefix(row[3]);
  const callsToBuy =
    id === draft.clips!.at(-1)!.last && CTA_FOURTH_WALL_RE.test(row[3].match(QUOTED_STRETCH)?.[0] ?? "");
  if (callsToBuy && isContinuityAntagonist(speaker, draft.continuity)) {
    return `第 ${id} 镜是全片收尾 CTA 镜，不能由对手/反派「${speaker}」对观众喊橱窗/链接。请改为由主角说出带行动动词的收尾 CTA（≤10 字并留 ≥1s 静默），把对手的真香/拿货/让渡反应写进画面或前一镜。`;
  }
  return { row, span };
}
