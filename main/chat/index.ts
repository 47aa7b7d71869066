/*
 * Wires the chat services together from a few members of the gateway, account, media and settings,
 * and returns them as one flat object. A single completion function and a single picture reader
 * are made here and shared by the services that look at pictures. The parts are spread into the
 * result, so two parts must not use the same name: the later one would replace the earlier without
 * a word.
 */
import { join } from "node:path";
import type { AuthService } from "../account/auth-service";
import type { GatewayCore } from "../gateway/core";
import type { Materials } from "../media/material";
import type { Sight } from "../media/sight";
import type { Settings } from "../settings";
import { type Clock, systemClock } from "./clock";
import { createCompletion } from "./completion";
import { createChatCore } from "./core";
import { createImagePrompts } from "./image-prompts";
import { createLayerScan } from "./layers";
import { createLooking } from "./looking";
import { createOptimizer } from "./optimize";
import { createOptimizeCall } from "./optimize-call";
import { createOptimizeReferences } from "./optimize-references";
import { buildChatMessages, CHAT_MODELS } from "./requests";
import { createStoryboard, parseStoryboardShots } from "./storyboard";
import { detectAdultContent } from "./text-rules";
import { computeDynamicChatTimeouts, computeNonStreamChatTimeoutMs } from "./timeouts";

export interface ChatOptions {
  /**
   * Any object with the picked members will do here, as for the other picked types below.
   */
  core: Pick<GatewayCore, "config" | "requests" | "models" | "friendlyError" | "requireQuota">;
  account: Pick<AuthService, "chargePromptQuota" | "refundPromptQuota">;
  materials: Pick<Materials, "withMaterial">;
  sight: Pick<Sight, "imageDataUrl" | "materialTargets">;
  settings: Pick<Settings, "optimizeEfforts" | "debugStream" | "debugReasoning">;
  skillsDirs: readonly string[];
  /**
   * The folder in which the optimiser's fees file, optimize-fees.json, is placed.
   */
  userData: string;
  log: (line: string) => void;
  clock?: Clock;
}

/**
 * Derived from what createChat returns, so a service added there appears here by itself.
 */
export type ChatServices = ReturnType<typeof createChat>;

/** Everything that talks with language models: conversations, and the services that write prompts. */
export function createChat(options: ChatOptions) {
  const { core, account, materials, sight, settings, skillsDirs, log, clock = systemClock } = options;
  // imageDataUrl is handed over as a bare function, so it must not depend on being called as a
  // method of sight.
  const readImage = (address: string) => materials.withMaterial(address, sight.imageDataUrl);
  const complete = createCompletion(core);
  // Shared by four factories: looking, image prompts, storyboard and layer scan.
  const looking = { complete, readImage };
  // The debug switches are read once, while this object is built; changing them later has no
  // effect on services that already exist.
  return {
    ...createChatCore({
      ...core,
      clock,
      skillsDirs,
      debugStream: settings.debugStream ? log : undefined,
      debugReasoning: settings.debugReasoning ? log : undefined,
    }),
    ...createLooking(looking),
    ...createImagePrompts(looking),
    ...createOptimizer({
      ...core,
      account,
      references: createOptimizeReferences({ sight, complete, clock }),
      streamOptimize: createOptimizeCall({ ...core, clock }).streamOptimize,
      efforts: settings.optimizeEfforts,
      feesFile: join(options.userData, "optimize-fees.json"),
    }),
    optimizeStoryboardShots: createStoryboard(looking),
    scanImageLayers: createLayerScan(looking),
    parseStoryboardShots,
    detectAdultContent,
    buildChatMessages,
    computeDynamicChatTimeouts,
    computeNonStreamChatTimeoutMs,
    CHAT_MODELS,
  };
}
