import { runsOf as trueRuns } from "../../kit/geometry/polygons";

/** The stretches of a ring's edges whose flag is `want`, each as its vertices. A whole ring closes on vertex 0. */
export const runsOf = (flags: readonly boolean[], want: boolean): number[][] =>
  trueRuns(flags.map((flag) => flag === want));
