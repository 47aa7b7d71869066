// TypeScript that is shipped as it is, for users who write typed code: a file, or a folder without its tests.
import { cpSync } from "node:fs";
import { join } from "node:path";

export default function sources({ from }, { source, target }) {
  const filter = (path) => !/\.(?:test|fixture)\.[^/\\]*$/.test(path);
  cpSync(join(source, from), join(target, from), { recursive: true, filter });
}
