const ENTITIES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

export const esc = (value: unknown) => String(value ?? "").replace(/[&<>"']/g, (sign) => ENTITIES[sign]);

/** JSON that cannot end the script block in which it stands. */
export const scriptJson = (value: unknown) => JSON.stringify(value).replaceAll("<", "\\u003c");

/** Fills each `{name}` once, in one pass: a value is never taken for a placeholder. */
export const filled = (template: string, values: Record<string, string | number>) =>
  template.replace(/\{(\w+)\}/g, (whole, name) => String(values[name] ?? whole));

/** A table's own entry: "constructor" is nobody's key. */
export const entryOf = <Row>(table: Record<string, Row>, key: unknown): Row | undefined =>
  typeof key === "string" && Object.hasOwn(table, key) ? table[key] : undefined;
