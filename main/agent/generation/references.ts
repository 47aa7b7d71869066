import { showsPicture } from "../../../common/models/references";
import { type NodeQuestion, type NodeView, nodeIn, nodesIn } from "../../../common/records/node-view";
import { trimmedText } from "../../../common/values";
import type { RunCanvas, ToolResult } from "../../base/tools/record";
import { sendableAddress } from "../hand";

/** How many nodes are connected to a new one. */
export const MAX_LINKS = 12;
const MAX_READ = 16;
const MAX_IMAGES = 16;
const MAX_AUDIOS = 3;

export interface ImageReferences {
  /** What the connected texts and tables say. */
  texts: string[];
  /** Addresses of the pictures that are ready. */
  images: string[];
  /** As prompts count them: two cards may show the same picture, which is sent once. */
  counted: string[];
  /** Nodes that a picture cannot be made from. */
  skipped: { id: string; type: string; title: string }[];
}

const skippedOf = (nodes: NodeView[], usable: string[]): ImageReferences["skipped"] =>
  nodes.filter(({ type }) => !usable.includes(type)).map(({ id, type, title = "" }) => ({ id, type, title }));

export const NO_REFERENCES: ImageReferences = { texts: [], images: [], counted: [], skipped: [] };

export const referenceIds = (given: unknown): string[] =>
  (Array.isArray(given) ? given : []).map(trimmedText).filter(Boolean);

/** Unreadable nodes are left out. */
export async function readReferenceNodes(
  ids: unknown,
  canvas: RunCanvas,
  more?: NodeQuestion,
): Promise<NodeView[]> {
  const wanted = referenceIds(Array.isArray(ids) ? ids.slice(0, MAX_READ) : []);
  const answers = await Promise.all(
    wanted.map((id) =>
      canvas.call("canvas_get_node", { id, with_photos: true, ...more }).catch(() => undefined),
    ),
  );
  return answers.flatMap((answer) => (answer?.ok && nodeIn(answer)) || []);
}

/** For what will be paid for, or refers to its pictures by number: one that is missing would spoil it. */
export async function requireReferenceNodes(ids: unknown, canvas: RunCanvas): Promise<NodeView[]> {
  const wanted = referenceIds(ids).slice(0, MAX_READ);
  const nodes = await readReferenceNodes(wanted, canvas);
  const missing = wanted.filter((id) => !nodes.some((node) => String(node.id) === id));
  if (missing.length > 0) throw new Error(`读不到参考节点 ${missing.join("、")}，没有执行；请先核对节点 id`);
  const group = nodes.find(({ type }) => type === "group");
  if (group) throw new Error(await whyNoGroup(group, canvas));
  return nodes;
}

/** Nothing of what lies in a group would go along. */
async function whyNoGroup({ id, title }: NodeView, canvas: RunCanvas): Promise<string> {
  const listed = nodesIn(await canvas.call("canvas_list_nodes", { detail: true }));
  const members = listed.filter(
    ({ type, parentId, hidden }) => parentId === id && !hidden && type !== "label",
  );
  const names = members.slice(0, MAX_LINKS).map((one) => `「${one.title || "未命名"}」（${one.id}）`);
  const way = names.length > 0 ? `改为引用里面要用的：${names.join("、")}` : "里面也是空的";
  return `「${title || id}」是编组，不能当参考，没有提交，也没有扣费。${way}`;
}

const cellOf = (value: unknown) =>
  trimmedText(
    trimmedText(value)
      .replaceAll("|", "\\|")
      .replace(/[\r\n]+/g, " "),
  );
const lineOf = (cells: string[]) => `| ${cells.join(" | ")} |`;

/** Models read a table best as Markdown. Columns without a heading say nothing. */
function tableText({ columns, rows }: NodeView): string {
  if (!Array.isArray(columns) || !Array.isArray(rows)) return "";
  const kept = columns.flatMap((heading, index) => (trimmedText(heading) ? [index] : []));
  const cells = rows
    .map((row) => kept.map((index) => cellOf(Array.isArray(row) ? row[index] : "")))
    .filter((row) => row.some(Boolean));
  if (kept.length === 0 || cells.length === 0) return "";
  const headings = kept.map((index) => cellOf(columns[index]));
  return [headings, kept.map(() => "---"), ...cells].map(lineOf).join("\n");
}

const textOf = (node: NodeView) =>
  node.type === "text" ? trimmedText(node.text) : node.type === "table" ? tableText(node) : "";

const isFinished = ({ src, status }: NodeView) => (status ? showsPicture({ src, status }) : !!src);

/** The refusal when a picture to be followed is not there yet: without it the numbers of the others would shift, too. */
export function unfinishedPicture(nodes: NodeView[]): ToolResult | undefined {
  const waiting = nodes.filter((node) => node.type === "image" && !isFinished(node));
  const names = waiting.map(({ id, title }) => `「${title || id}」`).join("");
  if (waiting.length === 0) return undefined;
  // Of one that nobody has made, or that has failed, nothing will come by itself.
  const idle = waiting.find(({ status }) => status === "error" || status === "empty");
  const [state, way] = !idle
    ? ["还没有完成", "等它完成"]
    : [idle.status === "error" ? "上一次生成失败了" : "还没有生成", "先生成它"];
  return { ok: false, error: `参考图${names}${state}，没有提交，也没有扣费。${way}，或不引用它再提交` };
}

/** The refusal when a subject to be followed holds no picture: what is bought would show somebody else. */
function emptySubject(nodes: NodeView[]): ToolResult | undefined {
  const empty = nodes.find(({ type, members }) => type === "subject" && !members?.length);
  return (
    empty && {
      ok: false,
      error: `主体「${empty.title || empty.id}」里还没有图片，没有提交，也没有扣费。先用 canvas_subject_op 的 add_members 加入图片，或不引用它再提交`,
    }
  );
}

/** The refusal when all that is to be followed is left out: what is bought would have nothing to do with it. */
function noPicture(nodes: NodeView[]): ToolResult | undefined {
  const [first] = nodes;
  if (!first || !nodes.every(({ type }) => ["video", "link", "panorama"].includes(type))) return undefined;
  const way = first.type === "panorama" ? "canvas_panorama_op 的 capture" : "video_extract_frame";
  return {
    ok: false,
    error: `「${first.title || first.id}」不是图片，图片模型看不到它，没有提交，也没有扣费。先用 ${way} 截出画面，再引用截出的图片`,
  };
}

/** "@图4_Clip01_KF1" is a picture's title. */
const LABEL = /@图\s*(\d+)(?![\d_])/g;

/** A prompt with the numbers under which its pictures are sent. */
export const withSentNumbers = (prompt: string, { images, counted }: ImageReferences) =>
  prompt.replace(LABEL, (label, number) => {
    const place = images.indexOf(counted[number - 1]);
    return place < 0 ? label : `@图${place + 1}`;
  });

/** The refusal when a prompt follows a picture that is not sent with it: what is bought would show somebody else. */
export function unsentPicture(prompt: unknown, { images, counted }: ImageReferences): ToolResult | undefined {
  const numbers = [...trimmedText(prompt).matchAll(LABEL)].map(([, number]) => Number(number));
  const missing = numbers.find((number) => number > images.length && !images.includes(counted[number - 1]));
  return missing
    ? {
        ok: false,
        error: `提示词写了 @图${missing}，但只连了 ${images.length} 张参考图，没有提交，也没有扣费。请用 reference_node_ids 按顺序连上，或改写提示词`,
      }
    : undefined;
}

export function imageReferences(nodes: NodeView[]): ImageReferences {
  const sections = nodes.flatMap((node) => {
    const text = textOf(node);
    return text ? [`【${node.title || (node.type === "table" ? "表格" : "文本")}】\n${text}`] : [];
  });
  const pictures = nodes.flatMap((node) => {
    if (node.type === "subject") return (node.members ?? []).map(({ src }) => src);
    return node.type === "image" && isFinished(node) ? String(node.src) : [];
  });
  return {
    texts: sections,
    counted: pictures,
    images: [...new Set(pictures)].slice(0, MAX_IMAGES),
    skipped: skippedOf(nodes, ["text", "table", "image", "subject"]),
  };
}

/** The refusal when the picture would stand on a card of a long film that waits for another one. */
async function earlyPicture(
  { title, count, reference_node_ids }: PictureArgs,
  canvas: RunCanvas,
): Promise<ToolResult | undefined> {
  const card_titled = trimmedText(title);
  // Several are numbered, and stand on no card.
  if (!card_titled || Number(count) >= 2) return undefined;
  const asked: NodeQuestion = { card_titled, reference_node_ids: referenceIds(reference_node_ids) };
  const card = nodeIn(await canvas.call("canvas_get_node", asked).catch(() => undefined));
  return card?.whyHeld ? { ok: false, error: `没有提交，也没有扣费：${card.whyHeld}` } : undefined;
}

interface PictureArgs {
  prompt?: string;
  title?: string;
  count?: number;
  reference_node_ids?: unknown;
}

/** What a picture shall be made from, or the refusal when it cannot be: also asked before its price is. */
export async function pictureReferences(
  args: PictureArgs,
  { canvas, mediaDir }: { canvas: RunCanvas; mediaDir: string },
): Promise<ImageReferences | { refused: ToolResult }> {
  const nodes = await requireReferenceNodes(args.reference_node_ids, canvas);
  const references = imageReferences(nodes);
  const refused =
    unfinishedPicture(nodes) ??
    emptySubject(nodes) ??
    noPicture(nodes) ??
    unsentPicture(args.prompt, references) ??
    strayReference(references.images, mediaDir) ??
    (await earlyPicture(args, canvas));
  return refused ? { refused } : references;
}

/** Recordings whose voice the speech takes on, and the voice that an earlier speech was given. */
export function audioReferences(nodes: NodeView[]) {
  const recordings = nodes.filter(({ type }) => type === "audio");
  return {
    audios: [...new Set(recordings.flatMap(({ src }) => (src ? [String(src)] : [])))].slice(0, MAX_AUDIOS),
    voiceId: trimmedText(recordings.find(({ audioVoiceId }) => audioVoiceId)?.audioVoiceId),
    skipped: skippedOf(nodes, ["text", "table", "audio"]),
  };
}

/** The refusal when a reference is a file outside the media folder: a canvas may come from anybody. */
export function strayReference(addresses: unknown, mediaDir: string): ToolResult | undefined {
  const given = Array.isArray(addresses) ? addresses.map((one) => trimmedText(one?.src ?? one)) : [];
  const isStray = given.some((address) => address && !sendableAddress(address, mediaDir));
  return isStray ? { ok: false, error: "参考素材的文件不在媒体库里，请先导入" } : undefined;
}
