// The list of what can be put on the timeline.
import { previewAddress } from "../../common/previews";
import { normalizeAsset } from "../../common/quickcut/clips";
import type { QuickCutAsset } from "../../common/quickcut/timeline";
import { recordsOf } from "../../common/values";
import { icon } from "../markup";
import { addAsset } from "./commands";
import { enqueueAnalysis, type Meta, metaOf } from "./media";
import { absSrc, allClips, element, KIND_WORDS, make, state } from "./state";

/**
 * The drag data under this type is the asset's id alone, so whoever takes the drop has to look the
 * asset up by that id.
 */
export const ASSET_DRAG = "application/x-quickcut-asset";
/**
 * Rows now on the page, by source, so that late news about a source can be written into its nodes
 * without rebuilding the list.
 */
const rows = new Map<string, { asset: QuickCutAsset; thumb: HTMLElement; about: HTMLElement }>();

/** In place, so that the list stays where it was scrolled to. */
export function updateAssetRow({ src }: Pick<Meta, "src">): void {
  // News also comes for sources that the filter hides or that only a clip uses; these have no row
  // and are passed over.
  const row = rows.get(src);
  if (!row) return;
  const { kind, duration } = row.asset;
  // A length of 0 counts as unknown and is left out of the words; 3.24 is written as "3.2s".
  const length = kind === "image" ? 0 : duration || metaOf(src)?.duration;
  row.about.textContent = KIND_WORDS[kind] + (length ? ` · ${length.toFixed(1)}s` : "");
  // A still shows its small preview, or the picture itself where there is no preview address. The
  // other kinds wait for the thumbnail that the analysis makes, and show an icon until then.
  const small = kind === "image" ? absSrc(previewAddress(src, 128) ?? src) : metaOf(src)?.thumbUrl;
  if (kind === "audio" || !small) {
    row.thumb.innerHTML = icon(kind);
    return;
  }
  const picture = make("img", { className: "thumb", loading: "lazy", src: small, alt: "", draggable: false });
  // There is no preview of some kinds.
  if (kind === "image") picture.addEventListener("error", () => (picture.src = absSrc(src)), { once: true });
  row.thumb.replaceChildren(picture);
}

function assetRow(asset: QuickCutAsset, isUsed: boolean): HTMLElement {
  const [thumb, about] = [make("span", { className: "asset-thumb" }), make("small", {})];
  const row = make(
    "button",
    { className: "asset", draggable: true, title: `${asset.name}\n拖到时间线任意位置，或点一下加到末尾` },
    thumb,
    make(
      "span",
      { className: "asset-words" },
      make("b", {}, asset.name),
      about,
      isUsed ? make("em", {}, "已入轨") : "",
    ),
  );
  row.onclick = () => addAsset(asset);
  row.ondragstart = ({ dataTransfer }) => {
    dataTransfer!.setData(ASSET_DRAG, asset.id);
    dataTransfer!.effectAllowed = "copy";
  };
  // The row has to be in the map before the next call, which finds it by source and fills in the
  // length and thumbnail.
  rows.set(asset.src, { asset, thumb, about });
  updateAssetRow(asset);
  return row;
}

export function renderAssets(): void {
  const kind = element<HTMLSelectElement>("assetKind").value;
  const word = element<HTMLInputElement>("assetSearch").value.trim().toLowerCase();
  // With no kind chosen every kind passes, and an empty search word is contained in every name.
  const shown = state.assets.filter(
    (asset) => (!kind || asset.kind === kind) && asset.name.toLowerCase().includes(word),
  );
  const used = new Set(allClips().map(({ src }) => src));
  const total = state.assets.length;
  const hint =
    total > 0
      ? "当前筛选条件下没有匹配的素材。"
      : "画布上的视频 / 图片 / 音频会自动出现在这里；也可以从本机导入。";
  // Without this, sources that are now filtered out would keep pointing at nodes that have left
  // the page.
  rows.clear();
  element("assetCount").textContent = shown.length < total ? `${shown.length}/${total}` : String(total);
  element("assetList").replaceChildren(
    ...(shown.length > 0
      ? shown.map((asset) => assetRow(asset, used.has(asset.src)))
      : [make("p", { className: "hint" }, hint)]),
  );
}

/** Answers how many were new. */
export function takeAssets(given: unknown): number {
  const before = state.assets.length;
  for (const asset of recordsOf(given).map(normalizeAsset)) {
    // The check runs against the growing list, so a source that occurs twice in what was given is
    // also taken once, and the first entry wins.
    if (!asset.src || state.assets.some(({ src }) => src === asset.src)) continue;
    state.assets.push(asset);
    // A picture is read when it comes onto the timeline: all of a large project would take minutes and gigabytes.
    if (asset.kind !== "image") enqueueAnalysis(asset);
  }
  return state.assets.length - before;
}
