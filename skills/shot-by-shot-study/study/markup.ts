import { escapeHtml } from "../../_shared/in-page";

export { scriptJson } from "../../_shared/in-page";

/** Also for attributes in single quotes. */
export const esc = (value: unknown) => escapeHtml(String(value ?? "")).replaceAll("'", "&#39;");

/** Fills each `{name}` once, in one pass: a value is never taken for a placeholder. */
export const filled = (template: string, values: Record<string, string | number>) =>
  template.replace(/\{(\w+)\}/g, (whole, name) => String(values[name] ?? whole));

/** A table's own entry: "constructor" is nobody's key. */
export const entryOf = <Row>(table: Record<string, Row>, key: unknown): Row | undefined =>
  typeof key === "string" && Object.hasOwn(table, key) ? table[key] : undefined;
