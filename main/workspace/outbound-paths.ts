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
/** All that stops a file which a person has picked, or which is theirs to get: no ending tells a key from a presentation. */
const CREDENTIALS =
  /^(?:\.env(?:\..*)?|id_(?:rsa|ed25519|ecdsa)|known_hosts|cookies|login data|web data|\.npmrc|\.netrc|(?:credentials|secrets)\.json)$/i;
const SENSITIVE_DIR_SEGMENTS = new Set([".ssh", ".aws", ".gnupg"]);

export interface OutboundPlaces {
  mediaDir?: string;
  userDataDir?: string;
}

export interface PermittedPlaces extends Required<OutboundPlaces> {
  /** The folders that the user has authorised. */
  allowedRoots: string[];
}

const formsOf = (path: string) => [resolve(path), realpathLoose(resolve(path))];
const inside = (folder: string, target: string) =>
  folder !== "" && formsOf(folder).some((one) => contains(one, target));

/**
 * Why a file must not leave this computer, judged by its path and by where that really leads. `isPicked`: a person has
 * chosen it, and no agent.
 */
export function outboundHarm(
  filePath: string,
  { mediaDir = "", userDataDir = "" }: OutboundPlaces,
  isPicked = false,
): "stores" | "name" | "folder" | undefined {
  const forms = formsOf(filePath);
  if (forms.some((form) => inside(userDataDir, form) && !inside(mediaDir, form))) return "stores";
  const isSecret = (form: string) =>
    isPicked
      ? CREDENTIALS.test(basename(form))
      : isDeniedName(form) || PRIVATE_NAMES.has(basename(form).toLowerCase());
  if (forms.some(isSecret)) return "name";
  const segments = forms.flatMap((form) => form.toLowerCase().split(/[\\/]/));
  return segments.some((segment) => SENSITIVE_DIR_SEGMENTS.has(segment)) ? "folder" : undefined;
}

/** No credentials by their name or folder, and nothing of the program's own stores but its media. */
export const isHarmlessFile = (filePath: string, places: OutboundPlaces) => !outboundHarm(filePath, places);

/** A harmless file that lies, and really leads, into the media folder or an authorised one. */
export function isSafeOutboundPath(filePath: string, places: PermittedPlaces): boolean {
  const folders = [places.mediaDir, ...places.allowedRoots];
  const isPermitted = (form: string) =>
    folders.some((folder) => inside(folder, form)) && !PRIVATE_NAMES.has(basename(form).toLowerCase());
  // These folders hold the user's work, and presentations are called ".key", too.
  return !outboundHarm(filePath, places, true) && formsOf(filePath).every(isPermitted);
}
