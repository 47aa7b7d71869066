// Other code searches this markup as text, so the order of attributes is part of the contract.

export type Attributes = Record<string, string | number | boolean | null | undefined>;

export const escaped = (text: string | number): string =>
  String(text).replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/>/g, "&gt;").replace(/"/g, "&quot;");

function opening(name: string, attributes: Attributes): string {
  let text = `<${name}`;
  for (const [key, value] of Object.entries(attributes)) {
    if (value !== undefined && value !== null && value !== false)
      text += ` ${key}="${escaped(String(value))}"`;
  }
  return text;
}

/** An element around markup. */
export const element = (name: string, attributes: Attributes, content: string | readonly string[]): string =>
  `${opening(name, attributes)}>${typeof content === "string" ? content : content.join("")}</${name}>`;

/** An element without content. */
export const leaf = (name: string, attributes: Attributes): string => `${opening(name, attributes)}/>`;

/** The value of an attribute that is only there or not. */
export const flag = (set: unknown): "" | undefined => (set ? "" : undefined);

export const classes = (...names: (string | false | null | undefined)[]): string =>
  names.filter(Boolean).join(" ");

/** Joins the paths whose opacities snap to the same twentieth, in the order in which each level first comes. */
export function byOpacity(lines: readonly { d: string; alpha: number }[]): [level: number, d: string][] {
  const levels = new Map<number, string>();
  for (const { d, alpha } of lines) {
    const level = Math.min(1, Math.round(alpha * 20) / 20);
    levels.set(level, (levels.get(level) ?? "") + d);
  }
  return [...levels];
}
