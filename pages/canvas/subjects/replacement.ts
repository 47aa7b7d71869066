/*
 * Fills and empties replacement slots, which hold one picture at most. A link drawn from an image
 * node, the clear button and the choice from the character gallery all end in setPlevikSlotImage,
 * and each pushes history before it, so that one undo brings the former picture back. The shaping
 * of the record itself is left to addSubjectMembers and ensureSubjectNode.
 */
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { addSubjectMembers, ensureSubjectNode } from "./members";

declare module "../core/canvas" {
  interface Canvas {
    /** Makes a replacement slot's picture its only one; without an address the slot is empty again. */
    setPlevikSlotImage(
      node: CanvasNode,
      src: string,
      name?: string,
      options?: { skipRender?: boolean },
    ): void;
  }
}

const NAMELESS = "替换图";

/** Slots of a re-creation and of a film taken apart hold one picture: what takes the place of something in the film. */
export function installReplacementSlots(canvas: Canvas) {
  const { state, hooks } = canvas;

  function setPlevikSlotImage(
    node: CanvasNode,
    src: string,
    name = "",
    { skipRender = false }: { skipRender?: boolean } = {},
  ) {
    // Emptied before the new picture goes in, since addSubjectMembers keeps what is there: a
    // second picture would stand behind the first, and the slot goes by its first member.
    node.members = [];
    if (src) addSubjectMembers(node, [{ src, name, nameless: NAMELESS }]);
    else ensureSubjectNode(node);
    // With skipRender the changed hook is left out as well as the redraw.
    if (skipRender) return;
    canvas.renderAll();
    hooks.changed.run(state);
  }

  hooks.connect.add((source, target) => {
    const isSlot = target.plevikSlot || target.splitSlot?.kind === "role";
    if (source.type !== "image" || !source.src || target.type !== "subject" || !isSlot) return undefined;
    canvas.pushHistory();
    state.connection = null;
    setPlevikSlotImage(target, source.src, source.title || "画布图片");
    canvas.toast(`已将「${source.title || "图片"}」填入「${target.title}」替换槽`);
    return true;
  });
  canvas.controls.add({
    on: "click",
    attribute: "data-plevik-clear-slot",
    stop: true,
    run({ node }) {
      if (!node) return;
      canvas.pushHistory();
      setPlevikSlotImage(node, "");
      canvas.toast(`已清空「${node.title}」，该项将保持原片原样`);
    },
  });
  canvas.controls.add({
    on: "click",
    attribute: "data-plevik-pick-gallery",
    stop: true,
    run({ node }) {
      if (!node) return;
      const owner = canvas.projectMark();
      window.kelvoCharactersPage?.choosePerson({
        title: `为「${node.title}」选择人物库角色`,
        use({ name, src }) {
          void canvas.landIn(owner, "gallery-person", () => {
            // The choice comes later than the click, so the node is looked up again by its id; if
            // it is gone by then, nothing is changed and no history entry is made.
            const slot = canvas.nodeById(node.id);
            if (!slot) return;
            canvas.pushHistory();
            setPlevikSlotImage(slot, src, name);
            canvas.toast(`已将「${name}」填入「${slot.title}」`);
          });
        },
      });
    },
  });
  extend(canvas, { setPlevikSlotImage });
}
