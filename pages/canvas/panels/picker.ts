/*
 * Shows the canvas's media in a dialog and hands the user's choice back through a promise. The
 * factory keeps one preview element, one hover timer and one pending answer function, so a new
 * request ends the one before it. A pick, the close button, Escape, a press outside, focus lost to
 * a frame and the canvas hooks all end in that answer function, which cleans up and then resolves.
 * Leaving without a pick resolves to an empty list.
 */
import type { HubResource } from "../../../common/plugins/records";
import { asText, clamp, type Fields, listOf } from "../../../common/values";
import { escapeHtml, icon, knownIcon } from "../../markup";
import type { Canvas } from "../core/canvas";
import { hubMediaResource } from "./resources";

const PREVIEW_MS = 1000;

/**
 * Empty when either side is null or zero, so the caption then shows the name alone.
 */
const sizeOf = ({ width, height }: HubResource) =>
  width && height ? `${Math.round(width)}×${Math.round(height)}` : "";

/** Lets the user choose media of the canvas for a panel. However the picker goes away, the panel gets an answer. */
export function createAssetPicker(canvas: Canvas) {
  const address = ({ url }: HubResource) => escapeHtml(canvas.mediaAddress(url));
  const caption = (one: HubResource) => `<span>${escapeHtml(one.name)}<small>${sizeOf(one)}</small></span>`;
  const preview = Object.assign(document.createElement("div"), { className: "card hub-pick-preview" });
  // Set only while a picker is open; that makes `dismiss` harmless at other times.
  let hubPickPending: ((picked: HubResource[]) => void) | undefined;
  let hubPickPreviewTimer: ReturnType<typeof setTimeout> | undefined;

  // The timer goes too, or a preview still waiting would appear after the pointer has left or the
  // picker has closed.
  function hidePreview() {
    clearTimeout(hubPickPreviewTimer);
    preview.remove();
  }

  function hubShowPickPreview(one: HubResource, row: Element, picker: Element) {
    const tag = one.kind === "image" ? "img" : one.kind === "video" ? "video" : "";
    preview.innerHTML = `${tag && `<${tag} src="${address(one)}"></${tag}>`}${caption(one)}`;
    // Prefers the picker's left side. With the picker at 300 and a preview 200 wide, x is 300 -
    // 200 - 12 = 88; with the picker at 150 it would be -62, so the preview goes to the right,
    // held 8 pixels inside the window.
    const place = () => {
      const { offsetWidth: width, offsetHeight: height } = preview;
      const { left, right } = picker.getBoundingClientRect();
      const x = left - width - 12 >= 8 ? left - width - 12 : Math.min(innerWidth - width - 8, right + 12);
      preview.style.left = `${Math.max(8, x)}px`;
      preview.style.top = `${clamp(row.getBoundingClientRect().top - 36, 8, innerHeight - height - 8)}px`;
    };
    // The preview has its full size only once the medium has loaded, so it is placed again then.
    for (const type of ["load", "loadedmetadata"]) preview.firstElementChild?.addEventListener(type, place);
    document.body.append(preview);
    place();
  }

  function markup(candidates: HubResource[], multiple: boolean) {
    const rows = candidates.map((one) => {
      const picture = `<img src="${address(one)}" alt="" loading="lazy" decoding="async" />`;
      return `<button type="button" class="menu-item" data-pick="${escapeHtml(one.id)}" aria-pressed="false">${one.kind === "image" ? picture : icon(knownIcon(one.kind, "image"))}${caption(one)}${icon("check", "hub-pick-check")}</button>`;
    });
    const hint = multiple ? "可以多选，选完点「完成」。" : "从画布上挑一个，选中后直接使用。";
    const footer =
      '<footer><span>已选 0 张</span><button type="button" class="button primary small" data-pick-done disabled>完成</button></footer>';
    return `<header class="popover-heading"><h3>选择素材</h3><button type="button" class="icon-button small" data-pick-close aria-label="关闭" title="关闭">${icon("x")}</button></header><p>${hint}</p><div class="hub-pick-rows">${rows.join("")}</div>${multiple ? footer : ""}`;
  }

  const dismiss = () => hubPickPending?.([]);

  async function hubPickAsset(
    { types, multiple, maxCount }: Fields,
    over: HTMLElement,
  ): Promise<HubResource[]> {
    const wanted = listOf(types).length > 0 ? listOf(types).map(asText) : ["image"];
    // A missing, zero or non-numeric `maxCount` means no limit.
    const limit = Number(maxCount) > 0 ? Number(maxCount) : Number.POSITIVE_INFINITY;
    // Nodes without a usable medium drop out here. Rows are later matched to this list by index,
    // so its order must not change.
    const candidates = canvas.state.nodes
      .filter(({ type }) => wanted.includes(type))
      .flatMap((node) => hubMediaResource(node) ?? []);
    if (candidates.length === 0) {
      canvas.toast(
        `画布上还没有可选的${wanted.includes("video") ? "素材" : "图片"}，先生成或拖入一张`,
        "alert",
      );
      return [];
    }
    // Answers an earlier picker before its function is overwritten below; its promise would
    // otherwise never settle.
    dismiss();
    const picker = Object.assign(document.createElement("div"), {
      className: "card is-hub-picker",
      role: "dialog",
      ariaLabel: "选择素材",
      innerHTML: markup(candidates, !!multiple),
    });
    const rows = [...picker.querySelectorAll<HTMLElement>("[data-pick]")];
    const done = picker.querySelector<HTMLButtonElement>("[data-pick-done]");
    const chosen = new Set<HubResource>();
    const closing = new AbortController();
    const answer = new Promise<HubResource[]>((resolve) => {
      // The pending function is cleared first, so a later dismissal finds nothing to answer. The
      // abort removes the listeners on document and window, which would outlive the picker.
      hubPickPending = (picked) => {
        hubPickPending = undefined;
        hidePreview();
        closing.abort();
        picker.remove();
        resolve(picked);
      };
    });

    function toggle(one: HubResource) {
      // With a limit of 3 and three chosen, a fourth press only gets the toast, while pressing a
      // chosen row still releases it.
      if (!chosen.has(one) && chosen.size >= limit) return canvas.toast(`最多选 ${limit} 张`, "alert");
      if (!chosen.delete(one)) chosen.add(one);
      hidePreview();
      for (const [index, row] of rows.entries()) {
        row.ariaPressed = String(chosen.has(candidates[index]));
        // Only the ARIA state changes: the row stays clickable, so a press beyond the limit can
        // still be explained.
        row.ariaDisabled = String(chosen.size >= limit && !chosen.has(candidates[index]));
      }
      // The footer exists only with `multiple`, and only then do rows call `toggle`, so the
      // assertions hold.
      picker.querySelector("footer span")!.textContent = `已选 ${chosen.size} 张`;
      done!.disabled = chosen.size === 0;
    }

    for (const [index, row] of rows.entries()) {
      const one = candidates[index];
      row.onclick = () => (multiple ? toggle(one) : hubPickPending?.([one]));
      row.onpointerleave = hidePreview;
      row.onpointerenter = () => {
        hubPickPreviewTimer = setTimeout(() => hubShowPickPreview(one, row, picker), PREVIEW_MS);
      };
    }
    // Filtering the candidates answers in canvas order, not in the order of the clicks.
    done?.addEventListener("click", () => hubPickPending?.(candidates.filter((one) => chosen.has(one))));
    picker.querySelector("[data-pick-close]")?.addEventListener("click", dismiss);
    picker.onkeydown = (event) => {
      event.stopPropagation();
      if (event.key === "Escape") dismiss();
    };
    const { signal } = closing;
    // Capturing hears the press even if an element below stops it from bubbling.
    document.addEventListener("pointerdown", ({ target }) => picker.contains(target as Node) || dismiss(), {
      signal,
      capture: true,
    });
    // A press in a frame is only heard as the loss of the focus to it.
    const left = () => document.activeElement?.tagName === "IFRAME" && dismiss();
    window.addEventListener("blur", left, { signal });
    over.append(picker);
    // There is a first row, because an empty list has returned above.
    rows[0].focus({ preventScroll: true });
    return answer;
  }

  canvas.hooks.closePanels.add(dismiss);
  canvas.hooks.projectShown.add(dismiss);
  return { hubPickAsset, dismiss };
}
