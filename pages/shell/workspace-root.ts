/*
 * Answers which local folder applies to the project or page shown, and lets the user choose
 * another root for a project's agent.
 */
import type { Shell } from "./shell";

const IMAGE_TYPES: Record<string, string> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  webp: "image/webp",
  gif: "image/gif",
  bmp: "image/bmp",
  avif: "image/avif",
  svg: "image/svg+xml",
  heic: "image/heic",
};

/** Which local folder the composers and the agent work with. */
export function installWorkspaceRoot(shell: Shell): void {
  // Holds the map itself, so entries may change but `state.agentRoots` must not be replaced by
  // another object.
  const { agentRoots } = shell.state;
  // The chosen root wins over the project's folder. An empty entry counts as no choice, so storing
  // a blank root brings the folder's path back.
  const agentWorkspaceRoot = () => {
    const project = shell.shownProjectName();
    return agentRoots[project] || shell.activeFolderForProject(project)?.rootPath || "";
  };
  const setAgentWorkspaceRoot = (root: string) => {
    agentRoots[shell.shownProjectName()] = String(root ?? "").trim();
  };

  Object.assign(shell, {
    targetFolderForComposer: () =>
      shell.state.route === "home"
        ? (shell.folderById(shell.state.selectedFolderId) ?? null)
        : shell.activeFolderForProject(shell.shownProjectName()),
    // Only the last extension counts, in either case: `a.b.PNG` gives `image/png`.
    imageMimeForName: (name: string) => IMAGE_TYPES[name.split(".").pop()!.toLowerCase()] ?? "",
  });
  Object.assign(shell.replica, {
    agentWorkspaceRoot,
    setAgentWorkspaceRoot,
    // Without a picked folder the root stays, and the answer is the current one.
    async pickAgentWorkspace() {
      const folder = await shell.pickAndAddFolder();
      if (folder) setAgentWorkspaceRoot(folder.rootPath);
      return agentWorkspaceRoot();
    },
  });
}
