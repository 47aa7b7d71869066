// Serves one film from its live folder: to the studio's player, and to the browser that takes its frames.
import { realpathSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { extname, join } from "node:path";
import { isFile, isInside } from "../../../../../_shared/files";
import { messageOf } from "../../../../../_shared/front";
import { isOwnHost, sendFile, sendText } from "../../../../../_shared/loopback";
import { mediaTypeOf } from "../../../../../_shared/media-types";
import type { EngineConfig } from "../../runtime/contract";
import { headingOf, readComposition, withRuntime } from "./composition";
import { playerPage } from "./player-page";

/**
 * It has no leading slash, as the player page at "/" uses it as a relative address. The film's own
 * relative links then resolve under /film/, the one prefix that fileAt accepts.
 */
export const FILM_PAGE = "film/index.html";
const PAGE_TYPES: Record<string, string> = {
  ".html": "text/html",
  ".css": "text/css",
  ".js": "text/javascript",
  ".mjs": "text/javascript",
};

/** The real paths of the film's folder and of the engine's. */
export interface Project {
  root: string;
  engine: string;
}

/** The film's file behind an address. There is none for a dot file, nor where a link leads out of the film. */
export function fileAt(root: string, { pathname }: URL): string | undefined {
  // "/film/img/a.png" gives "", "film", "img" and "a.png". Decoding comes before the split, so an
  // encoded slash or backslash also parts the names, and a ".." written that way still meets the
  // dot test below.
  const [, first, ...parts] = decodeURIComponent(pathname).split(/[\\/]/);
  if (first !== "film" || parts.some((part) => part.startsWith("."))) return undefined;
  const file = join(root, ...parts);
  // isFile goes first because realpathSync throws on a path that does not exist. The root must be
  // a real path itself, or files of a film reached through a link would seem to lie outside it.
  return isFile(file) && isInside(root, realpathSync(file)) ? file : undefined;
}

/**
 * Returns a server that is not listening yet; the caller picks the port. The pages are read and
 * built anew for each request, so an edit of the film shows at the next reload.
 */
export function filmServer({ root, engine }: Project, config: EngineConfig) {
  function answer(request: IncomingMessage, response: ServerResponse) {
    if (!isOwnHost(request)) return sendText(response, 403, "Forbidden");
    const url = new URL(`http://127.0.0.1${request.url ?? "/"}`);
    const sendPage = (html: string) => sendText(response, 200, html, "text/html");
    switch (url.pathname) {
      case "/":
        return sendPage(
          playerPage(engine, {
            ...headingOf(root, readComposition(root)),
            autoplay: true,
            film: { address: FILM_PAGE },
          }),
        );
      case `/${FILM_PAGE}`:
        // The runtime goes into the answer alone; index.html on disk stays as it is.
        return sendPage(withRuntime(readComposition(root), engine, config));
      case "/api/state":
        return sendText(response, 200, JSON.stringify({ root, pid: process.pid }), "application/json");
      case "/favicon.ico":
        return response.writeHead(204).end();
    }
    const file = fileAt(root, url);
    if (!file) return sendText(response, 404, "Not found");
    sendFile(
      request,
      response,
      file,
      PAGE_TYPES[extname(file)] ?? mediaTypeOf(file) ?? "application/octet-stream",
    );
  }
  return createServer((request, response) => {
    try {
      answer(request, response);
    } catch (error) {
      // A malformed escape such as "%zz" makes decodeURIComponent in fileAt throw a URIError,
      // which is the client's mistake and so a 400.
      sendText(response, error instanceof URIError ? 400 : 500, messageOf(error));
    }
  });
}
