import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { createLoginItems } from "./login-items";
import { run } from "./system/run";

test("the entry starts this installation, wherever it lies, and another's entry is not taken for it", async () => {
  const home = mkdtempSync(join(tmpdir(), "kelvo-"));
  vi.stubEnv("XDG_CONFIG_HOME", undefined);
  const at = (script: string) =>
    createLoginItems({ run, id: "a.b", name: "K", command: ["/opt/node", script], home, platform: "linux" });
  const here = at('/srv/我的 "$HOME" 100%/index.js');
  expect(await here.enabled()).toBe(false);
  await here.set(true);
  expect(await here.enabled()).toBe(true);
  expect(await at("/elsewhere/index.js").enabled()).toBe(false);
  expect(readFileSync(join(home, ".config/autostart/a.b.desktop"), "utf8")).toContain(
    String.raw`Exec="/opt/node" "/srv/我的 \\"\\$HOME\\" 100%%/index.js"`,
  );
  await here.set(false);
  expect(await here.enabled()).toBe(false);
});

test("on a Mac an earlier version's entry still counts, and from then on finds Homebrew's programs", async () => {
  const home = mkdtempSync(join(tmpdir(), "kelvo-"));
  const at = (script: string) =>
    createLoginItems({ run, id: "a.b", name: "K", command: ["/opt/node", script], home, platform: "darwin" });
  const file = join(home, "Library/LaunchAgents/a.b.plist");
  mkdirSync(dirname(file), { recursive: true });
  const earlier = `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>a.b</string>
<key>ProgramArguments</key><array><string>/opt/node</string><string>/我的 K/index.js</string></array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
  writeFileSync(file, earlier);
  expect(await at("/elsewhere/index.js").enabled()).toBe(false);
  expect(readFileSync(file, "utf8")).toBe(earlier);
  for (let start = 0; start < 2; start += 1) {
    expect(await at("/我的 K/index.js").enabled()).toBe(true);
    expect(readFileSync(file, "utf8")).toMatch(
      /<key>PATH<\/key><string>\/opt\/homebrew\/bin:.*<key>ProcessType<\/key><string>Interactive</s,
    );
  }
});

test("on Windows too the entry of another installation is not taken for this one's", async () => {
  const at = (script: string, printed: Buffer) =>
    createLoginItems({
      run: async () => ({ code: 0, stdout: printed, stderr: "" }),
      id: "a.b",
      name: "K",
      command: ["C:\\node.exe", script],
      platform: "win32",
    }).enabled();
  const line = (path: Buffer) =>
    Buffer.concat([
      Buffer.from('\r\n    K    REG_SZ    cmd /c start "" /min "C:\\node.exe" "C:\\'),
      path,
      Buffer.from('\\k.js"\r\n\r\n'),
    ]);
  // 我 as a Chinese Windows prints it.
  expect(await at("C:\\我\\k.js", line(Buffer.from([0xce, 0xd2])))).toBe(true);
  expect(await at("C:\\b\\k.js", line(Buffer.from("a")))).toBe(false);
});
