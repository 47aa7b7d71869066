/*
 * Two stored JSON values are reduced to one profile, which can be shown as a single summary line
 * or written into a workbench group. Reading filters the pictures and checks the language, so
 * applying can use the profile as it stands. Applying works inside editWorkbench: it fills the
 * slots kind by kind, then sets the group's options, then lays the group out.
 */
import { plevikSlotKindLabel, SLOT_KINDS, type SlotKind } from "../../../../common/planning/replicate/slots";
import { SPOKEN_LANGUAGE_LABELS } from "../../../../common/planning/spoken-language";
import { asText, fieldsOf, listOf, trimmedText } from "../../../../common/values";
import { readStoredJson } from "../../../shell/storage";
import type { Canvas } from "../../core/canvas";
import { editWorkbench } from "./compile";
import { relayoutPlevikGroup } from "./layout";
import { kindOf, languageOf, plevikSlots, type Workbench } from "./records";
import { laySlot } from "./slot-nodes";

/* What the user has prepared in the product workshop, poured into a workbench. */

export interface WorkshopProfile extends Record<SlotKind, { src: string; name: string }[]> {
  language: string;
  productName: string;
  voice: string;
}

/**
 * The filter runs before the caller's slice, so the product limit of four counts accepted
 * pictures: a bad second entry lets the fifth one in.
 */
const picturesOf = (items: unknown[]) =>
  items
    .map(fieldsOf)
    .map(({ src, title, name }) => ({ src: asText(src), name: asText(title || name) }))
    .filter(({ src }) => /^(?:kelvo-media:|kelvo-gallery:|https?:|data:image\/)/i.test(src));

/** Nothing when there is nothing to take over. */
export function readPlevikWorkshopMaterials(): WorkshopProfile | undefined {
  const materials = fieldsOf(readStoredJson("kelvo_viral_workshop_materials_v1"));
  const language = asText(readStoredJson("kelvo_viral_spoken_language_v1"));
  const profile = {
    product: picturesOf(listOf(materials.productImages)).slice(0, 4),
    role: picturesOf(materials.presenterMode === "character" ? [materials.presenter] : []),
    scene: picturesOf([materials.sceneImage]),
    language: Object.hasOwn(SPOKEN_LANGUAGE_LABELS, language) ? language : "",
    productName: trimmedText(materials.productName),
    voice: trimmedText(materials.audioVoiceDesc),
  };
  // A language or product name alone does not count as material; it takes a voice description or
  // at least one picture.
  return profile.voice || SLOT_KINDS.some((kind) => profile[kind].length > 0) ? profile : undefined;
}

export const workshopSummary = ({ productName, product, role, scene, language, voice }: WorkshopProfile) =>
  [
    productName,
    product.length > 0 && `${product.length} 张商品图`,
    role.length > 0 && "固定主播",
    scene.length > 0 && "固定背景",
    SPOKEN_LANGUAGE_LABELS[language],
    voice && "音色描述",
  ]
    .filter(Boolean)
    .join(" · ");

/** A kind of which the workshop has no picture keeps its slots as they are. */
export const applyPlevikWorkshopMaterials = (
  canvas: Canvas,
  workbench: Workbench,
  profile: WorkshopProfile,
) =>
  editWorkbench(canvas, workbench, (group) => {
    for (const kind of SLOT_KINDS.filter((one) => profile[one].length > 0)) {
      const pictures = profile[kind];
      const slots = plevikSlots(canvas, group).filter((slot) => kindOf(slot) === kind);
      for (const [at, picture] of pictures.entries()) {
        // Three pictures of "Mug" become "Mug · 参考图 1" to "Mug · 参考图 3"; a single one is plain
        // "Mug".
        const numbered =
          pictures.length > 1 ? `${profile.productName} · 参考图 ${at + 1}` : profile.productName;
        const name =
          kind === "product" && profile.productName ? numbered : picture.name || plevikSlotKindLabel(kind);
        // Pictures and slots pair by position: with two slots and three pictures, the third finds
        // none and is laid under the key workshop-2.
        const slot =
          slots[at] ??
          laySlot(canvas, group, name, { kind, key: `workshop-${at}`, name, frames: [], optional: true });
        slot.plevikSlot.framesExplicit = false;
        canvas.setPlevikSlotImage(slot, picture.src, name, { skipRender: true });
      }
      // With one picture and three slots, the last two are emptied but stay in the group.
      for (const slot of slots.slice(pictures.length))
        canvas.setPlevikSlotImage(slot, "", "", { skipRender: true });
    }
    const language = profile.language || languageOf(group);
    // The voice description is replaced even when the profile's is empty, whereas an empty
    // language keeps the group's own.
    group.plevik = {
      ...group.plevik,
      shareMaterials: true,
      audioStrategy: "text-voice",
      voiceDescription: profile.voice,
      language,
    };
    relayoutPlevikGroup(canvas, group, true);
  });
