import type { Host } from "../../host";
import type { GatewayCore } from "../gateway/core";
import type { Runtimes } from "../shell/runtimes";
import { createClipboardService } from "./clipboard";
import { createExchange } from "./exchange";
import { createLibrary, type ExtractDocumentText } from "./library";
import { createMaterials, type MaterialOptions } from "./material";
import { createReferenceSound } from "./reference-sound";

export interface MediaOptions extends Pick<MaterialOptions, "galleryFile" | "appDir"> {
  core: Pick<GatewayCore, "media" | "requests">;
  host: Pick<Host, "dialogs" | "clipboard" | "pictures">;
  runtimes: Pick<Runtimes, "ffmpegPath" | "ffprobePath">;
  extractDocumentText: ExtractDocumentText;
}

export type MediaTools = ReturnType<typeof createMediaTools>;

/** Everything that brings files into the media folder, takes them out, and moves them over the clipboard. */
export function createMediaTools(options: MediaOptions) {
  const { core, host, runtimes, extractDocumentText } = options;
  const folder = core.media;
  const materials = createMaterials({
    ...options,
    mediaDir: folder.mediaDir,
    fetch: core.requests.resilientFetch,
    // Whole films, not what a model is shown.
    downloadMax: 600 * 1024 ** 2,
    downloadMs: 300_000,
  });
  return {
    ...createLibrary({ folder, extractDocumentText }),
    ...createExchange({ mediaDir: folder.mediaDir, dialogs: host.dialogs }),
    muxReferenceAudio: createReferenceSound({ folder, materials, ...runtimes }),
    clipboard: createClipboardService({ ...host, materials, mediaDir: folder.mediaDir }),
    extractDocumentText,
  };
}
