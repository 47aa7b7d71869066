/*
 * Builds the dialog for choosing among the canvas's ready media and hands the chosen nodes to
 * `onConfirm`. The available nodes are gathered once on opening; the tab, the keyword field and
 * the set of picked ids belong to that one dialog. A new tab or keyword redraws the grid, while a
 * pick changes just its own card and the count. After a local upload the picker opens anew,
 * because its list would lack the new nodes, and takes the earlier picks along.
 */
import type { MediaFileKind } from "../../../common/records/media";
import { escapeHtml, type IconName, icon } from "../../markup";
import { thumbMarkup } from "../../previews";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";

export interface AssetPickerOptions {
  title?: string;
  types?: string[];
  max?: number;
  /** Hears the chosen nodes in canvas order, at least one. */
  onConfirm?(items: CanvasNode[]): void;
}

declare module "../core/canvas" {
  interface Canvas {
    /** Lets the user choose among the canvas's finished media; answers whether the dialog is open. */
    openAssetPicker(options?: AssetPickerOptions): true | undefined;
  }
}

const LABELS: Record<string, string> = {
  image: "图片",
  video: "视频",
  audio: "音频",
  text: "文本",
  table: "表格",
};
const TAGS = [
  ["角色", "#1668e3"],
  ["场景", "#f59e0b"],
  ["道具", "#10b981"],
  ["风格", "#ec4899"],
];
/**
 * Both the label of the first tab and the value that switches the type filter off. Tabs are
 * compared by label, so no type may be labelled the same.
 */
const ALL = "全部";
/**
 * `satisfies` holds the entries to real media kinds, while the wider declared type lets `includes`
 * be asked about any string.
 */
const UPLOADABLE: readonly string[] = ["image", "video", "audio"] satisfies MediaFileKind[];

/**
 * A type without an entry goes by its own name.
 */
const labelOf = (type: string) => LABELS[type] ?? type;

export function installAssetPicker(canvas: Canvas) {
  // `chosen` is absent from the canvas interface: it carries the picks across when the picker
  // reopens itself after an upload.
  function openAssetPicker(options: AssetPickerOptions = {}, chosen: string[] = []): true | undefined {
    const { title = "选择资源", types = ["image"], max = 20, onConfirm } = options;
    const { ui } = canvas;
    const available = canvas.state.nodes.filter(
      (node) => types.includes(node.type) && node.src && node.status === "ready",
    );
    // Unavailable ids are dropped before the cut to `max`, so they use up no places: with `max` 2,
    // the ids a, gone, b leave a and b.
    const picked = new Set(chosen.filter((id) => available.some((node) => node.id === id)).slice(0, max));
    let tab = ALL;

    // Tab figures are written once into the dialog and do not follow the keyword.
    const count = (type?: string) => available.filter((node) => !type || node.type === type).length;
    const tabButton = (name: string, number: number) =>
      `<button type="button" class="menu-item" data-asset-tab="${escapeHtml(name)}" aria-pressed="${name === tab}">${escapeHtml(name)}<span class="menu-note">${number}</span></button>`;
    const tag = ([name, colour]: string[]) =>
      `<button type="button" class="menu-item" data-asset-tag aria-pressed="false"><i class="pickable-dot" style="background:${colour}"></i>${name}<span class="menu-note">0</span></button>`;
    const layout = (value: string, name: string, iconName: IconName) =>
      `<button type="button" class="icon-button small" data-asset-layout="${value}" title="${name}" aria-label="${name}" aria-pressed="${value === "grid"}">${icon(iconName)}</button>`;

    // The grid and the count start out empty here; `draw` and `showCount` fill them once the
    // listeners are attached.
    const dialog = canvas.openProjectDialog(
      `${ui.modalTitle(title, "layers")}<div class="pickable-picker"><nav class="pickable-side">` +
        tabButton(ALL, available.length) +
        types.map((type) => tabButton(labelOf(type), count(type))).join("") +
        `<div class="menu-title">标签</div>${TAGS.map(tag).join("")}</nav><div class="pickable-main"><div class="pickable-bar">` +
        `<input class="input" type="search" placeholder="搜索资源…" aria-label="搜索资源" data-autofocus />` +
        layout("grid", "宫格", "layout") +
        layout("list", "列表", "list") +
        `<label class="pickable-usable"><input type="checkbox" />仅显示可用</label></div><div class="pickable-grid"></div></div></div>` +
        `<footer class="pickable-foot"><div><strong data-asset-count></strong><small>可选：${escapeHtml(types.map(labelOf).join(" · "))}</small></div>` +
        `<button type="button" class="button" data-close-modal>取消</button><button type="button" class="button primary" data-asset-confirm>确认</button></footer>`,
      { wide: true },
    );
    if (!dialog) return undefined;
    const grid = dialog.querySelector(".pickable-grid") as HTMLElement;
    const search = dialog.querySelector("input[type='search']") as HTMLInputElement;
    const confirm = dialog.querySelector("[data-asset-confirm]") as HTMLButtonElement;

    // The markup is a plain string, so title, id and type label must be escaped by hand before
    // they go in.
    function card(node: CanvasNode) {
      const name = escapeHtml(node.title || "未命名");
      const media =
        node.type === "audio"
          ? icon("audio")
          : thumbMarkup(node.src ?? "", 200, { isFilm: canvas.isVideoSource(node) });
      // A missing or zero duration shows nothing; 7.6 seconds read as 8s.
      const seconds = node.durationSec ? ` · ${Math.round(node.durationSec)}s` : "";
      return (
        `<button type="button" class="pickable" data-asset-id="${escapeHtml(node.id)}" title="${name}" aria-pressed="${picked.has(node.id)}">` +
        `<span class="pickable-media">${media}</span><i class="pickable-check">✓</i><span class="pickable-words"><strong>${name}</strong><small>${escapeHtml(labelOf(node.type))}${seconds}</small></span></button>`
      );
    }

    // Rebuilds the cards from the present filters and takes their marks from `picked`, so a choice
    // hidden by a tab or keyword is kept and comes back marked.
    function draw() {
      const keyword = search.value.trim().toLowerCase();
      // `tab` holds a label, not a type, hence the comparison through `labelOf`. An empty keyword
      // matches every title.
      const listed = available.filter(
        (node) =>
          (tab === ALL || labelOf(node.type) === tab) && (node.title ?? "").toLowerCase().includes(keyword),
      );
      // The upload tile belongs to the unfiltered view; any keyword or type tab hides it.
      const upload =
        !keyword && tab === ALL
          ? `<button type="button" class="pickable pickable-upload" data-asset-upload>${icon("upload")}<span class="pickable-words"><strong>本地上传</strong><small>从电脑选择文件</small></span></button>`
          : "";
      // Tells filters without a match apart from a canvas that has nothing to offer.
      const nothing = available.length > 0 ? "没有符合条件的资源" : "还没有可用资源，先从本地上传";
      grid.innerHTML = upload + (listed.map(card).join("") || `<p class="pickable-none">${nothing}</p>`);
    }

    function showCount() {
      // TypeScript does not carry the earlier check of `dialog` into a function declaration, hence
      // the `?.`.
      (dialog?.querySelector("[data-asset-count]") as HTMLElement).textContent =
        `已选 ${picked.size} / ${max} 项`;
      confirm.disabled = picked.size === 0;
    }

    /** Marks one of several buttons as the present choice. */
    function choose(attribute: string, chosen: HTMLElement) {
      for (const one of dialog?.querySelectorAll(`[${attribute}]`) ?? []) {
        one.setAttribute("aria-pressed", String(one === chosen));
      }
    }

    function pick(element: HTMLElement) {
      const id = element.dataset.assetId ?? "";
      // `delete` answers whether the id was there, so it tests and deselects in one step. The
      // limit therefore blocks additions and never removals: with `max` 1, the present pick must
      // be taken off before another can go in.
      if (!picked.delete(id)) {
        if (picked.size >= max) {
          canvas.toast(`最多选择 ${max} 项`, "alert");
          return;
        }
        picked.add(id);
      }
      element.setAttribute("aria-pressed", String(picked.has(id)));
      showCount();
    }

    async function upload() {
      const kinds = types.filter((type): type is MediaFileKind => UPLOADABLE.includes(type));
      // Noted before the upload starts; afterwards an imported node whose id is not in this set
      // counts as new.
      const known = new Set(canvas.state.nodes.map(({ id }) => id));
      const added = await canvas.pickLocalMedia({ title: "选择要上传的素材", kinds });
      // The new nodes stand in a new list; whoever has gone on to another dialog keeps it.
      if (added === 0 || !dialog?.isConnected) return;
      const uploads = canvas.state.nodes.filter(({ id, imported }) => imported && !known.has(id));
      // Uploads go first so that the cut to `max` drops earlier picks before them: with `max` 3,
      // two ready uploads and the picks a and b, the uploads and a remain.
      openAssetPicker(options, [...uploads.map(({ id }) => id), ...picked]);
    }

    // One listener on the dialog serves all buttons, because those in the grid are replaced with
    // each `draw`.
    dialog.addEventListener("click", (event) => {
      const target = (event.target as Element).closest<HTMLElement>("button");
      if (!target) return;
      const { assetTab, assetLayout, assetId } = target.dataset;
      if (assetTab !== undefined) {
        tab = assetTab;
        choose("data-asset-tab", target);
        draw();
      } else if (assetLayout) {
        // The list look is a class on the grid itself, so it survives the replacement of its
        // contents.
        grid.classList.toggle("is-list", assetLayout === "list");
        choose("data-asset-layout", target);
      } else if (assetId) pick(target);
      else if (target.matches("[data-asset-upload]")) void upload();
      else if (target.matches("[data-asset-tag]")) {
        target.setAttribute("aria-pressed", String(target.getAttribute("aria-pressed") !== "true"));
      } else if (target === confirm) {
        // Filtering `available` gives the canvas order that `onConfirm` promises; `picked` is in
        // the order of the clicks. The dialog closes before the callback runs, so the callback
        // does not start underneath it.
        const items = available.filter((node) => picked.has(node.id));
        ui.closeModal();
        if (items.length > 0) onConfirm?.(items);
      }
    });
    search.addEventListener("input", draw);
    // The cards must exist before the marked ones can be looked up and scrolled to.
    draw();
    // An upload stands last.
    [...grid.querySelectorAll("[aria-pressed='true']")].at(-1)?.scrollIntoView?.({ block: "nearest" });
    showCount();
    return true;
  }

  extend(canvas, { openAssetPicker });
}
