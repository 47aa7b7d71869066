import { basename, resolve } from "node:path";
import { contains, isDeniedName, realpathLoose } from "./paths";

/** The program's own stores, and what browsers and remote shells keep of their user. */
const PRIVATE_NAMES = new Set([
  "mirabo.json",
  "mirabo-session.json",
  "channels.json",
  "schedules.json",
  "local state",
  "workspaces.json",
  "known_hosts",
  "cookies",
  "login data",
  "web data",
  "secrets.json",
]);
const SENSITIVE_DIR_SEGMENTS = new Set([".ssh", ".aws", ".gnupg"]);

export interface OutboundPlaces {
  mediaDir?: string;
  userDataDir?: string;
}

/** No credentials by their name or folder, and nothing of the program's own stores but its media. */
export function isHarmlessFile(
  filePath: string,
  { mediaDir = "", userDataDir = "" }: OutboundPlaces,
): boolean {
  const path = resolve(filePath);
  const inside = (folder: string, target: string) =>
    folder !== "" && [resolve(folder), realpathLoose(resolve(folder))].some((one) => contains(one, target));
  return [path, realpathLoose(path)].every((form) => {
    if (isDeniedName(form) || PRIVATE_NAMES.has(basename(form).toLowerCase())) return false;
    if (
      form
        .toLowerCase()
        .split(/[\\/]/)
        .some((segment) => SENSITIVE_DIR_SEGMENTS.has(segment))
    )
      return false;
    return !inside(userDataDir, form) || inside(mediaDir, form);
  });
}
