import { onPlan, type Recognition } from "../../../../common/planning/replicate/recognition";
import { plevikSlotPlan, portraitAround, type SlotEntry } from "../../../../common/planning/replicate/slots";
import type { Box } from "../../../../common/records/shots";
import type { Canvas } from "../../core/canvas";
import { drawingSurface, loadNativeImage } from "../../core/pixels";
import type { PlevikSlot } from "../fields";
import { layNode } from "../laying";
import { plevikSlots, type Slot, type Workbench } from "./records";

const SUBJECT_ROLES = { role: "角色", product: "道具", scene: "场景" };

/** Pictures and boxes are those of the recognised frames; the numbers are those of the plan's segments. */
export function slotsFor(recognition: Recognition, planned: { start: number; end: number }[]): SlotEntry[] {
  const { shotsOf, shotOf } = onPlan(recognition, planned);
  const frames = recognition.shots.map(({ frameSrc }) => frameSrc);
  return plevikSlotPlan(recognition.cast, frames).map((slot) => ({
    ...slot,
    frames: shotsOf(slot.frames),
    bestFrame: shotOf(slot.bestFrame),
  }));
}

export const laySlot = (canvas: Canvas, group: Workbench, title: string, slot: PlevikSlot) =>
  layNode(canvas, "subject", {
    title,
    parentId: group.id,
    subjectRole: SUBJECT_ROLES[slot.kind ?? "role"],
    plevikSlot: { ...slot, groupId: group.id },
  }) as Slot;

async function cropImageByBbox(canvas: Canvas, src: string, box: Box): Promise<string | undefined> {
  const image = await loadNativeImage(canvas, src);
  const region = portraitAround(box, image.naturalWidth, image.naturalHeight);
  if (!region) return undefined;
  const { surface, context } = drawingSurface(240, 320);
  context.drawImage(image, region.x, region.y, region.width, region.height, 0, 0, 240, 320);
  return surface.toDataURL("image/jpeg", 0.9);
}

/** A card shows its person or thing, not the whole frame. One that cannot be cropped keeps the frame. */
export async function cropPlevikSlotPreviews(canvas: Canvas, group: Workbench) {
  const project = canvas.projectMark();
  const slots = plevikSlots(canvas, group).map(({ id, plevikSlot: { bbox, rawPreview } }) => ({
    id,
    bbox,
    rawPreview,
  }));
  const crops = await Promise.all(
    slots.map(
      ({ bbox, rawPreview }) =>
        bbox && rawPreview && cropImageByBbox(canvas, rawPreview, bbox).catch(() => undefined),
    ),
  );
  if (!crops.some(Boolean)) return;
  await canvas.landIn(project, "planner", () => {
    for (const [at, { id, rawPreview }] of slots.entries()) {
      const slot = canvas.nodeById(id)?.plevikSlot;
      if (slot && slot.rawPreview === rawPreview) slot.preview = crops[at] || slot.preview;
    }
  });
}
