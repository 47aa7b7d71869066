/**
 * Builds a 24 by 24 SVG tile as a string: a rounded square in the mark's colour, with its emblem
 * on top. The spokes are assembled once at load and embedded in the table, so they must be defined
 * above it.
 */
const ray = (degrees: number) => `<path d="M12 9.1V3.8" transform="rotate(${degrees} 12 12)"/>`;
/**
 * Twelve steps of 30 degrees close the circle: index 0 gives 0, index 11 gives 330.
 */
const rays = Array.from({ length: 12 }, (_, index) => ray(index * 30)).join("");
const EDGE_ON_LIGHT = 'stroke="#000" stroke-opacity=".12"';
const EDGE_ON_DARK = 'stroke="#fff" stroke-opacity=".18"';

/** The tile's colour, its edge and the emblem on it. */
const MARKS: Record<string, [tile: string, edge: string, emblem: string]> = {
  gemini: [
    "#fff",
    EDGE_ON_LIGHT,
    '<path d="M12 3.4c.7 5.1 3.5 7.9 8.6 8.6-5.1.7-7.9 3.5-8.6 8.6-.7-5.1-3.5-7.9-8.6-8.6 5.1-.7 7.9-3.5 8.6-8.6Z" fill="#4285f4"/>',
  ],
  claude: ["#d97757", "", `<g stroke="#fff" stroke-width="1.75" stroke-linecap="round">${rays}</g>`],
  openai: [
    "#fff",
    EDGE_ON_LIGHT,
    '<g stroke="#0d0d0d" stroke-width="1.6" stroke-linejoin="round"><path d="m12 5.5 5.6 3.3v6.4L12 18.5l-5.6-3.3V8.8Z"/><circle cx="12" cy="12" r="2.4"/></g>',
  ],
  grok: [
    "#0b0c0f",
    EDGE_ON_DARK,
    '<circle cx="12" cy="12" r="5.6" stroke="#cfd3d8" stroke-width="2.1"/><path d="M4.3 19.7 19.7 4.3" stroke="#fff" stroke-width="1.5" stroke-linecap="round"/>',
  ],
};

/** A small tile for the maker of a model. */
export const brandMark = (mark: string): string => {
  // `Object.hasOwn` keeps inherited names such as "toString" from passing as entries; they and
  // unknown marks get the "grok" tile.
  const [tile, edge, emblem] = MARKS[Object.hasOwn(MARKS, mark) ? mark : "grok"];
  return `<svg class="brand-mark" viewBox="0 0 24 24" fill="none" aria-hidden="true"><rect x="1.5" y="1.5" width="21" height="21" rx="5.6" fill="${tile}" ${edge}/>${emblem}</svg>`;
};
