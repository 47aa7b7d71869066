import { entryOf, namesIn, objectWithList } from "../../lenient-json";
import { soundOf } from "../../prompts/structured-prompt";
import { isLine } from "../../prompts/turns";
import { asText, listOf } from "../../values";

/* What of a script is said. Around it stand its shots, headings, pictures and captions. */

const NOBODY_SPEAKS = "无台词";

const SYSTEM = `你从视频脚本里抄出要说出口的话，只输出一个 JSON 对象：{"speakers":["店员"],"shots":["第一段的话","第二段的话"]}。
脚本分了镜头或时间段时一段一项，没有人说话的段写「${NOBODY_SPEAKS}」；没有分段时只写一项，保留原文的换行。
说出口的话照抄原文，一字不改，一句不漏；只有一个人说话时不写名字，speakers 写 []；旁白，或有几个人说话时，每一行都写成「谁：话」，speakers 写出他们每一个，叫法和「谁：」一样。画面、动作、字幕、时间，以及「口播」「台词」「钩子」「卖点」这类标题都不抄。`;

/** Nothing where each line is said as it stands. */
export const scriptQuestion = (script: string) =>
  /[:：【[“「『"]/.test(script) ? { system: SYSTEM, message: `脚本：\n${script}` } : undefined;

export interface Script {
  /** One text for each of its shots. */
  shots: string[];
  /** Who is named before a line. */
  speakers: string[];
}

/** What is said, in the script's own words; undefined when the answer has others. */
export function readScript(reply: string, script: string): Script | undefined {
  const answer = objectWithList(reply, "shots");
  const shots = listOf(answer?.shots).map((shot) => asText(entryOf(shot, "text").text).trim());
  const [written, speakers] = [soundOf(script), namesIn(answer?.speakers)];
  // What stands between the words may be left out: 主播（惊讶）：…
  const said = shots.filter(isLine).flatMap((shot) => shot.split(/[\s\p{P}\p{S}]+/u));
  const isCopied =
    said.some(Boolean) && said.every((words) => written.includes(words) || speakers.includes(words));
  if (!isCopied) return undefined;
  return { shots: shots.map((shot) => (isLine(shot) ? shot : NOBODY_SPEAKS)), speakers };
}
