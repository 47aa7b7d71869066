/*
 * Three shots of the parting: the narrator alone at dusk, the remembered boarding, and the door
 * closing on her. Each is worked out from the time alone, so what must carry across a cut is
 * matched by numbers: her clock, the narrator's place and arms, and the two halves of the brush
 * wipe. While boarding she is painted by herBoarding in front of the platform; from then on she is
 * painted by the train's door hook, clipped to the doorway.
 */
import {
  boilSeed,
  brushWipe,
  camBegin,
  camEnd,
  ease,
  easeIn,
  glow,
  iris,
  jump,
  lerp,
  PAL,
  seg,
  stroll,
  toScreen,
} from "../../../../template/src/core";
import { emotions, type PebboOptions, turn } from "../../../../template/src/pebbo";
import {
  bench,
  curtains,
  filmFX,
  her,
  type Look,
  lampPost,
  me,
  platform,
  RAIL,
  spotDark,
  steam,
  suitcase,
  TRAIN,
  type TrainOptions,
  train,
} from "../lw_set";
import { backdrop, carry, chimneyOf, L0, LS, posed, XF_B } from "./common";

const SEPW: [string, string] = ["#9A7250", "#D8BE8E"];
const DOOR_B = XF_B + TRAIN.door;

/** Dusk: the narrator waits alone. */
export function shotA(t: number, lt: number, dur: number) {
  camBegin(1080 + 30 * Math.sin(0.6 * lt), 650 - 10 * lt, 1.3 + 0.07 * lt);
  backdrop(L0, t);
  platform(L0);
  lampPost(640, L0, lerp(0.6, 1, seg(lt, 0.5, 1.1)));
  bench(1160, 930, L0);
  suitcase(1400, 932, 22, L0);
  const mood = emotions(
    lt,
    [
      [0, "bored", { lookX: -0.9, emote: null }],
      [1.56, "sad", { lookX: -1, lookY: 0.2, emote: null }],
    ],
    { take: 0.6 },
  );
  me(1140, 868, 24, { ...mood, view: "q", flip: true }, L0);
  // Taken while the camera is open, since the iris is painted in frame pixels after camEnd. Four
  // units of 24 above the feet is the narrator's middle.
  const middle = toScreen(1140, 868 - 4 * 24);
  camEnd();

  if (lt < 0.6) iris(...middle, 1500 * easeIn(lt / 0.6), PAL.night);
  boilSeed("wipe");
  // Begins 0.3 before the end, so it stands at 0.5 at the cut. shotB goes on from 0.5 with the
  // same seed, colours and speed.
  brushWipe((lt - (dur - 0.3)) / 0.6, SEPW);
}

const herB = (lt: number) =>
  emotions(
    lt,
    [
      [0, "sad", { lookX: 0.6, emote: null }],
      [0.62, "determined", { lookX: -0.5 }],
      [2.4, "sad", { lookX: 0.8, eyes: "teary", emote: null }],
    ],
    { take: 0.7 },
  );

const herDoor = (lt: number, L: Look) => (x: number, y: number) =>
  her(
    x,
    y,
    21,
    { ...herB(lt), ...turn(lt, 2.4, 2.58, -0.25, 0), aL: -0.6, armL: carry(-0.6, L), boilKey: "her" },
    L,
  );

function standingTrain(t: number, o: TrainOptions) {
  backdrop(LS, t);
  train(XF_B, LS, 0, o);
  // The train stands still, so the puff's time of birth does not matter to the chimney's place.
  steam(t, () => chimneyOf(XF_B), LS, { each: 1, grow: 0.6, life: 2.4 });
  platform(LS);
}

function herBoarding(lt: number) {
  const { x, walk, dy } = stroll(lt, 0.92, 1.85, 620, 450, 24);
  let pose: PebboOptions = turn(lt, 0.75, 0.92, 0.125, -0.25);
  if (lt >= 0.92) pose = { view: "side", flip: true, ...(lt < 1.95 ? { walk, dy } : jump(lt, 2, 2.35, 2.2)) };
  const inProfile = pose.view === "side";
  // The same angle goes to the arm and to carry, which needs it, and the side flag, to let the
  // case hang straight.
  const aL = inProfile ? -0.3 : -0.6;
  const k = ease(seg(lt, 2, 2.35));
  const acted = {
    ...posed(herB(lt), pose, lt < 1.95 ? 0.3 : 0),
    aL,
    armL: carry(aL, LS, inProfile),
    boilKey: "her",
  };
  // The leap also shrinks her from 24 to 21 and ends at the doorway's foot, (370, 690). herDoor
  // paints her at that spot and size, so the handover at 2.35 does not show.
  her(lerp(x, DOOR_B, k), lerp(900, RAIL - 100, k), lerp(24, 21, k), acted, LS);
}

/** The memory: she boards, and the narrator steps after her. */
export function shotB(t: number, lt: number) {
  camBegin(880 + 25 * Math.sin(0.5 * lt), 560, 1.02 + 0.03 * lt);
  // The hook starts at the very moment herBoarding stops; if the two overlapped, there would be
  // two of her.
  standingTrain(t, { door: 1, inDoor: lt >= 2.35 ? herDoor(lt, LS) : undefined });
  lampPost(1840, LS, 0);
  if (lt < 2.35) herBoarding(lt);

  const mood = emotions(
    lt,
    [
      [0, "sad", { lookX: -0.7, emote: null }],
      [0.9, "nervous", { lookX: -0.9, emote: null }],
      [2.05, "surprised", { lookX: -1, lookY: -0.4 }],
    ],
    { take: 0.8 },
  );
  const { x, walk, dy } = stroll(lt, 2.1, 2.9, 880, 660, 24);
  const reach = ease(seg(lt, 2.05, 2.35));
  // The reach ends at 1.05 and -0.4, the values from which shotC lets the arms drop.
  const arms = { aL: lerp(mood.aL ?? 0.2, 1.05, reach), aR: lerp(mood.aR ?? 0.2, -0.4, reach) };
  me(x, 900, 24, posed(mood, { view: "q", flip: true, walk, dy, ...arms, boilKey: "me" }), LS);
  camEnd();

  filmFX(t);
  boilSeed("wipe");
  brushWipe(0.5 + lt / 0.6, SEPW);
}

/** The door shuts and the curtains fall. Her clock and the narrator's pose carry on from the shot before. */
export function shotC(t: number, lt: number) {
  const closer = ease(seg(lt, 0.5, 1.6));
  camBegin(lerp(880, 700, closer), lerp(560, 740, closer), lerp(1.08, 1.45, closer));
  // The door is shut at 0.45 and she is painted until 0.6, so she does not vanish from an open
  // doorway. The 3.05 is the length of shotB, which keeps her clock running on.
  standingTrain(t, {
    door: 1 - ease(seg(lt, 0.08, 0.45)),
    inDoor: lt < 0.6 ? herDoor(lt + 3.05, LS) : undefined,
  });
  const mood = emotions(
    lt,
    [
      [0, "surprised", { lookX: -1, lookY: -0.4, emote: null }],
      [0.55, "sad", { lookX: -0.6, lookY: 0.3 }],
      [1.6, "cry"],
    ],
    { take: 0.7 },
  );
  const drop = ease(seg(lt, 0.4, 0.9));
  const arms = { aL: lerp(1.05, mood.aL ?? -0.7, drop), aR: lerp(-0.4, mood.aR ?? -0.7, drop) };
  me(660, 900, 24, { ...mood, view: "q", flip: true, ...arms, boilKey: "me" }, LS);
  glow(660, 820, 260, "#FFF0C8", 0.5 * seg(lt, 0.7, 1.3));
  const [x, y] = toScreen(660, 900 - 4 * 24);
  camEnd();

  // The light closes in from 900 to 360 while the dark rises to 0.82. It comes before the
  // curtains, which therefore stay undimmed.
  spotDark(x, y - 10, lerp(900, 360, ease(seg(lt, 0.6, 1.4))), 0.82 * seg(lt, 0.6, 1.3));
  filmFX(t);
  curtains(seg(lt, 1.95, 2.85), t);
}
