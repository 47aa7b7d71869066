/*
 * Paints a crying figure behind a train window, seen from outside, until the train carries her off
 * to the right. shotD puts the origin at the window's corner and slides it; the cabin is painted
 * first, and the carriage wall then covers what sticks out around the pane. Film effects and
 * curtains come after the camera has ended, so they neither shake nor slide.
 */
import {
  boilSeed,
  camBegin,
  camEnd,
  clipTo,
  drawAt,
  ease,
  easeIn,
  fillOnly,
  H,
  lerp,
  mixCol,
  PAL,
  PEN,
  paint,
  rrPts,
  seg,
  shakeXY,
  W,
  washOnly,
  washOver,
} from "../../../../template/src/core";
import { emotions } from "../../../../template/src/pebbo";
import { curtains, filmFX, her } from "../lw_set";
import { LS } from "./common";

// These two paint from the window's top left corner; it is 800 wide and 660 high.
function behindTheGlass(lt: number) {
  boilSeed("cabin");
  PEN.box(-40, -40, 880, 740, washOver("#8A6A50", "#5E4430", 90, { ink: null }));
  for (const x of [60, 470]) PEN.rounded(x, 330, 280, 360, 30, { wash: "#7A4E3A" }, 2);

  const mood = emotions(
    lt,
    [
      [0, "sad", { lookX: -0.2, eyes: "teary", emote: null }],
      [0.85, "cry"],
    ],
    { take: 0.6 },
  );
  const press = ease(seg(lt, 1.6, 1.95));
  // The arms start from the mood's own angles, or 0.2 where it sets none, so pressing them to the
  // glass begins without a jump.
  her(
    400,
    740,
    62,
    { ...mood, aL: lerp(mood.aL ?? 0.2, -0.5, press), aR: lerp(mood.aR ?? 0.2, 1.35, press) },
    LS,
  );
  if (press > 0.5) PEN.oval(730, 250, 46, 40, fillOnly(PAL.cream, 70));

  // The reflections come after her because they lie on the glass in front.
  boilSeed("refl");
  PEN.box(570, 470, 190, 120, washOnly(PAL.clay, 45), 2);
  for (const x of [612, 702]) PEN.box(x, 498, 16, 34, washOnly(PAL.ink, 60));
  PEN.shape([150, 0, 270, 0, 40, 660, -80, 660], fillOnly(PAL.cream, 70, { bleed: 0.03 }));
  PEN.shape([310, 0, 350, 0, 120, 660, 80, 660], fillOnly(PAL.cream, 50, { bleed: 0.03 }));
}

function carriageWall() {
  boilSeed("wall");
  const pane = rrPts(0, 0, 800, 660, 40, 1);
  const wall = washOver(LS.train, LS.trainDk, 60, { tex: 0.6, bleed: 0.03, ink: null });
  // Far wider than the frame: when the window has slid to x = 2060, the wall still has to fill
  // everything to its left.
  clipTo(pane, () => PEN.box(-3600, -3200, W + 6000, H + 6000, wall), "outside");
  // A second window, out of sight at x = -1480 at first; the slide of 1500 brings it to 20.
  PEN.rounded(
    -2040,
    60,
    680,
    540,
    40,
    washOver("#8A6A50", mixCol(LS.sky2, "#5E4430", 0.5), 80, { bleed: 0.03, sw: 2 }),
    1,
  );
  paint(pane, { sw: 2.4 });
  PEN.box(-3600, 720, W + 6000, 34, { wash: LS.trim, sw: 0.8 });
  for (let x = -2250; x < W; x += 150) PEN.oval(x, -60, 7, 7, { wash: LS.trainDk, sw: 0.5 }, 10);
}

/** Through the carriage window, until the train takes it away. */
export function shotD(t: number, lt: number) {
  // The shaking starts 0.2 s before the train moves.
  const [shakeX, shakeY] = shakeXY(t, lt >= 2.1 ? 3 : 0);
  camBegin(960 + shakeX, 540 + shakeY, 1 + 0.03 * seg(lt, 0, 2.3));
  drawAt(560 + 1500 * easeIn(seg(lt, 2.3, 3.3)), 170, 0, () => {
    behindTheGlass(lt);
    carriageWall();
  });
  camEnd();

  filmFX(t);
  curtains(1 - seg(lt, 0, 0.6), t);
}
