// The demo: a star falls, and Pebbo throws it home. One example of staging and timing, not a pattern for other films.
import { shots } from "../../timeline";
import { shotFall } from "./fall";
import { shotReturn } from "./return";

shots([
  [0, shotFall],
  [4.4, shotReturn],
]);
