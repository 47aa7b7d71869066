import type { ChatPart } from "../../../common/chat";
import type { AgentAttachment } from "../../../common/records/agent";
import { cutTo } from "../../../common/values";
import { TEXT_MAX } from "../../chat/requests";
import { nodeIdOf, outsideNote } from "./attached";
import { formatVideoMeta, resolveNodeImageUrl, resolveNodeVideoGrid, sheetNote } from "./digests";
import type { AgentServices, Message } from "./state";

const KINDS: Record<string, string> = {
  image: "图片",
  video: "视频",
  audio: "音频",
  text: "文本",
  table: "表格",
  link: "链接",
  subject: "主体",
};
export const onCanvas = (id: string) => `（画布节点 ${id}）`;
/** As much as a conversation without tools gets. */
const TEXT_CHARS = 60_000;

/** Whole, however long: what the user wrote, and the attachments behind a long document. */
function textParts(text: string): ChatPart[] {
  const part = cutTo(text, TEXT_MAX);
  const rest = text.slice(part.length);
  return [{ type: "text", text: part }, ...(rest ? textParts(rest) : [])];
}

/** A request cuts what is longer than its parts may be. */
export function inParts({ role, content }: Message): Message {
  if (typeof content === "string")
    return { role, content: content.length > TEXT_MAX ? textParts(content) : content };
  return { role, content: content.flatMap((part) => (part.type === "text" ? textParts(part.text) : part)) };
}

/** The user's message with all that came with it, as a model can read it. */
export async function openingMessage(
  services: AgentServices,
  message: string,
  attachments: AgentAttachment[],
): Promise<Message> {
  const say = (text: string, images: ChatPart[] = []) =>
    inParts({ role: "user", content: images.length > 0 ? [{ type: "text", text }, ...images] : text });
  if (attachments.length === 0) return say(message);
  const seen = await Promise.all(attachments.map((attachment) => look(services, attachment)));
  const list = seen.map(({ line }) => line).join("\n");
  const text = `${message || "请查看这些附件。"}\n\n附件：\n${list}`;
  const images = seen.flatMap(({ image }) => (image ? [image] : []));
  return say(text, images);
}

/** How an attachment or a node is called, by which calls can name it. */
export const nameOf = (kind: string, title: string | undefined, where: string) =>
  `${KINDS[kind] ?? kind}「${title || "未命名"}」${where}`;

export const labelOf = (attachment: AgentAttachment): string => {
  const { kind, title, name } = attachment;
  const id = nodeIdOf(attachment);
  return nameOf(kind, title || name, id ? onCanvas(id) : outsideNote(attachment));
};

/** The text of a document. Who gets only a part of it is told so. */
export function documentLine(attachment: AgentAttachment, room = TEXT_CHARS): string {
  const { text = "" } = attachment;
  const part = cutTo(text, Math.min(room, TEXT_CHARS));
  const isPart = part.length < text.length;
  const advice = room < TEXT_CHARS ? "需要后面的内容时请用户再附上一次" : "要告诉用户";
  const note = isPart ? `（共 ${text.length} 字，这里只有前 ${part.length} 字，${advice}）` : "";
  return `- ${labelOf(attachment)}${note}：\n${part}`;
}

/** What one attachment says of itself, and how it looks. */
async function look(
  services: AgentServices,
  attachment: AgentAttachment,
): Promise<{ line: string; image?: ChatPart }> {
  const { kind, src, url, text } = attachment;
  const address = src || url || "";
  const label = `- ${labelOf(attachment)}`;
  const picture = (dataUrl: string): ChatPart => ({ type: "image_url", image_url: { url: dataUrl } });
  // Tools take these addresses; the data of a picture would only fill the conversation.
  const where = /^(?:data|blob):/i.test(address) || !address ? "" : ` ${address}`;
  if (kind === "image") {
    const image = await resolveNodeImageUrl(services, address);
    return image
      ? { line: `${label}${where}`, image: picture(image) }
      : { line: `${label}${where}（图片无法读取）` };
  }
  if (kind === "video") {
    const sheet = await resolveNodeVideoGrid(services, address);
    if (!sheet) return { line: `${label}${where}` };
    return {
      line: `${label}${where}（${formatVideoMeta(sheet)}；附图为${sheetNote(sheet)}）`,
      image: picture(sheet.dataUrl),
    };
  }
  return { line: text ? documentLine(attachment) : `${label}${where}` };
}
