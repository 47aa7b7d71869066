/*
 * Builds two short texts for a model: the line below its name in the model panel, and the price of
 * one chat answer. Both are worked out from the arguments and the catalogue's video rules, and no
 * state is kept. Where the figures for a tab are missing, a fixed phrase or the model's own
 * description takes their place.
 */
import { videoCapsOf } from "../../../common/models/catalogue-rules";
import type { CatalogEntry, ChatModel, Pricing } from "../../../common/models/types";
import { formatCredits } from "../../shell/account/quota";

export type ModelTab = "chat" | "video" | "image" | "audio";

function referenceNote(id: string): string {
  const caps = videoCapsOf(id);
  const { maxRefImages = 0, maxRefVideos = 0 } = caps ?? {};
  // Tested before the counts, so a model that requires an image and takes at most two is described
  // by its frames and not as "最多 2 张参考图".
  if (caps?.refImageRequired && maxRefImages <= 2) return "支持首帧和尾帧";
  if (maxRefVideos > 0) return `最多 ${maxRefVideos} 段参考视频`;
  return maxRefImages > 0 ? `最多 ${maxRefImages} 张参考图` : "";
}

/** What a row of the model panel says below the name. */
export function modelPickerDescription(model: CatalogEntry | ChatModel, tab: ModelTab): string {
  const { pricing = {}, description = "" } = model;
  const { maxRefImages = 0, maxRefAudios = 0 } = model as CatalogEntry;
  if (tab === "image") return maxRefImages > 0 ? `最多 ${maxRefImages} 张参考图` : "生成图片";
  if (tab === "video") {
    const range = pricing.seconds_range;
    if (!Array.isArray(range) || range.length !== 2) return description;
    return [`${range.join("–")} 秒`, referenceNote(model.id)].filter(Boolean).join(" · ");
  }
  if (tab === "audio") {
    const chars = Number(pricing.max_chars) > 0 && `最多 ${pricing.max_chars} 字符`;
    const voices = maxRefAudios > 0 && `最多 ${maxRefAudios} 段参考音频`;
    return [chars, voices].filter(Boolean).join(" · ") || description;
  }
  return description;
}

/** What one answer takes; the gateway's own figure counts before that of the catalogue. */
export function chatPrice(model: ChatModel | string, gateway: ReadonlyMap<string, Pricing>): string {
  const { id, pricing } = typeof model === "string" ? { id: model, pricing: undefined } : model;
  // A gateway figure of 0 still wins over the catalogue, as ?? passes over only null and
  // undefined. With no figure at all Number gives NaN, which fails the test below.
  const calls = Number(gateway.get(id)?.calls_per_request ?? pricing?.calls_per_request);
  return calls > 0 && Number.isFinite(calls) ? `每次扣 ${formatCredits(calls)} 次调用` : "使用文本额度";
}
