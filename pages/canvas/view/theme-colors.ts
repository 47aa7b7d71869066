/**
 * Colours of the theme for what is drawn by hand; asked of the styles once a theme, since asking costs a
 * restyle. `changed` draws anew for another theme.
 */
export function themeColors(element: Element, changed: () => void): (name: string) => string {
  new MutationObserver(changed).observe(document.documentElement, { attributeFilter: ["data-theme"] });
  let theme: string | undefined;
  let known = new Map<string, string>();
  return (name) => {
    const now = document.documentElement.dataset.theme;
    if (now !== theme) {
      theme = now;
      known = new Map();
    }
    const color = known.get(name) ?? (getComputedStyle(element).getPropertyValue(name).trim() || "#888888");
    known.set(name, color);
    return color;
  };
}
