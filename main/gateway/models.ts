import type { Pricing } from "../../common/models/types";
import { steadyNow } from "../../common/steady-time";
import { fieldsOf } from "../../common/values";
import { requireAnswer } from "./errors";
import type {
  BillingScope,
  GatewayModels,
  GatewayRequests,
  MiraboModelCatalog,
  MiraboModelEntry,
} from "./types";

export interface ModelsOptions {
  requests: Pick<GatewayRequests, "apiRequest" | "captureMcpCredential">;
  /** How long a list is used before it is fetched again. */
  ttl: number;
  now?: () => number;
}

/** Renders of these are bounded to 15 seconds and 18 credits, whatever the gateway's list says. */
export const DIRECT_15S_VIDEO_MODELS: ReadonlySet<string> = new Set([
  "minimax-h3-short",
  "minimax-h3-film",
  "minimax-h3-turbo",
  "h3-value-flex",
  "h3-frames",
]);

function boundedPricing(pricing: Pricing): Pricing {
  const range = Array.isArray(pricing.seconds_range) && pricing.seconds_range.length === 2;
  const [shortest, longest] = range ? pricing.seconds_range! : [4, 15];
  return {
    ...pricing,
    seconds_range: [Number(shortest) || 4, Math.min(15, Number(longest) || 15)],
    ...(Number(pricing.credits_max) > 18 ? { credits_max: 18 } : {}),
  };
}

export function toCatalogue(answer: unknown, fetchedAt: number): MiraboModelCatalog {
  const listed = Array.isArray(answer) ? answer : fieldsOf(answer).data;
  const models: MiraboModelEntry[] = Array.isArray(listed) ? listed : [];
  const ofType = (type: string) => models.filter((model) => model?.type === type);
  return {
    models,
    image: ofType("image"),
    video: ofType("video")
      .filter((model) => model.accepts_prompt !== false)
      .map((model) =>
        DIRECT_15S_VIDEO_MODELS.has(String(model.id).trim())
          ? { ...model, pricing: boundedPricing(model.pricing ?? {}) }
          : model,
      ),
    audio: ofType("audio"),
    chat: ofType("chat"),
    fetchedAt,
  };
}

/** The gateway's models with their prices and limits, fetched once in a while. */
export function createModels({ requests, ttl, now = steadyNow }: ModelsOptions): GatewayModels & {
  forgetModels(): void;
} {
  const { apiRequest, captureMcpCredential } = requests;
  let cached: MiraboModelCatalog | undefined;
  /** Moves with the keys: a list that was asked for with the old ones is not kept. */
  let epoch = 0;

  async function listModels(force = false, scope?: BillingScope | null): Promise<MiraboModelCatalog> {
    if (scope) {
      const credential = await captureMcpCredential(scope);
      return toCatalogue(requireAnswer(await apiRequest("/v1/models", { ...credential })), now());
    }
    if (!force && cached && now() - cached.fetchedAt < ttl) return cached;
    const asked = epoch;
    const catalogue = toCatalogue(requireAnswer(await apiRequest("/v1/models")), now());
    if (asked === epoch) cached = catalogue;
    return catalogue;
  }

  return {
    listModels,
    /** Whatever list is there, fresh or stale. */
    cachedModels: () => cached,
    forgetModels() {
      cached = undefined;
      epoch += 1;
    },
  };
}
