/*
 * Checks the arguments of a tool call against the chosen role and length before the call may run.
 * Tools that are not in the gated list pass at once; the others first need a role and a length,
 * then meet the rules of their own kind. Only the creation of a video goes on to the dialogue,
 * where the size of the lines is judged before their place in the prompt. The first rule that is
 * broken gives the answer, so a call with several faults learns of them one at a time.
 */
import { asText, type Fields, listOf, sum, trimmedText } from "../../../common/values";
import { spoken } from "../measures";
import type { BlessingSelection } from "./deck";
import { SEGMENT_SECONDS } from "./library";
import { isWithin, LINE_CHARS, SEGMENT_CHARS } from "./writing";

/** What keeps the clips of a blessing video in their form. Each answers the refusal, or an empty text. */

/** When the shot of the first, second and third line may begin. */
const SPEECH_WINDOWS = [
  { min: 0, max: 2 },
  { min: 3, max: 6.5 },
  { min: 7.5, max: 10 },
];
const GATED = [
  "generate_image",
  "generate_audio",
  "generate_video",
  "submit_video_node",
  "video_stitch_clips",
];
/**
 * The time is optional. "[Shot 2] At 00:04.400" yields "00" and "04.400", which makes 4.4 seconds.
 */
const SHOT_MARKER = /^[ \t]*\[Shot\s*\d+\](?:[ \t]*At[ \t]+(\d{2}):(\d{2}(?:\.\d+)?))?/gim;

function wrongLineLengths(lines: string[]): string {
  const sizes = lines.map(spoken);
  const total = sum(sizes);
  const { min, max } = SEGMENT_CHARS;
  if (
    lines.length === 3 &&
    new Set(lines).size === 3 &&
    sizes.every((size) => isWithin(size, LINE_CHARS)) &&
    isWithin(total, SEGMENT_CHARS)
  )
    return "";
  // Three different lines of 12 characters pass one by one, but their sum of 36 is 2 short of the
  // 38 named below, and the refusal says so.
  const gap =
    (total < min && `，至少还差 ${min - total} 字`) || (total > max && `，超出上限 ${total - max} 字`) || "";
  const detail = lines.length > 0 ? `（各句：${sizes.join("+")} 字${gap}）` : "";
  return `这段有 ${lines.length} 条台词，共 ${total} 个口播字${detail}。每 15 秒请现写 3 条不同台词，每条建议 14–18 字（允许 8–20 字），总计 38–55 字（建议 42–52 字），填进 dialogue_lines。`;
}

function wrongShots(lines: string[], prompt: string): string {
  // What follows a sound or music heading is cut off, so a line that is quoted only there does not
  // count as spoken in a shot.
  const [seen] = prompt.split(/^[ \t]*(?:overall_soundscape|non_diegetic_music):/im);
  const markers = [...seen.matchAll(SHOT_MARKER)];
  // A shot's text runs to the next marker, the last one's to the end. Only the first marker may go
  // without a time and then begins at 0; a later one without a time gets NaN.
  const shots = markers.map(({ 1: minutes, 2: seconds, index }, place) => ({
    time: minutes === undefined && place === 0 ? 0 : Number(minutes) * 60 + Number(seconds),
    text: seen.slice(index, markers[place + 1]?.index),
  }));
  const isInTime = (line: string, index: number) =>
    isWithin(shots.find(({ text }) => text.includes(line))?.time ?? Number.NaN, SPEECH_WINDOWS[index]);
  return lines.every(isInTime)
    ? ""
    : "请把三条台词分别写入三个 [Shot N] 的表演描述。第一句放在第一个镜头，第二句的镜头用 At 00:04.400，第三句的镜头用 At 00:08.800，结尾给最后一句留停顿。";
}

export function blessingVideoToolError(
  tool: string,
  args: Fields,
  { role, seconds }: BlessingSelection,
): string {
  if (!GATED.includes(tool)) return "";
  if (!role || !seconds) return "角色已由当前技能确定。请先通过选择卡确认时长（15秒、30秒、45秒）。";
  const count = seconds / SEGMENT_SECONDS;
  // Compared strictly: the text "15" is not the number 15 and is refused.
  const isSegment = args.seconds === SEGMENT_SECONDS && args.ratio === "9:16";
  if (tool === "submit_video_node" && !isSegment)
    return "请按草稿的生成参数提交，明确传入 seconds: 15 和 ratio: 9:16，以便准确计算本段时长与报价。";
  const ids = listOf(args.node_ids);
  if (
    tool === "video_stitch_clips" &&
    (count === 1 || ids.length !== count || new Set(ids).size !== count || args.transition === "fade")
  ) {
    return `请按段号传入 ${count} 个不同的已完成视频节点，使用硬切保留完整片长。15 秒档直接使用唯一的已完成视频节点。`;
  }
  if (tool !== "generate_video") return "";
  if (!isSegment) return `本次祝福视频为 ${seconds} 秒，请创建 ${count} 个独立的 15 秒、9:16 视频节点。`;
  const isPlaced =
    trimmedText(args.segment_group) &&
    Number.isInteger(args.segment_index) &&
    isWithin(Number(args.segment_index), { min: 1, max: count });
  if (count > 1 && !isPlaced)
    return `请为 ${count} 个分段使用同一个 segment_group，segment_index 依次填 1 至 ${count}。`;
  const lines = listOf(args.dialogue_lines).map(trimmedText).filter(Boolean);
  // The order matters: the second check looks up a speech window by the line's index, and the
  // first lets through exactly three lines, as many as there are windows.
  return wrongLineLengths(lines) || wrongShots(lines, asText(args.prompt));
}
