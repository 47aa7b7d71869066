import { LONGFORM_PLANNER_MODEL } from "../../../../common/models/catalogue";
import {
  buildRewriteMessages,
  parseRewriteJson,
  rewritesBySegment,
} from "../../../../common/planning/replicate/rewrite";
import { SPOKEN_LANGUAGE_LABELS } from "../../../../common/planning/spoken-language";
import { escapeHtml } from "../../../markup";
import { onPress } from "../../../shell/dialog-parts";
import type { Canvas } from "../../core/canvas";
import { hasModelAccess } from "../../generation/access";
import { actionButton, selectOptions } from "../bar";
import { CANCEL, openDialog } from "../dialog";
import type { PlevikAudio } from "../fields";
import { holdGroup } from "../group-work";
import { editWorkbench } from "./compile";
import {
  audioStrategyOf,
  isSegment,
  languageOf,
  lengthOf,
  numberOf,
  plevikShots,
  plevikSlotSrc,
  plevikSlots,
  setBeat,
  type Workbench,
} from "./records";
import { applyPlevikWorkshopMaterials, readPlevikWorkshopMaterials, workshopSummary } from "./workshop";

/* What a workbench's people say, and how. */

const VOICE_SOURCES: Record<PlevikAudio, string> = {
  "text-voice": "统一音色描述",
  "ai-voice": "从首段提取音色样本",
  original: "缝合时使用原片母带",
};

export async function rewritePlevikDialogues(canvas: Canvas, group: Workbench) {
  const { direction = "", analysis, voiceDescription, sourceId } = group.plevik;
  const mirabo = canvas.bridge?.mirabo;
  if (!mirabo) return canvas.toast("AI 改稿需要在桌面版里使用", "alert");
  if (!direction.trim())
    return canvas.toast("先在「AI 改版导演卡」输入改版需求（比如要换的产品、人设或口吻）", "alert");
  const segments = plevikShots(canvas, group);
  if (segments.length === 0) return;
  const messages = buildRewriteMessages({
    direction,
    voiceDescription,
    language: languageOf(group),
    analysis: {
      ...analysis,
      shotRoles: segments.map((segment) => analysis?.shotRoles?.[numberOf(segment) - 1] ?? ""),
    },
    shots: segments.map((segment) => ({
      span: lengthOf(segment),
      text: canvas.plevikDialogueOf(segment),
    })),
    slots: plevikSlots(canvas, group).map((slot) => ({
      name: slot.title,
      replaced: Boolean(plevikSlotSrc(slot)),
    })),
  });

  await holdGroup(canvas, group, { kind: "rewriting", label: "改稿中…", sourceId }, async (work) => {
    if (!(await hasModelAccess(canvas))) return;
    const { content } = await mirabo
      .planChat({ ...messages, model: LONGFORM_PLANNER_MODEL, maxTokens: 1800 })
      .finally(() => void canvas.ui.refreshAccountSession());
    const reply = parseRewriteJson(content);
    const entries = reply ? rewritesBySegment(reply, segments.length) : [];
    if (!entries.some(Boolean)) throw new Error("改稿没有返回可解析的 JSON，请再试一次");

    await work.land((now) => {
      editWorkbench(canvas, now, ({ plevik }) => {
        if (reply?.hook) plevik.analysis = { ...plevik.analysis, hook: reply.hook };
        for (const [at, entry] of entries.entries()) {
          const segment = canvas.nodeById(segments[at].id);
          if (!entry || !isSegment(segment)) continue;
          setBeat(canvas, segment, entry.beat);
          if (!entry.text) continue;
          const card = canvas.nodeById(segment.plevikShot.dialogueNodeId);
          if (card) card.text = entry.text;
          segment.plevikShot.dialogue = entry.text;
        }
      });
      canvas.toast(`已按原片节奏重写 ${entries.filter(Boolean).length} 段台词`);
    });
  });
}

export function openPlevikSpeechSettings(canvas: Canvas, group: Workbench) {
  const profile = readPlevikWorkshopMaterials();
  const field = (name: string, control: string) =>
    `<label class="field"><span>${name}</span>${control}</label>`;
  const workshop = profile
    ? `<div class="plevik-workshop">${actionButton("data-use-workshop", "", "沿用商品工坊素材")}<span class="field-hint">${escapeHtml(workshopSummary(profile))}</span></div>`
    : "";
  const dialog = openDialog(canvas, {
    title: "全部分段的共用素材与口播",
    icon: "audio",
    body: [
      workshop,
      field(
        "口播语言",
        `<select class="input" name="language">${selectOptions(SPOKEN_LANGUAGE_LABELS, languageOf(group))}</select>`,
      ),
      field(
        "声音来源",
        `<select class="input" name="source">${selectOptions(VOICE_SOURCES, audioStrategyOf(group))}</select>`,
      ),
      field(
        "各段沿用的音色描述",
        `<textarea class="input" rows="3" placeholder="例如：成年女声，中音区，清亮温和，语速自然">${escapeHtml(group.plevik.voiceDescription)}</textarea>`,
      ),
    ].join(""),
    actions: [CANCEL, { label: "应用到全部分段", run: apply }],
  });
  if (!dialog) return;
  const [language, source] = dialog.querySelectorAll("select");

  function apply(form: HTMLElement) {
    editWorkbench(canvas, group, ({ plevik }) => {
      plevik.language = language.value;
      plevik.audioStrategy = source.value as PlevikAudio;
      plevik.voiceDescription = form.querySelector("textarea")?.value.trim();
      plevik.shareMaterials = true;
    });
  }
  // The source's own sound is in the source's own language.
  language.addEventListener("change", () => {
    if (language.value !== "original" && source.value === "original") source.value = "text-voice";
  });
  source.addEventListener("change", () => {
    if (source.value === "original") language.value = "original";
  });
  onPress(dialog, "data-use-workshop", () => {
    canvas.ui.closeModal();
    if (profile) applyPlevikWorkshopMaterials(canvas, group, profile);
    canvas.toast("已把工坊素材和口播设置应用到当前复刻的全部分段");
  });
}
