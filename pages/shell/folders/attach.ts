import type { Shell } from "../shell";

const MAX_TEXT = 120_000;

/** A file of a bound folder as an attachment of a composer. */
export function installFolderAttachments(shell: Shell): void {
  const newId = () => `fldfile-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 6)}`;

  Object.assign(shell, {
    async importFolderAssetToChat(asset, scope = shell.defaultAttachmentScope?.() ?? "chat") {
      if (!asset?.absPath) return false;
      const importFiles = window.kelvoDesktop?.media?.importFiles;
      if (!importFiles || !shell.normalizedChatAttachment || !shell.addChatMention) {
        shell.showToast("当前环境不支持导入本地文件", "alert");
        return false;
      }
      const limit = shell.MAX_CHAT_ATTACHMENTS ?? Number.POSITIVE_INFINITY;
      if ((shell.attachmentBucket?.(scope).length ?? 0) >= limit) {
        shell.showToast(`最多添加 ${limit} 个附件`, "alert");
        return false;
      }
      const answer = await importFiles({ paths: [asset.absPath] }).catch((error) => ({
        ok: false as const,
        error,
      }));
      const item = answer.ok ? answer.data.items[0] : undefined;
      if (!item?.ok) {
        const reason = item?.error || (answer.ok ? "" : answer.error.message) || `无法读取 ${asset.name}`;
        shell.showToast(reason, "alert");
        return false;
      }
      const name = item.name || asset.name;
      const attachment = shell.normalizedChatAttachment({
        id: newId(),
        title: name,
        name,
        kind: item.kind === "document" ? "text" : item.kind,
        src: item.kind === "document" ? "" : item.mediaUrl,
        text: item.kind === "document" ? item.text.slice(0, MAX_TEXT) : "",
        size: item.bytes,
      });
      return shell.addChatMention(attachment, scope);
    },
  } satisfies Partial<Shell>);
}
