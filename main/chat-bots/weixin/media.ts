/*
 * Moves media between local files and the service's store, encrypted on the way up and decrypted
 * on the way down. An upload reads its file twice: once for the digest that the request for a
 * place must carry, then through the cipher into the request body. The header that answers the
 * upload becomes the parameter in the message item, next to the key. A download takes address and
 * key from such an item and decrypts the picture as a whole in memory.
 */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { createReadStream } from "node:fs";
import { pipeline, Readable } from "node:stream";
import { asText, type Fields, fieldsOf } from "../../../common/values";
import { downloadPicture, type OutboundFile, within } from "../client";

const CIPHER = "aes-128-ecb";
const BLOCK = 16;
const UPLOAD_MS = 600_000;
const MEDIA_TYPES = { image: 1, video: 2, file: 3 };

export const ITEM = { text: 1, image: 2, file: 4, video: 5 };

interface Upload {
  cdnUrl: string;
  to: string;
  askForPlace(request: Fields): Promise<Fields>;
  stop: AbortSignal;
}

/** Puts a file on the service's store, encrypted as it is read; answers the item of a message that shows it. */
export async function uploadFile(
  file: OutboundFile,
  { cdnUrl, to, askForPlace, stop }: Upload,
): Promise<Fields> {
  const digest = createHash("md5");
  for await (const chunk of createReadStream(file.path)) digest.update(chunk);
  const key = randomBytes(BLOCK);
  const filekey = randomBytes(16).toString("hex");
  // The cipher's padding adds 1 to 16 bytes, so a file of 32 bytes becomes 48, just as one of 33
  // does, and an empty one 16. The place request and the content-length both need this size before
  // anything is encrypted.
  const padded = (Math.floor(file.bytes / BLOCK) + 1) * BLOCK;
  const { upload_full_url, upload_param } = await askForPlace({
    filekey,
    media_type: MEDIA_TYPES[file.kind],
    to_user_id: to,
    rawsize: file.bytes,
    rawfilemd5: digest.digest("hex"),
    filesize: padded,
    no_need_thumb: true,
    aeskey: key.toString("hex"),
  });
  if (!upload_full_url && !upload_param) throw new Error("微信没有给出上传地址");
  const query = new URLSearchParams({ encrypted_query_param: asText(upload_param), filekey });
  const stored = await within(UPLOAD_MS, stop, async (signal) => {
    const encrypted = pipeline(createReadStream(file.path), createCipheriv(CIPHER, key, null), () => {});
    // A stream is accepted as a fetch body only together with half duplex.
    const init = {
      method: "POST",
      headers: { "content-type": "application/octet-stream", "content-length": String(padded) },
      body: Readable.toWeb(encrypted),
      duplex: "half",
      signal,
    };
    const url = asText(upload_full_url) || `${cdnUrl}/upload?${query}`;
    // An upload that is refused or stopped early leaves the stream half read; destroying it also
    // closes the file.
    const response = await fetch(url, init as RequestInit).finally(() => encrypted.destroy());
    await response.body?.cancel();
    const param = response.ok && response.headers.get("x-encrypted-param");
    if (!param) throw new Error(`文件没有传到微信（HTTP ${response.status}）`);
    return param;
  });
  // Encodes the 32 hex digits of the key, not its 16 bytes, which gives 44 characters instead of
  // 24.
  const aes_key = Buffer.from(key.toString("hex")).toString("base64");
  const media = { encrypt_query_param: stored, aes_key, encrypt_type: 1 };
  if (file.kind === "image") return { type: ITEM.image, image_item: { media, mid_size: padded } };
  if (file.kind === "video") return { type: ITEM.video, video_item: { media, video_size: padded } };
  return { type: ITEM.file, file_item: { media, file_name: file.name, len: String(file.bytes) } };
}

function keyOf(image: Fields): Buffer {
  if (image.aeskey) return Buffer.from(asText(image.aeskey), "hex");
  const decoded = Buffer.from(asText(fieldsOf(image.media).aes_key), "base64");
  // Sixteen decoded bytes are the key itself; anything else is read as hex digits, the form that
  // uploadFile writes.
  return decoded.length === BLOCK ? decoded : Buffer.from(decoded.toString("latin1"), "hex");
}

export async function downloadImage(image: Fields, cdnUrl: string, stop: AbortSignal): Promise<Buffer> {
  const { full_url, encrypt_query_param } = fieldsOf(image.media);
  const query = new URLSearchParams({ encrypted_query_param: asText(encrypt_query_param) });
  const encrypted = await downloadPicture(asText(full_url) || `${cdnUrl}/download?${query}`, stop, BLOCK);
  try {
    const decipher = createDecipheriv(CIPHER, keyOf(image), null);
    return Buffer.concat([decipher.update(encrypted), decipher.final()]);
  } catch {
    throw new Error("图片无法解密");
  }
}
