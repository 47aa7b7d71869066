import type { ChatImagePart, ChatTextPart } from "../../../common/chat";
import type { AgentHistoryEntry } from "../../../common/records/agent";
import { asText, cutTo, isRecord } from "../../../common/values";
import { isImageAddress } from "./digests";
import type { Message, Run } from "./state";
import { truncate } from "./texts";

/** What the model pays for a picture does not grow with its bytes. */
const DATA_IMAGE_CHARS = 1200;
const HISTORY_TEXT_CHARS = 6000;
const HISTORY_IMAGES = 4;

const isTextPart = (part: unknown): part is ChatTextPart =>
  isRecord(part) && part.type === "text" && typeof part.text === "string";
const isImagePart = (part: unknown): part is ChatImagePart => isRecord(part) && part.type === "image_url";
const addressOf = (part: unknown) => (isImagePart(part) ? asText(part.image_url?.url) : "");

export function messageText({ content }: Pick<Message, "content">): string {
  if (typeof content === "string") return content;
  return Array.isArray(content)
    ? content
        .filter(isTextPart)
        .map(({ text }) => text)
        .join("\n")
    : "";
}

export const isToolResultMessage = (message: Message) =>
  message.role === "user" && messageText(message).startsWith("[tool:");

/** A skill's document that the model has read. */
export function isSkillDocToolMessage(message: Message): boolean {
  const text = messageText(message);
  return (
    /^\[tool:(?:read_skill_file|load_skill)\]/.test(text) && !/"ok"\s*:\s*false/.test(text.slice(0, 120))
  );
}

export function messageChars({ content }: Message): number {
  if (typeof content === "string") return content.length;
  if (!Array.isArray(content)) return asText(JSON.stringify(content)).length;
  return content.reduce((sum, part) => {
    if (isTextPart(part)) return sum + part.text.length;
    if (!isImagePart(part)) return sum + asText(JSON.stringify(part)).length;
    const address = addressOf(part);
    return sum + (/^data:image\//i.test(address) ? DATA_IMAGE_CHARS : address.length);
  }, 0);
}
export const conversationChars = (list: readonly Message[]) =>
  list.reduce((sum, message) => sum + messageChars(message), 0);

const imagesOf = ({ content }: Message) =>
  Array.isArray(content) ? content.filter((part) => addressOf(part) !== "").length : 0;
export const countConversationImages = (list: readonly Message[]) =>
  list.reduce((sum, message) => sum + imagesOf(message), 0);

/** What belongs together: a word of the user or the program, and all that followed from it. */
export function splitConversationSegments(list: readonly Message[]): Message[][] {
  const segments: Message[][] = [];
  for (const message of list) {
    const begins = message.role === "user" && !isToolResultMessage(message);
    if (begins || segments.length === 0) segments.push([message]);
    else segments.at(-1)!.push(message);
  }
  return segments;
}

const NOTE_MARK = "（系统提示：为控制上下文";
export const omissionNote = (segments: number) =>
  `${NOTE_MARK}，已省略中间 ${segments} 段较早的对话与工具记录；当前画布状态以系统提示为准，不要向用户复述本条。）`;

export function withContextNote(message: Message, note: string): Message {
  const { content } = message;
  if (messageText(message).includes(NOTE_MARK)) return message;
  return {
    ...message,
    content:
      typeof content === "string" ? `${content}\n\n${note}` : [...content, { type: "text", text: note }],
  };
}

export function stripImagesFromMessage(message: Message, note = ""): Message {
  const { content } = message;
  if (!Array.isArray(content) || !content.some(isImagePart)) return message;
  const rest = content.filter((part) => !isImagePart(part));
  if (note && !rest.some((part) => isTextPart(part) && part.text.includes(note))) {
    rest.push({ type: "text", text: note });
  }
  return { ...message, content: rest.length > 0 ? rest : [{ type: "text", text: "[图片已省略]" }] };
}

/** A text that was cut before with the same ending stays as it is. */
export function compactToolMessageText(message: Message, cap: number, suffix: string): Message {
  const cut = (text: string) =>
    text.length <= cap || (text.endsWith(suffix) && text.length <= cap + suffix.length)
      ? text
      : cutTo(text, cap) + suffix;
  const { content } = message;
  if (typeof content === "string") {
    const text = cut(content);
    return text === content ? message : { ...message, content: text };
  }
  if (!Array.isArray(content) || !content.some((part) => isTextPart(part) && cut(part.text) !== part.text)) {
    return message;
  }
  return {
    ...message,
    content: content.map((part) => (isTextPart(part) ? { ...part, text: cut(part.text) } : part)),
  };
}

/** Results, answers and notes that the program put into the user's mouth. */
const HOST_WORDS = /^\[(?:tool:|question_answer\]|system[\]·])/;

export const isOfUser = (message: Message) =>
  message.role === "user" && !HOST_WORDS.test(messageText(message));

/** What the run was asked at first, and what the user added when continuing it. */
export const tasksOf = ({ userGoal, input }: Run) => [userGoal, input.message];

/** Enough to know a task by; longer messages lie in several parts. */
const TASK_CHARS = 8000;

/** The messages that gave the run its tasks, by their words. Earlier talk of the project may stand before them. */
export function findTasks(list: readonly Message[], tasks: readonly string[]): Message[] {
  const found = tasks
    .map((task) => cutTo(task.trim(), TASK_CHARS))
    .filter(Boolean)
    .map((words) =>
      list.findLastIndex((message) => isOfUser(message) && messageText(message).includes(words)),
    );
  return list.filter((_, index) => found.includes(index));
}

/** The newest messages; tasks that are not among them take the place of the oldest. */
export function latestMessages(list: readonly Message[], count: number, tasks: readonly string[]): Message[] {
  const latest = list.slice(-count);
  const missing = findTasks(list, tasks).filter((message) => !latest.includes(message));
  return [...missing, ...latest.slice(missing.length)];
}

/** A message of an earlier conversation as a model can read it; null when nothing is left of it. */
export function normalizeMessageEntry(
  entry: AgentHistoryEntry,
  { maxTextChars = HISTORY_TEXT_CHARS } = {},
): Message | null {
  const { role, content, attachments } = entry ?? {};
  if (role !== "user" && role !== "assistant") return null;
  const cut = (text: string) => (maxTextChars > 0 ? truncate(text, maxTextChars) : text);

  if (Array.isArray(content)) {
    const parts = content
      .filter((part) => (isTextPart(part) ? part.text.trim() !== "" : isImageAddress(addressOf(part))))
      .map((part) => (isTextPart(part) ? { ...part, text: cut(part.text) } : part));
    return parts.length > 0 ? { role, content: parts } : null;
  }
  if (typeof content !== "string") return null;
  const images = (role === "user" && Array.isArray(attachments) ? attachments : [])
    .filter((attachment) => attachment?.kind === "image" && isImageAddress(attachment.src))
    .slice(0, HISTORY_IMAGES)
    .map(({ src }): ChatImagePart => ({ type: "image_url", image_url: { url: src! } }));
  const text = content.trim();
  if (images.length > 0) {
    return { role, content: [{ type: "text", text: cut(text) || "请查看这些附件。" }, ...images] };
  }
  return text ? { role, content: cut(content) } : null;
}
