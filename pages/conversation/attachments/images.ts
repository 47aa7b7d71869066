/*
 * Turns image attachments into data URLs that can travel inside a message. A picture is fetched,
 * redrawn smaller if that pays off, checked against the size limit and put into a copy of the
 * attachment. Other kinds, and images at a web address, pass through as they are.
 * createPreparation keeps the running or finished work for each attachment object, so starting
 * early and sending later share one result.
 */
import { servedAddress } from "../../../common/addresses";
import { failureOf } from "../../../common/values";
import { readAsDataUrl } from "../../store-media";
import type { ChatAttachment } from "../records";

/** A larger picture is worth being drawn anew. */
const CHAT_IMAGE_COMPRESS_BYTES = 500_000;
const CHAT_IMAGE_MAX_EDGE = 2048;
const QUALITY = 0.85;
const FETCH_MS = 20_000;
const SENT_MAX_BYTES = 20 * 1024 ** 2;

const WEB = /^https?:\/\//i;
const INLINE = /^data:image\//i;
const KEPT = /^image\/(?:svg|gif)/i;

/**
 * Canvas data has four bytes for each pixel, with alpha as the fourth, hence the start at 3. The
 * first value below 255 ends the search; an opaque picture is read to its end.
 */
function isTransparent(context: CanvasRenderingContext2D, { width, height }: HTMLCanvasElement): boolean {
  const { data } = context.getImageData(0, 0, width, height);
  for (let at = 3; at < data.length; at += 4) if (data[at]! < 255) return true;
  return false;
}

/**
 * What a model sees of a picture does not need more: a JPEG of bounded size, or a WebP where something shines through.
 * Nothing when it cannot be drawn.
 */
async function redrawn(picture: Blob): Promise<Blob | null> {
  const address = URL.createObjectURL(picture);
  try {
    const image = new Image();
    image.src = address;
    await image.decode();
    const { naturalWidth, naturalHeight } = image;
    // Only ever shrinks: 4096 × 1024 gives 0.5 and so 2048 × 512, while 800 × 600 keeps the scale
    // 1. The floor of 1 below saves the short side of a 5000 × 1 strip from rounding to 0.
    const scale = Math.min(1, CHAT_IMAGE_MAX_EDGE / Math.max(naturalWidth, naturalHeight));
    const surface = document.createElement("canvas");
    surface.width = Math.max(1, Math.round(naturalWidth * scale));
    surface.height = Math.max(1, Math.round(naturalHeight * scale));
    const context = surface.getContext("2d");
    if (!context || !naturalWidth || !naturalHeight) return null;
    context.drawImage(image, 0, 0, surface.width, surface.height);
    // JPEG has no alpha channel, so a picture with transparency needs the other format.
    const type = isTransparent(context, surface) ? "image/webp" : "image/jpeg";
    return await new Promise((resolve) => surface.toBlob(resolve, type, QUALITY));
  } catch {
    return null;
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** The picture, or its smaller likeness where that is worth it. */
async function compact(picture: Blob): Promise<Blob> {
  // A canvas would keep a single frame of a GIF and turn an SVG into pixels, so both go unchanged
  // at whatever size.
  if (picture.size <= CHAT_IMAGE_COMPRESS_BYTES || KEPT.test(picture.type)) return picture;
  const smaller = await redrawn(picture);
  // Giving back the very same blob matters: prepared compares by identity to learn whether
  // anything changed.
  return smaller && smaller.size > 0 && smaller.size < picture.size ? smaller : picture;
}

type MimeOfName = (name: string) => string;

async function fetched({ src, name, title }: ChatAttachment, mimeOf: MimeOfName): Promise<Blob> {
  const address = servedAddress(src, location.port);
  const reply = await fetch(address, { credentials: "include", signal: AbortSignal.timeout(FETCH_MS) });
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
  const body = await reply.blob();
  // The first of these that names an image wins, so an answer typed application/octet-stream can
  // still get its type from the file name.
  const told = [body.type, reply.headers.get("content-type") ?? "", mimeOf(name || title)];
  return new Blob([body], { type: told.find((type) => type.startsWith("image/")) ?? "image/png" });
}

async function prepared(attachment: ChatAttachment, mimeOf: MimeOfName): Promise<ChatAttachment> {
  const { kind, src } = attachment;
  if (kind !== "image" || !src || WEB.test(src)) return attachment;
  try {
    const picture = await fetched(attachment, mimeOf);
    const sent = await compact(picture);
    if (sent.size > SENT_MAX_BYTES) throw new Error("图片超过 20 MB");
    if (sent === picture && INLINE.test(src)) return attachment;
    // Remembers the address the data came from; an inline picture has none worth keeping.
    const original = INLINE.test(src) ? undefined : src;
    return { ...attachment, src: await readAsDataUrl(sent), mime: sent.type, ...(original && { original }) };
  } catch (error) {
    const reason =
      failureOf(error).name === "TimeoutError" ? "读取超时" : failureOf(error).message || "图片读取失败";
    throw new Error(`无法读取图片「${attachment.title || attachment.name}」：${reason}`);
  }
}

/** Makes attachments ready to be sent. The same one is prepared once, however often its message is tried. */
export function createPreparation(mimeOf: MimeOfName) {
  // The key is the object, not its id, so a replacement under the same id is prepared anew.
  // Storing the promise lets calls that overlap share one fetch.
  const known = new WeakMap<ChatAttachment, Promise<ChatAttachment>>();
  return (attachments: readonly ChatAttachment[]): Promise<ChatAttachment[]> =>
    Promise.all(
      attachments.map((attachment) => {
        const already = known.get(attachment);
        if (already) return already;
        const preparing = prepared(attachment, mimeOf);
        known.set(attachment, preparing);
        // A failure is forgotten so that the next try fetches again. Callers still receive the
        // rejection through the returned promise.
        preparing.catch(() => known.delete(attachment));
        return preparing;
      }),
    );
}
