/**
 * Resolves to the ids it rebuilt, or [] when nothing changed.
 */
export function buildSkills(
  sources: string,
  targets: string,
  options?: { release?: boolean },
): Promise<string[]>;
export function filesBelow(folder: string): string[];
