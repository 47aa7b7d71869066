/** The programs that an agent may start. */
export const COMMAND_ALLOWLIST: ReadonlySet<string> = new Set(
  (
    "node npm npx pnpm yarn python python3 pip git tsc esbuild vite jest vitest mocha pytest cargo go dotnet java " +
    "mvn gradle make cmake ffmpeg ffprobe dir ls cat type echo"
  ).split(" "),
);

/** Subcommands that change what a project depends on, by their full names; each tool also takes shorter ones. */
export const PACKAGE_CHANGES =
  "install add remove rm uninstall update upgrade ci link unlink dedupe prune clean-install install-test install-ci-test".split(
    " ",
  );
export const PACKAGE_CHANGE_ALIASES = new Set(
  "i r un up in ins isnt isntall ic it cit sit ln ddp udpate install-clean isntall-clean clean-install-test".split(
    " ",
  ),
);

/** Words of package managers behind which the real subcommand stands. */
export const PACKAGE_PREFIXES = new Set([
  "npm",
  "global",
  "workspace",
  "workspaces",
  "foreach",
  "recursive",
  "multi",
  "m",
]);

/** Subcommands of git that put the user's own work at risk. */
export const GIT_CHANGES = new Set(
  "clean checkout switch restore stash merge rebase cherry-pick reset".split(" "),
);

/** The options and words with which an otherwise harmless subcommand destroys work, or reaches beyond the repository. */
export const GIT_DESTRUCTIVE: Record<string, readonly string[]> = {
  rm: ["-f", "--force"],
  mv: ["-f", "--force"],
  branch: ["-D", "-M", "-C", "-f", "--force"],
  commit: ["--amend"],
  pull: ["-r", "--rebase"],
  reflog: ["expire", "delete", "drop"],
  gc: ["--prune"],
  worktree: ["-f", "--force"],
  config: ["--global", "--system", "-f", "--file"],
};

/** Git's own names cannot be taken by an alias; any other word may stand for anything. */
export const GIT_HARMLESS = new Set(
  (
    "add am annotate apply archive blame branch bundle cat-file check-attr check-ignore clone commit config " +
    "count-objects describe diff diff-files diff-index diff-tree fetch for-each-ref format-patch fsck gc grep " +
    "hash-object help init log ls-files ls-remote ls-tree merge-base mv name-rev notes pull range-diff reflog remote " +
    "rev-list rev-parse revert rm shortlog show show-ref sparse-checkout status symbolic-ref tag var " +
    "version whatchanged worktree"
  ).split(" "),
);

/** Options by which a program works in another folder than the one it was started in. */
export const FOLDER_OPTIONS: Record<string, readonly string[]> = {
  git: ["-C", "--git-dir", "--work-tree"],
  npm: ["-C", "--prefix"],
  pnpm: ["-C", "--dir", "--prefix"],
  yarn: ["--cwd"],
  make: ["-C", "--directory"],
  cargo: ["-C", "--manifest-path"],
  go: ["-C"],
};

/** They show what lies at the paths that they are given. */
export const VIEWERS = new Set(["dir", "ls", "cat", "type"]);
