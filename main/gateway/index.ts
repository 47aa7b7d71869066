import type { KeyCredits } from "../../common/channels/mirabo";
import { sum } from "../../common/values";
import type { Host } from "../../host";
import type { MainChannels } from "../channels";
import { ASR_MAX_SECONDS, ASR_MODEL } from "./audio";
import { registerGatewayChannels } from "./channels";
import { createGatewayCore, type GatewayCoreOptions } from "./core";
import { createGeneration, type GenerationOptions } from "./generation";
import { accountQuota } from "./quota";
import { createTasks } from "./tasks";
import type { KeyProvisioning, SignedInAccount } from "./types";
import { resolveVideoModelId } from "./video-models";

export interface GatewayOptions extends GatewayCoreOptions, Omit<GenerationOptions, "core"> {
  host: Pick<Host, "server">;
}

interface Payer {
  account: SignedInAccount;
  points: KeyProvisioning;
}

export type Gateway = ReturnType<typeof createGateway>;
export type GatewayServices = ReturnType<typeof createGatewayServices>["services"];

function createGatewayServices(options: GatewayOptions) {
  const core = createGatewayCore(options);
  const { config, requests, media, models, hooks, friendlyError } = core;
  const { references, providers, ...generation } = createGeneration({ ...options, core });
  const services = {
    ...config,
    ...models,
    ...generation,
    ...createTasks({ ...core, queryProvider: providers.query }),
    friendlyError,
    setGenerationHooks: hooks.setGenerationHooks,
    downloadToMedia: media.downloadToMedia,
    /** What is left for the pool's first key. */
    getCredits: () =>
      requests.apiRequest("/v1/credits", { key: config.readConfig().apiKey }) as Promise<KeyCredits>,
    /** What all keys of the pool together have left for films; null when one of them does not say. */
    async videoSecondsLeft(): Promise<number | null> {
      const answers = await Promise.all(
        config.orderedKeysForGeneration().map((key) => requests.apiRequest("/v1/credits", { key })),
      );
      const left = answers.map((answer) => accountQuota(answer)?.videoSeconds.left);
      return left.length > 0 && left.every((seconds) => seconds !== undefined) ? sum(left) : null;
    },
    publicVideoProviders: providers.publicProviders,
    migrateProviders: providers.migrateProviders,
    resolveVideoModelId,
    ASR_MODEL,
    ASR_MAX_SECONDS,
  };
  return { core, references, services };
}

/** The client of the cloud gateway: all that the rest of the main process may ask of it. */
export function createGateway(options: Omit<GatewayOptions, "account" | "points">) {
  let payer: Payer | undefined;
  const paying = () => {
    if (!payer) throw new Error("The gateway was used before an account was joined to it");
    return payer;
  };
  const { core, references, services } = createGatewayServices({
    ...options,
    account: () => paying().account,
    points: () => paying().points,
  });
  return {
    ...services,
    /** The account needs the gateway's address and keys, so it is made later and joins. */
    payWith(joined: Payer) {
      payer = joined;
    },
    /** For the services that send requests of their own. */
    core,
    references,
    /** Pages see the media folder from here on. */
    registerProtocol: (serve = core.serveMedia) => options.host.server.handleScheme("kelvo-media", serve),
    registerIpc: (channels: MainChannels) => registerGatewayChannels(channels, services, core.hooks),
  };
}
