/*
 * Adds the tool that splits a picture into layers, in two separately started steps. A scan asks a
 * looking model for the parts that could stand alone and puts them into the node's draft, where
 * the user ticks them in a list or on frames over the picture. Sending then turns the ticked parts
 * and the user's own words into one order. The draft ties these together: scan, controls, price
 * and prompt all read or write it, and it is emptied of findings when the node's medium leaves.
 */
import type { LayerCandidate, LayerScanResult } from "../../../../common/chat";
import { layersOrder } from "../../../../common/image-tools/cutting-orders";
import { LAYER_DECOMPOSE_MODEL_IDS } from "../../../../common/models/catalogue";
import type { CatalogEntry } from "../../../../common/models/types";
import { at, listOf } from "../../../../common/values";
import { html, icon, type Markup } from "../../../html";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { stageMarkup } from "../draw/stage";
import { chosenLookingModel } from "../looks/models";
import { createPaidLook } from "../looks/paid-look";

interface LayerDraft {
  prompt: string;
  candidates: LayerCandidate[];
  /**
   * Keyed by candidate id. An id that is not picked has no entry, so there is no `false` in here.
   */
  picked: Record<string, true>;
  /** It was looked at, and nothing was found. */
  isPlain: boolean;
}

const KINDS = { subject: "主体", text: "文字", decoration: "装饰", background: "背景" };
const LEAD = "先识别可拆元素并勾选，再按坐标拆 —— 比让模型自己猜准得多";
const EDGE = 9.99;

/**
 * `isPlain` is false as well: this is the state before any look, not that of a look without
 * result. The user's words are left out and so survive the reset.
 */
const nothingFound = (): Partial<LayerDraft> => ({ candidates: [], picked: {}, isPlain: false });

/**
 * Checks just what the frames cannot do without, an id and four sides. A kind that is not known
 * passes and is labelled as a subject in the rows.
 */
const isCandidate = (value: unknown): value is LayerCandidate =>
  typeof at(value, "id") === "string" && listOf(at(value, "box")).length === 4;

const layeringModels = (all: CatalogEntry[]) =>
  all.filter(({ id, gatewayPending }) => LAYER_DECOMPOSE_MODEL_IDS.includes(id) && !gatewayPending);

/**
 * Goes through the candidates and not the picks, so the order of the scan is kept and a pick
 * without a candidate counts for nothing.
 */
const chosen = ({ candidates, picked }: LayerDraft) => candidates.filter(({ id }) => picked[id]);

function hintOf(draft: LayerDraft): string {
  const count = chosen(draft).length;
  if (count > 0) return `将按勾选的 ${count} 项拆；层数由模型判断，按实际出的张数计费。`;
  if (draft.candidates.length > 0) return "还没勾选任何元素：留空会按画面内容自动分层。";
  return "层数由模型判断，不固定；按实际出的张数计费。留空则按画面内容自动分层。";
}

/** Takes a picture apart into layers: first the user sees what could be one, then the model is told where each lies. */
export function installLayerTool(canvas: Canvas) {
  // Returns the reason for refusing, or undefined when a model is there. The catalogue is loaded
  // without waiting, so the present press is still refused.
  function missingModel() {
    if (layeringModels(canvas.modelListFor("image")).length > 0) return;
    // The list may only not have come yet; the next press finds it then.
    void canvas.loadCatalog();
    return "当前没有能拆分图层的模型，稍后再试";
  }
  const scan = createPaidLook<LayerScanResult>(canvas, "layer-scan", {
    ask({ src = "" }) {
      // Nobody is to pay for finding what cannot be taken apart.
      const missing = missingModel();
      if (missing) throw new Error(missing);
      const { id: model } = chosenLookingModel("kelvo:layer-scan-model");
      return canvas.bridge!.mirabo.scanLayers({ image: src, model });
    },
    land(node, { layers }) {
      const isUsual = ({ kind }: LayerCandidate) => kind === "subject" || kind === "text";
      // A new scan replaces the earlier findings and picks together; old picks could otherwise
      // point to parts that are gone.
      Object.assign(canvas.toolDraft(node, "layer-decompose"), {
        candidates: layers,
        picked: Object.fromEntries(layers.filter(isUsual).map(({ id }) => [id, true])),
        isPlain: layers.length === 0,
      });
      return layers.length > 0
        ? `识别到 ${layers.length} 个可拆元素`
        : "没找到可拆的独立元素，可以自己写一句要拆什么";
    },
  });

  function candidatesMarkup(node: CanvasNode, draft: LayerDraft): Markup {
    const { candidates, picked } = draft;
    const count = chosen(draft).length;
    // Frame and row of a part use the same place and so the same hue. Steps of 47 keep neighbours
    // apart and wrap round: place 8 gives 376, which becomes 16.
    const hue = (place: number) => `--hue:${(place * 47) % 360}`;
    const areaOf = ({ box: [left, top, right, bottom] }: LayerCandidate) => (right - left) * (bottom - top);
    // `place` is the position before the sorting by area, so the number on a frame matches that of
    // its row.
    const frameOf = (one: LayerCandidate, place: number) => {
      const [left, top, right, bottom] = one.box;
      // Turns the sides of the box into percent of the stage: left 333 and right 666 give 33.33%
      // for both `x` and `w`.
      const [x, y, w, h] = [left, top, right - left, bottom - top].map(
        (side) => `${(side / EDGE).toFixed(2)}%`,
      );
      return html`<button type="button" tabindex="-1" data-layer-frame="${one.id}" data-key="${one.id}" aria-pressed="${!!picked[one.id]}" title="${one.name}" style="${hue(place)};left:${x};top:${y};width:${w};height:${h}"><b>${place + 1}</b></button>`;
    };
    // The smallest on top, or nobody could press what lies before the background.
    const frames = candidates
      .map((one, place) => ({ area: areaOf(one), markup: frameOf(one, place) }))
      .sort((a, b) => b.area - a.area)
      .map(({ markup }) => markup);
    const rows = candidates.map(
      ({ id, name, kind, note }, place) =>
        html`<label class="layer-row" style="${hue(place)}" title="${note}"><input type="checkbox" data-layer-pick="${id}" ${picked[id] ? "checked" : ""} /><b>${place + 1}</b><span>${name}<small>${note}</small></span><em>${KINDS[kind] ?? KINDS.subject}</em></label>`,
    );
    // The button carries the state it will bring about: `false` when everything is ticked, else
    // `true`.
    const isAll = count === candidates.length;
    return html`<div class="layer-choice">${stageMarkup(canvas, node, "源图", frames)}<div><header><span>可拆元素 · 已选 ${count}/${candidates.length}</span><button type="button" class="button quiet small" data-layer-all="${!isAll}">${isAll ? "全不选" : "全选"}</button></header><div class="layer-rows">${rows}</div></div></div>`;
  }

  function scanMarkup(node: CanvasNode, { candidates, isPlain }: LayerDraft): Markup {
    // While a scan runs, its progress text takes precedence over an error left from before.
    const { isBusy, error } = scan.of(node);
    const isKnown = candidates.length > 0 || isPlain;
    const label = isBusy ? "正在看这张图…" : isKnown ? "重新识别可拆元素" : "智能识别可拆元素";
    const note = isBusy
      ? "看图模型正在判断哪些部分能独立成层"
      : error || (isPlain ? "这张图没找到能独立成层的元素" : "使用文本额度 · 先看再拆，避免拆错");
    return html`<div class="tool-line"><button type="button" class="button small" data-layer-scan ${isBusy ? "disabled" : ""}>${icon(isBusy ? "loader" : "eye", isBusy ? "spinner" : "")}${label}</button><span${error && !isBusy ? html` class="field-error" role="alert"` : ""}>${note}</span></div>`;
  }

  // The boxes describe the picture that is leaving and would lie wrongly on the next one.
  canvas.hooks.mediumLeaves.add(({ toolDraft }) => {
    const draft = toolDraft?.["layer-decompose"];
    if (draft) Object.assign(draft, nothingFound());
  });
  canvas.toolbarTools.add({
    id: "layer-decompose",
    label: "图层拆分",
    desc: "把画面拆成可以单独移动的透明图层",
    icon: "layers",
    place: "more",
    order: 70,
    isNew: true,
    // Candidates that were stored in a damaged form are dropped one by one, and the rest stay
    // usable.
    draft: ({ prompt, candidates, picked, isPlain }: Partial<LayerDraft>) => ({
      prompt: prompt ?? "",
      candidates: Array.isArray(candidates) ? candidates.filter(isCandidate) : [],
      picked: picked && typeof picked === "object" ? picked : {},
      isPlain: isPlain === true,
    }),
    panel: {
      modal: true,
      body(node, draft: LayerDraft) {
        const picture =
          draft.candidates.length > 0 ? candidatesMarkup(node, draft) : stageMarkup(canvas, node, "源图");
        const wish = html`<textarea class="input" data-layer-wish rows="2" aria-label="补充说明" placeholder="可选：说明要拆哪些部分，比如「人物、背景、文字分开」">${draft.prompt}</textarea>`;
        return html`<p class="tool-hint">${LEAD}</p>${scanMarkup(node, draft)}${picture}${wish}<p class="tool-hint">${hintOf(draft)}</p>`;
      },
      note: () => "Seedream · 语义分层",
      send: { label: "开始拆分" },
      controls: [
        { on: "click", control: "[data-layer-scan]", run: ({ node }) => void scan.run(node) },
        {
          on: "input",
          control: "[data-layer-wish]",
          run: ({ draft, value }) => void (draft.prompt = value),
        },
        {
          on: "change",
          control: "[data-layer-pick]",
          // The id is read from the element, because the value of a checkbox is its state.
          run: ({ draft, element }) => toggle(draft, element.dataset.layerPick!),
        },
        {
          on: "click",
          control: "[data-layer-frame]",
          run: ({ draft, value }) => toggle(draft, value),
        },
        {
          on: "click",
          control: "[data-layer-all]",
          run({ draft, value }) {
            const all = draft.candidates.map(({ id }: LayerCandidate) => [id, true]);
            draft.picked = value === "true" ? Object.fromEntries(all) : {};
          },
        },
      ],
    },
    // With parts ticked the label is for that many layers; with none the number is open, so it is
    // marked as a price per layer.
    price(_, draft: LayerDraft) {
      const { id: modelId } = canvas.toolModel(canvas.toolbarTools.get("layer-decompose")!, {});
      const count = chosen(draft).length;
      const label = canvas.quotaLabelForNode({ id: "", type: "image", modelId, count, references: [] });
      return count > 0 ? label : `每层 ${label}`;
    },
    generation: {
      // Any other model would draw one more picture, and charge for it.
      missing: missingModel,
      // With nothing ticked the list is empty and the order rests on the user's words, which may
      // be empty too.
      prompt: (_, draft: LayerDraft) => layersOrder(chosen(draft), draft.prompt.trim()),
      fields: () => ({ layerDecomposition: true }),
      models: layeringModels,
      model: () => LAYER_DECOMPOSE_MODEL_IDS[0],
      fixedModel: true,
    },
  });

  // Builds a new `picked` instead of changing the old one, and removes the key when a pick is
  // taken back.
  function toggle(draft: LayerDraft, id: string) {
    const { [id]: isPicked, ...others } = draft.picked;
    draft.picked = isPicked ? others : { ...others, [id]: true };
  }
}
