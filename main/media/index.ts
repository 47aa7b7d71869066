/*
 * Builds the media services over one media folder and joins their methods into a single flat
 * object. The film materials are made first, since the sound tools, the live photo packer and the
 * clipboard share that one instance. The yt-dlp runner and the gateway's link resolver are made
 * next and handed to the links service. The state of the link service is read from its settings
 * and then overlaid with what the gateway says of itself.
 */
import { join } from "node:path";
import type { Host } from "../../host";
import type { GatewayCore } from "../gateway/core";
import type { Settings } from "../settings";
import type { Runtimes } from "../shell/runtimes";
import { createClipboardService } from "./clipboard";
import { createExchange } from "./exchange";
import type { Ffmpeg } from "./ffmpeg";
import { createLibrary, type ExtractDocumentText } from "./library";
import { createLinks } from "./links";
import { createGatewayLinks } from "./links/gateway";
import type { LinkService, LinkServicePatch } from "./links/settings";
import { createYtdlp } from "./links/ytdlp";
import { createLivePhotoPacker } from "./live-photo";
import { createMaterials, type MaterialOptions } from "./material";
import { createSoundTools } from "./sound";

export interface MediaOptions extends Pick<MaterialOptions, "galleryFile" | "appDir"> {
  core: Pick<GatewayCore, "media" | "requests" | "config">;
  host: Pick<Host, "dialogs" | "userFolder" | "clipboard" | "pictures" | "server">;
  runtimes: Pick<Runtimes, "ffmpegPath">;
  ffmpeg: Ffmpeg;
  linkService: LinkService;
  settings: Pick<Settings, "ytdlpReleaseUrl">;
  userData: string;
  extractDocumentText: ExtractDocumentText;
}

/**
 * Derived from the returned object, so a method added there is part of the type at once.
 */
export type MediaTools = ReturnType<typeof createMediaTools>;

/** Everything that brings files into the media folder, takes them out, and moves them over the clipboard. */
export function createMediaTools(options: MediaOptions) {
  const { core, host, runtimes, ffmpeg, linkService, settings, userData, extractDocumentText } = options;
  const folder = core.media;
  const fetch = core.requests.resilientFetch;
  // The options are spread first, so that the folder, fetch and limits named after them win over
  // fields of the same name.
  const materials = createMaterials({
    ...options,
    mediaDir: folder.mediaDir,
    fetch,
    // Whole films, not what a model is shown.
    downloadMax: 600 * 1024 ** 2,
    downloadMs: 300_000,
  });
  const ytdlp = createYtdlp({
    binDir: join(userData, "bin"),
    releaseUrl: settings.ytdlpReleaseUrl,
    fetch,
    ffmpegPath: runtimes.ffmpegPath,
  });
  const gateway = createGatewayLinks(core);
  /** Links are resolved by the gateway whenever it can be used. */
  const withGateway = (service: ReturnType<LinkService["status"]>) => {
    // Asked once, so that both flags in the answer agree. Fields of the same name in the stored
    // status are overwritten.
    const isReady = gateway.isReady();
    return { ...service, hasKey: isReady, gateway: isReady, gatewayUrl: gateway.address() };
  };
  // These share one level: where two services had a method of the same name, the later spread
  // would silently win.
  return {
    ...createLibrary({ folder, extractDocumentText, isSentCopy: host.server.isSentCopy }),
    ...createExchange({ mediaDir: folder.mediaDir, ...host }),
    ...createLinks({ folder, gateway, ytdlp, fetch }),
    ...createSoundTools({ folder, materials, ffmpeg }),
    encodeLivePhoto: createLivePhotoPacker({ folder, materials, ffmpeg, pictures: host.pictures }),
    installYtdlp: ytdlp.install,
    linkServiceStatus: () => withGateway(linkService.status()),
    // A missing patch counts as an empty one, and the answer is overlaid just as a plain status
    // is.
    saveLinkService: (patch: LinkServicePatch) => withGateway(linkService.save(patch ?? {})),
    checkLinkService: gateway.check,
    clipboard: createClipboardService({ ...host, materials, mediaDir: folder.mediaDir }),
    extractDocumentText,
    filmMaterials: materials,
  };
}
