/**
 * True when the record in dist/ matches the present sources and version.
 */
export function isBuilt(root: string): boolean;
