import type { ChatPart } from "../../../common/chat";
import type { AgentAttachment } from "../../../common/records/agent";
import { cutTo } from "../../../common/values";
import { TEXT_MAX } from "../../chat/requests";
import { nodeIdOf, outsideNote } from "./attached";
import { formatVideoMeta, resolveNodeImageUrl, resolveNodeVideoGrid } from "./digests";
import type { AgentServices, Message } from "./state";
import { truncate } from "./texts";

const KINDS: Record<string, string> = {
  image: "图片",
  video: "视频",
  audio: "音频",
  text: "文本",
  table: "表格",
};
const TEXT_CHARS = 12_000;

/** Whole, however long: what the user wrote, and the attachments behind a long document. */
function textParts(text: string): ChatPart[] {
  const part = cutTo(text, TEXT_MAX);
  const rest = text.slice(part.length);
  return [{ type: "text", text: part }, ...(rest ? textParts(rest) : [])];
}

/** The user's message with all that came with it, as a model can read it. */
export async function openingMessage(
  services: AgentServices,
  message: string,
  attachments: AgentAttachment[],
): Promise<Message> {
  const say = (text: string, images: ChatPart[] = []): Message => {
    const isShort = images.length === 0 && text.length <= TEXT_MAX;
    return { role: "user", content: isShort ? text : [...textParts(text), ...images] };
  };
  if (attachments.length === 0) return say(message);
  const seen = await Promise.all(attachments.map((attachment) => look(services, attachment)));
  const list = seen.map(({ line }) => line).join("\n");
  const text = `${message || "请查看这些附件。"}\n\n附件：\n${list}`;
  const images = seen.flatMap(({ image }) => (image ? [image] : []));
  return say(text, images);
}

/** What one attachment says of itself, and how it looks. */
async function look(
  services: AgentServices,
  attachment: AgentAttachment,
): Promise<{ line: string; image?: ChatPart }> {
  const { id, kind, title, name, src, url, text } = attachment;
  const address = src || url || "";
  const node = nodeIdOf(attachment) ? `（画布节点 ${id}）` : outsideNote(attachment);
  const label = `- ${KINDS[kind] ?? kind}「${title || name || "未命名"}」${node}`;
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
      line: `${label}${where}（${formatVideoMeta(sheet)}；附图为按时间排列的画面）`,
      image: picture(sheet.dataUrl),
    };
  }
  return { line: text ? `${label}：\n${truncate(text, TEXT_CHARS)}` : `${label}${where}` };
}
