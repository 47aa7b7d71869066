/*
 * Keeps the replacement slots of a workbench in step with its segments. A rescan sends the
 * segments' frames and lines to be recognised again, then writes new slots, analysis and roles
 * onto the group as it is when the answer arrives. The dialog lets the user choose the segments in
 * which a slot takes part; that choice is flagged as explicit, and a later rescan keeps it.
 * Changes to the group go through `editWorkbench` in both cases.
 */
import { onPlan } from "../../../../common/planning/replicate/recognition";
import { plevikSlotTitle, type SlotEntry } from "../../../../common/planning/replicate/slots";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import { CANCEL, openDialog, paragraph } from "../dialog";
import { holdGroup } from "../group-work";
import { removeNodes } from "../laying";
import { editWorkbench } from "./compile";
import { relayoutPlevikGroup } from "./layout";
import { recogniseCast } from "./recognise";
import {
  kindOf,
  numberOf,
  plevikShots,
  plevikSlotSrc,
  plevikSlots,
  type Slot,
  setBeat,
  stretchOf,
  type Workbench,
  workbenchOf,
} from "./records";
import { cropPlevikSlotPreviews, laySlot, slotsFor } from "./slot-nodes";

/* Upkeep of what a workbench replaces. */

/** A photo stays with the person for whom it was put in: found by name, else by letter. One that is not found keeps its slot. */
function renewSlots(canvas: Canvas, group: Workbench, entries: SlotEntry[]) {
  const left = new Set(plevikSlots(canvas, group));
  const heirs = new Map<SlotEntry, Slot>();
  // All entries are tried by name before any is tried by letter, so a letter cannot take a slot
  // that belongs to somebody else by name. If A 甲 and B 乙 come back as A 乙 and B 甲, both photos
  // follow the names.
  for (const field of ["name", "key"] as const) {
    for (const entry of entries.filter((one) => !heirs.has(one))) {
      const slot = [...left].find(
        (one) => kindOf(one) === entry.kind && one.plevikSlot[field] === entry[field],
      );
      // Taking the slot out of `left` makes sure that it has one heir at most.
      if (slot && left.delete(slot)) heirs.set(entry, slot);
    }
  }
  // Only empty slots are removed. One with a photo stays as it is even when nobody was found for
  // it.
  removeNodes(
    canvas,
    [...left].filter((slot) => !plevikSlotSrc(slot)),
  );
  for (const entry of entries) {
    const title = plevikSlotTitle(entry);
    const slot = heirs.get(entry) ?? laySlot(canvas, group, title, entry);
    const { frames, framesExplicit } = slot.plevikSlot;
    // The record is replaced by the new entry and not merged with it; of the old one, only
    // segments chosen by hand are carried over.
    setFields(slot, {
      title,
      plevikSlot: { ...entry, groupId: group.id, ...(framesExplicit && { frames, framesExplicit }) },
    });
  }
}

export async function rescanPlevikAssets(canvas: Canvas, group: Workbench) {
  const shots = plevikShots(canvas, group).map((segment) => ({
    ...stretchOf(segment),
    frameSrc: segment.plevikShot.frameSrc ?? "",
    text: canvas.plevikDialogueOf(segment),
  }));
  if (shots.length === 0) return;
  // One missing frame stops the rescan before anything is sent.
  if (shots.some(({ frameSrc }) => !frameSrc)) return canvas.toast("缺少原片参考帧，无法重新识别", "alert");

  const holding = { kind: "rescanning", label: "重新识别主角与商品…", sourceId: group.plevik.sourceId };
  await holdGroup(canvas, group, holding, async (work) => {
    const recognised = await recogniseCast(canvas, shots, shots.flatMap(({ text }) => text || []).join(" "));
    void canvas.ui.refreshAccountSession();
    // Leaves the slots and the analysis untouched when the recognition gave no real result.
    if (!recognised.isReal) return canvas.toast(recognised.note || "重新识别失败", "alert");
    await work.land((now) => {
      // Read again from the group as it is now, since segments may have been deleted during the
      // recognition.
      const segments = plevikShots(canvas, now);
      const planned = segments.map(stretchOf);
      const { analysis } = onPlan(recognised, planned);
      // A deleted segment leaves a gap in the numbers.
      const numbered = (place: number) => (segments[place - 1] ? numberOf(segments[place - 1]) : 1);
      // The recognition counts places, the slots need segment numbers. With segments 1, 3 and 4
      // left, place 2 becomes 3; a place without a segment becomes 1.
      const entries = slotsFor(recognised, planned).map((slot) => ({
        ...slot,
        frames: slot.frames.map(numbered),
        bestFrame: numbered(slot.bestFrame),
      }));
      editWorkbench(canvas, now, ({ plevik }) => {
        renewSlots(canvas, now, entries);
        // Merged, so that fields the new analysis does not mention keep their values.
        if (analysis) plevik.analysis = { ...plevik.analysis, ...analysis };
        for (const [at, segment] of segments.entries()) {
          setBeat(canvas, segment, analysis?.shotRoles[at]);
          // An empty description does not wipe out the one that the segment already has.
          segment.plevikShot.visual = analysis?.shotVisuals?.[at] || segment.plevikShot.visual;
        }
        relayoutPlevikGroup(canvas, now, true);
      });
      // Not waited for: the new slots are shown at once and their previews follow.
      void cropPlevikSlotPreviews(canvas, now);
      canvas.toast(recognised.note || "已按当前分镜重新识别主角、配角与主推商品");
    });
  });
}

export function openPlevikSlotFramesModal(canvas: Canvas, slot: Slot) {
  const group = workbenchOf(canvas, slot);
  const segments = group ? plevikShots(canvas, group) : [];
  if (!group || segments.length === 0) return;
  const { frames = [], framesExplicit } = slot.plevikSlot;
  // A slot without a choice by hand counts for all segments if materials are shared or if it lists
  // none. After a choice by hand, an empty list means none at all.
  const isEverywhere = !framesExplicit && (group.plevik.shareMaterials || frames.length === 0);
  const boxes = segments.map((segment) => {
    // The label shows the length to one decimal: 3.24 gives 32.4, is rounded to 32 and shown as
    // 3.2.
    const [shot, span] = [numberOf(segment), segment.plevikShot.span || segment.videoSeconds || 0];
    const checked = isEverywhere || frames.includes(shot) ? " checked" : "";
    return `<label class="check"><input type="checkbox" value="${shot}"${checked} />段 ${shot} (${Math.round(span * 10) / 10}s)</label>`;
  });
  const boxesIn = (dialog: HTMLElement) => [...dialog.querySelectorAll("input")];

  const save = (dialog: HTMLElement) => {
    const chosen = boxesIn(dialog).flatMap(({ checked, value }) => (checked ? [Number(value)] : []));
    // Looked up when saving, because the slot may have been deleted or renewed while the dialog
    // was open.
    const record = canvas.nodeById(slot.id)?.plevikSlot;
    if (!record) return;
    // The flag is set even for an empty choice, which is what sets "nowhere" apart from a slot
    // that was never limited.
    editWorkbench(canvas, group, () => Object.assign(record, { frames: chosen, framesExplicit: true }));
    canvas.toast(
      chosen.length > 0
        ? `已设置「${slot.title}」仅在段 ${chosen.join(",")} 生效`
        : `已清空「${slot.title}」的生效分段`,
    );
  };
  function tickAll(dialog: HTMLElement) {
    for (const box of boxesIn(dialog)) box.checked = true;
  }
  // Ticking all boxes changes the dialog alone and leaves it open; the choice reaches the slot
  // only through the save button.
  openDialog(canvas, {
    title: `设置「${slot.title}」生效分段`,
    icon: "layers",
    body: `${paragraph("勾选该替换资产需要出镜生效的分段（未勾选的分段不会传入该图，避免无关素材串镜干扰）。")}<div class="plevik-segments">${boxes.join("")}</div>`,
    actions: [{ label: "全选", staysOpen: true, run: tickAll }, CANCEL, { label: "保存生效分段", run: save }],
  });
}
