/*
 * Brings files, pastes and drops into a composer and readies attachments for sending. addChatFiles
 * reads its files one after another, hands each to shell.takeAttachment and at once begins its
 * preparation, which sending picks up later. whileReading wraps both adding and replacing: it
 * keeps shell.filesBeingRead and state.attachmentBusy in step with the work and wakes those who
 * wait on attachmentsRead once nothing is being read. The chat composer's mark, taken before
 * reading, tells whether a finished file still belongs to the current message.
 */
import { withPictureCount } from "../../../common/records/node-view";
import { asText, failureOf } from "../../../common/values";
import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import type { ComposerScope } from "../../shell/state";
import type { ChatAttachment } from "../records";
import { createPreparation } from "./images";
import { kindLabel } from "./kinds";
import { readFile } from "./read-file";
import { limitReached, MAX_CHAT_ATTACHMENTS, normalizedChatAttachment } from "./record";

declare module "../../shell/shell" {
  interface Shell {
    /** Answers whether the file took the attachment's place. */
    replaceChatAttachment(file: File | undefined, scope: ComposerScope, id: string): Promise<boolean>;
  }
}

function clipboardFiles({ clipboardData }: ClipboardEvent): File[] {
  if (!clipboardData) return [];
  // Office programs add a picture of the text that was copied; the text is what is wanted.
  const isRichText = ["text/plain", "text/html"].every((type) => clipboardData.getData(type).trim());
  if (isRichText) return [];
  // The single items are asked only when the file list is empty. An item that yields no file drops
  // out through the empty array.
  if (clipboardData.files.length > 0) return [...clipboardData.files];
  return [...clipboardData.items].flatMap((item) => (item.kind === "file" && item.getAsFile()) || []);
}

/** Nobody sees a subject but by its pictures: they go along behind all that was attached. */
function withSubjects(attachments: readonly ChatAttachment[]): ChatAttachment[] {
  const membersOf = ({ kind, id }: ChatAttachment) =>
    (kind === "subject" &&
      canvas()
        ?.getState()
        .nodes.find((node) => node.id === id)?.members) ||
    [];
  // Built from the attachments as given, not from the counted copies, so picture titles carry the
  // subject's plain title. Members without a usable picture are left out.
  const pictures = attachments.flatMap((subject) =>
    membersOf(subject).flatMap(({ id, name, src }) => {
      const title = `${subject.title} · ${name}`;
      const picture = normalizedChatAttachment({ id: `attachment-${id}`, kind: "image", title, src });
      return picture ? { ...picture, subjectId: subject.id } : [];
    }),
  );
  const counted = attachments.map((one) => {
    const { length } = membersOf(one);
    return length > 1 ? { ...one, title: withPictureCount(one.title, length) } : one;
  });
  // Cuts from the end, where the pictures are, and never below the number of attachments given.
  // With one place left under the limit, one picture goes along; with none left, no picture does.
  return [...counted, ...pictures].slice(0, Math.max(attachments.length, MAX_CHAT_ATTACHMENTS));
}

/** Files, pastes and drops on their way into a composer, and attachments on their way out. */
export function installAttachmentIntake(shell: Shell): void {
  const { state } = shell;
  const prepareChatAttachments = createPreparation((name) => shell.imageMimeForName(name));
  const waiting: (() => void)[] = [];

  /** Shows the files as chips until `work` has dealt with them; a message that is sent meanwhile waits for them. */
  async function whileReading<Result>(
    files: File[],
    scope: ComposerScope,
    work: (done: () => void) => Promise<Result>,
  ) {
    // These objects are told apart by identity, so two files of the same name, or two calls at
    // once, do not remove each other's chips.
    const chips = files.map(({ name }) => ({ name, scope }));
    // Takes from the front, which fits because files are finished in order. The final call in the
    // finally block removes what an early return or an error left.
    const drop = (count: number) => {
      const gone = new Set(chips.splice(0, count));
      shell.filesBeingRead = shell.filesBeingRead.filter((chip) => !gone.has(chip));
    };
    shell.filesBeingRead = [...shell.filesBeingRead, ...chips];
    state.attachmentBusy = true;
    shell.renderChatMentions();
    try {
      return await work(() => drop(1));
    } finally {
      drop(chips.length);
      // Another call may still be reading, so the flag falls only when the shared list is empty.
      state.attachmentBusy = shell.filesBeingRead.length > 0;
      shell.renderChatMentions();
      // The queue is emptied before its entries run, so each waiter is released once.
      if (!state.attachmentBusy) for (const go of waiting.splice(0)) go();
    }
  }

  // One toast sums up the whole batch. Two added and one refused gives both counts and the reason;
  // of several reasons only the first is shown. A single refused file shows its reason alone.
  function tell(added: { kind: string; title: string }[], refused: string[]): void {
    const [first] = added;
    const [reason] = refused;
    if (!reason) {
      if (added.length === 1) shell.showToast(`已添加${kindLabel(first.kind)}：${first.title}`);
      else if (first) shell.showToast(`已添加 ${added.length} 个附件`);
    } else if (added.length + refused.length === 1) shell.showToast(reason, "alert");
    else {
      const taken = first ? `已添加 ${added.length} 个附件，` : "";
      shell.showToast(`${taken}${refused.length} 个没有添加：${reason}`, "alert");
    }
  }

  async function addChatFiles(
    given: Iterable<File>,
    scope = shell.defaultAttachmentScope(),
  ): Promise<number> {
    const files = [...given];
    if (files.length === 0) return 0;
    // Taken before the first read, since the composer can begin anew during each wait below.
    const mark = shell.chatComposerMark;
    const added: { kind: string; title: string }[] = [];
    const refused: string[] = [];
    await whileReading(files, scope, async (done) => {
      for (const [at, file] of files.entries()) {
        // Asked again for each file because the list can grow while one is read. With five files
        // and two free places, the last three are refused without being read.
        if (shell.attachmentBucket(scope).length >= MAX_CHAT_ATTACHMENTS) {
          refused.push(...files.slice(at).map(() => limitReached));
          return;
        }
        try {
          const attachment = await readFile(file);
          // Concerns the chat composer alone; files for home go on. This file and those after it
          // are all counted as refused.
          if (scope === "chat" && mark !== shell.chatComposerMark) {
            refused.push(...files.slice(at).map(() => "对话已经切换"));
            return;
          }
          // Must come before takeAttachment, whose redraw would otherwise show the waiting chip
          // beside the finished one.
          done();
          const reason = shell.takeAttachment(attachment, scope);
          if (reason) {
            refused.push(reason);
            continue;
          }
          added.push(attachment);
          // So that sending finds it ready; what fails now is told then.
          void prepareChatAttachments([attachment]).catch(() => undefined);
        } catch (error) {
          // A file that fails is noted and the loop goes on with the next.
          done();
          refused.push(asText(failureOf(error).message));
        }
      }
    });
    tell(added, refused);
    return added.length;
  }

  async function replaceChatAttachment(file: File | undefined, scope: ComposerScope, id: string) {
    // Looked up afresh each time, because removals during the read can shift the index.
    const place = () => shell.attachmentBucket(scope).findIndex((one) => one.id === id);
    if (!file || place() < 0) return false;
    return whileReading([file], scope, async () => {
      try {
        const attachment = await readFile(file);
        // The old one may have gone while the file was read.
        const at = place();
        if (at < 0) return false;
        // The old id stays, so whatever refers to the attachment by id still finds it. No redraw
        // is needed here: whileReading does it when this work ends.
        shell.attachmentBucket(scope)[at] = { ...attachment, id };
        shell.showToast(`已替换附件：${attachment.title}`);
        return true;
      } catch (error) {
        shell.showToast(asText(failureOf(error).message), "alert");
        return false;
      }
    });
  }

  /** A copy of canvas nodes that was pasted as text: each becomes an attachment. */
  function citeCopiedNodes(text: string, scope: ComposerScope): boolean {
    const copied = canvas()?.clipboardSnapshot();
    // Windows ends the lines of what it keeps in its own way.
    const plain = (words: string) => words.replaceAll("\r", "").trim();
    // Both sides lose carriage returns and outer white space first, so "a\r\nb" matches "a\nb".
    // Any other difference means the text came from elsewhere and is pasted normally.
    if (!text || !copied || plain(copied.text) !== plain(text)) return false;
    let added = 0;
    for (const node of copied.nodes) {
      const title = node.title || (node.kind === "table" ? "表格" : "文本");
      const { id, text: content } = node;
      const source = { id, title, name: `${title}.md`, kind: "text", text: content, size: content.length };
      if (shell.addChatMention(source, scope)) added += 1;
    }
    if (copied.nodes.length === 0) shell.showToast("这个节点没有可用的文字", "alert");
    else if (added > 1) shell.showToast(`已添加 ${added} 个附件`);
    // True means that the paste was recognized, even if no node could be added; the caller then
    // keeps the raw text out of the input.
    return true;
  }

  function handleChatPaste(event: ClipboardEvent, scope = shell.defaultAttachmentScope()): boolean {
    const files = clipboardFiles(event);
    const text = event.clipboardData?.getData("text/plain").trim() ?? "";
    // Copied nodes are considered only when there are no files. False leaves the event untouched,
    // so the browser pastes as usual.
    if (files.length === 0 && !citeCopiedNodes(text, scope)) return false;
    event.preventDefault();
    event.stopPropagation();
    // Not awaited, as the handler must answer at once. After cited nodes the list is empty and
    // this ends immediately.
    void addChatFiles(files, scope);
    return true;
  }

  Object.assign(shell, { replaceChatAttachment } satisfies Partial<Shell>);
  Object.assign(shell.replica, {
    addChatFiles,
    handleChatPaste,
    // Subjects are expanded here, at sending, so their pictures never take places in the composer.
    prepareChatAttachments: (attachments) => prepareChatAttachments(withSubjects(attachments)),
    attachmentsRead: () =>
      state.attachmentBusy ? new Promise<void>((resolve) => waiting.push(resolve)) : Promise.resolve(),
  } satisfies Partial<Shell>);
}
