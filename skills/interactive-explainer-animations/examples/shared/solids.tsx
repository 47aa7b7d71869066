import { Solid } from "../../kit/components/draw";
import type { SolidPaths, SolidStyle } from "../../kit/iso-kit";

/** Solids of one style, painted in the order given. */
export function Solids({ of, ...style }: Omit<SolidStyle, "inner"> & { of: readonly SolidPaths[] }) {
  return of.map((paths) => <Solid key={paths.fill} paths={paths} tone="mid" {...style} />);
}
