import icons from "./icons.json";

/** Small pieces of markup that every script of the page needs. */

const ENTITIES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/** Text that is safe inside markup and attribute values. */
export const escapeHtml = (value: unknown): string =>
  String(value ?? "").replace(/[&<>"']/g, (character) => ENTITIES[character]);

/** A name that is not among them would leave a gap that nobody notices. */
export type IconName = keyof typeof icons;

/** For names that come with data. */
export const knownIcon = (name: string | undefined, usual: IconName): IconName =>
  name && Object.hasOwn(icons, name) ? (name as IconName) : usual;

export const icon = (name: IconName, extraClass = ""): string =>
  `<svg class="icon${extraClass ? ` ${extraClass}` : ""}" aria-hidden="true"><use href="#i-${name}"></use></svg>`;
