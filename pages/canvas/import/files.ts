import { type ImportKind, isTiff, mediaKindOf } from "../../../common/records/media";

/** A file that the page holds, or one that it only knows by its path. */
export type FileEntry = File | { name: string; path?: string; type?: string };

const DOCUMENT = /\.(?:pdf|docx?|xlsx?|pptx?|rtf|html?)$/i;
/** What the page can read by itself. */
const PLAIN_TEXT =
  /\.(?:txt|md|markdown|csv|tsv|jsonl?|ya?ml|xml|log|srt|vtt|sql|py|go|rs|java|c|h|cpp|html?|css|[jt]sx?)$/i;

export const isPlainText = (name: string) => PLAIN_TEXT.test(name);

/** Empty for what the canvas cannot take. Files from the clipboard have no type, only a name. */
export function dropKindOf(file: FileEntry): ImportKind | "" {
  const type = (file.type ?? "").toLowerCase();
  const byName = isTiff(file.name ?? "") ? "image" : mediaKindOf(file.name ?? "");
  for (const kind of ["image", "video", "audio"] as const) {
    if (type.startsWith(`${kind}/`) || byName === kind) return kind;
  }
  const isDocument =
    DOCUMENT.test(file.name) ||
    isPlainText(file.name) ||
    /^text\/|pdf|word|sheet|presentation|opendocument/.test(type);
  return isDocument ? "document" : "";
}

export function dataTransferFiles({ dataTransfer }: DragEvent): File[] {
  if (!dataTransfer) return [];
  if (dataTransfer.files.length > 0) return [...dataTransfer.files];
  return [...dataTransfer.items]
    .filter((item) => item.kind === "file")
    .flatMap((item) => item.getAsFile() ?? []);
}

export const dataTransferHasFiles = (event: DragEvent) =>
  [...(event.dataTransfer?.types ?? [])].includes("Files");
