// A second copy of a file that an earlier step has built.
import { cpSync } from "node:fs";
import { join } from "node:path";

export default function copy({ from, to }, { target }) {
  cpSync(join(target, from), join(target, to));
}
