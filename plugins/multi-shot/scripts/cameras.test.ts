/*
 * Checks the rules of the camera setup and how a task of several cameras ends. Setups are built by
 * toggling presets and then written out as one short line, so a case shows cameras, active one and
 * selection at once.
 */
import { expect, test } from "vitest";
import {
  addCamera,
  checkedSetup,
  defaultSetup,
  deleteCamera,
  type Setup,
  togglePreset,
  turnCameras,
} from "./cameras";
import { PRESETS } from "./presets";
import { advanced, parseHistory } from "./tasks";

/**
 * Starts from the default, which already holds `eye-level`; naming that one therefore asks to
 * remove the only camera.
 */
const toggled = (...ids: string[]) =>
  ids.reduce((setup, id) => togglePreset(setup, PRESETS.find((preset) => preset.id === id)!), defaultSetup());
/** Each camera's number and angles, the active one starred, and the selected presets. */
const told = (setup?: Setup) =>
  setup &&
  `${setup.cameras.map((one) => `${one.id === setup.activeCameraId ? "*" : ""}${one.id.at(-1)}:${one.horizontalAngle}/${one.verticalAngle}`).join(" ")} [${setup.selectedTemplateIds}]`;

// The angles show wrapping and limits: turning 0 by -10 gives 350, 180 by 185 gives 5, and a
// height of 75 stops at 60. Stored 725 becomes 5, and the height `x` becomes 0.
test.each([
  ["the last camera stays", toggled("eye-level"), "*1:0/0 [eye-level]"],
  [
    "a fifth is refused",
    toggled("back", "dutch", "left-side", "close-up"),
    "1:0/0 2:180/0 3:45/-30 *4:270/0 [eye-level,back,dutch,left-side]",
  ],
  ["the one before becomes active", toggled("back", "dutch", "dutch"), "1:0/0 *2:180/0 [eye-level,back]"],
  [
    "a free number is used again",
    addCamera(deleteCamera(toggled("back", "dutch"), "camera2")),
    "1:0/0 3:45/-30 *2:0/0 [eye-level,dutch]",
  ],
  [
    "a turned camera leaves its preset",
    turnCameras(toggled("back"), "camera1", -10, 75),
    "1:350/60 *2:180/0 [back]",
  ],
  ["all turn together", turnCameras(toggled("back"), undefined, 185, -45), "1:185/-30 *2:5/-30 []"],
  [
    "stored values are mended",
    checkedSetup({ cameras: [{ id: "c7", horizontalAngle: 725, verticalAngle: "x" }], activeCameraId: "?" }),
    "*7:5/0 []",
  ],
  ["a stored camera that is none refuses all", checkedSetup({ cameras: [{ id: "a" }, 3] }), undefined],
])("%s", (_, setup, expected) => expect(told(setup)).toBe(expected));

test("a task fails only when no camera has brought a picture", () => {
  // Unusable entries stand beside the good one to show that they do not spoil the reading.
  const [task] = parseHistory([
    { id: "t", imageUrl: "a", images: ["b"], total: 2 },
    { id: "empty", imageUrl: "a" },
    7,
  ]);
  const fresh = { ...task, images: [], done: 0 };
  // Of two cameras: one picture so far, then a failure followed by a picture, then two failures.
  const ends = [advanced(fresh, "b"), advanced(advanced(fresh), "b"), advanced(advanced(fresh))];
  expect(ends.map(({ status }) => status)).toEqual(["creating", "success", "failed"]);
});
