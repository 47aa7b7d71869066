/*
 * Adds the tool that has a model redraw a picture at a higher resolution. The draft holds only the
 * id of a tier; the panel, the note and the order look the tier up again through `tierOf`, which
 * falls back to the first one offered. The panel warns when the result would be smaller than the
 * source.
 */
import { faithfulEnlargeOrder } from "../../../../common/image-tools/orders";
import { IMAGE_TIERS } from "../../../../common/models/catalogue";
import { imageSizeFor } from "../../../../common/models/image-size";
import { html, icon } from "../../../html";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { options } from "../../generation/card/sheet";
import { ratioOf } from "./run";

interface EnlargeDraft {
  tier: string;
}

const TIERS = IMAGE_TIERS.filter(({ id }) => id !== "1k");
const tierOf = ({ tier }: EnlargeDraft) => TIERS.find(({ id }) => id === tier) ?? TIERS[0];

/** Large photos have more pixels than any model makes. */
function lossWarning(node: CanvasNode, { tier }: EnlargeDraft) {
  // The size comes as text with an "x" between the numbers, which is only spaced out for reading.
  const size = imageSizeFor({ imageRatio: ratioOf(node), imageTier: tier });
  // Compares longest sides, and an unknown size counts as 0, so it brings no warning. A source of
  // 4096 by 3072 would warn at a tier whose `long` is 2048.
  const isSmaller = tierOf({ tier }).long < Math.max(node.mediaWidth ?? 0, node.mediaHeight ?? 0);
  const told = `结果 ${size.replace("x", " × ")}，比源图小`;
  return isSmaller ? html`<p class="notice warning" role="status">${icon("alert")}${told}</p>` : "";
}

/** Makes a picture finer. */
export function installEnlargeTool(canvas: Canvas) {
  canvas.toolbarTools.add({
    id: "super-resolution",
    label: "高清",
    desc: "放大并重建细节，画面内容保持不变",
    icon: "enlarge",
    place: "bar",
    order: 30,
    // A missing or no longer offered tier is replaced here, so the panel has a valid one to mark.
    draft: (stored: Partial<EnlargeDraft>) => ({ tier: tierOf(stored as EnlargeDraft).id }),
    panel: {
      body(node, { tier }: EnlargeDraft) {
        const own = node.mediaWidth ? html`<span>源图 ${node.mediaWidth} × ${node.mediaHeight}</span>` : "";
        const tiers = TIERS.map(({ id, label, long }) => ({ value: id, label: `${label} · ${long} 长边` }));
        return html`<div class="tool-line">${options("目标清晰度", "data-hd-tier", tier, tiers)}${own}</div><p class="tool-hint">选目标清晰度后点生成。细节由模型重建，不是简单插值放大；画面内容保持不变。</p>${lossWarning(node, { tier })}`;
      },
      note: (_, draft: EnlargeDraft) => `重绘式放大 · ${tierOf(draft).label}`,
      send: { label: "生成高清图" },
      controls: [
        { on: "click", control: "[data-hd-tier]", run: ({ draft, value }) => void (draft.tier = value) },
      ],
    },
    generation: {
      prompt: (_, draft: EnlargeDraft) => faithfulEnlargeOrder(tierOf(draft).label),
      // These fields are spread last into the new node's order and so replace the tier worked out
      // from the source's size.
      fields: (_, { tier }: EnlargeDraft) => ({ imageTier: tier, imageQuality: "high" }),
    },
  });
}
