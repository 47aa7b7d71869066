import type { FolderMeta, FolderReply } from "../../../common/records/folders";
import type { Shell } from "../shell";

/**
 * Waits for the folder store and tells the user of a refusal. The store's folder list is whole after every change and
 * replaces the page's.
 */
export async function folderRequest<Data extends object>(
  shell: Shell,
  asked: Promise<FolderReply<Data>> | undefined,
  failure: string,
): Promise<Data | undefined> {
  const answer = await asked?.catch(() => undefined);
  if (!answer?.ok) {
    if (!answer?.canceled) shell.showToast(answer?.error || failure, "alert");
    return undefined;
  }
  const { folders } = answer.data as { folders?: FolderMeta[] };
  if (Array.isArray(folders)) {
    shell.state.folders = folders;
    shell.foldersSyncedFromDisk = true;
    shell.persistFolders();
  }
  return answer.data;
}
