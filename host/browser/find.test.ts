/*
 * Checks on Linux that a snap is passed over in both its forms, a link and a script, but returned
 * when it is named.
 */
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { findBrowser } from "./find";

test.runIf(process.platform === "linux")(
  "Ubuntu's Chromium, which may not write our profile, gives way to a browser that may",
  () => {
    // Replaces the whole PATH, so that browsers installed on the computer cannot be found.
    vi.stubEnv("PATH", mkdtempSync(join(tmpdir(), "kelvo-")));
    const put = (name: string, line: string) => {
      const file = join(process.env.PATH!, name);
      writeFileSync(file, `#!/bin/sh\n${line}\n`, { mode: 0o755 });
      return file;
    };
    const system = join(process.env.PATH!, "system");
    mkdirSync(system);
    // Known by the name of the file that the link resolves to; the script below by its text.
    symlinkSync(put("system/snap", ""), join(process.env.PATH!, "chromium"));
    const script = put("chromium-browser", 'exec /snap/bin/chromium "$@"');
    expect(findBrowser()).toBeUndefined();
    expect(findBrowser(script)).toBe(script);
    const chrome = put("google-chrome-stable", 'exec "$HERE/chrome" "$@"');
    expect(findBrowser()).toBe(chrome);
    vi.unstubAllEnvs();
  },
);
