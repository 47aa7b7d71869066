/**
 * Gives a file of pages/ with its includes filled in.
 */
export function assemble(name: string): string;
