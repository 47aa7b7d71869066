/*
 * Eases the joystick and the fire button towards what the input asks for and redraws them. Input
 * code sets controls.target and controls.fireHeld; stickStep and fireStep then move stick and
 * fire, which the game reads. Both take the seconds since the last tick and answer whether motion
 * remains, which helps to decide if the loop goes on.
 */
import { translateAlong } from "../../../kit/iso-kit";
import { mul3 } from "../../../kit/lathe";
import { find, partOf, setAttribute } from "../../shared/dom";
import { isCalm } from "../../shared/loop";
import { approach } from "../../shared/numbers";
import { D, parts } from "./figure";

/**
 * Radians at full lean. A switch closes above 0.12, which is reached at about 0.57 of the stick's
 * way.
 */
const TILT = 0.21;
const TRAVEL = 1.1;

const [upper, lower] = ["stick-upper", "stick-lower"].map((name) => partOf(name));
const button = find('[data-button="fire"]');

export const controls = {
  /** −1 left to 1 right, and where it is pushed to. */
  stick: 0,
  target: 0,
  /** 0 up to 1 down, and the seconds that it stays held. */
  fire: 0,
  fireHeld: 0,
};

/** Each step answers whether its control still moves. */
export function stickStep(dt: number) {
  const before = controls.stick;
  controls.stick = isCalm() ? controls.target : approach(before, controls.target, dt, 0.05, 0.001);
  if (controls.stick.toFixed(3) !== before.toFixed(3)) {
    upper.innerHTML = parts.stickUpper(TILT * controls.stick, 0);
    lower.innerHTML = parts.stickLower(TILT * controls.stick, 0);
  }
  return controls.stick !== before;
}

export function fireStep(dt: number) {
  controls.fireHeld = Math.max(0, controls.fireHeld - dt);
  controls.fire = approach(controls.fire, controls.fireHeld > 0 ? 1 : 0, dt, 0.03, 0.01);
  setAttribute(
    button,
    "transform",
    controls.fire ? translateAlong(D.P, mul3(D.stick.nc, -TRAVEL * controls.fire)) : "",
  );
  button.toggleAttribute("data-down", controls.fire > 0.5);
  return controls.fire > 0 || controls.fireHeld > 0;
}
