// The glass of one well.
import { memo } from "react";
import { Line } from "../../kit/components/draw";
import type { RowShape } from "./drops";
import type { GlassShape } from "./glass";

export function Glass({ shape, joined }: { shape: GlassShape; joined: boolean }) {
  const crease = joined ? "lo" : "faint";
  return (
    <g className="iso-solid ml-glass" data-joined={joined ? "" : undefined}>
      <path className="iso-fill" d={shape.fill} />
      {shape.shades.map(({ d, shade }, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a strip is its place in the painting order
        <path key={place} className="iso-shade" data-shade={shade} d={d} />
      ))}
      <path className="iso-top" d={shape.top} />
      <Line d={shape.crease} tone={crease} />
      <Line d={shape.bevel} tone={crease} className="iso-bevel" />
      <Line d={shape.outline} tone={joined ? "hi" : "mid"} className="iso-edge" />
      <Line d={shape.shine} tone="mid" className="ml-shine" free />
    </g>
  );
}

export const Row = memo(function Row({ shape: { glass, joined, neck } }: { shape: RowShape }) {
  return (
    <g>
      {glass.map((solid, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a drop is its place in the painting order
        <Glass key={place} shape={solid} joined={joined} />
      ))}
      {neck.length > 0 && (
        <g className="ml-neck">
          {neck.map(({ d, alpha }, place) => (
            <path
              // biome-ignore lint/suspicious/noArrayIndexKey: a glint is its place in the stack
              key={place}
              className="iso-line"
              data-tone="lit"
              data-free=""
              d={d}
              strokeOpacity={alpha < 1 ? alpha : undefined}
            />
          ))}
        </g>
      )}
    </g>
  );
});
