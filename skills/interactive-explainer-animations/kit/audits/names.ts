/** A name, which also selects what begins with it and ".", ":" or "#"; a beginning that ends in "*"; or a test. */
export type NamePattern = string | ((name: string) => boolean);
export type AllowPair = readonly [NamePattern, NamePattern];

function selects(pattern: NamePattern, name: string): boolean {
  if (typeof pattern === "function") return pattern(name);
  if (pattern.endsWith("*")) return name.startsWith(pattern.slice(0, -1));
  return name === pattern || (name.startsWith(pattern) && ".:#".includes(name[pattern.length]));
}

export function matches(patterns: readonly NamePattern[] | null | undefined, name = ""): boolean {
  return !!patterns?.some((pattern) => selects(pattern, name));
}

export function excused(allow: readonly AllowPair[], a: string, b: string): boolean {
  return allow.some(([x, y]) => (selects(x, a) && selects(y, b)) || (selects(x, b) && selects(y, a)));
}

export const orderedPair = (a: string, b: string): string => `${a}\0${b}`;
export const unorderedPair = (a: string, b: string): string =>
  a < b ? orderedPair(a, b) : orderedPair(b, a);

/** What a report calls a shape. */
export const nameOf = (shape: { name?: string; kind: string }): string =>
  shape.name ?? `(unnamed ${shape.kind})`;

export const ownerOf = (shape: { name?: string; owner?: string }): string | undefined =>
  shape.owner ?? shape.name;
