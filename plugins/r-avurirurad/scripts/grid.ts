/*
 * Keeps the rules of the storyboard grid: which layouts a frame ratio allows, how others are
 * brought into range, where the frames lie in the picture, and which parameters a generation gets.
 * LAYOUTS is the one source for the ratios on offer and for isAllowed, on which held builds in
 * turn.
 */
import { clamp } from "../../../common/values";

export const MAX_REF_IMAGES = 14;
export const STORY_MAX = 5000;
export const COUNTS = [1, 2, 3, 4, 5];

export interface GridSetting {
  rows: number;
  cols: number;
  /** Of one frame. */
  cell_ratio: string;
}

export const DEFAULT_GRID: GridSetting = { rows: 3, cols: 3, cell_ratio: "16:9" };

/** For one to five rows, the fewest and the most columns. */
const LAYOUTS: Record<string, string[]> = {
  "16:9": ["1-1", "1-2", "1-3", "1-5", "2-5"],
  "4:3": ["1-1", "1-3", "1-5", "2-5", "2-5"],
  "1:1": ["1-2", "1-4", "2-5", "2-5", "3-5"],
  "3:4": ["1-3", "2-5", "2-5", "3-5", "3-5"],
  "9:16": ["1-4", "2-5", "3-5", "4-5", "4-5"],
};
export const RATIOS = Object.keys(LAYOUTS);

export function isAllowed({ rows, cols, cell_ratio }: GridSetting): boolean {
  // An unknown ratio or row count gives undefined bounds, and every comparison with these is
  // false.
  const [fewest, most] = LAYOUTS[cell_ratio]?.[rows - 1]?.split("-").map(Number) ?? [];
  return cols >= fewest && cols <= most;
}

/** The nearest allowed layout along one axis. */
export function held(grid: GridSetting, axis: "rows" | "cols"): GridSetting {
  const allowed = COUNTS.filter((count) => isAllowed({ ...grid, [axis]: count }));
  // With an unknown ratio nothing fits, and the grid comes back as it was.
  if (allowed.length === 0) return grid;
  // Clamping is enough because the table has no gaps along either axis; a new row that opened one
  // could yield a forbidden layout.
  return { ...grid, [axis]: clamp(grid[axis], Math.min(...allowed), Math.max(...allowed)) };
}

export function aspectOf({ cell_ratio }: GridSetting): number {
  const [width, height] = cell_ratio.split(":").map(Number);
  // A ratio that cannot be read gives NaN and so counts as square.
  return width / height || 1;
}

/** The dividing lines lie on the inner edges. */
const EDGE_CUT = 6;

/** Where the frames lie in the whole picture, row by row. */
export function cellRectangles(
  width: number,
  height: number,
  { rows, cols }: Omit<GridSetting, "cell_ratio">,
) {
  const spans = (length: number, count: number) => {
    // Rounded down, so a remainder at the right or bottom belongs to no frame: 1024 in five leaves
    // 4 pixels.
    const base = Math.floor(length / count);
    if (base <= 0) throw new Error("invalid image size for slicing");
    return Array.from({ length: count }, (_, index) => {
      // Only inner edges are trimmed: 1536 in three gives widths of 506, 500 and 506.
      const before = index > 0 ? EDGE_CUT : 0;
      const size = base - before - (index < count - 1 ? EDGE_CUT : 0);
      if (size <= 0) throw new Error("edgeCropPx too large for cell size");
      return [index * base + before, size];
    });
  };
  const columns = spans(width, cols);
  return spans(height, rows).flatMap(([y, height]) => columns.map(([x, width]) => ({ x, y, width, height })));
}

/**
 * All 14 reference names are present, with an empty string where there is no picture; the model is
 * left out when it is empty.
 */
export const storyboardParameters = (
  { rows, cols, cell_ratio }: GridSetting,
  story: string,
  references: string[],
  model: string,
) => ({
  grid_setting: JSON.stringify({ rows, cols, cell_ratio }),
  user_prompt: story,
  aspect_ratio: cell_ratio,
  ...Object.fromEntries(
    Array.from({ length: MAX_REF_IMAGES }, (_, index) => [
      `reference_image_${index + 1}`,
      references[index] ?? "",
    ]),
  ),
  ...(model && { model }),
});
