import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

type Settings = { [name: string]: Settings | unknown };

/** No link may leave for another application: the dialog that asks about it is seen by nobody, and takes all input. */
const OWN_SCHEMES = ["http", "https", "about", "blob", "data", "filesystem"].concat(
  ["devtools", "chrome", "chrome-untrusted", "chrome-extension"],
  ["edge", "extension"],
);

const SETTINGS: Record<string, Record<string, unknown>> = {
  "Default/Preferences": {
    // Developer tools that lie in their page's window would take its room.
    "devtools.preferences.currentDockState": '"undocked"',
    "policy.url_blocklist": ["*"],
    "policy.url_allowlist": OWN_SCHEMES.map((scheme) => `${scheme}://*`),
  },
  // The question for a name and a password is such a dialog, too. What is left asks the system, as companies' proxies need.
  "Local State": { "auth.schemes": "ntlm,negotiate" },
};

/** False when it stands there already. */
function put(settings: Settings, path: string, value: unknown): boolean {
  const names = path.split(".");
  const last = names.pop()!;
  let place = settings;
  for (const name of names) place = (place[name] ??= {}) as Settings;
  if (JSON.stringify(place[last]) === JSON.stringify(value)) return false;
  place[last] = value;
  return true;
}

async function settle(file: string, values: Record<string, unknown>) {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  const settings: Settings = JSON.parse(await readFile(file, "utf8").catch(() => "{}"));
  const changes = Object.entries(values).filter(([path, value]) => put(settings, path, value));
  if (changes.length === 0) return;
  await writeFile(`${file}.new`, JSON.stringify(settings), { mode: 0o600 });
  await rename(`${file}.new`, file);
}

/** What a browser has no switch for stands in its profile. The rest of these files is its own, and so is a broken one. */
export const settleProfile = (folder: string) =>
  Promise.allSettled(Object.entries(SETTINGS).map(([name, values]) => settle(join(folder, name), values)));
