/** Values that the canvas and the planners share. */

export const MIN_ZOOM = 0.1;
export const MAX_ZOOM = 4;
export const PAN_ON_SCROLL_SPEED = 1;

export const TABLE_MAX_COLUMNS = 20;
export const TABLE_MAX_ROWS = 200;
export const TABLE_CELL_LIMIT = 4000;
export const TABLE_HEADER_LIMIT = 60;

export const VIDEO_PROMPT_STORAGE_LIMIT = 8000;

/** The heading row above a media node's picture. */
export const NODE_HEADING = 23;
export const MEDIA_MAX_SIDE = 350;

export const GROUP_PADDING = 24;
export const GROUP_MIN_WIDTH = 260;
export const GROUP_MIN_HEIGHT = 180;
export const GROUP_HEADER_HEIGHT = 40;
export const GROUP_COLLAPSED_WIDTH = 320;
/** Never 28 or 80: rows of pictures with these gaps are laid out anew when an old project opens. */
export const GROUP_TIDY_GAP = 32;
export const GROUP_TIDY_CONFIRM_MS = 6000;
export const REPLICATE_HEADER_HEIGHT = 44;
export const LONGFORM_HEADER_HEIGHT = 44;
/** Room for the buttons of its bar. */
export const LONGFORM_MIN_WIDTH = 720;
export const PLEVIK_HEADER_HEIGHT = 88;
export const SPLIT_HEADER_HEIGHT = 88;

export const GROUP_COLORS = [
  { id: "reset", label: "默认", swatch: "" },
  { id: "gray", label: "灰色", swatch: "#8b8d98" },
  { id: "red", label: "红色", swatch: "#d9605b" },
  { id: "orange", label: "橙色", swatch: "#dd8a3c" },
  { id: "yellow", label: "黄色", swatch: "#cfae2f" },
  { id: "green", label: "绿色", swatch: "#4c9f6b" },
  { id: "blue", label: "蓝色", swatch: "#4f85d6" },
  { id: "purple", label: "紫色", swatch: "#8a6fd1" },
] as const;

/** Of split storyboards; nobody picks it. */
export const SPLIT_COLOR = { id: "teal", swatch: "#35a3a0" };

export const GROUP_FRAME_COLORS: Record<string, { fill: string; stroke: string }> = Object.fromEntries(
  [...GROUP_COLORS.filter((color) => color.swatch), SPLIT_COLOR].map(({ id, swatch }) => [
    id,
    {
      fill: `color-mix(in srgb, ${swatch} 12%, transparent)`,
      stroke: `color-mix(in srgb, ${swatch} 55%, transparent)`,
    },
  ]),
);

/** Screen pixels within which a dragged edge snaps to another. */
export const GUIDE_THRESHOLD = 6;

export const RESIZE_DIRECTIONS = ["n", "e", "s", "w", "nw", "ne", "se", "sw"] as const;
export const RESIZE_MIN = { width: 160, height: 90 };
export const RESIZE_MAX = { width: 1600, height: 1600 };

/** How many undo steps are kept. */
export const HISTORY_LIMIT = 60;
