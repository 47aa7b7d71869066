/*
 * Tries the sign-in entries of Linux, macOS and Windows by passing `platform` instead of relying
 * on the system underneath. The first two are real files below a temporary `home`, while for
 * Windows the output of reg.exe is made up. In each test `at` describes an installation by its
 * script's path, so two paths under one id are two installations that compete for the same entry.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { createLoginItems } from "./login-items";
import { run } from "./system/run";

test("the entry starts this installation, wherever it lies, and another's entry is not taken for it", async () => {
  const home = mkdtempSync(join(tmpdir(), "kelvo-"));
  // Takes the variable away, so that the entry lands below `home` and not in the real settings of
  // whoever runs the test.
  vi.stubEnv("XDG_CONFIG_HOME", undefined);
  const at = (script: string) =>
    createLoginItems({ run, id: "a.b", name: "K", command: ["/opt/node", script], home, platform: "linux" });
  const here = at('/srv/我的 "$HOME" 100%/index.js');
  expect(await here.enabled()).toBe(false);
  await here.set(true);
  expect(await here.enabled()).toBe(true);
  expect(await at("/elsewhere/index.js").enabled()).toBe(false);
  // The dollar sign becomes `\$` for the command line and then `\\$` for the file; a quote goes
  // the same way, and the percent sign is doubled.
  expect(readFileSync(join(home, ".config/autostart/a.b.desktop"), "utf8")).toContain(
    String.raw`Exec="/opt/node" "/srv/我的 \\"\\$HOME\\" 100%%/index.js"`,
  );
  await here.set(false);
  expect(await here.enabled()).toBe(false);
});

// The entry is a script of the shell.
test.skipIf(process.platform === "win32")(
  "on a Mac an entry of any version still counts, and from then on starts the program from Terminal",
  async () => {
    const home = mkdtempSync(join(tmpdir(), "kelvo-"));
    const node = join(home, "node");
    const script = "/我的 K's $HOME/index.js";
    const at = (script: string) =>
      createLoginItems({ run, id: "a.b", name: "K D", command: [node, script], home, platform: "darwin" });
    const file = join(home, "Library/LaunchAgents/a.b.plist");
    mkdirSync(dirname(file), { recursive: true });
    const started = `<key>ProgramArguments</key><array><string>${node}</string><string>${script}</string></array>`;
    // Two older forms of the entry. Both start node and the script directly, and that array is
    // what they are known by.
    for (const more of ["", "<key>ProcessType</key><string>Interactive</string>\n"]) {
      const earlier = `<plist version="1.0"><dict>\n${started}\n${more}</dict></plist>\n`;
      writeFileSync(file, earlier);
      expect(await at("/elsewhere/index.js").enabled()).toBe(false);
      // A question from another installation must not rewrite the entry.
      expect(readFileSync(file, "utf8")).toBe(earlier);
      // The first answer comes from the old array and rewrites the file; the second finds the new
      // content as it is.
      for (let start = 0; start < 2; start += 1) expect(await at(script).enabled()).toBe(true);
    }
    expect(await at("/elsewhere/index.js").enabled()).toBe(false);

    // Found before the system's own `open` through PATH. After `-g -a`, `$3` is the application
    // and `$4` the file to run.
    writeFileSync(join(home, "open"), '#!/bin/sh\necho "$3" && exec "$4"\n', { mode: 0o755 });
    writeFileSync(node, '#!/bin/sh\necho "$1"\n', { mode: 0o755 });
    // The first string is the label and is dropped, the next is the shell. The ampersand is
    // decoded last, or an escaped `&lt;` would turn into a bracket.
    const [, program, ...args] = [...readFileSync(file, "utf8").matchAll(/<string>(.*?)<\/string>/gs)].map(
      ([, text]) => text.replaceAll("&lt;", "<").replaceAll("&gt;", ">").replaceAll("&amp;", "&"),
    );
    const env = { PATH: `${home}:${process.env.PATH}`, TMPDIR: home };
    expect((await run(program, args, { env })).stdout.toString()).toBe(`Terminal\n${script}\n`);
  },
);

test("on Windows too the entry of another installation is not taken for this one's", async () => {
  const at = (script: string, printed: Buffer) =>
    createLoginItems({
      run: async () => ({ code: 0, stdout: printed, stderr: "" }),
      id: "a.b",
      name: "K",
      command: ["C:\\node.exe", script],
      platform: "win32",
    }).enabled();
  // Laid out as reg.exe prints a value. The two bytes of 我 are read as two Latin characters, and
  // the pattern lets any run of characters stand there.
  const line = (path: Buffer) =>
    Buffer.concat([
      Buffer.from('\r\n    K    REG_SZ    cmd /c start "" /min "C:\\node.exe" "C:\\'),
      path,
      Buffer.from('\\k.js"\r\n\r\n'),
    ]);
  // 我 as a Chinese Windows prints it.
  expect(await at("C:\\我\\k.js", line(Buffer.from([0xce, 0xd2])))).toBe(true);
  // Latin letters are compared as they are, so "a" does not pass for "b".
  expect(await at("C:\\b\\k.js", line(Buffer.from("a")))).toBe(false);
});
