// The kit's markup as components. The page that shows them loads iso.css.
import type { CSSProperties, ReactNode } from "react";
import type { SolidPaths } from "../geometry/path-text";
import type { Flat } from "../geometry/vectors";
import { classes, flag } from "../iso/markup";
import { type KeyMark, type LegendKey, swatchPaths } from "../iso/plate";
import {
  type Dot,
  type DotStyle,
  dotShapes,
  type FaceTextStyle,
  type LineStyle,
  lineAttributes,
  type SolidStyle,
  solidLayers,
  type WireStyle,
  wireShape,
} from "../iso/styles";
import { Stage } from "./live";

type Parent = { children?: ReactNode };

/**
 * The markup helpers return `class`, while React expects `className`; everything else passes
 * through unchanged.
 */
function propsOf<Attributes extends { class?: string }>({ class: className, ...rest }: Attributes) {
  return { className, ...rest };
}

/**
 * SVG paints in document order, so `inner` lies over the under layers but below the edge, and
 * `children` lie on top of everything. `inner` is left out of `SolidStyle` because here it is a
 * React node.
 */
export function Solid({
  paths,
  inner,
  children,
  ...style
}: Omit<SolidStyle, "inner"> & Parent & { paths: SolidPaths; inner?: ReactNode }) {
  const { group, under, edge } = solidLayers(paths, style);
  return (
    <g {...propsOf(group)}>
      {under.map((layer) => (
        <path key={`${layer.class}${layer["data-shade"] ?? ""}`} {...propsOf(layer)} />
      ))}
      {inner}
      <path {...propsOf(edge)} />
      {children}
    </g>
  );
}

export function Line({ d, ...style }: LineStyle & { d: string }) {
  // An empty path draws nothing, so callers need not check for one.
  return d ? <path {...propsOf(lineAttributes(d, style))} /> : null;
}

/**
 * `via`, `ends` and `size` shape the wire, and the remaining style goes to the line. `tone` is
 * taken out because the group and the line both carry it. The caps come after the line and so
 * cover its ends.
 */
export function Wire({
  from,
  to,
  via,
  ends,
  size,
  tone = "lo",
  ...style
}: WireStyle & { from: Flat; to: Flat }) {
  const { d, caps } = wireShape(from, to, { via, ends, size });
  return (
    <g className="iso-wire" data-tone={tone}>
      <Line d={d} tone={tone} {...style} />
      {caps.map((cap, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an end is its place in the list
        <circle key={index} {...propsOf(cap)} />
      ))}
    </g>
  );
}

/**
 * A dot's delay reaches the stylesheet as the variable `--pulse-at`. A delay of 0 or none leaves
 * the variable unset.
 */
export function Dots({ points, tone = "mid", ...style }: DotStyle & { points: readonly Dot[] }) {
  return (
    <g className="iso-dots" data-tone={tone}>
      {dotShapes(points, style).map(({ circle, alpha, delay }, index) => (
        <circle
          // biome-ignore lint/suspicious/noArrayIndexKey: a dot is its place in the list
          key={index}
          {...circle}
          fillOpacity={alpha}
          data-pulse={flag(delay)}
          style={delay ? ({ "--pulse-at": delay } as CSSProperties) : undefined}
        />
      ))}
    </g>
  );
}

/**
 * The font size is measured before `transform`, so the text is scaled and slanted together with
 * the face it lies on.
 */
export function FaceText({
  transform,
  children,
  size = 3,
  tone = "mid",
  anchor = "start",
}: FaceTextStyle & Parent & { transform: string }) {
  return (
    <text
      className="iso-face-text"
      data-tone={tone}
      transform={transform}
      fontSize={size}
      textAnchor={anchor}
    >
      {children}
    </text>
  );
}

/**
 * `Stage` marks the figure while it is near the viewport. With the role `img`, assistive
 * technology takes the drawing as a single image named by `label`, so the label has to say what
 * the drawing shows.
 */
export function IsoFigure({
  width,
  height,
  label,
  className,
  children,
}: Parent & { width: number; height: number; label: string; className?: string }) {
  return (
    <Stage className={classes("iso-stage", className)}>
      <svg
        className="iso-svg"
        viewBox={`0 0 ${width} ${height}`}
        role="img"
        aria-label={label}
        focusable="false"
      >
        {children}
      </svg>
    </Stage>
  );
}

/**
 * Hidden from assistive technology because the key's label stands beside it as text. The path text
 * is the React key, so the paths of one mark must differ.
 */
function Swatch({ mark }: { mark: KeyMark }) {
  return (
    <svg className="iso-swatch" data-mark={mark} viewBox="0 0 16 10" aria-hidden="true" focusable="false">
      {swatchPaths(mark).map((path) => (
        <path key={path.d} {...propsOf(path)} />
      ))}
    </svg>
  );
}

function Corner({ name, children }: Parent & { name: string }) {
  // Only the corner named `readout` is flagged, and `useReadout` looks for that attribute within
  // the plate.
  return (
    <span className="iso-plate-corner" data-corner={name} data-readout={flag(name === "readout")}>
      {children}
    </span>
  );
}

interface PlateProps extends Parent {
  fig: string;
  title?: string;
  hint?: ReactNode;
  /**
   * The text to begin with; `say` from `useReadout` writes over it in the DOM without a render.
   */
  readout?: ReactNode;
  caption?: ReactNode;
  keys?: readonly LegendKey[];
}

/**
 * Title and hint disappear when empty, but the readout corner is always rendered, since `say` does
 * nothing without an element to write to. The legend appears only if there are keys or a caption.
 * Labels serve as React keys, so they must be unique within a plate.
 */
export function Plate({ fig, title, hint, readout, caption, keys = [], children }: PlateProps) {
  return (
    <figure className="iso-figure">
      <div className="iso-plate">
        <div className="iso-plate-corners" aria-hidden="true">
          <Corner name="fig">{fig}</Corner>
          {title ? <Corner name="title">{title}</Corner> : null}
          {hint ? <Corner name="hint">{hint}</Corner> : null}
          <Corner name="readout">{readout}</Corner>
        </div>
        {children}
      </div>
      {keys.length || caption ? (
        <figcaption className="iso-legend">
          {keys.length ? (
            <span className="iso-keys">
              {keys.map(({ mark, label }) => (
                <span key={label} className="iso-key">
                  <Swatch mark={mark} />
                  {label}
                </span>
              ))}
            </span>
          ) : null}
          {caption ? <span className="iso-caption">{caption}</span> : null}
        </figcaption>
      ) : null}
    </figure>
  );
}
