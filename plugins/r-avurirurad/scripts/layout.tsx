/*
 * Offers the controls for rows, columns and frame ratio. The chosen grid is not kept here: it
 * comes in as a prop, and each control proposes a new one through onChange. LayoutPicker joins two
 * number fields with a grid to point at, and RatioSelector changes the ratio. Typed or clicked
 * layouts that are not allowed are ignored, while dragging and a change of ratio move to the
 * nearest allowed one.
 */
import { type PointerEvent, useState } from "react";
import { Button, followDrag, useMenu } from "../../sdk/view/controls";
import { Glyph } from "../../sdk/view/glyph";
import { COUNTS, type GridSetting, held, isAllowed, RATIOS } from "./grid";
import type { Texts } from "./texts";

const PIXELS_PER_STEP = 10;
const RATIO_ICONS: Record<string, number[]> = {
  "16:9": [14, 8],
  "4:3": [13, 10],
  "1:1": [12, 12],
  "3:4": [10, 13],
  "9:16": [8, 14],
};

type Props = { grid: GridSetting; onChange(grid: GridSetting): void; t: Texts };

function CountField({ grid, onChange, t, axis }: Props & { axis: "rows" | "cols" }) {
  // Undefined while nobody is typing, so that the field follows the grid; a string holds even an
  // unfinished entry.
  const [typed, setTyped] = useState<string>();
  // Runs when the field loses focus, and Enter only blurs it, so there is one way to commit. A 7
  // is lowered to 5; empty text gives NaN and is refused. In either case the field then shows the
  // grid's own number again.
  function commit() {
    const wanted = { ...grid, [axis]: Math.min(5, Number.parseInt(typed ?? "", 10)) };
    if (isAllowed(wanted)) onChange(wanted);
    setTyped(undefined);
  }
  function drag(press: PointerEvent) {
    press.preventDefault();
    // Set on the body, since the pointer soon leaves the small handle while dragging.
    document.body.style.cursor = "ew-resize";
    // Counted from where the press began, and added to the grid of that moment, so steps do not
    // pile up from move to move. At 1:1 with three rows and three columns, 24 pixels to the right
    // make two steps and five columns.
    const steps = (x: number) => Math.round((x - press.clientX) / PIXELS_PER_STEP);
    followDrag(
      ({ clientX }) => onChange(held({ ...grid, [axis]: grid[axis] + steps(clientX) }, axis)),
      () => document.body.style.removeProperty("cursor"),
    );
  }
  return (
    <span className="count">
      <span onPointerDown={drag}>
        <Glyph name={axis === "cols" ? "columns" : "rows"} />
      </span>
      <input
        type="text"
        // biome-ignore lint/a11y/noAutofocus: the user has just opened the picker
        autoFocus={axis === "cols"}
        aria-label={t[axis]}
        value={typed ?? grid[axis]}
        onChange={({ target }) => setTyped(target.value)}
        onBlur={commit}
        onKeyDown={({ key, currentTarget }) => key === "Enter" && currentTarget.blur()}
      />
    </span>
  );
}

function HoverGrid({ grid, onChange, t }: Props) {
  const [hovered, setHovered] = useState<GridSetting>();
  // The preview colouring gives way to the current one when the pointer rests on the layout
  // already chosen.
  const isOther = hovered && (hovered.rows !== grid.rows || hovered.cols !== grid.cols);
  const cells = COUNTS.flatMap((rows) => COUNTS.map((cols) => ({ ...grid, rows, cols })));
  return (
    <div className="hover-grid" onPointerLeave={() => setHovered(undefined)}>
      {cells.map((cell) => {
        // Marks the block from the top left corner up to the layout's last row and column.
        const within = (layout: GridSetting) => cell.rows <= layout.rows && cell.cols <= layout.cols;
        const name = `${cell.rows} × ${cell.cols}`;
        const isHovered = hovered?.rows === cell.rows && hovered.cols === cell.cols;
        // With aria-disabled the button stays live: the pointer can still bring up the tip that
        // explains the refusal, and the click has to check isAllowed itself.
        return (
          <Button
            key={name}
            aria-label={name}
            aria-disabled={!isAllowed(cell)}
            className={isOther && within(hovered) ? "is-preview" : within(grid) ? "is-current" : ""}
            onPointerEnter={() => setHovered(cell)}
            onClick={() => isAllowed(cell) && onChange(cell)}
          >
            {isHovered && <span className="tip">{isAllowed(cell) ? name : t.gridInvalidTip}</span>}
          </Button>
        );
      })}
    </div>
  );
}

export function LayoutPicker(props: Props) {
  const [isOpen, setOpen, anchor] = useMenu();
  return (
    <div className="anchor" ref={anchor}>
      <Button
        className="button"
        aria-label={props.t.gridLayoutLabel}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Glyph name="columns" />
        {`${props.grid.rows}x${props.grid.cols}`}
      </Button>
      {isOpen && (
        <div className="menu is-right layout-picker">
          <div className="row">
            <CountField {...props} axis="cols" />x<CountField {...props} axis="rows" />
          </div>
          <HoverGrid {...props} />
        </div>
      )}
    </div>
  );
}

function Ratio({ ratio }: { ratio: string }) {
  // A ratio without an icon is drawn as 16:9.
  const [width, height] = RATIO_ICONS[ratio] ?? RATIO_ICONS["16:9"];
  // Centred in the 16 × 16 box: a 14 × 8 frame starts at 1, 4.
  return (
    <>
      <svg className="glyph" width={16} height={16} aria-hidden="true">
        <rect x={8 - width / 2} y={8 - height / 2} width={width} height={height} rx={2} strokeWidth={1.2} />
      </svg>
      <span className="grow">{ratio}</span>
    </>
  );
}

export function RatioSelector({ grid, onChange }: Props) {
  const [isOpen, setOpen, anchor] = useMenu();
  function choose(cell_ratio: string) {
    // The rows stay and the columns give way: one row of four at 9:16 becomes a single frame at
    // 16:9.
    onChange(held({ ...grid, cell_ratio }, "cols"));
    setOpen(false);
  }
  // The pointer opens the menu on entering, so a click only opens as well; a toggle would close it
  // again at once. The menu lies inside this element, so moving onto it does not count as leaving.
  return (
    <div
      className="anchor"
      ref={anchor}
      onPointerEnter={() => setOpen(true)}
      onPointerLeave={() => setOpen(false)}
    >
      <Button className="button" aria-expanded={isOpen} onClick={() => setOpen(true)}>
        <Ratio ratio={grid.cell_ratio} />
      </Button>
      {isOpen && (
        <div className="menu is-right ratios" role="menu">
          {RATIOS.map((ratio) => (
            <Button
              key={ratio}
              role="menuitemradio"
              aria-checked={ratio === grid.cell_ratio}
              onClick={() => choose(ratio)}
            >
              <Ratio ratio={ratio} />
              {ratio === grid.cell_ratio && <Glyph name="check" size={12} />}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}
