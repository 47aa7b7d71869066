/*
 * Draws the stage on which the shots of a segment are edited, built anew from the view it is
 * handed. `scriptStage` puts the film length first, then a card for each shot, then the panels for
 * the first frame and the voice-over, and last the button that leads on to `generate`. Nothing
 * here writes to the segment: the controls only carry names such as `shotVisual` or `take`, and
 * the shot fields also the place of their shot in the list.
 */
import { CLONE_AUDIO_MODEL, IMAGE_QUALITIES } from "../../../../common/models/catalogue";
import { workshopDurationRange } from "../../../../common/planning/replicate/timing";
import type { TemplateShot } from "../../../../common/records/viral";
import { html, served } from "../../../html";
import { badge, button, checkField, selectField, textField } from "../../controls";
import { IMAGE_SIZE_BY_RATIO } from "../orders";
import { capsOf, clipSeconds } from "../request";
import type { SegmentData } from "../segment";
import { speechRateOf } from "./speech-rate";
import { boundText, modelOptions, type StudioView } from "./view";

/**
 * Keyed by the status that `speechRateOf` answers. A shot without spoken text has the status
 * `empty`, which has no entry, so its badge is given no look.
 */
const RATE_LOOKS: Record<string, string> = { ok: "accent", fast: "danger", slow: "warning" };

/**
 * The bounds follow from what `capsOf` says for the segment, so the choice changes along with its
 * settings.
 */
export function lengthField(data: SegmentData) {
  const { min, max } = workshopDurationRange(capsOf(data).duration);
  // Both ends count, hence the `+ 1`: a range from 4 to 6 gives three entries, 4, 5 and 6. A
  // maximum below the minimum gives an empty list.
  const lengths = Array.from(
    { length: Math.max(0, max - min + 1) },
    (_, at) => [min + at, `${min + at} 秒`] as const,
  );
  return selectField("成片时长", "videoSeconds", lengths, clipSeconds(data));
}

/**
 * Handed straight to `map`, so `at` is the place in `data.shots`, while `index` is only the number
 * shown. The fields must carry `at`, since the two need not agree. Start and end are plain text;
 * of the times only the duration can be typed.
 */
function shotMarkup(
  { index, startSec, endSec, durationSec, visual, camera, spoken }: TemplateShot,
  at: number,
) {
  // Twelve English words in 4 seconds are 3 a second, 20% above the base of 2.5, and still `ok`;
  // fifteen are 50% above it and turn the badge to `danger`.
  const { status, text, tip } = speechRateOf(spoken, durationSec);
  return html`<li class="viral-take card">
    <div class="viral-stack">
      <strong>镜头 ${index}</strong><span class="field-hint">${startSec.toFixed(1)}–${endSec.toFixed(1)} 秒</span>
      <input class="input" type="number" min="0.5" step="0.1" data-field="shotSeconds" data-at="${at}" aria-label="镜头 ${index} 的秒数" value="${durationSec}" />
    </div>
    <div class="viral-stack">${textField("画面", "shotVisual", visual, { at, rows: 2 })}${textField("运镜", "shotCamera", camera, { at, bare: true, placeholder: "运镜" })}</div>
    <div class="viral-stack">${textField("台词", "shotSpoken", spoken, { at, rows: 2 })}<span class="viral-row" title="${tip}">${badge(text, RATE_LOOKS[status])}</span></div>
  </li>`;
}

/**
 * A frame is keyed by its id, but its checkbox reports its place in `generatedImages`, so the
 * order drawn here must be that of the data.
 */
function keyframePanel({ data, desk, shelves }: StudioView) {
  const images = data.generatedImages.map(
    ({ id, src, checked }, at) =>
      html`<figure class="viral-keyframe" data-key="${id}"><img src="${served(src)}" alt="首帧" decoding="async" />${checkField("作为参考", "keyframe", checked, at)}</figure>`,
  );
  return html`<section class="viral-panel card" data-key="keyframe">
    <h3>首帧图<small>可选</small></h3>
    ${boundText(data, "首帧提示词", "keyframePrompt", { rows: 3 })}
    <div class="viral-fields">
      ${selectField("生图模型", "imageModelId", modelOptions(shelves.models("image"), data.imageModelId), data.imageModelId)}
      ${selectField(
        "比例",
        "imageRatio",
        Object.keys(IMAGE_SIZE_BY_RATIO).map((ratio) => [ratio, ratio]),
        data.imageRatio,
      )}
      ${selectField(
        "质量",
        "imageQuality",
        IMAGE_QUALITIES.map(({ id, label }) => [id, label]),
        data.imageQuality,
      )}
    </div>
    <div class="viral-row">${button("生成首帧", "keyframe", { busy: desk.isBusy("image") })}<span class="field-hint">使用 1 张图片额度</span></div>
    ${images.length > 0 && html`<div class="viral-tiles">${images}</div>`}
  </section>`;
}

/**
 * The take that serves as voice reference is known by its `src` and shows a badge in place of the
 * button. Without a reference the comparison fails for each take, and all of them offer the
 * button.
 */
function voicePanel({ data, desk, shelves }: StudioView) {
  const voices = shelves.voices().map(({ id, name }) => [id, name] as const);
  const takes = data.generatedAudios.map(
    ({ id, src, name }) =>
      html`<div class="viral-row" data-key="${id}"><audio src="${served(src)}" controls preload="metadata" title="${name}"></audio>${data.voiceReference?.src === src ? badge("固定音色", "accent") : button("设为固定音色", "useTake", { value: id, look: "small quiet" })}</div>`,
  );
  // Only the clone model picks from the list of voices; with another model the voice is described
  // in free text. The entry with the empty value stands for no choice yet, and its label tells
  // whether there is anything to choose from.
  return html`<section class="viral-panel card" data-key="voice">
    <h3>配音<small>可选</small></h3>
    ${boundText(data, "配音台词", "audioScript", { rows: 3 })}
    <div class="viral-fields">
      ${selectField("配音模型", "audioModelId", modelOptions(shelves.models("audio"), data.audioModelId), data.audioModelId)}
      ${
        data.audioModelId === CLONE_AUDIO_MODEL
          ? selectField(
              "音色",
              "audioVoiceId",
              [["", voices.length > 0 ? "请选择" : "还没有克隆音色"], ...voices],
              data.audioVoiceId,
            )
          : boundText(data, "音色描述", "audioVoiceDesc")
      }
      ${boundText(data, "音调", "audioPitch")}
    </div>
    <div class="viral-row">
      ${button("生成配音", "take", { busy: desk.isBusy("audio") })}
      ${button("同步分镜台词", "syncLines", { look: "quiet", disabled: data.shots.length === 0 })}
      ${button("克隆音色", "clone", { look: "quiet" })}
      <span class="field-hint">使用额度</span>
    </div>
    ${takes}
  </section>`;
}

/**
 * An empty list of shots gives way to a hint on where a script comes from; both panels stay usable
 * without shots.
 */
export function scriptStage(view: StudioView) {
  const { data } = view;
  return html`<div class="viral-fields">${lengthField(data)}</div>
    ${
      data.shots.length > 0
        ? html`<ol class="viral-shots">${data.shots.map(shotMarkup)}</ol>`
        : html`<div class="empty card">还没有分镜。从案例库带入一个模板，或在「商品资料」里让 AI 写一份。</div>`
    }
    <div class="viral-columns">${keyframePanel(view)}${voicePanel(view)}</div>
    <div class="viral-row">${button("下一步：预览与生成", "stage", { value: "generate", look: "primary" })}</div>`;
}
