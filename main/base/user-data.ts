/*
 * Joins the application's name to a base folder chosen by platform; on macOS the path is fixed,
 * elsewhere an environment variable comes before the default under the home folder.
 */
import { homedir } from "node:os";
import { join } from "node:path";

/** The system's place for application data. */
export function userDataFolder(appName: string): string {
  const home = homedir();
  if (process.platform === "win32")
    return join(process.env.APPDATA ?? join(home, "AppData", "Roaming"), appName);
  if (process.platform === "darwin") return join(home, "Library", "Application Support", appName);
  return join(process.env.XDG_CONFIG_HOME ?? join(home, ".config"), appName);
}
