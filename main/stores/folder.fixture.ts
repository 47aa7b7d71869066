/*
 * Runs a folder store on a real temporary directory, with the dialog, the opener, the project
 * store and the log replaced by entries on `rig`, which tests set or read.
 */
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createPictures } from "../../host/pictures";
import { createWorkspaceManager } from "../workspace/guard";
import { createFolderStore } from "./folder-store";

/** A folder store over real directories; the dialog answers with `chosen`. */
export function folderRig(userData = realpathSync(mkdtempSync(join(tmpdir(), "kelvo-")))) {
  // `chosen` is read when the dialog is called, so a test may set it at any time before that.
  const rig = {
    chosen: null as string | null,
    opened: [] as string[],
    cleared: [] as string[],
    log: [] as string[],
  };
  const mediaDir = join(userData, "media");
  mkdirSync(mediaDir, { recursive: true });
  const workspace = createWorkspaceManager();
  const store = createFolderStore({
    userData,
    mediaDir,
    workspace,
    projects: { clearFolder: async (id) => rig.cleared.push(id) },
    dialogs: { pickFolder: async () => rig.chosen },
    openPath: async (path) => {
      rig.opened.push(path);
      return "";
    },
    pictures: createPictures(),
    log: (line) => rig.log.push(line),
  });
  // Keys may hold subfolders: for `a/b.txt` the folder `a` is made first, as writing fails without
  // it.
  const dir = (name: string, files: Record<string, string | Buffer> = {}) => {
    const path = join(userData, "disk", name);
    mkdirSync(path, { recursive: true });
    for (const [file, content] of Object.entries(files)) {
      mkdirSync(join(path, file, ".."), { recursive: true });
      writeFileSync(join(path, file), content);
    }
    return path;
  };
  // Throws on a refused folder, so a broken arrangement shows here and not in a later assertion.
  const bind = (path: string) => {
    const reply = store.addFolder(path);
    if (!reply.ok) throw new Error(reply.error);
    return reply.data.folder;
  };
  // `reopen` stands for a restart: same directory, but a new store and empty records.
  return { rig, store, workspace, userData, mediaDir, dir, bind, reopen: () => folderRig(userData) };
}
