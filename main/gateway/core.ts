/*
 * Assembles the gateway's parts into one core and hands each the functions of the others that it
 * needs. A request draws its key from the pool, which reads the keys from the configuration, and
 * quota checks report failed keys back to the pool. The configuration in turn asks the pool which
 * keys are dead. Requests, downloads and models are built on top, so the order of the constants
 * below matters wherever a value is passed and not a function.
 */
import { join } from "node:path";
import type { SecretStore } from "../base/secret-store";
import type { Settings } from "../settings";
import { createChatQuota } from "./chat-quota";
import { createConfiguration, endpointAddress } from "./config";
import { type Delay, sleepUnlessAborted } from "./deadline";
import { createDownloads } from "./downloads";
import { checkFirstHint, isKeyLevelError } from "./errors";
import { createFriendlyError } from "./friendly-error";
import { createHooks } from "./hooks";
import { createKeyPool } from "./key-pool";
import { createMediaFolder } from "./media-folder";
import { createModels } from "./models";
import { createResilientFetch } from "./network";
import { createPayer } from "./payer";
import { createRequireQuota } from "./quota";
import { createApiRequest } from "./requests";
import { createRequestForTask, createTaskMemory } from "./task-queries";
import type { GatewayConfig, GatewayRequests, KeyProvisioning, MediaFolder, SignedInAccount } from "./types";

export interface GatewayCoreOptions {
  userData: string;
  settings: Settings;
  secrets: SecretStore;
  /** The maker's own gateway, or what stands in for it. */
  gatewayUrl: string;
  /** Created after the gateway, which they need themselves. */
  account: () => SignedInAccount;
  points: () => KeyProvisioning;
  env?: NodeJS.ProcessEnv;
  /** Hears of failures that the program gets over by itself. */
  warn?: (line: string) => void;
  delay?: Delay;
  now?: () => number;
}

/** How long a task's last query is remembered; the ledger looks back eight seconds. */
const TOUCH_KEEP = 60_000;

export type GatewayCore = ReturnType<typeof createGatewayCore>;

/** What every operation on the gateway stands on: configuration, requests, the media folder, the models. */
export function createGatewayCore(options: GatewayCoreOptions) {
  // `env` and `now` may stay undefined here; the parts that receive them fall back to their own
  // defaults, such as `process.env` in the configuration.
  const { userData, settings, secrets, env, now, warn = console.error } = options;
  const delay = options.delay ?? sleepUnlessAborted;
  const defaultBaseUrl = endpointAddress(options.gatewayUrl);
  const { host: site, origin } = new URL(defaultBaseUrl);

  const folder = createMediaFolder(join(userData, "media"));
  const pool = createKeyPool({
    // The pool and the configuration need each other. This function reads `config` only when
    // called, so nothing may ask the pool for its keys before the constant below is set.
    keys: () => config.readConfig().apiKeys,
    concurrency: settings.keyConcurrency,
    slotWaitTimeout: settings.slotWaitTimeout,
  });
  // One object carries the settings, the pool's functions and the memory of tasks. With equal
  // names, the later spread would win.
  const config: GatewayConfig = {
    ...createConfiguration({
      userData,
      mediaDir: folder.mediaDir(),
      secrets,
      defaultBaseUrl,
      defaultMossBaseUrl: settings.mossUrl ? endpointAddress(settings.mossUrl) : defaultBaseUrl,
      keyConcurrency: settings.keyConcurrency,
      keyRank: pool.keyRank,
      env,
    }),
    ...pool,
    ...createTaskMemory({ touchKeep: TOUCH_KEEP, now }),
    isKeyLevelError,
  };

  const resilientFetch = createResilientFetch(delay, warn);
  const friendlyError = createFriendlyError(site);
  // A quota check can find that a key is refused, and marking it in the pool also shows it as dead
  // in the public configuration.
  const requireQuota = createRequireQuota(origin, delay, pool.markKeyFailed);
  const chatQuota = createChatQuota({
    requireQuota,
    ttl: settings.chatQuotaTtl,
    minLeft: settings.chatQuotaMinLeft,
    now,
  });
  const apiRequest = createApiRequest({
    readConfig: config.readConfig,
    pool,
    requireQuota,
    chatQuota,
    requireRoom: folder.requireRoom,
    resilientFetch,
    friendlyError,
    site,
    timeout: settings.requestTimeout,
  });
  const requests: GatewayRequests = {
    apiRequest,
    checkFirst: checkFirstHint(site),
    apiRequestForTask: createRequestForTask({ apiRequest, config }),
    resilientFetch,
    ...chatQuota,
    ...createPayer({ readConfig: config.readConfig, defaultBaseUrl, ...options }),
  };
  // The downloads save through the same folder that is spread here, so both kinds of file end up
  // in one place.
  const media: MediaFolder = {
    ...folder,
    ...createDownloads({
      userData,
      saveMedia: folder.saveMedia,
      resilientFetch,
      attempts: settings.downloadMaxAttempts,
      delay,
      warn,
    }),
  };
  const models = createModels({ requests, ttl: settings.modelsTtl, now });
  // Another key or address may offer other models, so a written or migrated configuration discards
  // the remembered list.
  config.onChanged(models.forgetModels);

  return {
    config,
    requests,
    media,
    models,
    hooks: createHooks(warn),
    friendlyError,
    requireQuota,
    /** The maker's own gateway; any other is a custom one. */
    defaultBaseUrl,
    serveMedia: folder.serveMedia,
  };
}
