/**
 * Draws small line icons as inline SVG from one table of path data on a 24 by 24 grid, scaled to
 * the wanted `size`. The keys of the table are the icon names a caller may pass, so an entry taken
 * out fails the type check wherever it is used.
 */
const PATHS = {
  plus: "M12 5v14M5 12h14",
  close: "M6 6l12 12M18 6 6 18",
  check: "m5 12 5 5 9-10",
  reset: "M4 12a8 8 0 1 0 2.6-5.9L4 8.5M4 4v4.5h4.5",
  bin: "M4 7h16M9 7V4h6v3M6 7l1 13h10l1-13",
  upload: "M12 15V4M7 9l5-5 5 5M4 15v5h16v-5",
  download: "M12 4v11M7 10l5 5 5-5M4 15v5h16v-5",
  spinner: "M21 12a9 9 0 1 1-9-9",
  camera: "M3 8h4l2-3h6l2 3h4v11H3zM15.5 13a3.5 3.5 0 1 1-7 0 3.5 3.5 0 0 1 7 0",
  image: "M4 4h16v16H4zM4 17l5-5 4 4 3-3 4 4M15 8.5h.01",
  broken: "M4 4h16v16H4zM12 8v5M12 16.5h.01",
  none: "M20 12a8 8 0 1 1-16 0 8 8 0 0 1 16 0M6.4 6.4l11.2 11.2",
  spark: "M12 3l2.2 6.8L21 12l-6.8 2.2L12 21l-2.2-6.8L3 12l6.8-2.2z",
  columns: "M4 5h16v14H4zM12 5v14",
  rows: "M4 5h16v14H4zM4 12h16",
  stack: "M8 8h12v12H8zM4 16V4h12",
};

export type GlyphName = keyof typeof PATHS;

/**
 * Hidden from screen readers, so a button that shows nothing else needs an `aria-label`.
 */
export const Glyph = ({ name, size = 16 }: { name: GlyphName; size?: number }) => (
  <svg className={`glyph is-${name}`} viewBox="0 0 24 24" width={size} height={size} aria-hidden="true">
    <path d={PATHS[name]} />
  </svg>
);
