import type { GenerationRecord, Scene } from "./types";

/** The nodes that feed a node: the sources of its edges in their order, each once. */
export function connectedNodes(scene: Scene, node: GenerationRecord): GenerationRecord[] {
  if (node.id === undefined) return [];
  const id = String(node.id);
  const taken = new Set<string>();
  const sources: GenerationRecord[] = [];
  for (const edge of scene.edges) {
    if (edge.lineage || String(edge.to) !== id || taken.has(String(edge.from))) continue;
    taken.add(String(edge.from));
    const source = scene.nodeById(edge.from);
    if (source) sources.push(source);
  }
  return sources;
}

/** What a text or table node hands on as text; models read a table best as Markdown. */
export function nodeTextPayload(scene: Scene, node: GenerationRecord): string {
  if (node.type === "text") return String(node.text ?? "").trim();
  if (node.type !== "table") return "";
  const table = scene.normalizeTableData(node.columns, node.rows);
  if (!table.ok) return "";
  const line = (cells: string[]) => `| ${cells.join(" | ")} |`;
  const cell = (text: string) =>
    text
      .replaceAll("|", "\\|")
      .replace(/[\r\n]+/g, " ")
      .trim();
  return [table.columns.map(cell), table.columns.map(() => "---"), ...table.rows.map((row) => row.map(cell))]
    .map(line)
    .join("\n");
}

/** All of them, as their writer left them. */
export const wiredTexts = (scene: Scene, node: GenerationRecord): string =>
  connectedNodes(scene, node)
    .map((source) => nodeTextPayload(scene, source))
    .filter(Boolean)
    .join("\n\n");

export interface TextSource {
  id: string;
  type: "text" | "table";
  title: string;
  chars: number;
  rows?: number;
}

/** The wired text and tables as reference text, and where it came from. */
export function connectedTextContext(
  scene: Scene,
  node: GenerationRecord,
): { text: string; sections: string[]; sources: TextSource[]; length: number } {
  const sections: string[] = [];
  const sources: TextSource[] = [];
  for (const source of connectedNodes(scene, node)) {
    const payload = nodeTextPayload(scene, source);
    if (!payload) continue;
    const isTable = source.type === "table";
    sections.push(`【${source.title || (isTable ? "表格" : "文本")}】\n${payload}`);
    sources.push({
      id: String(source.id),
      type: isTable ? "table" : "text",
      title: source.title ?? "",
      chars: payload.length,
      ...(isTable && { rows: Array.isArray(source.rows) ? source.rows.length : 0 }),
    });
  }
  const text = sections.join("\n\n");
  return { text, sections, sources, length: text.length };
}
