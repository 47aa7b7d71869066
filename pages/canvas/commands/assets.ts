/*
 * Fills a searchable side list with the project's media, and gives other code a condensed list of
 * the nodes that a message can refer to. The side list is built from canvas.projectAssets() when
 * the panel opens, the search changes or the canvas is drawn, and the last markup is kept so that
 * an equal one leaves the DOM alone. A click on an entry adds its medium as a new node and closes
 * the panel. The citation list reads state.nodes directly, so it works whether the panel is open
 * or not.
 */
import { escapeHtml, icon } from "../../markup";
import { thumbMarkup } from "../../previews";
import { type Canvas, extend } from "../core/canvas";

export interface CitationAsset {
  id: string;
  title: string;
  src: string;
  url: string;
  text: string;
  /**
   * The node's type, except that a node which canvas.isVideoSource accepts is "video", even if it
   * is a link.
   */
  kind: string;
}

declare module "../core/canvas" {
  interface Canvas {
    /** What of the shown canvas a message can refer to. */
    projectCitationAssets(): CitationAsset[];
  }
}

const TEXT_LIMIT = 12_000;
const NEED_MEDIA = new Set(["image", "video", "audio", "panorama"]);
const CITED = new Set([...NEED_MEDIA, "link", "text", "table", "subject"]);

/** The project's media as a list beside the canvas, drawn while it is open. */
export function installAssets(canvas: Canvas) {
  const { state } = canvas;
  const panel = canvas.element("canvasAssets");
  const list = canvas.element("canvasAssetList");
  const search = canvas.element<HTMLInputElement>("canvasAssetSearch");
  const toggle = canvas.element("canvasAssetsToggle");
  let painted = "";

  function projectCitationAssets() {
    const seen = new Set<string>();
    return state.nodes
      .filter((node) => {
        if (!CITED.has(node.type) || seen.has(node.id)) return false;
        // A medium counts once it has a src and its status is unset or "ready". A picture being
        // redrawn, with an old src and the status "generating", is left out.
        if (NEED_MEDIA.has(node.type) && !(node.src && (!node.status || node.status === "ready")))
          return false;
        // Either address is enough for a link; it is dropped when both together are blank.
        if (node.type === "link" && !`${node.url ?? ""}${node.resolvedMediaUrl ?? ""}`.trim()) return false;
        seen.add(node.id);
        return true;
      })
      .map((node) => ({
        id: node.id,
        title: node.title || (node.type === "link" ? node.url || "视频链接" : "未命名节点"),
        src: node.resolvedMediaUrl || node.src || "",
        url: node.url ?? "",
        // Old documents hold texts without one.
        text: (node.type === "text" ? (node.text ?? "") : canvas.nodeTextPayload(node)).slice(0, TEXT_LIMIT),
        kind: canvas.isVideoSource(node) ? "video" : node.type,
      }));
  }

  function preview({ kind, src, title }: ReturnType<Canvas["projectAssets"]>[number]) {
    if (kind === "audio") return `<i class="asset-icon">${icon("audio")}</i>`;
    return thumbMarkup(src, 200, { isFilm: kind === "video", alt: title });
  }

  function renderAssets() {
    if (panel.hidden) return;
    const assets = canvas.projectAssets();
    const keyword = search.value.trim().toLowerCase();
    const shown = assets.filter((asset) => asset.title.toLowerCase().includes(keyword));
    canvas.element("canvasAssetCaption").textContent =
      assets.length > 0 ? `当前项目素材 · ${assets.length}` : "当前项目素材";
    const empty =
      assets.length > 0 ? "没有匹配的素材" : "当前项目还没有素材。生成或上传的图片、视频会自动出现在这里。";
    const markup =
      shown
        .map(
          (asset) =>
            `<button type="button" class="asset" data-asset-src="${escapeHtml(asset.src)}" data-asset-kind="${asset.kind}" data-asset-title="${escapeHtml(asset.title)}">${preview(asset)}<span>${escapeHtml(asset.title)}</span></button>`,
        )
        .join("") || `<p class="empty">${empty}</p>`;
    // Setting innerHTML replaces the buttons, and a focused one would lose the keyboard at a
    // redraw that changed nothing.
    if (markup !== painted) list.innerHTML = markup;
    painted = markup;
  }

  function show(open: boolean) {
    if (open) canvas.closeZoomMenu();
    // Has to come before renderAssets, which returns at once while the panel is hidden.
    panel.hidden = !open;
    toggle.setAttribute("aria-pressed", String(open));
    renderAssets();
    if (open) search.focus({ preventScroll: true });
  }

  toggle.addEventListener("click", () => show(panel.hidden === true));
  search.addEventListener("input", renderAssets);
  list.addEventListener("click", (event) => {
    const asset = (event.target as Element).closest<HTMLElement>("[data-asset-src]")?.dataset;
    if (!asset) return;
    // The dataset holds plain strings; whatever is neither video nor audio is added as an image.
    const kind = asset.assetKind === "video" || asset.assetKind === "audio" ? asset.assetKind : "image";
    // Drops a place still pending from another addition before addNode runs.
    canvas.page.pendingPosition = null;
    canvas.revealNode(
      canvas.addNode(kind, { title: asset.assetTitle, src: asset.assetSrc, mediaKind: kind, clear: true }),
    );
    show(false);
  });
  panel.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.isComposing) return;
    event.preventDefault();
    show(false);
    canvas.element("canvasViewport").focus({ preventScroll: true });
  });
  canvas.hooks.drawn.add(renderAssets);
  canvas.hooks.closePanels.add(() => {
    // While the focus is inside, as during a search, the panel stays open.
    if (!panel.hidden && !panel.contains(document.activeElement)) show(false);
  });

  extend(canvas, { projectCitationAssets });
}
