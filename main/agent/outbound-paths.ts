/*
 * Decides by path alone, without reading contents, whether a file counts as harmless: the names
 * and folders of credentials are refused, as is the user data folder apart from the media folder.
 */
import { basename, resolve } from "node:path";
import { contains, realpathLoose } from "./workspace-paths";

const BLOCKED_BASENAMES = new Set([
  "mirabo.json",
  "mirabo-session.json",
  "channels.json",
  "schedules.json",
  "local state",
  "workspaces.json",
]);
/**
 * Anchored at both ends: `.env.local` matches, `my.env` does not.
 */
const BLOCKED_NAME_RE =
  /^(?:\.env(?:\..*)?|id_rsa|id_ed25519|id_ecdsa|known_hosts|cookies|login data|web data|\.npmrc|\.netrc|credentials\.json|secrets\.json)$/i;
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
  // An empty folder contains nothing; `resolve("")` would turn it into the working directory.
  const inside = (folder: string, target: string) =>
    folder !== "" && [resolve(folder), realpathLoose(resolve(folder))].some((one) => contains(one, target));
  // Both the path as given and the form from `realpathLoose` must pass; one refused form is
  // enough.
  return [path, realpathLoose(path)].every((form) => {
    const name = basename(form).toLowerCase();
    if (BLOCKED_BASENAMES.has(name) || BLOCKED_NAME_RE.test(name)) return false;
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
