// The fan turns on every frame, so it is rendered once, at rest, and from then on written to directly.
import { memo, type Ref } from "react";
import { type FanPose, fanOf } from "./fan";
import { MERGE, ROWS } from "./rig";

/**
 * The pose that React renders. Later poses reach the DOM through `apply`, so the markup keeps
 * describing this one.
 */
const REST = fanOf(MERGE);
/**
 * Must match the number of entries in `shades`: `apply` finds paths by position, and one band more
 * or less would shift top, crease, outline and line onto the wrong elements.
 */
const BANDS = [0, 1, 2, 3];
/**
 * An empty string renders the bare attribute and undefined leaves it out, so style rules can test
 * for presence.
 */
const flag = (on: boolean) => (on ? "" : undefined);

export const Blades = memo(function Blades({ ref }: { ref: Ref<SVGGElement> }) {
  return (
    <g ref={ref}>
      <path className="iso-halo ml-fan-halo" d={REST.halo} />
      {REST.blades.map((blade, index) => {
        // `fanOf` appends the lead after the feeler blades, which puts it at index `ROWS`.
        const lead = index === ROWS;
        return (
          <g
            key={blade.fill}
            className="iso-solid ml-blade"
            data-lead={flag(lead)}
            data-lit={flag(lead)}
            data-out={flag(REST.out[index])}
          >
            <path className="iso-fill" d={blade.fill} />
            {BANDS.map((band) => (
              <path key={band} className="iso-shade" data-shade={band} d={blade.shades[band]} />
            ))}
            <path className="iso-top" d={blade.top} />
            <path className="iso-line" data-tone="faint" d={blade.crease} />
            <path className="iso-line iso-edge" data-tone={lead ? "hi" : "mid"} d={blade.outline} />
            <path
              className="iso-line ml-blade-line"
              data-tone={lead ? "lit" : "lo"}
              data-free=""
              d={blade.line}
            />
          </g>
        );
      })}
    </g>
  );
});

/** Writes a pose into the group that `Blades` rendered. */
export function apply(fan: SVGGElement, pose: FanPose) {
  // Relies on the child order above: the halo first, then one group per blade in the order of the
  // pose.
  const [halo, ...groups] = fan.children;
  halo.setAttribute("d", pose.halo);
  pose.blades.forEach(({ fill, shades, top, crease, outline, line }, index) => {
    const paths = groups[index].children;
    for (const [place, d] of [fill, ...shades, top, crease, outline, line].entries()) {
      // A feeler blade that rests at its stop yields the same strings on every frame, so comparing
      // first spares those DOM writes.
      if (paths[place].getAttribute("d") !== d) paths[place].setAttribute("d", d);
    }
    // For the lead `pose.out[index]` is undefined, and `toggleAttribute` would take that as no
    // argument and flip the attribute on each call. The index test turns it into a plain false.
    groups[index].toggleAttribute("data-out", index < ROWS && pose.out[index]);
  });
}
