import { type Host, serveFolder } from "../../host";
import { MAIN_ORIGIN } from "../channels";

const OWN_MEDIA = "http://*.kelvo-media.kelvo.localhost:* http://*.kelvo-gallery.kelvo.localhost:*";

/** What the main page may load: its own files, our own schemes, pictures and media of named hosts. */
const POLICY = [
  "default-src 'self' data: blob:",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  `img-src 'self' data: blob: ${OWN_MEDIA} https:`,
  `media-src 'self' data: blob: ${OWN_MEDIA} https:`,
  "font-src 'self' data:",
  `connect-src 'self' ws://main.kelvo.localhost:* blob: data: ${OWN_MEDIA}`,
  "frame-src 'self' http://*.kelvo-app.kelvo.localhost:*",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

export function servePages(host: Host, folder: string) {
  host.server.handleOrigin(MAIN_ORIGIN, async (request) => {
    const response = await serveFolder(folder, request);
    if (response.headers.get("content-type")?.startsWith("text/html")) {
      response.headers.set("content-security-policy", POLICY);
    }
    return response;
  });
}

export function openMainWindow(host: Host) {
  return host.windows.open({
    origin: MAIN_ORIGIN,
    title: "Kelvo Design",
    width: 1440,
    height: 960,
    minWidth: 760,
    minHeight: 560,
    background: "#efeff2",
  });
}
