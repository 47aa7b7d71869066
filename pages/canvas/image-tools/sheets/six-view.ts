/*
 * Registers the six-view tool, which orders one sheet with six views of a subject. The stored
 * draft is first brought to valid values, then the panel offers subject, plan, ratio and tier from
 * it, and the generation part turns the same draft into prompt and node fields. The plans depend
 * on the subject, so `planOf` settles which one applies wherever it is needed.
 */
import { SIX_VIEW_SUBJECTS } from "../../../../common/image-tools/six-view";
import {
  type SixViewDraft,
  sixViewPlansFor,
  sixViewPrompt,
} from "../../../../common/image-tools/six-view-prompt";
import { html } from "../../../html";
import type { Canvas } from "../../core/canvas";
import { options, ratioOption } from "../../generation/card/sheet";
import { composerModel } from "../derived/models";
import { field, isTier, SHEET_RATIOS, TIERS } from "./fields";

/**
 * Node sizes in the shape of the sheet, for example 432 / 768 = 9 / 16. Each ratio a draft can
 * hold needs an entry, or taking the pair apart in `fields` throws.
 */
const SIZES: Record<string, [width: number, height: number]> = {
  "9:16": [432, 768],
  "16:9": [768, 432],
  "1:1": [560, 560],
};

const forPeople = "六格同脸、同衣、同光位，拿去当视频的角色参考。画幅建议和成片一致（竖屏短剧就 9:16）。";
const forThings =
  "纯白电商底、颜色不偏色，拿去当商品视频或主图的参考。画幅跟着用场走：短视频常用 9:16，主图用 1:1。";

/**
 * A plan id that the subject does not have falls back to the subject's first plan, as happens when
 * the subject is changed after the plan.
 */
const planOf = ({ subject, plan }: SixViewDraft) => {
  const plans = sixViewPlansFor(subject);
  return plans.find(({ id }) => id === plan) ?? plans[0];
};

/** Shows one subject six times on one sheet. */
export function installSixViewTool(canvas: Canvas) {
  // One name serves as both the attribute suffix and the draft key, so the `data-six-…` names in
  // the panel must match the fields of the draft.
  const choose = (name: keyof SixViewDraft) => ({
    on: "click" as const,
    control: `[data-six-${name}]`,
    run: ({ draft, value }: { draft: SixViewDraft; value: string }) =>
      void Object.assign(draft, { [name]: value }),
  });

  canvas.toolbarTools.add({
    id: "six-view",
    label: "六视图",
    desc: "同一个主体的六个角度或表情，排在一张设定板上",
    icon: "sheet",
    place: "more",
    order: 40,
    draft(stored: Partial<SixViewDraft>): SixViewDraft {
      // `hasOwn` keeps out inherited names such as "toString", which a plain lookup would find on
      // the object.
      const subject =
        stored.subject && Object.hasOwn(SIX_VIEW_SUBJECTS, stored.subject) ? stored.subject : "person";
      const { ratio = "", tier = "", plan = "" } = stored;
      // A valid stored ratio outlives a change of subject; the subject's own ratio fills in just
      // for a missing or unknown one. The cast below is enough because `planOf` reads no more than
      // subject and plan.
      return {
        subject,
        plan: planOf({ subject, plan } as SixViewDraft).id,
        ratio: SHEET_RATIOS.includes(ratio) ? ratio : SIX_VIEW_SUBJECTS[subject].ratio,
        tier: isTier(tier) ? tier : "2k",
      };
    },
    panel: {
      body(_, draft: SixViewDraft) {
        const subjects = Object.entries(SIX_VIEW_SUBJECTS).map(([value, { label }]) => ({ value, label }));
        const plans = sixViewPlansFor(draft.subject).map(({ id, label, desc }) => ({
          value: id,
          label,
          title: desc,
        }));
        const use = draft.subject === "person" ? forPeople : forThings;
        return html`${field("主体", options("主体", "data-six-subject", draft.subject, subjects))}${field("方案", options("方案", "data-six-plan", draft.plan, plans))}${field("画幅", options("画幅", "data-six-ratio", draft.ratio, SHEET_RATIOS.map(ratioOption)))}${field("清晰度", options("清晰度", "data-six-tier", draft.tier, TIERS))}<p class="tool-hint">${planOf(draft).desc}：${use}六格是一张图，单格分辨率 = 整图 ÷ 6，嫌糊就把清晰度往上调。</p>`;
      },
      note: (_, draft: SixViewDraft) => planOf(draft).label,
      send: { label: "生成六视图" },
      controls: [choose("subject"), choose("plan"), choose("ratio"), choose("tier")],
    },
    generation: {
      model: composerModel(canvas),
      fixedModel: true,
      prompt: (_, draft: SixViewDraft) => sixViewPrompt(draft),
      fields(_, { ratio, tier }: SixViewDraft) {
        const [width, height] = SIZES[ratio];
        return { imageRatio: ratio, imageTier: tier, width, height };
      },
    },
  });
}
