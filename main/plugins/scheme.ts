/*
 * Answers requests for plugin files and for the page that holds a panel in a window of its own.
 * Both exported functions take a folder and return a request handler, and both handlers end in one
 * helper that fetches the file and puts a content security policy on the response. The plugin
 * handler checks id and path first, so a refused request never reaches a folder.
 */
import { join } from "node:path";
import { serveFolder } from "../../host";
import { MAIN_ORIGIN } from "../channels";
import { OWN_MEDIA, PANEL_FRAMES } from "../shell/main-window";
import { isPluginId } from "./manifests";

export const PLUGIN_SCHEME = "kelvo-plugin";
/** The origin of the page that holds a panel in a window of its own. */
export const PANEL_ORIGIN = "panel";

const PLUGIN_POLICY = [
  `default-src 'self' blob: data: ${OWN_MEDIA}`,
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  `img-src 'self' blob: data: ${OWN_MEDIA} https:`,
  "frame-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  `frame-ancestors http://${MAIN_ORIGIN}.kelvo.localhost:* http://${PANEL_ORIGIN}.kelvo.localhost:*`,
].join("; ");

const HOLDER_POLICY = [
  "default-src 'self' data:",
  "style-src 'self' 'unsafe-inline'",
  `connect-src ws://${PANEL_ORIGIN}.kelvo.localhost:*`,
  `frame-src ${PANEL_FRAMES}`,
  "frame-ancestors 'none'",
].join("; ");

async function serve(folder: string, path: string, policy: string) {
  // The path has to begin with a slash, or it would run into the host name; the plugin handler
  // turns an empty one into "/".
  const response = await serveFolder(folder, new Request(`http://plugin${path}`));
  response.headers.set("content-security-policy", policy);
  return response;
}

/** Each plugin is an origin of its own, which has its folder and the two shared scripts. */
export const servePlugins = (pluginDir: string) => (request: Request) => {
  const [, id = "", path = ""] = /^[^:]+:\/\/([^/?#]*)([^?#]*)/.exec(request.url) ?? [];
  if (!isPluginId(id)) return new Response("Bad plugin id", { status: 400 });
  // Two dots standing alone between separators are refused, percent-encoded or not: "/a/%2e%2E/b"
  // gets 403, while "/a..b" passes.
  if (/(?:^|\/|\\|%2f|%5c)(?:\.|%2e){2}(?:$|\/|\\|%2f|%5c)/i.test(path)) {
    return new Response("Forbidden", { status: 403 });
  }
  // "/__hub-sdk__" and "/__hub-sdk__.js" both lead to the one script beside the plugin folders,
  // before the plugin's own folder is considered.
  const shared = /^\/(__hub-sdk__|__agent-bridge)(?:\.js)?$/.exec(path)?.[1];
  return shared
    ? serve(pluginDir, `/${shared}.js`, PLUGIN_POLICY)
    : serve(join(pluginDir, id), path || "/", PLUGIN_POLICY);
};

export const servePanelWindow = (pagesDir: string) => (request: Request) => {
  const { pathname } = new URL(request.url);
  return serve(pagesDir, pathname === "/" ? "/panel.html" : pathname, HOLDER_POLICY);
};
