import { stripPromptMarkers } from "../prompts/prompt-tokens";
import { KELVO_CATALOG } from "./catalogue";
import { connectedNodes } from "./inputs";
import type { GenerationRecord, Scene } from "./types";

/** Every character of a script is spoken, so no mark of the written form may be left in it. */
const UNSPOKEN: [RegExp, string][] = [
  // A transcript says the same again below, with its times.
  [/^--- 时间轴 ---[ \t]*$(?:\s*^\[\d.*$)*/m, ""],
  [/!\[[^\]]*\]\([^)]*\)/g, ""],
  [/\[([^\]]*)\]\([^)]*\)/g, "$1"],
  [/^(?=.*--)[|: \t-]+$/gm, ""],
  [/^[ \t]*([*_~])(?:[ \t]*\1){2,}[ \t]*$/gm, ""],
  [/^ {0,3}#{1,6}[ \t]+/gm, ""],
  [/^[ \t]*>[ \t]?/gm, ""],
  [/^[ \t]*[-*+][ \t]+/gm, ""],
  [/^([ \t]*\d+)[.)][ \t]+/gm, "$1，"],
  [/```+/g, ""],
  [/(\*{2,3}|~~|`+)(?=\S)(.+?)\1/g, "$2"],
  [/(?<=\p{Script=Han})\*([^\s*，。,；;、]{2,})\*(?=\p{Script=Han})/gu, "$1"],
  // 长*宽*高 and a_name_like_this are no emphasis.
  [/(?<![\p{L}\d])\*(?=\S)([^*\n]+)\*|\*(?=\S)([^*\n]+)\*(?![\p{L}\d])/gu, "$1$2"],
  [/(?<![\p{L}\d])(__?)(?=[^\s_])([^\n]+?)\1(?![\p{L}\d_])/gu, "$2"],
  [/\|/g, "，"],
  [/[ \t]+/g, " "],
  [/，\s+/g, "，"],
  [/，+/g, "，"],
  [/[，、]\s*$/gm, ""],
  [/^[，、\s]+/gm, ""],
  [/[\r\n]+/g, "\n"],
];

export const narrationLine = (value: unknown): string =>
  UNSPOKEN.reduce((text, [pattern, spoken]) => text.replace(pattern, spoken), String(value ?? "")).trim();

/** One sentence for each row; the header is not spoken. */
function tableNarrationSentences(scene: Scene, node: GenerationRecord): string[] {
  const table = scene.normalizeTableData(node.columns, node.rows);
  if (!table.ok) return [];
  return table.rows
    .map((row) => row.map(narrationLine).filter(Boolean).join("，"))
    .filter(Boolean)
    .map((sentence) => `${sentence}。`);
}

export interface NarrationBlock {
  id: string;
  type: "text" | "table";
  title: string;
  text: string;
  chars: number;
  rows: number;
}

export function narrationBlockFor(scene: Scene, source: GenerationRecord): NarrationBlock | null {
  const { id, type } = source;
  if (type !== "text" && type !== "table") return null;
  const lines = type === "table" ? tableNarrationSentences(scene, source) : [narrationLine(source.text)];
  const text = lines.join("\n");
  if (!text) return null;
  const title = source.title || (type === "table" ? "表格" : "文本");
  return { id: String(id), type, title, text, chars: text.length, rows: type === "table" ? lines.length : 0 };
}

/** What an audio node speaks: the user's own words first, then what is wired into it. */
export function audioNarration(scene: Scene, node: GenerationRecord) {
  const own = stripPromptMarkers(node.prompt ?? "").trim();
  const blocks = connectedNodes(scene, node).flatMap((source) => narrationBlockFor(scene, source) ?? []);
  const script = [own, ...blocks.map((block) => block.text)].filter(Boolean).join("\n\n");
  return { script, own, blocks, chars: script.length };
}

/** The longest text that the node's speech model reads. */
export const audioMaxChars = (node: GenerationRecord): number =>
  KELVO_CATALOG.audio.find((entry) => entry.id === node.modelId)?.pricing?.max_chars ?? 3000;

export function audioLengthState(scene: Scene, node: GenerationRecord) {
  const { chars, blocks } = audioNarration(scene, node);
  const maxChars = audioMaxChars(node);
  return { chars, maxChars, over: chars > maxChars, blocks };
}
