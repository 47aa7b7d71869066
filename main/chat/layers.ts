/*
 * Asks a vision model which layers a picture can be taken apart into and turns its JSON answer
 * into checked candidates. The parser is forgiving: it drops unusable entries one by one and falls
 * back to picking complete entries out of text that is not valid JSON. When an answer holds
 * neither a usable layer nor an explicitly empty list, the scan asks once more with a stricter
 * reminder and accepts whatever comes of that.
 */
import type { LayerCandidate, LayerScanResult } from "../../common/chat";
import { objectWithList, outermostObject, textIn, withoutFence } from "../../common/lenient-json";
import { asText, cutTo, isRecord, listOf } from "../../common/values";
import { type Complete, imagePart } from "./completion";
import { allowedVisionModel, missingImage, unreadableImage, VISION_TIMEOUT } from "./image-prompts";
import { LAYER_SCAN_REINFORCE, LAYER_SCAN_SYSTEM } from "./prompts/layer-scan";
import { addCredits } from "./two-tries";

const LAYER_SCAN_MODEL = "gemini-4-hydrogen";

const MAX_TOKENS = 4000;
const LAYERS_MAX = 16;
/**
 * The highest coordinate a box may have; the lowest is 0.
 */
const EDGE = 999;
/** Nothing smaller can be cut out. */
const SIDE_MIN = 8;
const KINDS: LayerCandidate["kind"][] = ["subject", "text", "decoration", "background"];

/** The complete entries of an answer that broke off. */
const wholeEntries = (text: string) =>
  [...text.matchAll(/\{[^{}]*\}/g)]
    .map(([entry]) => outermostObject(entry))
    .filter((entry) => entry?.name && Array.isArray(entry.box));

/**
 * Accepts exactly four values, in the order left, top, right, bottom, and gives undefined for
 * anything that cannot be used.
 */
function boxOf(value: unknown): LayerCandidate["box"] | undefined {
  if (!Array.isArray(value) || value.length !== 4) return undefined;
  // Number(null) would be 0, so a missing side is turned into NaN and the box is refused below.
  // Numbers written as strings, such as "500", are accepted.
  const sides = value.map((side) => Math.round(Number(side ?? Number.NaN)));
  if (!sides.every(Number.isFinite)) return undefined;
  const [left, top, right, bottom] = sides.map((side) => Math.min(EDGE, Math.max(0, side)));
  // Measured after clamping, so only the part within the limits counts. A reversed box fails as
  // well: from 300 to 100 the width is -200.
  return right - left >= SIDE_MIN && bottom - top >= SIDE_MIN ? [left, top, right, bottom] : undefined;
}

export function parseLayerCandidates(answer: string): LayerCandidate[] {
  const text = withoutFence(answer);
  const listed = listOf(objectWithList(text, "layers")?.layers);
  // An empty list also takes the second way, but finds nothing there, since an entry needs a name
  // and a box.
  const entries = listed.length > 0 ? listed : wholeEntries(text);
  const layers: LayerCandidate[] = [];
  for (const entry of entries.filter(isRecord)) {
    const box = boxOf(entry.box);
    const name = cutTo(textIn(entry, "name", "label", "title"), 20);
    if (!box || !name) continue;
    const kind = KINDS.find((one) => one === entry.kind) ?? "subject";
    // The id is taken from the layers kept so far, so skipped entries leave no gaps.
    layers.push({
      id: `layer-${layers.length}`,
      name,
      kind,
      box,
      note: cutTo(textIn(entry, "note"), 60),
    });
    if (layers.length === LAYERS_MAX) break;
  }
  return layers;
}

export interface LayerScanOptions {
  complete: Complete;
  readImage(address: string): Promise<string | null>;
}

/** Lists the layers into which a picture can be taken apart; a picture without any is no failure. */
export function createLayerScan({ complete, readImage }: LayerScanOptions) {
  return async function scanImageLayers(request: {
    image: string;
    model?: string;
  }): Promise<LayerScanResult> {
    const address = asText(request?.image).trim();
    if (!address) throw missingImage();
    const image = await readImage(address);
    if (!image) throw unreadableImage();

    // A non-empty address proves that request exists, so no optional chaining is needed from here
    // on.
    const model = allowedVisionModel(request.model) ?? LAYER_SCAN_MODEL;
    const question = [
      { type: "text" as const, text: "分析这张图可以拆成哪些独立图层，按规则只输出 JSON。" },
      imagePart(image),
    ];
    // Without arguments it sends the question alone; each argument follows as a further user
    // message.
    const ask = (...stricter: string[]) =>
      complete({
        model,
        system: LAYER_SCAN_SYSTEM,
        user: [question, ...stricter],
        maxTokens: MAX_TOKENS,
        timeout: VISION_TIMEOUT,
      });

    const first = await ask();
    const layers = parseLayerCandidates(first.text);
    // Looks at the raw text, because the parsed result is empty both for '{ "layers" : [ ] }' and
    // for plain words. Only the first is a real answer; words lead to the second ask.
    if (layers.length > 0 || /"layers"\s*:\s*\[\s*\]/.test(first.text)) {
      return { layers, credits: first.credits, model };
    }
    const second = await ask(LAYER_SCAN_REINFORCE);
    // Both calls are paid for, whatever the second one brings.
    const credits = addCredits(first.credits, second.credits);
    return { layers: parseLayerCandidates(second.text), credits, model };
  };
}
