/*
 * Checks how command lines are graded as "safe", "ask" or "deny" from their words alone, without
 * running them, and how arguments are quoted into one line for Windows. The first table goes
 * through `risk`, which splits whole lines; the second hands its argument straight to
 * `classifyCommand`, because it may hold blanks.
 */
import { expect, test } from "vitest";
import { classifyCommand } from "./command-rules";
import { windowsLine } from "./command-runner";

/** Split at blanks, as the model's own command lines are. */
const risk = (line: string) => {
  // An empty line splits into one empty word, which is denied for its missing command name.
  const [command, ...args] = line.split(" ");
  return classifyCommand(command, args).risk;
};

// In `git -C web push` the option may have taken `web` as its value, so the search goes on and
// finds `push`. In `npm run publish` it stops at `run`, so `publish` is only a script's name.
test.each([
  ["safe", ["NPM.CMD test", "npm run publish", "yarn --version", "npm init -y", "node list.mjs", "go run ."]],
  ["safe", ["git status", "git --no-pager diff --stat", "git log --format=%h %s", "git commit -m x", "ls"]],
  [
    "ask",
    ["npm install", "npm i x", "npm --prefix web inst", "pnpm -r up", "yarn", "yarn --frozen-lockfile"],
  ],
  ["ask", ["yarn workspace web add x", "yarn global add x", "npm create vite", "npm x tool", "npx tool"]],
  [
    "ask",
    ["git push", "git push --force-with-lease", "git -C web push", "git reset", "git clean -n", "git pf"],
  ],
  [
    "ask",
    ["git rm -rf .", "git rm --forc a", "git branch -D x", "git -C web branch -df x", "git commit --amend"],
  ],
  ["ask", ["git pull --rebase", "git pull -r", "git reflog expire --all", "git gc --prune=now"]],
  ["ask", ["git config --global user.name x", "npm unpublish x"]],
  [
    "safe",
    [
      "git rm --cached a",
      "git -C web branch -d x",
      "git pull",
      "git reflog",
      "git gc",
      "git config user.name x",
    ],
  ],
  ["ask", ["pip install x", "pip --quiet install x", "python -m pip list", "python3 -Impip install x"]],
  ["ask", ["cargo publish", "cargo +nightly install x", "go -C web get x", "go run a.org/b@latest"]],
  ["deny", ["git push -f", "git push -uf", "git -c a.b=c push --force", "git push origin +main"]],
  ["deny", ["git push --mirror", "git --no-pager reset --hard", "git reset --har", "git clean -xdf"]],
  ["deny", ["git clean --forc", "git -c alias.p=push p", "git config alias.p push"]],
  ["deny", ["npm publish", "npm pub", "npm --silent publish", "npm -- publish", "yarn npm publish"]],
  ["deny", ["pnpm -r publish", "pnpm --filter web publish", "yarn workspace web publish"]],
  ["deny", ["curl x", "./npm test", "/bin/ls", "", "sh -c ls", "npm.cmd.exe test"]],
])("%s: %s", (expected, lines) => {
  expect(lines.map((line) => [line, risk(line)])).toEqual(lines.map((line) => [line, expected]));
});

// Arrows are taken out before redirections are looked for: `<=>` loses `<=` and is denied for the
// `>` that remains. `%h:%s` has no closing percent sign and passes.
test.each([
  ["a => b <= c -> d", "safe"],
  ["$HOME (x) {y} 'z'", "safe"],
  ["%h:%s", "safe"],
  ["a > b", "deny"],
  ["<=>", "deny"],
  ["a; b", "deny"],
  ["a\nb", "deny"],
  ["%PATH%", "deny"],
  ["%PATH:~0,1%", "deny"],
  ["%PATH:a=b%", "deny"],
  ["$(x)", "deny"],
  ['say "hi"', "deny"],
])("an argument may hold code, but nothing that an interpreter would act on: %s", (argument, expected) => {
  expect(classifyCommand("echo", ["fine", argument]).risk).toBe(expected);
});

test("on Windows an argument cannot run over into the next one", () => {
  expect(windowsLine("dir", ["/b", "/o:-d", "第一集"])).toBe('dir /b /o:-d "第一集"');
  // The backslash at the end is doubled, or it would escape the closing quote; the one inside
  // stays single.
  expect(windowsLine("npm", ["run", "", "C:\\my files\\"])).toBe('npm "run" "" "C:\\my files\\\\"');
});
