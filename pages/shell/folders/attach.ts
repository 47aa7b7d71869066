/*
 * Reads one file of a bound folder through the desktop bridge and adds it to the composer that
 * scope names. The limit is checked before the file is read, so a full message costs no import.
 * Callers get false for each early refusal, after a toast unless the asset had no path.
 */
import { limitReached, MAX_CHAT_ATTACHMENTS, newAttachmentId } from "../../conversation/attachments/record";
import type { Shell } from "../shell";

/** A file of a bound folder as an attachment of a composer. */
export function installFolderAttachments(shell: Shell): void {
  Object.assign(shell, {
    async importFolderAssetToChat(asset, scope = shell.defaultAttachmentScope()) {
      if (!asset?.absPath) return false;
      const importFiles = window.kelvoDesktop?.media.importFiles;
      if (!importFiles) {
        shell.showToast("当前环境不支持导入本地文件", "alert");
        return false;
      }
      if (shell.attachmentBucket(scope).length >= MAX_CHAT_ATTACHMENTS) {
        shell.showToast(limitReached, "alert");
        return false;
      }
      const answer = await importFiles({ paths: [asset.absPath] }).catch((error) => ({
        ok: false as const,
        error,
      }));
      const item = answer.ok ? answer.data.items[0] : undefined;
      if (!item?.ok) {
        // A rejected call was given the shape of a refusal above, so one line covers all: the
        // file's own error first, then the request's, then a sentence with the name.
        const reason = item?.error || (answer.ok ? "" : answer.error.message) || `无法读取 ${asset.name}`;
        shell.showToast(reason, "alert");
        return false;
      }
      const name = item.name || asset.name;
      const content =
        item.kind === "document"
          ? { kind: "text", text: item.text }
          : { kind: item.kind, src: item.mediaUrl };
      return shell.addChatMention(
        { id: newAttachmentId("fldfile"), title: name, name, ...content, size: item.bytes },
        scope,
      );
    },
  } satisfies Partial<Shell>);
}
