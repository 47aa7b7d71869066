/*
 * Builds the body of a subject node that serves as a slot, with the source film's picture on the
 * left and its replacement, or a button to add one, on the right. The kind of slot on the node
 * decides which of two layouts is drawn. Both read the members through ensureSubjectNode, so
 * drawing also brings the record into shape in place. The buttons carry data attributes only;
 * their clicks are handled elsewhere.
 */
import { plevikSlotKindLabel } from "../../../common/planning/replicate/slots";
import { escapedByHand, html, icon, type Markup } from "../../html";
import { thumbMarkup } from "../../previews";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import type { PlevikSlot, SplitSlot } from "../planners/fields";
import { ensureSubjectNode } from "./members";

/** A workbench's slot: what the source film shows, and what the user puts in its place. */
export function slotMarkup(canvas: Canvas, node: CanvasNode): Markup {
  const picture = (src: string | undefined, label: string) => {
    const media = src ? escapedByHand(thumbMarkup(src, 400)) : icon("image");
    return html`<figure class="slot-picture">${media}<figcaption>${label}</figcaption></figure>`;
  };
  const drop = (first: string) =>
    html`<button type="button" class="slot-drop" data-subject-action="add-file">${icon("plus")}<strong>${first}</strong><small>或点击上传</small></button>`;
  const pair = (source: Markup, target: Markup) =>
    html`<div class="slot-pair">${source}${icon("arrow-right")}${target}</div>`;
  const card = (filled: boolean, parts: Markup[]) =>
    html`<div class="node-body node-slot${filled ? " is-filled" : ""}">${parts}</div>`;

  // A slot that is no role offers no replacement: it shows its first three members at most, or an
  // icon, and never counts as filled.
  function splitSlotMarkup({ kind, preview }: SplitSlot): Markup {
    const { members } = ensureSubjectNode(node);
    const source = picture(preview, "原片");
    if (kind !== "role") {
      const pictures = members.slice(0, 3).map(({ src }) => escapedByHand(thumbMarkup(src, 400)));
      const strip = html`<div class="slot-strip">${pictures.length > 0 ? pictures : icon("image")}</div>`;
      return card(false, [html`<div class="slot-head"><span class="badge">保持原样</span></div>`, strip]);
    }
    // Only the first member counts. addSubjectMembers puts the latest choice of a role slot first,
    // so this is the current picture, and older ones stay behind it unseen.
    const [member] = members;
    const status = html`<div class="slot-head"><span class="badge${member ? " accent" : ""}">${member ? "已换" : "待替换"}</span></div>`;
    if (!member)
      return card(false, [status, pair(source, drop("拖入照片")), html`<p>换成谁，这个人就演谁</p>`]);
    const again = html`<p>换成谁就演谁 · <button type="button" class="slot-link" data-subject-action="add-file">换一张</button></p>`;
    return card(true, [status, pair(source, picture(member.src, "你的图")), again]);
  }

  /** The segments of the source film in which the asset is seen. */
  function segmentLabel({ frames, framesExplicit, bestFrame }: PlevikSlot): string {
    // Materials shared by the parent node hold for all segments, unless the slot's own frames were
    // set explicitly.
    const shared = canvas.nodeById(node.parentId)?.plevik?.shareMaterials;
    if (shared && !framesExplicit) return "全部分段";
    // Segments count from 1, so 0 and what is not a number fall out: ["0", "2", 3] reads "段 2,3".
    // Of eight segments the first six are listed, with "…" behind them.
    const segments = (Array.isArray(frames) ? frames : []).map(Number).filter((frame) => frame >= 1);
    if (segments.length > 0) return `段 ${segments.slice(0, 6).join(",")}${segments.length > 6 ? "…" : ""}`;
    // Without a usable list the best frame stands in; if that is missing or 0, the label names all
    // segments.
    return bestFrame ? `段 ${bestFrame}` : "全部分段";
  }

  function plevikSlotMarkup(slot: PlevikSlot): Markup {
    const { members } = ensureSubjectNode(node);
    const id = node.id;
    const kind = slot.kind || "role";
    // A tier given on the slot wins. Otherwise it follows from the kind: "product" gives "hero",
    // "scene" gives "scene", and anything else, a missing kind included, gives "lead".
    const tier = slot.tier || (kind === "product" ? "hero" : kind === "scene" ? "scene" : "lead");
    const tag = slot.roleTag || plevikSlotKindLabel(kind);
    const replacement = members[0]?.src;
    // A duty of nothing but spaces counts as missing, so the default text takes its place.
    const duty =
      String(slot.duty ?? "").trim() ||
      (slot.optional ? "选填 · 不放图保持原样" : "关键资产 · 不放图保持原样");
    const head = html`<div class="slot-head"><span class="badge accent" data-tier="${tier}">${tag}</span><button type="button" class="slot-link" data-plevik-edit-frames="${id}" title="点击修改该资产在哪些分段生效">${segmentLabel(slot)}</button><span class="badge">${replacement ? "已替换" : "保持原样"}</span></div>`;
    const source = picture(slot.preview, slot.bestFrame ? `原片·段${slot.bestFrame}` : "原片");
    // Kinds that are not in this small table, "role" among them, fall back to asking for a photo.
    const wanted = { product: "拖入商品图", scene: "拖入新场景" }[kind as string] ?? "拖入照片";
    const target = replacement ? picture(replacement, "替换图") : drop(wanted);
    const note = slot.optional ? "选填 · 不传即不变" : "不放图 = 保持原样";
    const add = (label: string) =>
      html`<button type="button" class="button small" data-subject-action="add-file">${label}</button>`;
    // One place, three cases: a filled slot can be cleared, an empty role can be filled from the
    // gallery if that page is present, and otherwise a note says what leaving it empty means.
    const other = replacement
      ? html`<button type="button" class="button small quiet" data-plevik-clear-slot="${id}">还原原样</button>`
      : kind === "role" && window.kelvoCharactersPage
        ? html`<button type="button" class="button small quiet" data-plevik-pick-gallery="${id}">选人物库</button>`
        : html`<small>${note}</small>`;
    return card(!!replacement, [
      head,
      pair(source, target),
      html`<p title="${duty}">${duty}</p>`,
      html`<div class="slot-actions">${add(replacement ? "换一张" : "上传/选图")}${other}</div>`,
    ]);
  }

  // A node with both kinds of slot is drawn as a plevikSlot. One with neither is drawn the same
  // way from an empty record, which makes it a required role without a source picture.
  return node.splitSlot && !node.plevikSlot
    ? splitSlotMarkup(node.splitSlot)
    : plevikSlotMarkup(node.plevikSlot ?? {});
}
