import { lastTagNumber } from "../../prompts/prompt-format";
import { hasField } from "../../prompts/structured-prompt";
import {
  buildRefRetentionLine,
  buildRefSubjectLine,
  formatMarker,
  type H3Reference,
} from "./segment-references";

/* How a segment is told to go on from the last moment of the one before it. */

const DEFAULT_BRIDGE = "紧接上一段结尾动作与光影自然延续，保持同一机位连贯运动。";
const ANY_BRIDGE = /紧接上一段结尾动作与光影自然延续|结尾瞬间无缝向后延续|的画面构图、姿态与光影无缝启动延续/;

/** Empty without a tail. */
export function tailBridge(frameTag?: string, clipTag?: string): string {
  if (clipTag) {
    return `紧接 ${clipTag} 结尾瞬间无缝向后延续，起幅严格对齐 ${frameTag ?? clipTag} 的构图、姿态、光线与镜头运动速度，动作自然承接不卡顿。`;
  }
  return frameTag ? `从 ${frameTag} 的画面构图、姿态与光影无缝启动延续，不跳切、不换场景。` : "";
}

/** Adds a line at the end of a field, when one of the fields that may follow it does. */
function withEntry(text: string, field: string, following: string, line: string): string {
  const block = new RegExp(`^${field}\\s*:[\\s\\S]*?(?=\\n\\s*(?:${following})\\s*:)`, "im");
  return text.replace(block, (entries) => `${entries}\n${line}`);
}

/** A mark in the retention lines only refers to the shot; the bridge belongs into the timeline. */
function withBridge(text: string, bridge: string): string {
  const heading = /^detailed_description\s*:\s*/im.exec(text);
  const from = heading?.index ?? 0;
  const mark = /\[Shot\s*1\]\s*/i.exec(text.slice(from));
  const after = mark ?? heading;
  if (!after) return text;
  const at = from + (mark?.index ?? 0) + after[0].length;
  return `${text.slice(0, at)}${bridge} ${text.slice(at)}`;
}

/** For a prompt that is already written in fields. A second call adds nothing. */
export function appendContinuationToStructuredPrompt(
  prompt: string,
  { tailFrameRef, tailClipRef }: { tailFrameRef?: H3Reference; tailClipRef?: H3Reference } = {},
): string {
  let text = prompt.replaceAll("\r", "").trim();
  const defines = hasField(text, "subject_definitions");
  let number = lastTagNumber(text, "Subject");
  const [frameTag, clipTag] = [tailFrameRef, tailClipRef].map((ref) => {
    if (!ref || text.includes(formatMarker(ref))) return undefined;
    // A number that stands for nothing would tell the model nothing.
    if (!defines) return formatMarker(ref);
    const tag = `<Subject ${++number}>`;
    const definition = buildRefSubjectLine(tag, ref);
    text = withEntry(
      text,
      "subject_definitions",
      "summary|retention_analysis|detailed_description",
      definition,
    );
    const retention = buildRefRetentionLine(tag, ref);
    text = withEntry(text, "retention_analysis", "detailed_description|overall_soundscape", retention);
    return tag;
  });
  const bridge = tailBridge(frameTag, clipTag) || (ANY_BRIDGE.test(text) ? "" : DEFAULT_BRIDGE);
  return bridge ? withBridge(text, bridge) : text;
}
