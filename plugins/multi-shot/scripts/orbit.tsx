/*
 * Shows the cameras as markers on a wire sphere around the source picture and lets them be
 * dragged. Camera angles live in the studio's setup and are changed through edit, while the turn
 * of the wires is local to this component. On each render the wires and cameras are projected to
 * flat points with a depth, which decides what is drawn faintly and what lies on top.
 */
import { type PointerEvent, useState } from "react";
import { clamp } from "../../../common/values";
import { Button, followDrag } from "../../sdk/view/controls";
import { Glyph } from "../../sdk/view/glyph";
import { Picture } from "../../sdk/view/pictures";
import { type Setup, turnCameras } from "./cameras";
import { CENTRE, EQUATOR, placeOf, RADIUS, SIDE, splitByDepth, WIRES } from "./sphere";
import type { Studio } from "./studio";
import type { Texts } from "./texts";

/**
 * An arc of one pixel on the sphere's surface, about 0.65 degrees at radius 88. The middle of the
 * ball thus keeps pace with the pointer: 88 pixels turn it by about 57 degrees.
 */
const DEGREES_PER_PIXEL = 180 / (Math.PI * RADIUS);
/**
 * Measured in degrees. A whole pixel already exceeds it, so it holds back just fractions of a
 * pixel.
 */
const DEAD_ZONE = 0.5;
/** A marker this near to the centre would hide what stands there. */
const KEEP_OUT = 36;

/** The cameras around the picture. Dragging the ball turns them all, dragging a marker one. */
export function OrbitView(props: { studio: Studio; setup: Setup; imageUrl?: string; t: Texts }) {
  const { studio, setup, imageUrl, t } = props;
  const [view, setView] = useState({ yaw: 0, pitch: 0 });

  // As the ball's own handler this receives the event alone, so cameraId is undefined and all
  // cameras turn. A marker passes its id, which makes that camera active and turns it by itself.
  function drag(press: PointerEvent, cameraId?: string) {
    // Markers sit inside the ball. Without this, a press on one would bubble up and start a second
    // drag that turns all the cameras.
    press.stopPropagation();
    if (cameraId) studio.edit((now) => ({ ...now, activeCameraId: cameraId }));
    let last: { clientX: number; clientY: number } = press;
    followDrag((move) => {
      const right = (move.clientX - last.clientX) * DEGREES_PER_PIXEL;
      const up = (last.clientY - move.clientY) * DEGREES_PER_PIXEL;
      // Returning before last is updated lets tiny moves add up until they count, instead of being
      // lost.
      if (Math.abs(right) < DEAD_ZONE && Math.abs(up) < DEAD_ZONE) return;
      last = move;
      // The wires turn along with the whole ball, but stay put when a single marker is dragged.
      // Pitch stops at 85 degrees either way: from 80, a pull of 30 pixels upwards would give
      // about 99.5 and is held at 85. Yaw may grow without limit, since it is used just in sines
      // and cosines.
      if (!cameraId) setView(({ yaw, pitch }) => ({ yaw: yaw + right, pitch: clamp(pitch + up, -85, 85) }));
      studio.edit((now) => turnCameras(now, cameraId, right, up));
    });
  }

  const [wires, equator] = [WIRES, EQUATOR].map((rings) => splitByDepth(rings, view));
  // Sorted from far to near, so that nearer lines and markers are drawn later and cover the
  // farther ones. The sort works on the array made by map and leaves the setup's order alone.
  const places = setup.cameras
    .map((camera) => ({ id: camera.id, isActive: camera.id === setup.activeCameraId, ...placeOf(camera) }))
    .sort((a, b) => a.depth - b.depth);
  // Leaves out markers in a square around the centre, unless they are in front and a picture is
  // there. At level height, a camera at 20 degrees stands about 30 pixels off and is hidden while
  // the upload button shows; at 25 degrees it is about 37 off and appears.
  const markers = places.filter(
    ({ x, y, depth }) =>
      Math.max(Math.abs(x - CENTRE), Math.abs(y - CENTRE)) >= KEEP_OUT || (depth >= 0 && imageUrl),
  );
  const upload = {
    onClick: studio.requestImage,
    // Keeps a press on the upload buttons from also starting a drag of the ball.
    onPointerDown: (press: PointerEvent) => press.stopPropagation(),
  };

  return (
    <div className="ball" data-camera-ball="" onPointerDown={drag}>
      <svg width={SIDE} height={SIDE} fill="none" aria-hidden="true">
        <path d={wires.back} stroke="var(--wire)" opacity={0.25} />
        <path d={wires.front} stroke="var(--wire)" opacity={0.9} />
        <path d={equator.back} stroke="var(--equator)" opacity={0.3} />
        <path d={equator.front} stroke="var(--equator)" />
        {places.map(({ id, x, y, depth, isActive }) => (
          <path
            key={id}
            d={`M${CENTRE} ${CENTRE}L${x} ${y}`}
            stroke="var(--muted-foreground)"
            strokeWidth={isActive ? 1.5 : 1}
            opacity={depth < 0 ? 0.2 : isActive ? 0.9 : 0.5}
          />
        ))}
      </svg>
      <div className="ball-centre">
        {imageUrl ? (
          <Picture url={imageUrl} />
        ) : (
          <>
            <Button className="dashed" aria-label={t.upload} {...upload}>
              <Glyph name="upload" />
            </Button>
            <span className="caption">
              {t.upload_prefix}
              <Button {...upload}>{t.upload_action}</Button>
              {t.upload_suffix}
            </span>
          </>
        )}
      </div>
      {markers.map(({ id, x, y, depth, isActive }) => (
        <Button
          key={id}
          className={depth < 0 ? "marker is-behind" : "marker"}
          style={{ left: x, top: y }}
          aria-label={id}
          aria-pressed={isActive}
          onPointerDown={(press) => drag(press, id)}
        >
          <Glyph name="camera" size={12} />
        </Button>
      ))}
    </div>
  );
}
