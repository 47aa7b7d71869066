import type { AssetName } from "./replica";

/** Fixed pictures of the page. */
export const ASSETS: Readonly<Record<AssetName, string>> = {
  city: "/assets/city.svg",
  robot: "/assets/robot.svg",
  street: "/assets/street.svg",
  particles: "/assets/particles.svg",
  emptyLight: "/assets/empty-light.svg",
  emptyDark: "/assets/empty-dark.svg",
};
