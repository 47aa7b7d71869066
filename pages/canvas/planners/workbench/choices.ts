/*
 * Supplies the rows of the plan panel in which route, audio, language and voice are chosen, along
 * with a summary of what was recognised. One shared object holds the choices: the listeners write
 * into it and the markup is built from it again on each redraw. Presses redraw because they change
 * which button is lit or which rows appear; typing does not.
 */
import { tierTag } from "../../../../common/planning/replicate/slots";
import { SPOKEN_LANGUAGE_LABELS } from "../../../../common/planning/spoken-language";
import type { CastEntry, ShotCast } from "../../../../common/records/shots";
import { escapeHtml } from "../../../markup";
import { onPress } from "../../../shell/dialog-parts";
import { selectOptions } from "../bar";
import { paragraph } from "../dialog";
import type { PlevikAudio, PlevikRoute } from "../fields";
import type { PlanFlow } from "../plan/flow";

/* What the user decides for a workbench in the plan panel. */

export interface Choices {
  route: PlevikRoute;
  audioStrategy: PlevikAudio;
  language: string;
  voiceDescription: string;
}

/**
 * Keyed by the route type, so a new route without a label fails to compile. The order of the keys
 * is the order of the buttons.
 */
const ROUTES: Record<PlevikRoute, string> = {
  motion: "换角/换品复刻（跟原片动作·推荐）",
  replace: "纯关键帧复刻（自由重构动作）",
  script: "原人改台词重拍",
};
const AUDIO: Record<PlevikAudio, string> = {
  "text-voice": "使用同一音色描述",
  "ai-voice": "从首段提取音色样本",
  original: "保留原片母带原声",
};

function castSummary({ roles, products, scenes, analysis }: ShotCast): string {
  // Without a best frame the first appearance stands in: frames 2 and 5 read as seen in segments
  // 2,5 with the close-up in 2. An entry with no frames leaves the bracket out.
  const told = (tag: string, { name, frames, bestFrame, duty }: CastEntry) =>
    `[${tag}] ${name}${frames.length > 0 ? `（出镜：段${frames.join(",")}，特写：段${bestFrame ?? frames[0]}）` : ""}${duty ? ` — ${duty}` : ""}`;
  // A role without a tier is shown as supporting, a product without one as hero. Lines whose value
  // is empty are dropped below.
  const lines = {
    主次结论: analysis?.protagonistSummary,
    开场钩子: analysis?.hook,
    结构节奏: analysis?.rhythm,
    人物主次: roles.map((role) => told(tierTag(role.tier ?? "supporting"), role)).join("；"),
    "商品/道具": products.map((product) => told(tierTag(product.tier ?? "hero"), product)).join("；"),
    识别元素: `角色 × ${roles.length} · 商品/道具 × ${products.length} · 场景 × ${scenes.length}`,
  };
  const paragraphs = Object.entries(lines).map(([name, value]) =>
    value ? paragraph(`${name}：${value}`) : "",
  );
  return `<details class="plan-summary" data-own><summary>原片爆款结构与识别元素摘要（点开核对）</summary>${paragraphs.join("")}</details>`;
}

/** The panel's rows; they write into `choices`. */
export function choiceRows(choices: Choices, cast: ShotCast): Pick<PlanFlow, "controls" | "listen"> {
  // Made once, since the cast stays the same while the choices change.
  const summary = castSummary(cast);
  // As a label, the row passes a click on its name to the control. The button groups use a div
  // instead, because a label would press their first button.
  const row = (name: string, control: string, tag = "label") =>
    `<${tag} class="plan-row"><span>${name}</span>${control}</${tag}>`;
  function oneOf(name: string, attribute: string, labels: Record<string, string>, chosen: string) {
    const buttons = Object.entries(labels).map(
      ([value, label]) =>
        `<button type="button" class="choice" ${attribute}="${value}" aria-pressed="${value === chosen}">${label}</button>`,
    );
    return row(
      name,
      `<div class="choices" role="group" aria-label="${name}">${buttons.join("")}</div>`,
      "div",
    );
  }

  return {
    // Reads the choices at each call, so a redraw shows what was just pressed. With the original
    // sound the language is locked and the voice row left out, but the description already typed
    // stays in the choices.
    controls() {
      const isOriginal = choices.audioStrategy === "original";
      const languages = selectOptions(SPOKEN_LANGUAGE_LABELS, choices.language);
      const voice = `<input class="input" data-plan-voice value="${escapeHtml(choices.voiceDescription)}" placeholder="例如：成年女声，清亮温和，语速自然" />`;
      return [
        oneOf("复刻路线", "data-plan-route", ROUTES, choices.route),
        oneOf("音频策略", "data-plan-audio", AUDIO, choices.audioStrategy),
        row(
          "口播语言",
          `<select class="input" data-plan-language${isOriginal ? " disabled" : ""}>${languages}</select>`,
        ),
        isOriginal ? "" : row("统一音色", voice),
        summary,
      ].join("");
    },
    listen(body, redraw) {
      onPress(body, "data-plan-route", (route) => {
        choices.route = route as PlevikRoute;
        redraw();
      });
      onPress(body, "data-plan-audio", (strategy) => {
        choices.audioStrategy = strategy as PlevikAudio;
        // The original track cannot change its language, so the choice is set along with it; the
        // redraw then shows the select disabled.
        if (strategy === "original") choices.language = "original";
        redraw();
      });
      // One listener on the body serves both fields and outlives their being replaced by a redraw.
      // It does not redraw itself, which would take the voice field away in the middle of typing.
      body.addEventListener("input", ({ target }) => {
        const field = target as HTMLInputElement;
        if (field.matches("[data-plan-language]")) choices.language = field.value;
        if (field.matches("[data-plan-voice]")) choices.voiceDescription = field.value;
      });
    },
  };
}
