/*
 * Draws the product stage, where photos, selling points, presenter, background, voice and language
 * are gathered before the script is rewritten. Small builders supply the tiles and labelled blocks
 * that the two panels are made of. Each material appears either as the chosen item with a remove
 * button or as a button for choosing one. The functions only read the segment; changes are left to
 * the action and field names in the markup.
 */
import { KELVO_CHAT_MODELS } from "../../../../common/models/catalogue";
import { ALLOWED_ADAPT_MODELS, LANG_NAMES } from "../../../../common/records/viral-names";
import { html, icon, type Markup, served } from "../../../html";
import type { IconName } from "../../../markup";
import { button, problem, removeButton, selectField, switches } from "../../controls";
import { MAX_PHOTOS, type SegmentData } from "../segment";
import { boundText, modelOptions, type StudioView } from "./view";

/**
 * Goes through the allowed ids, so the options follow that list's order and not the catalogue's.
 * An id that the catalogue lacks simply drops out.
 */
const ADAPT_MODELS = ALLOWED_ADAPT_MODELS.flatMap((id) =>
  KELVO_CHAT_MODELS.filter((model) => model.id === id),
);
/**
 * The entries are pairs of stored value and label. The keys must match the `marketMode` values
 * that are written when a template is applied.
 */
const MARKETS = Object.entries({ cn_douyin: "国内抖音 / 小红书", global_tiktok: "海外 TikTok" });
const MODES = Object.entries({ "hands-only": "仅拍商品与手部", character: "固定主播" });

/**
 * The key is the source and not the position, so removing one photo leaves the keys of the others
 * unchanged. The caller passes the remove button ready made, because photos are removed by index
 * and other materials by field name.
 */
const tile = (src: string, name: string, remove: Markup) =>
  html`<figure class="viral-tile" data-key="${src}" title="${name}"><img src="${served(src)}" alt="${name}" decoding="async" />${remove}</figure>`;

const adder = (label: string, action: string, mark: IconName = "plus") =>
  html`<button class="viral-tile is-empty" type="button" data-act="${action}">${icon(mark)}<span>${label}</span></button>`;

const block = (label: string, content: Markup) =>
  html`<div class="field" data-key="${label}"><span>${label}</span>${content}</div>`;

function materialsMarkup({ presenterMode, presenter, sceneImage, voiceReference }: SegmentData) {
  const person = presenter
    ? tile(presenter.src, presenter.title, removeButton("移除主播", "clear", "presenter"))
    : adder("选择主播", "presenter", "user");
  const place = sceneImage
    ? tile(sceneImage.src, sceneImage.name, removeButton("移除背景", "clear", "sceneImage"))
    : adder("固定背景", "scene", "image");
  const voice = voiceReference
    ? html`<audio src="${served(voiceReference.src)}" controls preload="metadata" title="${voiceReference.name}"></audio>${removeButton("移除音色", "clear", "voiceReference")}`
    : button(html`${icon("mic")}选择音色样本`, "voice", { look: "small" });
  // The presenter tile is shown only in character mode. Choosing hands-only hides it here without
  // touching `presenter`, while the background is offered in both modes.
  return html`${block("出镜方式", switches("出镜方式", "mode", MODES, presenterMode))}
    <div class="viral-tiles">${presenterMode === "character" && person}${place}</div>
    ${block("固定音色", html`<div class="viral-row">${voice}</div>`)}`;
}

export function productStage({ data, desk }: StudioView) {
  const photos = data.productImages.map(({ src, name }, at) =>
    tile(src, name, removeButton("移除这张图", "removePhoto", at)),
  );
  // The tile for adding photos disappears once `MAX_PHOTOS` is reached. The second button at the
  // bottom carries `script`, a key of the stage table, and so leads on to the shots without a
  // rewrite.
  return html`<div class="viral-columns">
      <section class="viral-panel card" data-drop>
        <h3>商品</h3>
        ${block("实拍图（最多 4 张，可以拖进来）", html`<div class="viral-tiles">${photos}${photos.length < MAX_PHOTOS && adder("添加图片", "photos")}</div>`)}
        ${boundText(data, "商品名称", "productName", { placeholder: "例如：陶瓷保温杯" })}
        ${boundText(data, "卖点", "sellingPoints", { rows: 3, placeholder: "只写真实的卖点，用逗号分开" })}
        ${boundText(data, "禁提内容", "forbiddenClaims", { placeholder: "例如：价格、疗效" })}
      </section>
      <section class="viral-panel card">
        <h3>怎么拍</h3>
        ${materialsMarkup(data)}
        ${boundText(data, "音色描述", "audioVoiceDesc", { placeholder: "例如：年轻女声，语速稍快" })}
        ${boundText(data, "这一段的拍摄要求", "extraDirection", { rows: 2 })}
      </section>
    </div>
    <div class="viral-fields">
      ${selectField("投放市场", "marketMode", MARKETS, data.marketMode)}
      ${selectField("口播语言", "language", LANG_NAMES, data.language)}
      ${selectField("改写模型", "adaptModelId", modelOptions(ADAPT_MODELS, data.adaptModelId), data.adaptModelId)}
    </div>
    ${problem(desk.state.errors.adapt)}
    <div class="viral-row">
      ${button(desk.isBusy("adapt") ? "正在改写…" : "用 AI 改写成我的脚本", "adapt", { look: "primary", busy: desk.isBusy("adapt") })}
      ${button("先看分镜", "stage", { value: "script", look: "quiet" })}
      <span class="field-hint">改写使用文本额度</span>
    </div>`;
}
