/*
 * Gathers the pictures for a scheduled task and gives them addresses that still work at later
 * runs. Candidates come from addresses in the agent's arguments, then canvas nodes, then the
 * message's own attachments. Web and media addresses stay as they are, while inline data and local
 * files are copied into the media folder. A picture that cannot be kept is dropped without an
 * error, and a map of earlier copies lets the same attachment be used again without a second file.
 */
import { randomBytes } from "node:crypto";
import { copyFileSync, existsSync, mkdirSync, statSync, writeFileSync } from "node:fs";
import { dirname, extname, isAbsolute, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { nodeIn } from "../../common/records/node-view";
import { asText, isGiven, isRecord, recordsOf, trimmedText } from "../../common/values";
import { classifyFileKind, MIME_TO_EXT } from "../base/file-kinds";
import type { ToolArgs, ToolContext } from "../base/tools/record";
import { mediaAddress } from "../gateway/media-folder";
import { isHarmlessFile } from "../workspace/outbound-paths";

const MAX_ATTACH_BYTES = 30 * 1024 * 1024;
const INLINE_DATA_FALLBACK_MAX = 200 * 1024;
const MAX_ATTACHMENTS = 6;

interface Folders {
  mediaDir: string;
  userDataDir: string;
}

interface Candidate {
  src: unknown;
  title: unknown;
  /** The picture of a message. */
  from?: object;
}

export interface TaskImage {
  kind: "image";
  src: string;
  title: string;
}

/** Puts a picture into the media folder under a name of its own; answers its address. */
function keep(mediaDir: string, extension: string, write: (file: string) => void): string {
  // Time and random bytes together keep two pictures saved in the same millisecond apart.
  const name = `sched-att-${Date.now().toString(36)}-${randomBytes(3).toString("hex")}${extension}`;
  try {
    mkdirSync(mediaDir, { recursive: true });
    write(join(mediaDir, name));
    return mediaAddress(name);
  } catch {
    // An empty address means "not kept" throughout; callers drop the picture and carry on.
    return "";
  }
}

function keepInline(src: string, mediaDir: string): string {
  // Without a match both parts are undefined, the buffer is empty and the check below refuses the
  // source.
  const [, mime, data] = /^data:(image\/[a-z0-9.+-]+);base64,([a-z0-9+/=\s]+)$/i.exec(src) ?? [];
  const bytes = Buffer.from(data ?? "", "base64");
  if (!mime || bytes.length === 0 || bytes.length > MAX_ATTACH_BYTES) return "";
  // With no media folder the data itself becomes the address, so it may have at most 200 KiB.
  if (!mediaDir) return bytes.length <= INLINE_DATA_FALLBACK_MAX ? src : "";
  return keep(mediaDir, MIME_TO_EXT[mime.toLowerCase()] ?? ".png", (file) => writeFileSync(file, bytes));
}

function localPath(src: string): string {
  try {
    const path = /^file:\/\//i.test(src) ? fileURLToPath(src) : src;
    // A relative path is refused, as its meaning would depend on the folder the process runs in.
    return isAbsolute(path) && existsSync(path) ? resolve(path) : "";
  } catch {
    return "";
  }
}

function keepLocal(src: string, folders: Folders): string {
  const path = localPath(src);
  if (!path) return "";
  const { mediaDir } = folders;
  if (!mediaDir) return new URL(`file://${path}`).href;
  // A file directly in the media folder needs no copy. One in a subfolder has another dirname and
  // goes on to the checks.
  if (dirname(path) === resolve(mediaDir)) return mediaAddress(path.slice(resolve(mediaDir).length + 1));
  const { size, isFile } = { size: statSync(path).size, isFile: statSync(path).isFile() };
  const fits = isFile && size > 0 && size <= MAX_ATTACH_BYTES && classifyFileKind(path) === "image";
  if (!fits || !isHarmlessFile(path, folders)) return "";
  return keep(mediaDir, extname(path).toLowerCase() || ".jpg", (file) => copyFileSync(path, file));
}

/** What each picture of a message was copied to: two equal tasks have the same. */
const copies = new WeakMap<object, string>();

/** A picture that a task can use at every run, or nothing. */
function persistImageSrc({ src, title }: Candidate, folders: Folders): TaskImage | undefined {
  const source = trimmedText(src);
  const kept = /^(?:kelvo-media|https?):\/\//i.test(source)
    ? source
    : /^data:/i.test(source)
      ? keepInline(source, folders.mediaDir)
      : keepLocal(source, folders);
  if (!kept) return undefined;
  // Line breaks become spaces before the cut to 80 characters, so a title stays on one line.
  const name = asText(title)
    .replace(/[\r\n]+/g, " ")
    .trim()
    .slice(0, 80);
  return { kind: "image", src: kept, title: name || "产品图" };
}

/** The pictures that the agent's arguments name; undefined leaves those of the task as they are. */
export async function collectAttachments(
  args: ToolArgs,
  context: ToolContext,
  folders: Folders,
  ownByDefault: boolean,
): Promise<TaskImage[] | undefined> {
  const urls: unknown[] | undefined = Array.isArray(args.attachment_urls) ? args.attachment_urls : undefined;
  const nodeIds: unknown[] | undefined = Array.isArray(args.attachment_node_ids)
    ? args.attachment_node_ids
    : undefined;
  const asked = args.use_current_attachments;
  // An empty list counts as given, so it turns the default off.
  const isDefault = !isGiven(asked) && ownByDefault && !urls && !nodeIds;
  const withOwn = asked === true || isDefault;
  // Nothing was asked for. An empty list passes this line and ends as [], which differs from
  // undefined.
  if (!urls && !nodeIds && !withOwn) return undefined;

  const candidates: Candidate[] = [];
  // Untitled pictures are numbered by their place among the candidates: the third is "产品图3".
  const add = (src: unknown, title: unknown, from?: object) =>
    candidates.push({ src, title: title || `产品图${candidates.length + 1}`, from });
  for (const one of urls ?? []) {
    if (isRecord(one)) add(one.src ?? one.url ?? one.mediaUrl ?? one.path, one.title ?? one.name);
    else add(one, "");
  }
  for (const id of (nodeIds ?? []).map(trimmedText).filter(Boolean)) {
    // A node that cannot be fetched is skipped, and the others still count.
    const answer = await context.canvas.call("canvas_get_node", { id });
    const node = answer.ok ? nodeIn(answer) : undefined;
    const src = node?.resolvedMediaUrl ?? node?.src ?? node?.url;
    if (src) add(src, node?.title ?? node?.name);
  }
  for (const one of recordsOf(withOwn ? context.attachments : [])) {
    // An attachment copied before is represented by its copy, so a repeated call gets the same
    // address.
    const src = copies.get(one) ?? one.src ?? one.mediaUrl ?? one.path;
    if (one.kind === "image" && src) add(src, one.title ?? one.name, one);
  }

  const images = new Map<string, TaskImage>();
  for (const candidate of candidates) {
    // After six distinct pictures no more files are copied. Duplicates take no place, and the
    // first title stays.
    const image = images.size < MAX_ATTACHMENTS ? persistImageSrc(candidate, folders) : undefined;
    if (image && candidate.from) copies.set(candidate.from, image.src);
    if (image && !images.has(image.src)) images.set(image.src, image);
  }
  // If pictures were taken by default and none could be kept, the task's own stay. An explicit
  // request that finds none gives an empty list.
  return isDefault && images.size === 0 ? undefined : [...images.values()];
}
