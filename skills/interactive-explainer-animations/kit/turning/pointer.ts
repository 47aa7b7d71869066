import type { Flat } from "../geometry/vectors";
import type { GroupData } from "./data";
import { groupCamera } from "./poses";
import type { PreparedScene } from "./records";

/** Page pixels per view-box unit. */
export function unitOf(svg: SVGSVGElement | null): number {
  const shown = (svg?.getBoundingClientRect().width ?? 0) / (svg?.viewBox.baseVal?.width ?? 0);
  return (Number.isFinite(shown) && Math.round(shown * 100) / 100) || 1;
}

function viewPoint(stage: Element, svg: SVGSVGElement | null, clientX: number, clientY: number): Flat {
  const shown = svg?.getBoundingClientRect();
  const view = svg?.viewBox.baseVal;
  if (view && shown?.width && shown.height) {
    return [
      view.x + ((clientX - shown.left) / shown.width) * view.width,
      view.y + ((clientY - shown.top) / shown.height) * view.height,
    ];
  }
  // A canvas painter has taken the SVG away; it shows the view box fitted into the stage and centred.
  const { left, top, width, height } = stage.getBoundingClientRect();
  const box = view ?? { x: 0, y: 0, width, height };
  const fit = Math.min(width / box.width, height / box.height);
  return [
    box.x + box.width / 2 + (clientX - left - width / 2) / fit,
    box.y + box.height / 2 + (clientY - top - height / 2) / fit,
  ];
}

export const firstTurnGroup = (groups: GroupData[]) => groups.find(({ kind }) => kind === "turn");

/** The pointer's angle about a group's origin on the level plane at height z; it never jumps by a turn. */
export function pointerAngles(stage: Element, svg: SVGSVGElement | null, { P, groups }: PreparedScene) {
  const { ox, oy, k, sa, ca, se, ce } = groupCamera(P);
  const lastAngles = new Map<GroupData | undefined, number>();
  return (clientX: number, clientY: number, z = 0, name?: string): number => {
    const [x, y] = viewPoint(stage, svg, clientX, clientY);
    const across = (x - ox) / k;
    const toward = (y - oy + z * ce * k) / (se * k);
    const group = groups.find((other) => other.name === name) ?? firstTurnGroup(groups);
    const [px, py] = group?.origin ?? [0, 0];
    const raw = (Math.atan2(toward * sa - across * ca - py, across * sa + toward * ca - px) * 180) / Math.PI;
    const last = lastAngles.get(group);
    if (!Number.isFinite(raw)) return last ?? 0;
    const angle = last === undefined ? raw : last + ((((raw - last) % 360) + 540) % 360) - 180;
    lastAngles.set(group, angle);
    return angle;
  };
}
