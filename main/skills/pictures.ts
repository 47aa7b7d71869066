import { join } from "node:path";
import { serveFolder } from "../../host";
import { skillFolder } from "./folder";
import { leaves } from "./store";

/** Of the skills library the page shows pictures; a skill's other files are nothing for it to run. */
const PICTURE = /^\/skills\/([^/]+)\/(.+\.(?:png|jpe?g|webp|gif))$/i;

/** Undefined for a request that is for something else. */
export const serveSkillPictures = (libraries: readonly string[]) => (request: Request) => {
  const [, id, path] = PICTURE.exec(new URL(request.url).pathname) ?? [];
  const folder = skillFolder(libraries, id);
  if (!folder || leaves(folder, join(folder, decodeURIComponent(path)))) return undefined;
  return serveFolder(folder, new Request(new URL(`/${path.replace(/^\/+/, "")}`, request.url)));
};
