/*
 * Reads one file into a normalized attachment with a new id. readFile settles the kind and checks
 * the size before any content is read, then hands over: documents to the desktop bridge or the
 * text decoder, media to the store, while text and shortcuts are decoded directly. The ways meet
 * again in fileAttachment and linkAttachment. Refusals are thrown as errors whose message is shown
 * to the user as it stands.
 */
import { decodeText } from "../../../common/decode-text";
import { HEIC_REFUSED, isHeic } from "../../../common/records/media";
import { dataOf } from "../../answer";
import { storeMedia } from "../../store-media";
import type { ChatAttachment } from "../records";
import { openSmall } from "./chips";
import { attachmentKindForFile, isPlainDocument } from "./kinds";
import { newAttachmentId, normalizedChatAttachment } from "./record";

const MB = 1024 ** 2;
const CHAT_DOCUMENT_MAX_BYTES = 30 * MB;
const CHAT_TEXT_FILE_MAX_BYTES = MB;
const CHAT_MEDIA_FILE_MAX_BYTES = 50 * MB;

const SHORTCUT_LINE = /^[ \t]*url[ \t]*=(.*)$/im;
const SHORTCUT_STRING = /<string>\s*(https?:\/\/[^<]*)<\/string>/i;
const ADDRESS = /https?:\/\/[^\s"'<>]+/i;
const WEB = /^https?:\/\//i;

const ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

/** The address in a link shortcut of any system, or in a dropped text; empty when there is none. */
export function parseShortcutUrlText(text: string): string {
  const line = SHORTCUT_LINE.exec(text)?.[1].trim() ?? "";
  if (WEB.test(line)) return line;
  const entry = SHORTCUT_STRING.exec(text)?.[1].trim();
  // This form is XML, so "?a=1&amp;b=2" has to become "?a=1&b=2". The single pass decodes nothing
  // twice: "&amp;lt;" ends as "&lt;".
  if (entry) return entry.replace(/&(amp|lt|gt|quot|apos);/g, (_, name) => ENTITIES[name]);
  return ADDRESS.exec(text)?.[0] ?? "";
}

export const linkAttachment = (address: string, fields: Partial<ChatAttachment> = {}) =>
  normalizedChatAttachment({
    id: newAttachmentId("link"),
    title: address,
    name: address,
    kind: "link",
    mime: "text/uri-list",
    url: address,
    src: address,
    ...fields,
  })!;

/**
 * Sets no kind; each caller names it in the fields, which are spread last and so override the
 * defaults.
 */
const fileAttachment = (file: File, fields: Partial<ChatAttachment>) =>
  normalizedChatAttachment({
    id: newAttachmentId("file"),
    title: file.name,
    name: file.name,
    mime: file.type,
    size: file.size,
    ...fields,
  })!;

function withText(file: File, text: string, mime: string): ChatAttachment {
  if (!text.trim()) throw new Error(`《${file.name}》里没有可用的文字`);
  return fileAttachment(file, { kind: "text", text, mime });
}

/** Where a document lies. One that was pasted from the file manager may only be known to the system's clipboard. */
async function pathOf(file: File): Promise<string> {
  const bridge = window.kelvoDesktop;
  // Tries the file's own path, then the bridge, and last the system clipboard, where a file is
  // matched by name alone. A failed clipboard read counts as no path, and the answer is then an
  // empty string.
  const path = (file as File & { path?: string }).path || bridge?.pathForFile(file);
  if (path || !bridge?.clipboard?.read) return path || "";
  const held = await bridge.clipboard.read().catch(() => undefined);
  return (held?.ok && held.data.files?.find(({ name }) => name === file.name)?.path) || "";
}

async function readDocument(file: File): Promise<ChatAttachment> {
  const extract = window.kelvoDesktop?.doc.extract;
  const path = extract && (await pathOf(file));
  if (extract && path) {
    const answer = await dataOf(extract(path), "未知原因").catch((error) => {
      throw new Error(`《${file.name}》读不出来：${error?.message || "未知原因"}`);
    });
    return withText(file, answer.text.trim(), file.type || "application/octet-stream");
  }
  // Some plain files arrive here by their type: data.csv labelled application/vnd.ms-excel counts
  // as a document, yet can be decoded without the desktop bridge.
  if (!isPlainDocument(file.name)) {
    throw new Error("PDF / Office 文档需要在桌面版里导入（网页环境没有解析器）");
  }
  return withText(file, (await textOf(file)).trim(), "text/plain");
}

const unreadable = (file: File) => new Error(`无法读取文件：${file.name}`);
const textOf = (file: File) =>
  file.arrayBuffer().then(
    (bytes) => decodeText(new Uint8Array(bytes)),
    () => Promise.reject(unreadable(file)),
  );

async function readMedia(file: File, kind: "image" | "video" | "audio"): Promise<ChatAttachment> {
  // The name's extension is preferred. A file called "photo" of type image/svg+xml gets ".svg"
  // from the middle part of its type.
  const ext = /\.[a-z0-9]{2,5}$/i.exec(file.name)?.[0] ?? `.${file.type.split(/[/+]/)[1] ?? ""}`;
  try {
    if (file.size === 0) throw unreadable(file);
    // "photo.png" gives "photo"; a file named just ".png" leaves nothing, and the kind stands in.
    const prefix = file.name.slice(0, file.name.length - ext.length) || kind;
    const src = await storeMedia({ bridge: window.kelvoDesktop }, file, { prefix, ext });
    // Proves that the browser can decode the stored picture before it is attached; a failure ends
    // in the catch below.
    if (kind === "image") await openSmall(src);
    return fileAttachment(file, { kind, src });
  } catch {
    // Whatever went wrong, an empty file, storing or decoding, the user gets the same message.
    throw unreadable(file);
  }
}

/** Reads one file; what is refused is thrown with the words for the user. */
export async function readFile(file: File): Promise<ChatAttachment> {
  // Has to come before the kind is sought: mediaKind gives nothing for HEIC, so the user would
  // mostly get the general refusal instead of this one.
  if (isHeic(file)) throw new Error(HEIC_REFUSED);
  const kind = attachmentKindForFile(file);
  if (!kind) {
    throw new Error("暂不支持这种文件，请选择图片、视频、音频、文档、链接快捷方式或常见文本文件");
  }
  if (kind === "document") {
    if (file.size > CHAT_DOCUMENT_MAX_BYTES) throw new Error("文档附件不能超过 30 MB");
    return readDocument(file);
  }
  if (kind === "text" || kind === "link") {
    if (file.size > CHAT_TEXT_FILE_MAX_BYTES) throw new Error("文本附件不能超过 1 MB");
    const text = await textOf(file);
    if (kind === "text") return withText(file, text, file.type || "text/plain");
    const address = parseShortcutUrlText(text);
    if (!address) throw new Error(`链接文件「${file.name}」里没有找到网址`);
    // "Docs.url" becomes "Docs"; a file named only ".url" falls back to the address.
    const title = file.name.replace(/\.(?:url|webloc)$/i, "") || address;
    return linkAttachment(address, { title, name: file.name, size: file.size });
  }
  if (file.size > CHAT_MEDIA_FILE_MAX_BYTES) throw new Error("媒体附件不能超过 50 MB");
  return readMedia(file, kind);
}
