// The two WebGL layers: the LED's glow under the hand, and the LED and the sparks over it.
import { glLayer, settle } from "../../kit/gl";
import { TURN } from "../../kit/turn";
import type { TurnController } from "../../kit/turning/controller";
import { find } from "../shared/dom";
import type { Data } from "./build";
import { glowShader, LAMP_SHADER } from "./shaders";
import { sparksOver } from "./sparks";

/**
 * Contexts that offer fewer fragment uniform vectors than this are turned down.
 */
const LEAST_UNIFORMS = 128;

/** Null where the browser cannot run them; the SVG's LED then stays. */
export function lightsOn(stage: HTMLElement, figure: TurnController, data: Data["gl"]) {
  const { W, H, camera, led, socket } = data;
  // Read once, when the layers are made; a later change of theme does not reach uLight.
  const theme = stage.closest("[data-theme]")?.getAttribute("data-theme") ?? "dark";
  const layer = (name: string, fragment: string, uniforms: string[]) =>
    glLayer({
      canvas: find<HTMLCanvasElement>(`[data-canvas="${name}"]`, stage),
      fragment,
      view: [W, H],
      camera,
      uniforms: ["uOn", ...uniforms],
      fixed: { uLight: theme === "dark" ? 0 : 1 },
    });
  const back = layer("back", glowShader(data), ["uLed", "uLedDir", "uDialX", "uDialY", "uDialZ", "uDialT"]);
  // Tried only once the back layer exists, as one layer without the other is of no use.
  const front =
    back &&
    layer("front", LAMP_SHADER, [
      "uLedVb",
      "uLedR",
      "uLedFace",
      "uSpark",
      "uSparkHeat",
      "uCoverEdge",
      "uCoverCount",
    ]);
  if (!back || !front || front.gl.getParameter(front.gl.MAX_FRAGMENT_UNIFORM_VECTORS) < LEAST_UNIFORMS)
    return null;
  // Set only after both layers have passed, so a failure leaves the stage unmarked.
  stage.setAttribute("data-gl", "");

  const [sinA, cosA, sinE, cosE] = camera.cam;
  const sparks = sparksOver(data.faceZ);
  const level = { x: 0, v: 0 };
  let clock = 0;

  return {
    // Takes the socket's present place and the heading of the dial's y axis, so the sparks leave
    // in a direction that has turned with the dial.
    ignite() {
      const { world, direction = [0, 1, 0] } = figure.anchor("dial", socket, [0, 1, 0]);
      sparks.ignite(world, Math.atan2(direction[1], direction[0]));
    },
    /** Answers whether the picture has changed, which it also has when the last spark goes or the LED arrives. */
    step(dt: number, calm: boolean) {
      // Judged before the steps below. The step that brings the level to 1 or ends the last spark
      // therefore still counts as a change and gets painted.
      const changed = level.x !== 1 || sparks.alive();
      clock += dt;
      settle(level, 1, dt, 0.35, calm);
      sparks.step(calm ? 1 : dt);
      return changed;
    },
    paint() {
      const uOn = level.x;
      // The anchor follows the finger's group, so the glow moves with both the dial and the lift.
      const { world, screen, direction = led.normal } = figure.anchor(led.group, led.at, led.normal);
      const [x, y, z] = direction;
      back.draw(
        { uOn, uLed: world, uLedDir: direction, ...TURN.poseUniforms(figure, "dial", "uDial") },
        clock,
      );
      // The socket counts as a cover only while sparks fly from it; otherwise the LED's own part
      // is enough.
      const { uCoverEdge, uCoverCount } = figure.cover(
        sparks.alive() ? [[led.part], ["hand.pod.socket"]] : led.part,
      );
      // uLedFace is the dot product of the LED's direction with the view axis built from the
      // camera's sines and cosines, so it tells how far the LED faces the viewer.
      front.draw(
        {
          uOn,
          uLedVb: screen,
          uLedR: 0.52 * camera.k,
          uLedFace: (x * cosA + y * sinA) * cosE + z * sinE,
          ...sparks.uniforms((point) => figure.anchor(null, point).screen),
          uCoverEdge,
          uCoverCount,
        },
        clock,
      );
      // Runs from 1 when the glow is off to 0 when it is full, and falls late: at uOn 0.5 it is
      // 0.5 / 0.54, about 0.926. The maximum catches a level that overshoots 1.
      const fallback = Math.max(0, (1 - uOn) / (1 - 0.92 * uOn + 1e-6)).toFixed(3);
      // Written only when the rounded text differs, which spares the page needless style work.
      if (stage.style.getPropertyValue("--td-fallback") !== fallback)
        stage.style.setProperty("--td-fallback", fallback);
    },
  };
}
