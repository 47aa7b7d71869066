/*
 * Assembles the image, audio and video services from one core and returns their methods side by
 * side in a single object. The references and the providers are built first, since the services
 * draw on them, and both are handed out too.
 */
import { join } from "node:path";
import type { SecretStore } from "../base/secret-store";
import type { Settings } from "../settings";
import { createAudio } from "./audio";
import type { GatewayCore } from "./core";
import { createImages } from "./images";
import { configuredGenerationPacing, createBatchIntervalWaiter, type Pace } from "./pacing";
import { createProviders } from "./providers";
import { createReferences, type ReferencesOptions } from "./references";
import { createVideo } from "./video";

/**
 * The media folder is left out because the core already knows it.
 */
export interface GenerationOptions extends Omit<ReferencesOptions, "mediaDir"> {
  core: GatewayCore;
  settings: Settings;
  userData: string;
  secrets: SecretStore;
  pace?: Pace;
  now?: () => number;
}

/** Everything that makes media through the gateway. */
export function createGeneration(options: GenerationOptions) {
  // The default waiter is created once per call and shared by the three services; one waiter each
  // would count batches separately.
  const { core, settings, pace = createBatchIntervalWaiter(configuredGenerationPacing) } = options;
  const { config, requests, media, models, hooks } = core;
  const references = createReferences({ ...options, mediaDir: media.mediaDir });
  // The core is spread last, so its members win over options of the same name.
  const providers = createProviders({ ...options, ...core });
  const shared = { config, requests, media, references, pace, ...models, ...hooks };
  return {
    ...createImages({
      ...shared,
      now: options.now,
      timeout: settings.imageRequestTimeout,
      pendingFile: join(options.userData, "pending-images.json"),
    }),
    ...createAudio(shared),
    ...createVideo({
      ...shared,
      providers,
      maxImageBytes: settings.videoReferenceImageMaxBytes,
      maxRequestBytes: settings.videoRequestMaxBytes,
    }),
    references,
    providers,
  };
}
