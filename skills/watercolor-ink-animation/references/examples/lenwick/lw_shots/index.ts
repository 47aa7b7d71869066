// The seven shots. Each opens a camera, paints the world from back to front, notes the screen points that it needs,
// closes the camera, and then paints spotlight, film look and transition. STORYBOARD.md tells the film in words.
import { shots } from "../../../../template/src/timeline";
import { shotE } from "./departure";
import { shotA, shotB, shotC } from "./farewell";
import { shotG } from "./night";
import { shotF } from "./waiting-room";
import { shotD } from "./window";

shots([
  [0, shotA],
  [3.02, shotB],
  [6.07, shotC],
  [9.08, shotD],
  [12.38, shotE],
  [15.39, shotF],
  [19.4, shotG],
]);
