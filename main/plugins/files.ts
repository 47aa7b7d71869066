/*
 * Gives plugin panels their file operations: uploads, files in a plugin's data folder, and text
 * taken from documents. What a panel sends is first reduced to bytes, either its own or those
 * behind an address it may name, and is then stored in the media folder under a fresh name or
 * passed to the document reader. Failures are thrown with messages meant for the user.
 */
import { randomBytes } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { storedAddress } from "../../common/addresses";
import { asText, type Fields, failureOf, fieldsOf, reasonOf, trimmedText } from "../../common/values";
import type { Host } from "../../host";
import type { DocumentReader } from "../documents/reader";
import type { createMediaFolder } from "../gateway/media-folder";
import type { Materials } from "../media/material";

export interface FilesOptions {
  userData: string;
  media: Pick<ReturnType<typeof createMediaFolder>, "addFile" | "saveOnce">;
  materials: Pick<Materials, "withMaterial">;
  documents: DocumentReader;
  dialogs: Pick<Host["dialogs"], "pickFiles">;
}

const DOCUMENTS = "docx doc pdf pptx xlsx txt md markdown csv json rtf odt".split(" ");
const EXTENSIONS = new Map([
  ["image/jpeg", ".jpg"],
  ["image/png", ".png"],
  ["image/webp", ".webp"],
  ["image/gif", ".gif"],
  ["video/mp4", ".mp4"],
  ["video/webm", ".webm"],
  ["audio/mpeg", ".mp3"],
]);

/** An address that a panel may name. A path on the disk is none: a panel is not to read the user's files. */
export function allowedAddress(value: unknown): string {
  const address = storedAddress(trimmedText(value));
  // Data addresses pass just in base64 form, and plain http does not pass.
  if (/^(?:kelvo-(?:media|gallery):\/\/|https:\/\/|data:[^,]*;base64,)/.test(address)) return address;
  // A bare file name is taken as one in the media folder: "a b.png" ends up as "a%20b.png" in its
  // address. A slash, backslash or colon rules this out, which keeps paths from matching.
  if (/^[^/\\:]+\.\w+$/.test(address)) return `kelvo-media://media/${encodeURIComponent(address)}`;
  throw new Error("无法识别的素材来源");
}

function extensionOf(name: string, type: string, bytes: Uint8Array) {
  // The name's own ending wins over the type. If neither helps, the first two bytes tell a JPEG,
  // and anything else is called .png.
  if (/^\.[a-z0-9]{2,5}$/i.test(extname(name))) return extname(name).toLowerCase();
  return EXTENSIONS.get(type) ?? (bytes[0] === 0xff && bytes[1] === 0xd8 ? ".jpg" : ".png");
}

function withHint(error: unknown): never {
  const { hint = "" } = failureOf(error);
  // Without a hint the message stays as it is, because every string includes the empty one. A hint
  // already in the message is not added twice.
  const message = reasonOf(error);
  throw new Error(message.includes(hint) ? message : `${message}。${hint}`);
}

/** All that a panel can do with files. A source is `{ bytes, type, name }` or `{ url }`. */
export function createPluginFiles({ userData, media, materials, documents, dialogs }: FilesOptions) {
  async function bytesOf({ bytes, url }: Fields): Promise<Uint8Array> {
    // Bytes win over a url when a source has both.
    if (bytes instanceof Uint8Array) return bytes;
    const read = await materials.withMaterial(allowedAddress(url), (file) => readFile(file));
    if (!read) throw new Error(`找不到素材：${url}`);
    return read;
  }

  // Drops spaces, brackets and the like, so "我的 图(1).png" gives "我的图1". A name with nothing left
  // gets the fallback.
  const stemOf = (name: string) =>
    basename(name, extname(name))
      .replace(/[^\w\u4e00-\u9fa5-]/g, "")
      .slice(0, 24) || "plugin-upload";

  async function store(bytes: Uint8Array, name: string, type: unknown, stem = stemOf(name)) {
    // The time and six random hex digits keep files with the same stem apart. Should a name still
    // exist, the "wx" flag makes the write fail instead of replacing that file.
    const mark = `${Date.now().toString(36)}${randomBytes(3).toString("hex")}`;
    const file = `${stem}-${mark}${extensionOf(name, asText(type), bytes)}`;
    return media.addFile(file, (path) => writeFile(path, bytes, { flag: "wx" }));
  }

  return {
    async upload(payload: Fields) {
      const source = fieldsOf(payload.source);
      // A data address yields no name, as its content would otherwise be taken for one; for others
      // the query and fragment are cut off first.
      const name = asText(source.name) || basename(asText(source.url).replace(/^data:.*|[?#].*/s, ""));
      const { mediaUrl: url } = await store(await bytesOf(source), name, source.type);
      return { url, fileId: url };
    },

    async writeToPluginDir(pluginId: string, payload: Fields) {
      const relativePath = asText(payload.path).replaceAll("\\", "/").replace(/^\/+/, "");
      // join resolves "..", which could climb out of the data folder, so it is refused wherever it
      // stands, even in "a..b.txt". Leading slashes are already stripped, so "/a/b.txt" is taken
      // as "a/b.txt".
      if (!relativePath || /\.\.|[:\0]/.test(relativePath)) throw new Error("插件目录路径不合法");
      const source = fieldsOf(payload.source);
      const bytes = await bytesOf(source);
      // Not beside the plugin's code, which every update replaces.
      const path = join(userData, "plugins", pluginId, "data", relativePath);
      await mkdir(dirname(path), { recursive: true });
      // Replaces a file already at this path, unlike the copy in the media folder.
      await writeFile(path, bytes);
      const name = basename(path);
      // A panel keeps the same picture at each of its openings.
      const { mediaUrl: url } = await media.saveOnce(bytes, stemOf(name), (stem) =>
        store(bytes, name, source.type, stem),
      );
      return {
        url,
        path,
        relativePath,
        bytes: bytes.length,
      };
    },

    async pickDocument() {
      // The user chooses the file, so a path on the disk is read here. The panel gets its base
      // name and text, not the path.
      const [path] = await dialogs.pickFiles({
        title: "选择脚本 / 文档",
        buttonLabel: "填入故事",
        filters: [
          { name: "脚本 / 文档", extensions: DOCUMENTS },
          { name: "所有文件", extensions: ["*"] },
        ],
      });
      if (!path) return { canceled: true };
      const { kind, bytes, text } = await documents.extractDocumentText(path).catch(withHint);
      return { canceled: false, name: basename(path), kind, bytes, text };
    },

    async extractDocument(payload: Fields) {
      const source = fieldsOf(payload.source);
      const name = trimmedText(source.name);
      // Checked before the bytes are fetched, as the reader is given the name along with the
      // content.
      if (!name) throw new Error("没有收到文件名");
      const content = await bytesOf(source);
      const { kind, bytes, text } = await documents
        .extractDocumentTextFromBuffer(content, name)
        .catch(withHint);
      return { name, kind, bytes, text };
    },
  };
}

export type PluginFiles = ReturnType<typeof createPluginFiles>;
