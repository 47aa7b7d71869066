/*
 * Sorts files into kinds by name and MIME type, and gives each attachment kind its icon and label.
 * attachmentKindForFile goes from the narrow to the broad: links, then media, documents and
 * finally text. The document and text extension sets also feed the file pickers' lists, so a new
 * extension there reaches both. The kind "document" exists only for files and has no icon or label
 * of its own.
 */
import { isHeic, MEDIA_EXTENSIONS } from "../../../common/records/media";
import type { IconName } from "../../markup";

/** What an attachment can be: its icon, and what messages to the user call it. */
const KINDS: Record<string, { glyph: IconName; label: string }> = {
  image: { glyph: "image", label: "图片" },
  video: { glyph: "video", label: "视频" },
  audio: { glyph: "audio", label: "音频" },
  text: { glyph: "file-text", label: "文件" },
  link: { glyph: "link", label: "链接" },
  table: { glyph: "table", label: "表格" },
  panorama: { glyph: "globe", label: "全景图" },
  subject: { glyph: "users", label: "主体库" },
  editor: { glyph: "film", label: "剪辑时间线" },
};

/**
 * Looks at own keys only, so a kind such as "constructor" is not found on the prototype. Unknown
 * kinds get the fallbacks below.
 */
export const isAttachmentKind = (kind: string) => Object.hasOwn(KINDS, kind);
export const mentionGlyph = (kind: string): IconName =>
  isAttachmentKind(kind) ? KINDS[kind].glyph : "image";
export const kindLabel = (kind: string): string => (isAttachmentKind(kind) ? KINDS[kind].label : "节点");

const words = (text: string) => text.split(" ");
const MEDIA = {
  image: new Set([...MEDIA_EXTENSIONS.image, ...words("tif tiff")]),
  video: new Set([...MEDIA_EXTENSIONS.video, ...words("mpg mpeg ogv 3gp")]),
  audio: new Set([...MEDIA_EXTENSIONS.audio, ...words("opus oga wma amr")]),
};
const DOCUMENTS = new Set(words("doc docx pdf ppt pptx xls xlsx rtf odt ods odp epub"));
const DOCUMENT_TYPE = /pdf|msword|ms-excel|ms-powerpoint|officedocument|opendocument|\/rtf|epub/;
const TEXTS = new Set(
  words(
    "txt md markdown csv tsv json jsonl yaml yml xml html htm css js jsx ts tsx py java c cpp h hpp go rs sh ps1 " +
      "sql log mjs cjs vue kt rb php swift bat ini toml conf srt vtt ass",
  ),
);
/** Documents that are plain text: the page can read them by itself. */
const PLAIN_DOCUMENT = /\.(?:txt|md|markdown|csv|tsv|jsonl?|ya?ml|xml|html?)$/i;
const SHORTCUT = /\.(?:url|webloc)$/i;

export const isPlainDocument = (name: string) => PLAIN_DOCUMENT.test(name);
export const isShortcut = (name: string) => SHORTCUT.test(name);

/**
 * The last extension in lower case without its dot: "a.TAR.GZ" gives "gz", "README" gives an empty
 * string.
 */
const extensionOf = (name: string) => /\.([^./\\]+)$/.exec(name)?.[1].toLowerCase() ?? "";

/** Nothing for what is no picture, film or sound. */
export function mediaKind(name: string, type: string): keyof typeof MEDIA | undefined {
  if (isHeic({ name, type })) return undefined;
  const extension = extensionOf(name);
  // Systems take TypeScript for a film.
  if (TEXTS.has(extension) && !type.startsWith("image/")) return undefined;
  const kinds = Object.keys(MEDIA) as (keyof typeof MEDIA)[];
  // Either sign is enough, so clip.mpg with an empty type is still a video. If several kinds
  // match, the order of MEDIA decides.
  return kinds.find((kind) => type.startsWith(`${kind}/`) || MEDIA[kind].has(extension));
}

export type FileKind = "link" | "image" | "video" | "audio" | "document" | "text";

/** Nothing for what no message can carry. */
export function attachmentKindForFile({ name, type }: Pick<File, "name" | "type">): FileKind | undefined {
  // The tests below compare with lower-case prefixes, here and in mediaKind.
  const mime = type.toLowerCase();
  const extension = extensionOf(name);
  // Comes first because a shortcut may carry a text type and would otherwise be attached as its
  // raw contents.
  if (mime === "text/uri-list" || isShortcut(name)) return "link";
  const media = mediaKind(name, mime);
  if (media) return media;
  // Has to precede the text test: text/rtf also begins with "text/" but needs the document path.
  if (DOCUMENTS.has(extension) || DOCUMENT_TYPE.test(mime)) return "document";
  return mime.startsWith("text/") || TEXTS.has(extension) ? "text" : undefined;
}

/**
 * Each argument must be a collection of extensions. A bare string is iterable too and would fall
 * apart into letters: "txt" would give ".t", ".x", ".t".
 */
const listed = (...extensions: Iterable<string>[]) =>
  extensions.flatMap((each) => [...each].map((one) => `.${one}`));
const ANY_MEDIA = ["image/*", "video/*", "audio/*"];

/** What the file pickers offer; a replacement is one file that is read where it is. */
export const ACCEPTED = [...ANY_MEDIA, ...listed(["url", "webloc"], DOCUMENTS, TEXTS)].join(",");
export const ACCEPTED_REPLACEMENT = [...ANY_MEDIA, ...listed(TEXTS)].join(",");
