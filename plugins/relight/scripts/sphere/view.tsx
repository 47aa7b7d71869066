/*
 * Draws the light sphere and turns pointer input into changes of the studio's settings. An effect
 * builds the scene once, and further effects pass it the lights and the picture whenever these
 * change. A press is first tested against the scene: a handle starts a light drag that dispatches
 * angles on each move, while anything else starts a turn that stays inside the scene until release
 * and is then dispatched as one batch. A press on the picture that hardly moves counts as a click
 * and asks for another image.
 */
import { type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { loadPicture } from "../../../sdk/pictures";
import { Button, followDrag } from "../../../sdk/view/controls";
import { Glyph } from "../../../sdk/view/glyph";
import type { Studio, StudioState } from "../studio";
import type { Texts } from "../texts";
import { createLightScene, type LightScene, type Pointer } from "./scene";

const DEAD_ZONE = 3;

/** Dragging a handle moves its light; dragging anywhere else turns all of them around the picture. */
export function SphereView({ studio, state, t }: { studio: Studio; state: StudioState; t: Texts }) {
  const { dispatch, requestImage } = studio;
  const { imageUrl, isBusy, settings } = state;
  const container = useRef<HTMLDivElement>(null);
  // Undefined until the first effect has run, null when the scene could not be built. Only null
  // shows the error text, so it does not flash up on the first render.
  const [scene, setScene] = useState<LightScene | null>();
  const [isOnPhoto, setOnPhoto] = useState(false);
  const [shownUrl, setShownUrl] = useState("");

  useEffect(() => {
    try {
      const made = createLightScene(container.current as HTMLElement);
      setScene(made);
      return made.dispose;
    } catch (error) {
      console.error("[relight] sphere view failed", error);
      setScene(null);
      return undefined;
    }
  }, []);
  // Before the next frame, so that the handles do not jump when a turn ends.
  useLayoutEffect(
    () => scene?.setLights(settings.lights, settings.activeLightId),
    [scene, settings.lights, settings.activeLightId],
  );
  useEffect(() => {
    // Cleared by the cleanup, so a picture that finishes loading after the address has changed is
    // dropped instead of replacing the newer one.
    let isWanted = true;
    const show = (image?: HTMLImageElement) => {
      if (!isWanted) return;
      scene?.setPhoto(image);
      setShownUrl(image ? imageUrl : "");
    };
    // Takes the old picture away at once. If the new one fails to load, the view stays in this
    // empty state, with the upload button visible.
    show();
    if (scene && imageUrl) loadPicture(imageUrl).then(show, () => show());
    return () => void (isWanted = false);
  }, [scene, imageUrl]);

  function dragLight(shown: LightScene, id: string) {
    dispatch({ type: "SET", activeLightId: id });
    // The browser tells of a pointer's moves once a frame.
    followDrag((pointer) => {
      const angles = shown.anglesAt(pointer);
      if (angles) dispatch({ type: "UPDATE_LIGHTS_BATCH", updates: [{ id, ...angles }] });
    });
  }

  function turnRig(shown: LightScene, press: Pointer, clicked?: () => void) {
    let last: Pointer | undefined;
    let hasTurned = false;
    followDrag(
      (move) => {
        // The larger of the two axis distances counts: a move of 2 across and 2 down is still 2,
        // below the dead zone, and remains a click.
        const far = Math.max(Math.abs(move.clientX - press.clientX), Math.abs(move.clientY - press.clientY));
        if (last) shown.turn(move.clientX - last.clientX, move.clientY - last.clientY);
        // Read before `last` is updated, so the move that leaves the dead zone only sets the
        // starting point. With moves at 2, 5 and 9 pixels, the first is ignored, the second starts
        // the turn and the third turns by 4.
        hasTurned = !!last;
        if (last || far >= DEAD_ZONE) last = move;
      },
      () => {
        if (hasTurned) dispatch({ type: "UPDATE_LIGHTS_BATCH", updates: shown.bake() });
        else if (!last) clicked?.();
      },
    );
  }

  function pressed(press: PointerEvent) {
    // Buttons lie inside the container, so their presses bubble up to here. They are left alone to
    // keep their own click.
    if (!scene || press.button !== 0 || (press.target as Element).closest("button")) return;
    // Keeps the moves coming to the container when the pointer leaves it in the middle of a drag.
    press.currentTarget.setPointerCapture(press.pointerId);
    const hit = scene.hit(press);
    if (typeof hit === "object") dragLight(scene, hit.id);
    else turnRig(scene, press, hit === "photo" && !isBusy ? requestImage : undefined);
  }

  return (
    <div
      ref={container}
      className="sphere"
      data-photo={shownUrl}
      style={{ cursor: isOnPhoto ? (isBusy ? "not-allowed" : "pointer") : undefined }}
      onPointerDown={pressed}
      onPointerMove={(move) => setOnPhoto(move.buttons === 0 && scene?.hit(move) === "photo")}
    >
      <div className="over">
        {scene === null && <p className="error">{t.error_no_3d}</p>}
        {!shownUrl && !isBusy && (
          <>
            <Button className="dashed" aria-label={t.upload_image_caption} onClick={requestImage}>
              <Glyph name="upload" />
            </Button>
            <span className="caption">{t.upload_image_caption}</span>
          </>
        )}
        {isOnPhoto && !isBusy && (
          <span className="change-photo">
            <Glyph name="upload" />
          </span>
        )}
      </div>
    </div>
  );
}
