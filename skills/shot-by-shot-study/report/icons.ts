/**
 * Keeps each icon's path once in a hidden SVG sprite and draws icons as references into it, so a
 * page that uses icon must also contain SPRITE.
 */
const PATHS = {
  download: "M12 3v12m-5-5 5 5 5-5M4 17v4h16v-4",
  search: "M17 10a7 7 0 1 1-14 0 7 7 0 0 1 14 0m-2 5 6 6",
  grid: "M4 4h6v6H4zm10 0h6v6h-6zM4 14h6v6H4zm10 0h6v6h-6z",
  list: "M9 6h12M9 12h12M9 18h12M4 6h.5M4 12h.5M4 18h.5",
  right: "m9 5 7 7-7 7",
};

export const SPRITE = `<svg hidden aria-hidden="true">${Object.entries(PATHS)
  .map(([name, path]) => `<symbol id="i-${name}" viewBox="0 0 24 24"><path d="${path}"/></symbol>`)
  .join("")}</svg>`;

/**
 * The parameter admits only keys of PATHS, so a misspelt name fails to compile instead of drawing
 * nothing.
 */
export const icon = (name: keyof typeof PATHS) =>
  `<svg class="icon" aria-hidden="true"><use href="#i-${name}"/></svg>`;
