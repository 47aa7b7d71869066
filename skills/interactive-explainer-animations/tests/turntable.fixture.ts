// The turntable of the references once more, as solids for the ray caster.
import { fillet } from "../kit/lathe";
import * as rays from "./ray-caster.fixture";

/**
 * The inputs for one stance of the solids. The table's angle is in degrees, as are the other
 * angles here.
 */
export interface TablePose {
  table: number;
  /** 0 to 1: the arm rises and the slider runs out. */
  reach: number;
  /** 0 to 1: the die jumps and turns over. */
  hop: number;
}

const upright = (x: number, y: number) => ({ o: [x, y, 0] as rays.Vec, a: rays.FLOOR.a });
/**
 * Returns a point mapping, the form in which posed takes its motions.
 */
const shifted = (by: rays.Vec) => (p: rays.Vec) => rays.step(p, by, 1);

export function turntableSolids({ table, reach, hop }: TablePose): Record<string, rays.Solid> {
  // The turn begins at hop 0.2 and ends at 0.8, eased at both ends. For hop 0.46 flight is 0.433,
  // the eased share 0.401 and the angle about 36°. The axis runs through the die's centre.
  const flight = Math.min(1, Math.max(0, (hop - 0.2) / 0.6));
  const tumble = rays.turning({ o: [11, 5, 5.5], a: [0, 1, 0] }, 90 * flight * flight * (3 - 2 * flight));
  const roller = { o: [-2, -20, 6] as rays.Vec, a: rays.unit([1, 0.2, 0]) };
  const plug = { ...upright(-25, 8), u: rays.unit([1, 1, 0]), v: rays.unit([-1, 1, 0]) };
  // Solids in the table's own frame. The die is tumbled first and lifted afterwards, so it turns
  // about its resting centre; its height peaks at 5 for hop 0.5. The barrel's radius is 4 in the
  // middle and 3 at its ends.
  const onTable = {
    platter: rays.cone(upright(0, 0), 0, 34, 3, 34),
    tower: rays.box([-20, -4, 3], [-12, 4, 19]),
    post: rays.box([14, 21, 3], [17, 24, 13]),
    slider: rays.posed(rays.box([-8, 14, 3], [0, 20, 8]), shifted([20 * reach, 0, 0])),
    die: rays.posed(rays.box([8.5, 2.5, 3], [13.5, 7.5, 8]), (p) =>
      shifted([0, 0, 20 * hop * (1 - hop)])(tumble(p)),
    ),
    arm: rays.posed(
      rays.capsule({ o: [-16, 0, 22], a: [1, 0, 0] }, 0, 18, 3),
      rays.turning({ o: [-16, 0, 22], a: [0, 1, 0] }, -30 * reach),
    ),
    barrel: rays.revolved({ o: [23, -8, 7], a: [0, 1, 0] }, -5, 5, (s) => 4 - (s * s) / 25),
    "roller.a": rays.cone(roller, -12, 3, 0, 3),
    "roller.b": rays.cone(roller, 0, 3, 12, 3),
    plug: rays.prism(
      plug,
      [
        [-3, -2],
        [0, -2],
        [0, 2],
        [-3, 2],
      ],
      3,
      7,
    ),
    socket: rays.box([-19, 24, 3], [-15, 27, 7]),
    cable: rays.tube(
      fillet(
        [
          [-25, 8, 5],
          [-17, 16, 5],
          [-17, 24, 5],
        ],
        10,
      ),
      0.8,
    ),
  };
  // The table's turn is applied last, on top of each part's own motion. Mast and bollard stand
  // beside the table and are left out of it.
  const turn = rays.turning(upright(0, 0), table);
  return {
    ...Object.fromEntries(Object.entries(onTable).map(([name, solid]) => [name, rays.posed(solid, turn)])),
    mast: rays.cone(upright(-34, -30), 0, 3, 14, 3),
    bollard: rays.cone(upright(30, 34), 0, 3, 20, 3),
  };
}
