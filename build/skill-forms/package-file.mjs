// One `file` of a `package` as it is, a font for example.
import { cpSync } from "node:fs";
import { join } from "node:path";
import { writeLicences } from "./licences.mjs";

export default function packageFile(step, skill) {
  const folder = join(skill.root, "node_modules", step.package);
  cpSync(join(folder, step.file), join(skill.target, step.to));
  writeLicences(skill, step.to, [folder]);
}
