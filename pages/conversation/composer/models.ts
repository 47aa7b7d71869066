/*
 * Draws the thinking and model panels of the composer's popover and carries out what is chosen in
 * them. The picker asks for a panel's markup on each drawing, so rows and ticks follow the state
 * of that moment. A choice writes to the shared state, closes the picker and repaints the toolbar.
 * Tables keyed by tab supply the list, the chosen model and the price label, which lets the four
 * tabs share one row and one panel function. The thinking level and the default models are also
 * stored beyond the state.
 */
import type { ChatModel } from "../../../common/models/types";
import type { IconName } from "../../markup";
import { knownIcon } from "../../markup";
import { audioPriceLabel, imagePriceLabel, videoPriceLabel } from "../../shell/account/price-labels";
import { escapeHtml, icon } from "../../shell/markup";
import { persistDefaultModels } from "../../shell/preferences";
import type { Shell } from "../../shell/shell";
import type { MediaType, ThinkingLevel } from "../../shell/state";
import { store } from "../../shell/storage";
import { type ListedModel, openBillingModal } from "./billing";
import { chatPrice, type ModelTab, modelPickerDescription } from "./model-texts";

declare module "../../shell/shell" {
  interface Shell {
    chooseThinking(level: string): void;
    chooseModel(type: string, id: string): void;
    chooseV3Model(id: string): void;
    handleModelAction(action: string): void;
    thinkingLabel(): string;
    /** The name of the chosen media model that the toolbar tells. */
    chosenMediaModel(): { type: string; name: string };
  }
}

const THINKING_OPTIONS: { id: ThinkingLevel; label: string; desc: string }[] = [
  { id: "auto", label: "自动", desc: "按任务难度决定想多久" },
  { id: "low", label: "快速", desc: "少想一步，回答更快" },
  { id: "high", label: "深入", desc: "多想几步，适合复杂的创作" },
];
const MODEL_TABS: { id: ModelTab; label: string; icon: IconName }[] = [
  { id: "chat", label: "Agent", icon: "sparkles" },
  { id: "video", label: "视频", icon: "video" },
  { id: "image", label: "图片", icon: "image" },
  { id: "audio", label: "音频", icon: "audio" },
];

/** Which models and how much thinking the next message gets. */
export function installModelPickers(shell: Shell): void {
  const { state } = shell;

  // These are functions and not arrays, so a list that the shell replaces after installation is
  // still found at the next drawing.
  const lists = {
    chat: () => shell.v3Models,
    video: () => shell.videoModels,
    image: () => shell.imageModels,
    audio: () => shell.audioModels,
  };
  const chosen = {
    chat: () => shell.selectedV3Model(),
    video: () => shell.selectedVideoModel(),
    image: () => shell.selectedImageModel(),
    audio: () => shell.selectedAudioModel(),
  };
  const prices = {
    // The gateway's price map is looked up anew for each row, so figures that arrive later show at
    // the next drawing.
    chat: (model: ListedModel) => chatPrice(model as ChatModel, shell.chatPricingById),
    video: videoPriceLabel,
    image: imagePriceLabel,
    audio: audioPriceLabel,
  };
  const shown = (tab: ModelTab) => shell.modelsForDisplay<ListedModel>(lists[tab]());
  // An unknown state.modelTab falls back to the first tab, chat, so the tables above are never
  // asked for a missing key.
  const currentTab = () => MODEL_TABS.find(({ id }) => id === state.modelTab) ?? MODEL_TABS[0];

  function thinkingPickerMarkup(): string {
    const options = THINKING_OPTIONS.map(({ id, label, desc }) => {
      const active = id === state.thinkingLevel;
      return (
        `<button type="button" class="picker-row${active ? " active" : ""}" role="menuitemradio" aria-checked="${active}" data-thinking-id="${id}">` +
        `<span class="picker-text"><strong>${label}</strong><small>${desc}</small></span>${active ? icon("check") : ""}</button>`
      );
    });
    return `<div role="menu" aria-label="思考强度"><p class="menu-title">思考强度</p>${options.join("")}</div>`;
  }

  function modelRowMarkup(model: ListedModel, tab: ModelTab): string {
    const active = model.id === chosen[tab]()?.id;
    const id = escapeHtml(model.id);
    // Despite its name, data-v3-model-index carries the model's id; chooseV3Model turns an id into
    // a position. Media rows also need their type, because chooseModel takes both.
    const value =
      tab === "chat" ? `data-v3-model-index="${id}"` : `data-model-type="${tab}" data-model-id="${id}"`;
    const note = modelPickerDescription(model, tab);
    const glyph = knownIcon(model.icon, MODEL_TABS.find((one) => one.id === tab)!.icon);
    return (
      `<button type="button" class="picker-row${active ? " active" : ""}" aria-pressed="${active}" ${value}>` +
      `<span class="picker-mark">${icon(glyph)}</span>` +
      `<span class="picker-text"><strong>${escapeHtml(model.displayName)}</strong>${note ? `<small>${escapeHtml(note)}</small>` : ""}</span>` +
      `<span class="picker-note">${escapeHtml(prices[tab](model))}</span>${active ? icon("check") : ""}</button>`
    );
  }

  function modelPanelMarkup(): string {
    // Read once, so that the marked tab, the rows and the default box all speak of the same tab.
    const tab = currentTab().id;
    const tabs = MODEL_TABS.map(
      ({ id, label }) =>
        `<button type="button" role="tab" aria-selected="${id === tab}" data-model-tab="${id}">${label}</button>`,
    );
    const rows = shown(tab).map((model) => modelRowMarkup(model, tab));
    const current = chosen[tab]()?.id;
    // Without the first test, a tab with neither a chosen model nor a default would compare
    // undefined with undefined and show the box ticked.
    const isDefault = current !== undefined && state.defaultModels[tab] === current;
    return (
      `<div class="picker-head"><h2>选择模型</h2><button type="button" class="picker-link" data-model-action="custom">管理列表</button>` +
      `<button type="button" class="icon-button small" data-close-picker aria-label="关闭模型选择">${icon("x")}</button></div>` +
      `<div class="tabs" role="tablist" aria-label="模型分类">${tabs.join("")}</div>` +
      `<div class="picker-list">${rows.join("") || `<p class="picker-empty">当前分类没有显示的模型。</p>`}</div>` +
      `<div class="picker-foot"><label class="check"><input type="checkbox" id="modelDefaultToggle"${isDefault ? " checked" : ""} /><span>设为默认</span></label>` +
      `<button type="button" class="picker-link" data-model-action="bill">${icon("help")}额度怎么算</button></div>`
    );
  }

  // The common end of a model choice. Without a name the picker still closes and the toolbar is
  // still repainted, but no toast appears.
  function chose(name: string | undefined): void {
    shell.closeComposerPicker();
    shell.renderComposerControls();
    if (name) shell.showToast(`已选择 ${name}`);
  }

  function chooseModel(type: string, id: string): void {
    // Besides refusing unknown types, this narrows the string so that it can form a state key:
    // "video" writes videoModelId. Chat models go through chooseV3Model.
    if (type !== "image" && type !== "video" && type !== "audio") return;
    state[`${type}ModelId`] = id;
    // The toolbar names the model of this type, so choosing an audio model makes it tell of audio
    // even if an image model was chosen before.
    state.activeModelType = type;
    chose(chosen[type]()?.displayName);
  }

  function chooseV3Model(id: string): void {
    // The state keeps a position in the full v3Models list, not in the displayed one: the id of
    // its third entry gives 2. An unknown id gives -1 and leaves state and picker as they are.
    const at = shell.v3Models.findIndex((model) => model.id === id);
    if (at < 0) return;
    Object.assign(state, { v3ModelIndex: at, v3ModelChosen: true });
    chose(shell.v3Models[at].displayName);
  }

  function chooseThinking(level: string): void {
    // Taking the id from the table turns a free string into a valid level; any other string
    // changes nothing.
    const option = THINKING_OPTIONS.find(({ id }) => id === level);
    if (!option) return;
    state.thinkingLevel = option.id;
    store("kelvo-thinking-level", option.id);
    shell.closeComposerPicker();
    shell.renderComposerControls();
  }

  // The listener sits on the popover itself because each drawing replaces its contents, checkbox
  // included. The change event bubbles up to it.
  document.getElementById("composerPicker")?.addEventListener("change", (event) => {
    const box = event.target as HTMLInputElement;
    if (box.id !== "modelDefaultToggle") return;
    // The default belongs to the tab on view, which need not be the active media type. Unticking
    // removes only that tab's entry.
    const tab = currentTab().id;
    if (box.checked) state.defaultModels[tab] = chosen[tab]()?.id;
    else delete state.defaultModels[tab];
    persistDefaultModels(state.defaultModels);
  });

  const typeNames: Record<MediaType, string> = { image: "图片", audio: "音频", video: "视频" };
  // The picker must be installed before this, since its installation assigns a fresh pickerPanels
  // object. Run later, it would drop both panels.
  shell.pickerPanels.thinking = { markup: thinkingPickerMarkup };
  shell.pickerPanels.model = { markup: modelPanelMarkup };
  Object.assign(shell, {
    chooseThinking,
    chooseModel,
    chooseV3Model,
    handleModelAction(action) {
      if (action === "custom") shell.replica.openModelPrefsModal();
      else if (action === "bill") openBillingModal(shell, { shown, prices });
    },
    // The level in the state must be one of the three ids above, as this lookup has no fallback.
    thinkingLabel: () => THINKING_OPTIONS.find(({ id }) => id === state.thinkingLevel)!.label,
    chosenMediaModel: () => ({
      type: typeNames[state.activeModelType],
      name: chosen[state.activeModelType]()?.displayName ?? "",
    }),
  } satisfies Partial<Shell>);
}
