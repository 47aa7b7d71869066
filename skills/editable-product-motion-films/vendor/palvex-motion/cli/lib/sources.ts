import { readdirSync } from "node:fs";
import { join } from "node:path";

/** The regular files of a film, with "/" between the parts. Dot entries and those named in `leftOut` are passed over. */
export function filesOf(folder: string, leftOut: string[], way = ""): string[] {
  return readdirSync(join(folder, way), { withFileTypes: true })
    .filter(({ name }) => !name.startsWith(".") && !leftOut.includes(name))
    .flatMap((entry) => {
      if (entry.isDirectory()) return filesOf(folder, leftOut, `${way}${entry.name}/`);
      return entry.isFile() ? [way + entry.name] : [];
    })
    .sort();
}
