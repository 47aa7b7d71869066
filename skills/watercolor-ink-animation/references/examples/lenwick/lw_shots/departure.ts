/*
 * Shot E: the train pulls out with her crying at the rearmost window, while the narrator runs
 * after it, stumbles and weeps. One function of the film's time, xfE, places the train, turns its
 * wheels and tells the steam where each puff was born, whereas the acting runs on the shot's own
 * time. T_E has to equal this shot's start in the timeline.
 */
import { camBegin, camEnd, ease, jump, lerp, seg } from "../../../../template/src/core";
import { emotions, feel } from "../../../../template/src/pebbo";
import { filmFX, her, me, platform, smokeWipe, steam, train } from "../lw_set";
import { backdrop, chimneyOf, LS, posed, XF_B } from "./common";

const T_E = 12.38;
/** By the film's time, not the shot's: the train is already moving at the cut. */
const xfE = (tt: number) => XF_B + 80 + 200 * Math.max(0, tt - T_E + 0.6) ** 2;

function runningAfter(lt: number) {
  const mood = emotions(
    lt,
    [
      [0, "determined"],
      [1.45, "sad", { emote: null, lookX: 1, lookY: -0.3 }],
      [2.2, "cry"],
    ],
    { take: 0.6 },
  );
  const x = lerp(640, 1220, ease(seg(lt, 0.15, 1.4)));
  // One step for each 96 pixels, with one hop per step.
  const walk = (x - 640) / 96;
  const running = {
    view: "side",
    walk,
    dy: -0.7 * Math.abs(Math.sin(Math.PI * walk)),
    rot: -0.08,
    aL: 0.6 * Math.sin(16 * lt),
  };
  // While running, the mood's own bounce is dropped, so the hops alone set the height.
  const acted =
    lt > 0.15 && lt < 1.45
      ? posed(mood, running, 0)
      : posed(mood, { view: "q", ...jump(lt, 1.38, 1.5, 0.4) });
  if (lt >= 1.6) acted.aR = 1.25 + 0.45 * Math.sin(12 * (lt - 1.6));
  me(x, 900, 24, { ...acted, boilKey: "me" }, LS);
}

/** The train leaves, and its smoke swallows the frame. */
export function shotE(t: number, lt: number, dur: number) {
  camBegin(960 + 120 * ease(seg(lt, 0, 2.4)), 520, 0.92);
  backdrop(LS, t);
  train(xfE(t), LS, xfE(t) - XF_B, {
    window(x, y, w, h, i) {
      if (i === 0 && lt < 1.5) her(x + w / 2, y + h + 70, 13, feel("cry", t, { noShadow: true }), LS);
    },
  });
  steam(t, (emitted) => chimneyOf(xfE(emitted)), LS, { each: 0.5, grow: 1.35, life: 3, wind: 110 });
  platform(LS);
  runningAfter(lt);
  camEnd();

  filmFX(t);
  // Reaches 0.5, full cover, exactly when the shot ends.
  smokeWipe((lt - (dur - 1)) / 2);
}
