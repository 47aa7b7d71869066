/*
 * Turns loosely filled records into complete chat attachments. The kind is settled first, because
 * the MIME default, the link address and the choice between keeping text or src all depend on it.
 * Finished attachments are then shallow-copied into the payload of a message.
 */
import type { AgentAttachment } from "../../../common/records/agent";
import type { ChatAttachment } from "../records";
import { isAttachmentKind, isShortcut, mediaKind } from "./kinds";

/** What becomes an attachment: any record with some of its fields. */
export type AttachmentSource = Partial<ChatAttachment> & { type?: string };

/** What the gateway takes with one message. */
export const MAX_CHAT_ATTACHMENTS = 14;
export const limitReached = `最多添加 ${MAX_CHAT_ATTACHMENTS} 个附件`;
const TEXT_MAX = 120_000;

const MIMES: Record<string, string> = {
  image: "image/png",
  video: "video/mp4",
  audio: "audio/mpeg",
  link: "text/uri-list",
};

/**
 * A short fraction yields few digits, so the random part is padded: 0.5 is "0.i" in base 36 and
 * becomes "i0000".
 */
export const newAttachmentId = (prefix: string) =>
  `${prefix}-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 7).padEnd(5, "0")}`;

function attachmentKind(source: AttachmentSource): string {
  const kind = String(source.kind ?? "").toLowerCase();
  if (isAttachmentKind(kind)) return kind;
  const mime = String(source.mime || source.type || "").toLowerCase();
  const name = String(source.name || source.title || source.src || "");
  if (source.url || mime === "text/uri-list" || isShortcut(name)) return "link";
  return mediaKind(name, mime) ?? "text";
}

function attachmentFileName({ name, title, src }: AttachmentSource): string {
  if (name) return name;
  const otherwise = title || "附件";
  if (!src) return otherwise;
  // A data URL has no file name, so its MIME type supplies the ending: "data:video/mp4;base64,…"
  // gives ".mp4", an empty type gives ".bin".
  if (/^data:/i.test(src)) {
    const mime = /^data:([^;,]*)/i.exec(src)?.[1] || "image";
    return `${otherwise}.${mime.split("/")[1] || "bin"}`;
  }
  // A relative src resolves against the page. Bad addresses and broken percent escapes throw and
  // fall back to the title; a path ending in a slash falls back too.
  try {
    const path = new URL(src, location.href).pathname;
    return decodeURIComponent(path.slice(path.lastIndexOf("/") + 1)) || otherwise;
  } catch {
    return otherwise;
  }
}

export function normalizedChatAttachment(source: AttachmentSource | null | undefined): ChatAttachment | null {
  if (!source) return null;
  const kind = attachmentKind(source);
  const title = (source.title || source.name || "附件").normalize();
  const isText = kind === "text" || kind === "table";
  // Kept whole for the size fallback: 130,000 characters without a given size are cut to 120,000
  // but count as 130,000.
  const text = String(source.text ?? "");
  const src = isText ? "" : source.src || "";
  return {
    id: source.id || newAttachmentId("attachment"),
    title,
    name: attachmentFileName({ ...source, title }),
    kind,
    mime: source.mime || source.type || MIMES[kind] || "text/plain",
    src,
    url: source.url || (kind === "link" ? src : ""),
    poster: (kind === "video" && source.poster) || "",
    text: isText ? text.slice(0, TEXT_MAX) : "",
    size: Number(source.size) || text.length,
  };
}

/** Prepared attachments as a message carries them. */
export const attachmentPayload = (attachments: ChatAttachment[]): AgentAttachment[] =>
  attachments.map((attachment) => ({ ...attachment }));
