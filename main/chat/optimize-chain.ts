import { ADULT_OPTIMIZED_CHAIN, OPTIMIZE_MODEL_CHAIN } from "../../common/models/catalogue";
import { contentRefused, contentRoute, mentionsMinor } from "./text-rules";

const ATTEMPTS = 4;
const ADULT_FIRST = ADULT_OPTIMIZED_CHAIN[0];
const ADULT_ONLY = ADULT_OPTIMIZED_CHAIN.filter((model) => !OPTIMIZE_MODEL_CHAIN.includes(model));

/**
 * The models that may rewrite this description, in the order of trying. Throws before anything is charged when nobody
 * may.
 */
export function optimizeModelChain(prompt: string, requested: readonly string[] = []): string[] {
  const route = contentRoute(prompt);
  if (route === "refused") throw contentRefused();

  const wanted = requested.map((model) => model.trim()).filter(Boolean);
  const isAdult = route === "adult";
  const usual = isAdult && wanted.length === 0 ? ADULT_OPTIMIZED_CHAIN : OPTIMIZE_MODEL_CHAIN;
  const chain = [...(isAdult ? [ADULT_FIRST] : []), ...wanted, ...usual];
  // Not even by request.
  const barred = mentionsMinor(prompt) ? ADULT_ONLY : [];
  return [...new Set(chain)].filter((model) => !barred.includes(model)).slice(0, ATTEMPTS);
}
