/*
 * Creates the gateway, the gallery's file cache, the link service, and the account and points
 * services that pay for gateway work. Stored secrets are sealed before the account is created and
 * before the gateway's channels are registered. The gateway and its payers need each other, so the
 * gateway is built first and is given the account and points near the end. The returned services
 * are the base of the media stage and of those after it.
 */
import { join } from "node:path";
import { reasonOf } from "../../common/values";
import { createAuthService } from "../account/auth-service";
import { registerAuthChannels, registerPointsChannels } from "../account/channels";
import { migrateSessionSecrets } from "../account/cookie-jar";
import { createPointsService } from "../account/points-service";
import { createGalleryFiles } from "../gallery/files";
import { createGateway } from "../gateway";
import { sleepUnlessAborted } from "../gateway/deadline";
import { createResilientFetch } from "../gateway/network";
import { createLinkService } from "../media/links/settings";
import { sealStoredSecrets } from "../shell/seal-secrets";
import type { ShellStage } from "./shell";

export type CloudStage = ShellStage & ReturnType<typeof startCloud>;

/** The gateway and the account that pays it. */
export function startCloud(earlier: ShellStage) {
  const { host, settings, userData, appRoot, log, channels, secrets, gatewayUrl, runtimes } = earlier;
  // Made before the gateway, which takes its ensureCachedFile, and therefore equipped with a fetch
  // of its own.
  const galleryFiles = createGalleryFiles({
    userData,
    stockDir: join(appRoot, "pages/assets/character-gallery"),
    hosts: settings.galleryHosts,
    fetch: createResilientFetch(sleepUnlessAborted, console.error),
  });
  const gateway = createGateway({
    host,
    userData,
    settings,
    secrets,
    gatewayUrl,
    appDir: appRoot,
    ffmpegPath: runtimes.ffmpegPath,
    galleryFile: galleryFiles.ensureCachedFile,
  });
  const { defaultBaseUrl } = gateway.core;
  const linkService = createLinkService({ userData, secrets, lines: settings.linkServiceLines });
  // Before anything reads them: what an older version stored plain is sealed first.
  sealStoredSecrets(
    {
      mirabo: gateway.migrateSecrets,
      session: () => migrateSessionSecrets(userData, secrets),
      providers: gateway.migrateProviders,
    },
    log,
  );
  // A failed migration is logged and the start goes on; the link service is still returned to
  // later stages.
  try {
    if (linkService.migrate().migrated) log("[kelvo] tikhub 明文 Key 已加密落盘");
  } catch (error) {
    log(`[kelvo] tikhub 迁移异常 ${reasonOf(error)}`);
  }
  host.server.handleScheme("kelvo-gallery", galleryFiles.serve);
  gateway.registerIpc(channels);
  gateway.resumeImageDownloads();

  const account = createAuthService({
    dataDir: userData,
    secrets,
    // Asked through a function, so the address is taken from the gateway's configuration at each
    // call and not fixed at the start.
    baseUrl: () => gateway.readConfig().baseUrl,
    defaultBaseUrl,
    timeout: settings.accountTimeout,
  });
  const points = createPointsService({
    auth: account,
    config: gateway,
    defaultBaseUrl,
    debug: settings.debugPoints ? console.error : undefined,
  });
  // Closes the circle: account and points were built from the gateway's configuration, so they can
  // be handed to it only now.
  gateway.payWith({ account, points });
  registerAuthChannels(channels, account);
  registerPointsChannels(channels, points);

  return { galleryFiles, gateway, linkService, account, points };
}
