import { foldAngle } from "../../../../common/image-tools/angle-prompt";
import { clamp } from "../../../../common/values";
import { arrowOf } from "../../toolbar/panel/arrows";
import type { ToolControl, ToolGesture } from "../../toolbar/tools";
import { type BallState, markerPlace, RADIUS, SIZE } from "./ball";

interface PlacedDraft extends BallState {
  presetId: string;
}

const DEGREES_BY_PIXEL = 180 / (Math.PI * RADIUS);
/** The ball follows a marker only a little, so that it is seen to move. */
const FOLLOW = 0.2;
const MAX_PITCH = (85 * Math.PI) / 180;
const KEY_STEP = 5;

/** Placing by hand: on the ball, with the arrow keys on its marker, or with the sliders. */
export function placing<Draft extends PlacedDraft>(start: Draft, lowest: number, highest: number) {
  function move(draft: Draft, right: number, up: number) {
    draft.h = Math.round(foldAngle(draft.h + right));
    draft.v = Math.round(clamp(draft.v + up, lowest, highest));
    draft.presetId = "";
  }

  const gesture: ToolGesture<Draft> = {
    on: "[data-ball]",
    press({ draft, target, point }) {
      const isMarker = !!target.closest("[data-ball-marker]");
      const share = isMarker ? FOLLOW : 1;
      // On the far side, what moves to the right turns to the left.
      const side = isMarker && markerPlace(draft.h, draft.v).z < 0 ? -1 : 1;
      const from = { ...draft };
      return {
        move({ x, y }) {
          const right = (x - point.x) * SIZE * DEGREES_BY_PIXEL;
          const up = (point.y - y) * SIZE * DEGREES_BY_PIXEL;
          if (Math.abs(right) < 0.5 && Math.abs(up) < 0.5) return;
          Object.assign(draft, { h: from.h, v: from.v });
          move(draft, side * right, up);
          draft.ballYaw = from.ballYaw + (side * right * share * Math.PI) / 180;
          draft.ballPitch = clamp(from.ballPitch + (up * share * Math.PI) / 180, -MAX_PITCH, MAX_PITCH);
        },
      };
    },
  };

  const keys: ToolControl<Draft> = {
    on: "keydown",
    control: "[data-ball-marker]",
    run({ draft, event }) {
      const [right, down] = arrowOf(event);
      if (!right && !down) return;
      event.preventDefault();
      move(draft, right * KEY_STEP, -down * KEY_STEP);
    },
  };
  const sliders: ToolControl<Draft> = {
    on: "input",
    control: "[data-range]",
    run({ draft, element, value }) {
      // A preset would have the last word, not what is seen.
      Object.assign(draft, { [element.dataset.range as string]: Number(value), presetId: "" });
    },
  };
  const reset: ToolControl<Draft> = {
    on: "click",
    control: "[data-placing-reset]",
    run: ({ draft }) => Object.assign(draft, start),
  };
  return { gestures: [gesture], controls: [keys, sliders, reset] };
}
