/*
 * Holds the attachments of the two composers in two arrays on shell.state and puts the functions
 * that change them on the shell. An addition is normalized, tested for refusal, pushed and
 * redrawn; removing and clearing edit the same arrays in place and end in the same redraw. Each
 * row is drawn from what is held plus the entries of shell.filesBeingRead. installAttachments
 * gives that list and chatComposerMark their first values, so it has to run before files are taken
 * in.
 */
import type { IconName } from "../../markup";
import type { Shell } from "../../shell/shell";
import type { ComposerScope } from "../../shell/state";
import type { ChatAttachment } from "../records";
import { attachmentChipMarkup, paintChips, readingChipMarkup } from "./chips";
import { kindLabel, mentionGlyph } from "./kinds";
import { openAttachmentPreview } from "./preview";
import {
  type AttachmentSource,
  attachmentPayload,
  limitReached,
  MAX_CHAT_ATTACHMENTS,
  normalizedChatAttachment,
} from "./record";

declare module "../../shell/shell" {
  interface Shell {
    defaultAttachmentScope(): ComposerScope;
    /** Adds to a composer what it can take; answers why it did not, or nothing. */
    takeAttachment(attachment: ChatAttachment, scope: ComposerScope): string | undefined;
    openAttachmentPreview(attachment: ChatAttachment | undefined): void;
    /** The icon of a kind of attachment. */
    mentionGlyph(kind: string): IconName;
    /** Files on their way into a composer, as chips that wait. */
    filesBeingRead: { name: string; scope: ComposerScope }[];
    /** Changes when the chat composer begins anew: what was meant for the old message must not land in the next. */
    chatComposerMark: number;
  }
}

const FORMS = { home: "homeComposer", chat: "chatComposer" } as const;
const ROWS = { home: "homeMentions", chat: "chatMentions" } as const;
const INPUTS = { home: "homePrompt", chat: "chatInput" } as const;
const NEED_CONTENT = new Set(["image", "video", "audio", "panorama"]);

/** Each reading of a file gets another id; a node has one. */
const isFile = ({ id }: ChatAttachment) => /^(?:attachment|file|link|fldfile)-/.test(id);

/** The attachments that each of the two composers holds for its next message. */
export function installAttachments(shell: Shell): void {
  const { state } = shell;
  // Hands out the live array, not a copy: a push, splice or index assignment by a caller changes
  // the state itself.
  const bucket = (scope: ComposerScope = shell.defaultAttachmentScope()) =>
    scope === "home" ? state.homeMentions : state.chatMentions;

  // The order decides which reason the user sees: missing content first, then a full composer,
  // then a duplicate. A duplicate offered to a full composer is therefore told the limit.
  function refusal(attachment: ChatAttachment, held: ChatAttachment[]): string | undefined {
    const { kind, id, src, url, name, size, title } = attachment;
    if (NEED_CONTENT.has(kind) && !src) {
      return `${kind === "panorama" ? "图片" : kindLabel(kind)}还没有可用的文件数据`;
    }
    if (held.length >= MAX_CHAT_ATTACHMENTS) return limitReached;
    // Name and size count only between two files, because a file read twice has two ids. A
    // photo.png of 2048 bytes that is picked again is refused this way, while a canvas node with
    // the same name and size is not. Empty urls and zero sizes prove nothing and are passed over.
    const known = held.some(
      (one) =>
        one.id === id ||
        (url !== "" && one.url === url) ||
        (size > 0 && one.name === name && one.size === size && isFile(one) && isFile(attachment)),
    );
    return known ? `已经添加过「${title}」` : undefined;
  }

  function takeAttachment(attachment: ChatAttachment, scope: ComposerScope): string | undefined {
    const held = bucket(scope);
    const reason = refusal(attachment, held);
    if (reason) return reason;
    held.push(attachment);
    renderChatMentions();
    return undefined;
  }

  // Answers true only when the attachment was added. A source that cannot be normalized gives
  // false without a toast; a refusal gives false with one.
  function addChatMention(source: AttachmentSource, scope: ComposerScope = shell.defaultAttachmentScope()) {
    const attachment = normalizedChatAttachment(source);
    if (!attachment) return false;
    const reason = takeAttachment(attachment, scope);
    if (reason) shell.showToast(reason, "alert");
    else shell.showToast(`已添加${kindLabel(attachment.kind)}：${attachment.title}`);
    return !reason;
  }

  function removeChatMention(id: string, scope?: ComposerScope): void {
    // Without a scope the chat list is searched first, and an id that is not there is looked for
    // at home. An id in neither list removes nothing.
    const from = scope || (state.chatMentions.some((one) => one.id === id) ? "chat" : "home");
    const held = bucket(from);
    const at = held.findIndex((one) => one.id === id);
    if (at >= 0) held.splice(at, 1);
    const row = document.getElementById(ROWS[from]);
    // Must be read before the redraw, which takes the removed chip and its focused button out of
    // the page. Focus then goes to the prompt instead of being lost.
    const hadFocus = row?.contains(document.activeElement);
    renderChatMentions();
    if (hadFocus) document.getElementById(INPUTS[from])?.focus();
  }

  function renderAttachmentScope(scope: ComposerScope): void {
    const row = document.getElementById(ROWS[scope]);
    if (!row) return;
    const held = bucket(scope);
    const reading = shell.filesBeingRead.filter((file) => file.scope === scope);
    paintChips(row, [
      ...held.map((attachment) => attachmentChipMarkup(attachment, scope)),
      ...reading.map(({ name }) => readingChipMarkup(name)),
    ]);
    // A row with only waiting chips is shown, but the form's class below counts just what is
    // really held.
    row.hidden = row.childElementCount === 0;
    document.getElementById(FORMS[scope])?.classList.toggle("has-attachments", held.length > 0);
  }

  function renderChatMentions(): void {
    renderAttachmentScope("home");
    renderAttachmentScope("chat");
    shell.updateChatSuggestion();
  }

  function clearChatMentions(sent?: readonly ChatAttachment[]): void {
    // Clearing everything moves the mark, so files still being read for the old message are
    // refused on arrival. Taking away only what was sent leaves the mark, and they may still land.
    if (!sent) shell.chatComposerMark += 1;
    const kept = sent ? state.chatMentions.filter((one) => !sent.some(({ id }) => id === one.id)) : [];
    // Replaces the contents within the same array, so references handed out by bucket stay valid.
    // Holding a, b and c with a and b sent leaves c, which was added meanwhile.
    state.chatMentions.splice(0, Number.POSITIVE_INFINITY, ...kept);
    renderChatMentions();
  }

  Object.assign(shell, {
    defaultAttachmentScope: () => (state.route === "home" ? "home" : "chat"),
    takeAttachment,
    openAttachmentPreview: (attachment) => openAttachmentPreview(shell, attachment),
    mentionGlyph,
    filesBeingRead: [],
    chatComposerMark: 0,
  } satisfies Partial<Shell>);
  Object.assign(shell.replica, {
    attachmentBucket: bucket,
    attachmentPayload,
    isImageAttachment: (attachment) => attachment?.kind === "image",
    addChatMention,
    removeChatMention,
    renderChatMentions,
    clearChatMentions,
  } satisfies Partial<Shell>);
}
